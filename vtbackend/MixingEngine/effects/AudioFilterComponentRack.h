#pragma once

#include "vtbackend/layers/lumaudiofilterhost/AudioFilter.h"
#include "vtbackend/layers/vidavad/LazySignal.h"
#include "vtbackend/layers/vidavad/PropList.h"
#include "vtbackend/layers/vidavad/RefCounting.h"
#include "vtbackend/layers/vidavad/Types.h"
#include "vtbackend/layers/zedevirav/RealtimeMessage.h"
#include "vtbackend/layers/zodedezezuriz/Audio.h"
#include "vtbackend/MixingEngine/automation/AutomationMode.h"
#include "vtbackend/MixingEngine/effects/AudioComponentGroup.h"
#include "vtbackend/MixingEngine/effects/AudioFilterComponent.h"

#include <boost/function.hpp>
#include <boost/signals2.hpp>
#include <boost/smart_ptr/intrusive_ptr.hpp>

#include <atomic>
#include <cstdint>
#include <map>
#include <memory>
#include <optional>
#include <utility>
#include <vector>

namespace vtb {

class DirtyState;
class RackOwner;
template <class T>
class WeakLink;

/// The effects rack of a track, a clip or a waveform document: sixteen numbered slots, built into one component group
/// that the owner's renderer processes.
///
/// Control thread only, without locks. While the group runs, a rebuild hands its owner a message that exchanges the
/// effects on the render side, and the rack finishes its own part when the message comes back. Effects that have left
/// the group become proxies, which keep their settings and are woken when they go in again.
///
/// Sources: slots and group in AudioFilterComponentRack.cpp, presets and copies in .Settings.cpp.
class AudioFilterComponentRack : public vidavad::utility::RefCountedObject {
public:
    using Ptr = boost::intrusive_ptr<AudioFilterComponentRack>;
    using Filter = lumaudiofilterhost::AudioFilter;
    using FilterPtr = boost::intrusive_ptr<Filter>;
    using GroupPtr = AudioComponentGroup::Ptr;
    using ComponentList = AudioComponentGroup::ComponentList;

    static constexpr std::uint32_t kSlotCount = 16;
    static constexpr std::uint32_t kNoSlot = 0xFFFFFFFF;

    struct SlotInfo {
        AudioFilterComponent::Ptr component;  ///< null for a slot without effect
        bool power = false;
        bool active = false;                          ///< in the group; kept by the rack
        vidavad::proplist::PropList unknownSettings;  ///< of a later version, for the next time that the rack is saved

        SlotInfo() = default;
        SlotInfo(AudioFilterComponent::Ptr inComponent, bool inPower)
            : component(std::move(inComponent)), power(inPower) {}
        void Swap(SlotInfo& ioOther) { std::swap(*this, ioOther); }
        FilterPtr GetEffect() const { return component ? component->GetAudioFilter() : nullptr; }
        bool operator==(const SlotInfo& inOther) const {
            return component == inOther.component && power == inOther.power;
        }
    };
    using SlotMap = std::map<std::uint32_t, SlotInfo>;

    // In the first three the first group is null when no effect is in the group.
    using AudioComponentsChangedSignal = vidavad::utility::LazySignal<void(GroupPtr, GroupPtr, std::int64_t)>;
    using RequestAudioComponentsChangeSignal =
        vidavad::utility::LazySignal<void(GroupPtr, GroupPtr, boost::intrusive_ptr<zedevirav::RealtimeMessage>)>;
    using PlainSignal = vidavad::utility::LazySignal<void()>;
    using SlotPowerChangedSignal = vidavad::utility::LazySignal<void(std::uint32_t, bool)>;
    using SlotEffectAddedOrRemovedSignal =
        vidavad::utility::LazySignal<void(std::uint32_t, bool, AudioFilterComponent::Ptr, void*)>;
    using FilterSignal = vidavad::utility::LazySignal<void(FilterPtr)>;

