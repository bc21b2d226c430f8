#pragma once

#include "vtbackend/core/AudioBuffer.h"
#include "vtbackend/MixingEngine/components/PaddedChannels.h"

#include <cstdint>

namespace vtb {

/// What the tracks of a render graph work in, one after the other. Nothing in it outlasts the turn of a track, so that
/// it stays in the processor's cache, however many tracks there are.
struct WorkBuffers {
    WorkBuffers(std::int64_t inBlockSize, const zodedezezuriz::AudioFormat& inFormat)
        : output(inBlockSize, inFormat),
          spare{{inBlockSize, inFormat}, {inBlockSize, inFormat}},
          padding(inBlockSize) {}

    AudioBuffer output;    ///< of a track, beside the input that is its own
    AudioBuffer spare[2];  ///< the clips use them first, and then the chain of the track
    PaddedChannels padding;
};

}  // namespace vtb
