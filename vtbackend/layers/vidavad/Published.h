#pragma once

#include <atomic>
#include <memory>
#include <mutex>
#include <utility>
#include <vector>

namespace vidavad::threads {

/// A value that one side replaces while others read it, the render side too: readers are counted; they never wait,
/// allocate or free.
///
/// What has been replaced ends on the changing side, at the latest with the change after the next one that meets no
/// reader.
template <class T>
class Published {
public:
    /// The value as it was when reading began. Short-lived: what is replaced meanwhile stays in memory.
    class Reading {
    public:
        explicit Reading(const Published& inPublished) : mReaders(inPublished.mReaders) {
            ++mReaders;  // before the value is looked up: whoever replaces it looks at the two in the other order
            mValue = inPublished.mCurrent;
        }
        ~Reading() { --mReaders; }
        Reading(const Reading&) = delete;
        Reading& operator=(const Reading&) = delete;
        const T& operator*() const { return *mValue; }
        const T* operator->() const { return mValue; }

    private:
        std::atomic<int>& mReaders;
        const T* mValue;
    };

    explicit Published(T inValue = {})
        : mOwned(std::make_unique<const T>(std::move(inValue))), mCurrent(mOwned.get()) {}

    Reading Read() const { return Reading(*this); }

    /// Calls the function with a copy, which then takes the value's place. Others who change it wait meanwhile.
    template <class Function>
    void Change(Function inFunction) {
        const std::lock_guard lock(mLock);
        auto changed = std::make_unique<T>(*mOwned);
        inFunction(*changed);
        mReplaced.push_back(std::exchange(mOwned, std::move(changed)));
        mCurrent = mOwned.get();
        if (mReaders == 0) mReplaced.clear();
    }

private:
    std::mutex mLock;  ///< guards what is owned
    std::unique_ptr<const T> mOwned;
    std::vector<std::unique_ptr<const T>> mReplaced;
    std::atomic<const T*> mCurrent;
    mutable std::atomic<int> mReaders{0};
};

}  // namespace vidavad::threads
