#pragma once

#include "vtbackend/layers/zedevirav/Prefetch.h"

#include <boost/smart_ptr/intrusive_ptr.hpp>

#include <cstddef>
#include <cstdint>
#include <memory>

namespace vtb {

class AudioClip;
class AudioSequence;
class StretchedClipReader;

/// Reads one clip of a session ahead of playback, at positions of the timeline. Frames in which the clip does not lie
/// are passed over.
///
/// The effects of clip and track need their input earlier by the time that they take: the source reads as much further
/// ahead, in whole frames.
class AudioClipPrefetchSource final : public zedevirav::AudioPrefetchSource {
public:
    using ClipPtr = boost::intrusive_ptr<AudioClip>;

    /// The document is as long as the timeline.
    AudioClipPrefetchSource(ClipPtr inClip, boost::intrusive_ptr<AudioSequence> inDocument);

    const ClipPtr& GetClip() const { return mClip; }

    void SetEndFrame(std::int64_t inFrame) override;  ///< at most the one in which the clip ends
    void Start(std::int64_t inFrame, std::int64_t inStep) override;
    void Stop() override;
    std::int64_t GetNumSamplesAheadOfPlayback() const override;
    std::int64_t GetDuration() const override;  ///< of the document as it is now
    std::int64_t GetNextFrame(zedevirav::AudioFrame** outFrame) override;
    std::uint64_t GetDrive() const override;

private:
    std::int64_t GetLead() const;
    void FollowStretching();
    void ReadClip(std::int64_t inPosition, std::int64_t inCount, float* const* outChannels, std::size_t inChannelCount);

    const boost::intrusive_ptr<AudioSequence> mDocument;
    const ClipPtr mClip;                                    ///< null: there is nothing to read
    std::unique_ptr<StretchedClipReader> mStretchedReader;  ///< only while the clip is stretched as it plays
};

}  // namespace vtb
