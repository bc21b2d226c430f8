/// Shared sample arrays, one a channel, and a test for samples that no one can play.
#pragma once

#include <boost/shared_array.hpp>

#include <cstdint>
#include <vector>

namespace vtb::BufferUtils {

using ByteBuffers = std::vector<boost::shared_array<std::uint8_t>>;
using FloatBuffers = std::vector<boost::shared_array<float>>;

// Not initialised.
void CreateByteBuffers(std::int64_t inBytesPerChannel, std::int32_t inChannelCount, ByteBuffers& outBuffers);
void CreateFloatBuffers(std::int64_t inSamplesPerChannel, std::int32_t inChannelCount, FloatBuffers& outBuffers);

// The pointers live as long as the buffers.
void GetRawFloatBuffers(const FloatBuffers& inBuffers, std::vector<float*>& outPointers);
void GetRawFloatBuffers(const FloatBuffers& inBuffers, std::vector<float*>& outPointers, std::uint32_t inOffset);
void GetRawVoidBuffers(const ByteBuffers& inBuffers, std::vector<void*>& outPointers);
void GetRawVoidBuffers(const FloatBuffers& inBuffers, std::vector<void*>& outPointers);

// False when a sample is infinite or no number.
bool IsDataValid(const float* inSamples, std::int32_t inCount);
bool IsDataValid(const float* const* inChannels, std::int32_t inChannelCount, std::int32_t inCount);

}  // namespace vtb::BufferUtils
