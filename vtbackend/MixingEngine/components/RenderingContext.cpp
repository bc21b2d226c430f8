#include "vtbackend/MixingEngine/components/RenderingContext.h"

#include "vtbackend/core/ThreadUtils.h"
#include "vtbackend/layers/lumaudiofilterhost/ModuleUITimer.h"
#include "vtbackend/layers/vidavad/Executors.h"
#include "vtbackend/layers/zedevirav/RealtimeMessage.h"
#include "vtbackend/MixingEngine/automation/AutomationPass.h"
#include "vtbackend/MixingEngine/components/RenderRun.h"
#include "vtbackend/MixingEngine/components/WorkBuffers.h"

#include <boost/signals2.hpp>

#include <optional>
#include <utility>

namespace vtb {

constexpr std::size_t kMessageQueueCapacity = 16384;

namespace {

/// Wakes the main thread while the graph plays or messages wait, and at no other time.
class TickingQueue final : public zedevirav::RealtimeMessageQueue {
public:
    TickingQueue() : RealtimeMessageQueue(kMessageQueueCapacity) {}
    /// Its control phases run there until somebody disconnects.
    boost::signals2::connection Connect() {
        return mTick.connect([this] { PumpFromControlThread(); });
    }
    void Post(boost::intrusive_ptr<zedevirav::RealtimeMessage> inMessage) override {
        RealtimeMessageQueue::Post(std::move(inMessage));
        KeepTicking();
    }
    void PumpIfCleared() override {  // somebody on the control side has enqueued a message
        RealtimeMessageQueue::PumpIfCleared();
        KeepTicking();
    }

private:
    void KeepTicking() {
        if (mTick.empty() || mIsTickDue.exchange(true)) return;
        vidavad::threads::AsyncCallFromMainThread([queue = boost::intrusive_ptr(this)] { queue->Tick(); },
                                                  lumaudiofilterhost::ModuleUITimer::kPeriodMilliseconds);
    }
    void Tick() {
        mIsTickDue = false;
        if (GetProcessing() || GetSize() > 0) KeepTicking();  // first: a control phase may turn the main loop
        mTick();
    }

    boost::signals2::signal<void()> mTick;
    std::atomic<bool> mIsTickDue{false};
};

}  // namespace

RenderingContext::RenderingContext(RenderingContextID inID)
    : mMessageQueue(new TickingQueue), mAutomationPass(new AutomationPass), mID(inID) {
    mRun.Install(new RenderRun);
    if (!ThreadUtils::CurrentThreadIDIsMainThreadID()) return;
    mTickConnection = static_cast<TickingQueue&>(*mMessageQueue).Connect();
}

RenderingContext::~RenderingContext() {
    mTickConnection.disconnect();
}

boost::intrusive_ptr<zedevirav::RealtimeMessageQueue> RenderingContext::GetMessageQueue() const {
    return mMessageQueue;
}

// ---- The run

class RenderingContext::ChangeRunMessage : public zedevirav::RealtimeMessage {
public:
    ChangeRunMessage(boost::intrusive_ptr<RenderingContext> inContext, ChangeRun inChange,
                     boost::function<void()> inFollow)
        : mContext(std::move(inContext)), mChange(std::move(inChange)), mFollow(std::move(inFollow)) {}

    Result ExecuteOnPost() override {
        const std::lock_guard lock(mContext->mRunLock);
        const boost::intrusive_ptr<RenderRun> run(new RenderRun(*mContext->mRun.GetLatest()));
        mChange(*run);
        mExchange.emplace(mContext->mRun, nullptr, run);
        return kGoOn;
    }
    Result ExecuteOnRealtimeThread() override {
        mExchange->Run();
        mFollow();
        return kFinished;
    }

private:
    const boost::intrusive_ptr<RenderingContext> mContext;
    const ChangeRun mChange;
    const boost::function<void()> mFollow;
    std::optional<RenderSlot<RenderRun>::Exchange> mExchange;
};

RenderingContext::RunPtr RenderingContext::GetRun() const {
    const std::lock_guard lock(mRunLock);
    return mRun.GetLatest();
}

void RenderingContext::SetRun(const RenderRun& inRun) {
    boost::intrusive_ptr<RenderRun> run(new RenderRun(inRun));
    const std::lock_guard lock(mRunLock);
    run = mRun.Install(std::move(run));
}

boost::intrusive_ptr<zedevirav::RealtimeMessage> RenderingContext::CreateChangeRunMessage(
    ChangeRun inChange, boost::function<void()> inFollow) {
    return new ChangeRunMessage(this, std::move(inChange), std::move(inFollow));
}

std::shared_ptr<WorkBuffers> RenderingContext::GetWorkBuffers(std::int64_t inBlockSize,
                                                              const zodedezezuriz::AudioFormat& inFormat) {
    const std::lock_guard lock(mWorkBuffersLock);
    std::erase_if(mWorkBuffers, [](const auto& inBuffers) { return inBuffers.expired(); });
    for (const auto& known : mWorkBuffers) {
        const std::shared_ptr<WorkBuffers> buffers = known.lock();
        if (buffers && buffers->output.GetBufferSize() == inBlockSize &&
            buffers->output.GetChannelCount() == inFormat.GetChannelCount())
            return buffers;
    }
    const auto buffers = std::make_shared<WorkBuffers>(inBlockSize, inFormat);
    mWorkBuffers.push_back(buffers);
    return buffers;
}

}  // namespace vtb
