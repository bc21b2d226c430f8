#include "vtbackend/layers/vidavad/ReleasedExecutors.h"

#include <algorithm>
#include <utility>

namespace vidavad::threads {

void ReleasedExecutors::Add(std::shared_ptr<ExecutorRemains> inRemains) {
    const std::lock_guard lock(mLock);
    auto& place = inRemains->mPlace;
    place.front() = std::move(inRemains);
    mRemains.splice(mRemains.end(), place);
    mChanged.notify_all();
}

void ReleasedExecutors::Remove(const ExecutorRemains* inRemains) {
    // Never the last reference: the caller runs inside the object.
    const std::lock_guard lock(mLock);
    std::erase_if(mRemains, [&](const auto& inEntry) { return inEntry.get() == inRemains; });
    mChanged.notify_all();
}

void ReleasedExecutors::Leave(std::thread inSelf) {
    {
        const std::lock_guard lock(mLock);
        std::swap(mLastThread, inSelf);
    }
    if (inSelf.joinable()) inSelf.join();
}

void ReleasedExecutors::WaitForAll() {
    std::unique_lock lock(mLock);
    while (!mRemains.empty()) {
        const auto next = std::ranges::find_if(mRemains, [](const auto& inEntry) { return !inEntry->mIsHurried; });
        if (next == mRemains.end()) {
            mChanged.wait(lock);
            continue;
        }
        const auto remains = *next;
        remains->mIsHurried = true;
        lock.unlock();
        remains->Hurry();
        lock.lock();
    }
    std::thread last = std::move(mLastThread);
    lock.unlock();
    if (last.joinable()) last.join();
}

}  // namespace vidavad::threads
