#include "vtbackend/MixingEngine/components/ComponentPlacement.h"

#include "vtbackend/MixingEngine/components/AudioComponent.h"

#include <new>

namespace vtb {

void ComponentPlacement::Join(Chain inChain) {
    const std::lock_guard lock(mLock);
    mChain = inChain;
}

void ComponentPlacement::Leave(Chain inChain) {
    const std::lock_guard lock(mLock);
    try {
        Stop(inChain);
    } catch (const std::bad_alloc&) {  // chains leave when they end; the next one starts the component anew
    }
    if (mChain == inChain) mChain = nullptr;
}

bool ComponentPlacement::IsIn(Chain inChain) const {
    const std::lock_guard lock(mLock);
    return mChain == inChain;
}

bool ComponentPlacement::IsBusyElsewhere(const RenderingContext* inContext) const {
    const std::lock_guard lock(mLock);
    return mComponent.IsBusy() && mComponent.GetRenderingContext() != inContext;
}

bool ComponentPlacement::Start(Chain inChain, const ComponentRun& inRun) {
    const std::lock_guard lock(mLock);
    if (IsBusyElsewhere(inRun.context.get())) return false;
    mRunner = inChain;
    if (mComponent.IsBusy()) return true;
    mComponent.SetMessageQueue(inRun.context ? inRun.context->GetMessageQueue() : nullptr);
    mComponent.SetProcSize(inRun.blockSize);
    mComponent.SetBypassDelayAndAllRendering(inRun.bypassesEffects);
    mComponent.Start(inRun.start, inRun.end, inRun.loopBackTo, inRun.rendersAutomation, inRun.onlyWhenReading,
                     inRun.context);
    return true;
}

// At rest without a queue, so that changes still on their way cannot meet later ones.
void ComponentPlacement::Stop(Chain inChain) {
    const std::lock_guard lock(mLock);
    if (mRunner != inChain) return;
    mRunner = nullptr;
    if (mComponent.IsBusy()) mComponent.Stop();
    mComponent.SetMessageQueue(nullptr);
}

}  // namespace vtb
