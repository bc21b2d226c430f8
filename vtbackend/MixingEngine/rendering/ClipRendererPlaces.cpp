/*
 * Keeps the places of a changing set of clip renderers, from which CreateList makes a list for
 * rendering. Each renderer's span, latency and channel count are stored as they were when it was
 * added. The tree, mLate and mChannelCounts are derived from these entries and have to change
 * along with mPlaces.
 */
#include "vtbackend/MixingEngine/rendering/ClipRendererPlaces.h"

#include "vtbackend/multitrack/AudioClip.h"

#include <algorithm>

namespace vtb {

ClipRendererPlaces::Place ClipRendererPlaces::GetPlace(const AudioClipRenderer::Ptr& inRenderer) {
    return {{inRenderer->GetStart(), inRenderer->GetEnd(), {inRenderer->GetClip()->GetStacking(), inRenderer}},
            inRenderer->GetInitialDelay(),
            inRenderer->GetChannelCount()};
}

void ClipRendererPlaces::Change(const Renderers& inRemoved, const Renderers& inAdded) {
    // To place many one by one would take longer than to begin anew.
    const bool areFew = inRemoved.size() + inAdded.size() < mPlaces.size() / 16;
    // Works with the stored place, not the renderer's present one: the clip may have moved since,
    // and the old span is the one in the tree. An unknown renderer is skipped.
    for (const AudioClipRenderer::Ptr& renderer : inRemoved) {
        const auto found = mPlaces.find(renderer);
        if (found == mPlaces.end()) continue;
        if (areFew) mTree.Erase(found->second.span);
        Forget(found->second);
        mPlaces.erase(found);
    }
    for (const AudioClipRenderer::Ptr& renderer : inAdded) {
        const auto [entry, isNew] = mPlaces.emplace(renderer, GetPlace(renderer));
        // One that is already placed keeps its old entry and is not counted twice.
        if (!isNew) continue;
        if (areFew) mTree.Insert(entry->second.span);
        Add(entry->second);
    }
    // Has to follow both loops, as it reads the final mPlaces. With 160 places, 9 changes are made
    // one by one and 10 lead here; below 16 places it is always this way.
    if (!areFew) RebuildTree();
}

void ClipRendererPlaces::Update(Renderers inChanged) {
    // Without this, Change would add renderers that were never placed here.
    std::erase_if(inChanged, [this](const auto& inRenderer) { return !mPlaces.contains(inRenderer); });
    // Removing and adding the same ones swaps the stored places for fresh ones.
    if (!inChanged.empty()) Change(inChanged, inChanged);
}

void ClipRendererPlaces::Add(const Place& inPlace) {
    if (inPlace.latency > 0) mLate.emplace(inPlace.latency, inPlace.span.start);
    mChannelCounts.insert(inPlace.channelCount);
}

void ClipRendererPlaces::Forget(const Place& inPlace) {
    // Erasing through an iterator takes away one entry and leaves equal ones of other renderers.
    // The place must have gone through Add, or find has nothing to give.
    if (inPlace.latency > 0) mLate.erase(mLate.find({inPlace.latency, inPlace.span.start}));
    mChannelCounts.erase(mChannelCounts.find(inPlace.channelCount));
}

void ClipRendererPlaces::RebuildTree() {
    std::vector<Span> spans;
    spans.reserve(mPlaces.size());
    for (const auto& [renderer, place] : mPlaces) spans.push_back(place.span);
    mTree = ClipRendererList::Tree(std::move(spans));
}

ClipRendererPlaces::Renderers ClipRendererPlaces::GetAll() const {
    Renderers renderers;
    for (const auto& [renderer, place] : mPlaces) renderers.push_back(renderer);
    return renderers;
}

ClipRendererList::Ptr ClipRendererPlaces::CreateList() const {
    return new ClipRendererList(mTree, mPlaces.size(), mLate.empty() ? 0 : mLate.rbegin()->first);
}

std::uint64_t ClipRendererPlaces::GetChannelCount() const {
    return mChannelCounts.empty() ? 0 : *mChannelCounts.rbegin();
}

std::int64_t ClipRendererPlaces::GetLatencyBefore(std::int64_t inPosition) const {
    // Runs from the longest latency down, so the first match is the maximum. With 500 for a start
    // at 3000 and 200 for one at 1000, position 900 gives 200: 2500 is not before it, but 800 is.
    const auto found = std::find_if(mLate.rbegin(), mLate.rend(),
                                    [&](const auto& inLate) { return inLate.second - inLate.first < inPosition; });
    return found == mLate.rend() ? 0 : found->first;
}

}  // namespace vtb
