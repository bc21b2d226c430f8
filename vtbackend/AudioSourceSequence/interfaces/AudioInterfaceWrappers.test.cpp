/*
 * Checks the fades, gains, stream sum and loop on constant or rising samples, whose results can be
 * worked out by hand. Read pulls a one-channel signal through an input in blocks, so that a
 * reading in one piece can be compared with one in many. Stream stands in for a device stream that
 * either fills its buffer with one value or fails.
 */
#include "vtbackend/AudioSourceSequence/interfaces/AudioInterfaceWrappers.h"

#include "support/Documents.h"
#include "support/MemoryAudio.h"
#include "support/RenderSide.h"

#include <gtest/gtest.h>

using namespace vtb;
using test::MemoryAudio;
using test::Samples;

namespace {

Samples Read(BasicIAudioInterface& ioInput, std::int64_t inLength, std::int64_t inBlock) {
    // Starts at -1, which none of the expected results contain, so a frame that was not written
    // shows up.
    Samples samples(static_cast<std::size_t>(inLength), -1.0f);
    for (std::int64_t position = 0; position < inLength; position += inBlock) {
        float* buffer = samples.data() + position;
        EXPECT_TRUE(ioInput.GetAudio(&buffer, 1, position, std::min(inBlock, inLength - position)));
    }
    return samples;
}

class Stream : public BasicIAudioStreamInterface {
public:
    Stream(float inValue, bool inFails) : mValue(inValue), mFails(inFails) {}
    std::uint64_t GetChannelCount() const override { return 1; }
    std::int32_t GetSampleRate() const override { return 48000; }
    // A failure leaves the buffer as it was, the case in which the joiner must not add old scratch
    // audio.
    bool GetAudio(float** outBuffers, std::uint64_t, std::int64_t inLength) override {
        if (!mFails) std::fill_n(outBuffers[0], inLength, mValue);
        return !mFails;
    }

private:
    const float mValue;
    const bool mFails;
};

TEST(AudioInterfaceWrappers, FadesKeepTheContentOrOnlyItsEdges) {
    const boost::intrusive_ptr<MemoryAudio> input = new MemoryAudio({Samples(1000, 1.0f)});
    FadedIAudioInterface content(input, 1000, 100, 50, true), edges(input, 1000, 100, 50, false);
    const Samples kept = Read(content, 1000, 1000), left = Read(edges, 1000, 1000);
    EXPECT_EQ(kept[0], 0.0f);
    EXPECT_EQ(kept[99], 1.0f);
    EXPECT_EQ(kept[500], 1.0f);
    EXPECT_EQ(kept[999], 0.0f);
    // Under the fades the two modes add up to the input's 1. Between them, from 100 up to 950, the
    // edges are silent although the kept content is 1.
    for (std::size_t i = 0; i < 1000; ++i) {
        const bool isBetween = i >= 100 && i < 950;
        ASSERT_NEAR(left[i], isBetween ? 0.0f : 1.0f - kept[i], 1e-6f) << i;
    }
    // Blocks of 64 cut the head at 64 and the tail at 960, and must give exactly the same samples.
    EXPECT_EQ(Read(content, 1000, 64), kept);
    EXPECT_EQ(Read(edges, 1000, 64), left);
}

TEST(AudioInterfaceWrappers, AGainLeavesTheCallersSamplesWhereAsked) {
    const boost::intrusive_ptr<MemoryAudio> target = new MemoryAudio(1, 4);
    VolumeAdjustedOAudioInterface half(target, 0.5f);
    Samples samples{1, 2, 3, 4};
    float* buffer = samples.data();
    EXPECT_TRUE(half.PutAudio_Safe(&buffer, 1, 0, 4));
    EXPECT_EQ(samples, (Samples{1, 2, 3, 4}));
    EXPECT_EQ(target->channels[0], (Samples{0.5f, 1, 1.5f, 2}));
    VolumeAdjustedIAudioInterface twice(target, 2.0f);
    // Doubling the halved samples restores them exactly, as both factors are powers of two.
    EXPECT_EQ(Read(twice, 4, 4), (Samples{1, 2, 3, 4}));
}

TEST(AudioInterfaceWrappers, AStreamThatFailsAddsNothing) {
    IAudioStreamInterfaceJoiner sum(new Stream(0.25f, false), new Stream(0.5f, false));
    IAudioStreamInterfaceJoiner broken(new Stream(0.25f, false), new Stream(0.5f, true));
    Samples samples(16);
    float* buffer = samples.data();
    {
        // The guard covers the working sum only; its scope ends before the failing one runs.
        const test::RenderSide guard;
        EXPECT_TRUE(sum.GetAudio(&buffer, 1, 16));
    }
    EXPECT_EQ(samples, Samples(16, 0.75f));
    EXPECT_FALSE(broken.GetAudio(&buffer, 1, 16));
    // The first stream overwrites the 0.75 of the previous call, and the failed second one adds
    // nothing to its 0.25.
    EXPECT_EQ(samples, Samples(16, 0.25f));
}

TEST(AudioInterfaceWrappers, ALoopRepeatsFromItsStart) {
    Samples ramp(100);
    for (std::size_t i = 0; i < 100; ++i) ramp[i] = static_cast<float>(i);
    Samples looped(225);
    GetAudioLooped(new MemoryAudio({ramp}), 100, 90, 225, {looped.data()});
    // Frame 0 is ramp[90], and frame 10 is back at ramp[0].
    for (std::size_t i = 0; i < looped.size(); ++i) ASSERT_EQ(looped[i], ramp[(90 + i) % 100]);
}

}  // namespace
