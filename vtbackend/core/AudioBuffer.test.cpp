/*
 * Covers the plain buffer, the delay ring built on it and the input monitoring modes. Blocks are
 * filled with numbers that reveal their position, so that a shifted, lost or doubled frame shows
 * up as a wrong value. Several cases run in sequence on one object, so each expectation depends on
 * the calls before it.
 */
#include "vtbackend/core/AudioBuffer.h"

#include "support/RenderSide.h"
#include "vtbackend/core/AudioBufferCache.h"
#include "vtbackend/core/InputMonitoringMode.h"
#include "vtbackend/core/SilenceUtils.h"

#include <gtest/gtest.h>
#include <limits>
#include <numeric>

using vtb::AudioBuffer;
using vtb::AudioBufferCache;
using zodedezezuriz::AudioFormat;

namespace {

const AudioFormat kMono = AudioFormat::CreateDefaultAudioFormat(1, 48000);
const AudioFormat kStereo = AudioFormat::CreateDefaultAudioFormat(2, 48000);

/// Fills a block with rising numbers, the second channel with their negatives.
void Count(AudioBuffer& ioBuffer, std::int64_t inCount, float inFirst) {
    ioBuffer.SetDataSize(inCount);
    float** const channels = ioBuffer.GetBufferPtr();
    // The offset is 0 in these blocks, so the numbers start at the first frame of the channel.
    std::iota(channels[0], channels[0] + inCount, inFirst);
    if (ioBuffer.GetChannelCount() > 1)
        std::transform(channels[0], channels[0] + inCount, channels[1], std::negate<>());
}

}  // namespace

TEST(AudioBuffer, TheFirstBlockIsCopiedAndTheOthersAreAdded) {
    AudioBuffer buffer(4, kStereo);
    const float left[] = {1, 2, 3, 4, 5}, right[] = {10, 20, 30, 40, 50};
    const float* const source[] = {left, right};
    // Five frames exceed the four of the buffer, and nothing of them is taken, not even the first
    // four.
    buffer.MixInData(source, 5, 0);  // too long
    buffer.MixInData(nullptr, 4, 0);
    EXPECT_EQ(buffer.GetDataSize(), 0);
    buffer.MixInData(source, 3, 0);
    // The limit of 1 adds to the left channel alone, which becomes 2, 4, 6, 4; the right one keeps
    // 10, 20, 30. The offset becomes 1.
    buffer.MixInDataLimitedChannels(source, 4, 1, 1);
    EXPECT_EQ(buffer.GetDataSize(), 3);
    float** channels = buffer.GetBufferPtr();  // from the offset on
    // With offset 1, index -1 is frame 0 and index 2 is frame 3. That last 4 was added past the
    // length of 3.
    EXPECT_TRUE(channels[0][-1] == 2 && channels[0][0] == 4 && channels[0][2] == 4 && channels[1][0] == 20);
    channels[0] = nullptr;  // the caller's to change
    EXPECT_EQ(buffer.GetBufferPtr()[0][0], 4.0f);

    buffer.SetOffset(0);
    // Only the three frames held are reversed, so the right channel becomes 30, 20, 10.
    buffer.FlipData();
    EXPECT_TRUE(buffer.GetBufferPtr()[1][0] == 30 && buffer.GetBufferPtr()[1][2] == 10);
    // Without clearing, the length drops to 0 but the samples stay readable.
    buffer.Reset(false);
    EXPECT_TRUE(buffer.GetDataSize() == 0 && buffer.GetBufferPtr()[1][0] == 30);
    buffer.Reset(true);
    EXPECT_EQ(buffer.GetBufferPtr()[1][0], 0.0f);
}

