#include "vtbackend/layers/vidavad/Config.h"
#include "vtbackend/layers/vidavad/Executors.h"
#include "vtbackend/layers/vidavad/Locks.h"
#include "vtbackend/layers/vidavad/WorkQueue.h"

#include <sys/timerfd.h>
#include <unistd.h>

#include <algorithm>

namespace vidavad::threads {

namespace {

/// The queue of one thread that runs its own loop, and what its adaptors share.
class EventLoop {
public:
    explicit EventLoop(std::uint32_t inThread)
        : mThread(inThread), mWake(::timerfd_create(CLOCK_MONOTONIC, TFD_NONBLOCK | TFD_CLOEXEC)) {}
    ~EventLoop() {
        if (mWake >= 0) ::close(mWake);
    }
    EventLoop(const EventLoop&) = delete;
    EventLoop& operator=(const EventLoop&) = delete;

    bool IsCallingThread() const { return mThread == GetCurrentThreadID(); }
    void AdoptCallingThread() { mThread = GetCurrentThreadID(); }
    int GetWakeDescriptor() const { return mWake; }

    WorkQueue::Owner Open() {
        const std::lock_guard lock(mLock);
        mOpen.push_back(++mOwnerCount);
        return mOwnerCount;
    }

    bool IsOpen(WorkQueue::Owner inOwner) {
        const std::lock_guard lock(mLock);
        return inOwner == kProcess || std::ranges::count(mOpen, inOwner) > 0;
    }

    bool HasOwner() {
        const std::lock_guard lock(mLock);
        return !mOpen.empty();
    }

    /// Ends posting for this owner; what it posted still runs.
    void Release(WorkQueue::Owner inOwner) {
        const std::lock_guard lock(mLock);
        std::erase(mOpen, inOwner);
    }

    void Terminate(WorkQueue::Owner inOwner) {
        WorkQueue::Works dropped;
        const std::lock_guard lock(mLock);
        std::erase(mOpen, inOwner);
        dropped = mQueue.TakeOwned(inOwner);
        mDrained.notify_all();
        SetWakeTime();
    }

    void Post(Function& ioFunction, std::uint32_t inDelay, WorkQueue::Owner inOwner) {
        const std::lock_guard lock(mLock);
        if (inOwner != kProcess && std::ranges::count(mOpen, inOwner) == 0) return;
        mQueue.Push(ioFunction, inDelay, inOwner);
        SetWakeTime();
    }

    void PostQuit() {
        const std::lock_guard lock(mLock);
        mQuit = true;
        SetWakeTime();
    }

    EventLoopAdaptor::Next PeekNext() {
        const std::lock_guard lock(mLock);
        if (mQueue.HasDue()) return EventLoopAdaptor::Next::kFunction;
        return mQuit ? EventLoopAdaptor::Next::kQuit : EventLoopAdaptor::Next::kNone;
    }

    /// Ends also when functions are posted faster than they run.
    void RunPending() {
        std::unique_lock lock(mLock);
        const WorkQueue::Place end = mQueue.GetEndOfDue();
        while (mQueue.HasUpTo(end)) CallNext(lock);
    }

    /// False when no function was due.
    bool RunNext() {
        std::unique_lock lock(mLock);
        const bool hasDue = mQueue.HasDue();
        if (hasDue) CallNext(lock);
        return hasDue;
    }

    /// Takes the quit mark, as the loop that ends by it does.
    void TakeQuit() {
        const std::lock_guard lock(mLock);
        mQuit = false;
        SetWakeTime();
    }

    void WaitUntilDrained(WorkQueue::Owner inOwner) {
        if (IsCallingThread()) return;
        std::unique_lock lock(mLock);
        mDrained.wait(lock, [&] { return !IsRunning(inOwner) && !mQueue.HasDue(inOwner); });
    }

    static constexpr WorkQueue::Owner kProcess = 0;

private:
    /// Whose function runs, on the stack of the loop that called it.
    struct Running {
        WorkQueue::Owner owner;
        const Running* outer;
    };

    /// The next function, without the lock.
    void CallNext(std::unique_lock<std::mutex>& ioLock) {
        WorkQueue::Work work = mQueue.TakeNext();
        SetWakeTime();
        const Running running{work.owner, mRunning};
        mRunning = &running;
        ioLock.unlock();
        threads::Run::Call(std::move(work.function), this);
        ioLock.lock();
        mRunning = running.outer;
        mDrained.notify_all();
    }

