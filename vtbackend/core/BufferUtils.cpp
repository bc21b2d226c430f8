/*
 * Allocates one shared array a channel, gathers plain pointers into such arrays, and looks for
 * samples that are not finite. Two templates do the work for bytes and floats, and the public
 * functions choose the element type and the offset. Once buffers are created anew, their pointers
 * have to be gathered again.
 */
#include "vtbackend/core/BufferUtils.h"

#include <algorithm>
#include <cmath>

namespace vtb::BufferUtils {

namespace {

template <class T>
void CreateBuffers(std::int64_t inCount, std::int32_t inChannelCount, std::vector<boost::shared_array<T>>& outBuffers) {
    // Gives up this list's share in the old arrays; an array that somebody else shares lives on.
    outBuffers.clear();
    // A negative count turned into an unsigned size would be huge and make reserve throw. As 0 it
    // fits the loop below, which then does not run.
    outBuffers.reserve(static_cast<std::size_t>(std::max(inChannelCount, 0)));
    for (std::int32_t channel = 0; channel < inChannelCount; ++channel) outBuffers.emplace_back(new T[inCount]);
}

// Pointer is a type of its own so that the same code can fill lists of float* and of void*. The
// offset is added before the conversion and so counts elements: 3 in a float buffer is 12 bytes.
template <class T, class Pointer>
void GetPointers(const std::vector<boost::shared_array<T>>& inBuffers, std::uint32_t inOffset,
                 std::vector<Pointer>& outPointers) {
    outPointers.clear();
    for (const auto& buffer : inBuffers) outPointers.push_back(buffer.get() + inOffset);
}

}  // namespace

void CreateByteBuffers(std::int64_t inBytesPerChannel, std::int32_t inChannelCount, ByteBuffers& outBuffers) {
    CreateBuffers(inBytesPerChannel, inChannelCount, outBuffers);
}

void CreateFloatBuffers(std::int64_t inSamplesPerChannel, std::int32_t inChannelCount, FloatBuffers& outBuffers) {
    CreateBuffers(inSamplesPerChannel, inChannelCount, outBuffers);
}

void GetRawFloatBuffers(const FloatBuffers& inBuffers, std::vector<float*>& outPointers) {
    GetPointers(inBuffers, 0, outPointers);
}

void GetRawFloatBuffers(const FloatBuffers& inBuffers, std::vector<float*>& outPointers, std::uint32_t inOffset) {
    GetPointers(inBuffers, inOffset, outPointers);
}

void GetRawVoidBuffers(const ByteBuffers& inBuffers, std::vector<void*>& outPointers) {
    GetPointers(inBuffers, 0, outPointers);
}

void GetRawVoidBuffers(const FloatBuffers& inBuffers, std::vector<void*>& outPointers) {
    GetPointers(inBuffers, 0, outPointers);
}

bool IsDataValid(const float* inSamples, std::int32_t inCount) {
    // A negative count would put the end before the start, so it is taken as empty, and the
    // samples are not touched.
    return inCount <= 0 ||
           std::all_of(inSamples, inSamples + inCount, [](float inSample) { return std::isfinite(inSample); });
}

bool IsDataValid(const float* const* inChannels, std::int32_t inChannelCount, std::int32_t inCount) {
    return inChannelCount <= 0 || std::all_of(inChannels, inChannels + inChannelCount,
                                              [=](const float* inSamples) { return IsDataValid(inSamples, inCount); });
}

}  // namespace vtb::BufferUtils
