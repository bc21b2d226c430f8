#include "vtbackend/multitrack/AudioSourceSequenceClip.h"
#include "support/Documents.h"
#include "support/Format.h"
#include "support/TestFilter.h"
#include "vtbackend/core/PreRenderState.h"
#include "vtbackend/MixingEngine/components/AudioFadeComponent.h"
#include "vtbackend/MixingEngine/effects/AudioFilterComponentRack.h"
#include "vtbackend/multitrack/AudioClipTrack.h"

#include <gtest/gtest.h>

#include <atomic>
#include <cmath>
#include <random>
#include <thread>

using namespace vtb;
using test::Channels;
using test::MakeFormat;
using test::Samples;

namespace {

constexpr std::int64_t kLength = 5000;
constexpr std::int64_t kBlock = 64;
constexpr float kUntouched = 77.0f;

/// What playback does: walks the track under a token, then reads each clip with as many buffers as it has channels.
class Reader {
public:
    explicit Reader(const AudioClipTrack::Ptr& inTrack) : mTrack(inTrack), mThread([this] { Run(); }) {}
    ~Reader() {
        mStop = true;
        mThread.join();
    }
    int CountBlocks() const { return mBlocks; }

private:
    void Run() {
        while (!mStop) {
            std::vector<AudioSourceSequenceClip::Ptr> clips;
            mTrack->GetAudioSourceSequenceClips(clips);
            for (const auto& clip : clips) ReadClip(*clip);
            ReadTrack();
        }
    }

    void ReadClip(AudioSourceSequenceClip& ioClip) {
        const std::size_t channels = ioClip.GetAudioFormat().GetChannelCount();
        Prepare(channels);
        const std::int64_t position = mBlocks++ % 50;
        ioClip.ReadAudioData(position, kBlock, mBuffers.data(), channels);
        Check(channels);
        EXPECT_GT(ioClip.GetDuration(), 0);
        EXPECT_GE(ioClip.GetInitialDelay() + ioClip.GetTrackInitialDelay(), 0);
        EXPECT_GT(ioClip.GetStretchParameters().ratio, 0.0);
        EXPECT_GE(ioClip.GetContentDuration(), 0);
    }

    void ReadTrack() {
        Prepare(2);
        mTrack->ReadAudioData(mBlocks % 500, kBlock, mBuffers.data(), 2);
        Check(2);
    }

    void Prepare(std::size_t inChannels) {
        mSamples.assign(inChannels + 1, Samples(kBlock, kUntouched));  // one more, which nobody may touch
        mBuffers.clear();
        for (Samples& samples : mSamples) mBuffers.push_back(samples.data());
    }
    void Check(std::size_t inChannels) {
        for (std::size_t channel = 0; channel < mSamples.size(); ++channel)
            for (const float sample : mSamples[channel])
                ASSERT_EQ(std::abs(sample) > 1.0f, channel == inChannels) << channel << " of " << inChannels;
    }

