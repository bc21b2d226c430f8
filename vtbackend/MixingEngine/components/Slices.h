#pragma once

#include "vtbackend/core/AudioBuffer.h"

#include <algorithm>
#include <cstdint>

namespace vtb {

/// Calls inProcess(done, count) for one slice of a block after the other, with both buffers at its place.
template <class Function>
void ForEachSlice(AudioBuffer& inBuffer, AudioBuffer& outBuffer, std::int64_t inCount, std::int64_t inSliceSize,
                  const Function& inProcess) {
    const std::int64_t inOffset = inBuffer.GetOffset(), outOffset = outBuffer.GetOffset();
    for (std::int64_t done = 0; done < inCount; done += inSliceSize) {
        inBuffer.SetOffset(inOffset + done);
        outBuffer.SetOffset(outOffset + done);
        inProcess(done, std::min(inSliceSize, inCount - done));
    }
    inBuffer.SetOffset(inOffset);
    outBuffer.SetOffset(outOffset);
}

}  // namespace vtb
