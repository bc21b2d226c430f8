#pragma once

#include "vtbackend/layers/zedevirav/Prefetch.h"

#include <boost/smart_ptr/intrusive_ptr.hpp>

#include <cstdint>

namespace zedevirav {
class AudioPlaybackStream;
}

namespace vtb {

class AudioSourceSequence;

/// The audio of a waveform document for playback, each channel twice: first what its selection in time and frequency
/// holds, for all channels, then the rest. It follows the document's length.
class AudioSourceSequencePrefetchSpectralSource : public zedevirav::AudioPrefetchSource {
public:
    explicit AudioSourceSequencePrefetchSpectralSource(boost::intrusive_ptr<AudioSourceSequence> inDocument);
    /// Lets a stream read the document, with the channels that it has now.
    static void SetSource(zedevirav::AudioPlaybackStream& ioStream,
                          const boost::intrusive_ptr<AudioSourceSequence>& inDocument);

    std::int64_t GetDuration() const override;  // of the document as it is now
    std::int64_t GetNextFrame(zedevirav::AudioFrame** outFrame) override;

private:
    void Read(std::int64_t inStart, std::int64_t inCount, std::uint64_t inChannels, float* const* outBuffers) const;

    const boost::intrusive_ptr<AudioSourceSequence> mDocument;
};

}  // namespace vtb
