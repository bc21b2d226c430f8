#pragma once

#include "vtbackend/layers/dsp/Stretch.h"

#include <cstddef>
#include <cstdint>

namespace vtb {

class AudioClip;

/// Reads a clip that is stretched while it plays. Reads that follow each other go through one stream of the engine; a
/// jump begins a new one.
class StretchedClipReader {
public:
    /// No read is longer than inLongestRead. The clip must outlive the reader.
    StretchedClipReader(AudioClip& ioClip, std::int64_t inLongestRead);

    /// The position is counted from the clip's start, in stretched samples.
    void Read(std::int64_t inPosition, std::int64_t inCount, float* const* outChannels, std::size_t inChannelCount);

private:
    void JumpTo(std::int64_t inPosition, std::int64_t inCount);

    AudioClip& mClip;
    const std::size_t mChannelCount;  ///< the engine's
    dsp::stretch::StretchEngine mEngine;
    std::int64_t mSourcePosition = 0;    ///< of the next sample that the engine takes
    std::int64_t mExpectedPosition = 0;  ///< that continues the last read
    bool mIsFirstJump = true;            ///< the engine has not been used since the last stream ended
};

}  // namespace vtb
