#include "vtbackend/layers/vidavad/Executors.h"

#include "vtbackend/layers/vidavad/System.h"
#include "vtbackend/layers/vidavad/WorkQueue.h"

#include <boost/ref.hpp>

#include <algorithm>
#include <list>
#include <system_error>
#include <thread>

namespace vidavad::threads {

namespace {

constexpr std::uint32_t kIOThreadCount = 32;

/// The part of an executor that outlives its last reference until the posted functions have run.
class Remains {
public:
    virtual ~Remains() = default;
    /// Drops what would run later only, so that the rest comes to an end.
    virtual void Hurry() = 0;
};

/// The released executors that still have work, and the last thread that ended. Made on first use, never destroyed:
/// executors are released until the very end of the process.
class Released {
public:
    static Released& Instance() {
        static auto* const instance = new Released;
        return *instance;
    }

    void Add(std::shared_ptr<Remains> inRemains) {
        const std::lock_guard lock(mLock);
        mRemains.push_back(std::move(inRemains));
    }

    void Remove(const Remains* inRemains) {
        // Never the last reference: the caller runs inside the object.
        const std::lock_guard lock(mLock);
        std::erase_if(mRemains, [&](const auto& inEntry) { return inEntry.get() == inRemains; });
        mChanged.notify_all();
    }

    /// Called by a thread on its way out. Each joins the one before it, so that at most one waits to be joined.
    void Leave(std::thread inSelf) {
        {
            const std::lock_guard lock(mLock);
            std::swap(mLastThread, inSelf);
        }
        if (inSelf.joinable()) inSelf.join();
    }

    void WaitForAll() {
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

private:
    std::mutex mLock;
    std::condition_variable mChanged;
    std::vector<std::shared_ptr<Remains>> mRemains;
    std::thread mLastThread;
};

/// Threads over one queue. They are started when work finds none idle, and end once the pool is closed and empty.
///
/// While the queue holds anything, some thread looks after its front: it is about to take it, or sleeps until it is
/// due, or every thread that the pool may have is busy. Whoever takes the front passes that duty on (Attend).
class ThreadPool : public Remains, public std::enable_shared_from_this<ThreadPool> {
public:
    explicit ThreadPool(std::uint32_t inThreadCount) : mThreadCount(inThreadCount) {}

    std::uint32_t GetThreadCount() const { return mThreadCount; }

    void Post(Function& ioFunction, std::uint32_t inDelay) {
        const std::lock_guard lock(mLock);
        if (mClosed) return;
        const Clock::Nanoseconds front = mQueue.NextDue();
        mQueue.Push(std::move(ioFunction), inDelay);
        if (mQueue.NextDue() < front) Attend();
    }

    bool IsTerminated() {
        const std::lock_guard lock(mLock);
        return mClosed;
    }

    void Terminate() {
        std::vector<WorkQueue::Work> dropped;
        const std::lock_guard lock(mLock);
        dropped = mQueue.TakeAll();
        Close();
    }

    void Release() {
        const std::lock_guard lock(mLock);
        Close();
        if (!mThreads.empty()) Released::Instance().Add(shared_from_this());
    }

