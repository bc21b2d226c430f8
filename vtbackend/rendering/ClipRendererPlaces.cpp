#include "vtbackend/rendering/ClipRendererPlaces.h"

#include "vtbackend/multitrack/AudioClip.h"

#include <algorithm>
#include <utility>

namespace vtb {

ClipRendererPlaces::Place ClipRendererPlaces::GetPlace(const AudioClipRenderer::Ptr& inRenderer) {
    return {{inRenderer->GetStart(), inRenderer->GetEnd(), {inRenderer->GetClip()->GetStacking(), inRenderer}},
            inRenderer->GetInitialDelay(),
            inRenderer->GetChannelCount()};
}

void ClipRendererPlaces::Change(const Renderers& inRemoved, const Renderers& inAdded) {
    std::vector<Span> removed, added;
    for (const AudioClipRenderer::Ptr& renderer : inRemoved) {
        const auto found = mPlaces.find(renderer);
        if (found == mPlaces.end()) continue;
        removed.push_back(found->second.span);
        Forget(found->second);
        mPlaces.erase(found);
    }
    for (const AudioClipRenderer::Ptr& renderer : inAdded) {
        const auto [entry, isNew] = mPlaces.emplace(renderer, GetPlace(renderer));
        if (!isNew) continue;
        added.push_back(entry->second.span);
        Add(entry->second);
    }
    mTree.Change(std::move(removed), std::move(added));
}

void ClipRendererPlaces::Update(Renderers inChanged) {
    std::erase_if(inChanged, [this](const auto& inRenderer) { return !mPlaces.contains(inRenderer); });
    if (!inChanged.empty()) Change(inChanged, inChanged);
}

void ClipRendererPlaces::Add(const Place& inPlace) {
    if (inPlace.latency > 0) mLate.emplace(inPlace.latency, inPlace.span.start);
    mChannelCounts.insert(inPlace.channelCount);
}

void ClipRendererPlaces::Forget(const Place& inPlace) {
    if (inPlace.latency > 0) mLate.erase(mLate.find({inPlace.latency, inPlace.span.start}));
    mChannelCounts.erase(mChannelCounts.find(inPlace.channelCount));
}

ClipRendererPlaces::Renderers ClipRendererPlaces::GetAll() const {
    Renderers renderers;
    for (const auto& [renderer, place] : mPlaces) renderers.push_back(renderer);
    return renderers;
}

ClipRendererList::Ptr ClipRendererPlaces::CreateList() const {
    return new ClipRendererList(mTree, mLate.empty() ? 0 : mLate.rbegin()->first);
}

std::uint64_t ClipRendererPlaces::GetChannelCount() const {
    return mChannelCounts.empty() ? 0 : *mChannelCounts.rbegin();
}

std::int64_t ClipRendererPlaces::GetLatencyBefore(std::int64_t inPosition) const {
    const auto found = std::find_if(mLate.rbegin(), mLate.rend(),
                                    [&](const auto& inLate) { return inLate.second - inLate.first < inPosition; });
    return found == mLate.rend() ? 0 : found->first;
}

}  // namespace vtb
