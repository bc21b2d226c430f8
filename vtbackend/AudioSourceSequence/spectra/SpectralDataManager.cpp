/*
 * Queues the spectral requests that documents post and computes them one after another on a worker
 * thread. The free functions at the end build or identify a request and hand it to the single
 * manager, whose PostRequest weighs it against the running request, then against the waiting ones,
 * before it joins the queue. Each request that joins while there is an executor brings one call of
 * ServeNextRequest, which moves the oldest request into mCurrent and computes it. mLock is not
 * recursive, so a method that takes it must not be called with it held.
 */
#include "vtbackend/AudioSourceSequence/spectra/SpectralDataManager.h"

#include "vtbackend/AudioSourceSequence/AudioSourceSequence.h"
#include "vtbackend/layers/vidavad/Debug.h"
#include "vtbackend/layers/vidavad/Executors.h"
#include "vtbackend/layers/vidavad/Failures.h"

#include <algorithm>
#include <exception>

namespace vtb::spectral {

namespace {

constexpr char kPageName[] = "vtb.spectral.SpectralDataManager";

// Ends count as inside, so equal ranges cover each other. Documents are not compared; callers do
// that themselves.
bool Covers(const SpectralDataRequest& inOuter, const SpectralDataRequest& inInner) {
    return inOuter.GetStartTime() <= inInner.GetStartTime() && inOuter.GetEndTime() >= inInner.GetEndTime();
}

SpectralDataRequest::Ptr CreateRequest(const boost::intrusive_ptr<AudioSourceSequence>& inDocument, double inStart,
                                       double inEnd, std::uint32_t inColumnCount, std::uint32_t inValuesPerColumn,
                                       FFTWindowType inWindow, const SpectralDataCache::Ptr& inCache) {
    const SpectralDataRequest::Ptr request(new SpectralDataRequest);
    request->Init(inDocument, inStart, inEnd, inColumnCount, inValuesPerColumn, inWindow, inCache);
    return request;
}

const char* ToText(bool inValue) {
    return inValue ? "True" : "False";
}

void WriteRequest(vidavad::UTF16StringStream& ioPage, const SpectralDataRequest& inRequest) {
    const double sampleRate = inRequest.GetDocument()->GetSampleRate();
    ioPage << inRequest.GetDocument()->GetName() << "\t["
           << vidavad::utility::NumberToString(inRequest.GetStartTime() / sampleRate) << ", "
           << vidavad::utility::NumberToString(inRequest.GetEndTime() / sampleRate) << "]\r\n";
}

// WriteRequest uses the document untested and divides by its sample rate, so both are checked here
// first.
bool CanBeWritten(const SpectralDataRequest::Ptr& inRequest) {
    return inRequest && inRequest->GetDocument() && inRequest->GetDocument()->GetSampleRate() != 0;
}

}  // namespace

SpectralDataManager& SpectralDataManager::GetInstance() {
    static SpectralDataManager instance;
    return instance;
}

// The page callback keeps a plain pointer to this object, so the destructor has to take the page
// back under the same name.
SpectralDataManager::SpectralDataManager() {
    vidavad::debug::RegisterDebugMonitorCallback(
        kPageName, [this](vidavad::UTF16StringStream& ioPage) { OnDebugMonitorCallback(ioPage); });
}

SpectralDataManager::~SpectralDataManager() {
    Terminate();  // a program may end without stopping the engine; its worker must not sleep in what is destroyed here
    vidavad::debug::UnregisterDebugMonitorCallback(kPageName);
}

// The worker.

void SpectralDataManager::Initialize() {
    using namespace vidavad::threads;
    const std::lock_guard lock(mLock);
    mRunning = true;
    mExecutor = CreateSubExecutor(CreateIOBoundExecutor(), 1);
    // Requests posted earlier had no executor to call, so each gets its call now: three waiting
    // requests, three calls.
    for (std::size_t i = 0; i < mQueue.size(); ++i) mExecutor->CallAsynchronously([this] { ServeNextRequest(); });
}

void SpectralDataManager::Terminate() {
    std::shared_ptr<vidavad::threads::AsyncThreadedSubExecutor> executor;
    {
        // mRunning falls before the queue is emptied, so nothing can join it afterwards. The
        // executor is moved out because waiting for it with mLock held would never end:
        // ServeNextRequest needs the lock to finish.
        const std::lock_guard lock(mLock);
        mRunning = false;
        executor.swap(mExecutor);
    }
    CancelCurrentRequest(nullptr);
    if (!executor) return;
    executor->Terminate();
    executor->WaitUntilDrained();
}

/// Runs once for every request that was put into the queue, also for those that have left it.
void SpectralDataManager::ServeNextRequest() {
    SpectralDataRequest::Ptr request;
    {
        const std::lock_guard lock(mLock);
        // RemoveRequestsIf takes requests out but not their calls, so a surplus call may find
        // nothing to do.
        if (mQueue.empty()) return;
        request = mCurrent = mQueue.front();
        mQueue.pop_front();
    }
    try {
        request->ProcessSpectralRequest();
    } catch (const std::exception&) {  // out of memory, most likely: the next one may need less
        vidavad::debug::TraceFailure("A spectral request failed");
    }
    // The local reference outlives this lock guard, so the reset below can't be what lets go of a
    // document under the lock.
    const std::lock_guard lock(mLock);
    mCurrent.reset();
}

SpectralDataRequest::Ptr SpectralDataManager::GetCurrentRequest() const {
    const std::lock_guard lock(mLock);
    return mCurrent;
}

SpectralDataManager::Queue SpectralDataManager::GetPendingRequests() const {
    const std::lock_guard lock(mLock);
    return mQueue;
}

// The queue.

void SpectralDataManager::PostRequest(const SpectralDataRequest::Ptr& inRequest, bool inFullResolution) {
    if (!inRequest || inRequest->GetColumnCount() == 0) return;
    const SpectralDataRequest::Ptr current = GetCurrentRequest();
    // With nothing running, no rule applies: even equal requests queue up side by side.
    if (!current) return EnqueueRequest(inRequest);

    // A cancelled request can't answer for a new one, and one of another document says nothing
    // about it; both cases go on to the queue below.
    if (!current->IsCancelled() && current->GetDocument() == inRequest->GetDocument()) {
        constexpr double kZoomedOut = 0.1;  // samples a column
        // A column of 2500.2 samples against 2500 gives 0.2 / 0.1 = 2 and counts as zoomed out;
        // 2500.05 gives 0.5 and does not.
        const bool isZoomedOut = (inRequest->GetColumnDuration() - current->GetColumnDuration()) / kZoomedOut >= 1.0;
        if (isZoomedOut && Covers(*inRequest, *current)) return ReplaceRequests(current, inRequest);
        const bool isSameRange =
            inRequest->GetStartTime() == current->GetStartTime() && inRequest->GetEndTime() == current->GetEndTime();
        if (inFullResolution) {
            // PromiseNotice changes the running request, so it is asked only once the ranges
            // match. If it fails, that request is cancelled or past its last notice, and the new
            // one must be computed itself.
            if (!isSameRange || !current->PromiseNotice()) EnqueueRequest(inRequest);
            return;
        }
        // Both ends must lie outside. While 3 to 6 runs, a display of 2 to 7 cancels it, but 3 to
        // 7 shares an edge and goes through the queue below.
        if (inRequest->GetStartTime() < current->GetStartTime() && inRequest->GetEndTime() > current->GetEndTime()) {
            current->Cancel();
            return EnqueueRequest(inRequest);
        }
    }

    Queue removed;
    bool isNeeded = true;
    {
        const std::lock_guard lock(mLock);
        isNeeded = ReorderQueue(*inRequest, removed);
    }
    if (!removed.empty()) inRequest->PromiseNotice();  // those may have promised one
    if (isNeeded) EnqueueRequest(inRequest);
}

/// The view has zoomed out: what it asked for before within the new range is of no use. Another view may want the rest.
/// But the running request may just have computed the very columns that the new one wants, and will not say so any
/// more.
void SpectralDataManager::ReplaceRequests(const SpectralDataRequest::Ptr& inCurrent,
                                          const SpectralDataRequest::Ptr& inRequest) {
    // The queue is cleaned before the cancelling, or the worker could go on to a request that is
    // about to be removed.
    RemoveRequestsIf([&](const SpectralDataRequest& inQueued) {
        return inQueued.GetDocument() == inRequest->GetDocument() && Covers(*inRequest, inQueued);
    });
    inCurrent->Cancel();
    inRequest->PromiseNotice();
    EnqueueRequest(inRequest);
}

/// Takes out what the request covers. False, and nothing changed, when it is covered itself. Called with the lock held.
bool SpectralDataManager::ReorderQueue(const SpectralDataRequest& inRequest, Queue& outRemoved) {
    Queue kept, covered;
    for (const SpectralDataRequest::Ptr& queued : mQueue) {
        const bool isSameDocument = queued->GetDocument() == inRequest.GetDocument();
        // With 1 to 3 waiting, a request for 1 to 2 is dropped if the waiting one can still
        // promise a notice. If it can't, the search goes on, and a waiting request of the same
        // range is taken out instead.
        if (isSameDocument && Covers(*queued, inRequest) && queued->PromiseNotice()) return false;
        (isSameDocument && Covers(inRequest, *queued) ? covered : kept).push_back(queued);
    }
    mQueue.swap(kept);
    outRemoved.swap(covered);
    return true;
}

void SpectralDataManager::EnqueueRequest(const SpectralDataRequest::Ptr& inRequest) {
    const std::lock_guard lock(mLock);
    if (!mRunning) return;  // nobody would serve it, and it holds its document
    mQueue.push_back(inRequest);
    // Called under the lock, so Terminate can't take the executor away between the test and the
    // call.
    if (mExecutor) mExecutor->CallAsynchronously([this] { ServeNextRequest(); });
}

template <class Predicate>
void SpectralDataManager::RemoveRequestsIf(const Predicate& inPredicate) {
    // Declared before the lock guard and so destroyed after it: the removed requests are let go
    // once the lock is free.
    Queue removed;
    const std::lock_guard lock(mLock);
    for (auto place = mQueue.begin(); place != mQueue.end();) {
        // Advanced before the splice, because the spliced element belongs to the other list and
        // its successor would be looked for there.
        const auto request = place++;
        if (inPredicate(**request)) removed.splice(removed.end(), mQueue, request);
    }
}

void SpectralDataManager::RemoveRequestFromQueue(const vidavad::utility::Guid& inID) {
    RemoveRequestsIf([&](const SpectralDataRequest& inQueued) { return inQueued.GetID() == inID; });
}

void SpectralDataManager::CancelCurrentRequest(const boost::intrusive_ptr<AudioSourceSequence>& inDocument) {
    const auto isMeant = [&](const SpectralDataRequest& inRequest) {
        return !inDocument || inRequest.GetDocument() == inDocument;
    };
    // The queue comes first: a request the worker takes in the meantime has become the current one
    // and is caught by the second step.
    RemoveRequestsIf(isMeant);
    const SpectralDataRequest::Ptr current = GetCurrentRequest();
    if (current && isMeant(*current)) current->Cancel();
}

// The debug page.

void SpectralDataManager::OnDebugMonitorCallback(vidavad::UTF16StringStream& ioPage) const {
    WriteWorkerState(ioPage);
    ioPage << "Current Operation:\r\n";
    if (const SpectralDataRequest::Ptr current = GetCurrentRequest(); CanBeWritten(current)) {
        ioPage << "\t";
        WriteRequest(ioPage, *current);
    }
    // A copy, so the page is written without blocking the worker. The lock was free since the
    // running request was read, so the two may stem from different moments.
    const Queue pending = GetPendingRequests();
    ioPage << "Pending Operations:  " << static_cast<std::uint64_t>(pending.size()) << "\r\n";
    constexpr std::int32_t kListed = 11;
    std::int32_t number = 0;
    for (const SpectralDataRequest::Ptr& request : pending) {
        // Counted before the test below, so the number is the place in the queue, and a skipped
        // request leaves a gap.
        if (++number > kListed) break;
        if (!CanBeWritten(request)) continue;
        ioPage << "\t[" << number << "] ";
        WriteRequest(ioPage, *request);
    }
}

void SpectralDataManager::WriteWorkerState(vidavad::UTF16StringStream& ioPage) const {
    const std::lock_guard lock(mLock);
    if (!mExecutor) return;
    ioPage << "Thread Count:  " << static_cast<std::int32_t>(mExecutor->GetThreadCount()) << "\r\n"
           << "Terminated:  " << ToText(mExecutor->IsTerminated()) << "\r\n"
           << "Request Process Enabled:  " << ToText(mRunning) << "\r\n"
           << "Request Process Stopped:  " << ToText(!mRunning) << "\r\n";
}

// What documents call.

void PostFullResolutionRequest(const boost::intrusive_ptr<AudioSourceSequence>& inDocument, double inStart,
                               double inEnd, std::uint32_t inColumnCount, std::uint32_t inValuesPerColumn,
                               FFTWindowType inWindow, const SpectralDataCache::Ptr& inCache) {
    SpectralDataManager::GetInstance().PostRequest(
        CreateRequest(inDocument, inStart, inEnd, inColumnCount, inValuesPerColumn, inWindow, inCache), true);
}

// The request comes back even if the queue has dropped it in favour of another. Its ID serves
// RemoveSpectralRequest, which leaves it alone once it runs.
SpectralDataRequest::Ptr PostDisplayRequest(const boost::intrusive_ptr<AudioSourceSequence>& inDocument, double inStart,
                                            double inEnd, std::uint32_t inColumnCount, std::uint32_t inValuesPerColumn,
                                            FFTWindowType inWindow, const SpectralDataCache::Ptr& inCache) {
    const auto request = CreateRequest(inDocument, inStart, inEnd, inColumnCount, inValuesPerColumn, inWindow, inCache);
    SpectralDataManager::GetInstance().PostRequest(request, false);
    return request;
}

void RemoveSpectralRequest(const vidavad::utility::Guid& inID) {
    SpectralDataManager::GetInstance().RemoveRequestFromQueue(inID);
}

void CancelCurrentSpectralRequest(const boost::intrusive_ptr<AudioSourceSequence>& inDocument) {
    SpectralDataManager::GetInstance().CancelCurrentRequest(inDocument);
}

}  // namespace vtb::spectral
