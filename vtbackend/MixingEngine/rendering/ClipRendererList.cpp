/*
 * Finds the clip renderers that have work for a block through a tree of their spans. The
 * constructor sorts the renderers by stacking and files each under its index, so ascending indices
 * mean back to front. FindAt merges the hits of this block with those of the block before, and
 * relies on room that the constructor reserved.
 */
#include "vtbackend/MixingEngine/rendering/ClipRendererList.h"

#include "vtbackend/multitrack/AudioClip.h"

#include <algorithm>
#include <utility>

namespace vtb {

ClipRendererList::ClipRendererList(std::vector<AudioClipRenderer::Ptr> inRenderers)
    : mRenderers(std::move(inRenderers)) {
    std::sort(mRenderers.begin(), mRenderers.end(), [](const auto& inLeft, const auto& inRight) {
        return ClipStackingLess(inLeft->GetClip(), inRight->GetClip());
    });
    using Places = vidavad::utility::SpanTree<std::uint32_t>;
    std::vector<Places::Span> places;
    places.reserve(mRenderers.size());
    for (std::uint32_t i = 0; i < mRenderers.size(); ++i) {
        const AudioClipRenderer& renderer = *mRenderers[i];
        places.push_back({renderer.GetStart(), renderer.GetEnd(), i});
        mChannelCount = std::max(mChannelCount, renderer.GetChannelCount());
        // Renderers without a delay stay out of mLate, which keeps the search in
        // GetInitialDelayBefore short.
        if (renderer.GetInitialDelay() == 0) continue;
        mLate.push_back(mRenderers[i]);
        mLongestDelay = std::max(mLongestDelay, renderer.GetInitialDelay());
    }
    mPlaces = Places(std::move(places));
    mFound.reserve(mRenderers.size());
    // Twice the count, because FindAt joins two lists of up to that length before it removes
    // duplicates. The render side then has no need to allocate.
    mToCall.reserve(2 * mRenderers.size());
    mIsFound.resize(mRenderers.size());
}

std::int64_t ClipRendererList::GetInitialDelayBefore(std::int64_t inPosition) const {
    std::int64_t delay = 0;
    // Effects get audio ahead of the clip. With a start of 1000 and a delay of 200 the clip counts
    // from position 801 on, not yet at 800.
    for (const AudioClipRenderer::Ptr& renderer : mLate)
        if (renderer->GetStart() - renderer->GetInitialDelay() < inPosition)
            delay = std::max(delay, renderer->GetInitialDelay());
    return delay;
}

template <class Function>
void ClipRendererList::Find(const RenderRun& inRun, const TimelineBlock& inBlock, Function inFunction) const {
    inRun.ForEachPlace(inBlock.Prolong(mLongestDelay), [&](const TimelineBlock& inPiece) {
        mPlaces.ForEachIn(inPiece.position, inPiece.GetEnd(), inFunction);
    });
}

std::vector<AudioClipRenderer::Ptr> ClipRendererList::FindHeard(const RenderRun& inRun,
                                                                const TimelineBlock& inBlock) const {
    std::vector<AudioClipRenderer::Ptr> heard;
    // Leaves mFound and mIsFound alone, since they belong to the render side. Repeats from Find
    // stay in the result.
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
    // Clears just the flags that were set, not the whole vector.
    for (const std::uint32_t renderer : mFound) mIsFound[renderer] = false;
    mToCall.insert(mToCall.end(), mFound.begin(), mFound.end());
    // If the last block found 1 and 4 and this one 4 and 2, the list 1, 4, 4, 2 becomes 1, 2, 4.
    // Renderer 1 is called once more and can notice that it is over.
    std::sort(mToCall.begin(), mToCall.end());
    mToCall.erase(std::unique(mToCall.begin(), mToCall.end()), mToCall.end());
}

}  // namespace vtb
