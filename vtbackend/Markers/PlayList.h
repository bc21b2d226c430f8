#pragma once

#include "vtbackend/Markers/MarkerContainer.h"
#include "vtbackend/Markers/PlayListItem.h"

#include <list>
#include <map>
#include <memory>
#include <unordered_map>
#include <unordered_set>
#include <utility>

namespace vtb {

/// Ranges of a document in the order in which they play. An item may stand in it several times.
///
/// It follows the marker container that it is bound to: what is removed there leaves the playlist too. Belongs to the
/// main thread; signals are raised synchronously. Indices count from 0; -1 and all that is out of range mean the end.
class PlayList : public vidavad::utility::RefCountedObject {
public:
    using Ptr = boost::intrusive_ptr<PlayList>;
    using ItemVector = std::vector<PlayListItem::Ptr>;
    using ItemList = std::list<PlayListItem::Ptr>;
    using IndexedItems = std::map<std::int32_t, PlayListItem::Ptr>;  // by position
    using MarkerVector = MarkerContainer::MarkerVector;
    using ItemsSignal = boost::signals2::signal<void(const ItemVector&)>;
    using ItemSignal = PlayListItem::ItemSignal;
    using OrderSignal = boost::signals2::signal<void()>;

    PlayList();
    PlayList(PlayList&& ioOther);
    ~PlayList() override;

    /// Appends the items and follows the container; a null one leaves the binding as it was.
    void Initialize(const ItemVector& inItems, const MarkerContainer::Ptr& inContainer);

    void AddPlayListItem(const PlayListItem::Ptr& inItem, std::int32_t inIndex);
    void AddPlayListItems(const ItemVector& inItems, std::int32_t inIndex);
    void AddPlayListItems(const ItemVector& inItems, ItemList::iterator inBefore);
    void AddMarkers(const MarkerVector& inMarkers, std::int32_t inIndex);
    /// One for each range that may stand in a playlist.
    static ItemVector CreatePlayListItemsFromMarkers(const MarkerVector& inMarkers);
    void RemovePlayListItems(const ItemVector& inItems) { RemovePlayListItems(inItems, true); }
    void RemovePlayListItems(const IndexedItems& inItems);
    void Clear() { RemovePlayListItems(ItemVector(mItems.begin(), mItems.end())); }

    /// The keys are the items' positions afterwards. A key that leaves a gap drops its item and those behind it.
    void InsertIndexedPlayListItems(const IndexedItems& inItems) { InsertIndexedPlayListItems(inItems, true); }
    /// Moves items to these positions; those that find no place go to the end. Of an item that stands in the list
    /// several times, as many entries move as are given.
    void ReorderIndexedPlayListItems(const IndexedItems& inItems);
    // One place each. Items that have reached the end stay there; false when none could move.
    bool MoveItemsUp(const ItemVector& inItems);
    bool MoveItemsDown(const ItemVector& inItems);
    bool CanMoveItemsUp(const ItemVector& inItems) const;
    bool CanMoveItemsDown(const ItemVector& inItems) const;

    IndexedItems CreateIndexedPlayListMapFromPlayListItems(const ItemVector& inItems) const;
    IndexedItems CreateIndexedPlayListMapFromMarkers(const MarkerVector& inMarkers) const;
    static ItemVector IndexedPlayListMapToPlayListItemVector(const IndexedItems& inItems);
    ItemVector FindPlayListItemsFromMarkers(const MarkerVector& inMarkers) const;
    PlayListItem::Ptr FindPlayListItemAtLocation(std::int32_t inIndex) const;  // null outside
    ItemList::const_iterator GetItemsBegin() const { return mItems.begin(); }
    ItemList::const_iterator GetItemsEnd() const { return mItems.end(); }
    std::uint64_t Size() const { return mItems.size(); }
    bool IsEmpty() const { return mItems.empty(); }
    std::int64_t GetTotalPlaylistDuration() const;  // samples, loops included

    // Both share the items.
    Ptr Clone() const;  // follows nobody
    void SetContents(const PlayList& inOther);

    boost::signals2::connection ConnectPlayListItemsAdded(const ItemsSignal::slot_type& inSlot) {
        return mItemsAdded.connect(inSlot);
    }
    /// Also raised, with no items, when markers went that the playlist does not use.
    boost::signals2::connection ConnectPlayListItemsRemoved(const ItemsSignal::slot_type& inSlot) {
        return mItemsRemoved.connect(inSlot);
    }
    /// The item, or its marker.
    boost::signals2::connection ConnectPlayListItemChanged(const ItemSignal::slot_type& inSlot) {
        return mItemChanged.connect(inSlot);
    }
    boost::signals2::connection ConnectEndPlayListItemsChanged(const ItemsSignal::slot_type& inSlot) {
        return mEndItemsChanged.connect(inSlot);
    }
    boost::signals2::connection ConnectPlayListOrderChanged(const OrderSignal::slot_type& inSlot) {
        return mOrderChanged.connect(inSlot);
    }

protected:
    ItemList::iterator AddPlayListItem(const PlayListItem::Ptr& inItem, ItemList::iterator inBefore, bool inNotify);
    void RemovePlayListItems(const ItemVector& inItems, bool inNotify);
    std::size_t InsertIndexedPlayListItems(const IndexedItems& inItems, bool inNotify);  // how many found their place
    ItemList::iterator FindPlayListIteratorAtLocation(std::int32_t inIndex);
    void ConnectToPlayListItems(const ItemVector& inItems);
    void DisconnectFromPlayListItems(const ItemVector& inItems);
    void OnPlayListItemChanged(const PlayListItem::Ptr& inItem);
    void OnMarkerChanged(const Marker::Ptr& inMarker);
    void OnEndMarkerChanged(const Marker::Ptr& inMarker);
    void OnMarkerRemovedFromMarkerContainer(const MarkerVector& inMarkers);

private:
    using ItemSet = std::unordered_set<const PlayListItem*>;
    using ItemsByMarker = std::unordered_map<const Marker*, ItemVector>;  // in the order of the list

    static ItemSet MakeSet(const ItemVector& inItems);
    ItemVector FindItemsOf(const Marker* inMarker);
    void TakeOut(const IndexedItems& inItems);
    template <class Iterator>
    bool MoveTowards(Iterator inBegin, Iterator inEnd, const ItemVector& inItems);
    template <class Iterator>
    static bool CanMoveTowards(Iterator inBegin, Iterator inEnd, const ItemVector& inItems);

    ItemList mItems;
    ItemsByMarker mIndex;  // made when it is needed; empty once the list, or an item in it, has changed
    /// Who hears the signals that this playlist is connected to: the slots find it here after a move too. Null when it
    /// is gone.
    std::shared_ptr<PlayList*> mSelf;
    boost::signals2::scoped_connection mMarkersRemoved, mMarkerChanged, mEndMarkerChanged;
    std::map<PlayListItem::Ptr, std::shared_ptr<boost::signals2::scoped_connection>> mItemConnections;
    ItemsSignal mItemsAdded, mItemsRemoved;
    ItemSignal mItemChanged;
    ItemsSignal mEndItemsChanged;
    OrderSignal mOrderChanged;
};

/// Copies of both: the items of the copy refer to the copied markers. Items of other markers are left out.
std::pair<MarkerContainer::Ptr, PlayList::Ptr> CloneMarkerContainerAndPlayList(const MarkerContainer& inContainer,
                                                                               const PlayList& inPlayList);

}  // namespace vtb
