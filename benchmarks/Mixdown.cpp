/*
 * Measures mixing whole sessions, rendering single blocks from them and changing them while they
 * play. Session builds a document whose clips all refer to one stretch of audio, and hands out
 * mixdowns on clones or a renderer on the document itself. FilesToMix goes the whole way from
 * files on the disk to a saved mix and is set against sox. The setup happens when a Pair is made,
 * and its two functions hold only the work to compare.
 */
#include "Application.h"
#include "AudioStore.h"
#include "Harness.h"

#include "vtbackend/AsyncOperations/mixdown/BounceToTrackOperation.h"
#include "vtbackend/AsyncOperations/mixdown/MultitrackMixdownOperation.h"
#include "vtbackend/AudioFileSubSystem/VirtualAudioFile.h"
#include "vtbackend/AudioSourceSequence/AudioSourceSequence.h"
#include "vtbackend/core/PerformanceSettings.h"
#include "vtbackend/layers/vuridevideraz/Utility.h"
#include "vtbackend/multitrack/AudioClipTrack.h"
#include "vtbackend/multitrack/AudioSourceSequenceClip.h"
#include "vtbackend/multitrack/AudioTrackGroup.h"
#include "vtbackend/multitrack/MultitrackSequence.h"

#include <cstdlib>
#include <memory>
#include <string>
#include <thread>
#include <vector>

