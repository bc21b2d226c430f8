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
#include <utility>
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
        mPosition = mSince = 0;
    }

    void PlugIn() {
        const auto stereo = zodedezezuriz::CreateStereoChannelLayout();
        lumaudiodevice::UseManualDevice({.inputLayout = stereo,
                                         .outputLayout = stereo,
                                         .inputLatency = kInputLatency,
                                         .outputLatency = kOutputLatency,
                                         .cycleLatency = kLongestCycle});
        mHeard.assign(kDelay, 0.0f);
        mIsMusic.assign(kDelay, false);
    }

    void RunCycles(std::int64_t inCount) {
        for (std::int64_t done = 0; done < inCount;) {
            const std::int64_t cycle = std::min(1 + Pick(kLongestCycle), inCount - done);
            const Samples input(mHeard.end() - kDelay, mHeard.end() - kDelay + cycle);
            const std::int64_t before = GetPosition();
            const Samples played = Run(cycle, cycle, {input, input})[0];
            mHeard.insert(mHeard.end(), played.begin(), played.end());
            Follow(before, cycle);
            done += cycle;
        }
    }

    /// What is heard next. Behind a loop playback goes on within.
    std::int64_t GetPosition() {
        std::int64_t position = player->GetPosition();
        const auto& stream = *player->GetMasterPlaybackStream();
        const std::int64_t start = stream.GetLoopBackTime(), end = stream.GetEndTime();
        if (stream.IsUnderWay() && stream.IsLooping() && position >= end)
            position = start + (position - start) % (end - start);
        if (std::exchange(mPosition, position) != position) mSince = position;
        return position;
    }
    void Follow(std::int64_t inBefore, std::int64_t inCycle) {
        const std::int64_t position = mPosition = player->GetPosition();
        const auto& stream = *player->GetMasterPlaybackStream();
        const bool turns = stream.IsLooping() && position != inBefore;
        if (position != inBefore + inCycle) mSince = turns ? stream.GetLoopBackTime() : position;
        const std::int64_t moved = turns ? inCycle : position - inBefore;
        mIsMusic.resize(mIsMusic.size() + static_cast<std::size_t>(std::max<std::int64_t>(moved, 0)), true);
        mIsMusic.resize(mHeard.size(), false);
    }

    void Stop() {
        player->StopSynchronous(true, true);
        mSince = player->GetPosition();
    }
    void Pause() {
        player->Pause();
        RunCycles(Pick(6000));
        player->Unpause();
        mSince = player->GetPosition();
    }
    void Rehearse() {
        RunCycles(Pick(6000));
        switch (Pick(5)) {
            case 0:
                player->SetPosition(Pick(kSong / 2));
                break;
            case 1:
                Pause();
                break;
            case 2:
                player->SetLooping(false);
                player->SetSpeed(-1.0f);
                RunCycles(Pick(6000));
                player->SetSpeed(1.0f);
                break;
            case 3:
                player->SetLoopBackTime(Pick(kSong / 2));
                player->SetEndTime(player->GetMasterPlaybackStream()->GetLoopBackTime() + 5000 + Pick(10000));
                player->SetLooping(true);
                break;
            default:
                break;
        }
        if (Pick(2) == 0) RunCycles(Pick(6000));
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
        const std::int64_t position = GetPosition(), start = std::max(mSince, position - kDelay);
        mTakes.back().start = start;
        mTakes.back().firstHeard = std::ssize(mHeard) - (position - start);
    }

    /// What was played last has not come back yet.
    void EndTake() {
        Take& take = mTakes.back();
        for (std::int64_t i = take.firstHeard; i < std::ssize(mHeard) - kDelay; ++i)
            if (mIsMusic[static_cast<std::size_t>(i)]) take.audio.push_back(mHeard[static_cast<std::size_t>(i)]);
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
            EXPECT_TRUE(take.clip->GetStartTime() == take.start || take.audio.empty());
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
    std::vector<bool> mIsMusic;  ///< of all that was heard
    std::int64_t mPosition = 0, mSince = 0;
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

/// They try a passage again and again, and begin to record at any moment. What was played before, or between two takes,
/// belongs to neither.
TEST_F(BandThreads, PlaysToWhatIsHeardHoweverATakeBeginsAndEnds) {
    for (unsigned seed = 1; seed <= 60 && !HasFailure(); ++seed) {
        SCOPED_TRACE("seed " + std::to_string(seed));
        Begin(seed);
        for (int take = 0; take < 4; ++take) {
            if (Pick(4) > 0) player->Play();
            for (std::int64_t event = Pick(4); event > 0; --event) Rehearse();
            PunchIn();
            for (std::int64_t event = 1 + Pick(2); event > 0; --event) {
                RunCycles(1 + Pick(10000));
                if (Pick(2) == 0) Pause();
            }
            if (Pick(3) == 0) {
                player->SetLooping(false);
                player->SetStopAtEndTime(true);
                player->SetEndTime(player->GetPosition() + 1 + Pick(10000));
                for (; !player->IsStopped(); store.Pump()) RunCycles(1000);
                player->SetStopAtEndTime(false);
            }
            RunCycles(Pick(10000));
            if (Pick(2) == 0) Stop();
            PunchOut();
        }
        player->StopSynchronous(true, true);
        ExpectTakes();
        Use({});
    }
}

}  // namespace
