/// A record that its owner exchanges now and then while other threads read it by reference.
#pragma once

#include <algorithm>
#include <atomic>
#include <forward_list>

namespace vtb {

/// One thread sets it, any thread reads it without a lock. References stay valid, with the value that they had, as long
/// as the object lives: it keeps every different value that it ever held. So it is for what changes rarely.
template <class T>
class PublishedValue {
public:
    PublishedValue() : mCurrent(&GetInitial()) {}
    PublishedValue(const PublishedValue&) = delete;
    PublishedValue& operator=(const PublishedValue&) = delete;

    const T& Get() const { return *mCurrent.load(std::memory_order_acquire); }

    void Set(const T& inValue) {
        auto found = std::find(mValues.begin(), mValues.end(), inValue);
        if (found == mValues.end()) {
            mValues.push_front(inValue);
            found = mValues.begin();
        }
        mCurrent.store(&*found, std::memory_order_release);
    }

private:
    /// Shared by all: most owners soon set another.
    static const T& GetInitial() {
        static const T sInitial{};
        return sInitial;
    }

    std::forward_list<T> mValues;  // owner's thread only
    std::atomic<const T*> mCurrent;
};

}  // namespace vtb
