/*
 * Multiplies samples by a cosine-shaped gain, for a fade of one signal or a mix of two. The forms
 * for a single channel call those for several, which hand ForEachGain a lambda that applies one
 * gain to the same frame of each channel. No position is kept between calls: the caller passes
 * where in the fade a run begins, so a long fade can be rendered block by block.
 */
#include "vtbackend/core/CrossfadeUtils.h"

#include "vtbackend/layers/dsp/Samples.h"

#include <algorithm>

namespace vtb::CrossfadeUtils {

namespace {

/// Calls inApply (index in the run, gain of the rising curve) for each sample of the run that lies in the fade. Each
/// gain follows from its own position, not from the one before, so that runs join without a step.
template <class Apply>
void ForEachGain(std::int64_t inCount, std::int64_t inPosition, std::int64_t inLength, const Apply& inApply) {
    static const float kModifier = dsp::GetCosineVerticalModifier(0.0f);
    // The fade's last sample lands on position 1: a length of 5 gives 0, 0.25, 0.5, 0.75 and 1.
    // The lower bound of 1 avoids a division by zero for a fade of one sample, which gets position
    // 0.
    const auto lastPosition = static_cast<double>(std::max<std::int64_t>(inLength - 1, 1));
    // A run of 64 from position 90 of a fade of 100 handles 10 samples. From beyond the end the
    // count is negative and the loop does not run.
    const auto count = std::min(inLength - inPosition, inCount);
    for (std::int64_t i = 0; i < count; ++i) {
        // Divided as double and only then narrowed, since a float no longer holds each whole
        // number above 16'777'216.
        const double position = static_cast<double>(inPosition + i) / lastPosition;
        inApply(i, dsp::CalculateCosineFadeValue(static_cast<float>(position), kModifier));
    }
}

}  // namespace

void FadeSingleChannel(const float* inSamples, float* outSamples, std::int64_t inCount, std::int64_t inPosition,
                       std::int64_t inLength, bool inFadeOut) {
    // The addresses of the parameters serve as channel arrays with one entry; they are needed only
    // during the call.
    FadeMultipleChannels(&inSamples, &outSamples, 1, inCount, inPosition, inLength, inFadeOut);
}

void CrossfadeSingleChannel(const float* inOutgoing, const float* inIncoming, float* outSamples, std::int64_t inCount,
                            std::int64_t inPosition, std::int64_t inLength) {
    CrossfadeMultipleChannels(&inOutgoing, &inIncoming, &outSamples, 1, inCount, inPosition, inLength);
}

void FadeMultipleChannels(const float* const* inChannels, float* const* outChannels, std::int32_t inChannelCount,
                          std::int64_t inCount, std::int64_t inPosition, std::int64_t inLength, bool inFadeOut) {
    ForEachGain(inCount, inPosition, inLength, [=](std::int64_t i, float inGain) {
        // The falling curve is the rising one taken from 1, so a fade-out and a fade-in at the
        // same position add up to 1.
        const float gain = inFadeOut ? 1.0f - inGain : inGain;
        for (std::int32_t channel = 0; channel < inChannelCount; ++channel)
            outChannels[channel][i] = gain * inChannels[channel][i];
    });
}

void CrossfadeMultipleChannels(const float* const* inOutgoing, const float* const* inIncoming,
                               float* const* outChannels, std::int32_t inChannelCount, std::int64_t inCount,
                               std::int64_t inPosition, std::int64_t inLength) {
    ForEachGain(inCount, inPosition, inLength, [=](std::int64_t i, float inGain) {
        // Output i depends only on input i of the same channel, which is what lets the output be
        // one of the inputs. The two gains add up to 1: at 0.25, three quarters come from the
        // outgoing signal.
        for (std::int32_t channel = 0; channel < inChannelCount; ++channel)
            outChannels[channel][i] = (1.0f - inGain) * inOutgoing[channel][i] + inGain * inIncoming[channel][i];
    });
}

}  // namespace vtb::CrossfadeUtils
