#include "vtbackend/AsyncOperations/OperationManager.h"

#include "vtbackend/layers/vidavad/Debug.h"
#include "vtbackend/multitrack/Clip.h"
#include "vtbackend/queues/AsyncOperation.h"
#include "vtbackend/queues/AsyncQueueManager.h"

#include <algorithm>
#include <iterator>
#include <sstream>
#include <utility>

namespace vtb {
namespace {

using Locker = vidavad::threads::RecursiveMutex::ScLocker;
using vidavad::utility::Guid;

constexpr int kTraceLevel = 7;

template <class Value>
void Trace(vidavad::debug::TraceSite& ioSite, const char* inText, const Value& inValue) {
    if (!ioSite.Enabled()) return;
    std::ostringstream line;
    line << inText << inValue;
    ioSite.Write(line.str());
}

}  // namespace

template <class Key>
OperationManager<Key>::OperationManager()
    : mAbortedConnection(AsyncQueueManager::ConnectOperationAborted(
          [this](const OperationPtr& inOperation) { OnOperationAborted(inOperation); })) {}

template <class Key>
OperationManager<Key>::~OperationManager() {
    CancelAllOperations(true);
}

// ---- The way of one operation

template <class Key>
void OperationManager<Key>::QueueOperation(const Key& inKey, const OperationPtr& inOperation, bool inCancelMatching) {
    static vidavad::debug::TraceSite trace("OperationManager", kTraceLevel);
    Trace(trace, " QueueOperation: ", inOperation.get());
    if (inCancelMatching) CancelOperations(inKey, inOperation->GetHash(), false, false);

    const Locker lock(mLock);
    Entry entry{.operation = inOperation};
    entry.finished = inOperation->ConnectToProcessingFinishedSignal(
        [this, key = inKey, inOperation](const auto&) { OnOperationFinished(key, inOperation); }, 0);
    const bool hasEnded = !entry.finished.connected();
    if (hasEnded) return;
    entry.started = inOperation->ConnectToProcessingStartedSignal(
        [this, key = inKey, inOperation](const auto&) { OnOperationStarted(key, inOperation); }, 0);
    mQueues[inKey].push_back(std::move(entry));
    HandOverNext(inKey);
}

template <class Key>
void OperationManager<Key>::OnOperationStarted(const Key& inKey, const OperationPtr& inOperation) {
    static vidavad::debug::TraceSite trace("OperationManager", kTraceLevel);
    Trace(trace, "OnOperationStarted: ", inOperation.get());
    const boost::intrusive_ptr<OperationManager> self(this);  // a slot may let go of the manager
    const Locker lock(mLock, "vtb::OperationManager<class boost::intrusive_ptr<class vtb::Clip> >::OnOperationStarted");
    if (Entry* const entry = FindEntry(inKey, inOperation)) entry->started.disconnect();
    if (inOperation->GetOperationStatus() != AsyncOperation::Processing) return;  // canceled before it ran
    OperationStarted(inKey, inOperation);
    mOperationStarted(inKey, inOperation);
}

template <class Key>
void OperationManager<Key>::OnOperationFinished(const Key& inKey, const OperationPtr& inOperation) {
    static vidavad::debug::TraceSite trace("OperationManager", kTraceLevel);
    Trace(trace, "OnOperationFinished: ", inOperation.get());
    const boost::intrusive_ptr<OperationManager> self(this);
    DeQueueOperation(inKey, inOperation);
    const Locker lock(mLock,
                      "vtb::OperationManager<class boost::intrusive_ptr<class vtb::Clip> >::OnOperationFinished");
    HandOverNext(inKey);
    OperationFinished(inKey, inOperation);
    mOperationFinished(inKey, inOperation);
}

/// It never tells its end.
template <class Key>
void OperationManager<Key>::OnOperationAborted(const OperationPtr& inOperation) {
    const boost::intrusive_ptr<OperationManager> self(this);
    for (const Key& key : GetKeys()) {
        while (IsQueued(key, inOperation)) DeQueueOperation(key, inOperation);
        HandOverNext(key);  // one that was forgotten while it ran may be what it waited for
    }
}

template <class Key>
void OperationManager<Key>::DeQueueOperation(const Key& inKey, const OperationPtr& inOperation) {
    static vidavad::debug::TraceSite trace("OperationManager", kTraceLevel);
    Trace(trace, "RemoveFromQueue: ", inOperation.get());
    const Locker lock(mLock, "vtb::OperationManager<class boost::intrusive_ptr<class vtb::Clip> >::DeQueueOperation");
    const auto found = mQueues.find(inKey);
    if (found == mQueues.end()) return;
    Queue& queue = found->second;
    const auto place = std::ranges::find(queue, inOperation, &Entry::operation);
    if (place != queue.end()) queue.erase(place);
    if (queue.empty()) mQueues.erase(found);
}

template <class Key>
void OperationManager<Key>::HandOverNext(const Key& inKey) {
    const Locker lock(mLock);
    mForgottenRuns.remove_if([](const ForgottenRun& inRun) { return !inRun.finished.connected(); });  // aborted ones
    const auto found = mQueues.find(inKey);
    const bool isWaiting = std::ranges::find(mForgottenRuns, inKey, &ForgottenRun::key) != mForgottenRuns.end();
    if (found == mQueues.end() || isWaiting || found->second.front().isHandedOver) return;
    found->second.front().isHandedOver = true;
    AsyncQueueManager::Queue(found->second.front().operation, AsyncQueueManager::General);
}

template <class Key>
void OperationManager<Key>::HandOverNextAfter(const Key& inKey, const OperationPtr& inOperation) {
    const Locker lock(mLock);
    ForgottenRun run{.key = inKey, .operation = inOperation};
    run.finished = inOperation->ConnectToProcessingFinishedSignal(
        [this, key = inKey, inOperation](const auto&) { EndForgottenRun(key, inOperation); }, 0);
    if (!run.finished.connected()) return HandOverNext(inKey);
    mForgottenRuns.push_back(std::move(run));
}

template <class Key>
void OperationManager<Key>::EndForgottenRun(const Key& inKey, const OperationPtr& inOperation) {
    const Locker lock(mLock);
    mForgottenRuns.remove_if(
        [&](const ForgottenRun& inRun) { return inRun.key == inKey && inRun.operation == inOperation; });
    HandOverNext(inKey);
}

template <class Key>
void OperationManager<Key>::OperationStarted(const Key&, const OperationPtr&) {}

template <class Key>
void OperationManager<Key>::OperationFinished(const Key&, const OperationPtr&) {}

// ---- Cancelling

template <class Key>
bool OperationManager<Key>::CancelOperation(const Key& inKey, const OperationPtr& inOperation, bool inSync) {
    const Key key = inKey;  // the references may be into the queues
    const OperationPtr operation = inOperation;
    bool isHandedOver = false;
    {
        const Locker lock(mLock,
                          "vtb::OperationManager<class boost::intrusive_ptr<class vtb::Clip> >::CancelOperation");
        Entry* const entry = FindEntry(key, operation);
        if (!entry) return false;
        isHandedOver = entry->isHandedOver;
        if (inSync) entry->Forget();
    }
    static vidavad::debug::TraceSite trace("OperationManager", kTraceLevel);
    Trace(trace, "CancelOperation: ", operation.get());
    if (!isHandedOver) {
        DeQueueOperation(key, operation);
        return false;
    }
    // A worker may have begun it since the queue looked.
    const bool isRunning =
        AsyncQueueManager::Cancel(operation) || operation->GetOperationStatus() == AsyncOperation::Processing;
    // Its end does the rest, also when somebody who hears of it first has come here.
    if (!inSync) return isRunning;
    DeQueueOperation(key, operation);
    if (isRunning)
        HandOverNextAfter(key, operation);
    else
        HandOverNext(key);
    return isRunning;
}

template <class Key>
bool OperationManager<Key>::CancelOperations(const Key& inKey, const Guid& inHash, bool inSync, bool inSpareStarted) {
    const Operations operations = GetOperationsVector(inKey);
    // From the back, so that the end of the first one does not start the next.
    std::for_each(operations.rbegin(), operations.rend(), [&](const OperationPtr& inOperation) {
        const bool canGo = !inSpareStarted || inOperation->GetOperationStatus() == AsyncOperation::NotStarted;
        if ((inHash.IsNull() && canGo) || inOperation->GetHash() == inHash) CancelOperation(inKey, inOperation, inSync);
    });
    return false;
}

template <class Key>
void OperationManager<Key>::CancelAllOperations(bool inSync) {
    static vidavad::debug::TraceSite trace("OperationManager", kTraceLevel);
    Trace(trace, "CancelAllOperations, inSync = ", inSync);
    const std::vector<Key> keys = GetKeys();
    if (inSync) {  // all of them first: one that several objects wait for ends for all at once
        const Locker lock(mLock);
        for (auto& [key, queue] : mQueues) std::ranges::for_each(queue, &Entry::Forget);
    }
    for (const bool spareStarted : {true, false})
        for (const Key& key : keys) CancelOperations(key, Guid(), inSync, spareStarted);
}

// ---- Questions

template <class Key>
std::vector<Key> OperationManager<Key>::GetKeys() const {
    const Locker lock(mLock,
                      "vtb::OperationManager<class boost::intrusive_ptr<class vtb::Clip> >::CancelAllOperations");
    std::vector<Key> keys;
    for (const auto& [key, queue] : mQueues) keys.push_back(key);
    return keys;
}

template <class Key>
typename OperationManager<Key>::Operations OperationManager<Key>::GetOperationsVector(const Key& inKey) const {
    const Locker lock(mLock,
                      "vtb::OperationManager<class boost::intrusive_ptr<class vtb::Clip> >::GetOperationsVector");
    Operations operations;
    if (const auto found = mQueues.find(inKey); found != mQueues.end())
        std::ranges::transform(found->second, std::back_inserter(operations), &Entry::operation);
    return operations;
}

template <class Key>
typename OperationManager<Key>::Entry* OperationManager<Key>::FindEntry(const Key& inKey,
                                                                        const OperationPtr& inOperation) {
    const auto found = mQueues.find(inKey);
    if (found == mQueues.end()) return nullptr;
    const auto place = std::ranges::find(found->second, inOperation, &Entry::operation);
    return place == found->second.end() ? nullptr : &*place;
}

template <class Key>
bool OperationManager<Key>::IsQueued(const Key& inKey, const OperationPtr& inOperation) const {
    const Operations operations = GetOperationsVector(inKey);
    return std::ranges::find(operations, inOperation) != operations.end();
}

template <class Key>
typename OperationManager<Key>::OperationPtr OperationManager<Key>::GetCurrentOperation(const Key& inKey,
                                                                                        const Guid& inHash) const {
    const Locker lock(mLock,
                      "vtb::OperationManager<class boost::intrusive_ptr<class vtb::Clip> >::GetCurrentOperation");
    for (const OperationPtr& operation : GetOperationsVector(inKey))
        if (inHash.IsNull() || operation->GetHash() == inHash) return operation;
    return nullptr;
}

template <class Key>
bool OperationManager<Key>::HasQueuedOperations(const Key& inKey, const Guid& inHash) const {
    const Locker lock(mLock,
                      "vtb::OperationManager<class boost::intrusive_ptr<class vtb::Clip> >::HasQueuedOperations");
    return inKey ? GetCurrentOperation(inKey, inHash) != nullptr : !mQueues.empty();
}

template <class Key>
boost::signals2::connection OperationManager<Key>::ConnectToOperationStartedSignal(
    const typename OperationSignal::slot_type& inSlot) {
    return mOperationStarted.connect(inSlot);
}

template <class Key>
boost::signals2::connection OperationManager<Key>::ConnectToOperationFinishedSignal(
    const typename OperationSignal::slot_type& inSlot) {
    return mOperationFinished.connect(inSlot);
}

template class OperationManager<boost::intrusive_ptr<Clip>>;

}  // namespace vtb
