#include "support/Patience.h"
#include "support/SessionPlayer.h"
#include "support/TestDrive.h"
#include "support/TestFilter.h"
#include "support/VideoReader.h"
#include "support/WaveFile.h"
#include "vtbackend/AudioFileSubSystem/AudioFileCache.h"
#include "vtbackend/AudioFileSubSystem/AudioFileSystem.h"
#include "vtbackend/AudioFileSubSystem/VirtualAudioFile.h"
#include "vtbackend/core/InputMonitoringMode.h"
#include "vtbackend/layers/vidavad/PropList.h"
#include "vtbackend/MixingEngine/effects/AudioFilterComponent.h"
#include "vtbackend/MixingEngine/effects/AudioFilterComponentRack.h"
#include "vtbackend/MixingEngine/metronome/MetronomeComponent.h"
#include "vtbackend/multitrack/AudioClipTrack.h"
#include "vtbackend/multitrack/AudioSourceSequenceClip.h"
#include "vtbackend/multitrack/AudioTrackGroup.h"
#include "vtbackend/multitrack/MetronomeTrack.h"
#include "vtbackend/multitrack/MultitrackSequence.h"
#include "vtbackend/multitrack/VideoClip.h"
#include "vtbackend/multitrack/VideoClipTrack.h"
#include "vtbackend/PlayerSupport/MultitrackSequencePlaybackStream.h"
#include "vtbackend/PlayerSupport/NewVideoPlaybackStreamFactory.h"
#include "vtbackend/PlayerSupport/VideoPlaybackStream.h"

#include <algorithm>
#include <atomic>
#include <cmath>
#include <filesystem>
#include <functional>
#include <stdexcept>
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

/// Records two inputs on two tracks: port 2 is the device's first channel, port 3 the second.
class SessionRecordingThreads : public test::SessionPlayer {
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
        ASSERT_EQ(std::ssize(recorded[0]), inCount);
        EXPECT_EQ(inClip.GetDuration(), inCount);
        const auto first = inInput.begin() + inClip.GetStartTime() + kBlock;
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
    EXPECT_EQ(left->GetStartTime(), 20000 - kBlock);
    EXPECT_EQ(right->GetStartTime(), 30000 - kBlock);
    ExpectInput(*left, input[0], 30000);
    ExpectInput(*right, input[1], 35000);
}

TEST_F(SessionRecordingThreads, WhoPunchesIntoAClipThatRecordsLeavesItsTakeAlone) {
    const TrackPtr track = AddArmedTrack(2);
    const ClipPtr clip = AddArmedClip(track, 0);
    UseSession();
    const Channels input{MakeNoise(100000, 71), MakeNoise(100000, 72)};
    player->Record();
    Feed(input, 10000);
    Stream().PunchInRecordingStreamForClip(track, clip);
    Feed(input, 20000);
    player->StopSynchronous(true, true);
    ExpectInput(*clip, input[0], 29000);
}

