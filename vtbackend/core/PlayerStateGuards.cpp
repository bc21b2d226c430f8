#include "vtbackend/core/PlayerStateGuards.h"

#include "vtbackend/layers/zedevirav/Player.h"

#include <utility>

namespace vtb {

using PlayerPtr = std::shared_ptr<zedevirav::Player>;

ScMonitoringSetReset::ScMonitoringSetReset(PlayerPtr inPlayer, bool inMonitoring)
    : mPlayer(std::move(inPlayer)),
      mMonitoring(inMonitoring),
      mFoundMonitoring(mPlayer ? mPlayer->IsInputMonitoring() : inMonitoring) {
    if (mFoundMonitoring != mMonitoring) mPlayer->SetInputMonitoring(mMonitoring);
}

ScMonitoringSetReset::~ScMonitoringSetReset() {
    if (mFoundMonitoring != mMonitoring) mPlayer->SetInputMonitoring(mFoundMonitoring);
}

ScPlayerPauseUnpause::ScPlayerPauseUnpause(PlayerPtr inPlayer)
    : mPlayer(std::move(inPlayer)),
      mWasRunning(mPlayer && mPlayer->IsPlaying() && !mPlayer->IsPaused()),
      mWasMonitoring(mPlayer && mPlayer->IsInputMonitoring()) {
    if (mPlayer && mPlayer->IsRecording()) {
        mPlayer->StopSynchronous(true, true);
        mWasRunning = false;
        mWasMonitoring = false;
        return;
    }
    if (mWasMonitoring) mPlayer->SetInputMonitoring(false);
    if (mWasRunning) mPlayer->Pause();
}

ScPlayerPauseUnpause::~ScPlayerPauseUnpause() {
    if (mWasRunning) mPlayer->Unpause();
    if (mWasMonitoring) mPlayer->SetInputMonitoring(true);
}

bool IsPlayerPaused(PlayerPtr inPlayer) {
    return inPlayer && inPlayer->IsPaused();
}

bool IsPlayerPlayPaused(PlayerPtr inPlayer) {
    return inPlayer && inPlayer->IsPlaying() && !inPlayer->IsRecording() && inPlayer->IsPaused();
}

bool IsPlayerPlaying(PlayerPtr inPlayer) {
    return inPlayer && (inPlayer->IsStartPending() || inPlayer->IsPlaying()) && !inPlayer->IsRecording() &&
           (!inPlayer->IsPaused() || inPlayer->IsStartPending());
}

bool IsPlayerRecording(PlayerPtr inPlayer) {
    return inPlayer && (inPlayer->IsRecording() || inPlayer->IsRecordPending()) && !inPlayer->IsPaused();
}

bool IsPlayerRecordPaused(PlayerPtr inPlayer) {
    return inPlayer && (inPlayer->IsRecording() || inPlayer->IsRecordPending()) && inPlayer->IsPaused();
}

bool IsPlayerScrubbing(PlayerPtr inPlayer) {
    return inPlayer && (inPlayer->IsScrubbing() || inPlayer->IsScrubPending());
}

bool IsPlayerStopped(PlayerPtr inPlayer) {
    return inPlayer && (inPlayer->IsStopped() || inPlayer->IsStopPending());
}

}  // namespace vtb
