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
}

void Playable::StopRecord() {
    mIsRecording = false;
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
}

void Playable::StopScrubbing() {
    mIsScrubbing = false;
}

void Playable::SetLooping(bool inLooping) {
    mIsLooping = inLooping;
}

void Playable::SetStartTime(std::int64_t inTime) {
    mStartTime = inTime;
}

void Playable::SetEndTime(std::int64_t inTime) {
    mEndTime = inTime;
}

void Playable::SetLoopBackTime(std::int64_t inTime) {
    mLoopBackTime = inTime;
}

void Playable::SetPosition(std::int64_t inPosition) {
    mPosition = inPosition;
}

void Playable::SetSpeed(float inSpeed) {
    mSpeed = inSpeed;
}

void Playable::SetDuration(std::int64_t inDuration) {
    mDuration = inDuration;
}

std::int64_t Playable::GetDuration() const {
    return mDuration;
}

void Playable::SetSelection(std::int64_t inStart, std::int64_t inEnd) {
    mSelectionStart = inStart;
    mSelectionEnd = inEnd;
}

void Playable::SetPunchInTime(std::int64_t inTime) {
    mPunchInTime = inTime;
}

void Playable::SetPunchOutTime(std::int64_t inTime) {
    mPunchOutTime = inTime;
}

void Playable::SetStopAtEndTime(bool inStops) {
    mStopsAtEndTime = inStops;
}

void Playable::SetInputMonitoring(bool inMonitoring) {
    mIsInputMonitoring = inMonitoring;
}

boost::intrusive_ptr<RealtimeMessageQueue> Playable::GetMessageQueue() const {
    return mQueuePump->GetQueue();
}

void Playable::PostFunction(boost::function<void()> inFunction) {
    GetMessageQueue()->Post(new DeferredFunctionMessage(std::move(inFunction)));
}

}  // namespace zedevirav
