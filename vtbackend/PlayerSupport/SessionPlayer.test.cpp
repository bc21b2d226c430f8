#include "support/DocumentPlayer.h"
#include "support/Patience.h"
#include "support/PlainMixer.h"
#include "support/StuckDisk.h"
#include "support/TestFilter.h"
#include "support/WaveFile.h"
#include "vtbackend/AudioFileSubSystem/AudioFileCache.h"
#include "vtbackend/AudioFileSubSystem/AudioFileSystem.h"
#include "vtbackend/AudioFileSubSystem/VirtualAudioFile.h"
#include "vtbackend/AudioSourceSequence/AudioSource.h"
#include "vtbackend/core/InputMonitoringMode.h"
#include "vtbackend/core/PreRenderState.h"
#include "vtbackend/MixingEngine/automation/AudioParameterList.h"
#include "vtbackend/MixingEngine/components/AudioFaderComponent.h"
#include "vtbackend/MixingEngine/effects/AudioFilterComponentRack.h"
#include "vtbackend/MixingEngine/metronome/MetronomeComponent.h"
#include "vtbackend/MixingEngine/outputs/AudioSendComponent.h"
#include "vtbackend/MixingEngine/rendering/MultitrackSequenceRenderer.h"
#include "vtbackend/multitrack/AudioClipTrack.h"
#include "vtbackend/multitrack/AudioSourceSequenceClip.h"
#include "vtbackend/multitrack/AudioTrackGroup.h"
#include "vtbackend/multitrack/BusTrack.h"
#include "vtbackend/multitrack/ClipMove.h"
#include "vtbackend/multitrack/MasterTrack.h"
#include "vtbackend/multitrack/MetronomeTrack.h"
#include "vtbackend/multitrack/MultitrackSequence.h"
#include "vtbackend/PlayerSupport/MultitrackSequencePlaybackStream.h"

#include <algorithm>
#include <atomic>
#include <bit>
#include <cmath>
#include <filesystem>
#include <numbers>
#include <random>
#include <string>
#include <thread>
#include <utility>

#include <sys/stat.h>

namespace vtb {
namespace {

using test::Channels;
using test::MakeNoise;
using TrackPtr = AudioClipTrack::Ptr;
using ClipPtr = AudioSourceSequenceClip::Ptr;

/// A player over a session at 48000 Hz with stereo tracks.
class SessionPlayerThreads : public test::PlayerOnDevice {
protected:
    static constexpr std::int64_t kFrame = 32768;  // of what is read ahead

    void UseSession() { Use(NewPlayerFactory::Create(session)); }
    TrackPtr AddTrack() {
        const TrackPtr track = AudioClipTrack::Create(session->GetAudioFormat(), {});
        session->AppendAudioClipTrack(track);
        return track;
    }
    ClipPtr MakeClip(std::int64_t inStart, std::int64_t inLength) {
        const Channels noise{MakeNoise(inLength, ++mSeed), MakeNoise(inLength, ++mSeed)};
        return AudioSourceSequenceClip::CreateClip(inStart, inStart + inLength, 0, session->GetAudioFormat(),
                                                   test::MakeDocument(noise));
    }
    ClipPtr AddClip(const TrackPtr& inTrack, std::int64_t inStart, std::int64_t inLength) {
        const ClipPtr clip = MakeClip(inStart, inLength);
        clip->SetZOrder(++mZOrder);
        session->AddAudioSourceSequenceClip(clip, inTrack, true, true);
        return clip;
    }
    void MoveClip(const ClipPtr& inClip, const TrackPtr& inTrack, std::int64_t inStart) {
        const ClipMove::Ptr move(new ClipMove(inClip, session->TrackForClip(inClip)));
        move->destTrack = inTrack;
        move->destStart = inStart;
        move->destEnd = inStart + inClip->GetDuration();
        move->destZOrderOtherTrack = inClip->GetZOrder();
        session->MoveClips({move});
    }
    Channels GetMix(std::int64_t inStart, std::int64_t inCount) const {
        return test::PlainMixer(*session, inStart, inCount).Mix();
    }
    /// Plays on, and compares it with the session as it is now.
    void ExpectSession(std::int64_t inCount, std::int64_t inBlock = 1000) {
        const std::int64_t position = player->GetPosition();
        test::ExpectSame(Run(inCount, inBlock), GetMix(position, inCount), 1e-5f);
    }

