#pragma once

#include "vtbackend/layers/vidavad/RefCounting.h"
#include "vtbackend/MixingEngine/rendering/AudioClipRenderer.h"

#include <boost/smart_ptr/intrusive_ptr.hpp>

#include <cstddef>
#include <cstdint>
#include <vector>

namespace vtb {

/// The clip renderers of a track, which finds those that have work for a block without asking all of them.
///
/// Made on the control side, for where the clips lie then, and used on the render side. After a change the track gets a
/// new one.
class ClipRendererList : public vidavad::utility::RefCountedObject {
public:
    using Ptr = boost::intrusive_ptr<ClipRendererList>;

    /// Sorts them as their clips lie, from the back to the front.
    explicit ClipRendererList(std::vector<AudioClipRenderer::Ptr> inRenderers);

    bool IsEmpty() const { return mRenderers.empty(); }
    /// Calls the function for each renderer with work for the block, from the back to the front, and once more for each
    /// that had some for the block before, so that it notices.
    template <class Function>
    void ForEachAt(std::int64_t inPosition, std::int64_t inCount, const PlayRange& inRange, Function inFunction) {
        FindAt(inPosition, inCount, inRange);
        for (const std::uint32_t index : mToCall) inFunction(*mRenderers[index]);
    }

private:
    /// The time over which a renderer has work.
    struct Span {
        std::int64_t start, end;
        std::uint32_t renderer;
        std::int64_t latestEnd;  ///< among the spans of the subtree
    };

    std::int64_t SetLatestEnds(std::size_t inFirst, std::size_t inLast);
    void FindAt(std::int64_t inPosition, std::int64_t inCount, const PlayRange& inRange);
    void Find(std::size_t inFirst, std::size_t inLast, std::int64_t inStart, std::int64_t inEnd);

    std::vector<AudioClipRenderer::Ptr> mRenderers;
    std::vector<Span> mSpans;  ///< by start; the middle of each part is the root of its subtree
    // Render side, with room for all
    std::vector<std::uint32_t> mFound, mToCall;
};

}  // namespace vtb