TEST(AudioBuffer, WithoutStorageItIgnoresWhatItGets) {
    AudioBuffer buffer(4, kStereo);
    const float samples[4] = {};
    const float* const source[] = {samples, samples};
    // With a 64-bit size, two channels of this length still pass the overflow check, so it is the
    // allocation itself that must fail.
    EXPECT_THROW(buffer.SetBufferSize(std::numeric_limits<std::int64_t>::max() / 2), std::bad_alloc);
    buffer.MixInData(source, 4, 0);
    buffer.FillZero();
    buffer.FillNoise(false);
    buffer.FlipData();
    EXPECT_TRUE(buffer.GetDataSize() == 0 && !buffer.GetBufferPtr());
    // A failed resize is not final: a size that fits gives the buffer storage again.
    buffer.SetBufferSize(8);
    EXPECT_NE(buffer.GetBufferPtr(), nullptr);
    // A default format has no channels, hence no storage and no pointers, though the frame count
    // is valid.
    EXPECT_EQ(AudioBuffer(4, AudioFormat()).GetBufferPtr(), nullptr);
    EXPECT_THROW(AudioBufferCache(4, std::numeric_limits<std::int64_t>::max() / 8, kStereo), std::bad_alloc);
}

TEST(AudioBuffer, NoiseGoesToOneChannelOrToAll) {
    vtb::SilenceUtils::Initialize();
    AudioBuffer buffer(4, kStereo);
    // Noise covers the frames held, so the length has to be set first.
    buffer.SetDataSize(4);
    buffer.FillNoiseToChannel(1, false);
    EXPECT_TRUE(buffer.GetBufferPtr()[0][1] == 0 && buffer.GetBufferPtr()[1][1] != 0);
    buffer.FillNoiseToChannel(2, false);  // no such channel
    EXPECT_NE(buffer.GetBufferPtr()[0][1], 0.0f);
    vtb::SilenceUtils::Terminate();
}

// The delays are none, less than a block, exactly a block and more than two blocks; the lengths
// mix full and short blocks so that the wrap falls at different places.
TEST(AudioBufferCache, GivesBackWhatLiesTheDelayBehindWhateverTheBlocks) {
    for (const std::int64_t delay : {0, 3, 4, 9}) {
        for (const std::vector<std::int64_t>& lengths :
             std::vector<std::vector<std::int64_t>>{{4}, {4, 4, 4, 3, 4}, {1, 3}, {3}}) {
            AudioBufferCache ring(4, delay, kStereo);
            AudioBuffer block(4, kStereo);
            std::int64_t written = 0;
            // Even the shortest sequence writes 100 frames, which wraps the longest ring of 13
            // frames seven times.
            for (std::size_t i = 0; i < 50; ++i) {
                const auto length = lengths[i % lengths.size()];
                // Numbering starts at 1 and runs on across blocks, which leaves 0 to mean the
                // silence before the first frame.
                Count(block, length, static_cast<float>(written + 1));
                test::RenderSide guard;
                ring.WriteData(&block);
                written += length;
                float** const delayed = ring.GetDelayedOutput(length);
                for (std::int64_t frame = 0; frame < length; ++frame) {
                    // With delay 3 and blocks of 4, the second block has written 8 frames, so
                    // frame 0 expects 8 - 4 - 3 + 0 + 1 = 2. In the first block the same sum is
                    // -2, which becomes 0.
                    const auto expected = std::max<std::int64_t>(written - length - delay + frame + 1, 0);
                    ASSERT_EQ(delayed[0][frame], static_cast<float>(expected)) << delay << ' ' << i << ' ' << frame;
                    ASSERT_EQ(delayed[1][frame], -static_cast<float>(expected));
                }
            }
            // The length stops growing once the ring is full, at one block plus the delay.
            EXPECT_EQ(ring.GetDataSize(), 4 + delay);
        }
    }
}

