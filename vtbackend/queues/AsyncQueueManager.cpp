#include "vtbackend/queues/AsyncQueueManager.h"

#include "vtbackend/AudioFileSubSystem/Drive.h"
#include "vtbackend/core/ThreadUtils.h"
#include "vtbackend/layers/vidavad/Config.h"
#include "vtbackend/layers/vidavad/Debug.h"
#include "vtbackend/layers/vidavad/Executors.h"
#include "vtbackend/layers/vidavad/Locks.h"
#include "vtbackend/layers/vidavad/System.h"
#include "vtbackend/queues/AsyncOperation.h"

#include <algorithm>
#include <array>
#include <chrono>
#include <list>
#include <utility>
#include <vector>

namespace vtb::AsyncQueueManager {

namespace {

using OperationPtr = boost::intrusive_ptr<AsyncOperation>;
using Executor = vidavad::threads::AsyncThreadedExecutor;
using vidavad::UTF16StringStream;
using Time = std::chrono::steady_clock::time_point;

/// Nothing of an operation is called under the lock but its getters.
struct OperationQueue {
    explicit OperationQueue(const char* inPageName) : pageName(inPageName) {}

    const char* const pageName;
    vidavad::threads::CheckedMutex mutex;
    std::shared_ptr<Executor> executor VT_GUARDED_BY(mutex);  // while there is none, nothing starts
    unsigned places VT_GUARDED_BY(mutex) = 0;
    std::list<OperationPtr> pending VT_GUARDED_BY(mutex);            // in the order in which they start
    std::vector<OperationPtr> running VT_GUARDED_BY(mutex);          // in their places
    std::vector<const AsyncOperation*> atWork VT_GUARDED_BY(mutex);  // on threads for which the end of the engine waits
};

struct State {
    std::array<OperationQueue, 3> queues{OperationQueue("vtb.AsyncQueueManager (General Thread Queue)"),
                                         OperationQueue("vtb.AsyncQueueManager (I/O Bound Thread Queue)"),
                                         OperationQueue("vtb.AsyncQueueManager (Preview Thread Queue)")};
    std::atomic<unsigned> threadCount{0};
};

/// Never destroyed: operations left at the end would release documents after the parts that those need.
State& GetState() {
    static auto* const state = new State;
    return *state;
}

void RemovePending(const OperationPtr& inOperation) {
    for (OperationQueue& queue : GetState().queues) {
        const vidavad::threads::ScLock lock(queue.mutex);
        queue.pending.remove(inOperation);
    }
}

/// Of equal ones: the same operation may have been queued twice. False when there was none.
template <class List, class Value>
bool EraseOne(List& ioList, const Value& inValue) {
    const auto place = std::ranges::find(ioList, inValue);
    if (place == ioList.end()) return false;
    ioList.erase(place);
    return true;
}

/// With a thread for each place, or more.
std::shared_ptr<Executor> MakeExecutor(const OperationQueue& inQueue) {
    using namespace vidavad::threads;
    return &inQueue == &GetState().queues[General] ? CreateCPUBoundExecutor() : CreateIOBoundExecutor();
}

/// False when it had none. What is left behind keeps its thread, and finds out when its drive is awake.
bool LeavePlace(OperationQueue& ioQueue, const OperationPtr& inOperation) {
    const vidavad::threads::ScLock lock(ioQueue.mutex);
    if (inOperation->IsLeftBehind()) {
        EraseOne(ioQueue.atWork, inOperation.get());
        if (ioQueue.executor) ioQueue.executor = MakeExecutor(ioQueue);
    }
    return EraseOne(ioQueue.running, inOperation);
}

/// What the executor runs, which it keeps alive. Thrown away at shut-down instead, the operation ends as cancelled.
class Start {
public:
    Start(OperationQueue& ioQueue, OperationPtr inOperation, std::shared_ptr<Executor> inExecutor)
        : mQueue(ioQueue), mOperation(std::move(inOperation)), mExecutor(std::move(inExecutor)) {
        const vidavad::threads::ScLock lock(mQueue.mutex);
        mQueue.atWork.push_back(mOperation.get());
    }
    ~Start() {
        const AsyncOperation* const operation = mOperation.get();
        if (!mIsCalled) mOperation->Cancel();
        mOperation.reset();  // maybe with the documents that it has read
        const vidavad::threads::ScLock lock(mQueue.mutex);
        EraseOne(mQueue.atWork, operation);
    }
    Start(const Start&) = delete;
    Start& operator=(const Start&) = delete;

