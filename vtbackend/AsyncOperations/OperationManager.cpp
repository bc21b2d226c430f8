#include "vtbackend/AsyncOperations/OperationManager.h"

#include "vtbackend/layers/vidavad/Debug.h"
#include "vtbackend/layers/vidavad/Executors.h"
#include "vtbackend/multitrack/Clip.h"
#include "vtbackend/queues/AsyncOperation.h"
#include "vtbackend/queues/AsyncQueueManager.h"

#include <algorithm>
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
OperationManager<Key>::~OperationManager() {
    mLink->Cut();
    CancelAllOperations(true);
}

// ---- The way of one operation

/// For the signals of an operation, which may outlive the manager.
template <class Key>
auto OperationManager<Key>::MakeSlot(const Key& inKey, Slot inSlot) const {
    return [link = mLink, key = inKey, inSlot](const OperationPtr& inOperation) {
        if (const boost::intrusive_ptr<OperationManager> self = link->Get()) ((*self).*inSlot)(key, inOperation);
    };
}

template <class Key>
void OperationManager<Key>::QueueOperation(const Key& inKey, const OperationPtr& inOperation, bool inCancelMatching) {
    static vidavad::debug::TraceSite trace("OperationManager", kTraceLevel);
    Trace(trace, " QueueOperation: ", inOperation.get());
    if (inCancelMatching) CancelOperations(inKey, inOperation->GetHash(), false, false);

    const Locker lock(mLock);
    Entry entry{.operation = inOperation};
    entry.ended = inOperation->ConnectToEnd(MakeSlot(inKey, &OperationManager::OnOperationEnded), 1);
    const bool hasEnded = !entry.ended.connected();
    if (hasEnded) return;
    entry.started =
        inOperation->ConnectToProcessingStartedSignal(MakeSlot(inKey, &OperationManager::OnOperationStarted), 0);
    entry.finished =
        inOperation->ConnectToProcessingFinishedSignal(MakeSlot(inKey, &OperationManager::OnOperationFinished), 0);

    Work& work = mWorks[inOperation];
    if (work.keys.empty()) work.number = ++mWorkCount;
    work.keys.push_back(inKey);
    // All objects have them in one order, or two operations could wait for each other. What has begun comes first.
    Queue& queue = mQueues[inKey];
    auto place = queue.begin();
    for (; place != queue.end(); ++place) {
        const Work& other = mWorks.at(place->operation);
        if (!other.isHandedOver && (work.isHandedOver || other.number > work.number)) break;
    }
    queue.insert(place, std::move(entry));
    HandOverSoon(inKey);
}

template <class Key>
void OperationManager<Key>::OnOperationStarted(const Key& inKey, const OperationPtr& inOperation) {
    static vidavad::debug::TraceSite trace("OperationManager", kTraceLevel);
    Trace(trace, "OnOperationStarted: ", inOperation.get());
    if (inOperation->GetOperationStatus() != AsyncOperation::Processing) return;  // canceled before it ran
    const Locker lock(mLock, "vtb::OperationManager<class boost::intrusive_ptr<class vtb::Clip> >::OnOperationStarted");
    OperationStarted(inKey, inOperation);
    mOperationStarted(inKey, inOperation);
}

/// Before anybody is told.
template <class Key>
void OperationManager<Key>::OnOperationEnded(const Key& inKey, const OperationPtr& inOperation) {
    {
        const Locker lock(mLock);
        if (Entry* const entry = FindEntry(inKey, inOperation)) {
            entry->ended.disconnect();
            entry->finished.release();
        }
    }
    DeQueueOperation(inKey, inOperation);
}

template <class Key>
void OperationManager<Key>::OnOperationFinished(const Key& inKey, const OperationPtr& inOperation) {
    static vidavad::debug::TraceSite trace("OperationManager", kTraceLevel);
    Trace(trace, "OnOperationFinished: ", inOperation.get());
    const Locker lock(mLock,
                      "vtb::OperationManager<class boost::intrusive_ptr<class vtb::Clip> >::OnOperationFinished");
    OperationFinished(inKey, inOperation);
    mOperationFinished(inKey, inOperation);
}

