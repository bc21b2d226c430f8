#pragma once

#include "vtbackend/IO/CD/CDDevice.h"
#include "vtbackend/layers/zedevirav/Prefetch.h"

#include <boost/smart_ptr/intrusive_ptr.hpp>

#include <cstdint>
#include <vector>

namespace vtb {

/// Plays a whole audio disc from its drive, which it keeps open. Sectors that can't be read are silent.
class CDTrackPrefetchSource : public zedevirav::AudioPrefetchSource {
public:
    CDTrackPrefetchSource(boost::intrusive_ptr<CDDevice> inDevice,
                          std::int64_t inSampleCount);  // null: it gives nothing

    std::int64_t GetNextFrame(zedevirav::AudioFrame** outFrame) override;

private:
    const boost::intrusive_ptr<CDDevice> mDevice;
    std::vector<std::uint8_t> mSectors;  // one frame as the drive gives it
};

}  // namespace vtb
