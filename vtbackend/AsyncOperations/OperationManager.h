#pragma once

#include "vtbackend/core/WeakLink.h"
#include "vtbackend/layers/vidavad/CallEach.h"
#include "vtbackend/layers/vidavad/Locks.h"
#include "vtbackend/layers/vidavad/RefCounting.h"
#include "vtbackend/layers/vidavad/Text.h"

#include <boost/signals2.hpp>
#include <boost/smart_ptr/intrusive_ptr.hpp>

#include <cstdint>
#include <list>
#include <map>
#include <memory>
#include <set>
#include <vector>

namespace vtb {

class AsyncOperation;
class Clip;

/// Queues of operations that belong to one object each: what targets the same object runs one after another, in the
/// order in which it was asked for. Only the first of each queue is known to the engine's own queues.
///
/// An operation may be queued for several objects, in one go: the first turn of the main loop after that begins what
/// can begin. It waits until it is the first of each, and ends for all.
///
/// Belongs to the main thread, as do its signals. The lock may be held while slots run, which may call back.
template <class Key>
class OperationManager : public vidavad::utility::RefCountedObject {
public:
    using OperationPtr = boost::intrusive_ptr<AsyncOperation>;
    using Operations = std::vector<OperationPtr>;
    using OperationSignal = boost::signals2::signal<void(const Key&, const OperationPtr&), vidavad::utility::CallEach>;

    ~OperationManager() override;  ///< derived classes cancel everything in theirs, while their overrides are there

    /// inCancelMatching: first cancels what is queued for the object with the same hash; all of it with the null hash.
    /// An operation that has ended already is ignored.
    virtual void QueueOperation(const Key& inKey, const OperationPtr& inOperation, bool inCancelMatching);

    // With inSync an operation is forgotten at once, and its end is not told. The next one still waits for it.
    void CancelAllOperations(bool inSync);
    /// For all objects that it was queued for. True when it was running. One that waited behind others leaves the
    /// queues without ever starting.
    bool CancelOperation(const Key& inKey, const OperationPtr& inOperation, bool inSync);
    /// Those with the hash; with the null one all, but inSpareStarted leaves those alone that have begun. Always false.
    bool CancelOperations(const Key& inKey, const vidavad::utility::Guid& inHash, bool inSync, bool inSpareStarted);

    /// The first one with the hash; with the null one the first.
    OperationPtr GetCurrentOperation(const Key& inKey, const vidavad::utility::Guid& inHash) const;
    /// With a null key: for any object.
    bool HasQueuedOperations(const Key& inKey, const vidavad::utility::Guid& inHash) const;

    boost::signals2::connection ConnectToOperationStartedSignal(const typename OperationSignal::slot_type& inSlot);
    boost::signals2::connection ConnectToOperationFinishedSignal(const typename OperationSignal::slot_type& inSlot);

protected:
    virtual void OperationStarted(const Key& inKey, const OperationPtr& inOperation);
    virtual void OperationFinished(const Key& inKey, const OperationPtr& inOperation);
    virtual void DeQueueOperation(const Key& inKey, const OperationPtr& inOperation);
    Operations GetOperationsVector(const Key& inKey) const;

private:
    using Connection = boost::signals2::scoped_connection;
    /// One operation for one object.
    struct Entry {
        OperationPtr operation;
        Connection started{}, ended{}, finished{};
        bool isForgotten = false;  ///< it still runs, so the next one waits, but nobody asks for it any more

        void Silence() {
            started.disconnect();
            finished.disconnect();
        }
    };
    using Queue = std::list<Entry>;
    /// One operation with all its objects.
    struct Work {
        std::uint64_t number = 0;   ///< in the order in which operations were asked for
        bool isHandedOver = false;  ///< to the engine's queues
        std::vector<Key> keys{};
    };
    using Slot = void (OperationManager::*)(const Key&, const OperationPtr&);

    auto MakeSlot(const Key& inKey, Slot inSlot) const;
    void OnOperationStarted(const Key& inKey, const OperationPtr& inOperation);
    void OnOperationEnded(const Key& inKey, const OperationPtr& inOperation);
    void OnOperationFinished(const Key& inKey, const OperationPtr& inOperation);
    Entry* FindEntry(const Key& inKey, const OperationPtr& inOperation) VT_REQUIRES(mLock);
    std::vector<Key> GetKeys() const;
    void HandOverSoon(const Key& inKey) VT_REQUIRES(mLock);
    void HandOver();
    void HandOverFirst(const Key& inKey) VT_REQUIRES(mLock);

    const std::shared_ptr<WeakLink<OperationManager>> mLink = std::make_shared<WeakLink<OperationManager>>(*this);
    mutable vidavad::threads::RecursiveMutex mLock;
    std::map<Key, Queue> mQueues VT_GUARDED_BY(mLock);  ///< none is empty
    std::map<OperationPtr, Work> mWorks VT_GUARDED_BY(mLock);
    std::uint64_t mWorkCount VT_GUARDED_BY(mLock) = 0;
    std::set<Key> mKeysToHandOver VT_GUARDED_BY(mLock);  ///< whose first operation may be able to begin
    OperationSignal mOperationStarted;
    OperationSignal mOperationFinished;
};

extern template class OperationManager<boost::intrusive_ptr<Clip>>;

}  // namespace vtb
