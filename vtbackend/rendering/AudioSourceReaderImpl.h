#pragma once

#include "vtbackend/layers/dsp/Samples.h"
#include "vtbackend/MixingEngine/tracks/AudioContentReader.h"

#include <boost/smart_ptr/intrusive_ptr.hpp>

#include <cstdint>

namespace zedevirav {
class AudioPlaybackStream;
}

namespace vtb {

class AudioSourceSequence;

/// Reads a waveform document for its renderer.
///
/// A document gives two signals, what its spectral selection holds and the rest; a set reader flag asks for the first.
/// The renderer's tracks read both for the same range, one after the other, so they come out of one read.
///
/// In playback a stream has read ahead; what it lacks is silent. Offline the document itself is read.
class AudioSourceReaderImpl : public AudioContentReader {
public:
    using Ptr = boost::intrusive_ptr<AudioSourceReaderImpl>;

    explicit AudioSourceReaderImpl(boost::intrusive_ptr<AudioSourceSequence> inDocument);

    /// Not owned: it outlives the reader's last block.
    void SetPrefetchStream(std::int32_t inSourceIndex, zedevirav::AudioPlaybackStream* inStream);
    void SetInitialDelay(std::int64_t inSamples) override;
    /// Between runs: the selected signal is then the whole document, whatever is selected, and nobody reads the rest.
    void SetReadsWhole(bool inWhole) { mReadsWhole = inWhole; }
    /// Takes memory only for a block that is longer than all before.
    std::int64_t ReadAudioData(float** outChannels, std::int64_t inPosition, std::int64_t inCount,
                               bool inReaderFlag) override;

private:
    /// One signal of the last range read.
    struct Signal {
        dsp::AudioBuffer samples;
        bool isTaken = true;  ///< to be read anew: the document may have changed since
    };

    void ReadDocument(std::int64_t inPosition, std::int64_t inCount);

    const boost::intrusive_ptr<AudioSourceSequence> mDocument;
    const std::uint32_t mChannelCount;
    Signal mSelected, mRest;
    std::int64_t mCachedPosition = 0, mCachedCount = 0;
    bool mReadsWhole = false;
    std::int32_t mSourceIndex = 0;
    zedevirav::AudioPlaybackStream* mPrefetchStream = nullptr;
};

}  // namespace vtb
