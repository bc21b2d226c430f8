#pragma once

#include "vtbackend/layers/dsp/Stretch.h"

#include <cstddef>
#include <cstdint>
#include <memory>
#include <vector>

namespace vtb {

class AudioClip;

/// Reads a clip that is stretched while it plays, for playback and for mixdowns. At a place of the content there is
/// always the same to hear, whichever clip it lies in, and wherever and in whichever direction reading began: so the
/// halves of a clip that was split join, as do the pieces that are read backwards.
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
    // Positions are counted from the start of the stretched content.
    bool ReadPiece(std::int64_t inPosition, std::int64_t inCount, float* const* outChannels);
    bool ReadBackwards(std::int64_t inPosition, std::int64_t inCount, float* const* outChannels);
    bool Stream(std::int64_t inPosition, std::int64_t inCount, float* const* outChannels);
    bool ProcessNext(std::int64_t inCount, float* const* outChannels);

    AudioClip& mClip;
    const dsp::stretch::StretchParameters mParameters;
    const std::size_t mChannelCount;  ///< the engine's
    const std::int64_t mLongestPiece;
    dsp::stretch::StretchEngine mEngine;
    std::int64_t mLastPosition = -1;  ///< where the last piece began
    std::vector<float*> mPiece;       ///< the channels from where a piece begins

    std::vector<std::vector<float>> mKept;  ///< what lies before the last piece, once reading goes backwards
    std::int64_t mKeptStart = 0;
};

}  // namespace vtb
