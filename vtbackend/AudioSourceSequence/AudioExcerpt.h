#pragma once

#include "vtbackend/AudioSourceSequence/PieceTable.h"
#include "vtbackend/layers/zodedezezuriz/Audio.h"

#include <cstdint>

namespace vtb {

/// What a channel holds in a range at one moment. It keeps the sources, and so is read without any lock of the channel
/// or its document: edits go on meanwhile, and only the reader waits for the disk. Never changes; any thread may read
/// it.
class AudioExcerpt {
public:
    /// With a period above 0 the audio starts again from 0 there.
    AudioExcerpt(const PieceTable& inAudio, std::int64_t inStart, std::int64_t inCount, std::int64_t inPeriod,
                 int inSampleRate);

    /// So many samples of it, from a place on.
    AudioExcerpt GetPart(std::int64_t inStart, std::int64_t inCount) const;

    // The samples of the range. What no piece covers is silence. So is what cannot be read, and then they give false.
    bool Read(float* outSamples) const;
    /// With dither where that type has fewer bits than the source.
    bool ReadNative(void* outSamples, zodedezezuriz::AudioSampleType inType) const;

private:
    template <class ReadPart>
    bool ReadParts(void* outSamples, std::size_t inWidth, const ReadPart& inReadPart) const;

    std::int64_t mStart, mCount, mPeriod;
    std::int64_t mFirstPart, mSecondPart;  // samples from mStart on, and then from 0 on; what follows repeats these
    int mSampleRate;
    PieceTable mPieces;
};

}  // namespace vtb