    void Hurry() override {
        std::vector<WorkQueue::Work> dropped;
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
        const auto self = mThreads.emplace(mThreads.end());
        try {
            *self = std::thread([pool = shared_from_this(), self] { pool->RunThread(self); });
        } catch (const std::system_error&) {
            mThreads.erase(self);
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
        Released::Instance().Leave(std::move(self));
        lock.lock();
        mThreads.erase(inSelf);  // only now: while it is listed, WaitForReleasedExecutors waits
        const bool isLast = mThreads.empty();
        lock.unlock();
        if (isLast) Released::Instance().Remove(this);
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

/// The reference that callers hold. Its end lets the pool finish by itself.
class ThreadedExecutor : public AsyncThreadedExecutor {
public:
    explicit ThreadedExecutor(std::uint32_t inThreadCount) : mPool(std::make_shared<ThreadPool>(inThreadCount)) {}
    ~ThreadedExecutor() override { mPool->Release(); }

    void CallAsynchronously(Function inFunction, std::uint32_t inDelay) override { mPool->Post(inFunction, inDelay); }
    std::uint32_t GetThreadCount() const override { return mPool->GetThreadCount(); }
    bool IsCallingThread() const override { return Run::IsInside(mPool.get()); }
    bool IsTerminated() const override { return mPool->IsTerminated(); }
    void Terminate() override { mPool->Terminate(); }
    void WaitUntilDrained() override { mPool->WaitUntilDrained(); }

private:
    const std::shared_ptr<ThreadPool> mPool;
};

/// A queue that runs at most mLimit of its functions at a time on the parent's threads.
///
/// Each post also posts a turn to the parent, with the same delay. A turn runs whatever is due first; one that finds
/// the limit reached leaves its function to the turns that run, which look for more when they end.
class SubQueue : public Remains, public std::enable_shared_from_this<SubQueue> {
public:
    SubQueue(std::shared_ptr<AsyncExecutor> inParent, std::uint32_t inLimit)
        : mLimit(inLimit), mParent(std::move(inParent)) {}

    std::uint32_t GetLimit() const { return mLimit; }

    void Post(Function& ioFunction, std::uint32_t inDelay) {
        {
            const std::lock_guard lock(mLock);
            if (mClosed) return;
            mQueue.Push(std::move(ioFunction), inDelay);
        }
        PostTurn(inDelay);
    }

    bool IsTerminated() {
        const std::lock_guard lock(mLock);
        return mClosed;
    }

    void Terminate() {
        std::vector<WorkQueue::Work> dropped;
        std::unique_lock lock(mLock);
        mClosed = true;
        dropped = mQueue.TakeAll();
        mDrained.notify_all();
        LetGoWhenDone(lock);
    }

    void Release() {
        std::unique_lock lock(mLock);
        mClosed = mReleased = true;
        if (!IsDone()) Released::Instance().Add(shared_from_this());
        LetGoWhenDone(lock);
    }

    void Hurry() override {
        std::vector<WorkQueue::Work> dropped;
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

    private:
        std::shared_ptr<SubQueue> mQueue;
    };

    /// Called without the lock. The parent is there as long as the caller holds the executor or mPosting counts it.
    void PostTurn(std::uint32_t inDelay) {
        mParent->CallAsynchronously([turn = std::make_shared<Turn>(shared_from_this())] { turn->Take(); }, inDelay);
    }

    void RunNext() {
        std::unique_lock lock(mLock);
        if (mRunning == mLimit || !mQueue.HasDue()) return;
        Function function = mQueue.TakeNext().function;
        ++mRunning;
        lock.unlock();
        Run::Call(std::move(function), this);
        lock.lock();
        --mRunning;
        mDrained.notify_all();
        if (mQueue.HasDue()) {
            ++mPosting;
            lock.unlock();
            PostTurn(0);
            lock.lock();
            --mPosting;
        }
        LetGoWhenDone(lock);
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
        Released::Instance().Remove(this);
    }

    const std::uint32_t mLimit;
    std::mutex mLock;
    std::condition_variable mDrained;
    WorkQueue mQueue;
    std::shared_ptr<AsyncExecutor> mParent;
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

/// Runs of one task, shared out between the caller and the threads that come to help.
class SharedRuns {
public:
    SharedRuns(const Function& inTask, std::uint32_t inRuns) : mTask(inTask), mLeft(inRuns), mUnfinished(inRuns) {}

    void Help() {
        // A late helper finds no run left and so never touches the task, which is gone by then.
        std::unique_lock lock(mLock);
        while (mLeft > 0) {
            --mLeft;
            lock.unlock();
            Run::Call(boost::ref(mTask), this);
            lock.lock();
            if (--mUnfinished == 0) mFinished.notify_all();
        }
    }

    void WaitForAll() {
        std::unique_lock lock(mLock);
        mFinished.wait(lock, [&] { return mUnfinished == 0; });
    }

private:
    const Function& mTask;
    std::mutex mLock;
    std::condition_variable mFinished;
    std::uint32_t mLeft, mUnfinished;
};

/// The threads behind ExecuteCPUBoundTaskOnAllProcessors, made on first use and again after a shut-down.
class Helpers {
public:
    static Helpers& Instance() {
        static auto* const instance = new Helpers;
        return *instance;
    }

    std::shared_ptr<AsyncThreadedExecutor> Get() {
        const std::lock_guard lock(mLock);
        if (!mExecutor) mExecutor = CreateCPUBoundExecutor();
        return mExecutor;
    }

    void Release() {
        std::shared_ptr<AsyncThreadedExecutor> released;
        const std::lock_guard lock(mLock);
        released.swap(mExecutor);
    }

private:
    std::mutex mLock;
    std::shared_ptr<AsyncThreadedExecutor> mExecutor;
};

}  // namespace

std::shared_ptr<AsyncThreadedExecutor> CreateCPUBoundExecutor() {
    return std::make_shared<ThreadedExecutor>(utility::CPUCount());
}

std::shared_ptr<AsyncThreadedExecutor> CreateIOBoundExecutor() {
    return std::make_shared<ThreadedExecutor>(kIOThreadCount);
}

std::shared_ptr<AsyncThreadedSubExecutor> CreateSubExecutor(std::shared_ptr<AsyncExecutor> inParent,
                                                            std::uint32_t inThreadCount) {
    return std::make_shared<SubExecutor>(std::move(inParent), std::max(inThreadCount, 1u));
}

void ExecuteCPUBoundTaskOnAllProcessors(const Function& inTask, std::uint32_t inRuns) {
    const auto runs = std::make_shared<SharedRuns>(inTask, inRuns);
    if (inRuns > 1) {
        const auto helpers = Helpers::Instance().Get();
        for (std::uint32_t i = std::min(inRuns - 1, helpers->GetThreadCount()); i > 0; --i)
            helpers->CallAsynchronously([runs] { runs->Help(); });
    }
    runs->Help();
    runs->WaitForAll();
}

void WaitForReleasedExecutors() {
    Helpers::Instance().Release();
    Released::Instance().WaitForAll();
}

}  // namespace vidavad::threads
