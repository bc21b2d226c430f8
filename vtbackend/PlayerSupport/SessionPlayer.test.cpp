#include "support/SessionPlayer.h"
#include "support/ManualClock.h"
#include "support/NoMemory.h"
#include "support/Patience.h"
#include "support/StuckDisk.h"
#include "support/TestFilter.h"
#include "support/WaveFile.h"
#include "vtbackend/AudioFileSubSystem/AudioFileSystem.h"
#include "vtbackend/AudioSourceSequence/AudioSource.h"
#include "vtbackend/core/PreRenderState.h"
#include "vtbackend/core/ThreadUtils.h"
#include "vtbackend/MixingEngine/automation/AudioParameterList.h"
#include "vtbackend/MixingEngine/components/AudioFaderComponent.h"
#include "vtbackend/MixingEngine/effects/AudioFilterComponent.h"
#include "vtbackend/MixingEngine/effects/AudioFilterComponentRack.h"
#include "vtbackend/MixingEngine/metronome/MetronomeComponent.h"
#include "vtbackend/MixingEngine/outputs/AudioSendComponent.h"
#include "vtbackend/multitrack/AudioClipTrack.h"
#include "vtbackend/multitrack/AudioSourceSequenceClip.h"
#include "vtbackend/multitrack/AudioTrackGroup.h"
#include "vtbackend/multitrack/BusTrack.h"
#include "vtbackend/multitrack/MasterTrack.h"
#include "vtbackend/multitrack/MetronomeTrack.h"
#include "vtbackend/multitrack/MultitrackSequence.h"
#include "vtbackend/PlayerSupport/AudioClipTrackPrefetchSource.h"

#include <algorithm>
#include <bit>
#include <chrono>
#include <cmath>
#include <filesystem>
#include <numbers>
#include <random>
#include <string>
#include <utility>

