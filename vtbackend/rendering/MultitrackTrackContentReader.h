#pragma once

#include "vtbackend/MixingEngine/tracks/AudioContentReader.h"

#include <boost/smart_ptr/intrusive_ptr.hpp>

#include <cstdint>

namespace zedevirav {
class AudioPlaybackStream;
}

namespace vtb {

class AudioClipTrack;

/// Reads the pre-rendered audio of a frozen clip track: in playback what a stream has read ahead, and silence where it
/// lacks; offline the file itself.
class MultitrackTrackContentReader : public AudioContentReader {
public:
    /// The stream is null offline.
    MultitrackTrackContentReader(boost::intrusive_ptr<zedevirav::AudioPlaybackStream> inStream,
                                 boost::intrusive_ptr<AudioClipTrack> inTrack);

    void SetInitialDelay(std::int64_t inSamples) override;
    std::int64_t ReadAudioData(float** outChannels, std::int64_t inPosition, std::int64_t inCount,
                               bool inReaderFlag) override;

private:
    const boost::intrusive_ptr<zedevirav::AudioPlaybackStream> mStream;
    const boost::intrusive_ptr<AudioClipTrack> mTrack;
};

}  // namespace vtb
