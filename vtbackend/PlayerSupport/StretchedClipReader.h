#pragma once

#include "vtbackend/layers/dsp/Stretch.h"

#include <cstddef>
#include <cstdint>
#include <memory>
#include <vector>

namespace vtb {

class AudioClip;

/// Reads a clip that is stretched while it plays, for playback and for mixdowns. Reads that follow each other go
/// through one stream of the engine; a jump begins a new one.
class StretchedClipReader {
public:
    /// Null for a clip that needs none.
    static std::unique_ptr<StretchedClipReader> CreateFor(AudioClip& ioClip, std::int64_t inLongestPiece);
    /// Longer reads are made in pieces. The clip must outlive the reader.
    StretchedClipReader(AudioClip& ioClip, std::int64_t inLongestPiece);

    const dsp::stretch::StretchParameters& GetParameters() const { return mParameters; }
    /// The position is counted from the clip's start, in stretched samples. What lies outside the clip is silent. False
    /// when some audio could not be read, and is silent.
    bool Read(std::int64_t inPosition, std::int64_t inCount, float* const* outChannels, std::size_t inChannelCount);

private:
    bool ReadPiece(std::int64_t inPosition, std::int64_t inCount, float* const* outChannels);
    void JumpTo(std::int64_t inPosition, std::int64_t inCount);

    AudioClip& mClip;
    const dsp::stretch::StretchParameters mParameters;
    const std::size_t mChannelCount;  ///< the engine's
    const std::int64_t mLongestPiece;
    dsp::stretch::StretchEngine mEngine;
    std::int64_t mSourcePosition = 0;    ///< of the next sample that the engine takes
    std::int64_t mExpectedPosition = 0;  ///< that continues the last read
    bool mIsFirstJump = true;            ///< the engine has not been used since the last stream ended
    std::vector<float*> mPiece;          ///< the channels from where a piece begins
};

}  // namespace vtb
