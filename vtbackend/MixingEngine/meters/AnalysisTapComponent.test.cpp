/*
 * Plays known samples into the analysis taps and asks for them back by timeline position. One
 * fixture derives sample values from their positions, so that a returned window shows where in the
 * history it was read. The other plays tones and looks for them in the spectra, from direct
 * requests and from queued ones whose results come in while the main loop is pumped. Both fixtures
 * start the tap and then the collecting, since requests are refused while nothing is collected.
 * The last two tests call the analysis functions without a tap.
 */
#include "support/MainLoop.h"
#include "support/RenderSide.h"
#include "support/TestBlock.h"
#include "vtbackend/core/ThreadUtils.h"
#include "vtbackend/MixingEngine/components/RenderingContext.h"
#include "vtbackend/MixingEngine/meters/FrequencyAnalysisComponent.h"
#include "vtbackend/MixingEngine/meters/PhaseScopeAnalysisComponent.h"
#include "vtbackend/queues/AsyncQueueManager.h"

#include <gtest/gtest.h>

#include <cmath>
#include <numbers>
#include <thread>

namespace vtb {
namespace {

const auto kStereo = zodedezezuriz::AudioFormat::CreateDefaultAudioFormat(2, 48000);
constexpr std::int64_t kBlock = 512;

/// Every sample tells its position on the timeline.
class PhaseScopeTap : public ::testing::Test {
protected:
    PhaseScopeTap() {
        mTap->Start(0, kEnd, kLoopStart, false, false, nullptr);
        mTap->StartCollectingFrequencyAnalysisData();
    }
    // The wrap at 65536 keeps the values exact: a float has 24 significant bits, so just below
    // kEnd, at 2^30, neighbouring positions would round to the same number. Positions 65536 apart
    // share a value.
    static float GetValue(std::int64_t inPosition) { return static_cast<float>(inPosition % 65536); }
    /// Returns the position behind the last block.
    std::int64_t Play(std::int64_t inPosition, int inBlocks, int inSpeed = 1) {
        // A block has kBlock samples at any speed but covers kBlock * inSpeed positions. At speed
        // 2 a block at 10000 holds 10000, 10002 and so on up to 11022, and the next begins at
        // 11024.
        mTap->SetSpeed(static_cast<float>(inSpeed));
        test::TestBlock block(kStereo, kBlock);
        for (int i = 0; i < inBlocks; ++i, inPosition += kBlock * inSpeed) {
            for (std::int64_t s = 0; s < kBlock; ++s) block.GetBufferPtr()[1][s] = GetValue(inPosition + s * inSpeed);
            test::RenderSide guard;
            mTap->ProcessInplace(inPosition, &block, kBlock, inPosition);
        }
        return inPosition;
    }
    void ExpectCentred(std::int64_t inPosition, int inSpeed = 1) {
        constexpr int kWindow = 1000;
        // Channel 1 is the one that Play fills. At speed 1, a request at 10000 must return the
        // samples from 9500 to 10499.
        float** const window = mTap->RequestAudioBuffers(inPosition, kWindow);
        ASSERT_TRUE(window) << inPosition;
        EXPECT_EQ(window[1][0], GetValue(inPosition - kWindow / 2)) << inPosition;
        EXPECT_EQ(window[1][kWindow - 1], GetValue(inPosition - kWindow / 2 + (kWindow - 1) * inSpeed)) << inPosition;
    }

