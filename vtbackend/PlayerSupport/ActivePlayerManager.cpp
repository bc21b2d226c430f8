#include "vtbackend/PlayerSupport/ActivePlayerManager.h"

#include "vtbackend/layers/zedevirav/Player.h"

namespace vtb {

using zedevirav::AudioDeviceRenderer;

ActivePlayerManager& ActivePlayerManager::Get() {
    static ActivePlayerManager manager;
    return manager;
}

ActivePlayerManager::PlayerPtr ActivePlayerManager::GetActivePlayer() const {
    return AudioDeviceRenderer::Instance().GetPlayer();
}

void ActivePlayerManager::SetActivePlayer(const PlayerPtr& inPlayer) {
    const PlayerPtr old = GetActivePlayer();
    if (inPlayer && inPlayer == old) return;
    mPreChanged(old, inPlayer);
    AudioDeviceRenderer& device = AudioDeviceRenderer::Instance();
    // Whoever hears of the end may choose another one, which ends too, unless it is this one; but not for ever.
    constexpr int kMostChoices = 8;
    PlayerPtr active = GetActivePlayer();
    for (int i = 0; active && active != inPlayer && i < kMostChoices; ++i, active = GetActivePlayer()) {
        active->StopSynchronous(true, true);
        active->Deactivate();
        if (active == GetActivePlayer()) device.ConnectToPlayer({});
    }
    if (inPlayer && inPlayer->GetMasterPlaybackStream()) {
        device.SetAudioStreamWritesDirectlyToDeviceStreams(true);
        device.RegisterPlaybackStream(inPlayer->GetMasterPlaybackStream());
        device.ConnectToPlayer(inPlayer);
        inPlayer->Activate();
    } else {
        device.ConnectToPlayer({});
    }
    mPostChanged(old, inPlayer);
}

boost::signals2::connection ActivePlayerManager::ConnectActivePlayerPreChanged(const ChangedSignal::slot_type& inSlot) {
    return mPreChanged.connect(inSlot);
}
boost::signals2::connection ActivePlayerManager::ConnectActivePlayerPostChanged(
    const ChangedSignal::slot_type& inSlot) {
    return mPostChanged.connect(inSlot);
}

}  // namespace vtb
