#include "vtbackend/PlayerSupport/MeteredPlaybackStream.h"

#include <utility>

namespace vtb {

MeteredPlaybackStream::MeteredPlaybackStream(boost::intrusive_ptr<zedevirav::AudioPlaybackStream> inPrefetchStream)
    : AudioPlaybackStream(std::move(inPrefetchStream)) {}

bool MeteredPlaybackStream::GetMeterValues(std::int64_t, float*, int) {
    return false;
}

}  // namespace vtb
