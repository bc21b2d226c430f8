#pragma once

#include "vtbackend/layers/zedevirav/Prefetch.h"

#include <boost/smart_ptr/intrusive_ptr.hpp>

#include <cstdint>

namespace vtb {

class AudioClipTrack;
class AudioSequence;

/// Reads the pre-rendered audio of a frozen track ahead of playback.
class AudioClipTrackPrefetchSource final : public zedevirav::AudioPrefetchSource {
public:
    using TrackPtr = boost::intrusive_ptr<AudioClipTrack>;

    AudioClipTrackPrefetchSource(boost::intrusive_ptr<AudioSequence> inDocument, TrackPtr inTrack);

    const TrackPtr& GetTrack() const { return mTrack; }

    std::int64_t GetNumSamplesAheadOfPlayback() const override;
    std::int64_t GetDuration() const override;  // of the document as it is now
    std::int64_t GetNextFrame(zedevirav::AudioFrame** outFrame) override;
    std::uint64_t GetDrive() const override;

private:
    const boost::intrusive_ptr<AudioSequence> mDocument;  ///< null: there is nothing to read
    const TrackPtr mTrack;
};

}  // namespace vtb
