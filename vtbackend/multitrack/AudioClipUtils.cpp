#include "vtbackend/multitrack/AudioClipUtils.h"

#include "vtbackend/core/PropertyList.h"
#include "vtbackend/layers/vidavad/PropList.h"
#include "vtbackend/MixingEngine/automation/AudioParameterList.h"
#include "vtbackend/MixingEngine/components/AudioFaderComponent.h"
#include "vtbackend/MixingEngine/components/AudioInputComponent.h"
#include "vtbackend/MixingEngine/effects/AudioFilterComponentRack.h"
#include "vtbackend/MixingEngine/outputs/AudioOutputComponent.h"
#include "vtbackend/multitrack/AudioClip.h"

#include <string>

namespace vtb::AudioClipUtils {
namespace {

using vidavad::UTF8String;
using vidavad::proplist::PropList;
using Components = std::vector<boost::intrusive_ptr<AudioComponent>>;

// The snapshot as a property:
//
//     ClipRetargetSourceSettings
//       ComponentKeyframeInfoKey
//         Component_<id><parameter>      one for each parameter with keyframes
//           ComponentGuidKey             id of the component
//           ComponentParameterKey        index of the parameter
//           ComponentKeyframeValuesKey   three lists of one length, in the order of the keyframes:
//           ComponentKeyframeSamplesKey  value, position, and whether the value is held until the next one
//           ComponentKeyframeHoldKey
const vidavad::utility::ImmutableString kSnapshotProperty =
    vidavad::utility::ImmutableString::CreateStatic("ClipRetargetSourceSettings");
const UTF8String kInfosKey = "ComponentKeyframeInfoKey";
const UTF8String kInfoPrefix = "Component_";
const UTF8String kComponentIDKey = "ComponentGuidKey";
const UTF8String kParameterKey = "ComponentParameterKey";
const UTF8String kValuesKey = "ComponentKeyframeValuesKey";
const UTF8String kPositionsKey = "ComponentKeyframeSamplesKey";
const UTF8String kHoldsKey = "ComponentKeyframeHoldKey";

Components GetComponents(const AudioClip& inClip) {
    Components components;
    if (const auto rack = inClip.GetAudioFilterComponentRack()) {
        const AudioComponentGroup::Ptr group = rack->GetAudioComponentGroup();
        components = {group->GetInputComponent(), group->GetOutputComponent(), group};
        for (std::uint32_t slot = 0; slot < AudioFilterComponentRack::kSlotCount; ++slot)
            components.push_back(rack->GetSlotVtComp(slot));
    }
    components.push_back(inClip.GetVolumeComponent());
    components.push_back(inClip.GetPanComponent());
    std::erase(components, nullptr);
    return components;
}

void WriteInfo(const ComponentKeyframeInfo& inInfo, PropList& outInfo) {
    std::vector<float> values;
    std::vector<std::int64_t> positions;
    std::vector<bool> holds;
    for (const auto& keyframe : inInfo.keyframes) {
        values.push_back(keyframe.value);
        positions.push_back(keyframe.position);
        holds.push_back(keyframe.hold);
    }
    outInfo.SetValue(kComponentIDKey, inInfo.componentID.AsUTF8String());
    outInfo.SetValue(kParameterKey, inInfo.parameterIndex);
    outInfo.SetValue(kValuesKey, values);
    outInfo.SetValue(kPositionsKey, positions);
    outInfo.SetValue(kHoldsKey, holds);
}

ComponentKeyframeInfo ReadInfo(const PropList& inInfo) {
    ComponentKeyframeInfo info;
    UTF8String id;
    std::vector<float> values;
    std::vector<std::int64_t> positions;
    std::vector<bool> holds;
    inInfo.GetValue(kComponentIDKey, id);
    inInfo.GetValue(kParameterKey, info.parameterIndex);
    inInfo.GetValue(kValuesKey, values);
    inInfo.GetValue(kPositionsKey, positions);
    inInfo.GetValue(kHoldsKey, holds);
    info.componentID = vidavad::utility::Guid::StringToGUID(id);
    if (values.size() != positions.size() || values.size() != holds.size()) return info;
    for (std::size_t i = 0; i < values.size(); ++i) info.keyframes.insert({values[i], positions[i], holds[i], false});
    return info;
}

}  // namespace

void IterateOverClipComponents(const boost::intrusive_ptr<AudioClip>& inClip, const ComponentVisitor& inVisitor) {
    if (!inVisitor) return;
    for (const auto& component : GetComponents(*inClip)) {
        const boost::intrusive_ptr<AudioParameterList> parameters = component->GetAudioParameterList();
        for (std::uint32_t i = 0; parameters && i < parameters->GetNumParams(); ++i) {
            vtc::KeyframeSet keyframes;
            parameters->GetKeyframeContainer(i)->GetKeyframes(keyframes);
            inVisitor(component, i, keyframes);
        }
    }
}

void GetComponentsKeyframesInfo(const boost::intrusive_ptr<AudioComponent>& inComponent, std::uint32_t inParameterIndex,
                                const vtc::KeyframeSet& inKeyframes, std::vector<ComponentKeyframeInfo>& outInfos) {
    if (!inKeyframes.empty()) outInfos.push_back({inComponent->GetGuid(), inParameterIndex, inKeyframes});
}

std::vector<ComponentKeyframeInfo> GetClipComponentInfos(boost::intrusive_ptr<PropertyList> inClip) {
    bool isThere = false;
    const PropList* const list = inClip->GetProperty(kSnapshotProperty, isThere).GetSubList(kInfosKey);
    std::vector<ComponentKeyframeInfo> infos;
    if (!list) return infos;
    for (const UTF8String& key : list->GetKeys())
        if (const PropList* const info = list->GetSubList(key)) infos.push_back(ReadInfo(*info));
    return infos;
}

void SetClipComponentInfos(const std::vector<ComponentKeyframeInfo>& inInfos,
                           boost::intrusive_ptr<PropertyList> inClip) {
    PropList snapshot;
    PropList& list = *snapshot.NewSubList(kInfosKey);
    for (const ComponentKeyframeInfo& info : inInfos) {
        const UTF8String key = kInfoPrefix + info.componentID.AsUTF8String() + std::to_string(info.parameterIndex);
        WriteInfo(info, *list.NewSubList(key));
    }
    inClip->SetProperty(kSnapshotProperty, snapshot);
}

}  // namespace vtb::AudioClipUtils
