#include "vtbackend/AudioSourceSequence/AudioSourceSequence.h"

#include "vtbackend/AudioSourceSequence/peaks/PeakThreadQueue.h"
#include "vtbackend/layers/vidavad/Debug.h"

#include <algorithm>

namespace vtb {

namespace {

constexpr std::int64_t kScanBlock = 49152;  // a whole number of peaks

/// A channel, and the peaks that are to replace its own. Without these the scan writes into its own.
struct Target {
    AudioSourceChannel::Ptr channel;
    pk::PeakChannel::Ptr peaks;
};

void ScanBlock(const std::vector<Target>& inTargets, std::int64_t inStart, std::int64_t inCount, float* ioBuffer) {
    for (const auto& [channel, peaks] : inTargets) {
        const std::int64_t count = std::min(inCount, channel->GetDuration() - inStart);
        if (count > 0) channel->RecalcPeakData(peaks, inStart, count, ioBuffer);
    }
}

/// Scans the next block that has no peaks yet, wherever edits have moved it. Returns how many samples are left.
std::int64_t CompletePeaks(const std::vector<Target>& inTargets, float* ioBuffer) {
    std::int64_t left = 0;
    for (const Target& target : inTargets)
        left = std::max(left, target.channel->CompletePeakData(kScanBlock, ioBuffer));
    return left;
}

}  // namespace

void AudioSourceSequence::GeneratePeakData(const Ptr& inDocument, std::int64_t inStart, std::int64_t inLength,
                                           bool inNotify) {
    VIDAVAD_PROFILE_SCOPE("AudioSourceSequence::GeneratePeakData");
    inDocument->GeneratePeakDataImpl(inStart, inLength, inNotify);
}

void AudioSourceSequence::GeneratePeakDataImpl(std::int64_t inStart, std::int64_t inLength, bool inNotify) {
    /// Whoever waits for the end of the scan must hear of it however it ends. When it is about to repeat itself, they
    /// wait for the last run, for only that leaves an overview to be shown.
    struct End {
        AudioSourceSequence& document;
        ~End() {
            if (document.mStopPeaks)
                document.ForgetPeakRequests();
            else if (!pk::PeakThreadQueue::IsPending(&document) && document.mIsFinishDue.exchange(false))
                document.PostNotice(NotifyPeakGenerationFinished);
            document.mPeakGate.Open();
            document.mPeakGenerationFinishedToQueue(&document);
        }
    };
    mPeakGate.Close();
    const End end{*this};
    mPeakProgress.Begin();
    mStopRegeneration = false;
    if (inNotify && !mStopPeaks) {
        mIsFinishDue = true;
        // Once the scan is stopped, its end is not told either.
        PostNotice([](const Ptr& inDocument) {
            if (!inDocument->mStopPeaks) NotifyPeakGenerationStarted(inDocument);
        });
    }
    CalcPeakData(inStart, inLength, inNotify);
}

/// A notified scan writes into the overview itself, which fills before the user's eyes. Others replace it at the end,
/// unless an edit came between.
void AudioSourceSequence::CalcPeakData(std::int64_t inStart, std::int64_t inLength, bool inNotify) {
    std::vector<Target> targets;
    bool isFirst = inNotify;  // there are no peaks yet, so every scan of a block begins where they end
    {
        const ReadLock lock(mChannelMapLock);
        for (const auto& [index, channel] : mChannels) {
            targets.push_back({channel, inNotify ? nullptr : pk::CreatePeakChannels(1, 0).front()});
            isFirst = isFirst && channel->GetPeakChannel()->GetDuration() == 0;
        }
    }

    const auto isStopped = [&] {
        return mStopPeaks || pk::PeakThreadQueue::IsCancelled() || (!inNotify && mStopRegeneration);
    };
    std::vector<float> buffer(kScanBlock);
    for (std::int64_t done = isFirst ? inLength : 0; done < inLength && !isStopped();) {
        const ReadLock lock(mChannelMapLock);
        const std::int64_t count = std::min(kScanBlock, inLength - done);
        ScanBlock(targets, inStart + done, count, buffer.data());
        done += count;
        mPeakProgress.Set(done, inLength);
    }
    for (bool isWhole = !inNotify; !isWhole && !isStopped();) {
        const ReadLock lock(mChannelMapLock);
        const std::int64_t left = CompletePeaks(targets, buffer.data()), duration = mDuration;
        isWhole = left == 0;
        if (duration > 0) mPeakProgress.Set(std::max<std::int64_t>(duration - left, 0), duration);
    }

    // The edits wait until it is settled whether the overview is up to date.
    const std::lock_guard lock(mChannelMapLock);
    if (inNotify && !isStopped()) CompletePeaks(targets, buffer.data());
    const bool isAskedAgain = mRescanRequests.exchange(0) > 1;  // they rely on this scan's repeating itself
    if (!inNotify && !isAskedAgain && !isStopped())
        for (const auto& [channel, peaks] : targets) channel->SetPeakChannel(peaks);
    const bool isOvertaken = (!isFirst && (mStopRegeneration || inStart + inLength < mDuration)) || !HasWholeOverview();
    if (isAskedAgain || (isOvertaken && !pk::PeakThreadQueue::IsCancelled())) RepeatPeakScan();
}

void AudioSourceSequence::RepeatPeakScan() {
    if (mStopPeaks || pk::PeakThreadQueue::IsPending(this)) return;
    if (++mRescanRequests == 1) pk::PeakThreadQueue::Queue(this, false);
}

bool AudioSourceSequence::HasWholeOverview() const {
    return std::all_of(mChannels.begin(), mChannels.end(), [](const auto& inEntry) {
        return inEntry.second->GetPeakChannel()->GetDuration() == inEntry.second->GetDuration();
    });
}

void AudioSourceSequence::TryRescanPeak(bool inNotify) {
    if (IsFirstPeakRequest()) pk::PeakThreadQueue::Queue(this, inNotify);
}

void AudioSourceSequence::RescanPeakForCrashRecovery() {
    RequestAnnouncedScan();
}

/// Everybody who asks is told of the scan from now on, though it may wait in line.
void AudioSourceSequence::RequestAnnouncedScan() {
    if (!IsFirstPeakRequest()) return;
    mGeneratingPeaks = true;
    mIsFinishDue = true;
    pk::PeakThreadQueue::Queue(this, true);
}

/// The scan that waits or runs repeats itself for the others.
bool AudioSourceSequence::IsFirstPeakRequest() {
    mStopPeaks = false;
    return ++mRescanRequests == 1;
}

void AudioSourceSequence::ForgetPeakRequests() {
    mRescanRequests = 0;
    mIsFinishDue = false;
    mGeneratingPeaks = false;
}

void AudioSourceSequence::SetHighPriority() {
    pk::PeakThreadQueue::SetHighPriority(this);
}

void AudioSourceSequence::NotifyPeakGenerationStarted(const Ptr& inDocument) {
    if (inDocument) inDocument->NotifyPeakGenerationStartedImpl();
}

/// The first scan of a document has been announced by the flag already.
void AudioSourceSequence::NotifyPeakGenerationStartedImpl() {
    if (!mGeneratingPeaks.exchange(true)) mPeakGenerationStarted(this);
}

void AudioSourceSequence::NotifyPeakGenerationFinished(const Ptr& inDocument) {
    if (inDocument) inDocument->NotifyPeakGenerationFinishedImpl();
}

void AudioSourceSequence::NotifyPeakGenerationFinishedImpl() {
    mGeneratingPeaks = false;
    mPeakGenerationFinished(this);
}

vidavad::UTF16String AudioSourceSequence::GetPeakProgressText() const {
    return mPeakProgressText;
}

double AudioSourceSequence::GetTimeLeftForPeakGenerationInSeconds() const {
    return mPeakProgress.GetSecondsLeft();
}

}  // namespace vtb
