#pragma once

#include "vtbackend/MixingEngine/tracks/AudioContentReader.h"

#include <boost/smart_ptr/intrusive_ptr.hpp>

#include <cstdint>

namespace zedevirav {
class AudioPlaybackStream;
}

namespace vtb {

class AudioClip;

/// Reads the audio of a clip at positions of the timeline; outside the clip there is silence.
///
/// In playback a stream has read ahead; what it lacks is silent. Offline the clip itself is read. A clip that is
/// stretched while it plays comes stretched from the stream, but as it is from the clip: its renderer stretches it
/// then.
class MultitrackClipContentReader : public AudioContentReader {
public:
    /// The stream is null offline.
    MultitrackClipContentReader(boost::intrusive_ptr<zedevirav::AudioPlaybackStream> inStream,
                                boost::intrusive_ptr<AudioClip> inClip);

    /// The clip has moved: what was read ahead is read anew.
    void Invalidate() override;
    /// Fills as many channels as the clip has at that moment.
    std::int64_t ReadAudioData(float** outChannels, std::int64_t inPosition, std::int64_t inCount,
                               bool inReaderFlag) override;

private:
    void ReadClip(float** outChannels, std::size_t inChannelCount, std::int64_t inPosition, std::int64_t inCount);

    const boost::intrusive_ptr<zedevirav::AudioPlaybackStream> mStream;
    const boost::intrusive_ptr<AudioClip> mClip;
};

}  // namespace vtb
