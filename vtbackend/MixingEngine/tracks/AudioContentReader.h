#pragma once

#include "vtbackend/layers/vidavad/RefCounting.h"

#include <boost/smart_ptr/intrusive_ptr.hpp>

#include <cstdint>
#include <utility>

namespace vtb {

/// Where a content track or a clip gets its audio from, block by block. Read on the render side, everything else on the
/// control side.
class AudioContentReader : public vidavad::utility::RefCountedObject {
public:
    using Ptr = boost::intrusive_ptr<AudioContentReader>;

    virtual void SetInitialDelay(std::int64_t) {}  ///< so much earlier than it is heard, the audio is needed
    virtual void Invalidate() {}
    /// Fills a block from a position and returns the samples delivered. The reader flag is the one that its track was
    /// made with. In playback nobody waits for a disk: what has not been read ahead is silent.
    virtual std::int64_t ReadAudioData(float** outChannels, std::int64_t inPosition, std::int64_t inCount,
                                       bool inReaderFlag) = 0;
    /// Whether some audio could not be read since the last call. It was delivered as silence.
    bool TakeFailure() { return std::exchange(mHasFailed, false); }

protected:
    void ReportFailure() { mHasFailed = true; }

private:
    bool mHasFailed = false;
};

}  // namespace vtb
