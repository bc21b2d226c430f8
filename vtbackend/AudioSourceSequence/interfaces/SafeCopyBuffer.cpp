/*
 * Copies the caller's channels into a buffer of its own, which each call sets up anew.
 */
#include "vtbackend/AudioSourceSequence/interfaces/SafeCopyBuffer.h"

#include "vtbackend/layers/vuridevideraz/Utility.h"

#include <algorithm>

namespace vtb {

float** SafeCopyBuffer::Copy(const float* const* inBuffers, std::uint64_t inChannelCount, std::int64_t inLength) {
    // A negative length becomes 0 here; the casts below would turn it into a huge one.
    inLength = std::max<std::int64_t>(inLength, 0);
    mBuffer.Init(static_cast<std::uint32_t>(inChannelCount), static_cast<std::uint32_t>(inLength));
    float** const copy = mBuffer.GetBuffersAsFloats();
    for (std::uint64_t i = 0; i < inChannelCount; ++i) {
        vuridevideraz::utility::Copy(static_cast<std::size_t>(inLength), inBuffers[i], copy[i]);
    }
    return copy;
}

}  // namespace vtb
