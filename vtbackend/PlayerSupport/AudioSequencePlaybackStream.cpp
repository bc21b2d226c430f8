#include "vtbackend/PlayerSupport/AudioSequencePlaybackStream.h"

#include "vtbackend/core/DebugFlags.h"
#include "vtbackend/core/ThreadUtils.h"
#include "vtbackend/layers/lumaudiodevice/AudioDevice.h"
#include "vtbackend/layers/zedevirav/Player.h"

#include <memory>
#include <utility>

namespace vtb {

using vidavad::threads::Gate;
using vidavad::threads::RecursiveMutex;
using zedevirav::MainThread;

namespace {

constexpr std::int64_t kBlockSize = zedevirav::AudioDeviceRenderer::kMaxProcessingBlockSize;
constexpr int kDeviceThread = 1;

CachedDebugFlag sHasSignificantDelayEnabled("vtb.HasSignificantDelayEnabled", false);

}  // namespace

AudioSequencePlaybackStream::AudioSequencePlaybackStream(StreamPtr inPrefetchStream)
    : MeteredPlaybackStream(inPrefetchStream), mPrefetchStream(std::move(inPrefetchStream)) {
    SetMessageQueueProcessingThread(kDeviceThread);
}

AudioSequencePlaybackStream::~AudioSequencePlaybackStream() = default;

// ---- The range that is played

auto AudioSequencePlaybackStream::GetRange() const -> Range {
    const std::int64_t loopEnd = HonorLoopOnContentDuration() ? GetDuration() : GetEndTime();
    if (IsLooping() && loopEnd > GetLoopBackTime()) return {GetPosition(), loopEnd, GetLoopBackTime()};
    return {GetPosition(), GetDuration(), 0};
}

void AudioSequencePlaybackStream::UpdateRendererRange() {
    if (!IsPlaying() && !IsStartPending()) return;
    const Range range = IsScrubbing() ? Range{0, GetDuration(), 0} : GetRange();
    mSequenceRenderer->SetLoopBackTime(range.loopBack);
    mSequenceRenderer->SetEndTime(range.end);
}

void AudioSequencePlaybackStream::SetLooping(bool inLooping) {
    MeteredPlaybackStream::SetLooping(inLooping);
    UpdateRendererRange();
}
void AudioSequencePlaybackStream::SetEndTime(std::int64_t inTime) {
    MeteredPlaybackStream::SetEndTime(inTime);
    UpdateRendererRange();
}
void AudioSequencePlaybackStream::SetLoopBackTime(std::int64_t inTime) {
    MeteredPlaybackStream::SetLoopBackTime(inTime);
    UpdateRendererRange();
}
void AudioSequencePlaybackStream::SetPunchInTime(std::int64_t inTime) {
    Playable::SetPunchInTime(inTime);
    mSequenceRenderer->SetPunchInTime(inTime);
}
void AudioSequencePlaybackStream::SetPunchOutTime(std::int64_t inTime) {
    Playable::SetPunchOutTime(inTime);
    mSequenceRenderer->SetPunchOutTime(inTime);
}

// ---- Starting

void AudioSequencePlaybackStream::StartRenderer(const Range& inRange, std::int64_t inBlockSize, bool inIsScrubbing) {
    if (mSequenceRenderer->IsRunning()) mSequenceRenderer->Stop();
    mSequenceRenderer->SetDeviceRecordingLatencyForSync(IsMME() ? GetInputLatency()
                                                                : GetOutputLatency() + GetInputLatency());
    mSequenceRenderer->Start(inRange.position, inRange.end, inRange.loopBack, static_cast<std::int32_t>(inBlockSize),
                             true, inIsScrubbing);
}

/// Filling long delay lines takes time that the user interface does not have.
bool AudioSequencePlaybackStream::DefersStart() const {
    return sHasSignificantDelayEnabled.GetValue() && HasSignificantDelay();
}

void AudioSequencePlaybackStream::Start() {
    if (!DefersStart()) StartRenderer(GetRange(), GetSampleSize(), IsScrubbing());
}

void AudioSequencePlaybackStream::Process() {
    const bool wasStartPending = IsStartPending();
    mReadyGate.Close();
    mIsProcessing = true;
    const bool onlyScrubs = !IsPlaying() && !wasStartPending && IsScrubbing();
    if (wasStartPending && DefersStart())
        StartRendererOnMainThread(onlyScrubs ? Range{0, GetDuration(), 0} : GetRange());
    mStreamReady = 1;
    if (wasStartPending) BroadcastStreamReadySignal();
    mIsProcessing = false;
    mReadyGate.Open();
}

void AudioSequencePlaybackStream::StartRendererOnMainThread(const Range& inRange) {
    const auto started = std::make_shared<Gate>(false);
    MainThread::CallFunction([=, this] {
        StartRenderer(inRange, kBlockSize, IsScrubbing());
        started->Open();
    });
    started->PassThrough(-1);
}

// ---- Pausing and stopping. The playback thread may be in Process, and wait for a function of this thread.

/// A block that the clock has counted is played and recorded whole, so both stop between two cycles.
void AudioSequencePlaybackStream::Pause() {
    {
        const lumaudiodevice::CyclePause pause;
        mSequenceRenderer->Pause();
        MeteredPlaybackStream::Pause();
    }
    MainThread::PassThrough(mReadyGate);
    mSequenceRenderer->Stop();
}

void AudioSequencePlaybackStream::RestartRenderer() {
    MainThread::PassThrough(mReadyGate);
    StartRenderer(GetRange(), kBlockSize, IsScrubbing());
}

void AudioSequencePlaybackStream::Unpause() {
    RestartRenderer();
    MeteredPlaybackStream::Unpause();
}

void AudioSequencePlaybackStream::Stop(bool inNotify) {
    MainThread::PassThrough(mReadyGate);
    mSequenceRenderer->Stop();
    ReAddComponents();
    PlaybackStream::Stop(inNotify);
}

// ---- Scrubbing and speed

void AudioSequencePlaybackStream::StartScrubbing() {
    const bool isPlaying = IsPlaying() || IsStartPending();
    if (!isPlaying && !HasSignificantDelay()) {
        StartRenderer({GetPosition(), GetDuration(), 0}, kBlockSize, true);
    } else if (!isPlaying) {
        RemoveComponents();
        StartRenderer({0, GetDuration(), 0}, kBlockSize, true);
    }
    MeteredPlaybackStream::StartScrubbing();
    UpdateRendererRange();
}

void AudioSequencePlaybackStream::StopScrubbing() {
    const RecursiveMutex::ScLocker lock(mStreamLock, "vtb::AudioSequencePlaybackStream::StopScrubbing");
    ReAddComponents();
    if (!IsPlaying()) {
        MainThread::PassThrough(mReadyGate);
        mStreamReady = 0;
        mSequenceRenderer->Stop();
    }
    MeteredPlaybackStream::StopScrubbing();
    UpdateRendererRange();
}

void AudioSequencePlaybackStream::SetSpeed(float inSpeed) {
    if (inSpeed == 1.0f && !IsScrubbing()) ReAddComponents();
    if (inSpeed != 1.0f && HasSignificantDelay()) RemoveComponents();
    MeteredPlaybackStream::SetSpeed(inSpeed);
    mSequenceRenderer->ResetMetersForNextRenderCall(inSpeed);
}

bool AudioSequencePlaybackStream::IsSignificantDelay(std::int64_t inDelay) const {
    return inDelay >= 1 && GetTimeScale() / inDelay < 10;
}

bool AudioSequencePlaybackStream::HasSignificantDelay() const {
    return IsSignificantDelay(GetTotalDelay());
}

void AudioSequencePlaybackStream::RemoveComponents() {
    mAreComponentsRemoved = true;
    mSequenceRenderer->SetBypassEffectsDelayAndAllRendering(true);
}

/// Effects that come back while it plays have not been started, and their latency does not count yet.
void AudioSequencePlaybackStream::ReAddComponents() {
    const bool wereRemoved = mAreComponentsRemoved.exchange(false);
    mSequenceRenderer->SetBypassEffectsDelayAndAllRendering(false);
    if (wereRemoved && IsPlaying() && !IsStopPending()) NotifyMediaChanged();
}

bool AudioSequencePlaybackStream::GetStopRestartOnDynamicPositionChanges() const {
    return mAreComponentsRemoved;
}

// ---- The device thread

void AudioSequencePlaybackStream::SetTimecodeBroadcasterCallback(TimecodeBroadcaster inBroadcaster) {
    const RecursiveMutex::ScLocker lock(mStreamLock,
                                        "vtb::AudioSequencePlaybackStream::SetTimecodeBroadcasterCallback");
    mTimecodeBroadcaster.swap(inBroadcaster);
}

/// Subclasses call it first, with the stream lock.
bool AudioSequencePlaybackStream::GetAudioDataImpl(int, std::int64_t inPosition, std::int64_t inCount, float***) {
    if (mTimecodeBroadcaster) mTimecodeBroadcaster(inPosition, inCount);
    return false;
}

// ---- Forwarding

std::int64_t AudioSequencePlaybackStream::GetTotalDelay() const {
    return mSequenceRenderer->GetTotalDelay();
}
void AudioSequencePlaybackStream::UpdateAutomation(std::int64_t inPosition) {
    mSequenceRenderer->UpdateAutomationForRendering(inPosition);
}
void AudioSequencePlaybackStream::BroadcastEndTimeChanged() {}

void AudioSequencePlaybackStream::PostFunction(boost::function<void()> inFunction) {
    mSequenceRenderer->ResetMetersForNextRenderCall(GetSpeed());
    Playable::PostFunction(std::move(inFunction));
}
void AudioSequencePlaybackStream::SetInputOnly(bool inOnly) {
    mSequenceRenderer->SetInputOnly(inOnly);
}
bool AudioSequencePlaybackStream::IsInputOnly() const {
    return mSequenceRenderer->IsInputOnly();
}

boost::signals2::connection AudioSequencePlaybackStream::ConnectPunchedIn(const PunchedInSignal::slot_type& inSlot) {
    return mPunchedIn.connect(inSlot);
}
void AudioSequencePlaybackStream::SendPunchedInSignal(std::int64_t inPosition) {
    mPunchedIn(inPosition);
}

void AudioSequencePlaybackStream::NotifyMediaChanged() {
    ThreadUtils::CallFunctionOnUIThread(
        [stream = boost::intrusive_ptr<PlaybackStream>(this)] { stream->GetMediaChangedSignal()(stream); }, false);
}

}  // namespace vtb