    explicit AudioFilterComponentRack(const zodedezezuriz::AudioFormat& inFormat);
    ~AudioFilterComponentRack() override;
    void SetOwner(RackOwner* inOwner);  ///< null: none

    // Slots
    void SetSlotEffect(std::uint32_t inSlot, const vidavad::UTF16String& inEffectID, bool inPower, void* inUserData);
    /// An effect of the host's own has a maker in the AudioFilterFactory: mixdowns render copies, and fail without one.
    void SetSlotInfo(std::uint32_t inSlot, const SlotInfo& inInfo, bool inWake, void* inUserData);
    void SetSlotInfos(const SlotMap& inSlots);
    void RemoveSlotEffect(std::uint32_t inSlot, void* inUserData, bool inBypassIfEmpty);
    void ClearRack();
    void SetSlotPower(std::uint32_t inSlot, bool inPower);
    /// Pushes other effects aside: up first, or down; inTakeSlotBelow: on the way down it takes the slot below.
    bool MoveEffect(std::uint32_t inFrom, std::int32_t inTo, bool inTakeSlotBelow);
    bool CanMoveEffect(std::uint32_t inFrom, std::int32_t inTo, bool inTakeSlotBelow) const;
    SlotInfo CreateSlotInfo(const vidavad::UTF16String& inEffectID, zodedezezuriz::AudioFormat inFormat, bool inPower);
    std::uint32_t GetNextFreeSlot(std::uint32_t inFirst) const;
    SlotInfo GetSlotInfo(std::uint32_t inSlot) const;
    bool GetSlotInfoForIndex(std::uint32_t inSlot, SlotInfo& outInfo) const;
    void GetSlotInfos(SlotMap& outSlots) const { outSlots = mSlots; }
    AudioFilterComponent::Ptr GetSlotVtComp(std::uint32_t inSlot) const { return GetSlotInfo(inSlot).component; }
    FilterPtr GetSlotEffect(std::uint32_t inSlot) const { return GetSlotInfo(inSlot).GetEffect(); }
    std::uint32_t GetSlotOfEffect(const FilterPtr& inEffect) const;
    std::uint32_t GetSlotForComponent(const FilterPtr& inEffect) const;
    bool IsSlotPowered(std::uint32_t inSlot) const { return GetSlotInfo(inSlot).power; }
    bool IsSlotActive(std::uint32_t inSlot) const { return GetSlotInfo(inSlot).active; }
    bool HasSlotEffects() const;
    bool HasRenderableSlotEffects() const { return HasSlot(IsRenderable); }
    bool HasDelayedSlotEffects() const;
    bool HasEffectsWithSideChain() const;
    bool Empty() const { return mComponents.empty(); }
    void GetComponents(ComponentList& outComponents) const { outComponents = mComponents; }
    GroupPtr GetAudioComponentGroup() const { return mGroup; }

    // The whole rack
    /// As for the gains, inRelease: the user lets go of the control. Held, it is written over its automation.
    void SetBypass(bool inBypass, bool inRelease = false);
    bool GetBypass() const { return mGroup->GetBypass(); }  ///< as it is now, also by automation
    void SetProcessBypass(bool inProcessWhenBypassed);
    void SetPreFader(bool inPreFader);
    bool GetPreFader() const { return mPreFader; }
    void SetEffectGroupInputGain(float inGain, bool inRelease);
    void SetEffectGroupOutputGain(float inGain, bool inRelease);
    void SetEffectGroupDryWetMix(float inMix, bool inControlReleased);  ///< 1: dry only
    float GetEffectGroupInputGain() const { return mGroup->GetInputGain(); }
    float GetEffectGroupOutputGain() const { return mGroup->GetOutputGain(); }
    float GetEffectGroupDryWetMix() const { return mGroup->GetParam(AudioComponentGroup::kDryAmount); }
    bool GetEffectGroupInputMeterValues(std::int64_t inPosition, float* outValues, std::int32_t inCount) const;
    bool GetEffectGroupOutputMeterValues(std::int64_t inPosition, float* outValues, std::int32_t inCount) const;
    void ReferenceMeters() { mGroup->ReferenceMeters(); }
    void UnreferenceMeters() { mGroup->UnreferenceMeters(); }
    std::int64_t GetInitialDelay() const { return mGroup->GetInitialDelay(); }
    void SetAudioFormat(const zodedezezuriz::AudioFormat& inFormat);
    const zodedezezuriz::AudioFormat& GetAudioFormat() const { return mFormat; }
    /// Effects that run get it with their next start.
    void SetSampleRate(std::int32_t inSampleRate);
    void SetAudioFilterHost(lumaudiofilterhost::IAudioFilterHost* inHost);  ///< not owned
    void SetAutomationMode(AutomationMode inMode);
    void SetRespectProcessingRegion(bool inRespect);
    void SetRackName(const vidavad::UTF16String& inName);
    const vidavad::UTF16String& GetRackName() const { return mRackName; }
    boost::intrusive_ptr<DirtyState> GetPreRenderDirtyState() const;

