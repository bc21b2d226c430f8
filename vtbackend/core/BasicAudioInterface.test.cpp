/*
 * Tests the adaptor interfaces with a small in-memory class that overrides only the pure virtual
 * methods. It checks that the input side and the output side share one reference-counted object,
 * and that the in-place write falls back to the safe one.
 */
#include "vtbackend/core/BasicAudioInterface.h"

#include <gtest/gtest.h>
#include <boost/smart_ptr/intrusive_ptr.hpp>

#include <vector>

namespace {

/// One channel in memory that implements only what it must.
class MemoryAudio : public vtb::BasicIOAudioInterface {
public:
    std::uint64_t GetChannelCount() const override { return 1; }
    std::int32_t GetSampleRate() const override { return 48000; }
    bool GetAudio(float** outBuffers, std::uint64_t, std::int64_t inPosition, std::int64_t inLength) override {
        std::copy_n(mSamples.begin() + inPosition, inLength, outBuffers[0]);
        return true;
    }
    bool PutAudio_Safe(const float* const* inBuffers, std::uint64_t inChannelCount, std::int64_t inPosition,
                       std::int64_t inLength) override {
        if (inChannelCount != 1) return false;
        std::copy_n(inBuffers[0], inLength, mSamples.begin() + inPosition);
        return true;
    }

private:
    std::vector<float> mSamples = std::vector<float>(8);
};

}  // namespace

TEST(BasicAudioInterface, AnInputThatIsAlsoAnOutputIsOneObjectAndWritesInPlaceThroughTheSafeForm) {
    const boost::intrusive_ptr<vtb::BasicOAudioInterface> output = new MemoryAudio;
    // The two interfaces are siblings under a virtual base, so only a dynamic_cast gets from one
    // to the other. Both pointers then count references on the same object.
    const boost::intrusive_ptr<vtb::BasicIAudioInterface> input =
        dynamic_cast<vtb::BasicIAudioInterface*>(output.get());
    EXPECT_EQ(input->GetSampleRate(), output->GetSampleRate());

    float written[] = {0.25f, 0.5f}, read[2] = {};
    float* buffers[] = {written};
    EXPECT_TRUE(output->PutAudio_Optimized(buffers, 1, 3, 2));
    // The array holds one pointer; the count of 2 has to be refused before a second one is read.
    EXPECT_FALSE(output->PutAudio_Optimized(buffers, 2, 3, 2));
    buffers[0] = read;
    EXPECT_TRUE(input->GetAudio(buffers, 1, 3, 2));
    EXPECT_EQ(read[0], 0.25f);
    EXPECT_EQ(read[1], 0.5f);
}
