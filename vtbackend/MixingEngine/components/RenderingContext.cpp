#include "vtbackend/MixingEngine/components/RenderingContext.h"

#include "vtbackend/core/ThreadUtils.h"
#include "vtbackend/layers/lumaudiofilterhost/ModuleUITimer.h"
#include "vtbackend/layers/zedevirav/RealtimeMessage.h"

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

}  // namespace vtb
