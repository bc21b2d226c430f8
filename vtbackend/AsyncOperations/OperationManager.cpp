#include "vtbackend/AsyncOperations/OperationManager.h"

#include "vtbackend/AsyncOperations/AsyncOperation.h"
#include "vtbackend/AsyncOperations/AsyncQueueManager.h"
#include "vtbackend/layers/vidavad/Debug.h"
#include "vtbackend/multitrack/Clip.h"

#include <algorithm>
#include <sstream>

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
OperationManager<Key>::OperationManager() = default;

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
    boost::signals2::scoped_connection finished = inOperation->ConnectToProcessingFinishedSignal(
        [this, key = inKey, inOperation](const auto&) { OnOperationFinished(key, inOperation); }, 0);
    const bool hasEnded = !finished.connected();
    if (hasEnded) return;
    mFinishedConnections[inOperation] = std::move(finished);
    mStartedConnections[inOperation] = inOperation->ConnectToProcessingStartedSignal(
        [this, key = inKey, inOperation](const auto&) { OnOperationStarted(key, inOperation); }, 0);
    Queue& queue = mQueues[inKey];
    queue.push_back(inOperation);
    if (queue.size() == 1) HandOverNext(inKey);
}

template <class Key>
void OperationManager<Key>::OnOperationStarted(const Key& inKey, const OperationPtr& inOperation) {
    static vidavad::debug::TraceSite trace("OperationManager", kTraceLevel);
    Trace(trace, "OnOperationStarted: ", inOperation.get());
    const boost::intrusive_ptr<OperationManager> self(this);  // a slot may let go of the manager
    const Locker lock(mLock, "vtb::OperationManager<class boost::intrusive_ptr<class vtb::Clip> >::OnOperationStarted");
    mStartedConnections.erase(inOperation);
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

template <class Key>
void OperationManager<Key>::DeQueueOperation(const Key& inKey, const OperationPtr& inOperation) {
    static vidavad::debug::TraceSite trace("OperationManager", kTraceLevel);
    Trace(trace, "RemoveFromQueue: ", inOperation.get());
    const Locker lock(mLock, "vtb::OperationManager<class boost::intrusive_ptr<class vtb::Clip> >::DeQueueOperation");
    const auto found = mQueues.find(inKey);
    if (found == mQueues.end()) return;
    Queue& queue = found->second;
    if (const auto place = std::find(queue.begin(), queue.end(), inOperation); place != queue.end()) queue.erase(place);
    mStartedConnections.erase(inOperation);
    mFinishedConnections.erase(inOperation);
    if (queue.empty()) mQueues.erase(found);
}

template <class Key>
void OperationManager<Key>::HandOverNext(const Key& inKey) {
    const Locker lock(mLock);
    const Queue* const queue = GetOperationsVector(inKey);
    if (queue && !IsForgottenOneRunning(inKey)) AsyncQueueManager::Queue(queue->front(), AsyncQueueManager::General);
}

template <class Key>
void OperationManager<Key>::HandOverNextAfter(const Key& inKey, const OperationPtr& inOperation) {
    boost::signals2::scoped_connection finished = inOperation->ConnectToProcessingFinishedSignal(
        [this, key = inKey, inOperation](const auto&) {
            const Locker lock(mLock);
            mForgottenRuns.erase(inOperation);
            HandOverNext(key);
        },
        0);
    if (!finished.connected()) return HandOverNext(inKey);
    const Locker lock(mLock);
    mForgottenRuns[inOperation] = {inKey, std::move(finished)};
}

template <class Key>
bool OperationManager<Key>::IsForgottenOneRunning(const Key& inKey) const {
    return std::any_of(mForgottenRuns.begin(), mForgottenRuns.end(), [&](const auto& inEntry) {
        return inEntry.second.key == inKey &&
               inEntry.second.finished.connected();  // an aborted one never tells its end
    });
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
    bool isFirst = false;
    {
        const Locker lock(mLock,
                          "vtb::OperationManager<class boost::intrusive_ptr<class vtb::Clip> >::CancelOperation");
        if (!IsQueued(key, operation)) return false;
        isFirst = GetOperationsVector(key)->front() == operation;
        if (inSync) {
            mStartedConnections.erase(operation);
            mFinishedConnections.erase(operation);
        }
    }
    static vidavad::debug::TraceSite trace("OperationManager", kTraceLevel);
    Trace(trace, "CancelOperation: ", operation.get());
    if (!isFirst) {
        DeQueueOperation(key, operation);
        return false;
    }
    // A worker may have begun it since the queue looked.
    const bool isRunning =
        AsyncQueueManager::Cancel(operation) || operation->GetOperationStatus() == AsyncOperation::Processing;
    if (isRunning && !inSync) return true;  // its end does the rest
    DeQueueOperation(key, operation);
    if (inSync && isRunning)
        HandOverNextAfter(key, operation);
    else if (inSync)
        HandOverNext(key);
    return isRunning;
}

template <class Key>
bool OperationManager<Key>::CancelOperations(const Key& inKey, const Guid& inHash, bool inSync, bool inSpareStarted) {
    Queue queue;
    {
        const Locker lock(mLock);
        if (const Queue* const operations = GetOperationsVector(inKey)) queue = *operations;
    }
    // From the back, so that the end of the first one does not start the next.
    std::for_each(queue.rbegin(), queue.rend(), [&](const OperationPtr& inOperation) {
        const bool canGo = !inSpareStarted || inOperation->GetOperationStatus() == AsyncOperation::NotStarted;
        if ((inHash.IsNull() && canGo) || inOperation->GetHash() == inHash) CancelOperation(inKey, inOperation, inSync);
    });
    return false;
}

template <class Key>
void OperationManager<Key>::CancelAllOperations(bool inSync) {
    static vidavad::debug::TraceSite trace("OperationManager", kTraceLevel);
    Trace(trace, "CancelAllOperations, inSync = ", inSync);
    std::map<Key, Queue> queues;
    {
        const Locker lock(mLock,
                          "vtb::OperationManager<class boost::intrusive_ptr<class vtb::Clip> >::CancelAllOperations");
        queues = mQueues;
    }
    for (const bool spareStarted : {true, false})
        for (const auto& [key, queue] : queues) CancelOperations(key, Guid(), inSync, spareStarted);
}

// ---- Questions

template <class Key>
const typename OperationManager<Key>::Queue* OperationManager<Key>::GetOperationsVector(const Key& inKey) const {
    const Locker lock(mLock,
                      "vtb::OperationManager<class boost::intrusive_ptr<class vtb::Clip> >::GetOperationsVector");
    const auto found = mQueues.find(inKey);
    return found == mQueues.end() ? nullptr : &found->second;
}

template <class Key>
bool OperationManager<Key>::IsQueued(const Key& inKey, const OperationPtr& inOperation) const {
    const Locker lock(mLock);
    const Queue* const queue = GetOperationsVector(inKey);
    return queue && std::find(queue->begin(), queue->end(), inOperation) != queue->end();
}

template <class Key>
typename OperationManager<Key>::OperationPtr OperationManager<Key>::GetCurrentOperation(const Key& inKey,
                                                                                        const Guid& inHash) const {
    const Locker lock(mLock,
                      "vtb::OperationManager<class boost::intrusive_ptr<class vtb::Clip> >::GetCurrentOperation");
    const Queue* const queue = GetOperationsVector(inKey);
    if (!queue) return nullptr;
    const auto found = std::find_if(queue->begin(), queue->end(), [&](const OperationPtr& inOperation) {
        return inHash.IsNull() || inOperation->GetHash() == inHash;
    });
    return found == queue->end() ? nullptr : *found;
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