TEST(AudioBufferCache, OnlyALongerDelayEmptiesTheRing) {
    AudioBufferCache ring(4, 6, kMono);
    AudioBuffer block(4, kMono);
    Count(block, 4, 1);
    ring.WriteData(&block);
    EXPECT_TRUE(ring.SetDelay(0));
    // The capacity stays 6 and the samples survive, as a shorter delay only moves the reading
    // point.
    EXPECT_TRUE(ring.GetDelayCapacity() == 6 && ring.GetDelayedOutput(4)[0][3] == 4);
    EXPECT_TRUE(ring.SetDelay(7));
    // Read without delay, the last frame was 4 before; 0 shows that the ring was emptied.
    EXPECT_TRUE(ring.GetDelayCapacity() == 7 && ring.GetDelayedOutput(4, 0)[0][3] == 0);
    EXPECT_TRUE(ring.SetDelayCapacity(2));
    // Lowering the capacity pulls the delay of 7 down with it.
    EXPECT_EQ(ring.GetDelay(), 2);
    ring.WriteData(&block, 5);  // more than a block, and nothing
    ring.WriteData(&block, 0);
    EXPECT_EQ(ring.GetDataSize(), 0);
    // Refused in turn: more frames than a block, a delay above the capacity of 2, and direct
    // access, which a ring does not offer.
    EXPECT_TRUE(!ring.GetDelayedOutput(5) && !ring.GetDelayedOutput(4, 3) && !ring.GetBufferPtr());
    ring.DeleteAudioBuffer();
    ring.WriteData(&block);
    EXPECT_EQ(ring.GetDelayedOutput(4), nullptr);
    // Setting a size brings the storage back after it was deleted, filled with zeros.
    ring.SetBufferSize(8);
    EXPECT_EQ(ring.GetDelayedOutput(8)[0][7], 0.0f);
    AudioBuffer(4, kMono).Reset(true);
    block.DeleteAudioBuffer();
    ring.WriteData(&block, 4);
    ring.WriteData(&ring, 4);  // a ring is no source
    EXPECT_EQ(ring.GetDataSize(), 0);
}

TEST(AudioBufferCache, ARingOfOneChannelTakesTheFirstOrTheSum) {
    const AudioFormat three = AudioFormat::CreateDefaultAudioFormat(3, 48000);
    AudioBuffer block(2, three);
    block.SetDataSize(2);
    // Only frame 1 is set, to 1, 2 and 3; the tests below read that frame.
    for (int channel = 0; channel < 3; ++channel) block.GetBufferPtr()[channel][1] = static_cast<float>(channel + 1);
    AudioBufferCache mono(2, 0, kMono), stereo(2, 0, kStereo);
    mono.WriteData(&block);
    EXPECT_EQ(mono.GetDelayedOutput(2)[0][1], 1.0f);
    mono.SetSumChannels(true);
    stereo.SetSumChannels(true);
    mono.WriteData(&block);
    stereo.WriteData(&block);
    // The sum 1 + 2 + 3. The stereo ring ignores the setting and drops the third channel.
    EXPECT_EQ(mono.GetDelayedOutput(2)[0][1], 6.0f);
    EXPECT_TRUE(stereo.GetDelayedOutput(2)[0][1] == 1 && stereo.GetDelayedOutput(2)[1][1] == 2);
}

TEST(InputMonitoringMode, AppliesToTheStatesOfItsKind) {
    using Mode = vtb::InputMonitoringMode;
    struct Case {
        Mode mode;
        Mode::Type type;
        bool inputOnly, playing, recording;
    };
    // Default and Meters share a type but differ for input only; Audio and Smart differ only while
    // playing.
    for (const auto& [mode, type, inputOnly, playing, recording] : {
             Case{vtb::kInputMonitoringMode_None, Mode::kType_None, false, false, false},
             Case{vtb::kInputMonitoringMode_Default, Mode::kType_Meters, false, false, true},
             Case{vtb::kInputMonitoringMode_Meters, Mode::kType_Meters, true, false, true},
             Case{vtb::kInputMonitoringMode_Audio, Mode::kType_Audio, true, true, true},
             Case{vtb::kInputMonitoringMode_Smart, Mode::kType_Audio, true, false, true},
         }) {
        EXPECT_EQ(mode.GetType(), type);
        EXPECT_EQ(mode.AppliesToState(Mode::kState_MonitorInputOnly), inputOnly);
        EXPECT_EQ(mode.AppliesToState(Mode::kState_Playing), playing);
        EXPECT_EQ(mode.AppliesToState(Mode::kState_Recording), recording);
    }
}
