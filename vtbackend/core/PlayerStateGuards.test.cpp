#include "vtbackend/core/PlayerStateGuards.h"

#include "vtbackend/layers/zedevirav/Player.h"

#include <gtest/gtest.h>

#include <optional>

using namespace vtb;

namespace {

/// A player whose states the test sets.
class ScriptedPlayer : public zedevirav::Player {
public:
    bool playing = false, starting = false, recording = false, paused = false, monitoring = false;
    int stops = 0;

    bool IsPlaying() const override { return playing; }
    bool IsStartPending() const override { return starting; }
    bool IsRecording() const override { return recording; }
    bool IsRecordPending() const override { return false; }
    bool IsPaused() const override { return paused; }
    bool IsInputMonitoring() const override { return monitoring; }
    void SetInputMonitoring(bool inMonitoring) override { monitoring = inMonitoring; }
    void Pause() override { paused = true; }
    void Unpause() override { paused = false; }
    void StopSynchronous(bool, bool) override {
        ++stops;
        playing = recording = false;
    }
};

}  // namespace

TEST(PlayerStateGuards, APlayerIsAfterwardsWhatItWasBefore) {
    for (const bool playing : {false, true}) {
        for (const bool paused : {false, true}) {
            const auto player = std::make_shared<ScriptedPlayer>();
            player->playing = playing;
            player->paused = paused;
            player->monitoring = true;
            {
                ScPlayerPauseUnpause guard(player);
                EXPECT_EQ(player->paused, playing || paused);
                EXPECT_FALSE(player->monitoring);
            }
            EXPECT_EQ(player->paused, paused);
            EXPECT_TRUE(player->monitoring);
        }
    }
}

TEST(PlayerStateGuards, ARecordingIsStoppedForGood) {
    const auto player = std::make_shared<ScriptedPlayer>();
    player->playing = player->recording = player->monitoring = true;
    { ScPlayerPauseUnpause guard(player); }
    EXPECT_EQ(player->stops, 1);
    EXPECT_FALSE(player->playing || player->paused);
}

TEST(PlayerStateGuards, EveryCopyResetsMonitoring) {
    const auto player = std::make_shared<ScriptedPlayer>();
    std::optional<ScMonitoringSetReset> first(std::in_place, player, true), second(first);
    EXPECT_TRUE(player->monitoring);
    first.reset();
    EXPECT_FALSE(player->monitoring);
    player->monitoring = true;
    second.reset();
    EXPECT_FALSE(player->monitoring);
    {
        ScMonitoringSetReset unchanged(player, false);
        player->monitoring = true;
    }
    EXPECT_TRUE(player->monitoring);
}

TEST(PlayerStateGuards, StatesAreToldApart) {
    const auto player = std::make_shared<ScriptedPlayer>();
    player->playing = player->paused = true;
    EXPECT_TRUE(IsPlayerPlayPaused(player) && IsPlayerPaused(player));
    EXPECT_FALSE(IsPlayerPlaying(player));
    player->starting = true;
    EXPECT_TRUE(IsPlayerPlaying(player));
    player->recording = true;
    EXPECT_FALSE(IsPlayerPlaying(player) || IsPlayerPlayPaused(player) || IsPlayerRecording(player));
    EXPECT_TRUE(IsPlayerRecordPaused(player));
    player->paused = false;
    EXPECT_TRUE(IsPlayerRecording(player));
    ScPlayerPauseUnpause noPause{{}};
    ScMonitoringSetReset noMonitoring({}, true);
    EXPECT_FALSE(IsPlayerPaused({}) || IsPlayerPlaying({}) || IsPlayerStopped({}) || IsPlayerScrubbing({}));
}