    const MultitrackSequence::Ptr session =
        MultitrackSequence::Create({}, zodedezezuriz::CreateStereoChannelLayout(), 48000);

private:
    unsigned mSeed = 0;
    std::int32_t mZOrder = 0;
};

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
    player->SetPosition(30000);
    player->Play();
    Channels mix = GetMix(5000, 25000);
    for (test::Samples& channel : mix) std::reverse(channel.begin(), channel.end());
    test::ExpectSame(Run(25000, 700), mix, 1e-5f);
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
    constexpr std::int64_t kEnd = 24000;
    const test::TestFilter::Installation installation(700);
    const TrackPtr track = AddTrack();
    AddClip(track, 0, 2 * kFrame);
    const auto rack = track->GetAudioFilterComponentRack();
    rack->SetSlotEffect(0, test::TestFilter::kID, true, nullptr);
    rack->SetSlotEffect(1, test::TestFilter::kID, true, nullptr);
    for (const std::uint32_t slot : {0, 1}) {
        const auto gain = rack->GetSlotVtComp(slot)->GetAudioParameterList()->GetSharedAudioParameter(0);
        for (const auto& [position, value] : {std::pair(std::int64_t(0), 0.5f), {kEnd, 0.5f}, {kEnd + 1, 0.0f}})
            gain->GetKeyframeContainer()->InsertKeyframe(position, gain->GetNormalizer()->GetNormalizedValue(value),
                                                         false, true);
    }
    track->SetAutomationMode(kAutomationMode_Read);
    UseSession();
    player->SetEndTime(kEnd);
    player->SetLooping(true);
    player->Play();
    const Channels once = GetMix(0, kEnd);
    for (int pass = 0; pass < 3; ++pass) test::ExpectSame(Run(kEnd), once, 1e-5f);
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
        if (loops) position = loopBack + 1 + upTo(loopEnd - loopBack - 1);
        SCOPED_TRACE("step " + std::to_string(step) + ", edit " + std::to_string(edit) + ", from " +
                     std::to_string(position) + (isReverse ? " backwards" : "") + (loops ? " in a loop" : ""));
        player->SetPosition(position);
        Channels expected(2);
        for (std::int64_t left = count; left > 0;) {
            const std::int64_t upToTurn = !loops ? left : isReverse ? position - loopBack : loopEnd - position;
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
    ClipPtr AddSilentClip(const TrackPtr& inTrack) {
        const boost::intrusive_ptr<test::StuckDisk> disk = mDisks.emplace_back(new test::StuckDisk(0));
        const auto path = store.Folder() / (std::to_string(mDisks.size()) + " does not answer");
        const auto format = zodedezezuriz::AudioFormat::CreateDefaultAudioFormat(1, 48000);
        const auto file = afs::AudioFileSystem::AudioFileOpen(path, kLength * std::int64_t{sizeof(float)}, 0, disk);
        file->SetFormat(format);
        const auto document = AudioSourceSequence::CreateEmpty({}, format);
        document->ReplaceAudio(AudioSource::Create(file, 0), 0);
        const ClipPtr clip = AudioSourceSequenceClip::CreateClip(0, kLength, 0, format, document);
        session->AddAudioSourceSequenceClip(clip, inTrack, true, true);
        return clip;
    }

private:
    const test::Patience mPatience{std::chrono::seconds(3)};
    std::vector<boost::intrusive_ptr<test::StuckDisk>> mDisks;
};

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

test::Bytes MakeWaveOf(const Channels& inChannels) {
    using test::operator+;
    constexpr int kFloat = 3;
    test::Bytes samples;
    for (std::size_t i = 0; i < inChannels[0].size(); ++i)
        for (const test::Samples& channel : inChannels)
            test::Append(samples, std::bit_cast<std::uint32_t>(channel[i]), sizeof(float));
    return test::MakeWave(test::MakeFormatChunk(kFloat, 2, 48000, 32) + test::MakeChunk("data", samples));
}

/// What other programs do to a clip's file while it plays.
TEST_F(SessionPlayerThreads, AFileThatGoesTakesNothingElseWithIt) {
    constexpr std::int64_t kLength = 20 * kFrame, kCut = 10 * kFrame, kBytesPerSample = 2 * sizeof(float);
    const Channels audio{MakeNoise(kLength, 51), MakeNoise(kLength, 52)};
    const test::Bytes take = MakeWaveOf(audio);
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
            test::WriteFile(otherPath, MakeWaveOf(Negate(audio)));
            std::filesystem::rename(otherPath, path);
        }
        if (fate == kCutShort) std::filesystem::resize_file(path, take.size() - (kLength - kCut) * kBytesPerSample);
        const Channels others = Run(kLength - kFrame);
        for (std::size_t c = 0; c < 2; ++c) {
            heard[c].insert(heard[c].end(), others[c].begin(), others[c].end());
            if (fate != kCutShort) continue;
            const std::int64_t lost = kCut - kFrame;  // what is read in one go is heard whole or not at all
            std::copy(rest[c].begin() + lost, rest[c].end(), expected[c].begin() + lost);
        }
        test::ExpectSame(heard, expected, 1e-5f);
        store.Pump();
        EXPECT_EQ(std::exchange(errors, 0) > 0, fate == kCutShort);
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
    GuardCycles();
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

/// Records two inputs on two tracks: port 2 is the device's first channel, port 3 the second.
class SessionRecordingThreads : public SessionPlayerThreads {
protected:
    static constexpr std::int64_t kBlock = 1000;

