#include "vtbackend/layers/zedevirav/PrefetchPlan.h"
#include "vtbackend/layers/zedevirav/PrefetchReader.h"
#include "vtbackend/layers/zedevirav/StreamMessageQueue.h"
#include "vtbackend/layers/zedevirav/Streams.h"

#include <algorithm>
#include <utility>

namespace zedevirav {

void PlaybackStream::StartPending() {
    Playable::StartPending();
    mHasToldStop = false;
}

void PlaybackStream::Start() {
    Playable::Start();
    mHasToldStop = false;
}

void PlaybackStream::Stop(bool inNotify) {
    Playable::Stop(inNotify);
    mStreamReady = 0;
    if (inNotify && GetNotifyOnStop()) BroadcastStoppedSignal();
}

void PlaybackStream::Process() {
    mReadyGate.Close();
    ServiceThreads::ForReading().WaitUntil([this] { return AreSourcesReady(); });
    mStreamReady = 1;
    BroadcastStreamReadySignal();
    mReadyGate.Open();
}

void PlaybackStream::PreRollMedia() {}
void PlaybackStream::PreRollMediaSynchronous() {}
void PlaybackStream::StopSynchronous() {}
void PlaybackStream::Flush() {}

bool PlaybackStream::GetDoStopRestart() const {
    return false;
}

bool PlaybackStream::GetStopRestartOnDynamicPositionChanges() const {
    return false;
}

std::int64_t PlaybackStream::GetTotalDelay() const {
    return 0;
}

void PlaybackStream::UpdateAutomation(std::int64_t) {}

bool PlaybackStream::AreSourcesReady() const {
    return true;
}

void PlaybackStream::FollowPosition(std::int64_t) {}

bool PlaybackStream::HasMedia(std::int64_t, std::int64_t) {
    return true;
}

void PlaybackStream::BroadcastEndTimeChanged() {
    MainThread::CallFunction(
        [stream = boost::intrusive_ptr<PlaybackStream>(this)] { stream->mEndTimeChangedSignal(stream); });
}

void PlaybackStream::BroadcastStreamReadySignal() {
    MainThread::CallFunction(
        [stream = boost::intrusive_ptr<PlaybackStream>(this)] { stream->mStreamReadySignal(stream); });
}

void PlaybackStream::BroadcastStoppedSignal() {
    if (mHasToldStop.exchange(true)) return;
    MainThread::CallFunction([stream = boost::intrusive_ptr<PlaybackStream>(this)] { stream->mStoppedSignal(stream); });
}

void PlaybackStream::SetMessageQueueProcessingThread(int inThread) {
    GetQueuePump().SetRunner(static_cast<QueuePump::Runner>(inThread));
}

void PlaybackStream::RunWaitingMessages() {
    constexpr int kRounds = 2;  // a message may come back from its control phase once more
    const boost::intrusive_ptr<RealtimeMessageQueue> queue = GetMessageQueue();
    queue->SetProcessing(false);
    for (int i = 0; i < kRounds; ++i) queue->PumpFromControlThread();
    queue->Clear();
}

// ---- Streams with sources

template <class T>
PlaybackStreamTemplate<T>::PlaybackStreamTemplate() : mPlan(std::make_unique<PrefetchPlan<T>>()) {}

template <class T>
PlaybackStreamTemplate<T>::~PlaybackStreamTemplate() = default;

template <class T>
void PlaybackStreamTemplate<T>::UpdatePlan(bool inStartsAnew) {
    mPlan->Change([=, this](typename PrefetchPlan<T>::Orders& outOrders) {
        if (inStartsAnew) ++outOrders.run;
        outOrders.startTime = GetStartTime();
        outOrders.endTime = GetEndTime();
        outOrders.loopBackTime = GetLoopBackTime();
        if (GetSpeed() != 0.0f) outOrders.speed = GetSpeed();  // who stands still goes on as before
        outOrders.isLooping = IsLooping() && GetEndTime() > GetLoopBackTime();
        outOrders.isScrubbing = IsScrubbing();
        outOrders.isRunning = mIsReading;
    });
}

template <class T>
void PlaybackStreamTemplate<T>::StartReading() {
    const bool isElsewhere = mPlan->position.exchange(GetPosition()) != GetPosition();
    const bool wasReading = mIsReading.exchange(true);
    UpdatePlan(!wasReading || isElsewhere);
}

template <class T>
void PlaybackStreamTemplate<T>::StopReading() {
    mIsReading = false;
    mPlan->SetRecycle({});
    UpdatePlan();
}

template <class T>
void PlaybackStreamTemplate<T>::SetPosition(std::int64_t inPosition) {
    PlaybackStream::SetPosition(inPosition);
    if (mIsReading) StartReading();
}

template <class T>
void PlaybackStreamTemplate<T>::SetLooping(bool inLooping) {
    PlaybackStream::SetLooping(inLooping);
    UpdatePlan();
}

template <class T>
void PlaybackStreamTemplate<T>::SetStartTime(std::int64_t inTime) {
    PlaybackStream::SetStartTime(inTime);
    UpdatePlan();
}

template <class T>
void PlaybackStreamTemplate<T>::SetEndTime(std::int64_t inTime) {
    PlaybackStream::SetEndTime(inTime);
    UpdatePlan();
}

template <class T>
void PlaybackStreamTemplate<T>::SetLoopBackTime(std::int64_t inTime) {
    PlaybackStream::SetLoopBackTime(inTime);
    UpdatePlan();
}

template <class T>
void PlaybackStreamTemplate<T>::SetSpeed(float inSpeed) {
    PlaybackStream::SetSpeed(inSpeed);
    UpdatePlan();
}

template <class T>
void PlaybackStreamTemplate<T>::PreRollMedia() {
    StartReading();
}

template <class T>
void PlaybackStreamTemplate<T>::PreRollMediaSynchronous() {
    StartReading();
    const std::int64_t count = std::max<std::int64_t>(GetSampleSize(), 1);
    const std::int64_t position = GetSpeed() < 0.0f ? std::max<std::int64_t>(GetPosition() - count, 0) : GetPosition();
    ServiceThreads::ForReading().WaitUntil([=, this] { return this->HasMedia(position, count); });
}

template <class T>
void PlaybackStreamTemplate<T>::Start() {
    PlaybackStream::Start();
    // Only a player's run surely ends before the stream does.
    if (IsStartPending())
        mPlan->SetRecycle(
            [this](const std::shared_ptr<StreamPrefetchQueue<T>>& inQueue) { RecyclePrefetchBuffers(inQueue); });
    StartReading();
}

template <class T>
void PlaybackStreamTemplate<T>::Stop(bool inNotify) {
    PlaybackStream::Stop(inNotify);
    StopReading();
}

template <class T>
void PlaybackStreamTemplate<T>::StartScrubbing() {
    PlaybackStream::StartScrubbing();
    StartReading();
}

template <class T>
void PlaybackStreamTemplate<T>::StopScrubbing() {
    PlaybackStream::StopScrubbing();
    if (IsPlaying() || IsStartPending())
        UpdatePlan();
    else
        StopReading();
}

template <class T>
void PlaybackStreamTemplate<T>::Flush() {
    mPlan->Change([](typename PrefetchPlan<T>::Orders& ioOrders) { ++ioOrders.revision; });
}

template <class T>
void PlaybackStreamTemplate<T>::FollowPosition(std::int64_t inPosition) {
    if (mPlan->position.exchange(inPosition) != inPosition) ServiceThreads::ForReading().Wake();
}

template <class T>
void PlaybackStreamTemplate<T>::RecyclePrefetchBuffers(std::shared_ptr<StreamPrefetchQueue<T>>) {}

template class PlaybackStreamTemplate<AudioFrame*>;
template class PlaybackStreamTemplate<VideoFrame*>;

}  // namespace zedevirav