namespace {

using namespace vtb;

constexpr std::int64_t kSecond = 48'000;

/// Tracks with clips, one behind the other.
class Session {
public:
    // The members are ready before this body runs, so mFormat and mAudio can be used here. The
    // audio is written in whole seconds, so the clip length should be a multiple of kSecond.
    Session(int inTracks, int inClips, std::int64_t inClipLength) : mLength(inClips * inClipLength) {
        const auto file = afs::AudioFileSystem::AudioFileCreateNormal(48'000, mFormat.GetChannelLayout());
        const std::vector<float> second(static_cast<std::size_t>(kSecond), 0.25f);
        // Both channels point to the same second of samples. The cast is there because the
        // interface takes pointers to mutable floats.
        const std::vector<float*> channels(2, const_cast<float*>(second.data()));
        for (std::int64_t start = 0; start < inClipLength; start += kSecond)
            file->WriteChannels(start, kSecond, channels, 0, 0);
        // The audio is as long as one clip, not as the session: 5,000 clips of a second need one
        // second of samples.
        mAudio->ReplaceAudio(AudioSource::Create(file, 0), 0);
        for (int i = 0; i < inTracks; ++i) AddTrack(inClips, inClipLength);
    }

    // Clip i covers the time from i to i + 1 clip lengths, so the clips touch without gaps or
    // overlaps. Each one starts at the beginning of mAudio.
    void AddTrack(int inClips, std::int64_t inClipLength) {
        const auto track = AudioClipTrack::Create(mFormat, u"");
        for (int i = 0; i < inClips; ++i)
            track->AddClip(
                AudioSourceSequenceClip::CreateClip(i * inClipLength, (i + 1) * inClipLength, 0, mFormat, mAudio));
        mDocument->AppendAudioClipTrack(track);
    }
    // The index is two below the count of the group, so the last entry of the group stays where it
    // is. The group needs at least two entries.
    void RemoveTrack() { mDocument->RemoveAudioClipTrack(mDocument->GetAudioTrackGroup()->GetNumTracks() - 2); }

    boost::intrusive_ptr<MultitrackMixdownOperation> CreateMixdown() const {
        // Each operation gets a clone of the document, so several can be made from one session and
        // run at the same time. Cloning is part of what the callers measure.
        return new MultitrackMixdownOperation(u"", u"", mDocument->Clone(false), 0, mLength, false);
    }
    /// What a mixdown cannot do without.
    void ReadAndAdd(int inTracks) const {
        // The baseline reads in the block size that the sequence renderer reports, so that it does
        // not gain or lose by a different one.
        const std::int64_t block = perf::GetSequenceRendererBlockSize();
        const auto size = static_cast<std::size_t>(block);
        std::vector<float> left(size), right(size), mixLeft(size), mixRight(size);
        float* const buffers[] = {left.data(), right.data()};
        for (std::int64_t start = 0; start < mLength; start += block)
            for (int track = 0; track < inTracks; ++track) {
                // The session time is used directly as a position in mAudio. That fits only
                // sessions with one clip per track, where the clip is as long as the session.
                mAudio->GetAudioData(start, block, 2, buffers, false);
                vuridevideraz::utility::Add_InPlace(size, left.data(), mixLeft.data());
                vuridevideraz::utility::Add_InPlace(size, right.data(), mixRight.data());
            }
        benchmarks::Keep(mixLeft);
    }

    MultitrackSequenceRenderer::Ptr Play(RenderingContextID inID) const {
        // The renderer works on mDocument itself and not on a clone, so tracks that are added or
        // removed later concern what it plays.
        const auto renderer = MultitrackSequenceRenderer::Create(mDocument, inID);
        renderer->Start(0, mLength, 0, kBlock, true, false);
        return renderer;
    }
    // Renders 51,200 samples in a row, a little more than a second. Each call goes back to inFrom,
    // so that every run does the same stretch. With clips of one second the 94th block crosses
    // from one clip into the next.
    static void RenderBlocks(MultitrackSequenceRenderer& ioRenderer, std::int64_t inFrom) {
        for (int i = 0; i < 100; ++i) {
            float** channels = nullptr;
            ioRenderer.GetAudioData(inFrom + i * kBlock, kBlock, &channels, 1, false, false, false);
        }
    }

    static constexpr std::int32_t kBlock = 512;

private:
    // Declared first, so it is there before any audio is created and goes only after the other
    // members are gone.
    const benchmarks::AudioStore mStore;
    const std::int64_t mLength;
    const MultitrackSequence::Ptr mDocument =
        MultitrackSequence::Create(u"", zodedezezuriz::CreateStereoChannelLayout(), 48'000);
    // The order of these members matters: the format is taken from mDocument, and mAudio is
    // created with the format.
    const zodedezezuriz::AudioFormat mFormat = mDocument->GetAudioFormat();
    const AudioSourceSequence::Ptr mAudio = AudioSourceSequence::CreateEmpty(u"", mFormat);
};

const benchmarks::Comparison kMixdown("Mixdown: 64 tracks to reading and adding up their clips", 3.0, [] {
    const auto session = std::make_shared<Session>(64, 1, 30 * kSecond);
    return benchmarks::Pair{.subject = [=] { session->CreateMixdown()->ProcessStart(true); },
                            .baseline = [=] { session->ReadAndAdd(64); }};
});

const benchmarks::Comparison kFour("Mixdown: four at once to one, with a processor for each", 2.0, [] {
    // Four mixdowns are four times the work. If they do not hold each other up, they take about as
    // long as one; if they had to take turns, the ratio would be 4.
    const auto session = std::make_shared<Session>(16, 1, 60 * kSecond);
    return benchmarks::Pair{
        .subject =
            [=] {
                std::vector<std::thread> workers;
                // The capture is evaluated on this thread, so the clones are made one after the
                // other, and only ProcessStart runs on the workers.
                for (int i = 0; i < 4; ++i)
                    workers.emplace_back([mixdown = session->CreateMixdown()] { mixdown->ProcessStart(true); });
                // The run ends with the slowest mixdown, and no thread may be left unjoined when
                // the vector goes.
                for (std::thread& worker : workers) worker.join();
            },
        .baseline = [=] { session->CreateMixdown()->ProcessStart(true); }};
});

/// Blocks in the middle of a session that plays.
std::function<void()> MakePlayback(int inClips) {
    constexpr int kTracks = 10;
    // Every session lasts 5,000 seconds, however many clips it has: 5,000 clips have 48,000
    // samples each, and 5 clips have 48,000,000. The product is formed before the division, so
    // nothing is lost to rounding.
    const auto session = std::make_shared<Session>(kTracks, inClips, kSecond * 5000 / inClips);
    const auto renderer = session->Play(kRenderingContext_Offline);
    // Half of the 5,000 seconds lie before this position, so a search through the clips from
    // either end has a long way to go.
    return [=] { Session::RenderBlocks(*renderer, 2500 * kSecond); };
}

const benchmarks::Comparison kClips("Sessions: a block of tracks with 5,000 clips to one of tracks with 5", 1.3, [] {
    return benchmarks::Pair{.subject = MakePlayback(5000), .baseline = MakePlayback(5)};
});

std::function<void()> MakeInsertion(int inTracks) {
    const auto session = std::make_shared<Session>(inTracks, 1, kSecond);
    const auto renderer = session->Play(kRenderingContext_Playback);
    // One track comes and one goes, so the session has the same size in every run. The block that
    // follows is the first one after the change, and its cost is part of the run.
    return [=] {
        session->AddTrack(1, kSecond);
        session->RemoveTrack();
        float** channels = nullptr;
        renderer->GetAudioData(0, Session::kBlock, &channels, 1, false, false, false);
        renderer->PumpMessages();
    };
}

// Ten times the tracks would cost about 10 times as much with even growth and 100 times with
// quadratic growth.
const benchmarks::Comparison kInsert("Sessions: inserting a track among 100 that play to one among 10", 15.0, [] {
    return benchmarks::Pair{.subject = MakeInsertion(100), .baseline = MakeInsertion(10)};
});

/// Files of ten minutes, opened, mixed down and saved with 16 bits.
class FilesToMix {
public:
    FilesToMix() {
        // Sixteen names for one file: the links take no further room for samples. Creating a link
        // fails if the name exists already.
        for (const std::string& name : mNames)
            std::filesystem::create_hard_link(mApplication.GetPath("in.wav"), mApplication.GetPath(name.c_str()));
    }
    void Mix() const {
        const auto format = zodedezezuriz::AudioFormat::CreateDefaultAudioFormat(benchmarks::Application::kChannels,
                                                                                 benchmarks::Application::kRate);
        const auto session = MultitrackSequence::Create(u"", format.GetChannelLayout(), format.GetSampleRate());
        std::int64_t length = 0;
        for (const std::string& name : mNames) {
            const auto audio = mApplication.OpenInPlace(name.c_str());
            // The last length wins, which is enough because all the names lead to the same file.
            length = audio->GetDuration();
            const auto track = AudioClipTrack::Create(format, u"");
            track->AddClip(AudioSourceSequenceClip::CreateClip(0, length, 0, format, audio));
            session->AppendAudioClipTrack(track);
        }
        const boost::intrusive_ptr<BounceToTrackOperation> bounce(new BounceToTrackOperation(
            u"", u"", session, 0, length, zodedezezuriz::kAudioSampleType_Int16,
            vidavad::filesupport::File(mApplication.GetPath("out.wav").u16string()), true, format));
        benchmarks::Application::Run(*bounce);
    }
    void MixWithSox() const {
        std::string command = "sox -m";
        for (const std::string& name : mNames) command += " " + mApplication.GetPath(name.c_str()).string();
        // A failed command throws, since it would otherwise pass for a very fast mix.
        if (std::system((command + " " + mApplication.GetPath("sox.wav").string()).c_str()) != 0)
            throw std::runtime_error("sox has failed");
    }

private:
    // Static, because it initializes a member while the object is still being built. The names run
    // from 1.wav to 16.wav.
    static std::vector<std::string> MakeNames() {
        std::vector<std::string> names;
        for (int i = 1; i <= 16; ++i) names.push_back(std::to_string(i) + ".wav");
        return names;
    }

    const benchmarks::Application mApplication{10, 2};
    const std::vector<std::string> mNames = MakeNames();
};

/// The row is there where the other program is installed.
const bool kSox = [] {
    if (std::system("command -v sox >/dev/null") != 0) return false;
    // Static, so that it outlives this lambda, and reached only if the shell has found the
    // program.
    static const benchmarks::Comparison comparison(
        "Mixdown: 16 files of ten minutes to one of 16 bits to sox", 1.0 / 3, [] {
            const auto files = std::make_shared<FilesToMix>();
            return benchmarks::Pair{.subject = [=] { files->Mix(); }, .baseline = [=] { files->MixWithSox(); }};
        });
    return true;
}();

}  // namespace
