// Executors on the threads of another.
#include "vtbackend/layers/vidavad/Executors.h"
#include "vtbackend/layers/vidavad/ReleasedExecutors.h"
#include "vtbackend/layers/vidavad/WorkQueue.h"

#include <algorithm>
#include <exception>

namespace vidavad::threads {

namespace {

/// A queue that runs at most mLimit of its functions at a time on the parent's threads.
///
/// Each post also posts a turn to the parent, with the same delay. A turn runs whatever is due first; one that finds
/// the limit reached leaves its function to the turns that run, which look for more when they end.
class SubQueue : public ExecutorRemains, public std::enable_shared_from_this<SubQueue> {
public:
    SubQueue(std::shared_ptr<AsyncExecutor> inParent, std::uint32_t inLimit)
        : mLimit(inLimit), mParent(std::move(inParent)) {}

    std::uint32_t GetLimit() const { return mLimit; }

    /// Throws when the parent does; the function is dropped then.
    void Post(Function& ioFunction, std::uint32_t inDelay) {
        WorkQueue::Owner post = 0;
        {
            const std::lock_guard lock(mLock);
            if (mClosed) return;
            post = ++mPostCount;
            mQueue.Push(ioFunction, inDelay, post);
        }
        try {
            PostTurn(inDelay);
        } catch (...) {
            if (Withdraw(post)) throw;
        }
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
        if (!IsDone()) ReleasedExecutors::Instance().Add(shared_from_this());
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
            if (mQueue) mQueue->Terminate();
        }
        Turn(const Turn&) = delete;
        Turn& operator=(const Turn&) = delete;
        void Take() { std::exchange(mQueue, nullptr)->RunNext(); }
        void Forget() { mQueue = nullptr; }

    private:
        std::shared_ptr<SubQueue> mQueue;
    };

    /// Called without the lock. The parent is there as long as the caller holds the executor or mPosting counts it.
    void PostTurn(std::uint32_t inDelay) {
        const auto turn = std::make_shared<Turn>(shared_from_this());
        try {
            mParent->CallAsynchronously([turn] { turn->Take(); }, inDelay);
        } catch (...) {
            turn->Forget();  // the parent may have a thread for the next one
            throw;
        }
    }

    /// False when the turn of another post has taken the function already.
    bool Withdraw(WorkQueue::Owner inPost) {
        WorkQueue::Works dropped;
        const std::lock_guard lock(mLock);
        dropped = mQueue.TakeOwned(inPost);
        mDrained.notify_all();
        return !dropped.empty();
    }

    void RunNext() {
        std::unique_lock lock(mLock);
        while (mRunning < mLimit && mQueue.HasDue()) {
            Function function = mQueue.TakeNext().function;
            ++mRunning;
            lock.unlock();
            Run::Call(std::move(function), this);
            lock.lock();
            --mRunning;
            mDrained.notify_all();
            if (mQueue.HasDue() && PassOn(lock)) break;
        }
        LetGoWhenDone(lock);
    }

    /// What is left waits for its turn among the parent's work. False when there is no memory for that.
    bool PassOn(std::unique_lock<std::mutex>& ioLock) {
        bool isPosted = true;
        ++mPosting;
        ioLock.unlock();
        try {
            PostTurn(0);
        } catch (const std::exception&) {
            isPosted = false;
        }
        ioLock.lock();
        --mPosting;
        return isPosted;
    }

    bool OnlyCallerCanRun() const { return mParent->GetThreadCount() == 1 && mParent->IsCallingThread(); }
    bool IsDone() const { return mQueue.IsEmpty() && mRunning == 0 && mPosting == 0; }

    /// Lets a released queue release its parent after the last function. Called at the end of whatever can be the last
    /// step; gives the lock back then. Only after the parent is the queue itself struck off, so that
    /// WaitForReleasedExecutors never finds neither of them.
    void LetGoWhenDone(std::unique_lock<std::mutex>& ioLock) {
        if (!mReleased || !IsDone() || !mParent) return;
        std::shared_ptr<AsyncExecutor> parent = std::move(mParent);
        ioLock.unlock();
        parent.reset();
        ReleasedExecutors::Instance().Remove(this);
    }

    const std::uint32_t mLimit;
    std::mutex mLock;
    std::condition_variable mDrained;
    WorkQueue mQueue;
    std::shared_ptr<AsyncExecutor> mParent;
    WorkQueue::Owner mPostCount = 0;
    std::uint32_t mRunning = 0, mPosting = 0;
    bool mClosed = false, mReleased = false;
};

class SubExecutor : public AsyncThreadedSubExecutor {
public:
    SubExecutor(std::shared_ptr<AsyncExecutor> inParent, std::uint32_t inThreadCount)
        : mQueue(std::make_shared<SubQueue>(std::move(inParent), inThreadCount)) {}
    ~SubExecutor() override { mQueue->Release(); }

    void CallAsynchronously(Function inFunction, std::uint32_t inDelay) override { mQueue->Post(inFunction, inDelay); }
    std::uint32_t GetThreadCount() const override { return mQueue->GetLimit(); }
    bool IsCallingThread() const override { return Run::IsInside(mQueue.get()); }
    bool IsTerminated() const override { return mQueue->IsTerminated(); }
    void Terminate() override { mQueue->Terminate(); }
    void WaitUntilDrained() override { mQueue->WaitUntilDrained(); }

private:
    const std::shared_ptr<SubQueue> mQueue;
};

}  // namespace

std::shared_ptr<AsyncThreadedSubExecutor> CreateSubExecutor(std::shared_ptr<AsyncExecutor> inParent,
                                                            std::uint32_t inThreadCount) {
    return std::make_shared<SubExecutor>(std::move(inParent), std::max(inThreadCount, 1u));
}

}  // namespace vidavad::threads
