#include "vtbackend/MixingEngine/effects/AudioFilterComponentRack.h"
#include "vtbackend/core/DirtyState.h"
#include "vtbackend/layers/lumaudiofilterhost/AudioFilterProxy.h"
#include "vtbackend/layers/vidavad/Config.h"
#include "vtbackend/MixingEngine/automation/AudioParameterList.h"
#include "vtbackend/MixingEngine/components/AudioInputComponent.h"
#include "vtbackend/MixingEngine/effects/Effects.h"

#include <algorithm>
#include <string>

namespace vtb {

using lumaudiofilterhost::AudioFilterProxy;
using lumaudiofilterhost::PresetData;
using vidavad::UTF16String;
using vidavad::UTF8String;
using vidavad::proplist::PropList;

namespace {

constexpr float kVersion = 1.0f;
constexpr std::int32_t kPresetType = 3;

// RackPower, RackInputGain, RackOutputGain, RackWetDryMix, and EffectsList with one list for each slot:
//   SlotNumber_1 … SlotNumber_16: EffectID; with an effect also DisplayName, EffectPower, EffectSettings, ChannelMaps
constexpr const char *kRackPower = "RackPower", *kInputGain = "RackInputGain", *kOutputGain = "RackOutputGain",
                     *kMix = "RackWetDryMix", *kEffects = "EffectsList";
constexpr const char *kEffectID = "EffectID", *kDisplayName = "DisplayName", *kEffectPower = "EffectPower",
                     *kEffectSettings = "EffectSettings", *kChannelMaps = "ChannelMaps";

UTF8String GetSlotKey(std::uint32_t inSlot) {
    return "SlotNumber_" + std::to_string(inSlot + 1);
}

/// What a later version has stored beside that.
PropList GetUnknown(const PropList& inSettings, const std::vector<UTF8String>& inKnown) {
    const auto isKnown = [&](const UTF8String& inKey) {
        return std::find(inKnown.begin(), inKnown.end(), inKey) != inKnown.end();
    };
    const std::vector<UTF8String> keys = inSettings.GetKeys();
    if (std::all_of(keys.begin(), keys.end(), isKnown)) return {};
    PropList unknown = inSettings;
    for (const UTF8String& key : inKnown) unknown.RemoveValue(key);
    return unknown;
}

PropList& BeginPreset(PresetData& outPreset) {
    outPreset.Clear();
    outPreset.SetVersion(kVersion);
    outPreset.SetPresetType(kPresetType);
    return *outPreset.GetCustomData();
}

bool sIsFavoriteEditMode = false;
boost::function<void()> sFavoriteEditFunction;  // kept for the host

// They are those of the effect's side chain, where it has one.
void SaveChannelMaps(AudioFilterComponent& ioComponent, PropList& outEntry) {
    using Filter = lumaudiofilterhost::AudioFilter;
    Filter& effect = *ioComponent.GetAudioFilter();
    const AudioFilterComponent::KeptSideChain kept(ioComponent);
    if (effect.CanUseSideChaining())
        for (const auto& bus : effect.GetInputBuses())
            if (bus.GetType() == Filter::kBusType_SideChain) effect.SetSideChainTargetBus(bus);
    if (effect.IsChannelMapDefault(Filter::kInput) && effect.IsChannelMapDefault(Filter::kOutput)) return;
    PropList maps;  // an effect that fails to save them goes without
    if (effect.SaveChannelMapSettings(maps)) *outEntry.NewSubList(kChannelMaps) = maps;
}

bool HasKeyframes(const AudioComponent& inComponent) {
    AudioComponent::KeyframeContainerMap keyframes;
    inComponent.GetKeyframes(keyframes, true);
    return std::any_of(keyframes.begin(), keyframes.end(), [](const auto& entry) { return !entry.second->IsEmpty(); });
}

void CopyKeyframes(const AudioComponent& inSource, AudioComponent& ioTarget) {
    AudioComponent::KeyframeContainerMap keyframes;
    inSource.GetKeyframes(keyframes, false);
    ioTarget.SetKeyframes(keyframes);
}

}  // namespace

// ---- Saving

void AudioFilterComponentRack::SaveSettings(PresetData& outPreset) const {
    PropList& settings = BeginPreset(outPreset);
    settings = mUnknownSettings;
    settings.SetValue(kRackPower, !GetBypass());
    settings.SetValue(kInputGain, GetEffectGroupInputGain());
    settings.SetValue(kOutputGain, GetEffectGroupOutputGain());
    settings.SetValue(kMix, GetEffectGroupDryWetMix());
    PropList& effects = *settings.NewSubList(kEffects);
    for (std::uint32_t slot = 0; slot < kSlotCount; ++slot) SaveSlot(slot, *effects.NewSubList(GetSlotKey(slot)));
}

void AudioFilterComponentRack::SaveSlot(std::uint32_t inSlot, PropList& outEntry) const {
    const FilterPtr effect = GetSlotEffect(inSlot);
    outEntry = GetSlotInfo(inSlot).unknownSettings;
    outEntry.SetValue(kEffectID, effect ? effect->GetID() : UTF16String());
    if (!effect) return;
    outEntry.SetValue(kDisplayName, effect->GetDisplayName());
    outEntry.SetValue(kEffectPower, IsSlotPowered(inSlot));
    PresetData effectSettings(*outEntry.NewSubList(kEffectSettings));
    effect->SaveSettings(effectSettings);
    SaveChannelMaps(*GetSlotVtComp(inSlot), outEntry);
}

void AudioFilterComponentRack::SaveSettingsForEmptyRack(PresetData& outPreset) {
    PropList& settings = BeginPreset(outPreset);
    settings.SetValue(kRackPower, false);
    settings.SetValue(kInputGain, 1.0f);
    settings.SetValue(kOutputGain, 1.0f);
    settings.SetValue(kMix, 0.0f);
    PropList& effects = *settings.NewSubList(kEffects);
    for (std::uint32_t slot = 0; slot < kSlotCount; ++slot) {
        PropList& entry = *effects.NewSubList(GetSlotKey(slot));
        entry.SetValue(kEffectID, UTF16String());
        entry.SetValue(kEffectPower, true);
    }
}

// ---- Loading

bool AudioFilterComponentRack::LoadSettings(const PresetData& inPreset) {
    if (inPreset.GetVersion() != kVersion || inPreset.GetPresetType() != kPresetType) return false;
    ClearRack();
    mUnknownSettings.Clear();
    const PropList* settings = inPreset.GetCustomData();
    const PropList* effects = settings ? settings->GetSubList(kEffects) : nullptr;
    if (!effects) return false;

    SlotMap slots;
    std::vector<UTF8String> keys;
    for (std::uint32_t slot = 0; slot < kSlotCount; ++slot) {
        const PropList* entry = effects->GetSubList(keys.emplace_back(GetSlotKey(slot)));
        const std::optional<SlotInfo> info = entry ? LoadSlot(*entry) : std::nullopt;
        if (!info) return false;
        slots.emplace(slot, *info);
    }
    mUnknownSettings = GetUnknown(*settings, {kRackPower, kInputGain, kOutputGain, kMix, kEffects});
    if (const PropList unknown = GetUnknown(*effects, keys); !unknown.IsEmpty())
        *mUnknownSettings.NewSubList(kEffects) = unknown;
    SetSlotInfos(slots);
    for (const auto& [slot, info] : slots) {
        mSlotEffectAddedOrRemoved(slot, info.component != nullptr, info.component, nullptr);
        mSlotPowerChanged(slot, info.power);
    }
    return LoadRackControls(*settings);
}

// Nothing for an entry that cannot be read.
std::optional<AudioFilterComponentRack::SlotInfo> AudioFilterComponentRack::LoadSlot(const PropList& inEntry) {
    SlotInfo info;
    info.unknownSettings = GetUnknown(inEntry, {kEffectID, kDisplayName, kEffectPower, kEffectSettings, kChannelMaps});
    UTF16String id;
    if (!inEntry.GetValue(kEffectID, id) || id.empty()) return info;
    const PropList* effectSettings = inEntry.GetSubList(kEffectSettings);
    bool power = true;
    if (!effectSettings || !inEntry.GetValue(kEffectPower, power)) return std::nullopt;

    PropList list(*effectSettings);
    PresetData preset(list);
    // Where the successor isn't installed, the effect itself may be.
    const UTF16String successor = effects::GetMappedPartnerFilterID(id);
    info.component = CreateSlotInfo(successor, mGroup->GetAudioFormat(), false).component;
    if (successor != id && info.component->GetAudioFilter()) {
        id = successor;
        effects::ConvertPresetDataForMappedPartner(preset);
    } else if (successor != id) {
        info.component = CreateSlotInfo(id, mGroup->GetAudioFormat(), false).component;
    }
    FilterPtr effect = info.component->GetAudioFilter();
    // One that refuses its settings would be saved without them.
    if (!effect || (!effect->LoadSettings(preset) && !list.IsEmpty())) {
        UTF16String name;
        inEntry.GetValue(kDisplayName, name);
        const bool isList = preset.GetPresetType() == Filter::kPresetType_ParameterList;
        const auto parameterCount = static_cast<std::uint32_t>(isList ? preset.GetParameterList().size() : 0);
        effect = new AudioFilterProxy(id, name, parameterCount, preset.GetPresetType() == Filter::kPresetType_Chunk);
        info.component->SetVtComponent(effect);
        effect->LoadSettings(preset);
    }
    static const UTF16String customPreset = vidavad::ZString("$$$/app/PresetManager/CustomPresetName=(Custom)");
    effect->SetPresetNameAndDirtyState({customPreset, false});
    // Those for other channels are left out.
    if (const PropList* channelMaps = inEntry.GetSubList(kChannelMaps)) effect->LoadChannelMapSettings(*channelMaps);
    info.power = power;
    return info;
}

bool AudioFilterComponentRack::LoadRackControls(const PropList& inSettings) {
    bool power = true;
    if (!inSettings.GetValue(kRackPower, power)) return false;
    // Set and let go: a preset that is loaded while playing must not hold the controls against their automation.
    SetBypass(!power, true);
    mRackPowerChanged();
    float value = 1.0f;
    if (!inSettings.GetValue(kInputGain, value)) return false;
    SetEffectGroupInputGain(value, true);
    if (!inSettings.GetValue(kOutputGain, value)) return false;
    SetEffectGroupOutputGain(value, true);
    if (!inSettings.GetValue(kMix, value)) return false;
    SetEffectGroupDryWetMix(value, true);
    return true;
}

// ---- Presets

bool AudioFilterComponentRack::HasDefaultSettings() const {
    if (!mSlots.empty() || !GetBypass() || !mPreFader) return false;
    if (GetEffectGroupDryWetMix() != 0.0f || GetEffectGroupInputGain() != 1.0f || GetEffectGroupOutputGain() != 1.0f)
        return false;
    return !HasKeyframes(*mGroup) && !HasKeyframes(*mGroup->GetInputComponent()) &&
           !HasKeyframes(*mGroup->GetOutputComponent());
}

std::pair<UTF16String, bool> AudioFilterComponentRack::GetPresetNameAndDirtyState() const {
    if (mPresetNameAndDirtyState.second) return mPresetNameAndDirtyState;
    PropList current, snapshot(mPresetSnapshot);
    PresetData preset(current);
    SaveSettings(preset);
    return {mPresetNameAndDirtyState.first, !(preset == PresetData(snapshot))};
}

void AudioFilterComponentRack::SetPresetNameAndDirtyState(const std::pair<UTF16String, bool>& inNameAndState) {
    mPresetNameAndDirtyState = inNameAndState;
    mPresetSnapshot.Clear();
    if (inNameAndState.second) return;
    PresetData snapshot(mPresetSnapshot);
    SaveSettings(snapshot);
}

UTF16String AudioFilterComponentRack::GetIDForPresets() {
    return u"EffectsRackPresetID";
}

UTF16String AudioFilterComponentRack::GetLastAppliedRackPresetName() {
    static const UTF16String name =
        vidavad::ZString("$$$/vtb/VtAudioComponentRack/LastAppliedRackPresetName=(Last Applied Rack)");
    return name;
}

void AudioFilterComponentRack::SetIsFavoriteEditMode(bool inOn, boost::function<void()> inFunction) {
    sIsFavoriteEditMode = inOn;
    sFavoriteEditFunction = std::move(inFunction);
}

bool AudioFilterComponentRack::GetIsFavoriteEditMode() {
    return sIsFavoriteEditMode;
}

// ---- Copies

AudioFilterComponentRack::Ptr AudioFilterComponentRack::Clone(bool inProxies) const {
    const Ptr copy(new AudioFilterComponentRack(mGroup->GetAudioFormat()));
    SlotMap slots;
    for (const auto& [slot, info] : mSlots) slots.emplace(slot, CloneSlot(info, inProxies));
    copy->SetSlotInfos(slots);
    copy->SetAudioFilterHost(mFilterHost);
    copy->UpdateAudioComponentGroupAfterCopy(*mGroup);
    copy->mUnknownSettings = mUnknownSettings;
    copy->mPreFader = mPreFader;
    copy->mPreFaderChanged();
    copy->mPreRenderDirtyState->Set(true);
    copy->SetAutomationMode(mAutomationMode);
    return copy;
}

AudioFilterComponentRack::SlotInfo AudioFilterComponentRack::CloneSlot(const SlotInfo& inSlot, bool inProxies) const {
    SlotInfo copy(nullptr, inSlot.power);
    copy.unknownSettings = inSlot.unknownSettings;
    const FilterPtr effect = inSlot.GetEffect();
    if (!effect) return copy;
    FilterPtr newEffect = inProxies ? nullptr : Filter::Clone(effect);
    if (!newEffect) newEffect = new AudioFilterProxy(effect);

    copy.component = new AudioFilterComponent(inSlot.component->GetAudioFormat());
    copy.component->TakeParametersOf(*inSlot.component);
    copy.component->SetVtComponent(newEffect);
    copy.component->SetBypass(!inSlot.power);
    return copy;
}

void AudioFilterComponentRack::UpdateAudioComponentGroupAfterCopy(const AudioComponentGroup& inSource) {
    mGroup->SetRespectProcessingRegion(inSource.GetRespectProcessingRegion());
    mGroup->SetOutputGain(inSource.GetOutputGain(), false);
    mGroup->SetInputGain(inSource.GetInputGain(), false);
    mGroup->SetParam(AudioComponentGroup::kDryAmount, inSource.GetParam(AudioComponentGroup::kDryAmount));
    mGroup->SetBypass(inSource.GetBypass());
    mGroup->SetMetersBypass(inSource.GetMetersBypass());
    mGroup->SetGroupControlBypass(inSource.GetGroupControlBypass());
    CopyKeyframes(*inSource.GetInputComponent(), *mGroup->GetInputComponent());
    CopyKeyframes(*inSource.GetOutputComponent(), *mGroup->GetOutputComponent());
    CopyKeyframes(inSource, *mGroup);
}

void AudioFilterComponentRack::AwakeFromZombieState() {
    for (const auto& [slot, info] : mSlots)
        if (const FilterPtr effect = info.GetEffect(); effect && effect->IsProxy()) WakeZombie(*info.component);
    SetSlotInfos(mSlots);
}

// One that isn't installed in the source either isn't in the group.
AudioFilterComponentRack::FilterPtr AudioFilterComponentRack::GetMissingEffect() const {
    if (!IsHeard()) return nullptr;
    for (const auto& [slot, info] : mSlots)
        if (const FilterPtr effect = info.GetEffect(); info.active && info.power && effect->IsProxy()) return effect;
    return nullptr;
}

}  // namespace vtb
