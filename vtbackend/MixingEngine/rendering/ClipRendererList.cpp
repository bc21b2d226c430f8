#include "vtbackend/MixingEngine/rendering/ClipRendererList.h"

#include "vtbackend/multitrack/AudioClip.h"

#include <algorithm>
#include <limits>
#include <utility>

namespace vtb {

ClipRendererList::ClipRendererList(std::vector<AudioClipRenderer::Ptr> inRenderers)
    : mRenderers(std::move(inRenderers)) {
    std::sort(mRenderers.begin(), mRenderers.end(), [](const auto& inLeft, const auto& inRight) {
        return ClipStackingLess(inLeft->GetClip(), inRight->GetClip());
    });
    for (std::uint32_t i = 0; i < mRenderers.size(); ++i)
        mSpans.push_back({mRenderers[i]->GetWorkStart(), mRenderers[i]->GetWorkEnd(), i, 0});
    std::sort(mSpans.begin(), mSpans.end(),
              [](const Span& inLeft, const Span& inRight) { return inLeft.start < inRight.start; });
    SetLatestEnds(0, mSpans.size());
    mFound.reserve(2 * mSpans.size());  // two searches may find all
    mToCall.reserve(4 * mSpans.size());
}

std::int64_t ClipRendererList::SetLatestEnds(std::size_t inFirst, std::size_t inLast) {
    if (inFirst == inLast) return std::numeric_limits<std::int64_t>::min();
    const std::size_t middle = inFirst + (inLast - inFirst) / 2;
    Span& span = mSpans[middle];
    span.latestEnd = std::max({span.end, SetLatestEnds(inFirst, middle), SetLatestEnds(middle + 1, inLast)});
    return span.latestEnd;
}

void ClipRendererList::Find(std::size_t inFirst, std::size_t inLast, std::int64_t inStart, std::int64_t inEnd) {
    if (inFirst == inLast) return;
    const std::size_t middle = inFirst + (inLast - inFirst) / 2;
    const Span& span = mSpans[middle];
    if (span.latestEnd <= inStart) return;
    Find(inFirst, middle, inStart, inEnd);
    if (span.start >= inEnd) return;
    if (span.end > inStart) mFound.push_back(span.renderer);
    Find(middle + 1, inLast, inStart, inEnd);
}

// Before the end of a loop the effects of some clips already get its beginning; they know whether it is time.
void ClipRendererList::FindAt(std::int64_t inPosition, std::int64_t inCount, const PlayRange& inRange) {
    mToCall.assign(mFound.begin(), mFound.end());
    mFound.clear();
    Find(0, mSpans.size(), inPosition, inPosition + inCount);
    if (inRange.Loops() && inPosition >= inRange.loopBackTo)
        Find(0, mSpans.size(), inPosition - inRange.GetLoopLength(), inPosition + inCount - inRange.GetLoopLength());
    mToCall.insert(mToCall.end(), mFound.begin(), mFound.end());
    std::sort(mToCall.begin(), mToCall.end());
    mToCall.erase(std::unique(mToCall.begin(), mToCall.end()), mToCall.end());
}

}  // namespace vtb
