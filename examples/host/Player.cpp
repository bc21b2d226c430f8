#include "Player.h"

#include "Engine.h"
#include "vtbackend/layers/lumaudiodevice/AudioDevice.h"
#include "vtbackend/layers/zedevirav/Player.h"
#include "vtbackend/PlayerSupport/ActivePlayerManager.h"

#include <stdexcept>

namespace host {

using namespace vtb;

void Connect(const NewPlayerFactory::PlayerPtr& inPlayer) {
    if (!lumaudiodevice::UseHardwareDevice({})) throw std::runtime_error("There is no sound device.");
    ActivePlayerManager::Get().SetActivePlayer(inPlayer);
}

void Disconnect() {
    ActivePlayerManager::Get().SetActivePlayer({});
}

void Play(const NewPlayerFactory::PlayerPtr& inPlayer) {
    Connect(inPlayer);
    const struct End {
        ~End() { Disconnect(); }  // also after Ctrl+C
    } end;
    inPlayer->SetStopAtEndTime(true);
    inPlayer->Play();
    RunMainLoopUntil([&] { return inPlayer->IsStopped(); });
}

}  // namespace host
