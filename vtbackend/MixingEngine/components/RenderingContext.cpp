#include "vtbackend/MixingEngine/components/RenderingContext.h"

#include "vtbackend/core/ThreadUtils.h"
#include "vtbackend/layers/lumaudiofilterhost/ModuleUITimer.h"
#include "vtbackend/layers/zedevirav/RealtimeMessage.h"
#include "vtbackend/MixingEngine/components/WorkBuffers.h"

namespace vtb {

constexpr std::size_t kMessageQueueCapacity = 16384;

RenderingContext::RenderingContext(RenderingContextID inID)
    : mMessageQueue(new zedevirav::RealtimeMessageQueue(kMessageQueueCapacity)), mID(inID) {
    if (!ThreadUtils::CurrentThreadIDIsMainThreadID()) return;
    mTickConnection = lumaudiofilterhost::ModuleUITimer::GetInstance().ConnectTick(
        [queue = mMessageQueue] { queue->PumpFromControlThread(); });
}

RenderingContext::~RenderingContext() {
    mTickConnection.disconnect();
}

boost::intrusive_ptr<zedevirav::RealtimeMessageQueue> RenderingContext::GetMessageQueue() const {
    return mMessageQueue;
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
