/*
 * Gives each context its own queue of realtime messages; a context made on the main thread also
 * has it pumped at each UI timer tick.
 */
#include "MixingEngine/RenderingContext.h"

#include "core/ThreadUtils.h"
#include "lumaudiofilterhost/ModuleUITimer.h"
#include "zedevirav/RealtimeMessage.h"

namespace vtb {

constexpr std::size_t kMessageQueueCapacity = 16384;

RenderingContext::RenderingContext(RenderingContextID inID)
    : mMessageQueue(new zedevirav::RealtimeMessageQueue(kMessageQueueCapacity)), mID(inID) {
    if (!ThreadUtils::CurrentThreadIDIsMainThreadID()) return;
    // Captures the queue and not the context, so a tick during destruction still finds a living
    // queue.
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
