#include "vtbackend/rendering/ClipRendererList.h"

#include "vtbackend/multitrack/AudioClip.h"

#include <algorithm>
#include <iterator>

namespace vtb {
namespace {

bool IsBehind(const ClipRendererList::Entry* inLeft, const ClipRendererList::Entry* inRight) {
    return *inLeft < *inRight;
}

}  // namespace

ClipRendererList::ClipRendererList(const Tree& inTree, std::int64_t inLongestLatency)
    : mTree(inTree), mLongestLatency(inLongestLatency) {
    for (Entries* const entries : {&mFound, &mFoundBefore, &mToCall}) entries->reserve(2 * mTree.GetCount());
}

void ClipRendererList::SortAndUnite(Entries& ioEntries) {
    std::sort(ioEntries.begin(), ioEntries.end(), IsBehind);
    ioEntries.erase(std::unique(ioEntries.begin(), ioEntries.end()), ioEntries.end());
}

void ClipRendererList::FindAt(const RenderRun& inRun, const TimelineBlock& inBlock) {
    mFound.swap(mFoundBefore);
    mFound.clear();
    Find(inRun, inBlock, [&](const Entry& inEntry) {
        if (mFound.size() == 2 * mTree.GetCount()) SortAndUnite(mFound);  // leaves at most half of them
        mFound.push_back(&inEntry);
    });
    SortAndUnite(mFound);
    mToCall.clear();
    std::set_union(mFound.begin(), mFound.end(), mFoundBefore.begin(), mFoundBefore.end(), std::back_inserter(mToCall),
                   IsBehind);
}

}  // namespace vtb