    // The loop is 20 blocks long, 10240 samples, so whole blocks end exactly at kEnd.
    static constexpr std::int64_t kEnd = std::int64_t{1} << 30, kLoopStart = kEnd - 20 * kBlock;  // after six hours
    const PhaseScopeAnalysisComponent::Ptr mTap{new PhaseScopeAnalysisComponent(kStereo)};
};

TEST_F(PhaseScopeTap, HandsOutTheSamplesAroundAPosition) {
    EXPECT_TRUE(mTap->RequestAudioBuffers(65536)) << "silence, before anything was played";
    // One sample more than the longest window is refused, not shortened.
    EXPECT_FALSE(mTap->RequestAudioBuffers(65537));

    // 1000 blocks are 512000 samples, about twice the 257536 in held, so the oldest have been
    // overwritten when the requests come.
    const std::int64_t start = kEnd / 2, held = 4 * 48000 + 65536, last = Play(start, 1000);
    // The first and the last position are the extremes: the window around last - 500 ends with the
    // newest sample, last - 1, and the one around last - held + 500 begins with the oldest, last -
    // held.
    for (const std::int64_t position : {last - 500, last - 12345, last - held + 500}) ExpectCentred(position);
    EXPECT_FALSE(mTap->RequestAudioBuffers(last - held - 1, 1000)) << "older than the history";
    const float* const newest = mTap->RequestAudioBuffers(300)[1];
    EXPECT_EQ(newest[299], GetValue(last - 1));
    // Centred on last, 300 samples would include 150 that are not played yet, so the window has to
    // move back until it ends with the newest.
    const float* const atTheEdge = mTap->RequestAudioBuffers(last, 300)[1];
    EXPECT_EQ(atTheEdge[299], GetValue(last - 1)) << "as near as the history goes";

    mTap->StopCollectingFrequencyAnalysisData();
    EXPECT_FALSE(mTap->RequestAudioBuffers(300));
    // A new start begins a new history; what was played before the stop must not come back.
    mTap->StartCollectingFrequencyAnalysisData();
    EXPECT_EQ(mTap->RequestAudioBuffers(300)[1][299], 0.0f);
    EXPECT_FALSE(mTap->RequestAudioBuffers(0));
    EXPECT_FALSE(mTap->RequestAudioBuffers(-1));
}

TEST_F(PhaseScopeTap, FindsTheEndOfALoopAfterTheJump) {
    Play(kLoopStart, 20);
    // The second pass stops 2048 samples into the loop. kEnd - 1000 is then 7192 samples ahead of
    // last, and can only be found as part of the pass before the jump.
    const std::int64_t last = Play(kLoopStart, 4);
    ExpectCentred(kEnd - 1000);
    ExpectCentred(last - 1000);
}

TEST_F(PhaseScopeTap, FollowsTheSpeedOfTheTimeline) {
    const std::int64_t fast = Play(10000, 100, 2);
    EXPECT_EQ(fast, 10000 + 100 * 1024);
    ExpectCentred(fast - 4000, 2);
    // Play returns the position one step behind the newest sample, and a step is 2 here: 112400 is
    // returned, 112398 was played last.
    EXPECT_EQ(mTap->RequestAudioBuffers(300)[1][299], GetValue(fast - 2));

    // 600 blocks backwards are 307200 samples, from 1000000 down to 692801. That is more than the
    // history holds, so the start is gone, while back + 5000 was played only some 5000 samples
    // ago.
    const std::int64_t back = Play(1000000, 600, -1);
    EXPECT_EQ(mTap->RequestAudioBuffers(300)[1][299], GetValue(back + 1));
    EXPECT_FALSE(mTap->RequestAudioBuffers(1000001, 300)) << "played too long ago";
    EXPECT_TRUE(mTap->RequestAudioBuffers(back + 5000, 300));
}

class FrequencyTapThreads : public ::testing::Test {
protected:
    FrequencyTapThreads() {
        ThreadUtils::Initialize();
        AsyncQueueManager::Initialize(2);
        mTap->Start(0, 48000, 0, false, false, nullptr);
        mTap->StartCollectingFrequencyAnalysisData();
    }
    ~FrequencyTapThreads() override {
        // The reverse of the order in the constructor.
        AsyncQueueManager::Terminate();
        ThreadUtils::Terminate();
    }
    void PlayTone(std::int64_t inPosition, std::int64_t inCount, double inFrequency) {
        // Only channel 1 gets the sine, at full scale, and channel 0 stays silent. The spectra
        // thus have a known peak, a known zero and a known average.
        test::TestBlock block(kStereo, inCount, 0.0f);
        for (std::int64_t i = 0; i < inCount; ++i)
            block.GetBufferPtr()[1][i] =
                static_cast<float>(std::sin(2.0 * std::numbers::pi * inFrequency / 48000.0 * static_cast<double>(i)));
        mTap->ProcessInplace(inPosition, &block, inCount, inPosition);
    }