namespace vtb {
namespace {

using test::Channels;
using test::MakeNoise;
using TrackPtr = AudioClipTrack::Ptr;
using ClipPtr = AudioSourceSequenceClip::Ptr;

using SessionPlayerThreads = test::SessionPlayer;

TEST_F(SessionPlayerThreads, EveryClipIsHeardFromItsFirstSampleToItsLast) {
    const std::int64_t starts[] = {0, 1, kFrame - 1, kFrame, kFrame + 1, 40000, 2 * kFrame - 300, 3 * kFrame - 1};
    for (const std::int64_t start : starts) AddClip(AddTrack(), start, start % 2 == 0 ? 500 : kFrame + 1);
    UseSession();
    for (const std::int64_t block : {100, 1000, 8192}) {
        for (const std::int64_t position : {std::int64_t(0), kFrame - 50, 2 * kFrame - 100}) {
            SCOPED_TRACE("from " + std::to_string(position) + " in blocks of " + std::to_string(block));
            player->SetPosition(position);
            player->Play();
            ExpectSession(4 * kFrame, block);
            player->StopSynchronous(true, true);
        }
    }
}

TEST_F(SessionPlayerThreads, EachMomentSoundsLikeTheSessionAsItIsThen) {
    std::minstd_rand random(5);
    const auto upTo = [&](std::int64_t inCount) { return static_cast<std::int64_t>(random()) % inCount; };
    constexpr std::int64_t kLength = 10 * kFrame;
    std::vector<TrackPtr> tracks{AddTrack(), AddTrack()};
    std::vector<ClipPtr> clips;
    UseSession();
    player->Play();
    for (int step = 0; step < 300 && !HasFailure(); ++step) {
        const TrackPtr track = tracks[static_cast<std::size_t>(upTo(static_cast<std::int64_t>(tracks.size())))];
        const std::size_t picked = clips.empty() ? 0 : static_cast<std::size_t>(upTo(std::ssize(clips)));
        const std::int64_t edit = clips.empty() ? 0 : upTo(7);
        SCOPED_TRACE("step " + std::to_string(step) + ", edit " + std::to_string(edit));
        switch (edit) {
            case 0:
            case 1:
                clips.push_back(AddClip(track, upTo(kLength), 1 + upTo(2 * kFrame)));
                break;
            case 2:
            case 3:
                MoveClip(clips[picked], track, upTo(kLength));
                break;
            case 4:
                session->RemoveAudioSourceSequenceClip(
                    clips[picked], boost::dynamic_pointer_cast<AudioClipTrack>(session->TrackForClip(clips[picked])));
                clips.erase(clips.begin() + static_cast<std::ptrdiff_t>(picked));
                break;
            case 5:
                tracks.push_back(AudioClipTrack::Create(session->GetAudioFormat(), {}));
                session->InsertAudioClipTrack(tracks.back(), 1, true);
                break;
            case 6:
                player->SetPosition(upTo(kLength));
                break;
        }
        ExpectSession(1 + upTo(6000));
        if (player->GetPosition() > kLength) player->SetPosition(0);
    }
}

Channels Negate(Channels inSamples) {
    for (test::Samples& channel : inSamples)
        for (float& sample : channel) sample = -sample;
    return inSamples;
}

TEST_F(SessionPlayerThreads, AFrozenTrackPlaysItsFileAndNobodyElses) {
    constexpr std::int64_t kStart = 5000, kLength = 3 * kFrame;
    const TrackPtr before = AddTrack(), track = AddTrack(), after = AddTrack();
    AddClip(before, 0, 2000);
    AddClip(after, 0, 3000);
    const ClipPtr clip = AddClip(track, kStart, kLength);
    const Channels audio = test::ReadAll(*clip->GetTrueAudioSourceSequence());
    UseSession();
    player->Play();
    ExpectSession(10000);
    track->GetPreRenderState()->SetMode(true);
    session->SetPreRenderedFile(track, test::MakeAudioFile(audio));
    ExpectSession(10000);
    AddClip(after, 60000, 10000);
    const std::int64_t position = player->GetPosition();
    session->SetPreRenderedFile(track, test::MakeAudioFile(Negate(audio)));
    test::ExpectSame(Run(10000), Negate(GetMix(position, 10000)), 1e-5f);
    session->SetPreRenderedFile(track, nullptr);
    ExpectSession(50000);

    const std::int64_t quiet = 10 * kFrame;
    const ClipPtr other = MakeClip(quiet, 10000);
    const TrackPtr inserted = AudioClipTrack::Create(session->GetAudioFormat(), {});
    inserted->AddClip(other);
    inserted->GetPreRenderState()->SetMode(true);
    inserted->SetPreRenderedFile(test::MakeAudioFile(Negate(test::ReadAll(*other->GetTrueAudioSourceSequence()))));
    session->InsertAudioClipTrack(inserted, 0, true);
    player->SetPosition(quiet);
    test::ExpectSame(Run(10000), Negate(GetMix(quiet, 10000)), 1e-5f);
}

TEST_F(SessionPlayerThreads, ATrackIsInTimeAsSoonAsItIsFrozenOrNotWhateverTimeItsEffectsTake) {
    const test::TestFilter::Installation effect(300);
    const TrackPtr track = AddTrack();
    const ClipPtr clip = AddClip(track, 0, 3 * kFrame);
    track->GetAudioFilterComponentRack()->SetSlotEffect(0, test::TestFilter::kID, true, nullptr);
    track->GetPreRenderState()->SetMode(true);
    UseSession();
    player->Play();
    const auto file = test::MakeAudioFile(test::ReadAll(*clip->GetTrueAudioSourceSequence()));
    for (const auto& frozen : {file, file, decltype(file)()}) {
        session->SetPreRenderedFile(track, frozen);
        Run(1000);  // what was on its way through the effect
        ExpectSession(10000);
    }
}

TEST_F(SessionPlayerThreads, AFrozenTrackIsHeardWhereItsClipsLieNow) {
    const TrackPtr track = AddTrack(), other = AddTrack();
    const ClipPtr clip = AddClip(track, 5000, 3 * kFrame);
    track->GetPreRenderState()->SetMode(true);
    session->SetPreRenderedFile(track, test::MakeAudioFile(test::ReadAll(*clip->GetTrueAudioSourceSequence())));
    UseSession();
    player->Play();
    ExpectSession(10000);
    MoveClip(clip, track, 9000);
    ExpectSession(10000);
    MoveClip(clip, other, 7000);
    ExpectSession(10000);
    session->RemoveAudioSourceSequenceClip(clip, other);
    test::ExpectSame(Run(5000), test::Channels(2, test::Samples(5000)), 1e-5f);
    session->AddAudioSourceSequenceClip(clip, track, true, true);
    ExpectSession(10000);
}

TEST_F(SessionPlayerThreads, AClipThatThawsTheTrackWhereItArrivesIsHeardOnce) {
    const TrackPtr track = AddTrack(), other = AddTrack();
    const ClipPtr frozen = AddClip(track, 60000, 10000), clip = AddClip(other, 0, 50000);
    track->GetPreRenderState()->SetMode(true);
    session->SetPreRenderedFile(track, test::MakeAudioFile(test::ReadAll(*frozen->GetTrueAudioSourceSequence())));
    const boost::signals2::scoped_connection thaw =
        track->GetPreRenderDirtyState()->ConnectChanged([&](bool) { session->SetPreRenderedFile(track, nullptr); });
    UseSession();
    player->Play();
    ExpectSession(10000);
    MoveClip(clip, track, 5000);
    EXPECT_FALSE(track->GetPreRenderedFile());
    ExpectSession(10000);
}

/// As when he looks for a place, and goes on from there.
TEST_F(SessionPlayerThreads, WhoPlaysWhileHeScrubsInAPauseHearsTheMetronome) {
    AddClip(AddTrack(), 0, 200000);
    session->GetAudioTrackGroup()->GetMetronomeTrack()->GetMetronomeComp()->SetMetronomeEnabled(true);
    UseSession();
    player->Play();
    Run(5000);
    player->Pause();
    player->StartScrubbing();
    Run(5000);
    player->Play();
    EXPECT_FALSE(player->IsScrubbing());
    const std::int64_t position = player->GetPosition();
    const Channels heard = Run(48000), clips = GetMix(position, 48000);
    float click = 0.0f;
    for (std::size_t i = 0; i < heard[0].size(); ++i) click = std::max(click, std::abs(heard[0][i] - clips[0][i]));
    EXPECT_GT(click, 0.01f);
}

/// However many sessions are open: a laptop lies there all day.
TEST_F(SessionPlayerThreads, NobodyIsWokenWhileNothingPlays) {
    const TrackPtr track = AddTrack();
    AddClip(track, 0, 200000);
    UseSession();
    player->Play();
    Run(5000);
    player->StopSynchronous(true, true);
    AddClip(track, 300000, 1000);
    test::ManualClock clock;
    const auto tick = [&] {
        clock.Advance(std::chrono::milliseconds(30));
        return ThreadUtils::GetUIThreadExecutor()->PeekNext();
    };
    for (int i = 0; i < 10; ++i) tick(), store.Pump();
    EXPECT_EQ(tick(), vidavad::threads::EventLoopAdaptor::Next::kNone);
}

TEST_F(SessionPlayerThreads, FadersFollowThePlayheadWheneverNothingPlays) {
    const TrackPtr track = AddTrack();
    AddClip(track, 0, 2 * kFrame);
    track->SetAutomationMode(kAutomationMode_Read);
    AudioParameter& volume = *track->GetFaderComp()->GetAudioParameterList()->GetAudioParameter(0);
    volume.GetKeyframeContainer()->InsertKeyframe(0, 0.25f, false, true);
    volume.GetKeyframeContainer()->InsertKeyframe(40000, 0.75f, false, true);
    UseSession();
    for (int playbacks = 0; playbacks < 2; ++playbacks) {
        player->SetPosition(20000);
        store.PumpUntil([&] { return std::fabs(volume.Render_GetParameterValue() - 0.5f) < 1e-4f; });
        player->SetPosition(0);
        player->Play();
        Run(10000);
        player->StopSynchronous(true, true);
    }
}

TEST_F(SessionPlayerThreads, AClipSoundsAsItsDocumentDoesNow) {
    const ClipPtr clip = AddClip(AddTrack(), 1000, 5 * kFrame);
    UseSession();
    player->Play();
    ExpectSession(20000);
    const auto document = clip->GetTrueAudioSourceSequence();
    document->ReplaceAudio(test::MakeSelection({MakeNoise(30000, 91), MakeNoise(30000, 92)}, 25000));
    ExpectSession(50000);
    clip->SetBusy(true);
    Run(10000);
    clip->SetBusy(false);
    ExpectSession(10000);
    clip->SetOffline(true, false);
    clip->SetTrueAudioSourceSequence(document);
    Run(10000);
    clip->SetOffline(false, false);
    ExpectSession(10000);
}

/// It would play at the wrong speed.
TEST_F(SessionPlayerThreads, AClipIsSilentWhileItsDocumentHasAnotherRateThanTheSession) {
    const ClipPtr clip = AddClip(AddTrack(), 1000, 5 * kFrame);
    const auto document = clip->GetTrueAudioSourceSequence();
    AudioSelection audio;
    document->CopyAllBlocksInTimeRange(audio, 0, document->GetDuration());
    UseSession();
    player->Play();
    ExpectSession(10000);
    document->SetNewFormat(zodedezezuriz::AudioFormat::CreateDefaultAudioFormat(2, 44100), audio);
    Run(1000);
    test::ExpectSame(Run(10000), Channels(2, test::Samples(10000)), 1e-5f);
    document->SetNewFormat(session->GetAudioFormat(), audio);
    Run(1000);
    ExpectSession(10000);
}

TEST_F(SessionPlayerThreads, AClipBeginsWithTheVolumeThatItWasGivenMeanwhile) {
    const ClipPtr clip = AddClip(AddTrack(), 10500, 20000);
    UseSession();
    player->Play();
    for (const float volume : {0.25f, 1.0f}) {
        clip->GetVolumeComponent()->SetParam(AudioFaderComponent::kVolume, volume);
        ExpectSession(15000);
        player->SetPosition(0);
    }
}

/// The document's tone rises by an octave in its middle, and is heard there after twice the time.
TEST_F(SessionPlayerThreads, AStretchedClipGoesOnFromFrameToFrameAndAfterAJump) {
    constexpr std::int64_t kLength = 4 * kFrame;
    constexpr double kStep = 2 * std::numbers::pi * 500 / 48000;
    test::Samples tone(kLength);
    double phase = 0;
    for (std::int64_t i = 0; i < kLength; ++i) {
        tone[static_cast<std::size_t>(i)] = static_cast<float>(0.5 * std::sin(phase));
        phase += i < kLength / 2 ? kStep : 2 * kStep;
    }
    const ClipPtr clip = AudioSourceSequenceClip::CreateClip(0, 2 * kLength, 0, session->GetAudioFormat(),
                                                             test::MakeDocument({tone, tone}));
    clip->SetStretchParameters({.ratio = 2.0, .mode = 1});
    session->AddAudioSourceSequenceClip(clip, AddTrack(), true, true);
    UseSession();
    const auto expectTone = [&](std::int64_t inCount, double inStep) {
        const test::Samples heard = Run(inCount)[0];
        std::int64_t crossings = 0;
        float steepest = 0;
        for (std::size_t i = 1; i < heard.size(); ++i) {
            crossings += heard[i - 1] < 0 && heard[i] >= 0;
            steepest = std::max(steepest, std::fabs(heard[i] - heard[i - 1]));
        }
        EXPECT_NEAR(static_cast<double>(crossings), static_cast<double>(inCount) * inStep / (2 * std::numbers::pi),
                    0.02 * static_cast<double>(crossings));
        EXPECT_LT(steepest, 0.5 * inStep * 1.5) << "it clicks";
    };
    player->SetPosition(5000);
    player->Play();
    Run(5000);
    expectTone(kLength - 20000, kStep);
    Run(20000);
    expectTone(kLength - 20000, 2 * kStep);
    player->SetPosition(kFrame);
    Run(5000);
    expectTone(2 * kFrame, kStep);
    clip->SetStretchParameters({});
    player->SetPosition(kFrame);
    Run(5000);
    expectTone(kFrame - 10000, kStep);
    Run(10000);
    expectTone(kFrame, 2 * kStep);
}

/// The second one is made while the first plays, and knows of a clip that the first has no queue for.
TEST_F(SessionPlayerThreads, TwoPlayersOfASessionHearTheSame) {
    const TrackPtr first = AddTrack(), second = AddTrack();
    const ClipPtr clip = AddClip(second, 0, 5 * kFrame);
    UseSession();
    player->Play();
    ExpectSession(1000);
    const ClipPtr armed = MakeClip(6 * kFrame, 1000);
    armed->ArmForRecord(true);
    session->AddAudioSourceSequenceClip(armed, first, true, true);
    const auto other = NewPlayerFactory::Create(session);
    ExpectSession(1000);
    NewPlayerFactory::Create(session);
    ExpectSession(1000);
    AddClip(first, 0, 4 * kFrame);
    const ClipPtr copy = boost::dynamic_pointer_cast<AudioSourceSequenceClip>(clip->CloneClip(false));
    session->RemoveAudioSourceSequenceClip(clip, second);
    session->AddAudioSourceSequenceClip(copy, second, true, true);
    session->AddAudioSourceSequenceClip(clip, first, true, true);
    ExpectSession(kFrame);
    player->StopSynchronous(true, true);
    Use(other);
    player->Play();
    ExpectSession(kFrame);
}

/// The effects of clips and tracks get the audio as it is heard, and as early as they need it.
TEST_F(SessionPlayerThreads, BackwardsItSoundsLikeTheMixTurnedRound) {
    const test::TestFilter::Installation installation(100);
    const TrackPtr track = AddTrack();
    AddClip(track, 0, kFrame)->GetAudioFilterComponentRack()->SetSlotEffect(0, test::TestFilter::kID, true, nullptr);
    AddClip(AddTrack(), 1000, kFrame);
    track->GetAudioFilterComponentRack()->SetSlotEffect(0, test::TestFilter::kID, true, nullptr);
    UseSession();
    player->SetSpeed(-1.0f);
    player->SetLoopBackTime(30050);
    player->SetEndTime(35000);
    Channels mix = GetMix(5000, 25000);
    for (test::Samples& channel : mix) std::reverse(channel.begin(), channel.end());
    for (const bool hasLoopBehind : {false, true}) {
        SCOPED_TRACE(hasLoopBehind);
        player->SetLooping(hasLoopBehind);
        player->SetPosition(30000);
        player->Play();
        test::ExpectSame(Run(25000, 700), mix, 1e-5f);
    }
}

TEST_F(SessionPlayerThreads, BackwardsTheVolumeAndPanOfAClipMoveAsSmoothly) {
    const ClipPtr clip = AudioSourceSequenceClip::CreateClip(0, kFrame, 0, session->GetAudioFormat(),
                                                             test::MakeDocument({std::vector<float>(kFrame, 0.5f)}));
    session->AddAudioSourceSequenceClip(clip, AddTrack(), true, true);
    UseSession();
    player->SetSpeed(-1.0f);
    const auto expectGlide = [&](const AudioComponent& inComponent, float inFirst, float inLast) {
        const auto parameter = inComponent.GetAudioParameterList()->GetSharedAudioParameter(0);
        for (const auto& [position, value] : {std::pair(std::int64_t(0), inFirst), std::pair(kFrame, inLast)})
            parameter->GetKeyframeContainer()->InsertKeyframe(
                position, parameter->GetNormalizer()->GetNormalizedValue(value), false, true);
        player->SetPosition(kFrame);
        player->Play();
        const test::Samples heard = Run(kFrame - 1000, 700)[1];
        float jump = 0;
        for (std::size_t i = 1; i < heard.size(); ++i) jump = std::max(jump, std::abs(heard[i] - heard[i - 1]));
        EXPECT_GT(std::abs(heard.back() - heard.front()), 0.1f);
        EXPECT_LT(jump, 1e-3f);
        player->StopSynchronous(true, true);
    };
    expectGlide(*clip->GetVolumeComponent(), 0.25f, 1.0f);
    expectGlide(*clip->GetPanComponent(), -80.0f, 80.0f);
}

TEST_F(SessionPlayerThreads, BackwardsTheAutomationOfEffectsIsFollowedToTheStart) {
    constexpr std::int64_t kStart = 1000;
    const test::TestFilter::Installation installation(300);
    const TrackPtr track = AddTrack();
    AddClip(track, 0, kFrame);
    const auto rack = track->GetAudioFilterComponentRack();
    rack->SetSlotEffect(0, test::TestFilter::kID, true, nullptr);
    const auto envelope = rack->GetSlotVtComp(0)->GetAudioParameterList()->GetKeyframeContainer(0);
    envelope->InsertKeyframe(kStart, 0.25f, false, true);
    envelope->InsertKeyframe(kFrame, 1.0f, false, true);
    UseSession();
    player->SetSpeed(-1.0f);
    player->SetPosition(kStart);
    player->Play();
    Channels mix = GetMix(0, kStart);
    for (test::Samples& channel : mix) std::reverse(channel.begin(), channel.end());
    test::ExpectSame(Run(kStart, 100), mix, 1e-3f);
}

/// The graph reads ahead of what is heard, and turns within a block.
TEST_F(SessionPlayerThreads, EachPassOfALoopBeginsWithItsClick) {
    const test::TestFilter::Installation installation(300);
    AddTrack()->GetAudioFilterComponentRack()->SetSlotEffect(0, test::TestFilter::kID, true, nullptr);
    AddClip(AddTrack(), 0, 2 * kFrame);
    session->GetAudioTrackGroup()->GetMetronomeTrack()->GetMetronomeComp()->SetMetronomeEnabled(true);
    UseSession();
    player->SetEndTime(24000);
    player->SetLooping(true);
    player->Play();
    const Channels first = Run(24000);
    for (int pass = 0; pass < 2; ++pass) test::ExpectSame(Run(24000), first, 1e-5f);
}

/// The second effect works on what went into the first one earlier, and so comes to the turn later.
TEST_F(SessionPlayerThreads, InALoopNoEffectHearsOfTheAutomationBehindIt) {
    constexpr std::int64_t kEnd = 24000, kClipStart = 200, kCutOff = 500;
    const test::TestFilter::Installation installation(700);
    const TrackPtr track = AddTrack();
    const ClipPtr clip = MakeClip(0, 2 * kFrame);
    clip->TrimStart(kCutOff);
    session->AddAudioSourceSequenceClip(clip, track, true, true);
    MoveClip(clip, track, kClipStart);
    const struct {
        AudioFilterComponentRack::Ptr rack;
        std::int64_t end;  // of the loop, where the automation of the rack lies
    } cases[] = {{track->GetAudioFilterComponentRack(), kEnd},
                 {clip->GetAudioFilterComponentRack(), kEnd - kClipStart + kCutOff}};
    for (const auto& [rack, end] : cases) {
        for (const std::uint32_t slot : {0, 1}) {
            rack->SetSlotEffect(slot, test::TestFilter::kID, true, nullptr);
            const auto gain = rack->GetSlotVtComp(slot)->GetAudioParameterList()->GetSharedAudioParameter(0);
            for (const auto& [position, value] : {std::pair(std::int64_t(0), 0.5f), {end, 0.5f}, {end + 1, 0.0f}})
                gain->GetKeyframeContainer()->InsertKeyframe(position, gain->GetNormalizer()->GetNormalizedValue(value),
                                                             false, true);
        }
        rack->SetAutomationMode(kAutomationMode_Read);
        UseSession();
        player->SetEndTime(kEnd);
        player->SetLooping(true);
        player->Play();
        const Channels once = GetMix(0, kEnd);
        for (int pass = 0; pass < 3; ++pass) test::ExpectSame(Run(kEnd), once, 1e-5f);
        player->StopSynchronous(true, true);
        rack->ClearRack();
    }
}

/// Only those that are heard soon are started, and the others whenever playback comes to them.
TEST_F(SessionPlayerThreads, EveryClipOfALongSessionIsHeard) {
    constexpr std::int64_t kMinute = 60 * 48000;
    const test::TestFilter::Installation installation;
    const TrackPtr track = AddTrack();
    for (int minute = 0; minute < 5; ++minute)
        AddClip(track, minute * kMinute, 2000)
            ->GetAudioFilterComponentRack()
            ->SetSlotEffect(0, test::TestFilter::kID, true, nullptr);
    UseSession();
    player->Play();
    for (const std::int64_t position : {3 * kMinute, 4 * kMinute + 500, std::int64_t(0)}) {
        player->SetPosition(position);
        ExpectSession(3000);
    }
    AddClip(track, 3000, 3000);  // just ahead
    ExpectSession(5000);
    player->SetLoopBackTime(2 * kMinute);
    player->SetEndTime(2 * kMinute + 1000);
    player->SetLooping(true);
    player->SetPosition(2 * kMinute);
    ExpectSession(1000);
    ExpectSession(1000);
}

/// The session grows as well, and the main thread has no time for anything else.
TEST_F(SessionPlayerThreads, AClipThatIsPutWherePlaybackHasJustJumpedIsHeard) {
    const TrackPtr track = AddTrack();
    UseSession();
    player->SetPosition(250000);
    player->Play();
    Run(1000);
    player->SetPosition(0);
    AddClip(track, 200000, 100000);
    AddClip(track, 500, 1000);
    ExpectSession(2000);
}

TEST_F(SessionPlayerThreads, PlaybackHasItsClipsWhileAHostKeepsTheMainThreadForMinutes) {
    constexpr std::int64_t kTick = 48000 / 1000 * 30, kMinute = 60 * 48000;
    test::ManualClock clock;
    const TrackPtr track = AddTrack();
    std::vector<ClipPtr> clips;
    for (int minute = 1; minute < 4; ++minute) clips.push_back(AddClip(track, minute * kMinute, 2000));
    UseSession();
    player->Play();
    for (int tick = 0; tick < 300; ++tick) {
        if (tick == 290) clips[1]->TrimEnd(-500);
        Run(kTick, kTick);
        clock.Advance(std::chrono::milliseconds(30));
        store.Pump();
    }
    for (const ClipPtr& clip : clips) {
        Run(clip->GetStartTime() - player->GetPosition(), 8192);
        ExpectSession(3000);
    }
}

TEST_F(SessionPlayerThreads, AnotherPlayerLeavesMetersAtWorkAlone) {
    const TrackPtr track = AddTrack();
    AddClip(track, 0, kFrame);
    UseSession();
    player->Play();
    Run(5000);
    const auto other = NewPlayerFactory::Create(session);
    float peaks[2] = {};
    EXPECT_TRUE(session->GetTrackMeterValues(track->GetID(), 4000, peaks, 2));
    EXPECT_GT(peaks[0], 0.1f);
}

TEST_F(SessionPlayerThreads, ABusMayGoWhileAnotherPlayerKnowsItsSends) {
    const TrackPtr track = AddTrack();
    AddClip(track, 0, 3 * kFrame);
    const BusTrack::Ptr bus(new BusTrack(session->GetAudioFormat(), {}));
    session->InsertBusTrack(bus, track->GetIndex() + 1, true);
    session->AssignAudioSend(track, 0, bus->GetID(), MultitrackSequence::kNoSideChain);
    track->GetAudioSendComponent(0)->SetParam(AudioSendComponent::kPower, 1.0f);
    UseSession();
    player->Play();
    ExpectSession(1000);
    const auto other = NewPlayerFactory::Create(session);
    session->RemoveAudioTrack(bus->GetIndex());
    Run(1000);
    ExpectSession(20000);
}

TEST_F(SessionPlayerThreads, AClipThatWasMovedWhileArmedIsHeardWhereItLies) {
    const TrackPtr track = AddTrack();
    const ClipPtr clip = AddClip(track, 0, 20000);
    UseSession();
    player->Play();
    ExpectSession(1000);
    clip->ArmForRecord(true);
    MoveClip(clip, track, 30000);
    clip->ArmForRecord(false);
    ExpectSession(60000);
    player->StopSynchronous(true, true);
    clip->TrimEnd(-10000);
    player->SetPosition(0);
    player->Play();
    ExpectSession(70000);
}

TEST_F(SessionPlayerThreads, AClipThatWasTrimmedBeforePlaybackCameNearIsHeardWhole) {
    constexpr std::int64_t kFarAway = 60 * 48000;
    const TrackPtr track = AddTrack();
    AddClip(track, 0, 2000);
    const ClipPtr clip = AddClip(track, kFarAway, 20000);
    clip->TrimEnd(-15000);
    UseSession();
    player->Play();
    ExpectSession(1000);
    clip->TrimEnd(15000);
    for (int run = 0; run < 2; ++run) {
        player->SetPosition(kFarAway);
        ExpectSession(30000);
        player->StopSynchronous(true, true);
        player->Play();
    }
}

/// As a take does, which ends a moment before.
TEST_F(SessionPlayerThreads, AClipThatGrewWhileItPlayedIsHeardWholeAfterAJumpOrAStop) {
    const ClipPtr clip = AddClip(AddTrack(), 0, 30000);
    clip->TrimEnd(-25000);
    UseSession();
    player->Play();
    ExpectSession(1000);
    clip->TrimEnd(15000);
    player->SetPosition(10000);
    ExpectSession(1000);
    clip->TrimEnd(10000);
    player->StopSynchronous(true, true);
    player->SetPosition(0);
    player->Play();
    ExpectSession(40000);
}

/// The track stands on touch, since somebody rides its volume.
TEST_F(SessionPlayerThreads, AnEffectThatComesWhileAutomationIsWrittenIsHeardInTheWholeSong) {
    const test::TestFilter::Installation installation;
    const TrackPtr track = AddTrack();
    AddClip(track, 0, 100000);
    UseSession();
    const auto rack = track->GetAudioFilterComponentRack();
    for (const std::uint32_t slot : {0, 1}) {  // the first one switches the rack on
        track->SetAutomationMode(kAutomationMode_Touch);
        player->SetPosition(40000);
        player->Play();
        Run(5000);
        rack->SetSlotEffect(slot, test::TestFilter::kID, true, nullptr);
        Run(5000);
        player->StopSynchronous(true, true);
        track->SetAutomationMode(kAutomationMode_Read);
        rack->GetSlotVtComp(slot)->SetParam(0, 0.5f);
        player->SetPosition(20000);
        player->Play();
        ExpectSession(50000);
        player->StopSynchronous(true, true);
    }
}

/// The host had shortened it by itself, and takes that back with a batch.
TEST_F(SessionPlayerThreads, AClipThatGetsItsOldLengthBackIsHeardWhole) {
    const TrackPtr track = AddTrack();
    const ClipPtr clip = AddClip(track, 0, 4 * kFrame);
    UseSession();
    player->Play();
    ExpectSession(5000);
    clip->TrimEnd(-3 * kFrame);
    const ClipMove::Ptr trim(new ClipMove(clip, track));
    trim->destEnd = 4 * kFrame;
    session->TrimClips({trim});
    ExpectSession(4 * kFrame);
}

/// Their first samples and their last ones lie anywhere in what is read ahead at a time.
TEST_F(SessionPlayerThreads, BackwardsEveryClipIsHeardToo) {
    for (const std::int64_t start : {kFrame + 100, kFrame + 30000, 2 * kFrame - 50, 3 * kFrame})
        AddClip(AddTrack(), start, 700);
    UseSession();
    player->SetPosition(4 * kFrame);
    player->SetSpeed(-1.0f);
    player->Play();
    Channels expected = GetMix(0, 4 * kFrame);
    for (test::Samples& channel : expected) std::reverse(channel.begin(), channel.end());
    test::ExpectSame(Run(4 * kFrame, 1024), expected, 1e-5f);
}

/// The effect needs the clip's audio earlier than it is heard, by up to several of the pieces that are read at a time.
TEST_F(SessionPlayerThreads, AnEffectWithLatencyMayComeWhileItPlays) {
    for (const std::int64_t latency : {std::int64_t(3000), 2 * kFrame + 5}) {
        SCOPED_TRACE(latency);
        const test::TestFilter::Installation installation(latency);
        const TrackPtr track = AddTrack();
        const ClipPtr clip = AddClip(track, 0, 20 * kFrame);
        UseSession();
        player->Play();
        ExpectSession(10000);
        track->GetAudioFilterComponentRack()->SetSlotEffect(0, test::TestFilter::kID, true, nullptr);
        Run(3 * kFrame);  // its delay line fills
        ExpectSession(5 * kFrame);
        player->StopSynchronous(true, true);
        Use({});
        session->RemoveAudioSourceSequenceClip(clip, track);
    }
}

/// The effect starts anew for them, and takes as long as before.
TEST_F(SessionPlayerThreads, AClipThatGetsOtherChannelsStaysInTimeBehindItsEffects) {
    test::ManualClock clock;
    const test::TestFilter::Installation installation(700);
    const ClipPtr clip = AddClip(AddTrack(), 0, 20 * kFrame);
    clip->GetAudioFilterComponentRack()->SetSlotEffect(0, test::TestFilter::kID, true, nullptr);
    UseSession();
    player->Play();
    ExpectSession(1000);
    for (const auto& layout : {zodedezezuriz::CreateMonoChannelLayout(), zodedezezuriz::CreateStereoChannelLayout()}) {
        clip->GetTrueAudioSourceSequence()->SetChannelLayout(layout);
        Run(1000);
        clock.Advance(std::chrono::seconds(1));
        store.Pump();  // the effect starts when the render side has let go of it
        Run(2000);
    }
    ExpectSession(5000);
}

/// Who reads ahead for a clip goes by it, and would miss the first samples after a jump.
TEST_F(SessionPlayerThreads, AClipIsNotLateWhileItsEffectsAreLeftOut) {
    constexpr std::int64_t kLatency = 40000;  // too long for another speed than the usual one
    const test::TestFilter::Installation installation(kLatency);
    const ClipPtr clip = AddClip(AddTrack(), 0, 5 * kFrame);
    clip->GetAudioFilterComponentRack()->SetSlotEffect(0, test::TestFilter::kID, true, nullptr);
    UseSession();
    player->Play();
    Run(1000);
    for (const auto& [speed, latency] : {std::pair(1.0f, kLatency), {-1.0f, std::int64_t(0)}, {1.0f, kLatency}}) {
        player->SetSpeed(speed);
        EXPECT_EQ(clip->GetInitialDelay(), latency) << speed;
        Run(1000);
    }
}

/// Wherever playback goes on, the effects of clips, tracks and the master have got what comes before it.
TEST_F(SessionPlayerThreads, AfterAJumpNothingIsMissingBehindEffectsWithLatency) {
    const test::TestFilter::Installation installation(700);
    const TrackPtr track = AddTrack();
    for (const std::int64_t start : {std::int64_t(0), 4 * kFrame, 100 * kFrame})
        AddClip(track, start, 2 * kFrame)
            ->GetAudioFilterComponentRack()
            ->SetSlotEffect(0, test::TestFilter::kID, true, nullptr);
    track->GetAudioFilterComponentRack()->SetSlotEffect(0, test::TestFilter::kID, true, nullptr);
    AddClip(AddTrack(), 0, 102 * kFrame);
    UseSession();
    player->Play();
    ExpectSession(1000);
    for (const std::int64_t position :
         {4 * kFrame + 10, 100 * kFrame, 4 * kFrame - 300, std::int64_t(0), 50 * kFrame}) {
        SCOPED_TRACE(position);
        player->SetPosition(position);
        ExpectSession(2000, 300);
        player->Pause();
        Run(500);
        player->Unpause();
        ExpectSession(2000, 300);
    }
}

TEST_F(SessionPlayerThreads, AJumpThatFindsNoMemoryLeavesItPlaying) {
    const test::TestFilter::Installation installation(700);
    const TrackPtr track = AddTrack();
    AddClip(track, 0, 20 * kFrame);
    track->GetAudioFilterComponentRack()->SetSlotEffect(0, test::TestFilter::kID, true, nullptr);
    UseSession();
    player->Play();
    ExpectSession(1000);
    for (int blocks = 0, failures = 1; failures > 0; ++blocks) {
        SCOPED_TRACE(blocks);
        failures = 0;
        {
            const test::NoMemory here(test::NoMemory::kThisThread, blocks, 1);
            try {
                player->SetPosition((2 + blocks % 10) * kFrame);
            } catch (const std::bad_alloc&) {
                ++failures;
            }
        }
        const std::int64_t position = player->GetPosition();
        Run(1000);
        EXPECT_EQ(player->GetPosition(), position + 1000);
    }
    ExpectSession(1000);
}

/// Edits, loops, directions and pauses in any order, with effects that take time on clips, tracks and the master.
TEST_F(SessionPlayerThreads, AfterEachJumpItSoundsLikeTheSessionWhateverCameBefore) {
    std::minstd_rand random(13);
    const auto upTo = [&](std::int64_t inCount) { return static_cast<std::int64_t>(random()) % inCount; };
    constexpr std::int64_t kLength = 8 * kFrame;
    const std::vector<TrackPtr> tracks{AddTrack(), AddTrack()};
    std::vector<ClipPtr> clips;
    UseSession();
    player->Play();
    std::int64_t loopBack = 0, loopEnd = 0;
    bool isReverse = false;
    for (int step = 0; step < 100 && !HasFailure(); ++step) {
        const test::TestFilter::Installation installation(upTo(2) == 0 ? upTo(3000) : upTo(2) * 40000);
        const TrackPtr track = tracks[static_cast<std::size_t>(upTo(2))];
        const std::int64_t edit = clips.empty() ? 0 : upTo(8);
        const ClipPtr clip = clips.empty() ? nullptr : clips[static_cast<std::size_t>(upTo(std::ssize(clips)))];
        const auto changeEffect = [&](AudioFilterComponentRack& ioRack) {
            const auto slot = static_cast<std::uint32_t>(upTo(2));
            if (ioRack.GetSlotVtComp(slot))
                ioRack.RemoveSlotEffect(slot, nullptr, false);
            else
                ioRack.SetSlotEffect(slot, test::TestFilter::kID, true, nullptr);
        };
        switch (edit) {
            case 0:
            case 1:
                clips.push_back(AddClip(track, upTo(kLength), 1 + upTo(2 * kFrame)));
                break;
            case 2:
                MoveClip(clip, track, upTo(kLength));
                break;
            case 3:
                changeEffect(*clip->GetAudioFilterComponentRack());
                break;
            case 4:
                changeEffect(*track->GetAudioFilterComponentRack());
                break;
            case 5:
                changeEffect(*session->GetAudioTrackGroup()->GetMasterTrack()->GetAudioFilterComponentRack());
                break;
            case 6:
                loopBack = upTo(kLength);
                loopEnd = loopBack + upTo(2) * (2000 + upTo(kFrame));
                player->SetLoopBackTime(loopBack);
                player->SetEndTime(loopEnd);
                player->SetLooping(loopEnd > loopBack);
                break;
            case 7:
                isReverse = !isReverse;
                player->SetSpeed(isReverse ? -1.0f : 1.0f);
                break;
        }
        if (upTo(4) == 0) Run(upTo(3000), 700);
        if (upTo(4) == 0) {
            player->Pause();
            Run(2000);  // until it has faded
            player->Unpause();
        }
        const std::int64_t count = 1 + upTo(5000), block = 1 + upTo(2000);
        std::int64_t position = isReverse ? count + upTo(kLength) : upTo(kLength);
        const bool loops = loopEnd > loopBack;
        if (loops) position = 1 + upTo(loopEnd - 1);  // before the loop too: playback goes into it, or to the start
        SCOPED_TRACE("step " + std::to_string(step) + ", edit " + std::to_string(edit) + ", from " +
                     std::to_string(position) + (isReverse ? " backwards" : "") + (loops ? " in a loop" : ""));
        player->SetPosition(position);
        Channels expected(2);
        for (std::int64_t left = count; left > 0;) {
            const std::int64_t turn = !isReverse ? loopEnd : position > loopBack ? loopBack : 0;
            const std::int64_t upToTurn = loops ? std::abs(turn - position) : left;
            const std::int64_t length = std::min(left, upToTurn);
            Channels piece = GetMix(isReverse ? position - length : position, length);
            for (std::size_t c = 0; c < 2; ++c) {
                if (isReverse) std::reverse(piece[c].begin(), piece[c].end());
                expected[c].insert(expected[c].end(), piece[c].begin(), piece[c].end());
            }
            left -= length;
            position = isReverse ? loopEnd : loopBack;
        }
        test::ExpectSame(Run(count, block), expected, 1e-5f);
    }
}

/// Its disks answer when the test is over.
class SessionOnSlowDisksThreads : public SessionPlayerThreads {
protected:
    static constexpr std::int64_t kLength = 100 * kFrame;

