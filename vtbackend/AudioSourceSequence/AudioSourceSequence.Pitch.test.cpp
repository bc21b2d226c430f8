#include "support/Documents.h"
#include "vtbackend/AudioSourceSequence/PitchThreadQueue.h"

#include <gtest/gtest.h>

#include <cmath>
#include <numbers>

using namespace vtb;
using KeyframeSet = AudioSourceSequence::KeyframeSet;

namespace {

class DocumentPitchThreads : public testing::Test {
protected:
    DocumentPitchThreads() { pitch::PitchThreadQueue::Initialize(); }
    ~DocumentPitchThreads() override { pitch::PitchThreadQueue::Terminate(); }

    static test::Samples MakeTone(double inPitch, std::size_t inCount = 48000) {
        test::Samples samples(inCount);
        for (std::size_t i = 0; i < inCount; ++i)
            samples[i] = static_cast<float>(std::sin(2.0 * std::numbers::pi * inPitch * double(i) / 48000.0));
        return samples;
    }
    KeyframeSet Scan(AudioSourceSequence& inDocument) {
        KeyframeSet keyframes;
        mStore.PumpUntil([&] {
            if (!inDocument.IsScanningPitchProfile()) inDocument.GetPitchProfile(keyframes, true);
            return !keyframes.empty();
        });
        return keyframes;
    }

    test::DocumentStore mStore;
};

TEST_F(DocumentPitchThreads, ShowsTheFrequencyAsAPartOfTheHighest) {
    const auto document = test::MakeDocument({MakeTone(480.0)});
    const KeyframeSet keyframes = Scan(*document);
    EXPECT_EQ(keyframes.size(), 188u);  // a quarter of the FFT size each
    const auto middle = std::next(keyframes.begin(), 90);
    EXPECT_EQ(middle->position, 90 * 256);
    EXPECT_NEAR(middle->value, 480.0 / 24000.0, 1e-4);
    mStore.PumpUntil([&] { return document->GetPitchProfileProgress() == 100u; });  // it may be asked for once more
}

TEST_F(DocumentPitchThreads, FollowsEditsAndSettings) {
    const auto document = test::MakeDocument({MakeTone(480.0), MakeTone(240.0)});
    Scan(*document);
    document->RemoveAudio(0, 24000, true);
    KeyframeSet keyframes;
    document->GetPitchProfile(keyframes, false);
    EXPECT_TRUE(keyframes.empty());  // the old curve is gone
    EXPECT_EQ(Scan(*document).size(), 94u);

    document->SetPitchCorrectRefChannel(1, true);
    EXPECT_NEAR(std::next(Scan(*document).begin(), 40)->value, 240.0 / 24000.0, 1e-4);
    for (const auto& [size, blocks] : {std::pair{8192u, 24u}, {512u, 94u}}) {  // as 4096 and 1024
        document->SetPitchCorrectFFTSize(size, false);
        EXPECT_EQ(Scan(*document).size(), blocks);
    }
}

/// Each cut meets the beginning of a scan at another moment.
TEST_F(DocumentPitchThreads, AScanThatBeginsDuringAnEditIsNotKept) {
    const auto document = test::MakeDocument({MakeTone(480.0, 96 * 256)});
    for (std::int64_t left = 95; left >= 8; --left) {
        pitch::PitchThreadQueue::Queue(document);
        for (std::int64_t spin = left * 100; spin > 0; --spin) std::atomic_signal_fence(std::memory_order_seq_cst);
        document->RemoveAudio(0, 256, true);
        ASSERT_EQ(Scan(*document).size(), std::size_t(left));
    }
}

TEST_F(DocumentPitchThreads, EndsWhereTheAudioCannotBeRead) {
    const auto document = test::MakeDocument({MakeTone(480.0)});
    const AudioSource::Ptr missing = CreateRawBufferAudioSource(nullptr, 0);
    document->GetAudioSourceChannel(std::uint64_t{0})
        ->AddAudioSourceBlock(AudioSourceBlock::Create(24000, 36000, 0, missing), true);
    const KeyframeSet keyframes = Scan(*document);
    EXPECT_EQ(keyframes.size(), 188u);
    EXPECT_NEAR(std::next(keyframes.begin(), 60)->value, 480.0 / 24000.0, 1e-4);
    EXPECT_EQ(keyframes.rbegin()->value, 0.0f);
}

TEST_F(DocumentPitchThreads, IsNotLookedForInWhatIsTooShort) {
    const auto document = test::MakeDocument({MakeTone(480.0, 1024)});
    int started = 0;
    document->ConnectPitchProfileScanStarted([&](AudioSequence::Ptr) { ++started; });
    KeyframeSet keyframes;
    document->GetPitchProfile(keyframes, true);
    pitch::PitchThreadQueue::Terminate();
    mStore.Pump();
    EXPECT_EQ(started, 0);
}

TEST_F(DocumentPitchThreads, KeepsTheCorrectionUntilThereIsAnother) {
    const auto document = test::MakeDocument({test::Samples(10)});
    vtc::KeyframeBase<float> keyframe;
    keyframe.value = 0.5f;
    document->SetPitchCorrection({keyframe});
    document->SetPitchCorrection({});
    KeyframeSet keyframes;
    document->GetPitchCorrection(keyframes);
    ASSERT_EQ(keyframes.size(), 1u);
    EXPECT_EQ(keyframes.begin()->value, 0.5f);
}

}  // namespace
