#include "vtbackend/layers/zedevirav/StreamMessageQueue.h"
#include "vtbackend/layers/zedevirav/Streams.h"

#include <utility>

namespace zedevirav {

Playable::Playable() : mQueuePump(std::make_unique<QueuePump>(new StreamMessageQueue)) {}

Playable::~Playable() {
    mQueuePump->GetQueue()->Clear();
}

void Playable::StartPending() {
    mIsStartPending = true;
}

void Playable::Start() {
    mIsPaused = false;
    if (!mIsStartPending) mIsPlaying = true;
}

void Playable::RecordPending() {}

void Playable::Record() {
    mIsRecording = true;
    OrderChanged();
}

void Playable::StopRecord() {
    mIsRecording = false;
    OrderChanged();
}

void Playable::Pause() {
    mIsPaused = true;
}

void Playable::Unpause() {
    mIsPaused = false;
}

void Playable::Stop(bool) {
    mIsStartPending = mIsPlaying = mIsPaused = false;
}

void Playable::StartScrubbing() {
    mIsScrubbing = true;
    OrderChanged();
}

void Playable::StopScrubbing() {
    mIsScrubbing = false;
    OrderChanged();
}

void Playable::SetLooping(bool inLooping) {
    mIsLooping = inLooping;
    OrderChanged();
}

void Playable::SetStartTime(std::int64_t inTime) {
    mStartTime = inTime;
    OrderChanged();
}

void Playable::SetEndTime(std::int64_t inTime) {
    mEndTime = inTime;
    OrderChanged();
}

void Playable::SetLoopBackTime(std::int64_t inTime) {
    mLoopBackTime = inTime;
    OrderChanged();
}

void Playable::SetPosition(std::int64_t inPosition) {
    mPosition = inPosition;
}

void Playable::SetSpeed(float inSpeed) {
    mSpeed = inSpeed;
    if (inSpeed != 0.0f) mMovingSpeed = inSpeed;
    OrderChanged();
}

void Playable::SetDuration(std::int64_t inDuration) {
    mDuration = inDuration;
    OrderChanged();
}

std::int64_t Playable::GetDuration() const {
    return mDuration;
}

void Playable::SetSelection(std::int64_t inStart, std::int64_t inEnd) {
    mSelectionStart = inStart;
    mSelectionEnd = inEnd;
    OrderChanged();
}

void Playable::SetLoopOnContentDuration(bool inLoops) {
    mLoopsOnContentDuration = inLoops;
    OrderChanged();
}

void Playable::SetPunchInTime(std::int64_t inTime) {
    mPunchInTime = inTime;
}

void Playable::SetPunchOutTime(std::int64_t inTime) {
    mPunchOutTime = inTime;
}

void Playable::SetStopAtEndTime(bool inStops) {
    mStopsAtEndTime = inStops;
    OrderChanged();
}

void Playable::SetInputMonitoring(bool inMonitoring) {
    mIsInputMonitoring = inMonitoring;
}

boost::intrusive_ptr<RealtimeMessageQueue> Playable::GetMessageQueue() const {
    return mQueuePump->GetQueue();
}

void Playable::OrderChanged() {}

void Playable::PostFunction(boost::function<void()> inFunction) {
    GetMessageQueue()->Post(new DeferredFunctionMessage(std::move(inFunction)));
}

}  // namespace zedevirav
