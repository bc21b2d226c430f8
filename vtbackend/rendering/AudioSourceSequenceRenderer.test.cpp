#include "vtbackend/rendering/AudioSourceSequenceRenderer.h"

#include "support/Documents.h"
#include "support/RendererOnDevice.h"
#include "support/TestFilter.h"
#include "vtbackend/layers/vidavad/Debug.h"
#include "vtbackend/layers/zedevirav/Streams.h"
#include "vtbackend/MixingEngine/components/AudioInplaceComponent.h"
#include "vtbackend/MixingEngine/components/AudioMuteComponent.h"
#include "vtbackend/MixingEngine/components/FadeParameters.h"
#include "vtbackend/MixingEngine/effects/AudioFilterComponentRack.h"

#include <gtest/gtest.h>

#include <atomic>
#include <cmath>
#include <limits>
#include <random>
#include <thread>

namespace vtb {
namespace {

using test::Channels;
using test::TestFilter;

constexpr float kInaudible = 1e-6f;  // what an edit in time and frequency rounds off

AudioSourceSequenceRenderer::Ptr CreateOfflineRenderer(const AudioSourceSequence::Ptr& inDocument) {
    return AudioSourceSequenceRenderer::Create(inDocument, inDocument->GetAudioFormat(), kRenderingContext_Offline);
}

Channels Render(AudioSourceSequenceRenderer& ioRenderer, std::int64_t inStart, std::int64_t inCount,
                std::int64_t inBlock) {
    Channels result(ioRenderer.GetSequence()->GetChannelCount());
    ioRenderer.Start(inStart, inStart + inCount, 0, static_cast<std::int32_t>(inBlock), true, false);
    for (std::int64_t done = 0; done < inCount;) {
        const std::int64_t count = std::min(inBlock, inCount - done);
        float** channels = nullptr;
        EXPECT_TRUE(ioRenderer.GetAudioData(inStart + done, count, &channels, -1, false, false, false));
        for (std::size_t c = 0; c < result.size(); ++c)
            result[c].insert(result[c].end(), channels[c], channels[c] + count);
        done += count;
    }
    ioRenderer.Stop();
    return result;
}

/// The first sample that differs, -1 for none.
std::int64_t FindDifference(const Channels& inA, const Channels& inB, float inTolerance = 0.0f) {
    for (std::size_t c = 0; c < inA.size(); ++c)
        for (std::size_t i = 0; i < inA[c].size(); ++i)
            if (!(std::fabs(inA[c][i] - inB[c][i]) <= inTolerance)) return static_cast<std::int64_t>(i);
    return -1;
}

class DocumentRendering : public ::testing::Test {
protected:
    static constexpr std::int64_t kLength = 20000;

