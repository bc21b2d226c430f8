/*
 * Records where a clip is and where it is to go, and tells whether the two differ. The constructor
 * reads the clip once and copies source to destination, so a new record stands for no change until
 * the caller alters its dest fields. GetDestZOrder picks the z-order that fits the destination
 * track, and IsChanged compares that one with the source.
 */
#include "vtbackend/multitrack/ClipMove.h"

#include "vtbackend/multitrack/AudioClip.h"
#include "vtbackend/multitrack/Track.h"

#include <utility>

namespace vtb {

ClipMove::ClipMove() = default;

ClipMove::ClipMove(const ClipPtr& inClip, const TrackPtr& inTrack)
    : clip(inClip), initialTrack(inTrack), sourceTrack(inTrack), destTrack(inTrack) {
    // Without a clip the record keeps its tracks and the defaults of the rest, for
    // ResetSourceParams would dereference null.
    if (!clip) return;
    ResetSourceParams();
    destStart = sourceStart;
    destEnd = sourceEnd;
    destInPoint = sourceInPoint;
    destFadeIn = sourceFadeIn;
    destFadeOut = sourceFadeOut;
    destHeadCrossfadeClip = sourceHeadCrossfadeClip;
    destTailCrossfadeClip = sourceTailCrossfadeClip;
    // Both candidates start equal, so changing destTrack alone does not alter the z-order.
    destZOrderSameTrack = destZOrderOtherTrack = sourceZOrder;
}

ClipMove::ClipMove(const ClipMove& inOther) = default;

ClipMove& ClipMove::operator=(const ClipMove& inOther) = default;

ClipMove::~ClipMove() = default;

void ClipMove::Swap(ClipMove& ioOther) {
    std::swap(*this, ioOther);
}

std::int32_t ClipMove::GetDestZOrder() const {
    return initialTrack == destTrack ? destZOrderSameTrack : destZOrderOtherTrack;
}

bool ClipMove::IsChanged() const {
    const auto fadeDiffers = [](const FadeParameters& inSource, const FadeParameters& inDest) {
        return inSource.type != inDest.type || inSource.logarithmic != inDest.logarithmic;
    };
    return sourceStart != destStart || sourceEnd != destEnd || sourceInPoint != destInPoint ||
           sourceTrack != destTrack || sourceHeadCrossfadeClip != destHeadCrossfadeClip ||
           sourceTailCrossfadeClip != destTailCrossfadeClip || sourceFadeIn.end != destFadeIn.end ||
           fadeDiffers(sourceFadeIn, destFadeIn) || sourceFadeOut.start != destFadeOut.start ||
           fadeDiffers(sourceFadeOut, destFadeOut) || sourceZOrder != GetDestZOrder();
}

void ClipMove::ResetSourceParams() {
    sourceStart = clip->GetStartTime();
    sourceEnd = clip->GetEndTime();
    sourceInPoint = clip->GetContentInPoint();
    sourceTrack = initialTrack;
    sourceZOrder = clip->GetZOrder();
    // Another kind of clip has no fades to read here, so its fade and crossfade fields stay as
    // they were.
    if (const auto* const audio = dynamic_cast<const AudioClip*>(clip.get())) {
        sourceFadeIn = audio->GetFadeInParams();
        sourceFadeOut = audio->GetFadeOutParams();
        sourceHeadCrossfadeClip = audio->GetHeadCrossfadeClip();
        sourceTailCrossfadeClip = audio->GetTailCrossfadeClip();
    }
}

}  // namespace vtb
