#include "vtbackend/layers/zedevirav/PlayerTransport.h"
#include "vtbackend/layers/zedevirav/StreamMessageQueue.h"
#include "vtbackend/layers/zedevirav/StreamReading.h"
#include "vtbackend/layers/zedevirav/Streams.h"

#include <algorithm>
#include <utility>

namespace zedevirav {

Playable::Playable() : mQueuePump(std::make_unique<QueuePump>(new StreamMessageQueue)) {}

Playable::~Playable() {
    mQueuePump->GetQueue()->Clear();
}

void Playable::Start() {
    mIsPaused = false;
    if (!IsStartPending()) mProgress = Progress::kPlays;
}

void Playable::Stop(bool) {
    mIsPaused = false;
    mProgress = Progress::kRests;
}

void Playable::SetSpeed(float inSpeed) {
    mSpeed = inSpeed;
    if (inSpeed != 0.0f) mMovingSpeed = inSpeed;
    OrderChanged();
}

void Playable::SetSelection(std::int64_t inStart, std::int64_t inEnd) {
    mSelectionStart = inStart;
    mSelectionEnd = inEnd;
    OrderChanged();
}

boost::intrusive_ptr<RealtimeMessageQueue> Playable::GetMessageQueue() const {
    return mQueuePump->GetQueue();
}

void Playable::PostFunction(boost::function<void()> inFunction) {
    GetMessageQueue()->Post(new DeferredFunctionMessage(std::move(inFunction)));
}

// ---- Streams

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
    ReadingThreads::Instance().WaitUntil([this] { return AreSourcesReady(); });
    mStreamReady = 1;
    BroadcastStreamReadySignal();
}

// ---- What is heard next

/// Whoever scrubs hears what he moves over, whatever else is set.
PlayOrder PlaybackStream::MakePlayOrder() const {
    PlayOrder order;
    order.speed = IsRecording() ? GetHeardSpeed() : GetMovingSpeed();
    // The input is heard and recorded behind the media's end too.
    order.end = IsRecording() ? PlayOrder::kNoEnd : GetDuration();
    if (IsScrubbing()) return order;
    order.stopsAtEnd = GetStopAtEndTime();
    if (order.stopsAtEnd && HasEndTime()) order.end = std::min(order.end, GetEndTime());
    if (!IsLooping()) return order;
    order.loopBack = GetLoopBackTime();
    order.loopEnd = GetEndTime();
    return order;
}

void PlaybackStream::OrderChanged() {
    if (mPlayer)
        mPlayer->UpdateOrder();
    else
        FollowOrder(MakePlayOrder());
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
PlaybackStreamTemplate<T>::PlaybackStreamTemplate() : mReading(std::make_unique<StreamReading<T>>()) {}

template <class T>
PlaybackStreamTemplate<T>::~PlaybackStreamTemplate() = default;

template <class T>
bool PlaybackStreamTemplate<T>::AreSourcesReady() const {
    return mReading->IsReady();
}

template <class T>
void PlaybackStreamTemplate<T>::FollowOrder(const PlayOrder& inOrder) {
    mReading->GetPlan().Change([&](ReadingPlan::Orders& outOrders) {
        outOrders = {inOrder, GetStartTime(), mIsReading, IsScrubbing()};
    });
}

template <class T>
void PlaybackStreamTemplate<T>::MoveTo(const PlayOrder::Place& inPlace, bool inIsJump) {
    mReading->MoveTo(inPlace, inIsJump);
}

template <class T>
void PlaybackStreamTemplate<T>::SetLeadIn(std::int64_t inSamples) {
    mReading->GetPlan().SetLeadIn(inSamples);
}

template <class T>
void PlaybackStreamTemplate<T>::StartReading() {
    if (!std::exchange(mIsReading, true)) mReading->GetPlan().BeginRun();
    mReading->MoveTo({GetPosition()}, true);
    OrderChanged();
}

template <class T>
void PlaybackStreamTemplate<T>::StopReading() {
    mIsReading = false;
    OrderChanged();
}

template <class T>
void PlaybackStreamTemplate<T>::SetPosition(std::int64_t inPosition) {
    PlaybackStream::SetPosition(inPosition);
    mReading->MoveTo({inPosition}, true);
}

template <class T>
void PlaybackStreamTemplate<T>::PreRollMedia() {
    StartReading();
}

template <class T>
void PlaybackStreamTemplate<T>::PreRollMediaSynchronous() {
    StartReading();
    const std::int64_t count = std::max<std::int64_t>(GetSampleSize(), 1);
    const PlayOrder::Place place = mReading->GetPlan().GetPlace();
    ReadingThreads::Instance().WaitUntil([=, this] { return this->HasMedia(place, count); });
}

template <class T>
void PlaybackStreamTemplate<T>::Start() {
    PlaybackStream::Start();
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
    if (!IsUnderWay()) StopReading();
}

template <class T>
void PlaybackStreamTemplate<T>::Flush() {
    mReading->GetPlan().Renew();
}

template class PlaybackStreamTemplate<AudioFrame*>;
template class PlaybackStreamTemplate<VideoFrame*>;

}  // namespace zedevirav
