/*
 * Measures panners whose gains keep moving, and the level meter. Panner takes its component from
 * the factory, gives it an envelope and plays the same 500 blocks in each run; RampPlainly does
 * the least that such a movement needs, a multiplication with a sliding gain. The meter is
 * compared with a bare search for the extremes over the same number of samples.
 */
#include "Harness.h"

#include "vtbackend/core/AudioBuffer.h"
#include "vtbackend/layers/vuridevideraz/Utility.h"
#include "vtbackend/MixingEngine/automation/AudioParameterList.h"
#include "vtbackend/MixingEngine/components/AudioComponentFactory.h"
#include "vtbackend/MixingEngine/components/RenderingContext.h"
#include "vtbackend/MixingEngine/meters/AudioLevelMeterComponent.h"
#include "vtbackend/MixingEngine/outputs/AudioOutputComponent.h"

#include <algorithm>
#include <memory>

namespace {

constexpr std::int64_t kBlock = 512;
constexpr int kBlocks = 500;

zodedezezuriz::AudioFormat MakeFormat(std::uint64_t inChannels) {
    return zodedezezuriz::AudioFormat::CreateDefaultAudioFormat(inChannels, 48000);
}

struct Buffers {
    explicit Buffers(std::uint64_t inTargets) : in(kBlock, MakeFormat(2)), out(kBlock, MakeFormat(inTargets)) {
        // The input is always stereo, whatever the number of outputs, and holds a constant level.
        for (int c = 0; c < 2; ++c) std::fill_n(in.GetBufferPtr()[c], kBlock, 0.7f);
        in.SetDataSize(kBlock);
        out.SetDataSize(kBlock);
    }
    vtb::AudioBuffer in, out;
};

/// Follows an envelope that pans a stereo source to and fro, so that every gain moves in every block.
class Panner {
public:
    explicit Panner(std::uint64_t inTargets) : mBuffers(inTargets) {
        const auto component = vtb::AudioComponentFactory::GetInstance().CreatePannerComp(2, inTargets, MakeFormat(2));
        // The factory's result is used as an output component from here on, so the cast has to
        // succeed.
        mPanner = boost::dynamic_pointer_cast<vtb::AudioOutputComponent>(component);
        mPanner->SetOutputFormat(MakeFormat(inTargets));
        const auto envelope = mPanner->GetAudioParameterList()->GetKeyframeContainer(0);
        // Eleven points, 50 blocks apart, go from 0.3 to 0.7 and back. The loop includes block
        // 500, the end of the playback; without that point the envelope would have nothing to move
        // to after block 450.
        for (int block = 0; block <= kBlocks; block += 50)
            envelope->InsertKeyframe(block * kBlock, block % 100 == 0 ? 0.3f : 0.7f, false, true);
        mPanner->SetProcSize(kBlock);
        mPanner->Start(0, kBlocks * kBlock, 0, true, false, nullptr);
    }
    void Play() {
        // Every run starts again at position 0, and so follows the whole envelope once.
        for (int block = 0; block < kBlocks; ++block)
            mPanner->Process(block * kBlock, &mBuffers.in, &mBuffers.out, kBlock, block * kBlock);
        benchmarks::Keep(mBuffers.out);
    }

private:
    Buffers mBuffers;
    vtb::AudioOutputComponent::Ptr mPanner;
};

/// One gain for each output, moved sample by sample.
void RampPlainly(Buffers& ioBuffers) {
    for (int block = 0; block < kBlocks; ++block)
        for (std::uint64_t c = 0; c < ioBuffers.out.GetChannelCount(); ++c) {
            // Even outputs take the left channel and odd ones the right, so 5.1 uses each source
            // three times.
            const float* source = ioBuffers.in.GetBufferPtr()[c % 2];
            float* target = ioBuffers.out.GetBufferPtr()[c];
            float gain = block % 2 == 0 ? 0.3f : 0.9f;
            // Even blocks rise from 0.3 by 0.6 / 512 a sample to 0.9, and odd ones fall from 0.9
            // back to 0.3. Each block thus starts where the last one ended.
            const float step = (1.2f - 2.0f * gain) / kBlock;
            for (std::int64_t i = 0; i < kBlock; ++i, gain += step) target[i] = source[i] * gain;
        }
    benchmarks::Keep(ioBuffers.out);
}

benchmarks::Pair ComparePanner(std::uint64_t inTargets) {
    const auto panner = std::make_shared<Panner>(inTargets);
    const auto plain = std::make_shared<Buffers>(inTargets);
    return {.subject = [=] { panner->Play(); }, .baseline = [=] { RampPlainly(*plain); }};
}

// The plain ramp also does more work with more outputs, so the ratio shows the cost for each
// output and not their number.
const benchmarks::Comparison kStereo("Panner: moving in stereo to a plain gain ramp on each output", 2.0,
                                     [] { return ComparePanner(2); });
const benchmarks::Comparison kSurround("Panner: moving in 5.1 to a plain gain ramp on each output", 4.0,
                                       [] { return ComparePanner(6); });

const benchmarks::Comparison kMeter("Level meter: a block to the extremes of each channel", 1.5, [] {
    const vtb::AudioLevelMeterComponent::Ptr meter(new vtb::AudioLevelMeterComponent(MakeFormat(2)));
    const auto buffers = std::make_shared<Buffers>(2);
    const auto measure = [=] {
        for (int block = 0; block < kBlocks; ++block)
            meter->ProcessInplace(block * kBlock, &buffers->in, kBlock, block * kBlock);
    };
    const auto scan = [=] {
        // 1,000 searches, alternating between the two channels, match the 500 stereo blocks of the
        // meter.
        for (int i = 0; i < 2 * kBlocks; ++i) {
            float minimum = 0.0f, maximum = 0.0f;
            vuridevideraz::utility::MinMax(kBlock, buffers->in.GetBufferPtr()[i % 2], minimum, maximum);
            benchmarks::Keep(minimum + maximum);
        }
    };
    return benchmarks::Pair{.subject = measure, .baseline = scan};
});

}  // namespace
