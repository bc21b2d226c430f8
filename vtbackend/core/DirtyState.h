/// Whether something has changed since it was last rendered or saved, and since when.
#pragma once

#include "vtbackend/layers/vidavad/LazySignal.h"
#include "vtbackend/layers/vidavad/RefCounting.h"

#include <atomic>
#include <cstdint>

namespace vtb {

/// Told of a change before the signal is raised, and without a connection: a session has tens of thousands of states.
class DirtyStateOwner {
public:
    virtual void OnDirtyChanged(bool inDirty) = 0;

protected:
    ~DirtyStateOwner() = default;
};

/// Belongs to the thread that owns the model; slots may be connected from any.
class DirtyState : public vidavad::utility::RefCountedObject {
public:
    static constexpr std::uint64_t kClean = ~std::uint64_t(0);

    using ChangedSignal = vidavad::utility::LazySignal<void(bool)>;

    boost::signals2::connection ConnectChanged(const ChangedSignal::slot_type& inSlot) {
        return mChanged.connect(inSlot);
    }

    bool Get() const { return mDirty; }
    std::uint64_t GetDirtyTimeStamp() const { return mDirtyTimeStamp; }  // kClean when it is clean
    void MakeDirty();                                                    // keeps the first time stamp
    void Set(bool inDirty);                                              // signals an unchanged value too

    bool GetSuspendChangedSignal() const { return mSuspendChangedSignal; }
    void SetSuspendChangedSignal(bool inSuspend) { mSuspendChangedSignal = inSuspend; }  // nothing is made up for later
    void SetOwner(DirtyStateOwner* inOwner) { mOwner = inOwner; }                        // null: none

private:
    bool mDirty = false;
    bool mSuspendChangedSignal = false;
    ChangedSignal mChanged;
    std::uint64_t mDirtyTimeStamp = kClean;
    std::atomic<DirtyStateOwner*> mOwner{nullptr};
};

}  // namespace vtb