/// One that runs is only forgotten until it has ended.
template <class Key>
void OperationManager<Key>::DeQueueOperation(const Key& inKey, const OperationPtr& inOperation) {
    static vidavad::debug::TraceSite trace("OperationManager", kTraceLevel);
    Trace(trace, "RemoveFromQueue: ", inOperation.get());
    const Locker lock(mLock, "vtb::OperationManager<class boost::intrusive_ptr<class vtb::Clip> >::DeQueueOperation");
    const auto found = mQueues.find(inKey);
    if (found == mQueues.end()) return;
    Queue& queue = found->second;
    const auto place = std::ranges::find(queue, inOperation, &Entry::operation);
    if (place == queue.end()) return;
    const auto work = mWorks.find(inOperation);
    if (work->second.isHandedOver && place->ended.connected()) {
        place->Silence();
        place->isForgotten = true;
        return;
    }
    std::vector<Key>& keys = work->second.keys;
    for (const Key& key : keys) HandOverSoon(key);  // whoever comes next, or itself for the others
    keys.erase(std::ranges::find(keys, inKey));
    if (keys.empty()) mWorks.erase(work);
    queue.erase(place);
    if (queue.empty()) mQueues.erase(found);
}

/// With the next turn of the main loop: until then operations may be queued for other objects too.
template <class Key>
void OperationManager<Key>::HandOverSoon(const Key& inKey) {
    if (mKeysToHandOver.empty()) {
        vidavad::threads::AsyncCallFromMainThread([link = mLink] {
            if (const boost::intrusive_ptr<OperationManager> self = link->Get()) self->HandOver();
        });
    }
    mKeysToHandOver.insert(inKey);
}

template <class Key>
void OperationManager<Key>::HandOver() {
    const Locker lock(mLock);
    for (const Key& key : std::exchange(mKeysToHandOver, {})) HandOverFirst(key);
}

template <class Key>
void OperationManager<Key>::HandOverFirst(const Key& inKey) {
    const auto found = mQueues.find(inKey);
    if (found == mQueues.end()) return;
    const OperationPtr operation = found->second.front().operation;
    Work& work = mWorks.at(operation);
    if (work.isHandedOver) return;
    for (const Key& other : work.keys)
        if (mQueues.at(other).front().operation != operation) return;
    work.isHandedOver = true;
    AsyncQueueManager::Queue(operation, AsyncQueueManager::General);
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
    bool isWaiting = false;
    std::vector<Key> keys;
    {
        const Locker lock(mLock,
                          "vtb::OperationManager<class boost::intrusive_ptr<class vtb::Clip> >::CancelOperation");
        Entry* const entry = FindEntry(key, operation);
        if (!entry || entry->isForgotten) return false;
        const Work& work = mWorks.at(operation);
        isWaiting = !work.isHandedOver && mQueues.at(key).front().operation != operation;
        keys = work.keys;
        if (inSync) entry->Silence();
    }
    static vidavad::debug::TraceSite trace("OperationManager", kTraceLevel);
    Trace(trace, "CancelOperation: ", operation.get());
    if (isWaiting) {
        for (const Key& own : keys) DeQueueOperation(own, operation);
        return false;
    }
    // A worker may have begun it since the queue looked.
    const bool isRunning =
        AsyncQueueManager::Cancel(operation) || operation->GetOperationStatus() == AsyncOperation::Processing;
    if (inSync) DeQueueOperation(key, operation);  // else its end does that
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
        for (auto& [key, queue] : mQueues) std::ranges::for_each(queue, &Entry::Silence);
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
    const auto found = mQueues.find(inKey);
    if (found == mQueues.end()) return operations;
    for (const Entry& entry : found->second)
        if (!entry.isForgotten) operations.push_back(entry.operation);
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
    if (inKey) return GetCurrentOperation(inKey, inHash) != nullptr;
    return std::ranges::any_of(mQueues,
                               [this](const auto& inQueue) { return !GetOperationsVector(inQueue.first).empty(); });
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
