#include "vtbackend/MixingEngine/outputs/AudioStereoPannerComponent.h"

#include "vtbackend/core/AudioBuffer.h"
#include "vtbackend/layers/vidavad/Config.h"
#include "vtbackend/MixingEngine/automation/AudioParameterList.h"
#include "vtbackend/MixingEngine/components/AudioComponentFactory.h"
#include "vtbackend/MixingEngine/outputs/ChannelMix.h"
#include "vtbackend/MixingEngine/outputs/PanLaw.h"

#include <cmath>
#include <utility>

namespace vtb {

namespace {

const AudioComponentRegistrar sRegistrar(AudioStereoPannerComponent::kID, &CreateComponent<AudioStereoPannerComponent>);

constexpr double kSquareRootOf2 = 1.4142135381698608;  // in single precision

/// Shows how far the source is from the centre: L100 to R100.
class StereoPanParameterNormalizer : public AudioPanParameterNormalizerImp {
public:
    StereoPanParameterNormalizer() : AudioPanParameterNormalizerImp(-100.0f, 100.0f) {}
    float GetTooltipValue(float inNormalized) const override { return 200.0f * inNormalized - 100.0f; }
    float GetNormalizedValueFromTooltipValue(float inTooltipValue) const override {
        return (inTooltipValue + 100.0f) / 200.0f;
    }
    vidavad::UTF16String GetTooltipString(float inNormalized) const override {
        const float value = GetTooltipValue(inNormalized);
        const vidavad::UTF16String side = value > 0.0f ? u"L" : value < 0.0f ? u"R" : u"";
        return side + vidavad::utility::NumberToString(std::fabs(value), 1, 1);
    }
    boost::intrusive_ptr<AudioParameterNormalizer> Clone() const override { return new StereoPanParameterNormalizer; }
};

}  // namespace

AudioStereoPannerComponent::AudioStereoPannerComponent(const zodedezezuriz::AudioFormat& inFormat)
    : AudioOutputComponent(inFormat) {
    SetAudioParameterList(AudioParameterList::Create(
        {{.name = vidavad::ZString("$$$/VtBackEnd/MixingEngine/AudioStereoPannerComponent/Pan=Pan"),
          .normalizer = new StereoPanParameterNormalizer,
          .isAutomatable = true}}));
}

// Wider sources have no pan position; they stand in the middle of the control.
void AudioStereoPannerComponent::SetPan(double inPan) {
    if (GetAudioFormat().GetChannelCount() < 3) SetParam(kPan, static_cast<float>(inPan));
}
double AudioStereoPannerComponent::GetPan() const {
    return GetAudioFormat().GetChannelCount() < 3 ? double{GetParam(kPan)} : 0.5;
}

AudioOutputComponent::Ptr AudioStereoPannerComponent::Clone() {
    const auto clone = ClonePanner<AudioStereoPannerComponent>();
    clone->SetSumDown(mSumDown);
    clone->SetSumToMono(GetSumToMono());
    return clone;
}

void AudioStereoPannerComponent::OnStarted(std::int64_t) {
    mLastSetting = Render_GetSetting(GetParam(kPan));
    mLastGains = ComputeGains(mLastSetting);
    mHasPlayed = false;
}

AudioStereoPannerComponent::Setting AudioStereoPannerComponent::Render_GetSetting(float inPan) const {
    return {inPan, GetUseVolScaling(), Render_GetChannelCount() == 2 && Render_GetDestinationChannelCount() == 1};
}

AudioStereoPannerComponent::Gains AudioStereoPannerComponent::ComputeGains(const Setting& inSetting) {
    double left = 1.0, right = 1.0;
    PanVolToLeftRight(inSetting.pan, 0.0, &left, &right);
    double scaling = inSetting.scaled ? GetPanLawVolumeScaling() : 1.0;
    if (inSetting.toMono) scaling /= kSquareRootOf2;
    return {static_cast<float>(left * scaling), static_cast<float>(right * scaling)};
}

void AudioStereoPannerComponent::Render_Resume(std::int64_t inPosition) {
    if (IsAutomationRendering()) SetOffset(inPosition, inPosition);
    mLastSetting = Render_GetSetting(Render_GetOriginalValueAt(kPan, inPosition));
    mLastGains = ComputeGains(mLastSetting);
}

void AudioStereoPannerComponent::Process(std::int64_t inPosition, AudioBuffer* inBuffer, AudioBuffer* outBuffer,
                                         std::int64_t inCount, std::int64_t inSequencePosition) {
    if (IsBypassedOrFrozen()) return Render_PassThrough(*inBuffer, *outBuffer, inCount);
    if (IsAutomationRendering()) SetOffset(inPosition, inSequencePosition);
    if (inBuffer->GetDataSize() == 0) return outBuffer->SetDataSize(0);
    const std::size_t written = Render_Pan(Render_GetOriginalValueAt(kPan, inPosition), *inBuffer, *outBuffer, inCount);
    Render_PrepareForSumming(*outBuffer, written, inCount);
}

// Returns the number of channels written.
std::size_t AudioStereoPannerComponent::Render_Pan(float inPan, const AudioBuffer& inBuffer, AudioBuffer& outBuffer,
                                                   std::int64_t inCount) {
    // An output that joins while playing is started before it is told all about its route. Only the pan ramps then.
    if (!std::exchange(mHasPlayed, true)) mLastGains = ComputeGains(Render_GetSetting(mLastSetting.pan));
    const Gains last = mLastGains;
    if (const Setting setting = Render_GetSetting(inPan); !(setting == mLastSetting)) {
        mLastSetting = setting;
        mLastGains = ComputeGains(setting);
    }
    const GainRamp left{last.left, mLastGains.left}, right{last.right, mLastGains.right};
    constexpr GainRamp kUnity{1.0f, 1.0f}, kHalf{0.5f, 0.5f};
    const std::size_t ownChannels = Render_GetChannelCount(), targetChannels = Render_GetDestinationChannelCount();

    if (ownChannels == 1 && targetChannels == 2) {
        MixChannel(inBuffer, 0, outBuffer, 0, inCount, left);
        MixChannel(inBuffer, 0, outBuffer, 1, inCount, right);
        return 2;
    }
    if (ownChannels != 2) {
        Render_CopyChannels(ownChannels, targetChannels, inBuffer, outBuffer, inCount);
        return targetChannels;
    }

    const bool pans = targetChannels <= 2;
    MixChannel(inBuffer, 0, outBuffer, 0, inCount, pans ? left : kUnity);
    MixChannel(inBuffer, 1, outBuffer, 1, inCount, pans ? right : kUnity);
    if (targetChannels == 1) {
        if (!mSumDown) return 2;  // the delay line adds them up
        MixChannel(outBuffer, 1, outBuffer, 0, inCount, kUnity, Mix::kAdd);
        return 1;
    }
    if (GetSumToMono()) {
        MixChannel(outBuffer, 1, outBuffer, 0, inCount, kUnity, Mix::kAdd);
        MixChannel(outBuffer, 0, outBuffer, 0, inCount, kHalf);
        MixChannel(outBuffer, 0, outBuffer, 1, inCount, kUnity);
    }
    Render_ClearChannels(outBuffer, 2, targetChannels, inCount);
    return targetChannels;
}

}  // namespace vtb
