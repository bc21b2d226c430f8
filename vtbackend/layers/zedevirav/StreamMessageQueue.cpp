#include "vtbackend/layers/zedevirav/StreamMessageQueue.h"

#include "vtbackend/layers/lumaudiodevice/AudioDevice.h"

#include <utility>

namespace zedevirav {

namespace {

constexpr std::size_t kExpectedMessages = 16384;

}  // namespace

StreamMessageQueue::StreamMessageQueue() : RealtimeMessageQueue(kExpectedMessages) {}

void StreamMessageQueue::Post(boost::intrusive_ptr<RealtimeMessage> inMessage) {
    RealtimeMessageQueue::Post(std::move(inMessage));
    ServiceThread::ForPlayback().Wake();
}

void StreamMessageQueue::Enqueue(boost::intrusive_ptr<RealtimeMessage> inMessage) {
    RealtimeMessageQueue::Enqueue(std::move(inMessage));
    ServiceThread::ForPlayback().Wake();
}

QueuePump::QueuePump(boost::intrusive_ptr<RealtimeMessageQueue> inQueue) : mQueue(std::move(inQueue)) {
    ServiceThread::ForPlayback().Add(*this);
}

QueuePump::~QueuePump() {
    ServiceThread::ForPlayback().Remove(*this);
}

void QueuePump::SetIsPlaying(bool inIsPlaying) {
    if (mRunner == kDeviceThread) mQueue->SetProcessing(inIsPlaying);
}

void QueuePump::PumpFromDevice() {
    if (mRunner != kDeviceThread) return;
    mQueue->PumpFromRealtimeThread();
    // What waits for the main thread needs nobody else, however long that is busy.
    if (mQueue->GetSize() > 0 && !*mIsControlPumpPosted) ServiceThread::ForPlayback().Wake();
}

auto QueuePump::Serve() -> Result {
    if (mQueue->GetRealtimeQueueSize() > 0) RunRenderPhases();
    const std::size_t waiting = mQueue->GetSize();
    if (waiting == 0) return kDone;
    // While nothing plays, the control side runs all phases: the device may be at work for another player.
    const bool needsCycle = mRunner != kDeviceThread || mQueue->GetProcessing();
    if (needsCycle && waiting == mQueue->GetRealtimeQueueSize()) return kLater;
    if (mIsControlPumpPosted->exchange(true)) return kLater;
    // Without a main loop it runs here, and may release the last stream that needs this pump.
    MainThread::CallFunction([queue = mQueue, isPosted = mIsControlPumpPosted] {
        *isPosted = false;
        queue->PumpFromControlThread();
        ServiceThread::ForPlayback().Wake();  // some go round again
    });
    return kLater;
}

void QueuePump::RunRenderPhases() {
    if (mRunner == kPlaybackThread)
        mQueue->PumpFromRealtimeThread();
    else
        lumaudiodevice::RunBetweenCycles([this] { mQueue->PumpFromRealtimeThread(); });
}

}  // namespace zedevirav
