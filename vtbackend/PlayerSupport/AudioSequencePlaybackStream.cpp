#include "vtbackend/PlayerSupport/AudioSequencePlaybackStream.h"

#include "vtbackend/core/ThreadUtils.h"
#include "vtbackend/layers/lumaudiodevice/AudioDevice.h"
#include "vtbackend/layers/zedevirav/Player.h"
#include "vtbackend/layers/zedevirav/StreamMessageQueue.h"

#include <utility>

namespace vtb {

using vidavad::threads::RecursiveMutex;

namespace {

constexpr std::int64_t kBlockSize = zedevirav::AudioDeviceRenderer::kMaxProcessingBlockSize;

}  // namespace

AudioSequencePlaybackStream::AudioSequencePlaybackStream(StreamPtr inPrefetchStream)
    : MeteredPlaybackStream(inPrefetchStream), mPrefetchStream(std::move(inPrefetchStream)) {
    SetMessageQueueProcessingThread(zedevirav::QueuePump::kDeviceThread);
}

AudioSequencePlaybackStream::~AudioSequencePlaybackStream() = default;

// ---- The range that is played

zedevirav::PlayListData AudioSequencePlaybackStream::GetPlayList() const {
    return mPrefetchStream ? mPrefetchStream->GetPlayList() : MeteredPlaybackStream::GetPlayList();
}

void AudioSequencePlaybackStream::FollowOrder(const zedevirav::PlayOrder& inOrder) {
    MeteredPlaybackStream::FollowOrder(inOrder);
    mOrder = inOrder;
    if (!mOrder.Loops()) {
        mOrder.end = GetDuration();
        mOrder.loopBack = mOrder.loopEnd = 0;
    }
    if (!IsUnderWay()) return;
    mSequenceRenderer->SetPlayOrder(mOrder);
    mSequenceRenderer->PrepareJump(GetPosition());  // other clips may come next
}

void AudioSequencePlaybackStream::SetPosition(std::int64_t inPosition) {
    mSequenceRenderer->PrepareJump(inPosition);
    MeteredPlaybackStream::SetPosition(inPosition);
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

void AudioSequencePlaybackStream::StartRenderer(std::int64_t inPosition, std::int64_t inBlockSize, bool inIsScrubbing) {
    if (mSequenceRenderer->IsRunning()) mSequenceRenderer->Stop();
    mSequenceRenderer->Start(inPosition, mOrder, static_cast<std::int32_t>(inBlockSize), true, inIsScrubbing);
}

void AudioSequencePlaybackStream::Start() {
    StartRenderer(GetPosition(), GetSampleSize(), IsScrubbing());
}

void AudioSequencePlaybackStream::Process() {
    mStreamReady = 1;
    if (IsStartPending()) BroadcastStreamReadySignal();
}

// ---- Pausing and stopping

/// A block that the clock has counted is played whole, so both stop between two cycles. The renderer of a recording
/// still takes what was played to the last ones.
void AudioSequencePlaybackStream::Pause() {
    {
        const lumaudiodevice::CyclePause pause;
        mSequenceRenderer->Pause();
        MeteredPlaybackStream::Pause();
    }
    if (!IsRecording()) mSequenceRenderer->Stop();
}

void AudioSequencePlaybackStream::RestartRenderer() {
    StartRenderer(GetPosition(), kBlockSize, IsScrubbing());
}

void AudioSequencePlaybackStream::Unpause() {
    RestartRenderer();
    MeteredPlaybackStream::Unpause();
}

void AudioSequencePlaybackStream::Stop(bool inNotify) {
    mSequenceRenderer->Stop();
    ReAddComponents();
    PlaybackStream::Stop(inNotify);
}

// ---- Scrubbing and speed

/// Effects that take long can't follow whoever scrubs, nor another speed than the usual one.
void AudioSequencePlaybackStream::ChooseComponents() {
    const bool isUsualSpeed = GetSpeed() == 1.0f;
    if (isUsualSpeed && !IsScrubbing())
        ReAddComponents();
    else if ((!isUsualSpeed || IsAtRest()) && HasSignificantDelay())
        RemoveComponents();
}

void AudioSequencePlaybackStream::StartPending() {
    ChooseComponents();
    MeteredPlaybackStream::StartPending();
}

void AudioSequencePlaybackStream::StartScrubbing() {
    MeteredPlaybackStream::StartScrubbing();
    if (IsHeld() || !IsAtRest()) return;
    ChooseComponents();
    StartRenderer(GetPosition(), kBlockSize, true);
}

/// The effects come back last: playback starts anew with them, which it does not do while somebody scrubs.
void AudioSequencePlaybackStream::StopScrubbing() {
    {
        const RecursiveMutex::ScLocker lock(mStreamLock, "vtb::AudioSequencePlaybackStream::StopScrubbing");
        if (!IsUnderWay()) mStreamReady = 0;
        if (IsAtRest()) mSequenceRenderer->Stop();
        MeteredPlaybackStream::StopScrubbing();
    }
    ChooseComponents();
}

void AudioSequencePlaybackStream::SetSpeed(float inSpeed) {
    const bool turns = (inSpeed < 0.0f) != (GetSpeed() < 0.0f);
    MeteredPlaybackStream::SetSpeed(inSpeed);
    ChooseComponents();
    mSequenceRenderer->ResetMetersForNextRenderCall(inSpeed);
    // What is on its way through the effects is of the other direction.
    if (turns && GetTotalDelay() > 0 && IsUnderWay()) NotifyMediaChanged();
}

void AudioSequencePlaybackStream::RemoveComponents() {
    mAreComponentsRemoved = true;
    mSequenceRenderer->SetBypassEffectsDelayAndAllRendering(true);
}

/// Effects that come back while it plays have not been started, and their latency does not count yet.
void AudioSequencePlaybackStream::ReAddComponents() {
    const bool wereRemoved = mAreComponentsRemoved.exchange(false);
    mSequenceRenderer->SetBypassEffectsDelayAndAllRendering(false);
    if (wereRemoved && IsUnderWay() && !IsStopPending()) NotifyMediaChanged();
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

bool AudioSequencePlaybackStream::Render(std::int64_t inPosition, std::int64_t inCount) {
    float speed = GetHeardSpeed();
    bool fadesIn = false, fadesOut = false;
    const bool scrubs = IsScrubbing();
    if (scrubs) GetFadeInOutScrubRequest(inPosition, inCount, fadesIn, fadesOut, speed);
    mSequenceRenderer->SetIsScrubbing(scrubs);
    return mSequenceRenderer->GetAudioData(inPosition, inCount, nullptr, AudioSequenceRenderer::kAnyPort, speed < 0.0f,
                                           fadesIn, fadesOut);
}

// ---- Signals and messages

void AudioSequencePlaybackStream::PostFunction(boost::function<void()> inFunction) {
    mSequenceRenderer->ResetMetersForNextRenderCall(GetSpeed());
    Playable::PostFunction(std::move(inFunction));
}

boost::signals2::connection AudioSequencePlaybackStream::ConnectPunchedIn(const PunchedInSignal::slot_type& inSlot) {
    return mPunchedIn.connect(inSlot);
}

void AudioSequencePlaybackStream::NotifyMediaChanged() {
    ThreadUtils::CallFunctionOnUIThread(
        [stream = boost::intrusive_ptr<PlaybackStream>(this)] { stream->GetMediaChangedSignal()(stream); }, false);
}

}  // namespace vtb
