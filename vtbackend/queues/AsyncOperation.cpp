#include "vtbackend/queues/AsyncOperation.h"

#include "vtbackend/AudioFileSubSystem/Drive.h"
#include "vtbackend/core/ThreadUtils.h"
#include "vtbackend/core/TimeLeft.h"
#include "vtbackend/layers/vidavad/Config.h"
#include "vtbackend/layers/vidavad/Insist.h"
#include "vtbackend/layers/vidavad/Locks.h"
#include "vtbackend/layers/vidavad/System.h"
#include "vtbackend/queues/EndOfRun.h"

#include <algorithm>
#include <cmath>
#include <new>
#include <span>
#include <thread>
#include <utility>
#include <vector>

namespace vtb {

namespace {

using vidavad::threads::Insist;  // on what an operation would never end without, and hold up all others
using vidavad::utility::HighPrecisionTime;
using Function = boost::function<void()>;

constexpr std::uint32_t kThrownObjectCode = 0xE06D7363;  // stands for every exception that is none of ours
constexpr float kReportedProgressStep = 0.05f;           // percent

/// The operations whose bodies run on this thread, or wait for what it does just now.
thread_local std::vector<const AsyncOperation*> sBodies;

class BodiesScope {
public:
    explicit BodiesScope(std::span<const AsyncOperation* const> inBodies) : mCountBefore(sBodies.size()) {
        sBodies.insert(sBodies.end(), inBodies.begin(), inBodies.end());
    }
    ~BodiesScope() { sBodies.resize(mCountBefore); }
    BodiesScope(const BodiesScope&) = delete;
    BodiesScope& operator=(const BodiesScope&) = delete;

private:
    const std::size_t mCountBefore;
};

/// Where the main loop throws the call away, at shut-down, it is made here.
void CallOnUIThreadAndWait(const Function& inFunction) {
    bool isMade = false;
    const Function make = [&, waiting = sBodies] {
        isMade = true;
        const BodiesScope scope(waiting);
        inFunction();
    };
    vidavad::threads::Gate gate(false);
    ThreadUtils::SynchronousWrapper(make, gate).Execute(ThreadUtils::GetUIThreadExecutor());
    if (!isMade) inFunction();
}

}  // namespace

AsyncOperation::AsyncOperation(const vidavad::UTF16String& inProgressDescription,
                               const vidavad::UTF16String& inGeneralDescription)
    : mGeneralDescription(inGeneralDescription),
      mProgressDescription(&*mProgressDescriptions.insert(inProgressDescription).first) {}

AsyncOperation::~AsyncOperation() {
    mLink->Cut();
}

const vidavad::UTF16String& AsyncOperation::GetProgressDescription() const {
    const std::lock_guard lock(mStateMutex);
    return *mProgressDescription;
}

void AsyncOperation::SetProgressDescription(vidavad::UTF16String inText) {
    const std::lock_guard lock(mStateMutex);
    mProgressDescription = &*mProgressDescriptions.insert(std::move(inText)).first;
}

const vidavad::UTF16String& AsyncOperation::GetGeneralDescription() const {
    return mGeneralDescription;
}

void AsyncOperation::GetCompletionText(vidavad::UTF16String& outText) const {
    outText.clear();
}

AsyncOperation::AsyncOperationStatus AsyncOperation::GetOperationStatus() {
    return mStatus;
}

AsyncOperationError AsyncOperation::GetOperationError() {
    const std::lock_guard lock(mStateMutex);
    return mError;
}

/// Read beside the body, which writes this one word at any time. No sanitizer needs to know.
__attribute__((no_sanitize("thread"))) float AsyncOperation::GetProgress() const {
    return mProgress;
}

std::uint64_t AsyncOperation::GetStartTime() const {
    return mStartTime;
}

double AsyncOperation::GetDurationOfOperationInSeconds() const {
    const std::uint64_t start = mStartTime, end = mEndTime;
    return start < end ? HighPrecisionTime::ConvertTimeStampToSeconds(end - start) : -1.0;
}

double AsyncOperation::GetTimeLeftInOperationInSeconds() const {
    {
        const std::lock_guard lock(mStateMutex);
        if (mStatus != Processing) return -1.0;
    }
    return EstimateSecondsLeft(mStartTime, GetProgress());
}

void AsyncOperation::Cancel() {
    mCancelRequested = true;
    AsyncOperationStatus status = NotStarted;
    {
        const std::lock_guard lock(mStateMutex);
        status = mStatus;
        // Its start can only be told yet because of an earlier cancel, which goes on to tell the end.
        if (status == NotStarted && mNotifications > 0) return;
    }
    if (status == Processing) ExpectEnd();
    if (status != NotStarted) return;
    ThreadUtils::CallFunctionOnUIThread([self = Ptr(this)] {
        self->NotifyProcessStarting();
        self->EndUnbegun() ? self->NotifyProcessFinished() : self->ExpectEnd();
    });
}

/// Most bodies end with their next step.
void AsyncOperation::ExpectEnd() {
    const auto leave = [link = mLink] {
        if (const Ptr operation = link->Get()) operation->LeaveBehind();
    };
    const auto patience = static_cast<std::uint32_t>(afs::Patience::GetLastChance().count());
    vidavad::threads::AsyncCallFromMainThread(leave, patience);
}

void AsyncOperation::LeaveBehind() {
    AsyncOperationError error;
    if (!mIgnoresCancel && !mReplacePermit.Withdraw()) {
        error = {AsyncOperationError::kGenericFailure,
                 vidavad::ZString("$$$/VtBackEnd/AsyncOperation/Unanswered=The drive does not answer. The file may be "
                                  "saved all the same once it does.")};
    }
    EndLeftBehind(error);
}

void AsyncOperation::EndLeftBehind(const AsyncOperationError& inError) {
    {
        const std::lock_guard lock(mStateMutex);
        if (mStatus != Processing) return;
        mError = inError;
        mStatus = inError.HasError() ? Failed : mIgnoresCancel ? Completed : Canceled;
        mIsLeftBehind = true;  // last: who looks without the lock takes the two together
    }
    NotifyProcessFinished();
}

/// False when a worker has taken it up: then it comes to an end of its own.
bool AsyncOperation::EndUnbegun() {
    {
        const std::lock_guard lock(mStateMutex);
        if (mStatus != NotStarted) return false;
        mStatus = Canceled;
    }
    const EndOfRun release([this] { ReleaseSnapshot(); });
    return true;
}

void AsyncOperation::EmergencyAbort() {
    mAborted = true;
    // A cancelled operation that is just telling its listeners tells them all.
    if (!mCancelRequested || mNotifications == 0) {
        EndUnbegun();  // first: from then on nobody can begin to wait for its end
        Silence(mProcessingStarted);
        Silence(mProcessingFinished);
    }
    mCancelRequested = true;
    if (WaitForBody()) ThreadUtils::CallFunctionOnUIThread([self = Ptr(this)] { self->Notify(self->mEnded); });
}

void AsyncOperation::Silence(Signal& ioSignal) {
    const std::lock_guard lock(ioSignal.mutex);
    ioSignal.signal.disconnect_all_slots();
}

/// The body may itself wait for the main thread, so that one goes on with its work. False for a body that waits for the
/// caller: it ends once that has returned.
bool AsyncOperation::WaitForBody() {
    if (std::find(sBodies.begin(), sBodies.end(), this) != sBodies.end()) return false;
    if (ThreadUtils::IsCallingThreadUIThread()) {
        ThreadUtils::WaitUntil([this] { return mRunMutex.try_lock(); });
    } else {
        mRunMutex.lock();
    }
    mRunMutex.unlock();
    return true;
}

void AsyncOperation::ProcessStart(bool inWaitForFinish) {
    {
        const std::lock_guard lock(mStateMutex);
        if (mStatus != NotStarted) return;
        mStatus = Processing;
    }
    const Ptr self(this);
    Insist([this] { CallOnUIThreadAndWait([this] { Begin(); }); });
    Insist([] { sBodies.reserve(sBodies.size() + 1); });

    AsyncOperationError error;
    mStartTime = HighPrecisionTime::GetCurrentTime();
    const AsyncOperationStatus status = RunBody(error);
    mEndTime = HighPrecisionTime::GetCurrentTime();

    Insist([&] {
        const Function finish = [self, status, error] { ProcessFinish(self, status, error); };
        if (inWaitForFinish)
            CallOnUIThreadAndWait(finish);
        else
            ThreadUtils::CallFunctionOnUIThread(finish);
    });
}

AsyncOperation::AsyncOperationStatus AsyncOperation::RunBody(AsyncOperationError& outError) {
    const std::lock_guard running(mRunMutex);
    const AsyncOperation* const body = this;
    const BodiesScope scope({&body, 1});
    const EndOfRun release([this] { ReleaseSnapshot(); });
    const vidavad::filesupport::ReplacePermit::Scope permit(mReplacePermit);
    if (mAborted) return Canceled;
    if (ProcessGuardMachineException(outError) == Failed) {
        mCancelRequested = true;
        return Failed;
    }
    return mCancelRequested && !mIgnoresCancel ? Canceled : Completed;
}

/// No signal handler stands around the body: a jump out of it would leave documents locked for good.
AsyncOperation::AsyncOperationStatus AsyncOperation::ProcessGuardMachineException(AsyncOperationError& outError) {
    try {
        return ProcessGuardCPPException(outError);
    } catch (...) {
        Insist([&] { CreateUnknownExceptionError(outError, kThrownObjectCode); });
        return Failed;
    }
}

AsyncOperation::AsyncOperationStatus AsyncOperation::ProcessGuardCPPException(AsyncOperationError& outError) {
    // Made while there still is memory.
    static const AsyncOperationError outOfMemory(
        AsyncOperationError::kGenericFailure,
        vidavad::config::Localizer::Get("$$$/VtBackEnd/AsyncOperation/BadAllocError=An error was encountered: Not "
                                        "enough memory to perform operation"));
    try {
        if (mSnapshotFailure) std::rethrow_exception(mSnapshotFailure);
        Process();
    } catch (const AsyncOperationException& exception) {
        outError = exception.GetError();
        if (outError.HasError()) return Failed;
    } catch (const std::bad_alloc&) {
        Insist([&] { outError = outOfMemory; });
        return Failed;
    } catch (const vidavad::config::lum_exception& exception) {  // ours tell the reason in words
        Insist([&] {
            outError = {AsyncOperationError::kGenericFailure, vidavad::filesupport::FromNativePath(exception.what())};
        });
        return Failed;
    }
    return Processing;
}

void AsyncOperation::ProcessFinish(Ptr inOperation, AsyncOperationStatus inStatus, AsyncOperationError inError) {
    {
        const std::lock_guard lock(inOperation->mStateMutex);
        if (inOperation->mIsLeftBehind) return;
        inOperation->mStatus = inStatus;
        inOperation->mError = std::move(inError);
        for (auto& warning : inOperation->mWarnings) inOperation->mError.AddWarning(std::move(warning));
    }
    inOperation->NotifyProcessFinished();
}

/// The snapshot comes first: whoever hears of the start may edit at once.
void AsyncOperation::Begin() {
    try {
        TakeSnapshot();
    } catch (...) {
        mSnapshotFailure = std::current_exception();
    }
    NotifyProcessStarting();
}

void AsyncOperation::NotifyProcessStarting() {
    Notify(mProcessingStarted);
}

void AsyncOperation::NotifyProcessFinished() {
    Notify(mEnded);
    Notify(mProcessingFinished);
}

void AsyncOperation::Notify(Signal& ioSignal) {
    const std::lock_guard lock(ioSignal.mutex);
    if (std::exchange(ioSignal.told, true)) return;
    ++mNotifications;
    ioSignal.signal(Ptr(this));
    ioSignal.signal.disconnect_all_slots();  // with what they hold
    --mNotifications;
}

boost::signals2::connection AsyncOperation::ConnectToProgressChangedSignal(
    const ProgressChangedSignal::slot_type& inSlot) {
    return mProgressChanged.connect(inSlot);
}

boost::signals2::connection AsyncOperation::ConnectToProcessingStartedSignal(const ProcessingSignal::slot_type& inSlot,
                                                                             int inGroup) {
    return Connect(mProcessingStarted, NotStarted, inSlot, inGroup);
}

boost::signals2::connection AsyncOperation::ConnectToProcessingFinishedSignal(const ProcessingSignal::slot_type& inSlot,
                                                                              int inGroup) {
    return Connect(mProcessingFinished, Processing, inSlot, inGroup);
}

boost::signals2::connection AsyncOperation::ConnectToEnd(const ProcessingSignal::slot_type& inSlot, int inGroup) {
    return Connect(mEnded, Processing, inSlot, inGroup);
}

/// Slots, which run under the signal's mutex, take the state mutex. So the signal is only tried while this holds it.
boost::signals2::connection AsyncOperation::Connect(Signal& ioSignal, AsyncOperationStatus inLastStatus,
                                                    const ProcessingSignal::slot_type& inSlot, int inGroup) {
    for (;; std::this_thread::yield()) {
        const std::lock_guard state(mStateMutex);
        if (mStatus > inLastStatus) return {};
        const std::unique_lock signal(ioSignal.mutex, std::try_to_lock);
        if (!signal) continue;
        return ioSignal.told ? boost::signals2::connection() : ioSignal.signal.connect(inGroup, inSlot);
    }
}

bool AsyncOperation::SetProgress(float inPercent) {
    if (mIsLeftBehind) return true;  // whoever has listened may be gone
    if (inPercent != mProgress) {
        mProgress = inPercent;
        if (inPercent == 100.0f || std::abs(inPercent - mLastReportedProgress) > kReportedProgressStep) {
            mProgressChanged(inPercent, mCancelRequested);
            mLastReportedProgress = inPercent;
        }
    }
    return mCancelRequested;
}

}  // namespace vtb