/// The session asks its host for a stream that plays the pictures.
TEST_F(SessionRecordingThreads, AFilmThatIsDroppedIntoTheSessionLeavesTheTakeAlone) {
    const ClipPtr clip = AddArmedClip(AddArmedTrack(2), 0);
    UseSession();
    const VideoFormat format = test::MakeVideoFormat();
    const auto track = VideoClipTrack::Create(format, 48000, {});
    session->InsertVideoClipTrack(track, 0);
    session->ConnectCreateVideoPlaybackStream([&](const auto&, const auto& inTrack) {
        player->SetVideoPlaybackStream(
            NewVideoPlaybackStreamFactory::Create(session, inTrack, 0, 0, player->GetMessageQueue()));
    });
    const Channels input{MakeNoise(100000, 71), MakeNoise(100000, 72)};
    player->Record();
    Feed(input, 10000);
    session->AddVideoClip(VideoClip::CreateClip(0, 480000, 0, format, 48000, new test::VideoReader), track);
    EXPECT_TRUE(player->GetVideoPlaybackStream()->IsPlaying());
    Feed(input, 20000);
    player->StopSynchronous(true, true);
    ExpectInput(*clip, input[0], 29000);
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

TEST_F(SessionRecordingThreads, ARecordingThatAnEffectRefusesLeavesNoFile) {
    const test::TestFilter::Installation installation;
    const ClipPtr clip = AddArmedClip(AddArmedTrack(2), 0);
    const auto rack = AddTrack()->GetAudioFilterComponentRack();
    rack->SetSlotEffect(0, test::TestFilter::kID, true, nullptr);
    const auto component = boost::dynamic_pointer_cast<AudioFilterComponent>(rack->GetSlotVtComp(0));
    const auto effect = boost::dynamic_pointer_cast<test::TestFilter>(component->GetAudioFilter());
    UseSession();
    const std::u16string path = clip->GetRecordedFilePath();
    effect->onResume = [] { throw std::runtime_error("no licence"); };
    EXPECT_THROW(player->Record(), std::runtime_error);
    EXPECT_FALSE(std::filesystem::exists(path));

    effect->onResume = {};
    const Channels input{MakeNoise(40000, 71), MakeNoise(40000, 72)};
    player->Record();
    Run(40000, kBlock, input);
    player->StopSynchronous(true, true);
    EXPECT_EQ(clip->GetRecordedFilePath(), path);
    ExpectInput(*clip, input[0], 39000);
}

/// Whoever stops it, and whoever saves the session then, waits for the drive no more than whoever began it.
TEST_F(SessionRecordingThreads, ATakeIsWholeWhenItsDriveSleepsTheWholeTime) {
    const ClipPtr clip = AddArmedClip(AddArmedTrack(2), 0);
    UseSession();
    const Channels input{MakeNoise(90000, 71), MakeNoise(90000, 72)};
    const test::Patience patience(std::chrono::milliseconds(200));
    test::TestDrive drive;
    clip->SetRecordedFilePath(drive / "take.wav");
    drive.Sleep();
    player->Record();
    Run(90000, kBlock, input);
    player->StopSynchronous(true, true);
    ExpectInput(*clip, input[0], 89000);
    drive.Wake();
    while (!afs::AudioFileSystem::FlushSystemForRecover(nullptr, false)) std::this_thread::yield();
    EXPECT_EQ(clip->GetRecordedVirtualAudioFile()->GetVirtualFilename(), drive / "take.wav");
    clip->GetRecordedVirtualAudioFile()->GetAudioFileCache()->ReleaseAllBlocks(false);
    ExpectInput(*clip, input[0], 89000);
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
    EXPECT_EQ(right->GetStartTime(), 20000 - kBlock);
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

/// The device goes on while playback begins.
TEST_F(SessionRecordingThreads, ATakeBeginsWithPlaybackThoughTheInputIsHeardBefore) {
    struct SlowStream : zedevirav::PlaybackStream {
        void Start() override {
            PlaybackStream::Start();
            cycle();
        }
        void Process() override {
            cycle();
            PlaybackStream::Process();
        }
        std::function<void()> cycle;
    };
    const TrackPtr track = AddArmedTrack(2);
    track->SetInputMonitoringMode(kInputMonitoringMode_Audio);
    const ClipPtr clip = AddArmedClip(track, 0);
    UseSession();
    const boost::intrusive_ptr<SlowStream> slow(new SlowStream);
    slow->cycle = [] {
        const test::Samples noise = MakeNoise(kBlock, 70);
        const float* const early[] = {noise.data(), noise.data()};
        lumaudiodevice::RunManualCycle(kBlock, early, nullptr);
    };
    player->AddPlaybackStream(slow);
    player->SetInputMonitoring(true);
    const Channels input{MakeNoise(100000, 71), MakeNoise(100000, 72)};
    player->Record();
    Run(40000, kBlock, input);
    player->StopSynchronous(true, true);
    const Channels recorded = test::ReadAll(*clip->GetTrueAudioSourceSequence());
    test::ExpectSame(recorded, {test::Samples(input[0].begin() + kBlock, input[0].begin() + 40000)});
}

/// What was set for practising stays as it is.
TEST_F(SessionRecordingThreads, TheMetronomeIsHeardInATakeWhateverTheSpeed) {
    const ClipPtr clip = AddArmedClip(AddArmedTrack(2), 0);
    session->GetAudioTrackGroup()->GetMetronomeTrack()->GetMetronomeComp()->SetMetronomeEnabled(true);
    UseSession();
    for (const float speed : {1.0f, 0.5f, 2.0f}) {
        SCOPED_TRACE(speed);
        player->SetPosition(0);
        player->SetSpeed(speed);
        player->Record();
        const test::Samples heard = Run(48000)[0];
        player->StopSynchronous(true, true);
        EXPECT_GT(*std::max_element(heard.begin(), heard.end()), 0.01f);
    }
}

TEST_F(SessionRecordingThreads, WhoSwitchesTheInputOnWhileHeScrubsStillHearsTheSession) {
    AddClip(AddTrack(), 0, 100000);
    UseSession();
    player->StartScrubbing();
    Run(5000);
    player->SetInputMonitoring(true);
    Run(5000);
    const std::int64_t position = player->GetPosition();
    test::ExpectSame(Run(5000), GetMix(position, 5000), 1e-5f);
}

TEST_F(SessionRecordingThreads, WhileItPlaysTheInputsOfArmedTracksAreHeard) {
    const TrackPtr tracks[] = {AddArmedTrack(2), AddArmedTrack(3)};
    for (const TrackPtr& track : tracks) {
        track->SetInputMonitoringMode(kInputMonitoringMode_Audio);
        track->ArmForRecord(false);
    }
    UseSession();
    player->Play();
    const Channels input{test::Samples(5000, 0.1f), test::Samples(5000, 0.2f)};
    const struct {
        bool armed[2];
        float level;
    } cases[] = {{{false, false}, 0.0f},
                 {{true, false}, 0.1f},
                 {{true, true}, 0.3f},
                 {{false, true}, 0.2f},
                 {{false, false}, 0.0f}};
    for (const auto& c : cases) {
        for (std::size_t i = 0; i < std::size(tracks); ++i) tracks[i]->ArmForRecord(c.armed[i]);
        const float centre = std::sqrt(0.5f);
        EXPECT_NEAR(Run(5000, kBlock, input)[0].back(), c.level * centre, 1e-4f) << &c - cases;
    }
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

/// What is played meanwhile is missing, and the rest lies where it was played.
TEST_F(SessionRecordingThreads, ATrackThatIsRemovedAndBroughtBackGoesOnRecording) {
    const TrackPtr track = AddArmedTrack(2);
    UseSession();
    const Channels input{MakeNoise(100000, 71), MakeNoise(100000, 72)};
    for (const std::int64_t gone : {0, 10000}) {
        SCOPED_TRACE(gone);
        const ClipPtr clip = AddArmedClip(track, 0);
        player->SetPosition(0);
        player->Record();
        Feed(input, 20000);
        const std::int32_t index = track->GetIndex();
        session->RemoveAudioClipTrack(index);
        Feed(input, gone);
        session->InsertAudioClipTrack(track, index, true);
        Feed(input, 50000 - player->GetPosition());
        player->StopSynchronous(true, true);
        test::Samples expected = input[0];
        std::fill_n(expected.begin() + 20000, gone, 0.0f);
        ExpectInput(*clip, expected, 49000);
        clip->ArmForRecord(false);
    }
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

        const std::int64_t start = clip->GetStartTime();
        EXPECT_EQ(start, std::max<std::int64_t>(playedBefore - kDelay, 0));
        const Channels recorded = test::ReadAll(*clip->GetTrueAudioSourceSequence());
        test::ExpectSame(recorded, {test::Samples(music.begin() + start, music.end() - kDelay)}, 1e-5f);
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
            // Its time passes faster than any real one.
            if (Stream().HasRoomForRecording(16)) lumaudiodevice::RunManualCycle(16, nullptr, nullptr);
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
    lumaudiodevice::RunManualCycle(16, nullptr, nullptr);  // what was played to the last one comes in
    player->StopSynchronous(true, true);
    EXPECT_EQ(clip->GetDuration(), position);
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

TEST_F(SessionRecordingThreads, AClipThatGrowsWithATakeFadesOutAtItsNewEndAsFastAsBefore) {
    const TrackPtr track = AddTrack();
    track->SetInputPortID(1);
    track->ArmForRecord(true);
    const ClipPtr clip = AddClip(track, 0, 30000);
    clip->ArmForRecord(true);
    clip->SetFadeOutParams({.start = 28000, .end = 30000});
    UseSession();
    player->SetPosition(20000);
    player->Record();
    Run(40000, kBlock, {MakeNoise(40000, 71), MakeNoise(40000, 72)});
    player->StopSynchronous(true, true);
    EXPECT_EQ(clip->GetDuration(), 59000);
    EXPECT_EQ(clip->GetFadeOutParams().start, 57000);
    EXPECT_EQ(clip->GetFadeOutParams().end, 59000);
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

/// Playback goes on, and nothing but a click leads back to the take.
TEST_F(SessionRecordingThreads, ATakeIsHeardAsSoonAsItHasEnded) {
    const TrackPtr track = AddTrack();
    track->SetInputPortID(1);
    track->ArmForRecord(true);
    track->SetInputMonitoringMode(kInputMonitoringMode_None);
    UseSession();
    const Channels input{MakeNoise(200000, 71), MakeNoise(200000, 72)};
    player->SetLoopBackTime(5000);
    player->SetEndTime(60000);
    for (const bool loops : {false, true})
        for (const bool joins : {false, true})
            for (const bool hasAudio : {false, true}) {
                SCOPED_TRACE(testing::Message() << (loops ? "in a loop" : "straight on")
                                                << (joins ? ", punched in" : "") << (hasAudio ? ", over another" : ""));
                const ClipPtr clip = hasAudio ? AddClip(track, 0, 70000) : AddArmedClip(track, 0);
                clip->ArmForRecord(true);
                player->SetLooping(loops);
                player->SetPosition(10000);
                if (joins) {
                    player->Play();
                    Run(5000, kBlock, input);
                }
                player->Record();
                Run(70000, kBlock, input);
                player->StopRecord();
                store.PumpUntil([&] { return !clip->GetTrueAudioSourceSequence()->IsFormatHeld(); });
                Run(kBlock);  // the track fades in again
                player->SetPosition(5000);
                ExpectSession(55000);
                if (loops) player->SetPosition(5000);
                ExpectSession(30000);
                player->StopSynchronous(true, true);
                session->RemoveAudioSourceSequenceClip(clip, track);
            }
}

/// The clip doesn't know where the session turns, but has to know where its take goes on.
TEST_F(SessionRecordingThreads, AfterACrashWhatWasRecordedInALoopOfTheSessionLiesWhereItWasHeard) {
    const TrackPtr track = AddTrack();
    track->SetInputPortID(1);
    track->ArmForRecord(true);
    const ClipPtr clip = AddClip(track, 10000, 60000);
    clip->ArmForRecord(true);
    UseSession();
    const Channels input{MakeNoise(45000, 71), MakeNoise(45000, 72)};
    player->SetLoopBackTime(30000);
    player->SetLooping(true);
    for (const bool endsWithSession : {false, true}) {
        SCOPED_TRACE(endsWithSession ? "up to the end of the session" : "in a part of it");
        player->SetEndTime(endsWithSession ? zedevirav::Playable::kInvalidPunchTime : 40000);
        player->SetPosition(endsWithSession ? 60000 : 35000);
        player->Record();
        Run(7000, kBlock, input);
        const auto document = clip->GetTrueAudioSourceSequence();
        store.PumpUntil([&] { return !document->GetAudioSourceChannel(0)->GetTakes().empty(); });
        vidavad::proplist::PropList stored;
        document->SerializeOut(stored);
        Run(25000, kBlock, input);
        player->StopSynchronous(true, true);
        const auto restored = AudioSourceSequence::CreateFromSerialized(stored);
        ASSERT_TRUE(restored);
        test::ExpectSame(test::ReadAll(*restored), test::ReadAll(*document));
    }
}

/// What had been written by then tells of the change.
TEST_F(SessionRecordingThreads, AfterACrashATakeLiesWhereItWasHeardThoughTheLoopWasChangedMeanwhile) {
    constexpr std::int64_t kBuffer = 20000;  // one that is written, and a little more
    const TrackPtr track = AddTrack();
    track->SetInputPortID(1);
    track->ArmForRecord(true);
    const ClipPtr clip = AddClip(track, 5000, 90000);
    clip->ArmForRecord(true);
    UseSession();
    const Channels input{MakeNoise(50000, 71), MakeNoise(50000, 72)};
    const auto document = clip->GetTrueAudioSourceSequence();
    const auto runUntilWritten = [&] {
        const auto getWritten = [&] {
            const auto takes = document->GetAudioSourceChannel(0)->GetTakes();
            return takes.empty() ? 0 : takes[0].count;
        };
        const std::int64_t before = getWritten();
        Run(kBuffer, kBlock, input);
        store.PumpUntil([&] { return getWritten() > before; });
    };
    player->SetLoopBackTime(10000);
    for (const std::function<void()>& change :
         {std::function<void()>([&] { player->SetLooping(false); }), {[&] { player->SetEndTime(60000); }}}) {
        player->SetEndTime(80000);
        player->SetLooping(true);
        player->SetPosition(10000);
        player->Record();
        runUntilWritten();
        change();
        runUntilWritten();
        vidavad::proplist::PropList stored;
        document->SerializeOut(stored);
        Run(50000, kBlock, input);
        player->StopSynchronous(true, true);
        const auto restored = AudioSourceSequence::CreateFromSerialized(stored);
        ASSERT_TRUE(restored);
        test::ExpectSame(test::ReadAll(*restored), test::ReadAll(*document));
    }
}

/// The clip is still armed. Nothing is left of the room that a take had ahead of it.
TEST_F(SessionRecordingThreads, WhoPunchesIntoAClipAgainKeepsWhatItHas) {
    const ClipPtr clip = AddArmedClip(AddArmedTrack(2), 0);
    UseSession();
    const Channels input{MakeNoise(100000, 71), MakeNoise(100000, 72)};
    test::Samples expected = input[0];
    player->Play();
    for (int take = 0; take < 3; ++take) {
        const auto end = expected.begin() + player->GetPosition();
        std::fill(end, end + 5000, 0.0f);
        Feed(input, 5000);
        player->Record();
        Feed(input, 20000);
        player->StopRecord();
    }
    player->StopSynchronous(true, true);
    ExpectInput(*clip, expected, 70000);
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
    Use({});
    store.Pump();
    const Channels recorded = test::ReadAll(*clip->GetTrueAudioSourceSequence());
    test::ExpectSame(recorded, {test::Samples(input[0].begin() + kBlock, input[0].begin() + 40000)});
}

}  // namespace
}  // namespace vtb
