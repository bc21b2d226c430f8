#pragma once

#include "vtbackend/core/AudioBuffer.h"

#include <algorithm>
#include <cstdint>

namespace vtb {

/// Moves a buffer along a block, and back at its end, whatever an effect throws in between.
class SlicedBuffer {
public:
    explicit SlicedBuffer(AudioBuffer& ioBuffer) : mBuffer(ioBuffer), mStart(ioBuffer.GetOffset()) {}
    ~SlicedBuffer() { mBuffer.SetOffset(mStart); }
    SlicedBuffer(const SlicedBuffer&) = delete;
    SlicedBuffer& operator=(const SlicedBuffer&) = delete;
    void MoveTo(std::int64_t inDone) { mBuffer.SetOffset(mStart + inDone); }

private:
    AudioBuffer& mBuffer;
    const std::int64_t mStart;
};

/// Calls inProcess(done, count) for one slice of a block after the other, with both buffers at its place.
/// inGetSize(done) tells how long the next one may be.
template <class GetSize, class Process>
void ForEachSlice(AudioBuffer& inBuffer, AudioBuffer& outBuffer, std::int64_t inCount, const GetSize& inGetSize,
                  const Process& inProcess) {
    {
        SlicedBuffer in(inBuffer), out(outBuffer);
        for (std::int64_t done = 0; done < inCount;) {
            const std::int64_t count = std::min(inGetSize(done), inCount - done);
            in.MoveTo(done);
            out.MoveTo(done);
            inProcess(done, count);
            done += count;
        }
    }
    if (outBuffer.GetDataSize() != 0) outBuffer.SetDataSize(inCount);  // every slice has set its own
}

}  // namespace vtb
