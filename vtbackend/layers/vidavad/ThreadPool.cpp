// Executors with threads of their own.
#include "vtbackend/layers/vidavad/Executors.h"
#include "vtbackend/layers/vidavad/ProcessWide.h"
#include "vtbackend/layers/vidavad/ReleasedExecutors.h"
#include "vtbackend/layers/vidavad/System.h"
#include "vtbackend/layers/vidavad/WorkQueue.h"

#include <exception>
#include <list>

namespace vidavad::threads {

namespace {

constexpr std::uint32_t kIOThreadCount = 32;

/// Threads over one queue. They are started when work finds none idle, and end once the pool is closed and empty.
///
/// While the queue holds anything, some thread looks after its front: it is about to take it, or sleeps until it is
/// due, or every thread that the pool may have is busy. Whoever takes the front passes that duty on (Attend).
class ThreadPool : public ExecutorRemains, public std::enable_shared_from_this<ThreadPool> {
public:
    explicit ThreadPool(std::uint32_t inThreadCount) : mThreadCount(inThreadCount) {}

    std::uint32_t GetThreadCount() const { return mThreadCount; }

    /// Throws when not even a first thread can be started; the function is dropped then.
    void Post(Function& ioFunction, std::uint32_t inDelay) {
        WorkQueue::Works dropped;
        const std::lock_guard lock(mLock);
        if (mClosed) return;
        const Clock::Nanoseconds front = mQueue.NextDue();
        mQueue.Push(ioFunction, inDelay);
        try {
            if (mQueue.NextDue() < front) Attend();
        } catch (...) {
            dropped = mQueue.TakeAll();  // only this one: without a thread the queue was empty
            throw;
        }
    }

    bool IsTerminated() {
        const std::lock_guard lock(mLock);
        return mClosed;
    }

    void Terminate() {
        WorkQueue::Works dropped;
        const std::lock_guard lock(mLock);
        dropped = mQueue.TakeAll();
        Close();
    }

    void Release() {
        const std::lock_guard lock(mLock);
        Close();
        if (!mThreads.empty()) utility::TheOne<ReleasedExecutors>().Add(shared_from_this());
    }

    void Hurry() override {
        WorkQueue::Works dropped;
        const std::lock_guard lock(mLock);
        dropped = mQueue.TakeLater();
        mWork.notify_all();
    }

    void WaitUntilDrained() {
        if (Run::IsInside(this)) return;
        std::unique_lock lock(mLock);
        mDrained.wait(lock, [&] { return mRunning == 0 && !mQueue.HasDue(); });
    }

private:
    void Close() {
        mClosed = true;
        mWork.notify_all();
        mDrained.notify_all();
    }

    void Attend() {
        if (mQueue.IsEmpty()) return;
        if (mIdle > 0)
            mWork.notify_one();
        else if (mThreads.size() < mThreadCount)
            StartThread();
    }

    void StartThread() {
        try {
            std::list<std::thread> started(1);
            const auto self = started.begin();
            *self = std::thread([pool = shared_from_this(), self] { pool->RunThread(self); });
            mThreads.splice(mThreads.end(), started);
        } catch (const std::exception&) {
            if (mThreads.empty()) throw;  // else the threads that exist do the work
        }
    }

    void RunThread(std::list<std::thread>::iterator inSelf) {
        std::unique_lock lock(mLock);
        while (WaitForWork(lock)) {
            Function function = mQueue.TakeNext().function;
            ++mRunning;
            Attend();
            lock.unlock();
            Run::Call(std::move(function), this);
            lock.lock();
            if (--mRunning == 0) mDrained.notify_all();
        }
        std::thread self = std::move(*inSelf);
        lock.unlock();
        utility::TheOne<ReleasedExecutors>().Leave(std::move(self));
        lock.lock();
        mThreads.erase(inSelf);  // only now: while it is listed, WaitForReleasedExecutors waits
        const bool isLast = mThreads.empty();
        lock.unlock();
        if (isLast) utility::TheOne<ReleasedExecutors>().Remove(this);
    }

    /// True when a function is due, false when none will come any more.
    bool WaitForWork(std::unique_lock<std::mutex>& ioLock) {
        while (!mQueue.HasDue()) {
            if (mClosed && mQueue.IsEmpty()) return false;
            ++mIdle;
            Clock::WaitUntil(mWork, ioLock, mQueue.NextDue());
            --mIdle;
        }
        return true;
    }

    const std::uint32_t mThreadCount;
    std::mutex mLock;
    std::condition_variable mWork, mDrained;
    WorkQueue mQueue;
    std::list<std::thread> mThreads;
    std::uint32_t mIdle = 0, mRunning = 0;
    bool mClosed = false;
};

using ThreadedExecutor = ExecutorOver<AsyncThreadedExecutor, ThreadPool>;

}  // namespace

std::shared_ptr<AsyncThreadedExecutor> CreateCPUBoundExecutor() {
    return std::make_shared<ThreadedExecutor>(utility::CPUCount());
}

std::shared_ptr<AsyncThreadedExecutor> CreateIOBoundExecutor() {
    return std::make_shared<ThreadedExecutor>(kIOThreadCount);
}

}  // namespace vidavad::threads
