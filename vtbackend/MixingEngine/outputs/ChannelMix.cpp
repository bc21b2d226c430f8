/*
 * Copies and mixes channels between audio buffers with constant or ramped gains. ChannelMix turns
 * a conversion matrix into a sparse list of shares per target once, in its constructor, and Run
 * then replays that list block by block through MixChannel. Run only reads the lists and keeps no
 * state between blocks.
 */
#include "vtbackend/MixingEngine/outputs/ChannelMix.h"

#include "vtbackend/core/AudioBuffer.h"
#include "vtbackend/layers/vuridevideraz/Utility.h"

#include <algorithm>
#include <utility>

namespace vtb {

namespace vectors = vuridevideraz::utility;
using zodedezezuriz::AudioChannelLayout;

void MixChannel(const AudioBuffer& inBuffer, std::size_t inSource, AudioBuffer& outBuffer, std::size_t inTarget,
                std::int64_t inCount, GainRamp inGain, Mix inMix) {
    if (inSource >= inBuffer.GetChannelCount() || inTarget >= outBuffer.GetChannelCount()) return;
    const float* source = inBuffer.GetBufferPtr()[inSource];
    float* target = outBuffer.GetBufferPtr()[inTarget];
    const auto count = static_cast<std::size_t>(inCount);
    // A constant gain goes to the vector routines. Unity gain becomes a copy, or nothing at all
    // when a channel would be copied onto itself.
    if (inGain.start == inGain.end) {
        if (inMix == Mix::kAdd) return vectors::AddConstantProduct(count, source, inGain.end, target);
        if (inGain.end == 1.0f && source == target) return;
        if (inGain.end == 1.0f) return vectors::Copy(count, source, target);
        return vectors::MulConstant(count, source, inGain.end, target);
    }
    // Dividing by the count, not by count - 1, leaves the end value to the next block: 0 to 1 over
    // four samples gives 0, 0.25, 0.5, 0.75.
    const float step = (inGain.end - inGain.start) / static_cast<float>(inCount);
    float gain = inGain.start;
    for (std::size_t i = 0; i < count; ++i, gain += step) {
        if (inGain.isExact) gain = inGain.start + static_cast<float>(i) * step;
        target[i] = inMix == Mix::kAdd ? target[i] + source[i] * gain : source[i] * gain;
    }
}

ChannelMix::ChannelMix(const AudioChannelLayout& inSource, const AudioChannelLayout& inTarget)
    : ChannelMix(ComputeChannelConversionMatrix(inSource, inTarget)) {}

ChannelMix::ChannelMix(const Matrix& inMatrix) : mTargets(inMatrix.size()) {
    // Only a square identity matrix is straight; an empty one is not. One wrong gain clears the
    // flag for good.
    mIsStraight = !inMatrix.empty() && inMatrix.size() == inMatrix.front().size();
    for (std::size_t target = 0; target < inMatrix.size(); ++target)
        for (std::size_t source = 0; source < inMatrix[target].size(); ++source) {
            const double gain = inMatrix[target][source];
            // Zero gains are dropped here, so Run spends no time on them.
            if (gain != 0.0) mTargets[target].push_back({source, static_cast<float>(gain)});
            mIsStraight &= gain == (source == target ? 1.0 : 0.0);
        }
}

void ChannelMix::Run(const AudioBuffer& inBuffer, AudioBuffer& outBuffer, std::int64_t inCount) const {
    const std::size_t targets = std::min<std::size_t>(mTargets.size(), outBuffer.GetChannelCount());
    for (std::size_t target = 0; target < targets; ++target) {
        Mix mix = Mix::kReplace;
        for (const auto& [source, gain] : mTargets[target]) {
            if (source >= inBuffer.GetChannelCount()) continue;
            // The exchange makes the first share that is present overwrite the target and later
            // ones add to it, so the target needs no clearing beforehand.
            MixChannel(inBuffer, source, outBuffer, target, inCount, {gain, gain}, std::exchange(mix, Mix::kAdd));
        }
        // Nothing was written, so whatever the buffer held before would otherwise be heard.
        if (mix == Mix::kReplace) vectors::Zero(static_cast<std::size_t>(inCount), outBuffer.GetBufferPtr()[target]);
    }
}

}  // namespace vtb