    ClipPtr MakeArmedClip(const zodedezezuriz::AudioFormat& inFormat, std::int64_t inStart) {
        const ClipPtr clip = AudioSourceSequenceClip::CreateClip(inStart, inStart, 0, inFormat,
                                                                 AudioSourceSequence::CreateEmpty({}, inFormat));
        clip->ArmForRecord(true);
        clip->SetRecordedFilePath(store.Folder() / (std::to_string(++mRecordings) + ".wav"));
        return clip;
    }
    ClipPtr AddArmedClip(const TrackPtr& inTrack, std::int64_t inStart) {
        const ClipPtr clip = MakeArmedClip(inTrack->GetAudioFormat(), inStart);
        session->AddAudioSourceSequenceClip(clip, inTrack, true, true);
        return clip;
    }
    TrackPtr AddArmedTrack(std::int32_t inPort) {
        const auto mono = zodedezezuriz::AudioFormat::CreateDefaultAudioFormat(1, 48000);
        const TrackPtr track = AudioClipTrack::Create(mono, {});
        session->AppendAudioClipTrack(track);
        track->SetInputPortID(inPort);
        track->ArmForRecord(true);
        return track;
    }
    MultitrackSequencePlaybackStream& Stream() {
        return dynamic_cast<MultitrackSequencePlaybackStream&>(*player->GetMasterPlaybackStream());
    }
    /// Runs on with the input from where the player stands.
    void Feed(const Channels& inInput, std::int64_t inCount) {
        Channels ahead;
        for (const test::Samples& channel : inInput)
            ahead.emplace_back(channel.begin() + player->GetPosition(), channel.end());
        Run(inCount, kBlock, ahead);
    }
    /// What was played to a place on the timeline arrives a little later, and belongs there.
    void ExpectInput(const AudioSourceSequenceClip& inClip, const test::Samples& inInput, std::int64_t inCount) {
        const Channels recorded = test::ReadAll(*inClip.GetTrueAudioSourceSequence());
        const auto latency = Stream().GetMultitrackSequenceRenderer()->GetTotalRecordingLatency();
        ASSERT_EQ(std::ssize(recorded[0]), inCount);
        EXPECT_EQ(inClip.GetDuration(), inCount);
        const auto first = inInput.begin() + inClip.GetStartTime() + latency;
        test::ExpectSame(recorded, {test::Samples(first, first + inCount)});
    }

private:
    int mRecordings = 0;
};

TEST_F(SessionRecordingThreads, AClipBeginsWhereItIsPunchedInWhilePlaybackGoesOn) {
    const TrackPtr first = AddArmedTrack(3), second = AddArmedTrack(3);
    const TrackPtr music = AddTrack();
    UseSession();
    const Channels input{MakeNoise(200000, 71), MakeNoise(200000, 72)};
    player->Play();
    Feed(input, 20000);
    first->SetInputPortID(2);  // which nobody has used yet
    const ClipPtr left = AddArmedClip(first, 0);
    player->Record();
    Feed(input, 10000);
    // Another track joins in, and the session is edited meanwhile.
    const ClipPtr right = AddArmedClip(second, 0);
    Stream().PunchInRecordingStreamForClip(second, right);
    AddClip(music, 50000, 1000);
    Feed(input, 20000);
    Stream().PunchOutRecordingStreamForClip(left);
    Feed(input, 15000);
    player->StopRecord();
    Feed(input, 10000);
    EXPECT_TRUE(player->IsPlaying());
    player->StopSynchronous(true, true);
    const std::int64_t latency = Stream().GetMultitrackSequenceRenderer()->GetTotalRecordingLatency();
    EXPECT_EQ(left->GetStartTime(), 20000 - latency);
    EXPECT_EQ(right->GetStartTime(), 30000 - latency);
    ExpectInput(*left, input[0], 30000);
    ExpectInput(*right, input[1], 35000);
}

/// It shares its input with one that needs a single channel.
TEST_F(SessionRecordingThreads, AStereoTrackMayComeWhileAMonoSessionPlays) {
    const auto mono = zodedezezuriz::AudioFormat::CreateDefaultAudioFormat(1, 48000),
               stereo = session->GetAudioFormat();
    const auto speech = MultitrackSequence::Create({}, mono.GetChannelLayout(), 48000);
    speech->AppendAudioClipTrack(AudioClipTrack::Create(mono, {}));
    Use(NewPlayerFactory::Create(speech));
    player->Play();
    Run(5000);
    const TrackPtr track = AudioClipTrack::Create(stereo, {});
    speech->AppendAudioClipTrack(track);
    track->ArmForRecord(true);
    const ClipPtr clip = MakeArmedClip(stereo, 0);
    speech->AddAudioSourceSequenceClip(clip, track, true, true);
    const Channels input{MakeNoise(50000, 71), MakeNoise(50000, 72)};
    player->Record();
    Feed(input, 30000);
    player->StopSynchronous(true, true);
    const std::int64_t first = clip->GetStartTime() + kBlock;  // what was played to it came in a cycle later
    Channels expected;
    for (const test::Samples& channel : input) expected.emplace_back(channel.begin() + first, channel.begin() + 35000);
    test::ExpectSame(test::ReadAll(*clip->GetTrueAudioSourceSequence()), expected);
}

TEST_F(SessionRecordingThreads, ATakeStaysWhateverIsRecordedAfterIt) {
    const TrackPtr track = AddArmedTrack(2);
    const ClipPtr first = AddArmedClip(track, 0);
    UseSession();
    const Channels input{MakeNoise(100000, 71), MakeNoise(100000, 72)};
    const auto record = [&](std::int64_t inPosition, std::int64_t inCount) {
        player->SetPosition(inPosition);
        player->Record();
        Run(inCount, kBlock, {test::Samples(input[0].begin() + inPosition, input[0].end()), input[1]});
        player->StopSynchronous(true, true);
    };
    record(0, 40000);
    const std::u16string path = first->GetRecordedFilePath();
    const test::Bytes take = test::ReadFile(path);
    ExpectInput(*first, input[0], 39000);

    for (const char* const name : {"1 2.wav", "1 3.wav"}) {
        record(0, 10000);
        EXPECT_EQ(first->GetRecordedFilePath(), store.Folder() / name);
        EXPECT_EQ(test::ReadFile(path), take);
        ExpectInput(*first, input[0], 39000);
    }

    // The first clip is still armed.
    const test::Bytes secondTake = test::ReadFile(first->GetRecordedFilePath());
    const ClipPtr second = AddArmedClip(track, 50000);
    record(50000, 20000);
    EXPECT_EQ(test::ReadFile(path), take);
    EXPECT_EQ(test::ReadFile(first->GetRecordedFilePath()), secondTake);
    ExpectInput(*first, input[0], 39000);
    ExpectInput(*second, input[0], 19000);
}

TEST_F(SessionRecordingThreads, TwoClipsWithOneFileNameGetAFileEach) {
    const ClipPtr left = AddArmedClip(AddArmedTrack(2), 0), right = AddArmedClip(AddArmedTrack(3), 0);
    right->SetRecordedFilePath(left->GetRecordedFilePath());
    UseSession();
    const Channels input{MakeNoise(40000, 71), MakeNoise(40000, 72)};
    player->Record();
    Run(40000, kBlock, input);
    player->StopSynchronous(true, true);
    ExpectInput(*left, input[0], 39000);
    ExpectInput(*right, input[1], 39000);
}

TEST_F(SessionRecordingThreads, ATakeWithoutAPlaceForItsFileIsKeptAndTheUserIsTold) {
    const TrackPtr track = AddArmedTrack(2);
    UseSession();
    const Channels input{MakeNoise(100000, 71), MakeNoise(100000, 72)};
    int told = 0;
    const boost::signals2::scoped_connection connection =
        afs::AudioFileSystem::GetDirectWriteOutOfSpaceSignal().connect([&](const auto&) { ++told; });
    const std::u16string pipe = store.Folder() / "pipe.wav";
    ASSERT_EQ(::mkfifo(std::filesystem::path(pipe).c_str(), 0600), 0);
    for (const std::u16string& path : {std::u16string(), store.Folder() / "missing/take.wav", pipe}) {
        const ClipPtr clip = AddArmedClip(track, 0);
        clip->SetRecordedFilePath(path);
        player->SetPosition(0);
        player->Record();
        Run(40000, kBlock, input);
        player->StopSynchronous(true, true);
        store.Pump();
        ExpectInput(*clip, input[0], 39000);
        EXPECT_EQ(std::exchange(told, 0), 1);
        clip->ArmForRecord(false);
    }
    EXPECT_TRUE(std::filesystem::is_fifo(pipe));
}

TEST_F(SessionRecordingThreads, APunchOutByHandEndsItsTakeAndNoOther) {
    const TrackPtr track = AddArmedTrack(2);
    UseSession();
    const Channels input{MakeNoise(100000, 71), MakeNoise(100000, 72)};
    for (const bool hasRange : {false, true}) {
        SCOPED_TRACE(hasRange);
        const ClipPtr clip = AddArmedClip(track, 0);
        clip->SetHasPunchIn(hasRange);
        clip->SetHasPunchOut(hasRange);
        if (hasRange) clip->TrimEnd(50000);
        player->SetPosition(0);
        player->Record();
        Run(30000, kBlock, input);
        Stream().PunchOutRecordingStreamForClip(clip);
        Run(10000);
        player->StopSynchronous(true, true);
        ExpectInput(*clip, input[0], 29000);

        player->SetPosition(0);
        player->Record();
        Run(10000, kBlock, input);
        player->StopSynchronous(true, true);
        ExpectInput(*clip, input[0], 29000);
        clip->ArmForRecord(false);
    }
}

TEST_F(SessionRecordingThreads, ARecordingThatBeginsAfterAPauseLiesWhereItWasPlayed) {
    const TrackPtr first = AddArmedTrack(2), second = AddArmedTrack(3);
    const ClipPtr left = AddArmedClip(first, 0);
    UseSession();
    const Channels input{MakeNoise(100000, 71), MakeNoise(100000, 72)};
    player->Record();
    Feed(input, 10000);
    player->Pause();
    player->Unpause();
    Feed(input, 10000);
    const ClipPtr right = AddArmedClip(second, 0);
    Stream().PunchInRecordingStreamForClip(second, right);
    Feed(input, 20000);
    player->StopSynchronous(true, true);
    EXPECT_EQ(right->GetStartTime(), 20000 - Stream().GetMultitrackSequenceRenderer()->GetTotalRecordingLatency());
    ExpectInput(*left, input[0], 39000);
    ExpectInput(*right, input[1], 20000);
}

TEST_F(SessionRecordingThreads, TheInputIsHeardWheneverNothingPlays) {
    AddArmedTrack(2)->SetInputMonitoringMode(kInputMonitoringMode_Audio);
    UseSession();
    const Channels input{MakeNoise(10000, 71), MakeNoise(10000, 72)};
    const auto expectInput = [&] {
        const test::Samples heard = Run(10000, kBlock, input)[0];
        EXPECT_GT(*std::max_element(heard.begin() + 5000, heard.end()), 0.1f);
    };
    player->SetInputMonitoring(true);
    expectInput();
    player->Play();
    Run(5000);
    player->Pause();
    expectInput();
    player->Unpause();
    Run(5000);
    player->StopSynchronous(true, true);
    expectInput();
    player->StartScrubbing();
    Run(5000);
    player->StopScrubbing();
    expectInput();

    // Another player of the session takes over, and gives it back.
    const auto other = NewPlayerFactory::Create(session), first = player;
    AddClip(AddTrack(), 0, 10000);
    Use(other);
    player->Play();
    ExpectSession(5000);
    Use(first);
    expectInput();
}

TEST_F(SessionRecordingThreads, EachInputLandsInItsOwnClipAtItsPlace) {
    const TrackPtr first = AddArmedTrack(2), idle = AddArmedTrack(2), second = AddArmedTrack(3);
    const ClipPtr left = AddArmedClip(first, 0), right = AddArmedClip(second, 0);
    AddClip(AddTrack(), 5000, 30000);
    UseSession();
    const Channels input{MakeNoise(100000, 71), MakeNoise(100000, 72)};
    player->Record();
    Run(60000, kBlock, input);
    player->StopSynchronous(true, true);
    ExpectInput(*left, input[0], 59000);
    ExpectInput(*right, input[1], 59000);
}

TEST_F(SessionRecordingThreads, ATrackThatIsRemovedAndBroughtBackGoesOnRecording) {
    const TrackPtr track = AddArmedTrack(2);
    const ClipPtr clip = AddArmedClip(track, 0);
    UseSession();
    const Channels input{MakeNoise(100000, 71), MakeNoise(100000, 72)};
    player->Record();
    Run(20000, kBlock, input);
    const std::int32_t index = track->GetIndex();
    session->RemoveAudioClipTrack(index);
    session->InsertAudioClipTrack(track, index, true);
    Feed(input, 30000);
    player->StopSynchronous(true, true);
    ExpectInput(*clip, input[0], 49000);
}

/// The microphone hears the loudspeakers, also when playback pauses, or when it begins a moment before the recording.
TEST_F(SessionRecordingThreads, WhatIsPlayedToTheMusicLiesBesideIt) {
    constexpr std::int64_t kInputLatency = 1300, kOutputLatency = 1500, kLength = 50000;
    constexpr std::int64_t kDelay = kInputLatency + kOutputLatency + kBlock;
    const auto stereo = zodedezezuriz::CreateStereoChannelLayout();
    lumaudiodevice::UseManualDevice({.inputLayout = stereo,
                                     .outputLayout = stereo,
                                     .inputLatency = kInputLatency,
                                     .outputLatency = kOutputLatency,
                                     .cycleLatency = kBlock});
    AddClip(AddTrack(), 0, 100000);
    const test::Samples music = GetMix(0, kLength)[0];
    const TrackPtr track = AddArmedTrack(2);
    track->SetInputMonitoringMode(kInputMonitoringMode_None);
    UseSession();
    test::Samples heard(kDelay);
    std::vector<std::int64_t> cycles;
    const auto run = [&](std::int64_t inCount) {
        for (std::int64_t done = 0; done < inCount;) {
            for (const std::int64_t cycle : cycles) {
                const test::Samples input(heard.end() - kDelay, heard.end());
                const test::Samples played = Run(cycle, cycle, {input, input})[0];
                heard.insert(heard.end(), played.begin(), played.end());
                done += cycle;
            }
        }
    };
    constexpr std::int64_t kNever = -1;
    struct Take {
        std::int64_t playedBefore, pausedAt = kNever;
        bool isArmedLate = false, isUneven = false;
    };
    for (const auto& [playedBefore, pausedAt, isArmedLate, isUneven] :
         {Take{0}, Take{0, 20 * kBlock}, Take{0, 0}, Take{0, 2 * kBlock}, Take{kBlock}, Take{10 * kBlock, 20 * kBlock},
          Take{10 * kBlock, kNever, true}, Take{10 * kBlock, 12 * kBlock, true}, Take{0, kNever, false, true},
          Take{10 * kBlock, 20 * kBlock, false, true}}) {
        cycles = isUneven ? std::vector<std::int64_t>{300, kBlock - 300} : std::vector{kBlock};
        SCOPED_TRACE(std::to_string(playedBefore) + " before the recording, pause at " + std::to_string(pausedAt));
        const ClipPtr clip = AddArmedClip(track, 0);
        player->SetPosition(0);
        track->ArmForRecord(!isArmedLate);
        if (playedBefore > 0) player->Play();
        run(playedBefore);
        track->ArmForRecord(true);
        player->Record();
        if (pausedAt != kNever) {
            run(pausedAt - playedBefore);
            player->Pause();
            run(10 * kBlock);
            player->Unpause();
        }
        run(kLength - player->GetPosition());
        player->StopSynchronous(true, true);

        // What came back while it paused is lost.
        test::Samples expected = music;
        const std::int64_t start = clip->GetStartTime();
        const std::int64_t lost = std::max<std::int64_t>(pausedAt - kDelay, 0);
        std::fill(expected.begin() + lost, expected.begin() + std::max<std::int64_t>(pausedAt, 0), 0.0f);
        EXPECT_EQ(start, isArmedLate ? playedBefore : std::max<std::int64_t>(playedBefore - kDelay, 0));
        const Channels recorded = test::ReadAll(*clip->GetTrueAudioSourceSequence());
        test::ExpectSame(recorded, {test::Samples(expected.begin() + start, expected.end() - kDelay)}, 1e-5f);
        clip->ArmForRecord(false);
        session->RemoveAudioSourceSequenceClip(clip, track);
    }
}

/// The device runs on its own, and each pause may fall into any moment of it.
TEST_F(SessionRecordingThreads, APauseNeitherLosesNorAddsInput) {
    const ClipPtr clip = AddArmedClip(AddArmedTrack(2), 0);
    UseSession();
    player->Record();
    std::atomic<bool> isRunning{true};
    std::thread device([&] {
        while (isRunning) {
            lumaudiodevice::RunManualCycle(16, nullptr, nullptr);
            std::this_thread::yield();
        }
    });
    const auto playOn = [&](std::int64_t inCount) {
        for (const std::int64_t end = player->GetPosition() + inCount; player->GetPosition() < end;) store.Pump();
    };
    playOn(1000);
    for (int i = 0; i < 200; ++i) {
        player->Pause();
        player->Unpause();
        playOn(50);
    }
    player->Pause();
    const std::int64_t position = player->GetPosition();
    isRunning = false;
    device.join();
    player->StopSynchronous(true, true);
    EXPECT_EQ(clip->GetDuration(), position - 16);
}

TEST_F(SessionRecordingThreads, APunchRangeHoldsWhatWasPlayedToIt) {
    const TrackPtr track = AddArmedTrack(2);
    const ClipPtr clip = AddArmedClip(track, 20000);
    clip->SetHasPunchIn(true);
    clip->SetHasPunchOut(true);
    clip->TrimEnd(15500);
    UseSession();
    const Channels input{MakeNoise(100000, 71), MakeNoise(100000, 72)};
    player->SetPosition(10000);
    player->Record();
    Run(50000, kBlock, {test::Samples(input[0].begin() + 10000, input[0].end()), input[1]});
    player->StopSynchronous(true, true);
    ExpectInput(*clip, input[0], 15500);
}

/// No block runs between the end of the first recording and the beginning of the second.
TEST_F(SessionRecordingThreads, OneRecordingFollowsAnotherAtOnce) {
    const TrackPtr track = AddArmedTrack(2);
    AddClip(AddTrack(), 0, 100000);
    UseSession();
    const Channels input{MakeNoise(100000, 71), MakeNoise(100000, 72)};
    const auto run = [&] {
        const auto from = input[0].begin() + player->GetPosition();
        Run(20000, kBlock, {test::Samples(from, input[0].end()), test::Samples(from, input[0].end())});
    };
    player->Play();
    run();
    const ClipPtr first = AddArmedClip(track, 0);
    player->Record();
    run();
    player->StopRecord();
    first->ArmForRecord(false);
    const ClipPtr second = AddArmedClip(track, 0);
    player->Record();
    run();
    player->StopSynchronous(true, true);
    ExpectInput(*first, input[0], 20000);
    ExpectInput(*second, input[0], 20000);
}

/// Whatever happens to the others, a recording goes on.
TEST_F(SessionRecordingThreads, TracksAndClipsComeAndGoWhileOthersRecord) {
    const TrackPtr kept = AddArmedTrack(2), removed = AddArmedTrack(3), emptied = AddArmedTrack(3);
    const ClipPtr clip = AddArmedClip(kept, 0), lost = AddArmedClip(removed, 0), other = AddArmedClip(emptied, 0);
    UseSession();
    const Channels input{MakeNoise(100000, 71), MakeNoise(100000, 72)};
    player->Record();
    Feed(input, 20000);
    session->RemoveAudioClipTrack(removed->GetIndex());
    Feed(input, 5000);
    session->RemoveAudioSourceSequenceClip(other, emptied);
    session->InsertAudioClipTrack(AudioClipTrack::Create(session->GetAudioFormat(), {}), 0, true);
    AddClip(AddTrack(), 10000, 50000);
    Feed(input, 20000);
    player->StopSynchronous(true, true);
    ExpectInput(*clip, input[0], 44000);
}

TEST_F(SessionRecordingThreads, AnEmptyClipMovesToWhereItsTakeWasPlayed) {
    const TrackPtr track = AddArmedTrack(2);
    UseSession();
    const Channels input{MakeNoise(100000, 71), MakeNoise(100000, 72)};
    for (const std::int64_t start : {50000, 0}) {
        const ClipPtr clip = AddArmedClip(track, start);
        player->SetPosition(20000);
        player->Record();
        Feed(input, 40000);
        player->StopSynchronous(true, true);
        EXPECT_EQ(clip->GetStartTime(), 20000);
        ExpectInput(*clip, input[0], 39000);
        clip->ArmForRecord(false);
    }
}

TEST_F(SessionRecordingThreads, ATakeOverAClipReplacesWhatWasHeardThen) {
    const ClipPtr clip = AddArmedClip(AddArmedTrack(2), 30000);
    UseSession();
    Channels input{MakeNoise(200000, 71), MakeNoise(200000, 72)};
    const auto record = [&](std::int64_t inFrom, std::int64_t inTo) {
        player->SetPosition(inFrom);
        player->Record();
        Feed(input, inTo - inFrom);
        player->StopSynchronous(true, true);
    };
    record(30000, 90000);
    test::Samples expected = test::ReadAll(*clip->GetTrueAudioSourceSequence())[0];
    input = {MakeNoise(200000, 73), MakeNoise(200000, 74)};
    for (const std::int64_t from : {10000, 50000}) {
        record(from, 60000);
        const std::int64_t first = std::max<std::int64_t>(from, 30000);
        std::copy(input[0].begin() + first + kBlock, input[0].begin() + 60000, expected.begin() + first - 30000);
        EXPECT_EQ(clip->GetStartTime(), 30000);
        test::ExpectSame(test::ReadAll(*clip->GetTrueAudioSourceSequence()), {expected});
    }
}

TEST_F(SessionRecordingThreads, EveryTakeIsHeardWhenPlaybackStartsAgain) {
    const TrackPtr track = AddTrack();
    track->SetInputPortID(1);
    track->ArmForRecord(true);
    track->SetInputMonitoringMode(kInputMonitoringMode_None);
    UseSession();
    const Channels input{MakeNoise(100000, 71), MakeNoise(100000, 72)};
    for (const bool staysArmed : {false, true}) {
        SCOPED_TRACE(staysArmed);
        const ClipPtr clip = AddArmedClip(track, 0);
        player->SetPosition(0);
        player->Record();
        Feed(input, 40000);
        player->StopSynchronous(true, true);
        clip->ArmForRecord(staysArmed);
        player->SetPosition(0);
        player->Play();
        ExpectSession(50000);
        player->StopSynchronous(true, true);
        session->RemoveAudioSourceSequenceClip(clip, track);
    }
}

TEST_F(SessionRecordingThreads, TheRoomOfATakeHasGoneBeforeTheNextOneBegins) {
    const ClipPtr clip = AddArmedClip(AddArmedTrack(2), 0);
    UseSession();
    const Channels input{MakeNoise(100000, 71), MakeNoise(100000, 72)};
    player->Play();
    for (int take = 0; take < 3; ++take) {
        player->Record();
        Feed(input, 20000);
        player->StopRecord();
    }
    player->StopSynchronous(true, true);
    ExpectInput(*clip, input[0], 20000);
}

TEST_F(SessionRecordingThreads, AFileThatIsRenamedMeanwhileIsStillThatOfTheTake) {
    const ClipPtr clip = AddArmedClip(AddArmedTrack(2), 0);
    UseSession();
    const Channels input{MakeNoise(100000, 71), MakeNoise(100000, 72)};
    player->Record();
    Feed(input, 60000);
    std::filesystem::rename(std::filesystem::path(store.Folder() / "1.wav"),
                            std::filesystem::path(store.Folder() / "2.wav"));
    Feed(input, 20000);
    player->StopSynchronous(true, true);
    const auto file = clip->GetRecordedVirtualAudioFile();
    file->GetAudioFileCache()->ReleaseAllBlocks(false);
    ExpectInput(*clip, input[0], 79000);
}

TEST_F(SessionRecordingThreads, ASessionThatIsClosedWhileItRecordsKeepsWhatItHas) {
    const ClipPtr clip = AddArmedClip(AddArmedTrack(2), 0);
    UseSession();
    const Channels input{MakeNoise(100000, 71), MakeNoise(100000, 72)};
    player->Record();
    Run(40000, kBlock, input);
    const std::int64_t latency = Stream().GetMultitrackSequenceRenderer()->GetTotalRecordingLatency();
    Use({});
    store.Pump();
    const Channels recorded = test::ReadAll(*clip->GetTrueAudioSourceSequence());
    test::ExpectSame(recorded, {test::Samples(input[0].begin() + latency, input[0].begin() + 40000)});
}

}  // namespace
}  // namespace vtb