    // Members are constructed before the constructor's body and destroyed after the destructor's,
    // so the loop and the tap exist as long as the queues run.
    test::MainLoop mLoop;
    const FrequencyAnalysisComponent::Ptr mTap{new FrequencyAnalysisComponent(kStereo)};
};

TEST_F(FrequencyTapThreads, AnalysesWhatWasPlayedAtAPosition) {
    PlayTone(0, 24000, 750.0);
    PlayTone(24000, 24000, 3000.0);
    std::vector<FrequencyAnalysisResultData::Ptr> results;
    mTap->ConnectAnalysisCompleted([&](const auto& inResult) { results.push_back(inResult); });
    dsp::FrequencyAnalysisWorker worker(1024, dsp::kFFTWindow_Default, 48000);

    // Requests that follow at once take nothing away from those that wait.
    EXPECT_TRUE(mTap->RequestFrequencyAnalysisData(12000, kFFTSize_4096, kWindowType_BlackmanHarris));
    EXPECT_TRUE(mTap->RequestFrequencyAnalysisData(12000, kFFTSize_4096, kWindowType_Hann));
    const auto newest = mTap->RequestFrequencyAnalysisData_Direct(worker);
    ASSERT_TRUE(newest);
    EXPECT_NEAR(newest->channels.at(1)->overallFrequency, 3000.0f, 1.0f);
    EXPECT_EQ(newest->channels.at(0)->overallFrequency, 0.0f);
    // Both tones fall on index 64: 3000 Hz at 48000 / 1024 = 46.875 Hz a step, and below 750 Hz at
    // 48000 / 4096 = 11.71875 Hz a step.
    EXPECT_NEAR(newest->channels.at(1)->spectrum[64], 1.0f, 1e-3f);
    // The average of a full-scale and a silent channel.
    EXPECT_NEAR(newest->combined->spectrum[64], 0.5f, 1e-3f);
    EXPECT_NEAR(mTap->RequestFrequencyAnalysisData_Direct(9000, worker)->channels.at(1)->overallFrequency, 750.0f,
                1.0f);

    mLoop.PumpUntil([&] { return results.size() == 2; });
    for (const auto& result : results) {
        ASSERT_TRUE(result);
        EXPECT_NEAR(result->channels.at(1)->overallFrequency, 750.0f, 1.0f);
        EXPECT_NEAR(result->channels.at(1)->spectrum[64], 1.0f, 1e-3f);
    }
    EXPECT_FALSE(mTap->RequestFrequencyAnalysisData(-400000, kFFTSize_4096, kWindowType_Hann)) << "never played";
    EXPECT_FALSE(mTap->RequestFrequencyAnalysisData(12000, static_cast<FFTSize>(12), kWindowType_Hann));
}

TEST_F(FrequencyTapThreads, MayBeSwitchedAndAskedWhileItPlays) {
    std::atomic<bool> running{true};
    std::thread renderer([&] {
        test::TestBlock block(kStereo, kBlock, 0.5f);
        test::RenderSide guard;
        for (std::int64_t position = 0; running; position += kBlock)
            mTap->ProcessInplace(position, &block, kBlock, position);
    });
    dsp::FrequencyAnalysisWorker worker(1024, dsp::kFFTWindow_Default, 48000);
    for (int i = 0; i < 300; ++i) {
        // Called in every round, though collecting stops only in every third, so it also meets a
        // tap that is already collecting. A request right after it must succeed in both cases.
        mTap->StartCollectingFrequencyAnalysisData();
        const auto result = mTap->RequestFrequencyAnalysisData_Direct(worker);
        ASSERT_TRUE(result);
        // The renderer plays a constant 0.5, so a window that is part silence and part signal
        // can't exceed that at index 0; the rest is tolerance.
        ASSERT_LE(result->channels.at(0)->spectrum[0], 0.501f);
        if (i % 3 == 0) mTap->StopCollectingFrequencyAnalysisData();
    }
    running = false;
    renderer.join();
}

TEST(FrequencyAnalysis, WindowTypesHaveTheirOwnNumbersInTheWorker) {
    // Types 4 and 5 change places, and 8 gives 0 like type 0.
    const int expected[] = {0, 1, 2, 3, 5, 4, 6, 7, 0};
    for (int type = 0; type < 9; ++type)
        EXPECT_EQ(GetFAWindowTypeFromVtbWindowWindowType(static_cast<WindowType>(type)), expected[type]);
}

TEST(FrequencyAnalysis, OneChannelIsItsOwnAverage) {
    dsp::FrequencyAnalysisWorker worker(1024, dsp::kFFTWindow_Default, 44100);
    std::vector<float> samples(1024);
    for (std::size_t i = 0; i < samples.size(); ++i) samples[i] = std::sin(0.3f * static_cast<float>(i));
    const float* const channel = samples.data();
    const auto result = DoLiveFrequencyAnalysis(&channel, 1, worker);
    EXPECT_EQ(result->combined->spectrum, result->channels.at(0)->spectrum);
    EXPECT_GT(result->combined->overallFrequency, 0.0f);
    EXPECT_EQ(result->combined->sampleRate, 44100);
    // Without channels there is still a result, but it has no average.
    EXPECT_FALSE(DoLiveFrequencyAnalysis(nullptr, 0, worker)->combined);
}

}  // namespace
}  // namespace vtb
