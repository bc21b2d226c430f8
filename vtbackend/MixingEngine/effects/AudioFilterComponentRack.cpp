#include "vtbackend/MixingEngine/effects/AudioFilterComponentRack.h"

#include "vtbackend/core/DirtyState.h"
#include "vtbackend/core/PerformanceSettings.h"
#include "vtbackend/core/ThreadUtils.h"
#include "vtbackend/core/WeakLink.h"
#include "vtbackend/layers/lumaudiofilterhost/AudioFilterFactory.h"
#include "vtbackend/layers/lumaudiofilterhost/AudioFilterProxy.h"
#include "vtbackend/MixingEngine/automation/AudioParameterList.h"
#include "vtbackend/MixingEngine/components/AudioInputComponent.h"
#include "vtbackend/MixingEngine/effects/RackOwner.h"

#include <algorithm>

namespace vtb {

using lumaudiofilterhost::AudioFilterProxy;

namespace {

constexpr std::int32_t kFirstBlockSize = 2048;  // of a new effect, until the group tells it the real one

template <class Slots>
bool HasComponent(const Slots& inSlots, std::uint32_t inSlot) {
    const auto found = inSlots.find(inSlot);
    return found != inSlots.end() && found->second.component;
}

bool IsProxy(const AudioFilterComponent& inComponent) {
    const auto effect = inComponent.GetAudioFilter();
    return effect && effect->IsProxy();
}

/// Being told again makes a running effect begin its change anew, and be heard dry meanwhile.
void ChangeBypass(AudioFilterComponent* ioComponent, bool inBypass) {
    if (ioComponent && ioComponent->GetBypass() != inBypass) ioComponent->SetBypass(inBypass);
}

}  // namespace

AudioFilterComponentRack::AudioFilterComponentRack(const zodedezezuriz::AudioFormat& inFormat)
    : mFormat(inFormat), mPreRenderDirtyState(new DirtyState), mGroup(new AudioComponentGroup(inFormat)) {
    mPreRenderDirtyState->SetSuspendChangedSignal(true);
    SetAutomationMode(mAutomationMode);
    SetBypass(true);
    mPreRenderDirtyState->Set(false);
    mPreRenderDirtyState->SetSuspendChangedSignal(false);
}

AudioFilterComponentRack::~AudioFilterComponentRack() {
    if (mLink) mLink->Cut();
}

void AudioFilterComponentRack::SetOwner(RackOwner* inOwner) {
    mOwner = inOwner;
    mPreRenderDirtyState->SetOwner(inOwner);
}

// ---- Looking at slots

AudioFilterComponentRack::SlotInfo AudioFilterComponentRack::GetSlotInfo(std::uint32_t inSlot) const {
    SlotInfo info;
    GetSlotInfoForIndex(inSlot, info);
    return info;
}

bool AudioFilterComponentRack::GetSlotInfoForIndex(std::uint32_t inSlot, SlotInfo& outInfo) const {
    const auto found = mSlots.find(inSlot);
    if (found == mSlots.end()) return false;
    outInfo = found->second;
    return true;
}

std::uint32_t AudioFilterComponentRack::GetSlotOfEffect(const FilterPtr& inEffect) const {
    for (const auto& [slot, info] : mSlots)
        if (info.component && info.component->GetAudioFilter() == inEffect) return slot;
    return kNoSlot;
}

std::uint32_t AudioFilterComponentRack::GetSlotForComponent(const FilterPtr& inEffect) const {
    return inEffect ? GetSlotOfEffect(inEffect) : kNoSlot;
}

std::uint32_t AudioFilterComponentRack::GetNextFreeSlot(std::uint32_t inFirst) const {
    for (std::uint32_t slot = inFirst; slot < kSlotCount; ++slot)
        if (!HasComponent(mSlots, slot)) return slot;
    return kNoSlot;
}

bool AudioFilterComponentRack::HasSlot(bool (*inIsSought)(const SlotInfo&)) const {
    return std::any_of(mSlots.begin(), mSlots.end(), [=](const auto& slot) { return inIsSought(slot.second); });
}

bool AudioFilterComponentRack::HasSlotEffects() const {
    return HasSlot([](const SlotInfo& slot) { return slot.component != nullptr; });
}

bool AudioFilterComponentRack::HasDelayedSlotEffects() const {
    return HasSlot([](const SlotInfo& slot) { return slot.component && slot.component->GetInitialDelay() > 0; });
}

bool AudioFilterComponentRack::HasEffectsWithSideChain() const {
    return HasSlot([](const SlotInfo& slot) {
        const FilterPtr effect = slot.GetEffect();
        return effect && effect->GetSideChainTargetBusChannelCount() != 0;
    });
}

bool AudioFilterComponentRack::IsRenderable(const SlotInfo& inSlot) {
    const FilterPtr effect = inSlot.GetEffect();
    if (!effect) return false;
    Filter::BusList inputs, outputs;
    effect->GetBusConfiguration(inputs, outputs);
    return !inputs.empty() && !outputs.empty();
}

// ---- Changing slots

AudioFilterComponentRack::SlotInfo AudioFilterComponentRack::CreateSlotInfo(const vidavad::UTF16String& inEffectID,
                                                                            zodedezezuriz::AudioFormat inFormat,
                                                                            bool inPower) {
    const FilterPtr effect = lumaudiofilterhost::utility::CreateAudioFilter(inEffectID);
    if (effect) effect->SetUseChannelMap(true);
    const SlotInfo info(CreateVtComponent(effect, inFormat), inPower);
    info.component->SetBypass(!inPower);
    return info;
}

AudioFilterComponent::Ptr AudioFilterComponentRack::CreateVtComponent(
    const FilterPtr& inEffect, const zodedezezuriz::AudioFormat& inFormat) const {
    const AudioFilterComponent::Ptr component(new AudioFilterComponent(inFormat));
    component->SetProcSize(kFirstBlockSize);
    if (!inEffect) return component;
    component->SetVtComponent(inEffect);
    component->SetAutomationModeOnAllParameters(mAutomationMode);
    inEffect->SetAudioFilterHost(mFilterHost);
    return component;
}

void AudioFilterComponentRack::SetSlotEffect(std::uint32_t inSlot, const vidavad::UTF16String& inEffectID, bool inPower,
                                             void* inUserData) {
    if (inSlot >= kSlotCount) return;
    if (HasComponent(mSlots, inSlot)) RemoveSlotEffect(inSlot, this, false);
    // Switched on only when it plays, it would be off in the rest of the song: automation writes such a change down.
    const bool wasOn = IsSlotPowered(inSlot), isOn = inPower || wasOn;
    mSlots[inSlot].power = isOn;
    SetSlotInfo(inSlot, CreateSlotInfo(inEffectID, mGroup->GetAudioFormat(), isOn), false, inUserData);
    if (isOn != wasOn) mSlotPowerChanged(inSlot, isOn);
}

void AudioFilterComponentRack::SetSlotInfo(std::uint32_t inSlot, const SlotInfo& inInfo, bool inWake,
                                           void* inUserData) {
    if (inSlot >= kSlotCount) return;  // it could be heard, but neither saved nor found again
    const SlotInfo info = inInfo;      // it may be one of the rack's own
    const bool isFirst = !HasSlotEffects();
    const bool oldPower = IsSlotPowered(inSlot);
    mSlots[inSlot] = info;
    // The rack may have been switched on or off since the effect was in it.
    ChangeBypass(info.component.get(), !info.power);
    if (inWake && info.component && IsProxy(*info.component)) WakeZombie(*info.component);
    if (isFirst) SetBypass(false, true);  // as long as the rack rests
    SetSlotInfos(mSlots);
    if (info.power != oldPower) mSlotPowerChanged(inSlot, info.power);
    mSlotEffectAddedOrRemoved(inSlot, info.component != nullptr, info.component, inUserData);
}

void AudioFilterComponentRack::RemoveSlotEffect(std::uint32_t inSlot, void* inUserData, bool inBypassIfEmpty) {
    const AudioFilterComponent::Ptr component = GetSlotVtComp(inSlot);
    if (!component) return;
    const FilterPtr effect = component->GetAudioFilter();
    mWillRemoveComponent(effect);
    mSlots[inSlot] = {};
    SetSlotInfos(mSlots);
    mSlotEffectAddedOrRemoved(inSlot, false, component, inUserData);
    mSlotPowerChanged(inSlot, IsSlotPowered(inSlot));
    if (inBypassIfEmpty && !HasSlotEffects()) SetBypass(true, true);
}

void AudioFilterComponentRack::ClearRack() {
    const SlotMap slots = mSlots;
    for (const auto& [slot, info] : slots)
        if (const FilterPtr effect = info.GetEffect()) mWillRemoveComponent(effect);
    SetSlotInfos({});
}

void AudioFilterComponentRack::SetSlotPower(std::uint32_t inSlot, bool inPower) {
    if (inSlot >= kSlotCount) return;
    const auto found = mSlots.find(inSlot);
    if (found == mSlots.end()) {
        mSlots.emplace(inSlot, SlotInfo(nullptr, inPower));
        mSlotPowerChanged(inSlot, inPower);
        return;
    }
    SlotInfo& info = found->second;
    ChangeBypass(info.component.get(), !inPower);
    if (std::exchange(info.power, inPower) != inPower) mSlotPowerChanged(inSlot, inPower);
    mPreRenderDirtyState->Set(true);
}

bool AudioFilterComponentRack::MoveEffect(std::uint32_t inFrom, std::int32_t inTo, bool inTakeSlotBelow) {
    SlotMap slots = mSlots;
    if (!MoveEffectImpl(slots, inFrom, inTo, inTakeSlotBelow)) return false;
    SetSlotInfos(slots);
    mRackOrderChanged();
    return true;
}

bool AudioFilterComponentRack::CanMoveEffect(std::uint32_t inFrom, std::int32_t inTo, bool inTakeSlotBelow) const {
    SlotMap slots = mSlots;
    return MoveEffectImpl(slots, inFrom, inTo, inTakeSlotBelow);
}

bool AudioFilterComponentRack::MoveEffectImpl(SlotMap& ioSlots, std::uint32_t inFrom, std::int32_t inTo,
                                              bool inTakeSlotBelow) {
    std::uint32_t to = static_cast<std::uint32_t>(inTo);
    if (inFrom >= kSlotCount || to >= kSlotCount || !ioSlots.contains(inFrom)) return false;
    const SlotInfo moved = std::exchange(ioSlots[inFrom], {});
    if (HasComponent(ioSlots, to) && !MoveEffectInDirection(ioSlots, to, to + 1, true)) {
        if (inTakeSlotBelow && to > 0) --to;
        if (HasComponent(ioSlots, to)) MoveEffectInDirection(ioSlots, to, to - 1, false);
    }
    if (HasComponent(ioSlots, to)) return false;
    ioSlots[to] = moved;
    return true;
}

// Pushes the neighbours on in the same direction. When there is no room, everything is as it was.
bool AudioFilterComponentRack::MoveEffectInDirection(SlotMap& ioSlots, std::uint32_t inFrom, std::uint32_t inTo,
                                                     bool inUp) {
    if (inFrom >= kSlotCount || inTo >= kSlotCount || !ioSlots.contains(inFrom)) return false;
    const SlotInfo moved = std::exchange(ioSlots[inFrom], {});
    if (HasComponent(ioSlots, inTo)) MoveEffectInDirection(ioSlots, inTo, inUp ? inTo + 1 : inTo - 1, inUp);
    const bool hasRoom = !HasComponent(ioSlots, inTo);
    ioSlots[hasRoom ? inTo : inFrom] = moved;
    return hasRoom;
}

// ---- From slots to the group

void AudioFilterComponentRack::SetSlotInfos(const SlotMap& inSlots) {
    mChannelMapConnections.clear();
    if (&inSlots != &mSlots) mSlots = inSlots;
    const ComponentList before = std::exchange(mComponents, {});
    for (auto& [slot, info] : mSlots) {
        info.active = IsRenderable(info);
        if (!info.component) continue;
        // It may be new, or come from another rack, or from the time before a change.
        info.component->SetAudioFormat(mFormat);
        info.component->SetPreRenderDirtyState(mPreRenderDirtyState);
        if (std::find(before.begin(), before.end(), info.component) == before.end())
            info.component->SetAutomationModeOnAllParameters(mAutomationMode);
        const FilterPtr effect = info.component->GetAudioFilter();
        if (effect && !effect->IsInRun()) effect->SetAudioFilterHost(mFilterHost);
        if (info.active) mComponents.push_back(info.component);
    }
    RebuildEffectGroup();
    for (const auto& [slot, info] : mSlots)
        if (const FilterPtr effect = info.GetEffect(); effect && !effect->IsProxy())
            mChannelMapConnections.emplace_back(
                effect->ConnectChannelMapChanged([this, filter = effect.get()] { OnChannelMapChanged(filter); }));
}

void AudioFilterComponentRack::RebuildEffectGroup() {
    for (const AudioComponent::Ptr& component : mComponents)
        if (auto& filter = dynamic_cast<AudioFilterComponent&>(*component); IsProxy(filter)) WakeZombie(filter);

    const auto message = mGroup->CreateLoadEffectListMessage(mComponents);
    if (!mRequestAudioComponentsChange.empty()) {
        if (!mLink) mLink = std::make_shared<WeakLink<AudioFilterComponentRack>>(*this);
        message->ConnectEffectsAddedRemoved(
            [link = mLink](const ComponentList&, const ComponentList& inRemoved, std::int64_t inLatencyChange) {
                ThreadUtils::CallFunctionOnUIThread([=] {  // whichever thread ends the run
                    if (const Ptr self = link->Get())
                        self->OnEffectsAddedRemovedFromComponentGroup(inRemoved, inLatencyChange);
                });
            });
        message->ExecuteIfAtRest();
        mRequestAudioComponentsChange(GetGroupOrNull(), mGroup, message);
    }
    if (!message->IsPosted()) {  // nobody listens, or whoever ran the group has ended its run just now
        mGroup->LoadEffectListAfterRun(mComponents);
        UpdateGroupControlBypass();
    }
    mPreRenderDirtyState->Set(true);  // at once, for not every change has a message that comes back
}

void AudioFilterComponentRack::OnEffectsAddedRemovedFromComponentGroup(const ComponentList& inRemoved,
                                                                       std::int64_t inLatencyChange) {
    mGroup->SetProcessBypass(perf::GetShouldProcessEffectsWhenBypassed());
    if (RackOwner* const owner = mOwner) owner->OnRackComponentsChanged();
    mAudioComponentsChanged(GetGroupOrNull(), mGroup, inLatencyChange);
    UpdateGroupControlBypass();
    mPreRenderDirtyState->Set(true);
    for (const AudioComponent::Ptr& component : inRemoved) {
        const bool isBack = !component->GetPlacement().IsIn(nullptr);
        if (auto* filter = dynamic_cast<AudioFilterComponent*>(component.get()); filter && !isBack)
            TurnIntoZombie(*filter);
    }
}

void AudioFilterComponentRack::UpdateGroupControlBypass() {
    mGroup->SetGroupControlBypass(mSlots.empty());
    mGroup->SetMetersBypass(mSlots.empty());
}

/// One that nobody could wake stays awake.
void AudioFilterComponentRack::TurnIntoZombie(AudioFilterComponent& ioComponent) {
    const FilterPtr effect = ioComponent.GetAudioFilter();
    if (!effect || effect->IsProxy()) return;
    if (lumaudiofilterhost::AudioFilterFactory::GetInstance().CanCreate(effect->GetID()))
        ioComponent.SetVtComponent(new AudioFilterProxy(effect));
}

void AudioFilterComponentRack::WakeZombie(AudioFilterComponent& ioComponent) {
    const FilterPtr effect =
        dynamic_cast<AudioFilterProxy&>(*ioComponent.GetAudioFilter()).CreateAudioFilterFromZombieState();
    if (effect) ioComponent.SetVtComponent(effect);
}

void AudioFilterComponentRack::OnChannelMapChanged(const FilterPtr& inEffect) {
    mPresetNameAndDirtyState.second = true;
    mChannelMapChanged(inEffect);
}

// ---- The whole rack

void AudioFilterComponentRack::SetBypass(bool inBypass, bool inRelease) {
    mGroup->SetControl(AudioComponentGroup::kBypass, inBypass ? 1.0f : 0.0f, inRelease);
    UpdateGroupControlBypass();
    for (const auto& [slot, info] : mSlots) ChangeBypass(info.component.get(), !info.power);
    mPreRenderDirtyState->Set(true);
}

void AudioFilterComponentRack::SetProcessBypass(bool inProcessWhenBypassed) {
    mGroup->SetProcessBypass(inProcessWhenBypassed);
    mPreRenderDirtyState->Set(true);
}

void AudioFilterComponentRack::SetPreFader(bool inPreFader) {
    mPreFader = inPreFader;
    mPreFaderChanged();
    mPreRenderDirtyState->Set(true);
}

// Where automation switches the rack, it is on somewhere.
bool AudioFilterComponentRack::IsHeard() const {
    const bool isAutomated = mGroup->GetAudioParameterList()->IsAutomated(AudioComponentGroup::kBypass);
    return !mComponents.empty() && (isAutomated || !GetBypass());
}

void AudioFilterComponentRack::MakeDirtyIfHeard() {
    if (IsHeard()) mPreRenderDirtyState->Set(true);
}

void AudioFilterComponentRack::SetEffectGroupInputGain(float inGain, bool inRelease) {
    const bool changes = GetEffectGroupInputGain() != inGain;
    mGroup->SetInputGain(inGain, inRelease);
    if (changes) MakeDirtyIfHeard();
}

void AudioFilterComponentRack::SetEffectGroupOutputGain(float inGain, bool inRelease) {
    const bool changes = GetEffectGroupOutputGain() != inGain;
    mGroup->SetOutputGain(inGain, inRelease);
    if (changes) MakeDirtyIfHeard();
}

void AudioFilterComponentRack::SetEffectGroupDryWetMix(float inMix, bool inControlReleased) {
    if (GetEffectGroupDryWetMix() != inMix) {
        mGroup->SetParam(AudioComponentGroup::kDryAmount, inMix);
        MakeDirtyIfHeard();
    }
    if (inControlReleased)
        mGroup->GetAudioParameterList()->GetAudioParameter(AudioComponentGroup::kDryAmount)->ControlReleased();
}

bool AudioFilterComponentRack::GetEffectGroupInputMeterValues(std::int64_t inPosition, float* outValues,
                                                              std::int32_t inCount) const {
    return mGroup->GetInputMeterValues(inPosition, outValues, inCount);
}

bool AudioFilterComponentRack::GetEffectGroupOutputMeterValues(std::int64_t inPosition, float* outValues,
                                                               std::int32_t inCount) const {
    return mGroup->GetOutputMeterValues(inPosition, outValues, inCount);
}

void AudioFilterComponentRack::SetAudioFormat(const zodedezezuriz::AudioFormat& inFormat) {
    mFormat = inFormat;
    mGroup->SetAudioFormat(inFormat);
    SetSlotInfos(mSlots);
    mAudioFormatChanged();
}

void AudioFilterComponentRack::SetSampleRate(std::int32_t inSampleRate) {
    mFormat.SetSampleRate(inSampleRate);
    mGroup->SetAudioFormat(mFormat);
    for (const auto& [slot, info] : mSlots)
        if (info.component) info.component->SetAudioFormat(mFormat);
}

void AudioFilterComponentRack::SetAudioFilterHost(lumaudiofilterhost::IAudioFilterHost* inHost) {
    mFilterHost = inHost;
    for (const auto& [slot, info] : mSlots)
        if (const FilterPtr effect = info.GetEffect()) effect->SetAudioFilterHost(inHost);
}

void AudioFilterComponentRack::SetAutomationMode(AutomationMode inMode) {
    mAutomationMode = inMode;
    mGroup->SetAutomationModeOnAllParameters(inMode);
    mGroup->GetInputComponent()->SetAutomationModeOnAllParameters(inMode);
    mGroup->GetOutputComponent()->SetAutomationModeOnAllParameters(inMode);
    for (const auto& [slot, info] : mSlots)
        if (info.component) info.component->SetAutomationModeOnAllParameters(inMode);
}

void AudioFilterComponentRack::SetRespectProcessingRegion(bool inRespect) {
    for (const AudioComponent::Ptr& component : mComponents) component->SetRespectProcessingRegion(inRespect);
    mGroup->SetRespectProcessingRegion(inRespect);
}

void AudioFilterComponentRack::SetRackName(const vidavad::UTF16String& inName) {
    mRackName = inName;
    mRackNameChanged();
}

boost::intrusive_ptr<DirtyState> AudioFilterComponentRack::GetPreRenderDirtyState() const {
    return mPreRenderDirtyState;
}

}  // namespace vtb
