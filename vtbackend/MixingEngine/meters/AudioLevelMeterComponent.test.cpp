/*
 * Checks the level meter and the phase meter by rendering blocks with known content at chosen
 * timeline positions and reading at others. A meter has to be started before it is read, and
 * blocks are usually rendered well ahead of the position asked for, as in playback. The level
 * tests depend on the order of their reads, because a reading covers the time since the one
 * before. One test drives the history alone, to place a reset in the middle of a read.
 */
#include "vtbackend/MixingEngine/meters/AudioLevelMeterComponent.h"

#include "support/RenderSide.h"
#include "support/TestBlock.h"
#include "vtbackend/MixingEngine/components/RenderingContext.h"
#include "vtbackend/MixingEngine/meters/AudioPhaseMeterComponent.h"

#include <gtest/gtest.h>

#include <cmath>
#include <limits>

namespace vtb {
namespace {

auto MakeFormat(zodedezezuriz::AudioSampleType inType) {
    auto format = zodedezezuriz::AudioFormat::CreateDefaultAudioFormat(2, 48000);
    // The level meter takes its clipping limit from the sample type, so the tests must be able to
    // choose it.
    format.SetSampleType(inType);
    return format;
}
const auto kStereo = MakeFormat(zodedezezuriz::kAudioSampleType_Float32);

class RunningLevelMeter : public ::testing::Test {
protected:
    explicit RunningLevelMeter(const zodedezezuriz::AudioFormat& inFormat = kStereo)
        : mMeter(new AudioLevelMeterComponent(inFormat)) {
        mMeter->Start(0, 1 << 20, 0, false, false, nullptr);
    }
    void Play(std::int64_t inPosition, float inLevel) {
        test::TestBlock block(kStereo, 512, inLevel, inLevel);
        test::RenderSide guard;
        mMeter->ProcessInplace(inPosition, &block, 512, inPosition);
    }
    std::vector<float> Read(std::int64_t inPosition) {
        // Starts from -1, which no peak can be, so values that were not written stand out.
        std::vector<float> values(2, -1.0f);
        EXPECT_TRUE(mMeter->GetMeterValues(inPosition, values.data(), 2));
        return values;
    }

