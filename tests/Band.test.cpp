/// What happens while a band records a song.
#include "support/DocumentPlayer.h"
#include "support/PlainMixer.h"
#include "vtbackend/core/InputMonitoringMode.h"
#include "vtbackend/multitrack/AudioClipTrack.h"
#include "vtbackend/multitrack/AudioSourceSequenceClip.h"
#include "vtbackend/multitrack/ClipMove.h"
#include "vtbackend/multitrack/MultitrackSequence.h"
#include "vtbackend/PlayerSupport/MultitrackSequencePlaybackStream.h"

#include <algorithm>
#include <filesystem>
#include <random>
#include <string>
#include <thread>
#include <vector>

namespace {

using namespace vtb;
using test::Channels;
using test::Samples;

/// The microphone hears the loudspeakers: what is recorded at a place must be what was heard there.
class BandThreads : public test::PlayerOnDevice {
protected:
    static constexpr std::int64_t kSong = 150000, kLongestCycle = 1000, kInputLatency = 700, kOutputLatency = 900;
    static constexpr std::int64_t kDelay = kInputLatency + kOutputLatency + kLongestCycle;

    struct Take {
        AudioClipTrack::Ptr track;
        AudioSourceSequenceClip::Ptr clip;
        std::int64_t start;
        std::int64_t firstHeard;  // among all that was played
        Samples audio;
    };

    std::int64_t Pick(std::int64_t inBelow) {
        return std::uniform_int_distribution<std::int64_t>(0, inBelow - 1)(mRandom);
    }

    void Begin(unsigned inSeed) {
        mRandom.seed(inSeed);
        mTakes.clear();
        mSession = MultitrackSequence::Create({}, zodedezezuriz::CreateStereoChannelLayout(), 48000);
        const auto track = AudioClipTrack::Create(mSession->GetAudioFormat(), {});
        mSession->AppendAudioClipTrack(track);
        const Samples song = test::MakeNoise(kSong, inSeed);
        mSession->AddAudioSourceSequenceClip(
            AudioSourceSequenceClip::CreateClip(0, kSong, 0, mSession->GetAudioFormat(),
                                                test::MakeDocument({song, song})),
            track, true, true);
        PlugIn();
        Use(NewPlayerFactory::Create(mSession));
    }

    void PlugIn() {
        const auto stereo = zodedezezuriz::CreateStereoChannelLayout();
        lumaudiodevice::UseManualDevice({.inputLayout = stereo,
                                         .outputLayout = stereo,
                                         .inputLatency = kInputLatency,
                                         .outputLatency = kOutputLatency,
                                         .cycleLatency = kLongestCycle});
        mHeard.assign(kDelay, 0.0f);
    }

    void RunCycles(std::int64_t inCount) {
        for (std::int64_t done = 0; done < inCount;) {
            const std::int64_t cycle = std::min(1 + Pick(kLongestCycle), inCount - done);
            const Samples input(mHeard.end() - kDelay, mHeard.end() - kDelay + cycle);
            const Samples played = Run(cycle, cycle, {input, input})[0];
            mHeard.insert(mHeard.end(), played.begin(), played.end());
            done += cycle;
        }
    }

    void ArmNewClip() {
        const auto format = mSession->GetAudioFormat();
        Take take{AudioClipTrack::Create(format, {}), {}, 0, 0, {}};
        mSession->AppendAudioClipTrack(take.track);
        take.track->SetInputPortID(1);
        take.track->SetInputMonitoringMode(kInputMonitoringMode_None);
        take.track->ArmForRecord(true);
        const std::int64_t place = Pick(kSong);  // it moves to its take
        take.clip =
            AudioSourceSequenceClip::CreateClip(place, place, 0, format, AudioSourceSequence::CreateEmpty({}, format));
        take.clip->ArmForRecord(true);
        const std::string name = "take " + std::to_string(++mCount) + ".wav";
        if (Pick(3) > 0) take.clip->SetRecordedFilePath(store.Folder() / name);  // else in temporary storage
        mSession->AddAudioSourceSequenceClip(take.clip, take.track, true, true);
        mTakes.push_back(take);
    }

    void Disarm() {
        mTakes.back().clip->ArmForRecord(false);
        mTakes.back().track->ArmForRecord(false);
    }

    void RecordFromStop() {
        const std::int64_t start = Pick(kSong / 2);
        player->SetLooping(Pick(2) == 0);
        player->SetLoopBackTime(start);
        player->SetEndTime(player->GetMasterPlaybackStream()->IsLooping() ? start + 20000 : kSong);
        player->SetPosition(start);
        ArmNewClip();
        player->Record();
        mTakes.back().start = start;
        mTakes.back().firstHeard = std::ssize(mHeard);
    }

    /// Playback goes on.
    void PunchOut() {
        player->StopRecord();
        EndTake();
        Disarm();
    }