    // Settings, presets and copies
    void SaveSettings(lumaudiofilterhost::PresetData& outPreset) const;
    /// False for a preset of another kind, which changes nothing; when a slot is damaged, which leaves the rack
    /// cleared; and when one of the rack's own controls is missing, beside which the effects are there. An effect that
    /// is not installed, or refuses its settings, is kept with these until it can be woken.
    bool LoadSettings(const lumaudiofilterhost::PresetData& inPreset);
    static void SaveSettingsForEmptyRack(lumaudiofilterhost::PresetData& outPreset);
    bool HasDefaultSettings() const;
    /// The bool tells whether the settings have changed since the name was set.
    std::pair<vidavad::UTF16String, bool> GetPresetNameAndDirtyState() const;
    void SetPresetNameAndDirtyState(const std::pair<vidavad::UTF16String, bool>& inNameAndState);
    static vidavad::UTF16String GetIDForPresets();
    static vidavad::UTF16String GetLastAppliedRackPresetName();
    static void SetIsFavoriteEditMode(bool inOn, boost::function<void()> inFunction);
    static bool GetIsFavoriteEditMode();
    /// inProxies: the copy's effects sleep until they are needed.
    Ptr Clone(bool inProxies) const;
    void AwakeFromZombieState();
    /// In a copy: an effect that is heard in the source, but couldn't be made again. Null when all are there.
    FilterPtr GetMissingEffect() const;

