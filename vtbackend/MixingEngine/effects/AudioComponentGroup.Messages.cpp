#include "vtbackend/MixingEngine/effects/AudioComponentGroup.h"
#include "vtbackend/core/AudioBufferCache.h"
#include "vtbackend/MixingEngine/components/SideChainInput.h"

#include <algorithm>

namespace vtb {

namespace {
bool Contains(const AudioComponentGroup::ComponentList& inList, const AudioComponent::Ptr& inComponent) {
    return std::find(inList.begin(), inList.end(), inComponent) != inList.end();
}
}  // namespace

AudioComponentGroup::LoadEffectListMessage::LoadEffectListMessage(Ptr inGroup, const ComponentList& inComponents)
    : mGroup(std::move(inGroup)), mRequested(inComponents) {}

AudioComponentGroup::LoadEffectListMessage::~LoadEffectListMessage() = default;

boost::signals2::connection AudioComponentGroup::LoadEffectListMessage::ConnectEffectsAddedRemoved(
    const EffectsAddedRemovedSignal::slot_type& inSlot) {
    return mEffectsAddedRemoved.connect(inSlot);
}

zedevirav::RealtimeMessage::Result AudioComponentGroup::LoadEffectListMessage::ExecuteOnPost() {
    if (mChainExchange) return kFinished;  // posted by another renderer already
    const auto lock = mGroup->GetPlacement().HoldRun();
    mGroup->mWaitingMembers.reset();
    const std::int64_t oldLatency = mGroup->GetInitialDelay();
    std::int64_t latency = 0;
    for (const AudioComponent::Ptr& component : mRequested) {
        AddOrKeepMember(component, latency);
        latency += component->GetInitialDelay();
    }
    const boost::intrusive_ptr<Chain> previous = mGroup->mChain.GetLatest();
    const boost::intrusive_ptr<Chain> chain = mGroup->CreateChain(mRequested, latency);
    if (previous->dryDelay && chain->dryDelay && previous->GetDelay() == latency) chain->dryDelay = previous->dryDelay;
    mChainExchange = std::make_unique<RenderSlot<Chain>::Exchange>(mGroup->mChain, nullptr, chain);
    RemoveMembers(previous->members);
    // At once: whoever aligns the delays of the graph asks for it before this message has gone through.
    mGroup->SetInitialDelay(latency);
    mLatencyChange = latency - oldLatency;
    return kGoOn;
}

void AudioComponentGroup::LoadEffectListMessage::RemoveMembers(const ComponentList& inMembers) {
    for (const AudioComponent::Ptr& member : inMembers) {
        if (Contains(mRequested, member)) continue;
        mRemoved.Add(member, mGroup.get());
        mGroup->DisconnectComponentLatencyChanged(member);
    }
}

void AudioComponentGroup::LoadEffectListMessage::AddOrKeepMember(const AudioComponent::Ptr& inComponent,
                                                                 std::int64_t inLatencyBefore) {
    if (!Contains(mGroup->GetMembers(), inComponent)) {
        mGroup->ConnectComponentLatencyChanged(inComponent);
        // One that is still busy was taken out by a message that is on its way.
        if (!inComponent->IsBusy()) mAdded.push_back(inComponent);
    }
    if (SideChainInput* const sideChain = inComponent->GetSideChain()) {
        if (!inComponent->IsBusy())
            sideChain->SetDelay(inLatencyBefore);
        else if (auto message = sideChain->CreateSetDelayMessage(inLatencyBefore))
            mSideChainExchanges.push_back(std::move(message));
    }
    inComponent->GetPlacement().Join(mGroup.get());
    if (mGroup->IsBusy())
        inComponent->GetPlacement().Start(mGroup.get(), mGroup->GetCurrentRun());
    else if (!inComponent->IsBusy())
        inComponent->SetProcSize(mGroup->GetProcSize());
}

zedevirav::RealtimeMessage::Result AudioComponentGroup::LoadEffectListMessage::ExecuteOnRealtimeThread() {
    if (mChainExchange) mChainExchange->Run();
    for (const auto& exchange : mSideChainExchanges) exchange->ExecuteOnRealtimeThread();
    return kGoOn;
}

zedevirav::RealtimeMessage::Result AudioComponentGroup::LoadEffectListMessage::ExecuteOnControlThread() {
    mEffectsAddedRemoved(mAdded, mRemoved.Stop(), mLatencyChange);
    return kFinished;
}

}  // namespace vtb