    void Call() {
        mIsCalled = true;
        mOperation->ProcessStart(false);
    }

private:
    OperationQueue& mQueue;
    OperationPtr mOperation;
    const std::shared_ptr<Executor> mExecutor;
    bool mIsCalled = false;
};

struct Next {
    OperationPtr operation;
    std::shared_ptr<Executor> executor;
};

/// Moves the next operation into a free place. Null when there is none, or no place.
Next TakeNext(OperationQueue& ioQueue) {
    const vidavad::threads::ScLock lock(ioQueue.mutex);
    if (!ioQueue.executor || ioQueue.pending.empty()) return {};
    if (ioQueue.running.size() >= ioQueue.places) return {};
    ioQueue.running.push_back(std::move(ioQueue.pending.front()));
    ioQueue.pending.pop_front();
    return {ioQueue.running.back(), ioQueue.executor};
}

void Dispatch();

void StartNext(OperationQueue& ioQueue) {
    const auto end = [&ioQueue](const OperationPtr& inOperation) {
        if (LeavePlace(ioQueue, inOperation)) Dispatch();
    };
    for (Next next = TakeNext(ioQueue); next.operation; next = TakeNext(ioQueue)) {
        if (next.operation->ConnectToEnd(end, 0).connected()) {
            next.executor->CallAsynchronously(
                [start = std::make_shared<Start>(ioQueue, next.operation, next.executor)] { start->Call(); });
            return;
        }
        LeavePlace(ioQueue, next.operation);  // it has ended while it waited
    }
}

/// Starts at most one operation a queue. Called after every change that may have made room.
void Dispatch() {
    for (OperationQueue& queue : GetState().queues) StartNext(queue);
}

/// Puts the operation in the place of all other previews.
void ReplacePreviews(OperationQueue& ioQueue, OperationPtr inOperation) {
    std::list<OperationPtr> replaced;
    OperationPtr running;
    {
        const vidavad::threads::ScLock lock(ioQueue.mutex);
        replaced.swap(ioQueue.pending);
        if (!ioQueue.running.empty()) running = ioQueue.running.front();
        ioQueue.pending.push_back(std::move(inOperation));
    }
    for (const OperationPtr& operation : replaced) Cancel(operation);
    if (!running) return;
    const AsyncOperation::AsyncOperationStatus status = running->GetOperationStatus();
    if (status == AsyncOperation::Processing) Cancel(running);
    if (status == AsyncOperation::NotStarted) EmergencyAbort(running);  // else its end is just being told
}

void WriteRunning(UTF16StringStream& outPage, std::size_t inIndex, AsyncOperation& inOperation) {
    using vidavad::utility::NumberToString;
    outPage << "\t[" << std::uint64_t(inIndex) << "] " << inOperation.GetGeneralDescription() << "\r\n";
    outPage << "\tProgress:  "
            << NumberToString(inOperation.GetProgress(), 3, 0, vidavad::utility::kNumberToString_PadWithBlanks, 31)
            << "%\tRemaining:  " << NumberToString(inOperation.GetTimeLeftInOperationInSeconds(), 1, 0, {}, 31)
            << "s\r\n";
}

void WritePage(OperationQueue& ioQueue, UTF16StringStream& outPage) {
    const vidavad::threads::ScLock lock(ioQueue.mutex);
    if (!ioQueue.executor) return;
    outPage << "Thread Count:  " << std::int32_t(ioQueue.places) << "\r\n";
    outPage << "Terminated:  " << (ioQueue.executor->IsTerminated() ? "True" : "False") << "\r\n";

    outPage << "Running Operations:  " << std::uint64_t(ioQueue.running.size()) << "\r\n";
    std::size_t index = 0;
    for (const OperationPtr& operation : ioQueue.running) WriteRunning(outPage, index++, *operation);

    outPage << "Pending Operations:  " << std::uint64_t(ioQueue.pending.size()) << "\r\n";
    index = 0;
    for (const OperationPtr& operation : ioQueue.pending) {
        if (index > GetState().threadCount) break;  // the next ones to start, and one more
        outPage << "\t[" << std::uint64_t(index++) << "] " << operation->GetGeneralDescription() << "\r\n";
    }
}

void Open(OperationQueue& ioQueue, unsigned inPlaces) {
    std::shared_ptr<Executor> executor = MakeExecutor(ioQueue);
    const vidavad::threads::ScLock lock(ioQueue.mutex);
    ioQueue.executor.swap(executor);
    ioQueue.places = inPlaces;
}

/// Operations that are just being handed over are thrown away by the executor, and end as cancelled by that.
void StopQueue(OperationQueue& ioQueue) {
    vidavad::debug::UnregisterDebugMonitorCallback(ioQueue.pageName);
    std::shared_ptr<Executor> executor;
    std::vector<OperationPtr> running;
    {
        const vidavad::threads::ScLock lock(ioQueue.mutex);
        if (!ioQueue.executor) return;  // never started, or stopped already
        running = ioQueue.running;
        executor = std::exchange(ioQueue.executor, nullptr);
    }
    executor->Terminate();
    for (const OperationPtr& operation : running) operation->Cancel();
}

void WaitForEnd(OperationQueue& ioQueue, Time inDeadline) {
    ThreadUtils::WaitUntil([&] {  // workers may need the main thread for their end
        const vidavad::threads::ScLock lock(ioQueue.mutex);
        return ioQueue.atWork.empty() || std::chrono::steady_clock::now() > inDeadline;
    });
    std::vector<OperationPtr> left;
    const vidavad::threads::ScLock lock(ioQueue.mutex);
    left.swap(ioQueue.running);  // a next start of the engine has all places
    ioQueue.atWork.clear();
}

}  // namespace

void Initialize(unsigned inMaxThreadCount) {
    State& state = GetState();
    state.threadCount = std::clamp(inMaxThreadCount, 1u, vidavad::utility::CPUCount());
    Open(state.queues[General], state.threadCount);
    Open(state.queues[IOBound], 1);
    Open(state.queues[Preview], 1);
    for (OperationQueue& queue : state.queues) {
        vidavad::debug::RegisterDebugMonitorCallback(
            queue.pageName, [&queue](UTF16StringStream& outPage) { WritePage(queue, outPage); });
    }
    for (unsigned i = 0; i < state.threadCount; ++i) Dispatch();  // what has come before
}

void Stop() {
    std::for_each(GetState().queues.rbegin(), GetState().queues.rend(), StopQueue);
}

void Terminate() {
    Stop();
    const Time deadline = std::chrono::steady_clock::now() + afs::Patience::GetLastChance();
    for (OperationQueue& queue : GetState().queues) WaitForEnd(queue, deadline);
}

/// One processor stays with the user, except on the smallest machines.
unsigned GetRecommendedMaxThreadCount() {
    const unsigned count = vidavad::utility::CPUCount();
    if (count == 2) return 2;
    return count > 3 ? count - 1 : 1;
}

unsigned GetCurrentThreadCount() {
    return GetState().threadCount;
}

void Queue(OperationPtr inOperation, QueueType inQueue) {
    VIDAVAD_INPUT_CONTRACT(inOperation && inQueue >= General && inQueue <= Preview);
    OperationQueue& queue = GetState().queues[inQueue];
    if (inQueue == Preview) {
        ReplacePreviews(queue, std::move(inOperation));
    } else {
        const vidavad::threads::ScLock lock(queue.mutex);
        queue.pending.push_back(std::move(inOperation));
    }
    Dispatch();
}

bool Cancel(OperationPtr inOperation) {
    RemovePending(inOperation);
    const bool wasRunning = inOperation->GetOperationStatus() == AsyncOperation::Processing;
    inOperation->Cancel();
    return wasRunning;
}

bool EmergencyAbort(OperationPtr inOperation) {
    RemovePending(inOperation);
    for (OperationQueue& queue : GetState().queues) LeavePlace(queue, inOperation);
    inOperation->EmergencyAbort();
    return false;
}

void SetHighPriority(OperationPtr inOperation) {
    for (OperationQueue& queue : GetState().queues) {
        const vidavad::threads::ScLock lock(queue.mutex);
        const auto place = std::ranges::find(queue.pending, inOperation);
        if (place != queue.pending.end()) queue.pending.splice(queue.pending.begin(), queue.pending, place);
    }
}

}  // namespace vtb::AsyncQueueManager