    bool IsRunning(WorkQueue::Owner inOwner) const {
        for (const Running* running = mRunning; running; running = running->outer)
            if (running->owner == inOwner) return true;
        return false;
    }

    /// Keeps the descriptor readable from the moment on at which something is due.
    void SetWakeTime() {
        const Clock::Nanoseconds now = Clock::Now();
        const Clock::Nanoseconds next = mQuit ? now : mQueue.NextDue();
        if (next == mWakeTime || (next <= now && mWakeTime <= now)) return;
        mWakeTime = next;
        itimerspec timer{};  // all zero: not readable
        if (next != Clock::kNever) {
            const Clock::Nanoseconds wait = next > now ? next - now : 1;
            timer.it_value.tv_sec = time_t(wait / 1'000'000'000);
            timer.it_value.tv_nsec = long(wait % 1'000'000'000);
        }
        ::timerfd_settime(mWake, 0, &timer, nullptr);
    }

    std::atomic<std::uint32_t> mThread;
    const int mWake;
    std::mutex mLock;
    std::condition_variable mDrained;
    WorkQueue mQueue;
    std::vector<WorkQueue::Owner> mOpen;  // adaptors that take functions
    const Running* mRunning = nullptr;    // more than one while a function runs the loop itself
    WorkQueue::Owner mOwnerCount = 0;
    Clock::Nanoseconds mWakeTime = Clock::kNever;
    bool mQuit = false;
};

/// The main thread's loop. It belongs to the process: made on first use, never destroyed.
const std::shared_ptr<EventLoop>& MainLoop() {
    static const auto* const loop = new std::shared_ptr<EventLoop>(new EventLoop(GetCurrentThreadID()));
    return *loop;
}

// Whoever loads the library is its main thread until a loop is adopted.
[[maybe_unused]] const auto& kMadeAtLoad = MainLoop();

class LoopAdaptor : public EventLoopAdaptor {
public:
    explicit LoopAdaptor(std::shared_ptr<EventLoop> inLoop) : mLoop(std::move(inLoop)), mOwner(mLoop->Open()) {}
    ~LoopAdaptor() override { mLoop->Release(mOwner); }

    void CallAsynchronously(Function inFunction, std::uint32_t inDelay) override {
        mLoop->Post(inFunction, inDelay, mOwner);
    }
    std::uint32_t GetThreadCount() const override { return 1; }
    bool IsCallingThread() const override { return mLoop->IsCallingThread(); }
    bool IsTerminated() const override { return !mLoop->IsOpen(mOwner); }
    void Terminate() override { mLoop->Terminate(mOwner); }
    void WaitUntilDrained() override { mLoop->WaitUntilDrained(mOwner); }

    void RunPending() override {
        VIDAVAD_INPUT_CONTRACT(IsCallingThread());
        mLoop->RunPending();
    }
    Next PeekNext() const override { return mLoop->PeekNext(); }
    void RunNext() override {
        VIDAVAD_INPUT_CONTRACT(IsCallingThread());
        if (!mLoop->RunNext()) mLoop->TakeQuit();
    }
    void PostQuit() override { mLoop->PostQuit(); }
    int GetWakeDescriptor() const override { return mLoop->GetWakeDescriptor(); }

private:
    const std::shared_ptr<EventLoop> mLoop;
    const WorkQueue::Owner mOwner;
};

}  // namespace

std::shared_ptr<EventLoopAdaptor> AdaptCurrentEventLoopAsExecutor(bool inIsMainThread) {
    if (inIsMainThread) MainLoop()->AdoptCallingThread();
    if (CurrentThreadIsMainThread()) return std::make_shared<LoopAdaptor>(MainLoop());
    return std::make_shared<LoopAdaptor>(std::make_shared<EventLoop>(GetCurrentThreadID()));
}

bool CurrentThreadIsMainThread() {
    return MainLoop()->IsCallingThread();
}

bool HasMainLoop() {
    return MainLoop()->HasOwner();
}

void AsyncCallFromMainThread(Function inFunction, std::uint32_t inDelay) {
    MainLoop()->Post(inFunction, inDelay, EventLoop::kProcess);
}

}  // namespace vidavad::threads