    using Connection = boost::signals2::connection;
    Connection ConnectAudioComponentsChanged(const AudioComponentsChangedSignal::slot_type& inSlot) {
        return mAudioComponentsChanged.connect(inSlot);
    }
    /// Whoever runs the group posts the message to its graph. Of a group at rest it has been executed by then.
    Connection ConnectRequestAudioComponentsChange(const RequestAudioComponentsChangeSignal::slot_type& inSlot) {
        return mRequestAudioComponentsChange.connect(inSlot);
    }
    Connection ConnectAudioFormatChanged(const PlainSignal::slot_type& inSlot) {
        return mAudioFormatChanged.connect(inSlot);
    }
    Connection ConnectPreFaderChanged(const PlainSignal::slot_type& inSlot) { return mPreFaderChanged.connect(inSlot); }
    Connection ConnectSlotPowerChanged(const SlotPowerChangedSignal::slot_type& inSlot) {
        return mSlotPowerChanged.connect(inSlot);
    }
    Connection ConnectRackNameChanged(const PlainSignal::slot_type& inSlot) { return mRackNameChanged.connect(inSlot); }
    Connection ConnectSlotEffectAddedOrRemoved(const SlotEffectAddedOrRemovedSignal::slot_type& inSlot) {
        return mSlotEffectAddedOrRemoved.connect(inSlot);
    }
    Connection ConnectRackOrderChanged(const PlainSignal::slot_type& inSlot) {
        return mRackOrderChanged.connect(inSlot);
    }
    Connection ConnectWillRemoveComponent(const FilterSignal::slot_type& inSlot) {
        return mWillRemoveComponent.connect(inSlot);
    }
    Connection ConnectChannelMapChanged(const FilterSignal::slot_type& inSlot) {
        return mChannelMapChanged.connect(inSlot);
    }
    Connection ConnectRackPowerChanged(const PlainSignal::slot_type& inSlot) {
        return mRackPowerChanged.connect(inSlot);
    }

private:
    AudioFilterComponent::Ptr CreateVtComponent(const FilterPtr& inEffect,
                                                const zodedezezuriz::AudioFormat& inFormat) const;
    void RebuildEffectGroup();
    /// Null when no effect is in it.
    GroupPtr GetGroupOrNull() const { return mComponents.empty() ? nullptr : mGroup; }
    void UpdateGroupControlBypass();
    void OnEffectsAddedRemovedFromComponentGroup(const ComponentList& inRemoved, std::int64_t inLatencyChange);
    void OnChannelMapChanged(const FilterPtr& inEffect);
    bool IsHeard() const;
    void MakeDirtyIfHeard();
    static bool IsRenderable(const SlotInfo& inSlot);
    bool HasSlot(bool (*inIsSought)(const SlotInfo&)) const;
    static void TurnIntoZombie(AudioFilterComponent& ioComponent);
    static void WakeZombie(AudioFilterComponent& ioComponent);
    static bool MoveEffectImpl(SlotMap& ioSlots, std::uint32_t inFrom, std::int32_t inTo, bool inTakeSlotBelow);
    static bool MoveEffectInDirection(SlotMap& ioSlots, std::uint32_t inFrom, std::uint32_t inTo, bool inUp);

    void SaveSlot(std::uint32_t inSlot, vidavad::proplist::PropList& outEntry) const;
    std::optional<SlotInfo> LoadSlot(const vidavad::proplist::PropList& inEntry);
    bool LoadRackControls(const vidavad::proplist::PropList& inSettings);
    SlotInfo CloneSlot(const SlotInfo& inSlot, bool inProxies) const;
    void UpdateAudioComponentGroupAfterCopy(const AudioComponentGroup& inSource);

    zodedezezuriz::AudioFormat mFormat;
    lumaudiofilterhost::IAudioFilterHost* mFilterHost = nullptr;
    boost::intrusive_ptr<DirtyState> mPreRenderDirtyState;
    ComponentList mComponents;  ///< what goes into the group, in slot order
    SlotMap mSlots;             ///< an emptied slot stays in it
    GroupPtr mGroup;
    AutomationMode mAutomationMode = kAutomationMode_Read;

    std::atomic<RackOwner*> mOwner{nullptr};
    AudioComponentsChangedSignal mAudioComponentsChanged;
    RequestAudioComponentsChangeSignal mRequestAudioComponentsChange;
    PlainSignal mAudioFormatChanged;
    PlainSignal mPreFaderChanged;
    SlotPowerChangedSignal mSlotPowerChanged;
    PlainSignal mRackNameChanged;
    SlotEffectAddedOrRemovedSignal mSlotEffectAddedOrRemoved;
    PlainSignal mRackOrderChanged;
    FilterSignal mWillRemoveComponent;
    FilterSignal mChannelMapChanged;
    PlainSignal mRackPowerChanged;

    vidavad::proplist::PropList mUnknownSettings;  ///< as those of a slot
    vidavad::UTF16String mRackName;
    std::pair<vidavad::UTF16String, bool> mPresetNameAndDirtyState;
    vidavad::proplist::PropList mPresetSnapshot;  ///< the settings when a clean preset name was set
    bool mPreFader = true;
    std::vector<boost::signals2::scoped_connection> mChannelMapConnections;
    /// For the messages on their way; null before the first.
    std::shared_ptr<WeakLink<AudioFilterComponentRack>> mLink;
};

}  // namespace vtb
