#pragma once

#include "vtbackend/Markers/Marker.h"

#include <boost/signals2.hpp>

namespace vtb {

/// A range marker in a playlist, and how often it plays there. Belongs to the main thread.
class PlayListItem : public vidavad::utility::RefCountedObject {
public:
    using Ptr = boost::intrusive_ptr<PlayListItem>;
    using ItemSignal = boost::signals2::signal<void(Ptr)>;

    PlayListItem(const Marker::Ptr& inMarker, std::uint32_t inNumLoops) : mMarker(inMarker), mNumLoops(inNumLoops) {}
    PlayListItem(PlayListItem&&) = default;

    const Marker::Ptr& GetMarker() const { return mMarker; }
    std::uint32_t GetNumLoops() const { return mNumLoops; }
    static std::uint32_t GetMaxNumLoops() { return 0x7FFFFFFF; }

    // Equal contents change nothing and tell nobody.
    void SetNumLoops(std::uint32_t inNumLoops);  // larger numbers become the largest
    void SetContents(const PlayListItem& inOther);
    Ptr Clone() const { return new PlayListItem(mMarker, mNumLoops); }  // over the same marker

    boost::signals2::connection ConnectItemChanged(const ItemSignal::slot_type& inSlot) {
        return mItemChanged.connect(inSlot);
    }

private:
    Marker::Ptr mMarker;
    std::uint32_t mNumLoops;  // what a file says is not limited, and goes back unchanged
    ItemSignal mItemChanged;
};

}  // namespace vtb
