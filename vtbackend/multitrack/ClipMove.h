#pragma once

#include "vtbackend/layers/vidavad/RefCounting.h"
#include "vtbackend/MixingEngine/components/FadeParameters.h"

#include <boost/smart_ptr/intrusive_ptr.hpp>

#include <cstdint>

namespace vtb {

class AudioClip;
class Clip;
class Track;

/// One edit of a clip: where it is, and where it is to go. The caller fills in the destination and hands the records to
/// MultitrackSequence::MoveClips, TrimClips or SlipClips, which pass them on to the listeners unchanged.
///
/// A trim leaves the fades at the edges of the clip. Whoever wants them longer, shorter or with another curve says so
/// in destFadeIn and destFadeOut.
class ClipMove : public vidavad::utility::RefCountedObject {
public:
    using Ptr = boost::intrusive_ptr<ClipMove>;
    using ClipPtr = boost::intrusive_ptr<Clip>;
    using AudioClipPtr = boost::intrusive_ptr<AudioClip>;
    using TrackPtr = boost::intrusive_ptr<Track>;

    ClipMove();
    /// Source and destination are the clip as it is now.
    explicit ClipMove(const ClipPtr& inClip, const TrackPtr& inTrack = {});
    ClipMove(const ClipMove& inOther);
    ClipMove& operator=(const ClipMove& inOther);
    ~ClipMove() override;
    void Swap(ClipMove& ioOther);

    /// Depends on whether the clip ends on the track that the record was made for.
    std::int32_t GetDestZOrder() const;
    /// Of a fade only its inner end, its type and its kind of curve count.
    bool IsChanged() const;
    /// Takes the clip as it is now for the source, on the track that the record was made for. Needs a clip.
    void ResetSourceParams();

    ClipPtr clip;
    TrackPtr initialTrack;  ///< the one that the record was made for
    TrackPtr sourceTrack;
    TrackPtr destTrack;
    std::int64_t sourceStart = 0;  ///< samples, as all times
    std::int64_t destStart = 0;
    std::int64_t sourceEnd = 0;
    std::int64_t destEnd = 0;
    std::int64_t sourceInPoint = 0;
    std::int64_t destInPoint = 0;
    FadeParameters sourceFadeIn;
    FadeParameters sourceFadeOut;
    FadeParameters destFadeIn;
    FadeParameters destFadeOut;
    AudioClipPtr sourceHeadCrossfadeClip;
    AudioClipPtr sourceTailCrossfadeClip;
    AudioClipPtr destHeadCrossfadeClip;
    AudioClipPtr destTailCrossfadeClip;
    std::int32_t sourceZOrder = -1;
    std::int32_t destZOrderSameTrack = -1;
    std::int32_t destZOrderOtherTrack = -1;
    std::int32_t callerData = 0;  ///< never read here
};

}  // namespace vtb
