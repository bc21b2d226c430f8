/*
 * Keeps the items of a playlist in order and tells listeners of changes. An item may stand in the
 * list more than once. Changes of an item, or of a marker in the container, come back through
 * callbacks that reach the list by way of mSelf, a shared cell with its current address, which a
 * move redirects and the destructor empties. mIndex finds the items of a marker; it is filled on
 * demand, and whatever changes the items or their order must clear it.
 */
#include "vtbackend/Markers/PlayList.h"

#include <algorithm>
#include <iterator>
#include <limits>
#include <unordered_map>

namespace vtb {

PlayList::PlayList() : mSelf(std::make_shared<PlayList*>(this)) {}

// The callbacks made so far hold ioOther's cell, so this list takes the cell over and writes its
// own address into it; nothing is connected anew. ioOther gets a new cell that points to itself.
// mIndex isn't moved, because it can be rebuilt, and that of ioOther is cleared, because its items
// are gone.
PlayList::PlayList(PlayList&& ioOther)
    : vidavad::utility::RefCountedInterface(),
      RefCountedObject(),
      mItems(std::move(ioOther.mItems)),
      mSelf(std::exchange(ioOther.mSelf, std::make_shared<PlayList*>(&ioOther))),
      mMarkersRemoved(std::move(ioOther.mMarkersRemoved)),
      mMarkerChanged(std::move(ioOther.mMarkerChanged)),
      mEndMarkerChanged(std::move(ioOther.mEndMarkerChanged)),
      mItemConnections(std::move(ioOther.mItemConnections)),
      mItemsAdded(std::move(ioOther.mItemsAdded)),
      mItemsRemoved(std::move(ioOther.mItemsRemoved)),
      mItemChanged(std::move(ioOther.mItemChanged)),
      mEndItemsChanged(std::move(ioOther.mEndItemsChanged)),
      mOrderChanged(std::move(ioOther.mOrderChanged)) {
    *mSelf = this;
    ioOther.mIndex.clear();
}

// A callback that still holds the cell can see from the null pointer that the list is gone, as the
// loop in OnMarkerChanged does.
PlayList::~PlayList() {
    *mSelf = nullptr;
}

void PlayList::Initialize(const ItemVector& inItems, const MarkerContainer::Ptr& inContainer) {
    AddPlayListItems(inItems, mItems.end());
    if (!inContainer) return;
    // The lambdas capture the cell and not this, which would dangle after a move.
    const std::shared_ptr<PlayList*> self = mSelf;
    mMarkersRemoved = inContainer->ConnectMarkersRemoved(
        [self](const MarkerVector& inMarkers) { (*self)->OnMarkerRemovedFromMarkerContainer(inMarkers); });
    mMarkerChanged =
        inContainer->ConnectMarkerChanged([self](const Marker::Ptr& inMarker) { (*self)->OnMarkerChanged(inMarker); });
    mEndMarkerChanged = inContainer->ConnectEndMarkerChanged(
        [self](const Marker::Ptr& inMarker) { (*self)->OnEndMarkerChanged(inMarker); });
}

// Adding and removing

PlayList::ItemList::iterator PlayList::FindPlayListIteratorAtLocation(std::int32_t inIndex) {
    // The cast comes after the test for a negative index. Every index outside, such as -1, gives
    // the end, so adding there appends.
    const bool isInside = inIndex >= 0 && static_cast<std::uint64_t>(inIndex) < mItems.size();
    return isInside ? std::next(mItems.begin(), inIndex) : mItems.end();
}

void PlayList::AddPlayListItem(const PlayListItem::Ptr& inItem, std::int32_t inIndex) {
    AddPlayListItems({inItem}, inIndex);
}

PlayList::ItemList::iterator PlayList::AddPlayListItem(const PlayListItem::Ptr& inItem, ItemList::iterator inBefore,
                                                       bool inNotify) {
    mIndex.clear();
    const auto added = mItems.insert(inBefore, inItem);
    ConnectToPlayListItems({inItem});
    if (inNotify) mItemsAdded({inItem});
    return added;
}

void PlayList::AddPlayListItems(const ItemVector& inItems, std::int32_t inIndex) {
    AddPlayListItems(inItems, FindPlayListIteratorAtLocation(inIndex));
}

void PlayList::AddPlayListItems(const ItemVector& inItems, ItemList::iterator inBefore) {
    mIndex.clear();
    mItems.insert(inBefore, inItems.begin(), inItems.end());
    ConnectToPlayListItems(inItems);  // first: a listener may take them out again
    mItemsAdded(inItems);
}

void PlayList::AddMarkers(const MarkerVector& inMarkers, std::int32_t inIndex) {
    const ItemVector items = CreatePlayListItemsFromMarkers(inMarkers);
    if (!items.empty()) AddPlayListItems(items, inIndex);
}

PlayList::ItemVector PlayList::CreatePlayListItemsFromMarkers(const MarkerVector& inMarkers) {
    ItemVector items;
    // The pointers must not be null. Points and subclips get no item; the others play once.
    for (const Marker::Ptr& marker : inMarkers) {
        if (marker->IsRange() && marker->GetMarkerType() != kMarkerType_Subclip)
            items.push_back(new PlayListItem(marker, 1));
    }
    return items;
}

// Compares by address: two items for the same marker with the same loops are different ones.
PlayList::ItemSet PlayList::MakeSet(const ItemVector& inItems) {
    ItemSet set;
    for (const PlayListItem::Ptr& item : inItems) set.insert(item.get());
    return set;
}

// The keys are dropped and only the items count. An item goes with all its entries: A B A with the
// key 0 for A leaves B.
void PlayList::RemovePlayListItems(const IndexedItems& inItems) {
    RemovePlayListItems(IndexedPlayListMapToPlayListItemVector(inItems), true);
}

void PlayList::RemovePlayListItems(const ItemVector& inItems, bool inNotify) {
    DisconnectFromPlayListItems(inItems);
    if (!inItems.empty()) {
        mIndex.clear();
        const ItemSet removed = MakeSet(inItems);
        mItems.remove_if([&](const PlayListItem::Ptr& inItem) { return removed.count(inItem.get()) > 0; });
    }
    if (inNotify) mItemsRemoved(inItems);
}

// Places

std::size_t PlayList::InsertIndexedPlayListItems(const IndexedItems& inItems, bool inNotify) {
    ItemVector added;
    std::int32_t index = 0;
    auto place = mItems.begin();
    for (const auto& [key, item] : inItems) {
        for (; index < key && place != mItems.end(); ++index) ++place;
        if (key != index) break;
        AddPlayListItem(item, place, false);
        added.push_back(item);
        ++index;
    }
    if (inNotify && !added.empty()) mItemsAdded(added);
    return added.size();
}

/// Takes out as many entries of each item as are given: those that stand at their new place already, then the first.
void PlayList::TakeOut(const IndexedItems& inItems) {
    mIndex.clear();
    // An item may be given for several places, so entries are counted per item, and both passes
    // below draw on the same counts.
    std::unordered_map<const PlayListItem*, std::size_t> counts;
    for (const auto& [index, item] : inItems) ++counts[item.get()];
    const auto takeOutIf = [&](const auto& inIsWanted) {
        std::int32_t index = 0;
        mItems.remove_if([&](const PlayListItem::Ptr& inItem) {
            const auto count = counts.find(inItem.get());
            // inIsWanted comes first so that index++ runs for every entry. The index thus counts
            // the places as they were before this pass removed anything.
            const bool isTaken = inIsWanted(index++, inItem) && count != counts.end() && count->second > 0;
            if (isTaken) --count->second;
            return isTaken;
        });
    };
    // Without this pass D A D with 2 for D would lose the first D and come out as A D D, though
    // nothing was to move.
    takeOutIf([&](std::int32_t inIndex, const PlayListItem::Ptr& inItem) {
        const auto given = inItems.find(inIndex);
        return given != inItems.end() && given->second == inItem;
    });
    takeOutIf([](std::int32_t, const PlayListItem::Ptr&) { return true; });
}

void PlayList::ReorderIndexedPlayListItems(const IndexedItems& inItems) {
    TakeOut(inItems);
    const auto firstPlace = inItems.lower_bound(0);
    const std::size_t placed = InsertIndexedPlayListItems(IndexedItems(firstPlace, inItems.end()), false);
    const auto firstLeft = std::next(firstPlace, static_cast<std::ptrdiff_t>(placed));
    for (auto entry = inItems.begin(); entry != inItems.end(); ++entry) {
        // Jumps over the entries that were placed. What remains, negative keys and those beyond
        // the end, is appended in the order of the keys. The jump may land on the end, hence the
        // test that follows.
        if (entry == firstPlace) entry = firstLeft;
        if (entry == inItems.end()) break;
        AddPlayListItem(entry->second, mItems.end(), false);
    }
    mOrderChanged();
}

/// Swaps each selected entry with the one before it, from the end towards which they move. A selected block there
/// stays.
template <class Iterator>
bool PlayList::MoveTowards(Iterator inBegin, Iterator inEnd, const ItemVector& inItems) {
    if (inItems.empty() || mItems.empty()) return false;
    mIndex.clear();
    const ItemSet selected = MakeSet(inItems);
    bool hasRoom = false, hasMoved = false;
    // A B C D with B and C selected: A makes room, B passes it, then C does, which gives B C A D.
    // With A and B selected hasRoom stays false up to C, and nothing moves.
    for (Iterator entry = inBegin; entry != inEnd; ++entry) {
        if (!selected.count(entry->get())) {
            hasRoom = true;
        } else if (hasRoom) {
            std::iter_swap(std::prev(entry), entry);
            hasMoved = true;
        }
    }
    // Sent even when the selected items had no room.
    mOrderChanged();
    return hasMoved;
}

template <class Iterator>
bool PlayList::CanMoveTowards(Iterator inBegin, Iterator inEnd, const ItemVector& inItems) {
    const ItemSet selected = MakeSet(inItems);
    const auto isSelected = [&](const PlayListItem::Ptr& inItem) { return selected.count(inItem.get()) > 0; };
    // The condition of MoveTowards without the move: behind the selected block at the start, a
    // selected item must be left.
    return std::any_of(std::find_if_not(inBegin, inEnd, isSelected), inEnd, isSelected);
}

bool PlayList::MoveItemsUp(const ItemVector& inItems) {
    return MoveTowards(mItems.begin(), mItems.end(), inItems);
}

bool PlayList::MoveItemsDown(const ItemVector& inItems) {
    return MoveTowards(mItems.rbegin(), mItems.rend(), inItems);
}

bool PlayList::CanMoveItemsUp(const ItemVector& inItems) const {
    return CanMoveTowards(mItems.begin(), mItems.end(), inItems);
}

bool PlayList::CanMoveItemsDown(const ItemVector& inItems) const {
    return CanMoveTowards(mItems.rbegin(), mItems.rend(), inItems);
}

PlayList::IndexedItems PlayList::CreateIndexedPlayListMapFromPlayListItems(const ItemVector& inItems) const {
    const ItemSet wanted = MakeSet(inItems);
    IndexedItems items;
    std::int32_t index = 0;
    for (const PlayListItem::Ptr& item : mItems) {
        // Indexes ascend, so the hint is right each time. An item that stands twice gets two keys;
        // one that isn't in the list gets none.
        if (wanted.count(item.get())) items.emplace_hint(items.end(), index, item);
        ++index;
    }
    return items;
}

PlayList::IndexedItems PlayList::CreateIndexedPlayListMapFromMarkers(const MarkerVector& inMarkers) const {
    return CreateIndexedPlayListMapFromPlayListItems(FindPlayListItemsFromMarkers(inMarkers));
}

PlayList::ItemVector PlayList::IndexedPlayListMapToPlayListItemVector(const IndexedItems& inItems) {
    ItemVector items;
    for (const auto& [index, item] : inItems) items.push_back(item);
    return items;
}

PlayList::ItemVector PlayList::FindPlayListItemsFromMarkers(const MarkerVector& inMarkers) const {
    std::unordered_set<const Marker*> wanted;
    for (const Marker::Ptr& marker : inMarkers) wanted.insert(marker.get());
    ItemVector items;
    // The result has the order of the playlist, not of inMarkers, and names an item as often as it
    // stands there.
    std::copy_if(mItems.begin(), mItems.end(), std::back_inserter(items),
                 [&](const PlayListItem::Ptr& inItem) { return wanted.count(inItem->GetMarker().get()) > 0; });
    return items;
}

PlayListItem::Ptr PlayList::FindPlayListItemAtLocation(std::int32_t inIndex) const {
    const auto found = const_cast<PlayList*>(this)->FindPlayListIteratorAtLocation(inIndex);
    return found == mItems.end() ? nullptr : *found;
}

std::int64_t PlayList::GetTotalPlaylistDuration() const {
    __int128 duration = 0;  // "for ever" is a number of loops too
    for (const PlayListItem::Ptr& item : mItems)
        duration += static_cast<__int128>(item->GetMarker()->GetLength()) * item->GetNumLoops();
    // The limit is applied before the cast, which would otherwise lose the upper bits.
    return static_cast<std::int64_t>(std::min<__int128>(duration, std::numeric_limits<std::int64_t>::max()));
}

// Copies

PlayList::Ptr PlayList::Clone() const {
    // The copy shares its items with this list. It is connected neither to them nor to a
    // container, so it passes on none of their changes.
    const Ptr clone = new PlayList;
    clone->mItems = mItems;
    return clone;
}

void PlayList::SetContents(const PlayList& inOther) {
    const ItemVector items(inOther.mItems.begin(), inOther.mItems.end());  // the other may be this one
    Clear();
    AddPlayListItems(items, mItems.end());
}

std::pair<MarkerContainer::Ptr, PlayList::Ptr> CloneMarkerContainerAndPlayList(const MarkerContainer& inContainer,
                                                                               const PlayList& inPlayList) {
    const MarkerContainer::Ptr container = new MarkerContainer;
    const PlayList::Ptr playList = new PlayList;
    // Leads from each marker to its clone, so that several items of one marker share one clone
    // again. An item whose marker isn't in the container finds none and is left out.
    std::unordered_map<const Marker*, Marker::Ptr> clones;
    for (auto entry = inContainer.MarkerBegin(); entry != inContainer.MarkerEnd(); ++entry) {
        const Marker::Ptr clone = entry->second->Clone();
        clones[entry->second.get()] = clone;
        container->AddMarker(clone);
    }
    PlayList::ItemVector items;
    for (auto item = inPlayList.GetItemsBegin(); item != inPlayList.GetItemsEnd(); ++item) {
        const auto clone = clones.find((*item)->GetMarker().get());
        if (clone != clones.end()) items.push_back(new PlayListItem(clone->second, (*item)->GetNumLoops()));
    }
    playList->Initialize(items, container);
    return {container, playList};
}

// What items and markers tell

void PlayList::ConnectToPlayListItems(const ItemVector& inItems) {
    for (const PlayListItem::Ptr& item : inItems) {
        // Replaces an earlier connection of the same item, so an item that stands in the list
        // twice is still heard once.
        mItemConnections[item] = std::make_shared<boost::signals2::scoped_connection>(item->ConnectItemChanged(
            [self = mSelf](const PlayListItem::Ptr& inItem) { (*self)->OnPlayListItemChanged(inItem); }));
    }
}

void PlayList::DisconnectFromPlayListItems(const ItemVector& inItems) {
    for (const PlayListItem::Ptr& item : inItems) mItemConnections.erase(item);
}

/// Many markers change one by one, when time is inserted before them. The list is looked through once for all of them.
PlayList::ItemVector PlayList::FindItemsOf(const Marker* inMarker) {
    // Empty also means not built yet. The function returns a copy, so a listener may change the
    // list while the caller goes through the items.
    if (mIndex.empty())
        for (const PlayListItem::Ptr& item : mItems) mIndex[item->GetMarker().get()].push_back(item);
    const auto found = mIndex.find(inMarker);
    return found == mIndex.end() ? ItemVector() : found->second;
}

/// It may have taken another marker.
void PlayList::OnPlayListItemChanged(const PlayListItem::Ptr& inItem) {
    mIndex.clear();
    mItemChanged(inItem);
}

/// A listener may let go of the playlist in answer to the first change.
void PlayList::OnMarkerChanged(const Marker::Ptr& inMarker) {
    // Keeps the cell alive when the list is destroyed. The loop reaches the list only through it,
    // and tests it before each item.
    const std::shared_ptr<PlayList*> self = mSelf;
    for (const PlayListItem::Ptr& item : FindItemsOf(inMarker.get())) {
        if (*self) (*self)->mItemChanged(item);
    }
}

void PlayList::OnEndMarkerChanged(const Marker::Ptr& inMarker) {
    // One signal for all items of the marker, and none if it has no item.
    const ItemVector items = FindItemsOf(inMarker.get());
    if (!items.empty()) mEndItemsChanged(items);
}

void PlayList::OnMarkerRemovedFromMarkerContainer(const MarkerVector& inMarkers) {
    RemovePlayListItems(FindPlayListItemsFromMarkers(inMarkers));
}

}  // namespace vtb
