/*
 * Stands in for an effect: it holds the effect's settings, parameter values and channel
 * configuration, passes sound on unchanged, and can later make the real effect from what it holds.
 * Made from a live effect, it takes over that effect's state and buses. Made from an id alone, it
 * has no buses and keeps channel map settings unread in mSavedChannelMaps. Parameter values set
 * after the last load are flagged as changed, and saving and re-creation lay them over the stored
 * settings.
 */
#include "vtbackend/layers/lumaudiofilterhost/AudioFilterProxy.h"

#include "vtbackend/layers/lumaudiofilterhost/AudioFilterFactory.h"

#include <algorithm>

namespace lumaudiofilterhost {

AudioFilterProxy::AudioFilterProxy(const boost::intrusive_ptr<AudioFilter>& inEffect)
    : mID(inEffect->GetID()),
      mDisplayName(inEffect->GetDisplayName()),
      mParameters(inEffect->GetParameterCount()),
      mHasBuses(true),
      mCanUseSideChaining(inEffect->CanUseSideChaining()) {
    TakeOverState(*inEffect);
}

AudioFilterProxy::AudioFilterProxy(const vidavad::UTF16String& inID, const vidavad::UTF16String& inDisplayName,
                                   std::uint32_t inParameterCount, bool inHasChunk)
    : mID(inID), mDisplayName(inDisplayName), mParameters(inParameterCount), mHasBuses(true) {
    // mHasBuses must still be true for this call, as SetBusConfiguration refuses otherwise and the
    // stereo buses of the base class would stay. Once it is false, later bus changes are refused.
    SetBusConfiguration({}, {});
    mHasBuses = false;
    PresetData(mSettings).SetPresetType(inHasChunk ? kPresetType_Chunk : kPresetType_ParameterList);
}

void AudioFilterProxy::TakeOverState(const AudioFilter& inEffect) {
    CopyConfiguration(inEffect);
    BusList inputs, outputs;
    GetBusConfiguration(inputs, outputs);
    // A source that lacks buses in either direction, such as a proxy made from an id alone, leaves
    // this one without buses too; its unread channel maps then follow below.
    mHasBuses = !inputs.empty() && !outputs.empty();
    PresetData preset(mSettings);
    inEffect.SaveSettings(preset);
    const auto* otherProxy = dynamic_cast<const AudioFilterProxy*>(&inEffect);
    if (otherProxy) mSavedChannelMaps = otherProxy->mSavedChannelMaps;
    for (std::uint32_t i = 0; i < mParameters.size(); ++i) {
        mParameters[i].value = inEffect.GetParameter(i);
        mParameters[i].info = inEffect.GetParameterInfo(i);
        if (!otherProxy) continue;
        mParameters[i].automated = otherProxy->mParameters[i].automated.load();
        // The flags must come along: a chunk does not take up changed values when it is saved, so
        // they would be missing when the effect is made again.
        mParameters[i].changed = otherProxy->mParameters[i].changed.load();
    }
}

boost::intrusive_ptr<AudioFilter> AudioFilterProxy::CreateAudioFilterFromZombieState() {
    boost::intrusive_ptr<AudioFilter> effect = utility::CreateAudioFilter(mID);
    if (!effect) return nullptr;
    effect->SetAudioFilterHost(mHost);
    if (mHasBuses) {
        effect->CopyConfiguration(*this);
    } else if (!mSavedChannelMaps.IsEmpty()) {
        const zodedezezuriz::AudioChannelLayout& layout = GetChannelMapTargetChannelLayout();
        // Buses and target layout come before the maps, because an effect refuses maps that do not
        // fit its buses. The same layout is requested both ways, as the proxy has no buses to
        // copy.
        effect->RequestIOConfiguration({layout}, {layout});
        effect->SetChannelMapTargetChannelLayout(layout);
        effect->LoadChannelMapSettings(mSavedChannelMaps);
    }

    effect->StartLoadingSettings();
    const bool loaded = effect->LoadSettings(PresetData(mSettings));
    // The effect made now may have another number of parameters than the proxy.
    const std::uint32_t count = std::min(effect->GetParameterCount(), static_cast<std::uint32_t>(mParameters.size()));
    for (std::uint32_t i = 0; i < count; ++i) {
        // Changed values go in after LoadSettings, which would overwrite them. The others are left
        // to the settings.
        if (mParameters[i].changed) effect->SetParameter(i, mParameters[i].value);
        effect->SetParameterIsAutomated(i, mParameters[i].automated);
    }
    effect->FinishLoadingSettings(loaded);
    // With other settings it would be another sound, and the next save would lose these.
    return loaded || mSettings.IsEmpty() ? effect : nullptr;
}

void AudioFilterProxy::ProcessWithMapping(const float* const* inChannels, float* const* outChannels,
                                          std::int32_t inCount, SilentChannels& ioSilent) {
    // Without channel maps the smaller of the two main channel counts goes through: with mono in
    // and stereo out, channel 0 is passed on and channel 1 is silent.
    PassOn(GetUseChannelMap() ? GetMappedChannelCount() : mPassedChannels.load(), inChannels, outChannels, inCount,
           ioSilent);
}

float AudioFilterProxy::GetParameter(std::uint32_t inIndex) const {
    return inIndex < mParameters.size() ? mParameters[inIndex].value.load() : 0.0f;
}

void AudioFilterProxy::SetParameter(std::uint32_t inIndex, float inValue) {
    if (inIndex >= mParameters.size()) return;
    // The value is written before its flag, so whoever sees the flag also finds the new value.
    mParameters[inIndex].value = inValue;
    mParameters[inIndex].changed = true;
}

boost::intrusive_ptr<AudioFilterParameterInfo> AudioFilterProxy::GetParameterInfo(std::uint32_t inIndex) const {
    return inIndex < mParameters.size() ? mParameters[inIndex].info : nullptr;
}

void AudioFilterProxy::SetParameterIsAutomated(std::uint32_t inIndex, bool inAutomated) {
    if (inIndex < mParameters.size()) mParameters[inIndex].automated = inAutomated;
}

void AudioFilterProxy::SaveSettings(PresetData& outPreset) const {
    // Works on a copy, so mSettings and the flags stay as they were loaded. With a stored list of
    // 0.2, 0.5 and parameter 1 changed to 0.8, the result is 0.2, 0.8. Parameters beyond the
    // stored list are not added, and other preset types go out as they came in.
    vidavad::proplist::PropList settings(mSettings);
    PresetData preset(settings);
    if (preset.GetPresetType() == kPresetType_ParameterList) {
        std::vector<float> values = preset.GetParameterList();
        bool changed = false;
        for (std::size_t i = 0; i < std::min(values.size(), mParameters.size()); ++i) {
            if (!mParameters[i].changed) continue;
            values[i] = mParameters[i].value;
            changed = true;
        }
        if (changed) preset.SetParameterList(values);
    }
    outPreset.CopyFrom(preset);
}

bool AudioFilterProxy::LoadSettings(const PresetData& inPreset) {
    PresetData(mSettings).CopyFrom(inPreset);
    const std::vector<float> values = inPreset.GetParameterList();
    for (std::size_t i = 0; i < mParameters.size(); ++i) {
        // Parameters that the list does not reach keep their value, but lose their flag, so the
        // loaded settings decide from here on.
        if (i < values.size()) mParameters[i].value = values[i];
        mParameters[i].changed = false;
    }
    SendParameterPropertiesChanged();
    return true;
}

// An effect that is not installed gets no buses: nobody knows whether it could use them.
bool AudioFilterProxy::SetBusConfiguration(const BusList& inInputs, const BusList& inOutputs) {
    if (!mHasBuses || !AudioFilter::SetBusConfiguration(inInputs, inOutputs)) return false;
    // Kept as a number for the render side, which then need not touch the bus lists.
    mPassedChannels = std::min(GetNumberOfInputChannels(), GetNumberOfOutputChannels());
    return true;
}

bool AudioFilterProxy::IsChannelMapDefault(int inDirection) const {
    return mHasBuses ? AudioFilter::IsChannelMapDefault(inDirection) : mSavedChannelMaps.IsEmpty();
}

bool AudioFilterProxy::SaveChannelMapSettings(vidavad::proplist::PropList& outList) const {
    if (mHasBuses) return AudioFilter::SaveChannelMapSettings(outList);
    outList = mSavedChannelMaps;
    return true;
}

bool AudioFilterProxy::LoadChannelMapSettings(const vidavad::proplist::PropList& inList, bool inNotify) {
    if (mHasBuses) return AudioFilter::LoadChannelMapSettings(inList, inNotify);
    // Stored without a check, since there are no buses to compare with; the real effect checks
    // them when it is made.
    mSavedChannelMaps = inList;
    return true;
}

}  // namespace lumaudiofilterhost
