#pragma once

#include "vtbackend/layers/vidavad/RefCounting.h"
#include "vtbackend/layers/vidavad/SpanTree.h"
#include "vtbackend/MixingEngine/components/RenderRun.h"
#include "vtbackend/multitrack/Clip.h"
#include "vtbackend/rendering/AudioClipRenderer.h"

#include <boost/smart_ptr/intrusive_ptr.hpp>

#include <cstdint>
#include <tuple>
#include <vector>

namespace vtb {

/// The clip renderers of a track, which finds those that have work for a block without asking all of them.
///
/// Made on the control side by ClipRendererPlaces, for where the clips lie then. After a change the track gets a new
/// one.
class ClipRendererList : public vidavad::utility::RefCountedObject {
public:
    using Ptr = boost::intrusive_ptr<ClipRendererList>;

    struct Entry {
        Clip::Stacking stacking;
        AudioClipRenderer::Ptr renderer;
        /// From the back to the front.
        bool operator<(const Entry& inOther) const {
            return std::tie(stacking, renderer) < std::tie(inOther.stacking, inOther.renderer);
        }
    };
    using Tree = vidavad::utility::SpanTree<Entry>;

    /// With the longest latency of a clip.
    ClipRendererList(const Tree& inTree, std::int64_t inLongestLatency);

    bool IsEmpty() const { return mTree.GetCount() == 0; }
    /// Control side. Calls the function for each renderer with work for the block; for some more than once.
    template <class Function>
    void ForEachHeard(const RenderRun& inRun, const TimelineBlock& inBlock, Function inFunction) const {
        Find(inRun, inBlock, [&](const Entry& inEntry) { inFunction(inEntry.renderer); });
    }

    /// Render side. Calls the function for each renderer with work for the block, from the back to the front, and once
    /// more for each that had some for the block before, so that it notices.
    template <class Function>
    void ForEachAt(const RenderRun& inRun, const TimelineBlock& inBlock, Function inFunction) {
        FindAt(inRun, inBlock);
        for (const Entry* const entry : mToCall) inFunction(*entry->renderer);
    }

private:
    using Entries = std::vector<const Entry*>;

    /// Calls the function for those that are heard in a block, or so soon that their effects already get their audio.
    /// Some may come more than once.
    template <class Function>
    void Find(const RenderRun& inRun, const TimelineBlock& inBlock, Function inFunction) const {
        inRun.ForEachPlace(inBlock.Prolong(mLongestLatency), [&](const TimelineBlock& inPiece) {
            mTree.ForEachIn(inPiece.position, inPiece.GetEnd(), inFunction);
        });
    }
    void FindAt(const RenderRun& inRun, const TimelineBlock& inBlock);
    static void SortAndUnite(Entries& ioEntries);

    const Tree mTree;
    const std::int64_t mLongestLatency;
    // Render side, with room for all twice
    Entries mFound, mFoundBefore, mToCall;
};

}  // namespace vtb
