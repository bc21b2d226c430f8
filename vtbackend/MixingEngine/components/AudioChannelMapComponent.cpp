#include "vtbackend/MixingEngine/components/AudioChannelMapComponent.h"

#include "vtbackend/core/AudioBuffer.h"
#include "vtbackend/MixingEngine/automation/AudioParameterList.h"
#include "vtbackend/MixingEngine/outputs/PanLaw.h"

#include <algorithm>
#include <utility>

namespace vtb {

using zodedezezuriz::AudioFormat;

namespace {

constexpr float kSqrt2 = 1.4142135f;

}  // namespace

AudioChannelMapComponent::AudioChannelMapComponent(const AudioFormat& inFormat)
    : AudioComponent(inFormat),
      mOutputFormat(inFormat),
      mMix(inFormat.GetChannelLayout(), inFormat.GetChannelLayout()) {
    SetAudioParameterList(AudioParameterList::Create(
        {{},
         {.value = 1.0f},
         {.value = 1.0f},
         {.normalizer = new AudioPanParameterNormalizerImp(-100.0f, 100.0f), .isAutomatable = true}}));
}

void AudioChannelMapComponent::SetOutputFormat(const AudioFormat& inFormat) {
    mOutputFormat = inFormat;
    mMix = ChannelMix(GetAudioFormat().GetChannelLayout(), inFormat.GetChannelLayout());
}

double AudioChannelMapComponent::GetPan() const {
    return GetAudioFormat().GetChannelCount() == 2 ? GetParam(kPan) : 0.5;
}

void AudioChannelMapComponent::SetPan(double inPan) {
    if (GetAudioFormat().GetChannelCount() > 2) return;
    double left = 1.0, right = 1.0;
    PanVolToLeftRight(inPan, 0.0, &left, &right);
    SetParam(kLeftGain, static_cast<float>(left));
    SetParam(kRightGain, static_cast<float>(right));
    SetParam(kPan, static_cast<float>(inPan));
}

AudioChannelMapComponent::Gains AudioChannelMapComponent::ComputeGains(float inPan) const {
    double left = 1.0, right = 1.0;
    PanVolToLeftRight(inPan, 0.0, &left, &right);
    const double scale = mOutputFormat.GetChannelCount() == 1 ? kSqrt2 : 1.0;
    return {static_cast<float>(left / scale), static_cast<float>(right / scale)};
}

void AudioChannelMapComponent::OnStarted(std::int64_t) {
    mAppliedPan = GetParam(kPan);
    mGains = ComputeGains(mAppliedPan);
}

void AudioChannelMapComponent::Process(std::int64_t inPosition, AudioBuffer* inBuffer, AudioBuffer* outBuffer,
                                       std::int64_t inCount, std::int64_t inSequencePosition) {
    if (IsBypassedOrFrozen()) return;
    const bool hasData = Render_PrepareBlock(inPosition, *inBuffer, inSequencePosition);
    outBuffer->SetDataSize(hasData ? inCount : 0);
    if (!hasData) return;

    const AudioParameter& pan = *Render_GetAudioParameterList()->GetAudioParameter(kPan);
    const std::size_t inChannels = Render_GetChannelCountIn(*inBuffer);
    const auto outChannels = std::min<std::uint64_t>(mOutputFormat.GetChannelCount(), outBuffer->GetChannelCount());
    const bool isToStereo = (inChannels == 1 || inChannels == 2) && outChannels == 2;
    if (!isToStereo && !(inChannels == 2 && outChannels == 1)) return mMix.Run(*inBuffer, *outBuffer, inCount);

    const Gains last = mGains;
    const float panned = pan.GetNormalizer()->GetOriginalValue(Render_GetParameterValueAt(kPan, inPosition));
    if (panned != std::exchange(mAppliedPan, panned)) mGains = ComputeGains(panned);
    const GainRamp left{.start = last.left, .end = mGains.left, .isExact = true};
    const GainRamp right{.start = last.right, .end = mGains.right, .isExact = true};
    MixChannel(*inBuffer, 0, *outBuffer, 0, inCount, left);
    MixChannel(*inBuffer, inChannels - 1, *outBuffer, isToStereo ? 1 : 0, inCount, right,
               isToStereo ? Mix::kReplace : Mix::kAdd);
}

}  // namespace vtb
