#include "vtbackend/MixingEngine/effects/AudioComponentGroup.h"
#include "vtbackend/core/AudioBufferCache.h"

#include <algorithm>

namespace vtb {

namespace {
bool Contains(const AudioComponentGroup::ComponentList& inList, const AudioComponent::Ptr& inComponent) {
    return std::find(inList.begin(), inList.end(), inComponent) != inList.end();
}
}  // namespace

AudioComponentGroup::LoadEffectListMessage::LoadEffectListMessage(Ptr inGroup, const ComponentList& inComponents)
    : mGroup(std::move(inGroup)), mRequested(inComponents) {}

// A queue that is cleared drops the control phase.
AudioComponentGroup::LoadEffectListMessage::~LoadEffectListMessage() {
    StopRemoved();
}

boost::signals2::connection AudioComponentGroup::LoadEffectListMessage::ConnectEffectsAddedRemoved(
    const EffectsAddedRemovedSignal::slot_type& inSlot) {
    return mEffectsAddedRemoved.connect(inSlot);
}

zedevirav::RealtimeMessage::Result AudioComponentGroup::LoadEffectListMessage::ExecuteOnPost() {
    const std::int64_t oldLatency = mGroup->GetInitialDelay();
    RemoveMembers();
    std::int64_t latency = 0;
    for (const AudioComponent::Ptr& component : mRequested) {
        AddOrKeepMember(component, latency);
        latency += component->GetInitialDelay();
    }
    const boost::intrusive_ptr<Chain> previous = mGroup->mChain.GetLatest();
    const boost::intrusive_ptr<Chain> chain = mGroup->CreateChain(mRequested, latency);
    if (previous->dryDelay->GetDelay() == latency) chain->dryDelay = previous->dryDelay;
    mChainExchange = std::make_unique<RenderSlot<Chain>::Exchange>(mGroup->mChain, nullptr, chain);
    // At once: whoever aligns the delays of the graph asks for it before this message has gone through.
    mGroup->SetInitialDelay(latency);
    mLatencyChange = latency - oldLatency;
    return kGoOn;
}

void AudioComponentGroup::LoadEffectListMessage::RemoveMembers() {
    for (const AudioComponent::Ptr& member : mGroup->GetMembers()) {
        if (Contains(mRequested, member)) continue;
        mRemoved.push_back(member);
        mGroup->mLeaving[member.get()] = this;
        mGroup->DisconnectComponentLatencyChanged(member);
    }
}

void AudioComponentGroup::LoadEffectListMessage::AddOrKeepMember(const AudioComponent::Ptr& inComponent,
                                                                 std::int64_t inLatencyBefore) {
    const bool isMember = Contains(mGroup->GetMembers(), inComponent);
    mGroup->mLeaving.erase(inComponent.get());
    if (!isMember) mGroup->ConnectComponentLatencyChanged(inComponent);
    // One that is still busy was taken out by a message that is on its way: the render side may be inside it.
    if (isMember || inComponent->IsBusy()) {
        if (inComponent->GetSideChainChannelCount() == 0 || inComponent->GetSideChainDelay() == inLatencyBefore) return;
        mSideChainExchanges.push_back(
            inComponent->SwapSideChainDelayLine(inComponent->CreateSideChainDelayLine(inLatencyBefore)));
        return;
    }
    mAdded.push_back(inComponent);
    inComponent->SetProcSize(mGroup->GetProcSize());
    if (!mGroup->IsBusy()) return;
    if (inComponent->GetSideChainChannelCount() != 0) inComponent->SetSideChainDelay(inLatencyBefore);
    mGroup->StartLikeThis(*inComponent);
}

zedevirav::RealtimeMessage::Result AudioComponentGroup::LoadEffectListMessage::ExecuteOnRealtimeThread() {
    mChainExchange->Run();
    for (const auto& exchange : mSideChainExchanges) exchange->ExecuteOnRealtimeThread();
    return kGoOn;
}

zedevirav::RealtimeMessage::Result AudioComponentGroup::LoadEffectListMessage::ExecuteOnControlThread() {
    StopRemoved();
    mEffectsAddedRemoved(mAdded, std::exchange(mRemoved, {}), mLatencyChange);
    return kFinished;
}

// A component that a later message has put back goes on, and was never removed for anybody; if it has left again since,
// the render side may still be inside it, and the message that it left with will stop it.
void AudioComponentGroup::LoadEffectListMessage::StopRemoved() {
    std::erase_if(mRemoved, [&](const AudioComponent::Ptr& component) {
        const auto leaving = mGroup->mLeaving.find(component.get());
        if (leaving == mGroup->mLeaving.end() || leaving->second != this) return true;
        mGroup->mLeaving.erase(leaving);
        return false;
    });
    for (const AudioComponent::Ptr& component : mRemoved)
        if (component->IsBusy()) component->Stop();
}

}  // namespace vtb
