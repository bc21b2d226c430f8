#include "support/SessionPlayer.h"
#include "support/TestFilter.h"
#include "vtbackend/layers/lumaudiofilterhost/ModuleUITimer.h"
#include "vtbackend/MixingEngine/automation/AudioParameterList.h"
#include "vtbackend/MixingEngine/components/AudioFaderComponent.h"

#include <algorithm>
#include <array>
#include <functional>
#include <random>
#include <string>

namespace vtb {
namespace {

using test::Channels;

/// Somebody rides the volume of a track, over an envelope of steps. What is heard is the volume itself. An effect on
/// another track takes as many samples as the parameter says.
class RideThreads : public test::SessionPlayer, public ::testing::WithParamInterface<int> {
protected:
    static constexpr std::int64_t kLength = 300000, kStep = 48000;

    RideThreads() {
        const test::Samples level(kLength, 0.5f);
        session->AddAudioSourceSequenceClip(
            AudioSourceSequenceClip::CreateClip(0, kLength, 0, session->GetAudioFormat(),
                                                test::MakeDocument({level, level})),
            mTrack, true, true);
        if (GetParam() > 0)
            AddTrack()->GetAudioFilterComponentRack()->SetSlotEffect(0, test::TestFilter::kID, true, nullptr);
        DrawSteps();
        UseSession();
    }

    void DrawSteps() {
        vtc::KeyframeList steps;
        for (std::int64_t start = 0; start < kLength; start += kStep) {
            const float value = start / kStep % 2 == 0 ? 0.65f : 0.3f;
            steps.insert(steps.end(), {{value, start}, {value, start + kStep - 1}});
        }
        mFader->GetAudioParameterList()
            ->GetKeyframeContainer(AudioFaderComponent::kVolume)
            ->ReplaceKeyframes(0, kLength, steps);
    }
    /// As it is read.
    test::Samples GetVolume() {
        mTrack->SetAutomationMode(kAutomationMode_Read);
        return GetMix(0, kLength)[0];
    }
    void Play(AutomationMode inMode, std::int64_t inStart) {
        mTrack->SetAutomationMode(inMode);
        player->SetPosition(inStart);
        player->Play();
    }
    void Ride(float inGain) { mFader->SetParam(AudioFaderComponent::kVolume, inGain); }
    void Stop() {
        player->StopSynchronous(true, true);
        store.Pump();
    }
    void Scrub(std::int64_t inFrom, std::int64_t inTo) {
        player->StartScrubbing();
        for (int i = 0; i <= 10; ++i) {
            player->SetPosition(inFrom + (inTo - inFrom) * i / 10);
            Run(1000);
        }
        player->StopScrubbing();
    }
    /// What is written on the way reaches the envelope.
    void Pump() {
        boost::dynamic_pointer_cast<AudioSequencePlaybackStream>(player->GetMasterPlaybackStream())
            ->GetAudioSequenceRenderer()
            ->PumpMessages();
        store.Pump();
    }

