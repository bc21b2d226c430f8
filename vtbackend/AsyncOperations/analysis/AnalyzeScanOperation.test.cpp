#include "vtbackend/AsyncOperations/analysis/AnalyzeScanOperation.h"

#include "support/Documents.h"
#include "vtbackend/layers/vtc/Offline.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <functional>

using namespace vtb;
using test::Channels;

namespace {

constexpr std::int64_t kStart = 500, kLength = 5000;
constexpr std::uint64_t kScannedChannel = 1;

/// Keeps what it consumes, and takes so many frames of each block.
struct CollectingKernel : dsp::DSPAnalyzer {
    bool Start(std::int64_t inStart, std::int64_t inLength) override {
        return inStart == kStart && inLength == kLength && !declines;
    }
    int GetExtraFrames() override { return extraFrames; }
    int GetBlockSize() override { return 1024; }
    bool IsFinished() override { return !neverFinishes && GetCount() == kLength + extraFrames; }
    float GetProgress() override { return 42.0f; }
    void SetProgressTarget(volatile float&) override {}
    std::int64_t Process(const float* const* inChannels, int inChannelCount, int inFrames) override {
        if (onProcess) onProcess();
        const int count = std::min(inFrames, most);
        collected.resize(static_cast<std::size_t>(inChannelCount));
        for (auto& channel : collected) {
            channel.insert(channel.end(), *inChannels, *inChannels + count);
            ++inChannels;
        }
        return count;
    }
    void End() override { hasEnded = true; }

    std::int64_t GetCount() const { return collected.empty() ? 0 : static_cast<std::int64_t>(collected[0].size()); }

    int most = 1024, extraFrames = 0;
    bool declines = false, neverFinishes = false;
    std::function<void()> onProcess;
    Channels collected;
    bool hasEnded = false;
};

/// The library's maker of kernels knows CollectingKernel while one of these lives.
struct Installation {
    Installation() {
        vtc::DSPKernelFactory::RegisterAnalyzer("Collecting", [](float inRate, int inChannels) {
            return inRate == 48000.0f && inChannels == 2 ? new CollectingKernel : nullptr;
        });
    }
    ~Installation() { vtc::DSPKernelFactory::RegisterAnalyzer("Collecting", {}); }
};

struct Scan {
    explicit Scan(bool inIsSpectral = false, const char* inKernel = "Collecting") {
        document->SetSpecEditRange(0, 20000, 2000.0, 6000.0);
        AudioSourceChannelGroup group;
        document->GetAudioSourceChannelGroup(std::vector<std::uint64_t>{kScannedChannel}, group);
        operation.reset(new AnalyzeScanOperation(inKernel, u"", u"", document, group, kStart, kLength, inIsSpectral));
    }
    CollectingKernel& GetKernel() const { return dynamic_cast<CollectingKernel&>(*operation->GetDSPAnalyzer()); }
    AsyncOperation::AsyncOperationStatus Run() const {
        operation->ProcessStart(true);
        return operation->GetOperationStatus();
    }

    const AudioSourceSequence::Ptr document =
        test::MakeDocument({test::MakeNoise(20000, 1), test::MakeNoise(20000, 2)});
    boost::intrusive_ptr<AnalyzeScanOperation> operation;
};

}  // namespace

TEST(AnalyzeScan, HandsOverEveryFrameOnceWhateverTheKernelLeaves) {
    test::DocumentStore store;
    const Installation installation;
    for (const bool isSpectral : {false, true}) {
        for (const int most : {1024, 512, 7}) {
            const Scan scan(isSpectral);
            CollectingKernel& kernel = scan.GetKernel();
            kernel.most = most;
            kernel.extraFrames = 300;
            EXPECT_EQ(scan.Run(), AsyncOperation::Completed);
            EXPECT_EQ(scan.operation->GetProgress(), 100.0f);
            EXPECT_TRUE(kernel.hasEnded);

            const auto count = static_cast<std::size_t>(kLength + kernel.extraFrames);
            Channels expected(2, test::Samples(count));
            float* const buffers[] = {expected[0].data(), expected[1].data()};
            if (isSpectral)
                scan.document->GetSpectralAudioData(kStart, kLength + kernel.extraFrames, 2, buffers, nullptr);
            else
                scan.document->GetAudioData(kStart, kLength + kernel.extraFrames, 2, buffers, false);
            ASSERT_EQ(kernel.collected.size(), 2u);  // also the channel that isn't scanned
            for (std::size_t channel = 0; channel < 2; ++channel) {
                ASSERT_EQ(kernel.collected[channel].size(), count);
                for (std::size_t i = 0; i < count; ++i)
                    ASSERT_NEAR(kernel.collected[channel][i], expected[channel][i], 1e-5f) << most << " " << i;
            }
        }
    }
}

TEST(AnalyzeScan, EndsWhateverTheKernelDoes) {
    test::DocumentStore store;
    const Installation installation;
    const Scan declined, endless, stuck, cancelled, unknown(false, "Unknown");
    std::vector<int> mask;
    declined.operation->GetChannelMask(mask);
    EXPECT_EQ(mask, (std::vector<int>{0, 1}));

    declined.GetKernel().declines = true;
    EXPECT_EQ(declined.Run(), AsyncOperation::Completed);
    EXPECT_EQ(declined.operation->GetProgress(), 100.0f);
    EXPECT_EQ(declined.GetKernel().GetCount(), 0);
    EXPECT_FALSE(declined.GetKernel().hasEnded);

    endless.GetKernel().neverFinishes = true;
    EXPECT_EQ(endless.Run(), AsyncOperation::Completed);
    EXPECT_EQ(endless.GetKernel().GetCount(), kLength);
    EXPECT_TRUE(endless.GetKernel().hasEnded);

    stuck.GetKernel().most = 0;
    EXPECT_EQ(stuck.Run(), AsyncOperation::Completed);
    EXPECT_TRUE(stuck.GetKernel().hasEnded);

    cancelled.GetKernel().onProcess = [&] { cancelled.operation->Cancel(); };
    EXPECT_EQ(cancelled.Run(), AsyncOperation::Canceled);
    EXPECT_EQ(cancelled.operation->GetProgress(), 42.0f);
    EXPECT_EQ(cancelled.GetKernel().GetCount(), 1024);
    EXPECT_FALSE(cancelled.GetKernel().hasEnded);

    EXPECT_EQ(unknown.Run(), AsyncOperation::Failed);
}

// It was made when the document had two.
TEST(AnalyzeScan, TheKernelGetsTheChannelsThatItIsMadeFor) {
    test::DocumentStore store;
    const Installation installation;
    for (const bool isSpectral : {false, true}) {
        for (const int channelCount : {1, 3}) {
            const Scan scan(isSpectral);
            const auto other = test::MakeSelection(test::MakeChannels(channelCount, 20000));
            ASSERT_TRUE(scan.document->SetNewFormat(
                zodedezezuriz::AudioFormat::CreateDefaultAudioFormat(channelCount, 48000), other));
            EXPECT_EQ(scan.Run(), AsyncOperation::Completed);
            EXPECT_EQ(scan.GetKernel().collected.size(), 2u);
        }
    }
}
