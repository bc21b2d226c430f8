#pragma once

#include "vtbackend/FerroHost/FerroAudioFileSettings.h"

#include <cstdint>

namespace vtb {

class AudioSourceSequence;
class XmpMetadata;

/// What settings and metadata say of a document's audio in samples: where its markers and loops are, and when in the
/// day it begins. It belongs to the sample rate that the document had then.
class PlacesInSamples {
public:
    PlacesInSamples() = default;
    /// Each may be null.
    PlacesInSamples(const AudioSourceSequence* inDocument, const FerroAudioFileSettings* inSettings,
                    const XmpMetadata* inMetadata);

    /// For copies of the same, when the document may have been converted since. What somebody has renewed stays.
    void Follow(const AudioSourceSequence& inDocument, FerroAudioFileSettings& ioSettings,
                XmpMetadata* ioMetadata) const;

private:
    int mSampleRate = 0;
    FerroAudioFileSettings::MetadataList mChunks;
    std::int64_t mTimecode = 0;
};

}  // namespace vtb
