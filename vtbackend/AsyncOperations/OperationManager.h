#pragma once

#include "vtbackend/layers/vidavad/CallEach.h"
#include "vtbackend/layers/vidavad/Locks.h"
#include "vtbackend/layers/vidavad/RefCounting.h"
#include "vtbackend/layers/vidavad/Text.h"

#include <boost/signals2.hpp>
#include <boost/smart_ptr/intrusive_ptr.hpp>

#include <list>
#include <map>
#include <vector>

namespace vtb {

class AsyncOperation;
class Clip;

/// Queues of operations that belong to one object each: what targets the same object runs one after another, in the
/// order in which it was asked for. Only the first of each queue is known to the engine's own queues.
///
/// Belongs to the main thread, as do its signals. The lock may be held while slots run, which may call back.
template <class Key>
class OperationManager : public vidavad::utility::RefCountedObject {
public:
    using OperationPtr = boost::intrusive_ptr<AsyncOperation>;
    using Operations = std::vector<OperationPtr>;
    using OperationSignal = boost::signals2::signal<void(const Key&, const OperationPtr&), vidavad::utility::CallEach>;

    OperationManager();
    ~OperationManager() override;  ///< derived classes cancel everything in theirs, while their overrides are there

    /// inCancelMatching: first cancels what is queued for the object with the same hash; all of it with the null hash.
    /// An operation that has ended already is ignored.
    virtual void QueueOperation(const Key& inKey, const OperationPtr& inOperation, bool inCancelMatching);

    // With inSync an operation is forgotten at once, and its end is not told. The next one still waits for it.
    void CancelAllOperations(bool inSync);
    /// True when it was running. One that waited leaves its queue without ever starting.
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
    /// One operation for one object; others may wait for the same operation.
    struct Entry {
        OperationPtr operation;
        bool isHandedOver = false;  ///< to the engine's queues
        Connection started{}, finished{};

        void Forget() {
            started.disconnect();
            finished.disconnect();
        }
    };
    using Queue = std::list<Entry>;
    /// An operation that was forgotten while it ran. Until its end the object's next one waits.
    struct ForgottenRun {
        Key key;
        OperationPtr operation;
        Connection finished{};
    };

    void OnOperationStarted(const Key& inKey, const OperationPtr& inOperation);
    void OnOperationFinished(const Key& inKey, const OperationPtr& inOperation);
    void OnOperationAborted(const OperationPtr& inOperation);
    Entry* FindEntry(const Key& inKey, const OperationPtr& inOperation) VT_REQUIRES(mLock);
    std::vector<Key> GetKeys() const;
    bool IsQueued(const Key& inKey, const OperationPtr& inOperation) const;
    void HandOverNext(const Key& inKey);
    void HandOverNextAfter(const Key& inKey, const OperationPtr& inOperation);
    void EndForgottenRun(const Key& inKey, const OperationPtr& inOperation);

    mutable vidavad::threads::RecursiveMutex mLock;
    std::map<Key, Queue> mQueues VT_GUARDED_BY(mLock);  ///< none is empty
    std::list<ForgottenRun> mForgottenRuns VT_GUARDED_BY(mLock);
    Connection mAbortedConnection;
    OperationSignal mOperationStarted;
    OperationSignal mOperationFinished;
};

extern template class OperationManager<boost::intrusive_ptr<Clip>>;

}  // namespace vtb
