#pragma once

#include "vtbackend/layers/zodedezezuriz/Audio.h"

#include <array>
#include <cstddef>
#include <cstdint>
#include <vector>

namespace vtb {

/// Gives a block to a reader that takes more channels than the block has: the others are silent. Routes change in
/// steps, so that for a moment the two sides of one may differ. For the render side: memory is taken only at
/// construction.
class PaddedChannels {
public:
    explicit PaddedChannels(std::int64_t inLongestBlock) : mSilence(static_cast<std::size_t>(inLongestBlock)) {}

    /// As many pointers as the reader takes, valid until the next call; null when these are too many. The reader must
    /// not write through them.
    float** Pad(float* const* inChannels, std::size_t inChannelCount, std::size_t inReaderChannelCount) {
        if (!inChannels || inReaderChannelCount > zodedezezuriz::kMostChannels) return nullptr;
        for (std::size_t c = 0; c < inReaderChannelCount; ++c)
            mPointers[c] = c < inChannelCount ? inChannels[c] : mSilence.data();
        return mPointers.data();
    }

private:
    std::vector<float> mSilence;
    std::array<float*, zodedezezuriz::kMostChannels> mPointers{};
};

}  // namespace vtb
