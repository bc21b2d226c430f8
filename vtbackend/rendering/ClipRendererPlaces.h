#pragma once

#include "vtbackend/rendering/AudioClipRenderer.h"
#include "vtbackend/rendering/ClipRendererList.h"

#include <cstdint>
#include <map>
#include <set>
#include <utility>
#include <vector>

namespace vtb {

/// Where the clips of a track lie, and what they need. Control side.
///
/// An edit of one clip costs the same however many lie beside it: only what has changed finds a new place.
class ClipRendererPlaces {
public:
    using Renderers = std::vector<AudioClipRenderer::Ptr>;

    void Change(const Renderers& inRemoved, const Renderers& inAdded);
    /// Takes clips as they are now. Those that are not here any more stay away.
    void Update(Renderers inChanged);

    Renderers GetAll() const;
    ClipRendererList::Ptr CreateList() const;
    std::uint64_t GetChannelCount() const;  ///< the most that a clip has
    /// The longest of the clips that begin before a position.
    std::int64_t GetLatencyBefore(std::int64_t inPosition) const;

private:
    using Span = ClipRendererList::Tree::Span;
    struct Place {
        Span span;
        std::int64_t latency;
        std::uint64_t channelCount;
    };

    static Place GetPlace(const AudioClipRenderer::Ptr& inRenderer);
    void Add(const Place& inPlace);
    void Forget(const Place& inPlace);

    std::map<AudioClipRenderer::Ptr, Place> mPlaces;
    ClipRendererList::Tree mTree;                                ///< of their spans
    std::multiset<std::pair<std::int64_t, std::int64_t>> mLate;  ///< latency and start of those whose effects take time
    std::multiset<std::uint64_t> mChannelCounts;
};

}  // namespace vtb
