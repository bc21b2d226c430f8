#pragma once

#include <cstddef>
#include <cstdint>

namespace dsp {

/// 120 dB above full scale. No mix gets there, but an effect that has gone wild does within a moment.
constexpr float kLoudestSound = 1e6f;

/// Where the tail of an effect ends: how many frames there are up to the last one that can be heard in some channel.
/// What is not a number counts as heard.
std::int64_t CountAudibleFrames(const float* const* inChannels, std::size_t inChannelCount, std::int64_t inFrames);

}  // namespace dsp