    const AudioLevelMeterComponent::Ptr mMeter;
};

/// Playback jumps while the user interface reads.
TEST(MeterHistory, AReadThatMeetsAResetKeepsNothingFromTheNextOnes) {
    MeterHistory<std::atomic<float>> history;
    history.Resize(1, 1);
    for (int i = 0; i < 100; ++i) history.FinishSlot(i, i + 1);
    const std::int64_t found = history.Find(99);
    // The reset falls between finding a slot and marking it as read, the two steps that
    // GetMeterValues takes in this order. The old number, from a hundred slots, must not hide the
    // first slot written afterwards.
    history.Reset();
    history.SetLastRead(found);
    EXPECT_EQ(history.Find(0), history.kNone);
    history.FinishSlot(0, 1);
    EXPECT_NE(history.Find(0), history.kNone);
}

TEST_F(RunningLevelMeter, ReadsTheHighestPeakSinceTheLastRead) {
    EXPECT_EQ(Read(0), (std::vector<float>{0.0f, 0.0f}));
    const float levels[] = {0.1f, 0.4f, 0.2f, 0.3f};
    for (int i = 0; i < 4; ++i) Play(i * 512, levels[i]);
    // Each block of 512 fills four slots. Position 100 lies in the first, so the louder blocks
    // that follow don't count yet.
    EXPECT_EQ(Read(100), (std::vector<float>{0.1f, 0.2f})) << "the position that is heard, not the newest";
    // 1100 lies in the slot from 1024 to 1151, which belongs to the 0.2 block; the 0.4 comes from
    // the block passed since the last read.
    EXPECT_EQ(Read(1100), (std::vector<float>{0.4f, 0.8f}));
    // The same slot again returns the stored values and not zeros.
    EXPECT_EQ(Read(1100), (std::vector<float>{0.4f, 0.8f}));
    // The slots from 1152 to 2047 remain, with 0.2 and 0.3; the 0.4 is used up.
    EXPECT_EQ(Read(2047), (std::vector<float>{0.3f, 0.6f}));
    float many[3] = {1.0f, 1.0f, 1.0f};
    EXPECT_FALSE(mMeter->GetMeterValues(0, many, 3));
    // Zeros are written even though the request is refused.
    EXPECT_EQ(many[2], 0.0f);
    mMeter->Stop();
    EXPECT_FALSE(mMeter->GetMeterValues(0, many, 2));
}

// The history is a ring, so behind the oldest slot lies what is rendered ahead.
TEST_F(RunningLevelMeter, NeverReadsWhatIsNotHeardYet) {
    std::int64_t position = 0;
    // 524288 samples, or 4096 slots, at a low level, followed by ten loud blocks that are not
    // heard yet.
    for (; position < 4 * 131072; position += 512) Play(position, 0.1f);
    for (int i = 0; i < 10; ++i) Play(position + i * 512, 0.9f);
    EXPECT_EQ(Read(position - 1)[0], 0.1f);
    EXPECT_EQ(Read(position + 600)[0], 0.9f);
    EXPECT_EQ(Read(position - 1)[0], 0.9f) << "the slot read last is as far back as it looks";
}

TEST_F(RunningLevelMeter, StampsBackwardsWhenTheTimelineRunsBackwards) {
    mMeter->SetSpeed(-1.0f);
    test::TestBlock block(kStereo, 256, 0.1f);
    std::fill_n(block.GetBufferPtr()[0], 128, 0.5f);  // heard first, at the end of the stretch
    // The block is stamped from its end: the first 128 samples get 1128 to 1256, the others 1000
    // to 1128. The reads therefore go from the higher position to the lower.
    mMeter->ProcessInplace(1000, &block, 256, 1000);
    EXPECT_EQ(Read(1200)[0], 0.5f);
    EXPECT_EQ(Read(1010)[0], 0.1f);
}

TEST(AudioLevelMeterComponent, ReportsClippingOfTheSampleType) {
    // The limit of 16-bit samples. Two equal neighbours there count as clipped only with detection
    // on, and neighbours of opposite sign don't count; 1.0 lies above the limit and clips either
    // way.
    const float limit = 32767.0f / 32768.0f;
    const struct {
        float first, second;
        bool detect;
        float expected;
    } cases[] = {{limit, limit, true, 5.0f},
                 {-limit, -limit, true, 5.0f},
                 {limit, limit, false, limit},
                 {limit, -limit, true, limit},
                 {1.0f, 0.0f, false, 5.0f}};
    for (const auto& c : cases) {
        const AudioLevelMeterComponent::Ptr meter(
            new AudioLevelMeterComponent(MakeFormat(zodedezezuriz::kAudioSampleType_Int16)));
        meter->Start(0, 1000, 0, false, false, nullptr);
        meter->EnableInterSampleClippingDetection(c.detect);
        test::TestBlock block(kStereo, 128, 0.0f);
        block.GetBufferPtr()[1][10] = c.first;
        block.GetBufferPtr()[1][11] = c.second;
        meter->ProcessInplace(0, &block, 128, 0);
        float values[2];
        EXPECT_TRUE(meter->GetMeterValues(0, values, 2));
        EXPECT_EQ(values[1], c.expected) << c.first << " " << c.second;
    }
}

TEST(AudioPhaseMeterComponent, TellsHowTwoChannelsGoTogether) {
    for (const float sign : {1.0f, -1.0f}) {
        const AudioPhaseMeterComponent::Ptr meter(new AudioPhaseMeterComponent(kStereo));
        meter->Start(0, 1 << 20, 0, false, false, nullptr);
        test::TestBlock block(kStereo, 1500);
        for (int i = 0; i < 1500; ++i) {
            block.GetBufferPtr()[0][i] = std::sin(static_cast<float>(i) * 0.1f);
            block.GetBufferPtr()[1][i] = sign * block.GetBufferPtr()[0][i];
        }
        const auto playAndRead = [&] {
            for (int i = 0; i < 4; ++i) meter->ProcessInplace(i * 1500, &block, 1500, i * 1500);
            float value = 0.0f;
            // Only the ninth reading at the same position is compared.
            for (int i = 0; i < 9; ++i) value = meter->GetPhaseMeterValue(3000);
            return value;
        };
        meter->SetEnabled(true);
        EXPECT_EQ(playAndRead(), 0.0f) << "both indexes are the same";
        meter->SetPhaseMeterChannelIndexes(0, 1);
        // With the indexes set, the same stretch is played again: equal channels must read about
        // 1, inverted ones about -1.
        EXPECT_NEAR(playAndRead(), sign, 0.01f);
    }
}

TEST(AudioPhaseMeterComponent, TheEndOfALoopIsStillReadAfterTheJumpBack) {
    const AudioPhaseMeterComponent::Ptr meter(new AudioPhaseMeterComponent(kStereo));
    meter->Start(0, 1 << 20, 0, false, false, nullptr);
    meter->SetEnabled(true);
    meter->SetPhaseMeterChannelIndexes(0, 1);
    AudioMeterComponentBase& tap = *meter;  // as hosts have it that treat all meters alike
    // Three blocks in phase reach up to 12500, then the timeline jumps to 0 with channel 1
    // inverted. A reading near 1 at 9500 must come from before the jump, as the newest block would
    // pull it towards -1.
    for (const std::int64_t position : {8000, 9500, 11000, 0}) {
        test::TestBlock block(kStereo, 1500);
        for (int i = 0; i < 1500; ++i) {
            block.GetBufferPtr()[0][i] = std::sin(static_cast<float>(i) * 0.1f);
            block.GetBufferPtr()[1][i] = position == 0 ? -block.GetBufferPtr()[0][i] : block.GetBufferPtr()[0][i];
        }
        tap.ProcessInplace(position, &block, 1500, position);
    }
    float value = 0.0f;
    for (int i = 0; i < 9; ++i) value = meter->GetPhaseMeterValue(9500);
    EXPECT_NEAR(value, 1.0f, 0.01f);
}

TEST(AudioPhaseMeterComponent, RecoversFromADamagedSample) {
    const AudioPhaseMeterComponent::Ptr meter(new AudioPhaseMeterComponent(kStereo));
    meter->Start(0, 1 << 20, 0, false, false, nullptr);
    meter->SetEnabled(true);
    meter->SetPhaseMeterChannelIndexes(0, 1);
    test::TestBlock block(kStereo, 1024);
    for (int i = 0; i < 1024; ++i)
        block.GetBufferPtr()[0][i] = block.GetBufferPtr()[1][i] = std::sin(static_cast<float>(i) * 0.1f);
    // A NaN spreads through every sum it enters. The damaged block must read 0, and nothing of it
    // may stay in what later blocks add to, or the last check fails.
    block.GetBufferPtr()[0][7] = std::numeric_limits<float>::quiet_NaN();
    meter->ProcessInplace(0, &block, 1024, 0);
    EXPECT_EQ(meter->GetPhaseMeterValue(0), 0.0f);
    // Channel 1 still has the intact value, so copying it makes the channels equal again.
    block.GetBufferPtr()[0][7] = block.GetBufferPtr()[1][7];
    meter->ProcessInplace(1024, &block, 1024, 1024);
    meter->ProcessInplace(2048, &block, 1024, 2048);
    float value = 0.0f;
    for (int i = 0; i < 9; ++i) value = meter->GetPhaseMeterValue(1500);
    EXPECT_NEAR(value, 1.0f, 0.01f);
}

}  // namespace
}  // namespace vtb
