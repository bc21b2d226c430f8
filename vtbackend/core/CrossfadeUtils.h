/// The curve of all short fades, applied to samples in memory. AudioSourceSequence/EditFades.h renders them for edits.
#pragma once

#include <cstdint>

/// A run covers inCount samples of a fade of inLength samples, from inPosition of the fade on; what lies beyond the
/// fade's end is not touched. Outputs may be the same arrays as inputs.
namespace vtb::CrossfadeUtils {

void FadeSingleChannel(const float* inSamples, float* outSamples, std::int64_t inCount, std::int64_t inPosition,
                       std::int64_t inLength, bool inFadeOut);
void CrossfadeSingleChannel(const float* inOutgoing, const float* inIncoming, float* outSamples, std::int64_t inCount,
                            std::int64_t inPosition, std::int64_t inLength);
void FadeMultipleChannels(const float* const* inChannels, float* const* outChannels, std::int32_t inChannelCount,
                          std::int64_t inCount, std::int64_t inPosition, std::int64_t inLength, bool inFadeOut);
void CrossfadeMultipleChannels(const float* const* inOutgoing, const float* const* inIncoming,
                               float* const* outChannels, std::int32_t inChannelCount, std::int64_t inCount,
                               std::int64_t inPosition, std::int64_t inLength);

}  // namespace vtb::CrossfadeUtils