    const AudioClipTrack::Ptr mTrack;
    std::vector<Samples> mSamples;
    std::vector<float*> mBuffers;
    std::atomic<int> mBlocks{0};
    std::atomic<bool> mStop{false};
    std::thread mThread;
};

TEST(DocumentClipThreads, AreReadWhileTheyAreEdited) {
    const test::TestFilter::Installation effect(100);
    test::DocumentStore store;
    const Channels audio{test::MakeNoise(kLength, 1), test::MakeNoise(kLength, 2)};
    const auto track = AudioClipTrack::Create(MakeFormat(2), u"");
    track->GetPreRenderState()->RequestSetMode(true);
    const auto file = test::MakeAudioFile(audio);
    std::vector<AudioSourceSequenceClip::Ptr> clips;
    for (std::int64_t i = 0; i < 4; ++i) {
        const auto document = test::MakeDocument(audio);
        clips.push_back(AudioSourceSequenceClip::CreateClip(i * 100, i * 100 + 500, 0, MakeFormat(2), document));
        track->AddClip(clips.back());
    }
    {
        Reader first(track), second(track);
        std::mt19937 random(3);
        for (int edit = 0; edit < 400 || first.CountBlocks() < 100 || second.CountBlocks() < 100; ++edit) {
            const auto& clip = clips[random() % clips.size()];
            const std::int64_t value = random() % 100;
            const bool isOn = value % 2 == 0;
            switch (random() % 14) {
                case 0:
                    track->MoveClip(clip, value);
                    break;
                case 1:
                    clip->TrimEnd(isOn ? 10 : -10);
                    break;
                case 2:
                    clip->SetContentInPoint(value);
                    break;
                case 3:
                    clip->SetPartialSourceChannels(isOn ? AudioClip::ChannelList{1} : AudioClip::ChannelList{0, 1});
                    break;
                case 4:
                    clip->SetStretchParameters({.ratio = isOn ? 1.0 : 1.5, .mode = 1});
                    break;
                case 5:
                    clip->SetActiveAudioSourceSequence(isOn ? test::MakeDocument(audio) : nullptr);
                    break;
                case 6:
                    clip->SetBusy(isOn);
                    break;
                case 7:
                    clip->SetTrueAudioSourceSequence(test::MakeDocument(audio));
                    clip->SetOffline(false, true);
                    break;
                case 8:
                    clip->SetOffline(true, true);
                    break;
                case 9:
                    clip->SetFadeInParams({.end = value, .fadeIn = true});
                    break;
                case 10:
                    track->SetPreRenderedFile(isOn ? file : nullptr);
                    break;
                case 11:
                    clip->GetTrueAudioSourceSequence()->RemoveAudio(0, 10, false);
                    break;
                case 12:
                    clip->GetAudioFilterComponentRack()->SetSlotEffect(0, test::TestFilter::kID, isOn, nullptr);
                    break;
                default:
                    track->RemoveClip(clip);
                    track->AddClip(clip);
            }
            store.Pump();
        }
    }
}

// A reader may be the last to let go of clips that were deleted, while the main thread edits those beside them.
TEST(DocumentClipThreads, EndOnAnyThreadBesideNeighboursThatAreEdited) {
    test::DocumentStore store;
    const auto document = test::MakeDocument({test::MakeNoise(kLength)});
    const auto makeClip = [&](std::int64_t inStart) {
        return AudioSourceSequenceClip::CreateClip(inStart, inStart + 500, 0, document->GetAudioFormat(), document);
    };
    const auto clip = makeClip(100);
    for (int round = 0; round < 200; ++round) {
        std::vector<AudioClip::Ptr> deleted;
        for (std::int64_t i = 0; i < 5; ++i) deleted.push_back(makeClip(i));
        for (const AudioClip::Ptr& neighbour : deleted) {
            clip->SetStackFadeInParams(neighbour, {.end = 10, .fadeIn = true});
            neighbour->SetTailCrossfadeClip(clip);
        }
        std::thread reader([taken = std::exchange(deleted, {})]() mutable { taken.clear(); });
        const auto next = makeClip(300);
        clip->SetStackFadeOutParams(next, {.start = 400, .end = 500});
        clip->MoveTo(round);
        std::vector<AudioClip::FadePtr> fades;
        clip->GetFadeComponents(fades, 0);
        clip->RemoveStackFadeOutParams(next);
        reader.join();
        store.Pump();
        EXPECT_TRUE(clip->GetStackFadeNeighbours().empty());
    }
}

// An edit of the document may reach a copy in the moment in which a worker lets go of it.
TEST(DocumentClipThreads, CopiesEndOnWorkersWhileTheirDocumentIsEdited) {
    test::DocumentStore store;
    const auto document = test::MakeDocument({test::MakeNoise(kLength)});
    const auto track = AudioClipTrack::Create(MakeFormat(2), u"");
    for (std::int64_t i = 0; i < 3; ++i)
        track->AddClip(
            AudioSourceSequenceClip::CreateClip(i * 10, i * 10 + 100, 0, document->GetAudioFormat(), document));
    for (int i = 0; i < 100; ++i) {
        AudioTrack::Ptr clone = track->Clone();
        std::thread worker([taken = std::exchange(clone, nullptr)]() mutable { taken.reset(); });
        document->RemoveAudio(0, 10, false);
        worker.join();
        store.Pump();
    }
}

}  // namespace
