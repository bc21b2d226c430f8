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
    for (std::uint32_t i = 0; i < mRenderers.size(); ++i) {
        const AudioClipRenderer& renderer = *mRenderers[i];
        mSpans.push_back({renderer.GetStart(), renderer.GetEnd(), i, 0});
        mChannelCount = std::max(mChannelCount, renderer.GetChannelCount());
        if (renderer.GetInitialDelay() == 0) continue;
        mLate.push_back(mRenderers[i]);
        mLongestDelay = std::max(mLongestDelay, renderer.GetInitialDelay());
    }
    std::sort(mSpans.begin(), mSpans.end(),
              [](const Span& inLeft, const Span& inRight) { return inLeft.start < inRight.start; });
    SetLatestEnds(0, mSpans.size());
    mFound.reserve(mSpans.size());
    mToCall.reserve(2 * mSpans.size());
    mIsFound.resize(mSpans.size());
}

std::int64_t ClipRendererList::GetInitialDelayBefore(std::int64_t inPosition) const {
    std::int64_t delay = 0;
    for (const AudioClipRenderer::Ptr& renderer : mLate)
        if (renderer->GetStart() - renderer->GetInitialDelay() < inPosition)
            delay = std::max(delay, renderer->GetInitialDelay());
    return delay;
}

std::int64_t ClipRendererList::SetLatestEnds(std::size_t inFirst, std::size_t inLast) {
    if (inFirst == inLast) return std::numeric_limits<std::int64_t>::min();
    const std::size_t middle = inFirst + (inLast - inFirst) / 2;
    Span& span = mSpans[middle];
    span.latestEnd = std::max({span.end, SetLatestEnds(inFirst, middle), SetLatestEnds(middle + 1, inLast)});
    return span.latestEnd;
}

template <class Function>
void ClipRendererList::Find(std::size_t inFirst, std::size_t inLast, const TimelineBlock& inPiece,
                            Function& inFunction) const {
    if (inFirst == inLast) return;
    const std::size_t middle = inFirst + (inLast - inFirst) / 2;
    const Span& span = mSpans[middle];
    if (span.latestEnd <= inPiece.position) return;
    Find(inFirst, middle, inPiece, inFunction);
    if (span.start >= inPiece.GetEnd()) return;
    if (inPiece.Meets(span.start, span.end)) inFunction(span.renderer);
    Find(middle + 1, inLast, inPiece, inFunction);
}

template <class Function>
void ClipRendererList::Find(const RenderRun& inRun, const TimelineBlock& inBlock, Function inFunction) const {
    inRun.ForEachPlace(inBlock.Prolong(mLongestDelay),
                       [&](const TimelineBlock& inPiece) { Find(0, mSpans.size(), inPiece, inFunction); });
}

std::vector<AudioClipRenderer::Ptr> ClipRendererList::FindHeard(const RenderRun& inRun,
                                                                const TimelineBlock& inBlock) const {
    std::vector<AudioClipRenderer::Ptr> heard;
    Find(inRun, inBlock, [&](std::uint32_t inRenderer) { heard.push_back(mRenderers[inRenderer]); });
    return heard;
}

void ClipRendererList::FindAt(const RenderRun& inRun, const TimelineBlock& inBlock) {
    mToCall.assign(mFound.begin(), mFound.end());
    mFound.clear();
    Find(inRun, inBlock, [&](std::uint32_t inRenderer) {
        if (!mIsFound[inRenderer]) mFound.push_back(inRenderer);
        mIsFound[inRenderer] = true;
    });
    for (const std::uint32_t renderer : mFound) mIsFound[renderer] = false;
    mToCall.insert(mToCall.end(), mFound.begin(), mFound.end());
    std::sort(mToCall.begin(), mToCall.end());
    mToCall.erase(std::unique(mToCall.begin(), mToCall.end()), mToCall.end());
}

}  // namespace vtb
