#pragma once

#include "vtbackend/core/WeakLink.h"
#include "vtbackend/layers/vidavad/CallEach.h"
#include "vtbackend/layers/vidavad/FileNames.h"
#include "vtbackend/layers/vidavad/RefCounting.h"
#include "vtbackend/layers/vidavad/Text.h"
#include "vtbackend/layers/vidavad/Types.h"
#include "vtbackend/queues/AsyncOperationError.h"

#include <boost/signals2.hpp>
#include <boost/smart_ptr/intrusive_ptr.hpp>

#include <atomic>
#include <cstdint>
#include <exception>
#include <memory>
#include <mutex>
#include <set>
#include <utility>
#include <vector>

namespace vtb {

/// A long job. A class derived from it supplies the body, Process; this one gives it a status, progress, cancellation,
/// an error record and signals.
///
/// It sees the documents as they were when it began: right before its start is told, it takes a snapshot of what its
/// body reads. Nothing that the main thread does from then on reaches the body.
///
/// It owns no thread: a queue or another operation calls ProcessStart on a worker. Its start and its end are told on
/// the main thread, each at most once, and status and error change there too, just before the end is told. Progress is
/// told on the worker. Any thread may call the public functions. An operation runs at most once; held by intrusive_ptr
/// only.
///
/// Locks: mStateMutex is never held while a signal is raised or another lock is waited for. The signal mutexes are held
/// while their slots run, mRunMutex while the body runs.
class AsyncOperation : public vidavad::utility::RefCountedObject {
public:
    enum AsyncOperationStatus : std::int32_t {
        NotStarted = 0,
        Processing = 1,
        Completed = 2,
        Canceled = 3,
        Failed = 4
    };

    using Ptr = boost::intrusive_ptr<AsyncOperation>;
    using ProgressChangedSignal =
        boost::signals2::signal<void(float inPercent, bool inCancelRequested), vidavad::utility::CallEach>;
    using ProcessingSignal = boost::signals2::signal<void(Ptr), vidavad::utility::CallEach>;

    AsyncOperation(const vidavad::UTF16String& inProgressDescription, const vidavad::UTF16String& inGeneralDescription);
    ~AsyncOperation() override;

    virtual const vidavad::UTF16String& GetProgressDescription() const;  // valid as long as the operation
    virtual void SetProgressDescription(vidavad::UTF16String inText);
    virtual const vidavad::UTF16String& GetGeneralDescription() const;
    virtual void GetCompletionText(vidavad::UTF16String& outText) const;

    virtual AsyncOperationStatus GetOperationStatus();
    virtual AsyncOperationError GetOperationError();
    virtual float GetProgress() const;  // percent
    virtual std::uint64_t GetStartTime() const;
    virtual double GetDurationOfOperationInSeconds() const;  // -1 until it has ended
    virtual double GetTimeLeftInOperationInSeconds() const;  // -1 while nothing can be said

    /// Asks the body to end early. An operation that has not started ends as Canceled without running, unless a worker
    /// is just starting it. One whose body doesn't end, because its drive sleeps, is left behind a few seconds later.
    virtual void Cancel();
    /// Ends a cancelled operation for everybody though its body still runs, and nobody may ask for what that has made.
    /// It replaces no file any more; when it has begun with that, it ends as failed, since nobody knows what will come
    /// of it. On the main thread.
    virtual void LeaveBehind();
    bool IsLeftBehind() const { return mIsLeftBehind; }
    /// False once it was left behind, unless it is just replacing one.
    bool MayReplaceFiles() const { return !mIsLeftBehind || mStatus == Failed; }
    /// Silences the operation and returns when its body no longer runs and never will. Listeners do not hear its end.
    /// To a listener that the body waits for, as one of its parts' start or end, it returns at once.
    virtual void EmergencyAbort();

    /// Runs the operation on the calling worker. The end is told on the main thread, before this returns when
    /// inWaitForFinish is set.
    void ProcessStart(bool inWaitForFinish);

    boost::signals2::connection ConnectToProgressChangedSignal(const ProgressChangedSignal::slot_type& inSlot);
    // Slots run in the order of their groups. Too late to be called, they get an empty connection.
    boost::signals2::connection ConnectToProcessingStartedSignal(const ProcessingSignal::slot_type& inSlot,
                                                                 int inGroup);
    boost::signals2::connection ConnectToProcessingFinishedSignal(const ProcessingSignal::slot_type& inSlot,
                                                                  int inGroup);
    /// For whoever keeps a place for the operation, as the queues do. Told once, on the main thread, when it has ended:
    /// before any listener hears of that, who may open a dialog, and also when an abort has silenced them all.
    boost::signals2::connection ConnectToEnd(const ProcessingSignal::slot_type& inSlot, int inGroup);

