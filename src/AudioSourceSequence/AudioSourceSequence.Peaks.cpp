#include "AudioSourceSequence/AudioSourceSequence.h"

#include "AudioSourceSequence/peaks/PeakThreadQueue.h"
#include "core/ThreadUtils.h"
#include "vidavad/Debug.h"

#include <algorithm>

namespace vtb {

namespace {

constexpr std::int64_t kScanBlock = 49152;  // a whole number of peaks

}  // namespace

void AudioSourceSequence::GeneratePeakData(const Ptr& inDocument, std::int64_t inStart, std::int64_t inLength,
                                           bool inNotify) {
    VIDAVAD_PROFILE_SCOPE("AudioSourceSequence::GeneratePeakData");
    inDocument->GeneratePeakDataImpl(inStart, inLength, inNotify);
}

void AudioSourceSequence::GeneratePeakDataImpl(std::int64_t inStart, std::int64_t inLength, bool inNotify) {
    /// Whoever waits for the end of the scan must hear of it however it ends.
    struct End {
        AudioSourceSequence& document;
        ~End() {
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
        ThreadUtils::CallFunctionOnUIThread([document = Ptr(this)] { NotifyPeakGenerationStarted(document); });
    }

    const bool isDone = CalcPeakData(inStart, inLength, inNotify);
    if (mStopPeaks)
        ForgetPeakRequests();
    else if (mIsFinishDue.exchange(false))
        ThreadUtils::CallFunctionOnUIThread([document = Ptr(this)] { NotifyPeakGenerationFinished(document); });
    const bool isCalledOff = mIsPeakScanCancelled.exchange(false) || mStopPeaks;
    if (!isDone && !isCalledOff && !pk::PeakThreadQueue::IsPending(this)) TryRescanPeak(false);
}

bool AudioSourceSequence::CalcPeakData(std::int64_t inStart, std::int64_t inLength, bool inNotify) {
    /// A first scan writes into the overview itself, which fills before the user's eyes. Later ones replace it at the
    /// end, unless an edit came between.
    struct Target {
        AudioSourceChannel::Ptr channel;
        pk::PeakChannel::Ptr peaks;
    };
    std::vector<Target> targets;
    {
        const ReadLock lock(mChannelMapLock);
        for (const auto& [index, channel] : mChannels)
            targets.push_back({channel, inNotify ? nullptr : pk::CreatePeakChannels(1, inStart).front()});
    }

    const auto isStopped = [&] { return mStopPeaks || mIsPeakScanCancelled || (!inNotify && mStopRegeneration); };
    std::vector<float> buffer(static_cast<std::size_t>(std::clamp<std::int64_t>(inLength, 0, kScanBlock)));
    for (std::int64_t done = 0; done < inLength && !isStopped();) {
        const ReadLock lock(mChannelMapLock);
        const std::int64_t count = std::min(kScanBlock, inLength - done), start = inStart + done;
        for (const auto& [channel, peaks] : targets) {
            const std::int64_t audio = std::min(count, channel->GetDuration() - start);
            if (audio > 0) channel->RecalcPeakData(peaks, start, audio, buffer.data());
        }
        done += count;
        mPeakProgress.Set(done, inLength);
    }

    const std::lock_guard lock(mChannelMapLock);
    const bool isOvertaken =
        mRescanRequests.exchange(0) > 1;  // by requests that relied on this scan's repeating itself
    if (!inNotify && !isOvertaken && !isStopped())
        for (const auto& [channel, peaks] : targets) channel->SetPeakChannel(peaks);
    return !isOvertaken && HasWholeOverview();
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
    if (IsFirstPeakRequest()) QueueAnnouncedScan();
}

/// The scan that waits or runs repeats itself for the others.
bool AudioSourceSequence::IsFirstPeakRequest() {
    mStopPeaks = false;
    mIsPeakScanCancelled = false;
    return ++mRescanRequests == 1;
}

/// Everybody who asks is told of the scan from now on, though it may wait in line.
void AudioSourceSequence::QueueAnnouncedScan() {
    mGeneratingPeaks = true;
    mIsFinishDue = true;
    pk::PeakThreadQueue::Queue(this, true);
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
