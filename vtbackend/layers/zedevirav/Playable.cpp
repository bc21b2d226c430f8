#include "vtbackend/layers/zedevirav/StreamMessageQueue.h"
#include "vtbackend/layers/zedevirav/Streams.h"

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

}  // namespace zedevirav
