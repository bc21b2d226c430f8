/// How the executors end.
///
///   open       takes functions and runs them.
///   closed     takes none any more. Terminate also drops what has not started; the last reference, which is released
///              somewhere, drops nothing.
///   released   closed, without a reference, and functions still run or wait. What is needed for them stays as
///              ExecutorRemains, and is listed here.
///   gone       the last function has ended: the remains take themselves off the list.
///
/// WaitForReleasedExecutors, the last step of a shut-down, hurries the released ones and waits until all are gone.
#pragma once

#include <condition_variable>
#include <list>
#include <memory>
#include <mutex>
#include <thread>

namespace vidavad::threads {

class ExecutorRemains {
public:
    virtual ~ExecutorRemains() = default;
    /// Drops what would run later only, so that the rest comes to an end.
    virtual void Hurry() = 0;

private:
    friend class ReleasedExecutors;
    // Their place in the list, made with them: an executor can also be released when there is no memory left.
    std::list<std::shared_ptr<ExecutorRemains>> mPlace{1};
    bool mIsHurried = false;
};

/// The released executors of the process, and the last thread that ended.
class ReleasedExecutors {
public:
    void Add(std::shared_ptr<ExecutorRemains> inRemains);
    void Remove(const ExecutorRemains* inRemains);
    /// Called by a thread on its way out. Each joins the one before it, so that at most one waits to be joined.
    void Leave(std::thread inSelf);
    void WaitForAll();

private:
    std::mutex mLock;
    std::condition_variable mChanged;
    std::list<std::shared_ptr<ExecutorRemains>> mRemains;
    std::thread mLastThread;
};

}  // namespace vidavad::threads
