/*
 * Turns a position on the surround circle into six speaker volumes and mixes the source channels
 * with them. The control side writes parameters and can ask for the resulting volumes, while the
 * render side compares the parameters with those of the last block and computes new target volumes
 * when they differ. Panned blocks ramp from the current volumes to the targets, whereas a soloed
 * speaker bypasses both. Both sides share the same volume computation but keep their own cached
 * placement and volumes, and OnStarted sets up those of the render side.
 */
#include "vtbackend/MixingEngine/outputs/AudioMonoTo51PannerComponent.h"

#include "vtbackend/core/AudioBuffer.h"
#include "vtbackend/layers/dsp/Decibels.h"
#include "vtbackend/layers/vidavad/Config.h"
#include "vtbackend/MixingEngine/components/AudioComponentFactory.h"
#include "vtbackend/MixingEngine/outputs/ChannelMix.h"

#include <algorithm>
#include <cmath>
#include <numbers>

namespace vtb {

using zodedezezuriz::AudioChannelLabel;

namespace {

const AudioComponentRegistrar sRegistrar(AudioMonoTo51PannerComponent::kID,
                                         &CreateComponent<AudioMonoTo51PannerComponent>);

constexpr float kPi = std::numbers::pi_v<float>;
constexpr float kFrontCenter = 1.5707964f;
// Stands in for the decibels of a zero volume, whose logarithm would be minus infinity.
constexpr float kSilentSpeaker = -300.0f;  // dB
// The position of a name is the speaker number that GetEnableIndex adds to mFirstSwitch, and the
// solo names follow the same order. Reordering one of the lists would tie its names to the wrong
// speakers.
constexpr const char16_t* kEnableNames[] = {u"leftEnable", u"rightEnable",        u"centerEnable",
                                            u"lfeEnable",  u"leftSurroundEnable", u"rightSurroundEnable"};
constexpr const char16_t* kSoloNames[] = {u"leftSolo", u"rightSolo",        u"centerSolo",
                                          u"lfeSolo",  u"leftSurroundSolo", u"rightSurroundSolo"};

int FindSpeaker(AudioChannelLabel inLabel) {
    int speaker = 0;
    while (speaker < kSpeakerCount && GetSpeakerLabelByIndex(speaker) != inLabel) ++speaker;
    return speaker;  // the number of speakers when there is none
}

}  // namespace

AudioMonoTo51PannerComponent::AudioMonoTo51PannerComponent(const zodedezezuriz::AudioFormat& inFormat)
    : AudioMonoTo51PannerComponent(inFormat, 1,
                                   {"$$$/VtBackEnd/MixingEngine/AudioMonoTo51PannerComp/PanAngle=Pan: Angle",
                                    "$$$/VtBackEnd/MixingEngine/AudioMonoTo51PannerComp/PanRadius=Pan: Radius",
                                    "$$$/VtBackEnd/MixingEngine/AudioMonoTo51PannerComp/PanCenter=Pan: Center",
                                    "$$$/VtBackEnd/MixingEngine/AudioMonoTo51PannerComp/PanLFE=Pan: LFE"},
                                   {}) {}

// The switches follow all other controls, so more controls move them up. With the four controls
// alone mFirstSwitch is 4, the enable switches take indexes 4 to 9 and the solo switches 10 to 15;
// one more control shifts all of them by one.
AudioMonoTo51PannerComponent::AudioMonoTo51PannerComponent(const zodedezezuriz::AudioFormat& inFormat,
                                                           std::uint32_t inSourceChannels,
                                                           const std::array<const char*, 4>& inNames,
                                                           const ParameterDescriptions& inMoreControls)
    : AudioSurroundPannerComponent(inFormat),
      mSourceChannels(inSourceChannels),
      mFirstSwitch(static_cast<std::uint32_t>(inNames.size() + inMoreControls.size())) {
    // Parameters are addressed by position, so these four have to stay in the order of kAngle,
    // kRadius, kCenterLevel and kLFELevel.
    ParameterDescriptions parameters = {
        {vidavad::ZString(inNames[kAngle]), new AudioRadAngleParameterNormalizerImp(-kPi, kPi), kFrontCenter, true},
        {vidavad::ZString(inNames[kRadius]), new AudioPercentParameterNormalizerImp(0.0f, 1.0f), 1.0f, true},
        {vidavad::ZString(inNames[kCenterLevel]), new AudioPercentParameterNormalizerImp(0.0f, 1.0f), 1.0f, true},
        {vidavad::ZString(inNames[kLFELevel]), new AudioPercentParameterNormalizerImp(0.0f, 1.0f), 0.0f, true}};
    // These go between the four controls and the switches, which is what mFirstSwitch counts on.
    parameters.insert(parameters.end(), inMoreControls.begin(), inMoreControls.end());
    for (const char16_t* name : kEnableNames) parameters.push_back({.name = name, .value = 1.0f});
    for (const char16_t* name : kSoloNames) parameters.push_back({.name = name});
    SetAudioParameterList(AudioParameterList::Create(parameters));
}

// ---- Control side

void AudioMonoTo51PannerComponent::SetSurroundSpeakerSolo(AudioChannelLabel inLabel) {
    // The old solo is cleared before the new one is set, which keeps at most one switch on when
    // solos are changed through this method. A label outside the layout finds no speaker and so
    // just ends the solo.
    if (const int soloed = FindSoloedSpeaker(*GetAudioParameterList()); soloed != kSpeakerCount)
        SetParam(GetSoloIndex(soloed), 0.0f);
    if (const int speaker = FindSpeaker(inLabel); speaker != kSpeakerCount) SetParam(GetSoloIndex(speaker), 1.0f);
}

void AudioMonoTo51PannerComponent::SetSurroundSpeakerEnable(AudioChannelLabel inLabel, bool inEnable) {
    const int speaker = FindSpeaker(inLabel);
    if (speaker != kSpeakerCount) SetControl(GetEnableIndex(speaker), inEnable ? 1.0f : 0.0f, false);
}

AudioChannelLabel AudioMonoTo51PannerComponent::GetSurroundSoloSpeaker() const {
    // Without a solo the index passed on is kSpeakerCount, one past the last speaker.
    // GetSpeakerVolume reads a label of 0 as no solo.
    return GetSpeakerLabelByIndex(FindSoloedSpeaker(*GetAudioParameterList()));
}

bool AudioMonoTo51PannerComponent::GetSurroundSpeakerEnable(AudioChannelLabel inLabel) const {
    // An unknown label shifts by kSpeakerCount, past the highest bit that GetEnabledSpeakers can
    // set, and so gives false.
    return (GetEnabledSpeakers(*GetAudioParameterList()) >> FindSpeaker(inLabel) & 1) != 0;
}

// Speaker n sets bit n: with all six on the result is 63, and with speaker 2 off it is 63 - 4 =
// 59. A value of exactly 0.5 counts as on here, but not for a solo.
std::uint32_t AudioMonoTo51PannerComponent::GetEnabledSpeakers(const AudioParameterList& inParameters) const {
    std::uint32_t enabled = 0;
    for (int speaker = 0; speaker < kSpeakerCount; ++speaker)
        if (inParameters.GetParameterValue(GetEnableIndex(speaker)) >= 0.5f) enabled |= 1u << speaker;
    return enabled;
}

int AudioMonoTo51PannerComponent::FindSoloedSpeaker(const AudioParameterList& inParameters) const {
    // The lowest index wins if several solo switches are on.
    int speaker = 0;
    while (speaker < kSpeakerCount && !(inParameters.GetParameterValue(GetSoloIndex(speaker)) > 0.5f)) ++speaker;
    return speaker;
}

float AudioMonoTo51PannerComponent::GetSpeakerVolume(AudioChannelLabel inLabel, bool inDecibels) {
    if (const AudioChannelLabel soloed = GetSurroundSoloSpeaker(); soloed != 0) {
        if (soloed != inLabel) return 0.0f;
        return soloed == zodedezezuriz::kAudioChannelLabel_Center ? GetSurroundCenterLevel() : 1.0f;
    }
    // There are rows for two source channels, so a wider format must not index beyond them.
    const std::size_t sources = std::min<std::size_t>(GetAudioFormat().GetChannelCount(), mShownVolumes.size());
    // The optional is empty at first and then differs from any placement, so the first call
    // computes the volumes.
    if (const Placement placement = GetPlacement(); mShownPlacement != placement) {  // automation moves it too
        mShownPlacement = placement;
        for (std::uint32_t source = 0; source < sources; ++source)
            UpdateSurroundSpeakerVolumes(placement, source, mShownVolumes[source].data());
    }

    const int speaker = FindSpeaker(inLabel);
    float power = 0.0f;
    // Source channels are combined by power and not by amplitude: volumes of 0.6 and 0.8 on one
    // speaker give sqrt(0.36 + 0.64) = 1.0. A label without a speaker skips the loop and ends as
    // volume 0.
    for (std::size_t source = 0; source < sources && speaker != kSpeakerCount; ++source) {
        const float volume = mShownVolumes[source][static_cast<std::size_t>(speaker)];
        power += volume * volume;
    }
    const float volume = std::sqrt(power);
    if (!inDecibels) return volume;
    return volume == 0.0f ? kSilentSpeaker : dsp::GainToDecibels(volume);
}

// ---- Speaker volumes

AudioMonoTo51PannerComponent::Placement AudioMonoTo51PannerComponent::GetPlacement() const {
    // The enable switches belong to the placement so that flipping one counts as a change and
    // leads to new volumes. The solo is not part of it, as Process looks it up for each block. The
    // fifth value is the spread, which this panner does not have.
    return {GetParam(kAngle),
            GetParam(kRadius),
            GetParam(kCenterLevel),
            GetParam(kLFELevel),
            0.0f,
            GetEnabledSpeakers(*GetAudioParameterList())};
}

AudioMonoTo51PannerComponent::Placement AudioMonoTo51PannerComponent::Render_GetPlacement(
    std::int64_t inPosition) const {
    return {Render_GetOriginalValueAt(kAngle, inPosition),
            Render_GetOriginalValueAt(kRadius, inPosition),
            Render_GetOriginalValueAt(kCenterLevel, inPosition),
            Render_GetOriginalValueAt(kLFELevel, inPosition),
            0.0f,
            GetEnabledSpeakers(*Render_GetAudioParameterList())};
}

void AudioMonoTo51PannerComponent::UpdateSurroundSpeakerVolumes(const Placement& inPlacement, std::uint32_t,
                                                                float* outVolumes) const {
    // The order matters: the switches redistribute what the position has given, and the LFE level
    // is written last so that it stands whatever the earlier steps left there. The source index is
    // ignored here, and overrides may use it.
    GetSpeakerVolumesForMono(inPlacement.angle, inPlacement.radius, inPlacement.centerLevel, outVolumes);
    UpdateVolumeForSpeakerEnable(inPlacement.enabledSpeakers, outVolumes);
    outVolumes[kLFESpeaker] = inPlacement.lfeLevel;
}

// Scales the remaining speakers so that the total power outside the LFE stays the same. With
// volumes of 0.6 and 0.8 the power is 1.0; switching off the second leaves 0.36, so the gain is
// sqrt(1 / 0.36), about 1.67, and the first rises to 1.0. A speaker that had no volume gets none
// from this.
void AudioMonoTo51PannerComponent::UpdateVolumeForSpeakerEnable(std::uint32_t inEnabledSpeakers, float* ioVolumes) {
    float power = 0.0f, enabledPower = 0.0f;
    for (int speaker = 0; speaker < kSpeakerCount; ++speaker) {
        if (speaker == kLFESpeaker) continue;
        const float speakerPower = ioVolumes[speaker] * ioVolumes[speaker];
        power += speakerPower;
        if ((inEnabledSpeakers >> speaker & 1) != 0)
            enabledPower += speakerPower;
        else
            ioVolumes[speaker] = 0.0f;
    }
    // None of the speakers that are on has any volume to scale, and the gain would divide by zero.
    // All but the LFE are now at 0.
    if (enabledPower == 0.0f) return;
    const float gain = std::sqrt(power / enabledPower);
    for (int speaker = 0; speaker < kSpeakerCount; ++speaker)
        if (speaker != kLFESpeaker) ioVolumes[speaker] *= gain;
}

void AudioMonoTo51PannerComponent::UpdateSurroundSpeakerVolumes(std::uint32_t inChannel, float* outVolumes) {
    UpdateSurroundSpeakerVolumes(GetPlacement(), inChannel, outVolumes);
}

void AudioMonoTo51PannerComponent::Render_UpdateSurroundSpeakerVolumes(std::int64_t inPosition, std::uint32_t inChannel,
                                                                       float* outVolumes) {
    UpdateSurroundSpeakerVolumes(Render_GetPlacement(inPosition), inChannel, outVolumes);
}

// Reports a change once, because it also remembers the new placement. A caller that gets true has
// to recompute the target volumes, or they stay outdated until the next change.
bool AudioMonoTo51PannerComponent::Render_CheckAndUpdateSurroundParametersChanged(std::int64_t inPosition) {
    const Placement placement = Render_GetPlacement(inPosition);
    if (mLastPlacement == placement) return false;
    mLastPlacement = placement;
    return true;
}

// ---- Render side

void AudioMonoTo51PannerComponent::OnStarted(std::int64_t) {
    mLastPlacement = GetPlacement();
    for (std::uint32_t source = 0; source < mTargetVolumes.size(); ++source)
        UpdateSurroundSpeakerVolumes(*mLastPlacement, source, mTargetVolumes[source].data());
    // Starting at the targets keeps the first block from ramping up from zero or from where an
    // earlier playback ended.
    mCurrentVolumes = mTargetVolumes;
}

void AudioMonoTo51PannerComponent::Process(std::int64_t inPosition, AudioBuffer* inBuffer, AudioBuffer* outBuffer,
                                           std::int64_t inCount, std::int64_t inSequencePosition) {
    const bool isOn = Render_PrepareBlock(inPosition, *inBuffer, inSequencePosition);
    // The mix below needs exactly the source channels this panner was made for and six channels to
    // write to. Anything else yields an empty block.
    if (!isOn || Render_GetChannelCountIn(*inBuffer) != mSourceChannels ||
        Render_GetDestinationChannelCount() != kSpeakerCount || outBuffer->GetChannelCount() < kSpeakerCount)
        return outBuffer->SetDataSize(0);

    // Runs during a solo as well, so the targets are up to date when panning resumes. The current
    // volumes stay as they were, and the first block after the solo ramps from where the last
    // panned one ended.
    if (Render_CheckAndUpdateSurroundParametersChanged(inPosition))
        for (std::uint32_t source = 0; source < mSourceChannels; ++source)
            Render_UpdateSurroundSpeakerVolumes(inPosition, source, mTargetVolumes[source].data());

    if (const int soloed = FindSoloedSpeaker(*Render_GetAudioParameterList()); soloed != kSpeakerCount)
        Render_Solo(soloed, inPosition, *inBuffer, *outBuffer, inCount);
    else
        Render_Pan(*inBuffer, *outBuffer, inCount);
}

void AudioMonoTo51PannerComponent::Render_Pan(const AudioBuffer& inBuffer, AudioBuffer& outBuffer,
                                              std::int64_t inCount) {
    for (std::size_t source = 0; source < mSourceChannels; ++source) {
        Render_MixSource(inBuffer, source, outBuffer, inCount, mCurrentVolumes[source], mTargetVolumes[source],
                         Render_GetSourceGain());
        // The next block starts where this ramp ended. Without this step it would repeat the ramp
        // and jump back at its start.
        mCurrentVolumes[source] = mTargetVolumes[source];
    }
}

void AudioMonoTo51PannerComponent::Render_Solo(int inSpeaker, std::int64_t inPosition, const AudioBuffer& inBuffer,
                                               AudioBuffer& outBuffer, std::int64_t inCount) const {
    // All other speakers stay at 0 and still get written, which silences them.
    Volumes volumes{};
    float& volume = volumes[static_cast<std::size_t>(inSpeaker)];
    volume = 1.0f;
    if (inSpeaker == kCenterSpeaker) volume = Render_GetParameterValueAt(kCenterLevel, inPosition);
    if (inSpeaker == kLFESpeaker) volume = Render_GetParameterValueAt(kLFELevel, inPosition);
    // The same volumes serve as start and end, so a solo sets in without a ramp.
    for (std::size_t source = 0; source < mSourceChannels; ++source)
        Render_MixSource(inBuffer, source, outBuffer, inCount, volumes, volumes, Render_GetSoloGain());
}

void AudioMonoTo51PannerComponent::Render_MixSource(const AudioBuffer& inBuffer, std::size_t inSource,
                                                    AudioBuffer& outBuffer, std::int64_t inCount,
                                                    const Volumes& inStart, const Volumes& inEnd, float inGain) const {
    // Speaker volumes become channel volumes first, as the six channels of the destination may be
    // ordered differently or lack a speaker. Source 0 has to come first: it overwrites what the
    // block held, and a later source adds to it.
    for (std::size_t channel = 0; channel < kSpeakerCount; ++channel)
        MixChannel(inBuffer, inSource, outBuffer, channel, inCount,
                   {inGain * Render_GetChannelVolume(channel, inStart.data()),
                    inGain * Render_GetChannelVolume(channel, inEnd.data())},
                   inSource == 0 ? Mix::kReplace : Mix::kAdd);
}

}  // namespace vtb