    // An identity that owners give and compare.
    vidavad::utility::Guid GetHash() const { return mHash; }
    void SetHash(const vidavad::utility::Guid& inHash) { mHash = inHash; }

    bool GetIsBlockingContent() const { return mIsBlockingContent; }  // keeps its clip busy while it runs
    void SetIsBlockingContent(bool inBlocking) { mIsBlockingContent = inBlocking; }
    bool GetIsCancelableFromUI() const { return mIsCancelableFromUI; }
    void SetIsCancelableFromUI(bool inCancelable) { mIsCancelableFromUI = inCancelable; }

protected:
    /// Puts copies in the place of all documents that Process reads; they cost little. On the main thread. What it
    /// throws fails the operation.
    virtual void TakeSnapshot() {}
    /// Lets go of them once Process has ended or never will begin: who keeps the operation for its result keeps no
    /// audio in use with it. On any thread, also without a snapshot.
    virtual void ReleaseSnapshot() {}
    /// The job itself. Fails by throwing an AsyncOperationException.
    virtual void Process() = 0;
    /// Tells listeners when the change is worth it. True when the body shall stop. Cheap enough for every block.
    virtual bool SetProgress(float inPercent);
    /// For helpers that write the percentage while they work; nobody is told of that.
    volatile float& GetProgressRef() { return mProgress; }
    /// Of what the user should know, though it is no failure. Called by Process.
    void Warn(vidavad::UTF16String inText) { mWarnings.push_back(std::move(inText)); }
    /// Called by Process when its work is done for good: a cancel that comes now is too late, and the operation ends as
    /// completed.
    void IgnoreCancel() { mIgnoresCancel = true; }
    void EndLeftBehind(
        const AsyncOperationError& inError);  ///< without one as cancelled, or completed if it is too late

    std::atomic<bool> mCancelRequested{false};  // never goes back

private:
    struct Signal {
        std::recursive_mutex mutex;  // held while slots are connected or run
        ProcessingSignal signal;
        bool told = false;  // a slot may bring on the next notification, by a cancel or by turning the main loop
    };

    boost::signals2::connection Connect(Signal& ioSignal, AsyncOperationStatus inLastStatus,
                                        const ProcessingSignal::slot_type& inSlot, int inGroup);
    void ExpectEnd();
    bool EndUnbegun();
    void Begin();
    void NotifyProcessStarting();
    void NotifyProcessFinished();
    void Notify(Signal& ioSignal);
    static void Silence(Signal& ioSignal);
    static void ProcessFinish(Ptr inOperation, AsyncOperationStatus inStatus, AsyncOperationError inError);
    AsyncOperationStatus ProcessGuardMachineException(AsyncOperationError& outError);
    AsyncOperationStatus ProcessGuardCPPException(AsyncOperationError& outError);
    AsyncOperationStatus RunBody(AsyncOperationError& outError);
    bool WaitForBody();

    const std::shared_ptr<WeakLink<AsyncOperation>> mLink = std::make_shared<WeakLink<AsyncOperation>>(*this);
    std::atomic<bool> mAborted{false};  // a body that has not begun never will
    std::atomic<bool> mIsLeftBehind{false};
    vidavad::filesupport::ReplacePermit mReplacePermit;  // of the body
    std::atomic<int> mNotifications{0};                  // how often the start or the end is being told just now
    std::atomic<bool> mIsCancelableFromUI{true};
    std::atomic<bool> mIsBlockingContent{true};
    const vidavad::UTF16String mGeneralDescription;
    std::set<vidavad::UTF16String> mProgressDescriptions;  // all there were: readers keep references
    const vidavad::UTF16String* mProgressDescription;      // the current one of them
    std::atomic<AsyncOperationStatus> mStatus{NotStarted};
    AsyncOperationError mError;
    std::exception_ptr mSnapshotFailure;          // for the body, which then never begins
    std::vector<vidavad::UTF16String> mWarnings;  // of the body, as the next one
    std::atomic<bool> mIgnoresCancel{false};

    ProgressChangedSignal mProgressChanged;
    Signal mProcessingStarted;
    Signal mEnded;
    Signal mProcessingFinished;

    mutable std::mutex mStateMutex;  // guards status, error and the progress descriptions
    std::recursive_mutex mRunMutex;

    vidavad::utility::Guid mHash;
    volatile float mProgress = 0.0f;
    float mLastReportedProgress = 0.0f;
    std::atomic<std::uint64_t> mStartTime{0};
    std::atomic<std::uint64_t> mEndTime{0};
};

}  // namespace vtb
