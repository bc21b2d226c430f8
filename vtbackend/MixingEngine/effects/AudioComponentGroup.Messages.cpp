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

AudioComponentGroup::LoadEffectListMessage::~LoadEffectListMessage() {
    for (const AudioComponent::Ptr& component : mRemoved) component->GetPlacement().Leave(this);
}

boost::signals2::connection AudioComponentGroup::LoadEffectListMessage::ConnectEffectsAddedRemoved(
    const EffectsAddedRemovedSignal::slot_type& inSlot) {
    return mEffectsAddedRemoved.connect(inSlot);
}

void AudioComponentGroup::LoadEffectListMessage::ExecuteIfAtRest() {
    {
        const auto lock = mGroup->GetPlacement().HoldRun();
        if (mGroup->IsBusy()) return;
        ExecuteOnPost();
        ExecuteOnRealtimeThread();
    }
    ExecuteOnControlThread();
}

zedevirav::RealtimeMessage::Result AudioComponentGroup::LoadEffectListMessage::ExecuteOnPost() {
    if (IsPosted()) return kFinished;
    const auto lock = mGroup->GetPlacement().HoldRun();
    mGroup->mWaitingMembers.reset();
    const std::int64_t oldLatency = mGroup->GetInitialDelay();
    std::int64_t latency = 0;
    const RunningMembers running = std::make_shared<RunningMembers::element_type>();
    for (const AudioComponent::Ptr& component : mRequested) AddOrKeepMember(component, latency, running);
    const boost::intrusive_ptr<Chain> previous = mGroup->mChain.GetLatest();
    const boost::intrusive_ptr<Chain> chain = mGroup->CreateChain(mRequested, running, latency);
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
        if (member->GetPlacement().Leave(mGroup.get())) member->GetPlacement().Join(this);
        mRemoved.push_back(member);
        mGroup->mLatencyConnections.erase(member.get());
    }
}

void AudioComponentGroup::LoadEffectListMessage::AddOrKeepMember(const AudioComponent::Ptr& inComponent,
                                                                 std::int64_t& ioLatency,
                                                                 const RunningMembers& inRunning) {
    if (!Contains(mGroup->GetMembers(), inComponent)) {
        mGroup->ConnectComponentLatencyChanged(inComponent);
        // One that is still busy was taken out by a message that is on its way.
        if (!inComponent->IsBusy()) mAdded.push_back(inComponent);
    }
    if (SideChainInput* const sideChain = inComponent->GetSideChain()) {
        if (!inComponent->IsBusy())
            sideChain->SetDelay(ioLatency);
        else if (auto message = sideChain->CreateSetDelayMessage(ioLatency))
            mSideChainExchanges.push_back(std::move(message));
    }
    inComponent->GetPlacement().Join(mGroup.get());
    if (mGroup->IsBusy()) {
        RunningComponent<> run = JoinRun(inComponent, mGroup->GetCurrentRun());
        if (!run) return;
        inRunning->push_back(std::move(run));
    } else if (!inComponent->IsBusy()) {
        inComponent->SetProcSize(mGroup->GetProcSize());
    }
    ioLatency += inComponent->GetInitialDelay();
}

zedevirav::RealtimeMessage::Result AudioComponentGroup::LoadEffectListMessage::ExecuteOnRealtimeThread() {
    if (mChainExchange) mChainExchange->Run();
    for (const auto& exchange : mSideChainExchanges) exchange->ExecuteOnRealtimeThread();
    return kGoOn;
}

zedevirav::RealtimeMessage::Result AudioComponentGroup::LoadEffectListMessage::ExecuteOnControlThread() {
    if (!IsPosted()) return kFinished;           // a member has refused to start
    mChainExchange->GetOld()->running->clear();  // those that stay run in the new chain
    std::erase_if(mRemoved, [this](const auto& inComponent) { return !inComponent->GetPlacement().Leave(this); });
    mEffectsAddedRemoved(mAdded, mRemoved, mLatencyChange);
    return kFinished;
}

}  // namespace vtb
