#include "Player.h"

#include "Engine.h"
#include "vtbackend/layers/lumaudiodevice/AudioDevice.h"
#include "vtbackend/layers/zedevirav/Player.h"
#include "vtbackend/PlayerSupport/ActivePlayerManager.h"

#include <iostream>

namespace host {

using namespace vtb;

bool Connect(const NewPlayerFactory::PlayerPtr& inPlayer) {
    const bool hasDevice = lumaudiodevice::UseHardwareDevice({});
    if (hasDevice)
        ActivePlayerManager::Get().SetActivePlayer(inPlayer);
    else
        std::cout << "There is no sound device.\n";
    return hasDevice;
}

void Disconnect() {
    ActivePlayerManager::Get().SetActivePlayer({});
}

void Play(const NewPlayerFactory::PlayerPtr& inPlayer) {
    if (!Connect(inPlayer)) return;
    inPlayer->SetStopAtEndTime(true);
    inPlayer->Play();
    RunMainLoopUntil([&] { return inPlayer->IsStopped(); });
    Disconnect();
}

}  // namespace host