    test::DocumentStore mStore;
    const TestFilter::Installation mInstallation{100};
    const AudioSourceSequence::Ptr mDocument =
        test::MakeDocument({test::MakeNoise(kLength, 1), test::MakeNoise(kLength, 2)});
};

TEST_F(DocumentRendering, GivesTheDocumentInBlocksOfAnySize) {
    const Channels whole = test::ReadAll(*mDocument);
    const auto renderer = CreateOfflineRenderer(mDocument);
    for (const bool hasEffect : {false, true}) {
        if (hasEffect) mDocument->GetAudioFilterComponentRack()->SetSlotEffect(3, TestFilter::kID, true, nullptr);
        for (const std::int64_t block : {1, 64, 1000, 8192})
            EXPECT_EQ(FindDifference(Render(*renderer, 0, kLength, block), whole), -1) << block << hasEffect;
        EXPECT_EQ(FindDifference(Render(*renderer, 7777, 3000, 1000), test::Read(*mDocument, 7777, 3000)), -1);
    }
    mDocument->SetSpecEditRange(5000, 6000, 1000.0, 4000.0);
    EXPECT_EQ(FindDifference(Render(*renderer, 0, kLength, 1000), whole, kInaudible), -1);
    mDocument->ClearSpecEditRange();
    EXPECT_EQ(FindDifference(Render(*renderer, 0, kLength, 1000), whole), -1);
}

TEST_F(DocumentRendering, AnEffectGetsSilenceForASampleThatIsNoNumber) {
    Channels samples = test::ReadAll(*mDocument);
    samples[1][7000] = std::numeric_limits<float>::quiet_NaN();
    const auto damaged = test::MakeDocument(samples);
    damaged->GetAudioFilterComponentRack()->SetSlotEffect(3, TestFilter::kID, true, nullptr);
    samples[1][7000] = 0;
    EXPECT_EQ(FindDifference(Render(*CreateOfflineRenderer(damaged), 0, kLength, 1000), samples, kInaudible), -1);
}

/// Adds a constant, so that its place among gains is heard.
class Offset : public AudioInplaceComponent {
public:
    explicit Offset(const zodedezezuriz::AudioFormat& inFormat, std::int64_t inLatency = 0)
        : AudioInplaceComponent(inFormat) {
        SetInitialDelay(inLatency);
    }
    void ProcessInplace(std::int64_t, AudioBuffer* ioBuffer, std::int64_t inCount, std::int64_t) override {
        for (std::uint64_t c = 0; c < ioBuffer->GetChannelCount(); ++c)
            for (std::int64_t i = 0; i < inCount; ++i) ioBuffer->GetBufferPtr()[c][i] += 1.0f;
    }
};

Channels Scale(Channels ioChannels, float inGain, float inOffset = 0.0f) {
    for (test::Samples& channel : ioChannels)
        for (float& sample : channel) sample = (sample + inOffset) * inGain;
    return ioChannels;
}

TEST_F(DocumentRendering, TheMainComponentComesBeforeTheRack) {
    const auto renderer = CreateOfflineRenderer(mDocument);
    const auto rack = mDocument->GetAudioFilterComponentRack();
    rack->SetSlotEffect(0, TestFilter::kID, true, nullptr);
    rack->GetSlotVtComp(0)->SetParam(0, 0.5f);
    mDocument->SetAudioComponent(new Offset(mDocument->GetAudioFormat()));
    const Channels expected = Scale(test::ReadAll(*mDocument), 0.5f, 1.0f);
    EXPECT_EQ(FindDifference(Render(*renderer, 0, kLength, 1000), expected), -1);
    EXPECT_EQ(FindDifference(Render(*CreateOfflineRenderer(mDocument), 0, kLength, 1000), expected), -1);
    mDocument->SetAudioComponent(nullptr);
    rack->ClearRack();
    EXPECT_EQ(FindDifference(Render(*renderer, 0, kLength, 1000), test::ReadAll(*mDocument)), -1);
}

TEST_F(DocumentRendering, TellsANewLatencyOnce) {
    const auto renderer = CreateOfflineRenderer(mDocument);
    int changes = 0;
    renderer->ConnectLatencyChanged([&] { ++changes; });
    mDocument->SetAudioComponent(new Offset(mDocument->GetAudioFormat()));
    EXPECT_EQ(changes, 0);
    mDocument->SetAudioComponent(new Offset(mDocument->GetAudioFormat(), 300));
    EXPECT_EQ(changes, 1);
    EXPECT_EQ(renderer->GetTotalDelay(), 300);
}

class Playback : public test::RendererOnDevice<AudioSourceSequenceRenderer> {
public:
    explicit Playback(const AudioSourceSequence::Ptr& inDocument)
        : RendererOnDevice(
              AudioSourceSequenceRenderer::Create(inDocument, nullptr, nullptr, kRenderingContext_Playback)) {}
};

TEST_F(DocumentRendering, PlaysTheDocument) {
    Playback playback(mDocument);
    playback.Start(3000, kLength);
    EXPECT_EQ(FindDifference(playback.Play(5000), test::Read(*mDocument, 3000, 5000)), -1);
    const auto rack = mDocument->GetAudioFilterComponentRack();
    rack->SetSlotEffect(0, TestFilter::kID, true, nullptr);
    rack->GetSlotVtComp(0)->SetParam(0, 0.5f);
    playback.Play(1000);  // a gap, as the effect takes its time
    EXPECT_EQ(FindDifference(playback.Play(5000), Scale(test::Read(*mDocument, 9000, 5000), 0.5f)), -1);
    float levels[2];
    EXPECT_TRUE(playback.GetRenderer().GetMeterValues(13000, levels, 2));
}

TEST_F(DocumentRendering, AMonoDocumentIsFadedOnBothSides) {
    const auto document = test::MakeDocument({test::MakeNoise(kLength)});
    document->SetFadeParams({.end = 1000, .fadeIn = true});
    Playback playback(document);
    playback.Start(0, kLength);
    const Channels played = playback.Play(500);
    EXPECT_EQ(played[0], played[1]);
    EXPECT_LT(std::fabs(played[0][10]), 0.001f);
}

TEST_F(DocumentRendering, AnOperationLeavesPlaybackAlone) {
    const auto rack = mDocument->GetAudioFilterComponentRack();
    rack->SetSlotEffect(0, TestFilter::kID, true, nullptr);
    Playback playback(mDocument);
    playback.Start(0, kLength);
    playback.Play(512);
    const auto operation = CreateOfflineRenderer(mDocument);
    Render(*operation, 0, kLength, 4096);
    EXPECT_TRUE(rack->GetAudioComponentGroup()->IsBusy());
    rack->GetSlotVtComp(0)->SetParam(0, 0.5f);
    playback.Play(512);
    EXPECT_EQ(FindDifference(playback.Play(512), Scale(test::Read(*mDocument, 1024, 512), 0.5f)), -1);
}

// The user plays, edits the rack without a pause, and applies it again and again.
TEST(DocumentRenderingThreads, EachRunHearsItsOwnDocument) {
    constexpr std::int64_t kLength = 30000;
    test::DocumentStore store;
    const TestFilter::Installation installation{100};
    const auto document = test::MakeDocument({test::MakeNoise(kLength, 1), test::MakeNoise(kLength, 2)});
    const Channels whole = test::ReadAll(*document);
    const auto rack = document->GetAudioFilterComponentRack();
    Playback playback(document);
    playback.Start(0, 1 << 30);
    std::atomic<bool> isPlaying{true};
    std::thread device([&] {
        while (isPlaying) playback.Play(512);
    });

    std::mt19937 random(1);
    for (int run = 0; run < 20; ++run) {
        const auto operation = CreateOfflineRenderer(document);
        operation->Start(0, kLength, 0, 1000, true, false);  // with what is in the rack now
        std::atomic<bool> isDone{false};
        Channels result(2);
        std::thread worker([&] {
            for (std::int64_t position = 0; position < kLength; position += 1000) {
                float** channels = nullptr;
                operation->GetAudioData(position, 1000, &channels, -1, false, false, false);
                for (std::size_t c = 0; c < 2; ++c) result[c].insert(result[c].end(), channels[c], channels[c] + 1000);
            }
            operation->Stop();
            isDone = true;
        });
        while (!isDone) {
            const std::uint32_t slot = random() % 4;
            if (rack->GetSlotEffect(slot))
                rack->RemoveSlotEffect(slot, nullptr, false);
            else
                rack->SetSlotEffect(slot, TestFilter::kID, random() % 2 == 0, nullptr);
            store.Pump();
        }
        worker.join();
        ASSERT_EQ(FindDifference(result, whole), -1) << run;
    }
    isPlaying = false;
    device.join();
}

// The device asks for blocks in any state, also while the transport is being started and stopped.
TEST(DocumentRenderingThreads, BlocksMayBePulledAtAnyTime) {
    test::DocumentStore store;
    const auto document = test::MakeDocument({test::MakeNoise(9000, 1), test::MakeNoise(9000, 2)});
    const TestFilter::Installation installation{100};
    document->GetAudioFilterComponentRack()->SetSlotEffect(0, TestFilter::kID, true, nullptr);
    Playback playback(document);
    std::atomic<bool> isPlaying{true};
    std::thread device([&] {
        while (isPlaying) playback.Play(512);
    });
    for (int i = 0; i < 300; ++i) {
        playback.GetRenderer().Start(i, 9000, 0, 512, true, false);
        if (i % 3 != 0) playback.GetRenderer().Stop();
    }
    isPlaying = false;
    device.join();
    playback.Start(1000, 9000);
    EXPECT_EQ(FindDifference(playback.Play(512), test::Read(*document, 1000, 512)), -1);
}

TEST_F(DocumentRendering, FadesAreThereWhenTheSettingAsksForThem) {
    auto& settings = vidavad::debug::DebugDatabase::Instance();
    Playback playback(mDocument);
    playback.Start(0, kLength);
    EXPECT_FALSE(playback.GetRenderer().StartFadeOut());
    EXPECT_FALSE(playback.GetRenderer().HasActiveFade());
    settings.SetEntry("VtBackEnd.FadeOnStartStop", "true");
    playback.Start(0, kLength);
    EXPECT_TRUE(playback.GetRenderer().HasActiveFade());
    EXPECT_EQ(playback.Play(512)[0][0], 0.0f);
    EXPECT_FALSE(playback.GetRenderer().HasActiveFade());
    EXPECT_TRUE(playback.GetRenderer().StartFadeOut());
    EXPECT_TRUE(playback.GetRenderer().HasActiveFade());
    EXPECT_EQ(playback.Play(512)[0][511], 0.0f);
    EXPECT_FALSE(playback.GetRenderer().HasActiveFade());

    const TestFilter::Installation installation{1000};  // what is rendered for it before the start is not heard
    mDocument->GetAudioFilterComponentRack()->SetSlotEffect(0, TestFilter::kID, true, nullptr);
    playback.Start(5000, kLength);
    for (std::int64_t left = 1000; left > 0;) left -= playback.GetRenderer().RenderLeadIn(5000, left);
    EXPECT_EQ(playback.Play(512)[0][0], 0.0f);
    settings.RemoveEntry("VtBackEnd.FadeOnStartStop");
}

TEST_F(DocumentRendering, ABlockOfAnyLengthIsHeardBackwards) {
    const auto renderer = CreateOfflineRenderer(mDocument);
    Channels expected = test::Read(*mDocument, 1000, 3000);
    for (test::Samples& channel : expected) std::reverse(channel.begin(), channel.end());
    for (const std::int32_t longest : {3000, 1000, 700}) {
        renderer->Start(0, kLength, 0, longest, true, false);
        float** channels = nullptr;
        renderer->GetAudioData(1000, 3000, &channels, -1, true, false, false);
        const Channels heard{{channels[0], channels[0] + 3000}, {channels[1], channels[1] + 3000}};
        EXPECT_EQ(FindDifference(heard, expected), -1) << longest;
        renderer->Stop();
    }
}

TEST_F(DocumentRendering, ChannelsFindTheirSpeakersInAnotherOrder) {
    using namespace zodedezezuriz;
    const AudioChannelLayout layout = CreateBroadcast51ChannelLayout();
    AudioChannelLayout turned(layout.rbegin(), layout.rend());
    const auto document = test::MakeDocument(test::MakeChannels(6));
    document->SetChannelLayout(layout);
    const auto renderer = AudioSourceSequenceRenderer::Create(
        document, AudioFormat::CreateAudioFormat(turned, document->GetSampleRate()), kRenderingContext_Offline);
    Channels expected = test::ReadAll(*document);
    std::reverse(expected.begin(), expected.end());
    renderer->Start(0, 1000, 0, 1000, true, false);
    float** channels = nullptr;
    renderer->GetAudioData(0, 1000, &channels, -1, false, false, false);
    for (std::size_t c = 0; c < 6; ++c)
        EXPECT_EQ(test::Samples(channels[c], channels[c] + 1000), expected[c]) << "channel " << c;
    renderer->Stop();
}

// A channel is switched off to hear the others.
TEST_F(DocumentRendering, OperationsHoldChannelsThatAreSwitchedOff) {
    const auto mute = mDocument->GetAudioSourceChannel(0)->GetMuteComp();
    mute->SetParam(AudioMuteComponent::kMute, 1.0f);
    EXPECT_EQ(FindDifference(Render(*CreateOfflineRenderer(mDocument), 0, kLength, 1000), test::ReadAll(*mDocument)),
              -1);
    Playback playback(mDocument);
    playback.Start(0, kLength);
    EXPECT_EQ(playback.Play(512)[0], test::Samples(512));
}

}  // namespace
}  // namespace vtb
