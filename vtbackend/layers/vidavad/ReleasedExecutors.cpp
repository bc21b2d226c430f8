#include "vtbackend/layers/vidavad/ReleasedExecutors.h"

#include <utility>

namespace vidavad::threads {

ReleasedExecutors& ReleasedExecutors::Instance() {
    static auto* const instance = new ReleasedExecutors;
    return *instance;
}

void ReleasedExecutors::Add(std::shared_ptr<ExecutorRemains> inRemains) {
    const std::lock_guard lock(mLock);
    mRemains.push_back(std::move(inRemains));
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
        const auto remains = mRemains;
        lock.unlock();
        for (const auto& remain : remains) remain->Hurry();
        lock.lock();
        mChanged.wait(lock, [&] { return mRemains != remains; });
    }
    std::thread last = std::move(mLastThread);
    lock.unlock();
    if (last.joinable()) last.join();
}

}  // namespace vidavad::threads