    ~SessionOnSlowDisksThreads() override {
        for (const auto& disk : mDisks) disk->Answer();
        Use({});
    }
    ClipPtr AddSilentClip(const TrackPtr& inTrack, std::int64_t inLength = kLength) {
        const boost::intrusive_ptr<test::StuckDisk> disk = mDisks.emplace_back(new test::StuckDisk(0));
        const auto path = store.Folder() / (std::to_string(mDisks.size()) + " does not answer");
        const auto format = zodedezezuriz::AudioFormat::CreateDefaultAudioFormat(1, 48000);
        const auto file = afs::AudioFileSystem::AudioFileOpen(path, kLength * std::int64_t{sizeof(float)}, 0, disk);
        file->SetFormat(format);
        const auto document = AudioSourceSequence::CreateEmpty({}, format);
        document->ReplaceAudio(AudioSource::Create(file, 0), 0);
        const ClipPtr clip = AudioSourceSequenceClip::CreateClip(0, inLength, 0, format, document);
        session->AddAudioSourceSequenceClip(clip, inTrack, true, true);
        return clip;
    }

    const test::Patience mPatience{std::chrono::seconds(3)};
    std::vector<boost::intrusive_ptr<test::StuckDisk>> mDisks;
};

TEST_F(SessionOnSlowDisksThreads, AJumpAwayFromThemWaitsForNone) {
    const test::Patience endless(std::chrono::hours(1));
    AddSilentClip(AddTrack(), kFrame);
    AddClip(AddTrack(), 50 * kFrame, 10 * kFrame);
    const Channels expected = GetMix(50 * kFrame, 5 * kFrame);
    UseSession();
    player->Play();
    mDisks.front()->WaitUntilAsked();
    player->SetPosition(50 * kFrame);
    test::ExpectSame(Run(5 * kFrame), expected, 1e-5f);
}

TEST_F(SessionOnSlowDisksThreads, OnlyWhatLiesOnADiskThatDoesNotAnswerIsMissing) {
    const TrackPtr silent = AddTrack();
    AddClip(AddTrack(), 0, 10 * kFrame);
    const Channels whole = GetMix(0, 10 * kFrame);
    const auto expectOther = [&](std::int64_t inCount) {
        const auto start = player->GetPosition();
        Channels expected;
        for (const test::Samples& channel : whole)
            expected.emplace_back(channel.begin() + start, channel.begin() + start + inCount);
        test::ExpectSame(Run(inCount), expected, 1e-5f);
    };
    std::vector<ClipPtr> clips;
    for (int i = 0; i < 40; ++i) clips.push_back(AddSilentClip(silent));
    UseSession();
    player->Play();
    expectOther(5 * kFrame);
    player->SetPosition(8 * kFrame);
    expectOther(kFrame);
    // Deleting them waits for nobody.
    for (const ClipPtr& clip : clips) session->RemoveAudioSourceSequenceClip(clip, silent);
    clips.clear();
    expectOther(kFrame / 2);
}

/// Their effects need audio before the first sample.
TEST_F(SessionOnSlowDisksThreads, PlaybackStartsAndJumpsWithoutADiskThatDoesNotAnswer) {
    const test::TestFilter::Installation installation(3000);
    const TrackPtr silent = AddTrack(), track = AddTrack();
    AddClip(track, 0, 10 * kFrame);
    const Channels whole = GetMix(0, 10 * kFrame);
    AddSilentClip(silent)->GetAudioFilterComponentRack()->SetSlotEffect(0, test::TestFilter::kID, true, nullptr);
    for (const TrackPtr& each : {silent, track})
        each->GetAudioFilterComponentRack()->SetSlotEffect(0, test::TestFilter::kID, true, nullptr);
    UseSession();
    for (const std::int64_t position : {2 * kFrame, 8 * kFrame}) {
        player->SetPosition(position);
        player->Play();
        Channels expected;
        for (const test::Samples& channel : whole)
            expected.emplace_back(channel.begin() + position, channel.begin() + position + 10000);
        test::ExpectSame(Run(10000), expected, 1e-5f);
    }
}

/// It is read earlier than it is heard, so that it keeps in step with them.
TEST_F(SessionPlayerThreads, AFrozenTrackIsReadAheadByAsMuchAsTheEffectsOfOthersTake) {
    constexpr std::int64_t kLatency = 3000;
    const test::TestFilter::Installation installation(kLatency);
    const TrackPtr track = AddTrack(), other = AddTrack();
    AddClip(track, 0, kFrame);
    track->GetPreRenderState()->SetMode(true);
    session->SetPreRenderedFile(track, test::MakeAudioFile({MakeNoise(kFrame), MakeNoise(kFrame)}));
    const AudioClipTrackPrefetchSource source(session, track);
    const std::int64_t before = source.GetNumSamplesAheadOfPlayback();
    UseSession();
    player->Play();
    for (const std::uint32_t slot : {0, 1}) {
        other->GetAudioFilterComponentRack()->SetSlotEffect(slot, test::TestFilter::kID, true, nullptr);
        EXPECT_EQ(source.GetNumSamplesAheadOfPlayback(), before + (slot + 1) * kLatency);
    }
}

TEST_F(SessionPlayerThreads, ALoopEndsWithTheContentWhenItIsAskedTo) {
    AddClip(AddTrack(), 0, kFrame + 5000);
    UseSession();
    player->GetMasterPlaybackStream()->SetLoopOnContentDuration(true);
    player->SetLooping(true);
    player->Play();
    const std::int64_t length = kFrame + 5000;
    const Channels once = GetMix(0, length);
    Channels expected(2);
    for (int pass = 0; pass < 3; ++pass)
        for (std::size_t c = 0; c < 2; ++c) expected[c].insert(expected[c].end(), once[c].begin(), once[c].end());
    test::ExpectSame(Run(3 * length), expected, 1e-5f);
}

TEST_F(SessionPlayerThreads, ALoopKeepsItsEndsWhenTheSessionGrows) {
    constexpr std::int64_t kStart = 10000, kEnd = 50000, kLength = kEnd - kStart;
    const TrackPtr track = AddTrack();
    AddClip(track, 0, 3 * kFrame);
    UseSession();
    player->SetLoopBackTime(kStart);
    player->SetEndTime(kEnd);
    player->SetLooping(true);
    player->SetPosition(kStart);
    player->Play();
    const Channels once = GetMix(kStart, kLength);
    for (int pass = 0; pass < 4; ++pass) {
        SCOPED_TRACE(pass);
        test::ExpectSame(Run(kLength, 900), once, 1e-5f);
        AddClip(track, (pass + 1) * 10'000'000, 1000);
    }
}

/// What other programs do to a clip's file while it plays.
TEST_F(SessionPlayerThreads, AFileThatGoesTakesNothingElseWithIt) {
    constexpr std::int64_t kLength = 20 * kFrame, kCut = 10 * kFrame, kBytesPerSample = 2 * sizeof(float);
    const Channels audio{MakeNoise(kLength, 51), MakeNoise(kLength, 52)};
    const test::Bytes take = test::MakeWaveOf(audio);
    const std::u16string path = store.Folder() / "take.wav", otherPath = store.Folder() / "other.wav";
    AddClip(AddTrack(), 0, kLength);
    const Channels rest = GetMix(0, kLength);
    const TrackPtr track = AddTrack();
    UseSession();
    int errors = 0;
    const boost::signals2::scoped_connection connection =
        afs::AudioFileSystem::GetFileIOErrorSignal().connect([&](const auto&) { ++errors; });

    enum Fate { kRemoved, kReplaced, kCutShort };
    for (const Fate fate : {kRemoved, kReplaced, kCutShort}) {
        SCOPED_TRACE(fate);
        test::WriteFile(path, take);
        const auto file = afs::AudioFileSystem::AudioFileOpenWave(path, session->GetAudioFormat(), true);
        const ClipPtr clip = AudioSourceSequenceClip::CreateClip(0, kLength, 0, session->GetAudioFormat(),
                                                                 AudioSourceSequence::Create(u"Take", file, u""));
        session->AddAudioSourceSequenceClip(clip, track, true, true);
        Channels expected = GetMix(0, kLength);
        player->SetPosition(0);
        player->Play();
        Channels heard = Run(kFrame);
        if (fate == kRemoved) std::filesystem::remove(path);
        if (fate == kReplaced) {
            test::WriteFile(otherPath, test::MakeWaveOf(Negate(audio)));
            std::filesystem::rename(otherPath, path);
        }
        if (fate == kCutShort) std::filesystem::resize_file(path, take.size() - (kLength - kCut) * kBytesPerSample);
        const Channels others = Run(kLength - kFrame);
        bool isLost = false;
        for (std::size_t c = 0; c < 2; ++c) {
            heard[c].insert(heard[c].end(), others[c].begin(), others[c].end());
            if (fate != kCutShort) continue;
            // What is read in one go is heard whole or not at all, and some of it may have been in memory.
            for (std::int64_t start = kCut - kFrame; start < kLength; start += kFrame) {
                if (std::abs(heard[c][start] - rest[c][start]) > 1e-5f) continue;
                std::copy_n(rest[c].begin() + start, kFrame, expected[c].begin() + start);
                isLost = true;
            }
        }
        test::ExpectSame(heard, expected, 1e-5f);
        store.Pump();
        EXPECT_EQ(std::exchange(errors, 0) > 0, isLost);
        player->StopSynchronous(true, true);
        session->RemoveAudioSourceSequenceClip(clip, track);
    }
}

/// A session that is edited a thousand times a second.
TEST_F(SessionPlayerThreads, TheDeviceNeitherWaitsNorAllocatesWhateverIsEdited) {
    const std::vector<TrackPtr> tracks{AddTrack(), AddTrack(), AddTrack()};
    std::vector<ClipPtr> clips;
    for (int i = 0; i < 10; ++i) clips.push_back(AddClip(tracks[0], i * 20000, 20000));
    UseSession();
    player->Play();
    Run(1000);
    test::GuardCycles();
    for (std::size_t edit = 0; edit < 20000; ++edit) {
        const ClipPtr& clip = clips[edit % clips.size()];
        MoveClip(clip, tracks[edit % 3], static_cast<std::int64_t>(edit * 977 % 200000));
        if (edit % 11 != 0) continue;
        const auto track = boost::dynamic_pointer_cast<AudioClipTrack>(session->TrackForClip(clip));
        session->RemoveAudioSourceSequenceClip(clip, track);
        session->AddAudioSourceSequenceClip(clip, tracks[1], true, true);
        if (player->GetPosition() > 200000) player->SetPosition(0);
        lumaudiodevice::RunManualCycle(512, nullptr, nullptr);
        store.Pump();
    }
}

}  // namespace
}  // namespace vtb
