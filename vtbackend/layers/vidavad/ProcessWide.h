/// What the process has one of.
#pragma once

#include <mutex>
#include <utility>

namespace vidavad::utility {

/// Made on first use and never destroyed: much of it is used while the program loads, and until it is gone.
template <class T>
T& TheOne() {
    static T& sOne = *new T;
    return sOne;
}

/// A value that any thread may ask for and replace.
template <class T>
class Replaceable {
public:
    T Get() const {
        const std::lock_guard lock(mLock);
        return mValue;
    }
    /// The old value ends without the lock.
    void Set(T inValue) {
        const std::lock_guard lock(mLock);
        std::swap(mValue, inValue);
    }

private:
    mutable std::mutex mLock;
    T mValue{};
};

}  // namespace vidavad::utility
