#pragma once

#include "vtbackend/layers/vidavad/RefCounting.h"
#include "vtbackend/layers/vidavad/SpanTree.h"
#include "vtbackend/MixingEngine/components/RenderRun.h"
#include "vtbackend/MixingEngine/rendering/AudioClipRenderer.h"

#include <boost/smart_ptr/intrusive_ptr.hpp>

#include <cstdint>
#include <vector>

namespace vtb {

/// The clip renderers of a track, which finds those that have work for a block without asking all of them.
///
/// Made on the control side, for where the clips lie then. After a change the track gets a new one.
class ClipRendererList : public vidavad::utility::RefCountedObject {
public:
    using Ptr = boost::intrusive_ptr<ClipRendererList>;

    /// Sorts them as their clips lie, from the back to the front.
    explicit ClipRendererList(std::vector<AudioClipRenderer::Ptr> inRenderers);

    bool IsEmpty() const { return mRenderers.empty(); }
    // Control side
    std::uint64_t GetChannelCount() const { return mChannelCount; }  ///< the most that a clip has
    std::vector<AudioClipRenderer::Ptr> FindHeard(const RenderRun& inRun, const TimelineBlock& inBlock) const;
    /// Samples by which the effects of the clips are late that begin before a position.
    std::int64_t GetInitialDelayBefore(std::int64_t inPosition) const;

    /// Render side. Calls the function for each renderer with work for the block, from the back to the front, and once
    /// more for each that had some for the block before, so that it notices.
    template <class Function>
    void ForEachAt(const RenderRun& inRun, const TimelineBlock& inBlock, Function inFunction) {
        FindAt(inRun, inBlock);
        for (const std::uint32_t index : mToCall) inFunction(*mRenderers[index]);
    }

private:
    /// Calls the function for those that are heard in a block, or so soon that their effects already get their audio.
    /// Some may come more than once.
    template <class Function>
    void Find(const RenderRun& inRun, const TimelineBlock& inBlock, Function inFunction) const;
    void FindAt(const RenderRun& inRun, const TimelineBlock& inBlock);

    std::vector<AudioClipRenderer::Ptr> mRenderers;
    std::vector<AudioClipRenderer::Ptr> mLate;  ///< those with effects that take time
    std::int64_t mLongestDelay = 0;
    std::uint64_t mChannelCount = 0;
    vidavad::utility::SpanTree<std::uint32_t> mPlaces;  ///< where the clips of the renderers lie
    // Render side, with room for all
    std::vector<std::uint32_t> mFound, mToCall;
    std::vector<bool> mIsFound;
};

}  // namespace vtb
