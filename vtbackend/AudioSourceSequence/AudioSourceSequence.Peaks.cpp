#include "vtbackend/AudioSourceSequence/AudioSourceSequence.h"

#include "vtbackend/AudioSourceSequence/peaks/PeakThreadQueue.h"
#include "vtbackend/layers/vidavad/Debug.h"
#include "vtbackend/layers/zedevirav/ReadingThreads.h"

#include <algorithm>

namespace vtb {

namespace {

constexpr std::int64_t kScanBlock = 49152;  // a whole number of peaks

}  // namespace

void AudioSourceSequence::GeneratePeakData(const Ptr& inDocument, std::int64_t inStart, std::int64_t inLength,
                                           bool inNotify) {
    VIDAVAD_PROFILE_SCOPE("AudioSourceSequence::GeneratePeakData");
    inDocument->OutdatePeaks(inStart, inLength);
    inDocument->GeneratePeakDataImpl(inNotify);
}

void AudioSourceSequence::GeneratePeakDataImpl(bool inNotify) {
    /// Whoever waits for the end of the scan must hear of it however it ends. When there is another run to come, they
    /// wait for that one too.
    struct End {
        AudioSourceSequence& document;
        const bool isTold;
        ~End() {
            pk::OverviewScan& scan = document.mOverviewScan;
            if (isTold) scan.OweEnd();
            const bool isDue = !scan.PutOffEnd(pk::PeakThreadQueue::IsPending(&document)) && scan.TakeEnd();
            if (isDue && !scan.IsStopped())
                document.PostNotice(NotifyPeakGenerationFinished);
            else if (isDue || isTold)  // the notice of the start may be on its way still, and find that all is over
                document.PostNotice([](const Ptr& inDocument) { inDocument->mOverviewScan.TellEnd(); });
            scan.HeedNoMore();
            document.mPeakGenerationFinishedToQueue(&document);
        }
    };
    const bool isTold = inNotify && !mOverviewScan.IsStopped();
    mOverviewScan.Begin();
    const End end{*this, isTold};
    if (isTold) {
        // Once the scan is stopped, its end is not told either.
        PostNotice([](const Ptr& inDocument) {
            if (!inDocument->mOverviewScan.IsStopped()) NotifyPeakGenerationStarted(inDocument);
        });
    }
    CalcPeakData(inNotify);
}

/// The overview fills before the user's eyes. Edits go on meanwhile: their peaks say what is still to be measured,
/// wherever it has moved. What cannot be read is left to the next run, and so is all that is asked for anew meanwhile:
/// other documents wait.
void AudioSourceSequence::CalcPeakData(bool inNotify) {
    std::int64_t done = 0, total = 0;
    const auto isStopped = [&] {
        return mOverviewScan.IsStopped() || pk::PeakThreadQueue::IsCancelled(*this) ||
               (!inNotify && mOverviewScan.IsLate()) || (done >= total && pk::PeakThreadQueue::IsPending(this));
    };
    std::vector<float> buffer(kScanBlock);
    PeakScans scans;
    {
        const ReadLock lock(mChannelMapLock);
        total = CountOutdatedPeaks();
    }
    for (bool isHeeding = true; isHeeding;) {
        while (const std::int64_t scanned = isStopped() ? 0 : ScanNextPeaks(scans, buffer.data())) {
            done += scanned;
            mOverviewScan.GetProgress().Set(done, std::max(done, total));
        }
        const EditLock lock(mChannelMapLock);
        isHeeding = !isStopped() && std::any_of(mChannels.begin(), mChannels.end(), [&](const auto& inEntry) {
            return inEntry.second->IsThereMoreToScan(scans[inEntry.second]);
        });
        if (!isHeeding) mOverviewScan.HeedNoMore();
    }
    const bool mustGoOn = !inNotify && mOverviewScan.IsLate() && !mOverviewScan.IsStopped();
    if (mustGoOn) pk::PeakThreadQueue::Queue(this, false);
}

/// A block of every channel. Returns how many samples that were in all, 0 when none are left. Edits do not wait for it,
/// and it waits for what is played.
std::int64_t AudioSourceSequence::ScanNextPeaks(PeakScans& ioScans, float* ioBuffer) {
    zedevirav::ReadingThreads::Instance().GiveWay();
    std::vector<AudioSourceChannel::Ptr> channels;
    {
        const ReadLock lock(mChannelMapLock);
        for (const auto& [index, channel] : mChannels) channels.push_back(channel);
    }
    std::int64_t scanned = 0;
    for (const AudioSourceChannel::Ptr& channel : channels)
        scanned += channel->ScanPeakData(kScanBlock, ioScans[channel], ioBuffer);
    return scanned;
}

std::int64_t AudioSourceSequence::CountOutdatedPeaks() const {
    std::int64_t count = 0;
    for (const auto& [index, channel] : mChannels) count += channel->CountOutdatedPeakData();
    return count;
}

void AudioSourceSequence::OutdatePeaks(std::int64_t inStart, std::int64_t inLength) {
    const ReadLock lock(mChannelMapLock);
    for (const auto& [index, channel] : mChannels) channel->OutdatePeakData(inStart, inStart + inLength);
}

/// With the locks held, after an edit. Whoever shows the document hears of the end, for only then there is all to be
/// shown. A run that goes on measures what the edit has left to it.
void AudioSourceSequence::ScanEditedPeaks() {
    if (mOverviewScan.IsStopped() || HasWholeOverview()) return;
    mOverviewScan.Announce();
    const bool isHeeded = mOverviewScan.IsRunning() && !pk::PeakThreadQueue::IsCancelled(*this);
    if (!isHeeded && !pk::PeakThreadQueue::IsPending(this)) pk::PeakThreadQueue::Queue(this, true);
}

void AudioSourceSequence::QueuePeakScan(bool inNotify) {
    if (inNotify || !pk::PeakThreadQueue::IsPending(this)) pk::PeakThreadQueue::Queue(this, inNotify);
}

void AudioSourceSequence::TryRescanPeak(bool inNotify) {
    OutdatePeaks(0, kLastPosition);
    mOverviewScan.Want();
    QueuePeakScan(inNotify);
}

void AudioSourceSequence::RescanPeakForCrashRecovery() {
    OutdatePeaks(0, kLastPosition);
    RequestAnnouncedScan();
}

/// Everybody who asks is told of the scan from now on, though it may wait in line.
void AudioSourceSequence::RequestAnnouncedScan() {
    mOverviewScan.Want();
    mOverviewScan.Announce();
    QueuePeakScan(true);
}

void AudioSourceSequence::StopGeneratePeakData() {
    mOverviewScan.Stop();
    pk::PeakThreadQueue::Leave(this);
    ForgetPeakRequests();
}

void AudioSourceSequence::ForgetPeakRequests() {
    mOverviewScan.Forget();
    if (mOverviewScan.TakeEnd() && !mOverviewScan.IsStopped()) PostNotice(NotifyPeakGenerationFinished);
}

void AudioSourceSequence::SetHighPriority() {
    pk::PeakThreadQueue::SetHighPriority(this);
}

void AudioSourceSequence::NotifyPeakGenerationStarted(const Ptr& inDocument) {
    if (inDocument) inDocument->NotifyPeakGenerationStartedImpl();
}

/// The first scan of a document has been announced by the flag already.
void AudioSourceSequence::NotifyPeakGenerationStartedImpl() {
    if (mOverviewScan.TellStart()) mPeakGenerationStarted(this);
}

void AudioSourceSequence::NotifyPeakGenerationFinished(const Ptr& inDocument) {
    if (inDocument) inDocument->NotifyPeakGenerationFinishedImpl();
}

void AudioSourceSequence::NotifyPeakGenerationFinishedImpl() {
    mOverviewScan.TellEnd();
    mPeakGenerationFinished(this);
}

}  // namespace vtb
