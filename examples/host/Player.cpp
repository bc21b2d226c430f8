#include "Player.h"

#include "Engine.h"
#include "vtbackend/layers/lumaudiodevice/AudioDevice.h"
#include "vtbackend/PlayerSupport/ActivePlayerManager.h"

namespace host {

using namespace vtb;
using NewPlayerFactory::PlayerPtr;

PlayerPtr Connect(const PlayerPtr& inPlayer) {
    // One that is in use stays so, until it is unplugged.
    if (!lumaudiodevice::GetCurrentDevice() && !lumaudiodevice::UseHardwareDevice({}))
        throw std::runtime_error("There is no sound device.");
    ActivePlayerManager::Get().SetActivePlayer(inPlayer);
    return {inPlayer.get(), [inPlayer](auto*) {
                auto& active = ActivePlayerManager::Get();
                if (active.GetActivePlayer() == inPlayer) active.SetActivePlayer({});
            }};
}

static void PlayUntil(std::int64_t inEnd, const PlayerPtr& inPlayer) {
    const PlayerPtr player = Connect(inPlayer);
    player->SetEndTime(inEnd);
    player->SetStopAtEndTime(true);
    player->Play();
    RunMainLoopUntil([&] { return player->IsStopped(); });
}

void Play(const AudioSourceSequence::Ptr& inDocument) {
    PlayUntil(inDocument->GetDuration(), NewPlayerFactory::Create(inDocument));
}

void Play(const MultitrackSequence::Ptr& inSession) {
    PlayUntil(inSession->GetContentDuration(), NewPlayerFactory::Create(inSession));  // its duration is ahead of that
}

}  // namespace host
