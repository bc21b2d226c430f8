#include "vtbackend/MixingEngine/components/ComponentPlacement.h"

#include "vtbackend/layers/vidavad/Failures.h"
#include "vtbackend/layers/vidavad/Step.h"
#include "vtbackend/MixingEngine/components/AudioComponent.h"

namespace vtb {

/// Goes with the last one who runs the component.
struct ComponentPlacement::RunEnd {
    explicit RunEnd(AudioComponent& ioComponent) : component(&ioComponent) {}
    ~RunEnd() { component->GetPlacement().EndRun(); }
    RunEnd(const RunEnd&) = delete;
    RunEnd& operator=(const RunEnd&) = delete;

    const AudioComponent::Ptr component;
};

void ComponentPlacement::Join(Chain inChain) {
    const std::lock_guard lock(mLock);
    mChain = inChain;
}

bool ComponentPlacement::Leave(Chain inChain) {
    const std::lock_guard lock(mLock);
    if (mChain != inChain) return false;
    mChain = nullptr;
    return true;
}

bool ComponentPlacement::IsIn(Chain inChain) const {
    const std::lock_guard lock(mLock);
    return mChain == inChain;
}

bool ComponentPlacement::IsBusyElsewhere(const RenderingContext* inContext) const {
    const RenderingContext* const graph = mGraph;
    return graph && graph != inContext;
}

RunningComponent<> ComponentPlacement::JoinRun(const ComponentRun& inRun) {
    const vidavad::threads::Step step;  // what an effect asks for meanwhile comes when it runs
    const std::lock_guard lock(mLock);
    if (IsBusyElsewhere(inRun.context.get())) return nullptr;
    if (RunningComponent<> run = mRun.lock()) return run;
    const RunningComponent<> run(std::make_shared<RunEnd>(mComponent), &mComponent);
    mGraph = inRun.context.get();
    if (!mComponent.IsBusy()) {  // else somebody is about to end its run, who will find that it goes on
        mComponent.SetMessageQueue(inRun.context ? inRun.context->GetMessageQueue() : nullptr);
        mComponent.SetProcSize(inRun.blockSize);
        mComponent.SetBypassDelayAndAllRendering(inRun.bypassesEffects);
        mComponent.Start(inRun.start, inRun.end, inRun.loopBackTo, inRun.rendersAutomation, inRun.onlyWhenReading,
                         inRun.context);
    }
    mRun = run;
    return run;
}

// At rest without a queue, so that changes still on their way cannot meet later ones.
void ComponentPlacement::EndRun() {
    const vidavad::threads::Step step;  // whoever hears of recorded automation may change chains
    const std::lock_guard lock(mLock);
    if (!mRun.expired()) return;
    try {
        if (mComponent.IsBusy()) mComponent.Stop();
    } catch (...) {  // whatever a plug-in throws
        vidavad::debug::TraceFailure("A component did not stop as it should");
    }
    mComponent.SetMessageQueue(nullptr);
    mGraph = nullptr;
}

}  // namespace vtb
