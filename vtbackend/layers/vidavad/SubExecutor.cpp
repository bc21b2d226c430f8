// Executors on the threads of another.
#include "vtbackend/layers/vidavad/Executors.h"
#include "vtbackend/layers/vidavad/ProcessWide.h"
#include "vtbackend/layers/vidavad/ReleasedExecutors.h"
#include "vtbackend/layers/vidavad/WorkQueue.h"

#include <algorithm>

namespace vidavad::threads {

namespace {

/// A queue that runs at most mLimit of its functions at a time on the parent's threads.
///
/// Each post also posts a turn to the parent, with the same delay. A turn runs whatever is due first, which it may be a
/// moment later than the turn. One that finds the limit reached is left to those that run.
class SubQueue : public ExecutorRemains, public std::enable_shared_from_this<SubQueue> {
public:
    SubQueue(std::shared_ptr<AsyncExecutor> inParent, std::uint32_t inLimit)
        : mLimit(inLimit), mParent(std::move(inParent)) {}

    std::uint32_t GetThreadCount() const { return mLimit; }

    /// Throws when the parent does; the function is dropped then.
    void Post(Function& ioFunction, std::uint32_t inDelay) {
        const auto turn = std::make_shared<Turn>(shared_from_this());  // may end here, and not under the lock
        const std::lock_guard lock(mLock);
        if (mClosed) return;
        mParent->CallAsynchronously([turn] { turn->Take(); }, inDelay);
        turn->Await();
        mQueue.Push(ioFunction, inDelay);
    }

    bool IsTerminated() {
        const std::lock_guard lock(mLock);
        return mClosed;
    }

    void Terminate() {
        WorkQueue::Works dropped;
        std::unique_lock lock(mLock);
        mClosed = true;
        dropped = mQueue.TakeAll();
        mDrained.notify_all();
        LetGoWhenDone(lock);
    }

    void Release() {
        std::unique_lock lock(mLock);
        mClosed = mReleased = true;
        if (!IsDone()) utility::TheOne<ReleasedExecutors>().Add(shared_from_this());
        LetGoWhenDone(lock);
    }

    void Hurry() override {
        WorkQueue::Works dropped;
        std::unique_lock lock(mLock);
        dropped = mParent && OnlyCallerCanRun() ? mQueue.TakeAll() : mQueue.TakeLater();
        LetGoWhenDone(lock);
    }

    void WaitUntilDrained() {
        std::unique_lock lock(mLock);
        if (Run::IsInside(this) || (mParent && OnlyCallerCanRun())) return;
        mDrained.wait(lock, [&] { return mRunning == 0 && !mQueue.HasDue(); });
    }

private:
    /// Posted to the parent. When the parent drops it, nothing of this queue will run any more.
    class Turn {
    public:
        explicit Turn(std::shared_ptr<SubQueue> inQueue) : mQueue(std::move(inQueue)) {}
        ~Turn() {
            if (mIsAwaited) mQueue->Terminate();
        }
        Turn(const Turn&) = delete;
        Turn& operator=(const Turn&) = delete;
        void Await() { mIsAwaited = true; }  // under the queue's lock, which a turn takes first
        void Take() {
            mQueue->RunNext();
            mIsAwaited = false;
        }

    private:
        const std::shared_ptr<SubQueue> mQueue;
        bool mIsAwaited = false;
    };

    void RunNext() {
        std::unique_lock lock(mLock);
        ++mTurns;
        while (mTurns > 0 && mRunning < mLimit) {
            --mTurns;
            if (mQueue.IsEmpty()) continue;
            Function function = mQueue.TakeNext().function;
            ++mRunning;
            lock.unlock();
            Run::Call(std::move(function), this);
            lock.lock();
            --mRunning;
            mDrained.notify_all();
        }
        LetGoWhenDone(lock);
    }

    bool OnlyCallerCanRun() const { return mParent->GetThreadCount() == 1 && mParent->IsCallingThread(); }
    bool IsDone() const { return mQueue.IsEmpty() && mRunning == 0; }

    /// Lets a released queue release its parent after the last function. Called at the end of whatever can be the last
    /// step; gives the lock back then. Only after the parent is the queue itself struck off, so that
    /// WaitForReleasedExecutors never finds neither of them.
    void LetGoWhenDone(std::unique_lock<std::mutex>& ioLock) {
        if (!mReleased || !IsDone() || !mParent) return;
        std::shared_ptr<AsyncExecutor> parent = std::move(mParent);
        ioLock.unlock();
        parent.reset();
        utility::TheOne<ReleasedExecutors>().Remove(this);
    }

    const std::uint32_t mLimit;
    std::mutex mLock;
    std::condition_variable mDrained;
    WorkQueue mQueue;
    std::shared_ptr<AsyncExecutor> mParent;
    std::uint32_t mRunning = 0;
    std::uint32_t mTurns = 0;  // that have come, and no function has had
    bool mClosed = false, mReleased = false;
};

}  // namespace

std::shared_ptr<AsyncThreadedSubExecutor> CreateSubExecutor(std::shared_ptr<AsyncExecutor> inParent,
                                                            std::uint32_t inThreadCount) {
    return std::make_shared<ExecutorOver<AsyncThreadedSubExecutor, SubQueue>>(std::move(inParent),
                                                                              std::max(inThreadCount, 1u));
}

}  // namespace vidavad::threads
