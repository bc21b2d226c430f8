#pragma once

#include "vtbackend/core/WeakLink.h"
#include "vtbackend/layers/vidavad/RefCounting.h"
#include "vtbackend/multitrack/Clip.h"

#include <boost/smart_ptr/intrusive_ptr.hpp>
#include <boost/thread/recursive_mutex.hpp>

#include <cstdint>
#include <map>
#include <memory>
#include <set>
#include <vector>

namespace vtb {

/// The clips of one track, ordered by their start; among equal starts the one that was added last comes last.
///
/// The thread that edits the document adds, removes and moves clips. Others may read them, each under an access token,
/// which holds the container's lock; the lock may be taken again by the same thread. A clip that is in a container
/// changes its start only through MoveClip, or is no longer found.
class ClipContainer : public virtual vidavad::utility::RefCountedObject {
public:
    using ClipPtr = boost::intrusive_ptr<Clip>;
    using ClipMap = std::multimap<std::int64_t, ClipPtr>;  ///< by start time
    using ClipVector = std::vector<ClipPtr>;
    using ClipSet = std::set<ClipPtr>;

    /// While it lives, no other thread changes the container. It has to end on the thread that got it.
    class SafeIteratorAccessToken : public vidavad::utility::RefCountedObject {
    public:
        ~SafeIteratorAccessToken() override = default;
    };

    ClipContainer();
    ~ClipContainer() override;
    ClipContainer(const ClipContainer&) = delete;
    ClipContainer& operator=(const ClipContainer&) = delete;

    virtual bool AddClip(ClipPtr inClip);     ///< a clip added twice is in it twice
    virtual bool RemoveClip(ClipPtr inClip);  ///< false when it was not there
    /// Takes the clip out, moves it and adds it again. True also when it was not there, and was left alone.
    virtual bool MoveClip(const ClipPtr& inClip, std::int64_t inStart);
    virtual std::int64_t GetDuration() const;  ///< the end of the clip that reaches furthest, at least 0
    /// Of a clip in here; from the clip itself.
    void OnExtentChanged(const Clip::Extent& inOld, const Clip::Extent& inNew);

    boost::intrusive_ptr<SafeIteratorAccessToken> GetSafeIteratorAccessToken();
    // With a token, or on the thread that edits.
    ClipMap::const_iterator ClipBegin() const { return mClips.begin(); }
    ClipMap::const_iterator ClipEnd() const { return mClips.end(); }

    ClipMap::iterator FindClipIter(ClipPtr inClip);
    ClipMap::const_iterator FindClipIter(ClipPtr inClip) const;
    bool FindClip(ClipPtr inClip) const;
    std::uint64_t Count() const;
    bool Empty() const;
    void GetClips(ClipVector& outClips) const;
    /// Those that overlap the clip and have a lower z-order.
    void GetClipsBelow(const ClipPtr& inClip, ClipVector& outClips) const;
    bool HasNonEmptyClip() const;

    // Without the lock: with a token, or on the thread that edits.
    bool HasEmptyRange(std::int64_t inStart, std::int64_t inDuration) const;
    std::int32_t GetMaxZOrder() const;  ///< -1 when there is none above
    bool IsClipAtBack(const ClipPtr& inClip) const { return inClip->GetZOrder() == 0; }

    bool IsClipAtFront(const ClipPtr& inClip) const;
    /// Whether no other clip lies above the lowest of these; with inOverlappingOnly, none above one that it overlaps.
    bool AreClipsAtFront(const ClipSet& inClips, bool inOverlappingOnly) const;
    /// Takes those of the clips that are in here out of the set, and returns them.
    ClipSet ExtractClips(ClipSet& ioClips) const;
    /// Gives the clips the z-orders 0, 1, 2 and so on, from the back to the front. On the thread that edits.
    void MakeZOrdersUnique();

protected:
    // Called with the lock held.
    virtual void OnClipAdded(ClipPtr inClip);
    virtual void OnClipRemoved(ClipPtr inClip);

    static bool IsClipInRange(const ClipPtr& inClip, std::int64_t inStart, std::int64_t inEnd);
    /// For what derived tracks read and change together with the clips.
    boost::recursive_mutex& GetClipLock() const { return mLock; }

    const Clip::Container mContainerLink;  ///< for the clips. Derived tracks that end on any thread cut it first, too

private:
    void AddExtent(const Clip::Extent& inExtent);
    void RemoveExtent(const Clip::Extent& inExtent);
    bool IsAnyCovered(const ClipSet& inClips) const;

    ClipMap mClips;
    std::multiset<std::int64_t> mEnds;  ///< of all clips, as the next
    std::multiset<std::int32_t> mZOrders;
    mutable boost::recursive_mutex mLock;
};

}  // namespace vtb
