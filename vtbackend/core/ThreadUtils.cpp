#include "vtbackend/core/ThreadUtils.h"

#include "vtbackend/layers/vidavad/Locks.h"
#include "vtbackend/layers/vidavad/WorkQueue.h"

#include <chrono>
#include <exception>
#include <future>
#include <mutex>
#include <thread>
#include <utility>
#include <vector>

namespace vtb::ThreadUtils {

namespace {

using vidavad::threads::AsyncThreadedExecutor;
using vidavad::threads::EventLoopAdaptor;

/// Callers take references of their own, so that an executor released meanwhile lives through their call.
/// Made on first use, never destroyed: workers ask until the process ends.
class Executors {
public:
    static Executors& Instance() {
        static auto* const instance = new Executors;
        return *instance;
    }

    template <class Executor>
    std::shared_ptr<Executor> Get(std::shared_ptr<Executor> Executors::*inMember) {
        const std::lock_guard lock(mLock);
        return this->*inMember;
    }

    template <class Executor>
    std::shared_ptr<Executor> Exchange(std::shared_ptr<Executor> Executors::*inMember,
                                       std::shared_ptr<Executor> inNew) {
        const std::lock_guard lock(mLock);
        std::swap(this->*inMember, inNew);
        return inNew;
    }

    /// GetUIThreadExecutor hands out plain pointers, so no adaptor is ever destroyed.
    void KeepForEver(std::shared_ptr<EventLoopAdaptor> inAdaptor) {
        const std::lock_guard lock(mLock);
        mKept.push_back(std::move(inAdaptor));
    }

    /// The loop itself, which turns also when nothing can be posted through its adaptor any more. Null before the
    /// first start.
    std::shared_ptr<EventLoopAdaptor> GetLoop() {
        const std::lock_guard lock(mLock);
        return mKept.empty() ? nullptr : mKept.back();
    }

    std::shared_ptr<EventLoopAdaptor> mUIThread;
    std::shared_ptr<AsyncThreadedExecutor> mCPUBound, mIOBound;
    std::atomic<std::uint32_t> mMainThreadID{0};

private:
    std::mutex mLock;  // guards every pointer above; nothing is called under it
    std::vector<std::shared_ptr<EventLoopAdaptor>> mKept;
};

/// A function that runs in any case. When the shut-down closes the loop between the decision to post it and its turn,
/// it runs where the loop throws it away: callers may wait for it.
class CertainCall {
public:
    explicit CertainCall(Function inFunction) : mFunction(std::move(inFunction)) {}
    ~CertainCall() {
        if (mFunction) vidavad::threads::Run::Call(std::move(mFunction), this);
    }
    CertainCall(const CertainCall&) = delete;
    CertainCall& operator=(const CertainCall&) = delete;
    void Make() { std::exchange(mFunction, {})(); }

private:
    Function mFunction;
};

std::shared_ptr<EventLoopAdaptor> GetUIThread() {
    return Executors::Instance().Get(&Executors::mUIThread);
}

void SetUIThread(std::shared_ptr<EventLoopAdaptor> inAdaptor) {
    if (const auto earlier = Executors::Instance().Exchange(&Executors::mUIThread, std::move(inAdaptor)))
        earlier->Terminate();
}

void Post(std::shared_ptr<AsyncThreadedExecutor> Executors::*inMember, const Function& inFunction) {
    if (const auto executor = Executors::Instance().Get(inMember)) executor->CallAsynchronously(inFunction);
}

/// Waits until the functions have ended, since what they use may be stopped next. Those that begin later, from a caller
/// that is just about to post, are rare enough for the end of the shut-down to wait for them.
void Release(std::shared_ptr<AsyncThreadedExecutor> Executors::*inMember) {
    const auto executor = Executors::Instance().Exchange(inMember, {});
    if (!executor) return;
    try {
        const auto drained = std::async(std::launch::async, [&] { executor->WaitUntilDrained(); });
        WaitUntil([&] { return drained.wait_for(std::chrono::seconds(0)) == std::future_status::ready; });
    } catch (const std::exception&) {  // no memory for another thread
        executor->WaitUntilDrained();
    }
}

std::uint32_t CountThreads(std::shared_ptr<AsyncThreadedExecutor> Executors::*inMember) {
    const auto executor = Executors::Instance().Get(inMember);
    return executor ? executor->GetThreadCount() : 0;
}

}  // namespace

void Initialize() {
    auto& executors = Executors::Instance();
    const auto adaptor = vidavad::threads::AdaptCurrentEventLoopAsExecutor(true);
    executors.KeepForEver(adaptor);
    SetUIThread(adaptor);
    executors.mMainThreadID = vidavad::threads::GetCurrentThreadID();
    executors.Exchange(&Executors::mCPUBound, vidavad::threads::CreateCPUBoundExecutor());
    executors.Exchange(&Executors::mIOBound, vidavad::threads::CreateIOBoundExecutor());
}

void Terminate() {
    FlushUIThreadExecutor();
    SetUIThread(nullptr);  // first: nobody below waits for this thread any more
    Release(&Executors::mCPUBound);
    Release(&Executors::mIOBound);
    Executors::Instance().mMainThreadID = 0;
}

void CallAsynchronously(const Function& inFunction) {
    Post(&Executors::mCPUBound, inFunction);
}

void CallIOAsynchronously(const Function& inFunction) {
    Post(&Executors::mIOBound, inFunction);
}

void CallFunctionOnUIThread(const Function& inFunction, bool inAlwaysPost) {
    const auto executor = GetUIThread();
    if (inAlwaysPost) {
        if (executor) executor->CallAsynchronously(inFunction);
    } else if (!executor || executor->IsCallingThread()) {
        inFunction();
    } else {
        executor->CallAsynchronously([call = std::make_shared<CertainCall>(inFunction)] { call->Make(); });
    }
}

bool IsCallingThreadUIThread() {
    const auto executor = GetUIThread();
    return executor && executor->IsCallingThread();
}

bool CurrentThreadIDIsMainThreadID() {
    return GetMainThreadID() == vidavad::threads::GetCurrentThreadID();
}

std::uint32_t GetMainThreadID() {
    return Executors::Instance().mMainThreadID;
}

EventLoopAdaptor* GetUIThreadExecutor() {
    return GetUIThread().get();
}

std::uint32_t GetCPUBoundExecutorThreadCount() {
    return CountThreads(&Executors::mCPUBound);
}

std::uint32_t GetIOBoundExecutorThreadCount() {
    return CountThreads(&Executors::mIOBound);
}

void FlushUIThreadExecutor() {
    if (const auto executor = GetUIThread(); executor && executor->IsCallingThread()) executor->RunPending();
}

void WaitUntil(const std::function<bool()>& inIsDone) {
    const auto loop = Executors::Instance().GetLoop();
    const bool isLoopHere = loop && loop->IsCallingThread();
    while (!inIsDone()) {
        if (isLoopHere) loop->RunPending();
        std::this_thread::sleep_for(std::chrono::milliseconds(1));
    }
}

void SynchronousWrapper::Execute(EventLoopAdaptor* inExecutor) {
    if (!inExecutor || inExecutor->IsCallingThread()) {
        mFunction();
        return;
    }
    mGate.Close();
    // Goes with the posted function, whichever way that ends. After it the caller may destroy function and gate.
    std::shared_ptr<void> opener(nullptr, [&gate = mGate](void*) { gate.Open(); });
    inExecutor->CallAsynchronously([&function = mFunction, opener = std::move(opener)] { function(); });
    mGate.PassThrough(-1);
}

}  // namespace vtb::ThreadUtils
