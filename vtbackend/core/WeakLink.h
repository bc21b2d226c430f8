/// The way from a slot to an object that may end on another thread meanwhile.
#pragma once

#include <boost/smart_ptr/intrusive_ptr.hpp>

#include <mutex>

namespace vtb {

/// Shared by a reference-counted object and the slots that call it. Disconnecting a slot does not wait for its end, so
/// a slot asks here for a reference, and gets none once the object is ending.
template <class T>
class WeakLink {
public:
    explicit WeakLink(T& ioObject) : mObject(&ioObject) {}
    /// To nobody, from the start.
    WeakLink() = default;
    WeakLink(const WeakLink&) = delete;
    WeakLink& operator=(const WeakLink&) = delete;

    boost::intrusive_ptr<T> Get() const {
        const std::lock_guard lock(mMutex);
        return mObject && mObject->TryAddRef() ? boost::intrusive_ptr<T>(mObject, false) : nullptr;
    }
    /// The first act of the object's destructor.
    void Cut() {
        const std::lock_guard lock(mMutex);
        mObject = nullptr;
        mIsCut = true;
    }
    bool IsCut() const {
        const std::lock_guard lock(mMutex);
        return mIsCut;
    }

private:
    mutable std::mutex mMutex;
    T* mObject = nullptr;
    bool mIsCut = false;
};

}  // namespace vtb
