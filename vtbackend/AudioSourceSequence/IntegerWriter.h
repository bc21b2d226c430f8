#pragma once

#include "vtbackend/layers/dsp/Filtering.h"
#include "vtbackend/layers/zodedezezuriz/Audio.h"

#include <algorithm>
#include <cstddef>
#include <cstdint>

namespace vtb {

/// Turns the samples of one channel into an integer type, a processing block after the other, with dither when it is
/// asked for. For one request.
class IntegerWriter {
public:
    IntegerWriter(zodedezezuriz::AudioSampleType inType, int inSampleRate, bool inDither);

    static std::int64_t GetBlockSize();

    /// Calls inRead(index, count, samples) for one block after the other, and writes what it gives. False when it
    /// fails. ioBlock has room for a block.
    template <class Read>
    bool Write(std::int64_t inCount, void* outSamples, float* ioBlock, const Read& inRead) {
        const std::int64_t blockSize = GetBlockSize();
        for (std::int64_t done = 0; done < inCount; done += blockSize) {
            const std::int64_t count = std::min(blockSize, inCount - done);
            if (!inRead(done, count, ioBlock)) return false;
            WriteBlock(ioBlock, count, done + count == inCount,
                       static_cast<unsigned char*>(outSamples) + static_cast<std::size_t>(done) * mWidth);
        }
        return true;
    }

private:
    void WriteBlock(float* ioSamples, std::int64_t inCount, bool inIsLast, void* outSamples);

    const zodedezezuriz::AudioSampleType mType;
    const std::size_t mWidth;
    const bool mIsDithering;
    dsp::Dither mDither;
};

}  // namespace vtb
