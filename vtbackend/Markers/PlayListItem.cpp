/*
 * Stores an item's new marker or loop count before raising the change signal, so listeners already
 * read the new state.
 */
#include "vtbackend/Markers/PlayListItem.h"

#include <algorithm>

namespace vtb {

void PlayListItem::SetNumLoops(std::uint32_t inNumLoops) {
    // Limited before comparing: 0xFFFFFFFF on an item at 0x7FFFFFFF raises no signal.
    const std::uint32_t loops = std::min(inNumLoops, GetMaxNumLoops());
    if (loops == mNumLoops) return;
    mNumLoops = loops;
    mItemChanged(this);
}

void PlayListItem::SetContents(const PlayListItem& inOther) {
    if (mMarker == inOther.mMarker && mNumLoops == inOther.mNumLoops) return;
    mMarker = inOther.mMarker;
    // Not limited as in SetNumLoops: a larger count given at construction is copied whole.
    mNumLoops = inOther.mNumLoops;
    mItemChanged(this);
}

}  // namespace vtb
