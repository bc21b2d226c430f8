#pragma once

#include "vtbackend/layers/zedevirav/RealtimeMessage.h"
#include "vtbackend/layers/zedevirav/ServiceThread.h"

#include <boost/smart_ptr/intrusive_ptr.hpp>

#include <atomic>
#include <memory>

namespace zedevirav {

/// Wakes the playback thread for what is posted.
class StreamMessageQueue : public RealtimeMessageQueue {
public:
    StreamMessageQueue();
    void Post(boost::intrusive_ptr<RealtimeMessage> inMessage) override;
    void Enqueue(boost::intrusive_ptr<RealtimeMessage> inMessage) override;
};

/// Sees to it that the messages of one queue run, whether or not anything plays: the render phases on the playback
/// thread or between the device's cycles, the control phases on the main thread.
class QueuePump final : public ServiceThread::Client {
public:
    enum Runner { kPlaybackThread = 0, kDeviceThread = 1 };

    explicit QueuePump(boost::intrusive_ptr<RealtimeMessageQueue> inQueue);
    ~QueuePump();
    QueuePump(const QueuePump&) = delete;
    QueuePump& operator=(const QueuePump&) = delete;

    const boost::intrusive_ptr<RealtimeMessageQueue>& GetQueue() const { return mQueue; }
    void SetRunner(Runner inRunner) { mRunner = inRunner; }
    /// While it plays, the render phases of a queue that the device runs come between two blocks and at no other time.
    /// Control thread.
    void SetIsPlaying(bool inIsPlaying);
    /// For the device's cycle, between two blocks.
    void PumpFromDevice();

    bool HasWork() const override { return mQueue->GetSize() > 0; }
    Result Serve() override;

private:
    void RunRenderPhases();

    const boost::intrusive_ptr<RealtimeMessageQueue> mQueue;
    const std::shared_ptr<std::atomic<bool>> mIsControlPumpPosted = std::make_shared<std::atomic<bool>>(false);
    std::atomic<Runner> mRunner{kPlaybackThread};
};

}  // namespace zedevirav
