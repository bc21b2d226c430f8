#pragma once

#include "vtbackend/AudioSourceSequence/ScanProgress.h"

#include <atomic>

namespace vtb::pk {

/// Where the scan of a document's overview stands: who wants it, who has been told of it, whether it runs. What there
/// is to scan the peaks know themselves.
///
/// A run of the scan asks between blocks what others have said meanwhile. Any thread may call it.
class OverviewScan {
public:
    // For those who want an overview.
    void Want() { mIsStopped = false; }
    void Stop() { mIsStopped = true; }      // nobody waits for it any more, until somebody wants it again
    void LetOthersGo() { mIsLate = true; }  // a run that nobody was told of goes back to the end of the line
    bool IsRunning() const { return mIsRunning; }

    // What is told. Listeners who heard of a start wait for an end, however many runs lie between.
    void Announce() { mIsEndDue = mIsAnnounced = true; }
    bool IsAnnounced() const { return mIsAnnounced; }
    bool TellStart() { return !mIsAnnounced.exchange(true); }  // false when it was announced before
    void TellEnd() { mIsAnnounced = mIsEndDue.load(); }        // there may be another one to come
    void OweEnd() { mIsEndDue = true; }
    /// Until the next run has ended, but no longer: somebody may ask for another one all the time.
    bool PutOffEnd(bool inIsRunToCome) {
        mIsPutOff = inIsRunToCome && mIsEndDue && !mIsPutOff;
        return mIsPutOff;
    }
    bool TakeEnd() { return mIsEndDue.exchange(false); }  // true: it is to be told now
    void Forget() { mIsAnnounced = false; }

    // For the run.
    void Begin() {
        mIsRunning = true;
        mIsLate = false;
        mProgress.Begin();
    }
    bool IsStopped() const { return mIsStopped; }
    bool IsLate() const { return mIsLate; }
    /// With the document's channels locked, so that every edit either is heeded by the run or asks for the next one.
    void HeedNoMore() { mIsRunning = false; }

    ScanProgress& GetProgress() { return mProgress; }
    const ScanProgress& GetProgress() const { return mProgress; }

private:
    std::atomic<bool> mIsStopped{false};
    std::atomic<bool> mIsLate{false};
    std::atomic<bool> mIsRunning{false};
    std::atomic<bool> mIsAnnounced{false};
    std::atomic<bool> mIsEndDue{false};
    std::atomic<bool> mIsPutOff{false};
    ScanProgress mProgress;
};

}  // namespace vtb::pk
