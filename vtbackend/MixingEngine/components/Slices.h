#pragma once

#include "vtbackend/core/AudioBuffer.h"

#include <algorithm>
#include <cstdint>

namespace vtb {

/// Calls inProcess(done, count) for one slice of a block after the other, with both buffers at its place.
/// inGetSize(done) tells how long the next one may be.
template <class GetSize, class Process>
void ForEachSlice(AudioBuffer& inBuffer, AudioBuffer& outBuffer, std::int64_t inCount, const GetSize& inGetSize,
                  const Process& inProcess) {
    const std::int64_t inOffset = inBuffer.GetOffset(), outOffset = outBuffer.GetOffset();
    for (std::int64_t done = 0; done < inCount;) {
        const std::int64_t count = std::min(inGetSize(done), inCount - done);
        inBuffer.SetOffset(inOffset + done);
        outBuffer.SetOffset(outOffset + done);
        inProcess(done, count);
        done += count;
    }
    inBuffer.SetOffset(inOffset);
    outBuffer.SetOffset(outOffset);
    if (outBuffer.GetDataSize() != 0) outBuffer.SetDataSize(inCount);  // every slice has set its own
}

}  // namespace vtb