    void PunchIn() {
        ArmNewClip();
        player->Record();
        mTakes.back().start = player->GetPosition() - kDelay;
        mTakes.back().firstHeard = std::ssize(mHeard) - kDelay;
    }

    /// What was played last has not come back yet.
    void EndTake() {
        Take& take = mTakes.back();
        take.audio.assign(mHeard.begin() + take.firstHeard, mHeard.end() - kDelay);
    }

    void MoveEarlierTake() {
        if (mTakes.size() < 2) return;
        Take& take = mTakes[static_cast<std::size_t>(Pick(std::ssize(mTakes) - 1))];
        take.start = Pick(kSong);
        const ClipMove::Ptr move(new ClipMove(take.clip, take.track));
        move->destStart = take.start;
        move->destEnd = take.start + take.clip->GetDuration();
        mSession->MoveClips({move});
    }

    void RenameFile() const {
        const std::filesystem::path path = mTakes.back().clip->GetRecordedFilePath();
        if (std::filesystem::exists(path))
            std::filesystem::rename(path, std::filesystem::path(path).replace_extension("moved"));
    }

    void ExpectTakes() {
        for (std::size_t i = 0; i < mTakes.size(); ++i) {
            SCOPED_TRACE("take " + std::to_string(i));
            const Take& take = mTakes[i];
            EXPECT_EQ(take.clip->GetStartTime(), take.start);
            EXPECT_EQ(take.clip->GetDuration(), std::ssize(take.audio));
            EXPECT_FALSE(take.clip->DroppedSamplesDuringRecording());
            test::ExpectSame(test::ReadAll(*take.clip->GetTrueAudioSourceSequence()), {take.audio, take.audio}, 1e-5f);
        }
    }

    void ExpectToHearAll() {
        player->SetLooping(false);
        player->SetPosition(0);
        player->Play();
        test::ExpectSame(Run(kSong), test::PlainMixer(*mSession, 0, kSong).Mix(), 1e-4f);
        player->StopSynchronous(true, true);
    }

    std::vector<Take> mTakes;
    MultitrackSequence::Ptr mSession;

private:
    std::mt19937 mRandom;
    Samples mHeard;
    int mCount = 0;
};

TEST_F(BandThreads, LosesNothingAndHearsEveryTakeAgain) {
    for (unsigned seed = 1; seed <= 12 && !HasFailure(); ++seed) {
        SCOPED_TRACE("seed " + std::to_string(seed));
        Begin(seed);
        for (int take = 0; take < 4; ++take) {
            RecordFromStop();
            const bool isLooping = player->GetMasterPlaybackStream()->IsLooping();
            for (int event = 0; event < 3; ++event) {
                RunCycles(5000 + Pick(15000));
                switch (Pick(6)) {
                    case 0:
                        MoveEarlierTake();
                        break;
                    case 1:
                        RenameFile();
                        break;
                    case 2:
                        store.SetFree(0);
                        RunCycles(Pick(20000));
                        store.SetFree(test::AudioStore::kPlenty);
                        break;
                    case 3:
                        if (isLooping) break;
                        PunchOut();
                        PunchIn();
                        break;
                    case 4: {
                        const test::Holdup holdup(player);
                        RunCycles(Pick(30000));
                        break;
                    }
                    default:
                        break;
                }
            }
            RunCycles(5000);
            const bool isPulledOut = Pick(4) == 0;
            if (isPulledOut) {
                const test::Holdup holdup(player);
                RunCycles(Pick(5000));
                std::thread(&lumaudiodevice::UnplugManualDevice).join();
            }
            store.PumpUntil([&] { return !isPulledOut || player->IsStopped(); });
            player->StopSynchronous(true, true);
            EndTake();
            Disarm();
            if (isPulledOut) PlugIn();
        }
        ExpectTakes();
        ExpectToHearAll();
        // One is taken back, and brought again.
        const Take& undone = mTakes[mTakes.size() / 2];
        mSession->RemoveAudioSourceSequenceClip(undone.clip, undone.track);
        ExpectToHearAll();
        mSession->AddAudioSourceSequenceClip(undone.clip, undone.track, true, true);
        ExpectToHearAll();
        Use({});
    }
}

/// What was played between two takes belongs to neither.
TEST_F(BandThreads, PlaysOnBetweenTakes) {
    Begin(1);
    player->Play();
    for (int take = 0; take < 3; ++take) {
        RunCycles(15000);
        PunchIn();
        if (take == 0) {  // nobody has listened to the input before: it begins with what is heard from now on
            mTakes.back().start += kDelay;
            mTakes.back().firstHeard += kDelay;
        }
        RunCycles(15000);
        PunchOut();
    }
    player->StopSynchronous(true, true);
    ExpectTakes();
}

}  // namespace
