#pragma once

#include <boost/thread/shared_mutex.hpp>

#include <mutex>

namespace vtb {

/// A shared mutex that gives a waiting writer the next turn. Boost's own lets a reader that comes again at once, as a
/// scan does after each block, pass the writer time and again.
class FairSharedMutex {
public:
    void lock() {
        const std::lock_guard turn(mTurn);
        mMutex.lock();
    }
    void unlock() { mMutex.unlock(); }

    void lock_shared() {
        { const std::lock_guard turn(mTurn); }
        mMutex.lock_shared();
    }
    bool try_lock_shared() {
        const std::unique_lock turn(mTurn, std::try_to_lock);
        return turn && mMutex.try_lock_shared();
    }
    void unlock_shared() { mMutex.unlock_shared(); }

private:
    std::mutex mTurn;  // a writer holds it while it waits
    boost::shared_mutex mMutex;
};

}  // namespace vtb