    const test::TestFilter::Installation mInstallation{GetParam()};
    const TrackPtr mTrack = AddTrack();
    const AudioFaderComponent::Ptr mFader = mTrack->GetFaderComp();
};

INSTANTIATE_TEST_SUITE_P(Latency, RideThreads, ::testing::Values(0, 2500));

TEST_P(RideThreads, NothingIsWrittenWhereNothingWasHeard) {
    const struct {
        const char* name;
        std::function<void()> take;
    } ways[] = {{"a click before the first sound", [&] { player->SetPosition(200000); }},
                {"a click", [&] { Run(5000), player->SetPosition(200000); }},
                {"scrubbing", [&] { Run(5000), Scrub(30000, 200000); }}};
    const test::Samples before = GetVolume();
    for (const AutomationMode mode : {kAutomationMode_Write, kAutomationMode_Latch, kAutomationMode_Touch}) {
        for (const auto& way : ways) {
            SCOPED_TRACE(way.name + std::string(" in mode ") + std::to_string(mode));
            DrawSteps();
            Play(mode, 20000);
            Ride(0.1f);
            way.take();
            Run(5000);
            Stop();
            const test::Samples volume = GetVolume();
            for (const std::size_t position : {18500, 60000, 130000, 190000, 230000})
                EXPECT_NEAR(volume[position], before[position], 1e-3f) << position;
        }
    }
}

TEST_P(RideThreads, WhoChoosesToWriteAfterAJumpAndAStopGoesOnWriting) {
    Play(kAutomationMode_Write, 0);
    Run(5000);
    player->SetPosition(100000);
    Run(5000);
    player->StopSynchronous(true, true);
    EXPECT_EQ(mTrack->GetAutomationMode(), kAutomationMode_Touch);
    Play(kAutomationMode_Write, 0);
    bool ticks = false;
    const boost::signals2::scoped_connection tick =
        lumaudiofilterhost::ModuleUITimer::GetInstance().ConnectTick([&] { ticks = true; });
    store.PumpUntil([&] { return ticks; });
    EXPECT_EQ(mTrack->GetAutomationMode(), kAutomationMode_Write);
}

TEST_P(RideThreads, WhatWasHeardLastAtEachPlaceIsReadAfterwards) {
    constexpr std::int64_t kUnsteady = 6000;  // samples around a change, which is written in outlines
    constexpr std::int64_t kLoopBack = 60000, kLoopEnd = kLength - 60000;
    player->SetLoopBackTime(kLoopBack);
    player->SetEndTime(kLoopEnd);
    for (unsigned story = 0; story < 30 && !HasFailure(); ++story) {
        std::minstd_rand random(story + 1);
        const auto upTo = [&](std::int64_t inCount) { return static_cast<std::int64_t>(random()) % inCount; };
        DrawSteps();
        test::Samples heard = GetVolume();
        const bool loops = story % 2 == 1;
        player->SetLooping(loops);
        bool isReverse = false;
        player->SetSpeed(1.0f);
        Play(std::array{kAutomationMode_Write, kAutomationMode_Latch, kAutomationMode_Touch}[story % 3],
             upTo(kLength / 2));
        const auto listen = [&] {
            std::int64_t position = player->GetPosition();
            const Channels played = Run(1000);
            for (const float sample : played[0]) {
                if (loops && position == (isReverse ? kLoopBack : kLoopEnd))
                    position = isReverse ? kLoopEnd : kLoopBack;
                if (isReverse && position == 0) break;
                heard[static_cast<std::size_t>(isReverse ? --position : position++)] = sample;
            }
        };
        for (int step = 0; step < 25; ++step) {
            const std::int64_t place = upTo(kLength - 60000);
            switch (upTo(8)) {
                case 0:
                    mFader->GetAudioParameterList()->AutomationControlReleased();
                    break;
                case 1:
                    player->SetPosition(upTo(kLength));
                    [[fallthrough]];
                case 2:
                    player->SetPosition(place);
                    break;
                case 3:
                    Scrub(player->GetPosition(), place);
                    break;
                case 4:
                    isReverse = !isReverse;
                    player->SetSpeed(isReverse ? -1.0f : 1.0f);
                    break;
                default:
                    Ride(0.1f + 0.1f * static_cast<float>(upTo(9)));
            }
            if (isReverse) player->SetPosition(place + 50000);
            if (player->GetPosition() > kLength - 60000) player->SetPosition(place);
            for (std::int64_t blocks = 1 + upTo(50); blocks > 0; --blocks) {
                listen();
                Pump();
            }
        }
        Stop();
        const test::Samples read = GetVolume();
        for (std::int64_t i = kUnsteady; i < kLength - kUnsteady; i += 500) {
            if (loops && std::abs(i - kLoopEnd) < kUnsteady) continue;
            const auto from = heard.begin() + i - kUnsteady, to = heard.begin() + i + kUnsteady;
            const auto [lowest, highest] = std::minmax_element(from, to);
            if (*highest - *lowest > 1e-3f) continue;
            ASSERT_NEAR(read[static_cast<std::size_t>(i)], *lowest, 0.01f) << "story " << story << ", position " << i;
        }
    }
}

}  // namespace
}  // namespace vtb
