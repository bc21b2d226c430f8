#pragma once

#include "vtbackend/layers/dsp/Samples.h"
#include "vtbackend/layers/zedevirav/Prefetch.h"

#include <boost/smart_ptr/intrusive_ptr.hpp>

#include <cstdint>

namespace vtb {

class MediaReader;

/// Plays a media file straight from its reader, without a document. It calls the reader on the reading threads.
class AudioReaderPrefetchSource : public zedevirav::AudioPrefetchSource {
public:
    explicit AudioReaderPrefetchSource(boost::intrusive_ptr<MediaReader> inReader);  // null: it gives nothing

    const boost::intrusive_ptr<MediaReader>& GetMediaReader() const { return mReader; }
    std::int64_t GetNextFrame(zedevirav::AudioFrame** outFrame) override;

private:
    std::int64_t Read(std::int64_t inStart, std::int64_t inCount, float* const* outChannels);

    const boost::intrusive_ptr<MediaReader> mReader;
    dsp::AudioBuffer mConversion;  // samples that are not 32-bit float, on their way
};

}  // namespace vtb
