/// What a player is doing, and guards that hold it still while a document changes. Without a player the guards do
/// nothing.
#pragma once

#include "vtbackend/layers/vidavad/RefCounting.h"

#include <memory>

namespace zedevirav {
class Player;
}

namespace vtb {

/// Switches input monitoring for a scope. Every copy switches it back when it goes.
class ScMonitoringSetReset {
public:
    ScMonitoringSetReset(std::shared_ptr<zedevirav::Player> inPlayer, bool inMonitoring);
    ScMonitoringSetReset(const ScMonitoringSetReset&) = default;
    ScMonitoringSetReset& operator=(const ScMonitoringSetReset&) = default;
    ~ScMonitoringSetReset();

private:
    std::shared_ptr<zedevirav::Player> mPlayer;
    bool mMonitoring;
    bool mFoundMonitoring;
};

/// Pauses a player and its input monitoring for a scope. A recording is stopped for good.
class ScPlayerPauseUnpause : public vidavad::utility::RefCountedObject {
public:
    explicit ScPlayerPauseUnpause(std::shared_ptr<zedevirav::Player> inPlayer);
    ~ScPlayerPauseUnpause() override;
    ScPlayerPauseUnpause(const ScPlayerPauseUnpause&) = delete;
    ScPlayerPauseUnpause& operator=(const ScPlayerPauseUnpause&) = delete;

private:
    const std::shared_ptr<zedevirav::Player> mPlayer;
    bool mWasRunning;
    bool mWasMonitoring;
};

/// All false without a player.
bool IsPlayerPaused(std::shared_ptr<zedevirav::Player> inPlayer);
bool IsPlayerPlayPaused(std::shared_ptr<zedevirav::Player> inPlayer);  // playing, not recording, and paused
bool IsPlayerPlaying(std::shared_ptr<zedevirav::Player> inPlayer);     // or about to
bool IsPlayerRecording(std::shared_ptr<zedevirav::Player> inPlayer);   // or about to
bool IsPlayerRecordPaused(std::shared_ptr<zedevirav::Player> inPlayer);
bool IsPlayerScrubbing(std::shared_ptr<zedevirav::Player> inPlayer);  // or about to
bool IsPlayerStopped(std::shared_ptr<zedevirav::Player> inPlayer);    // or about to

}  // namespace vtb
