/*
 * Times clearing a container of 100,000 markers, once while a playlist covers the first 10,000 and
 * once without one. Each call builds its own markers, since clearing uses them up, so building and
 * destroying them is part of both times.
 */
#include "Harness.h"
#include "vtbackend/Markers/PlayList.h"

namespace {

using namespace vtb;

constexpr int kMarkers = 100'000, kItems = 10'000;

/// A container, and perhaps a playlist over some of its markers.
struct Markers {
    explicit Markers(int inItems) : playList(inItems ? new PlayList : nullptr) {
        for (int i = 0; i < kMarkers; ++i) all.push_back(new Marker(u"", kMarkerType_Cue, i * 10, 5, u""));
        container->AddMarkers(all);
        // The playlist comes after AddMarkers, so its items stand for markers that the container
        // already holds. With zero items there is no playlist at all.
        if (playList)
            playList->Initialize(PlayList::CreatePlayListItemsFromMarkers({all.begin(), all.begin() + inItems}),
                                 container);
    }

    const MarkerContainer::Ptr container = new MarkerContainer;
    const PlayList::Ptr playList;
    MarkerContainer::MarkerVector all;
};

const benchmarks::Comparison kRemoval("Markers: removing 100,000 with a playlist to without", 3.0, [] {
    return benchmarks::Pair{.subject = [] { Markers(kItems).container->Clear(); },
                            .baseline = [] { Markers(0).container->Clear(); }};
});

}  // namespace
