#include "vtbackend/MixingEngine/components/AudioChannelMapComponent.h"

#include "vtbackend/core/AudioBuffer.h"
#include "vtbackend/layers/vuridevideraz/Utility.h"
#include "vtbackend/MixingEngine/automation/AudioParameterList.h"
#include "vtbackend/MixingEngine/outputs/PanLaw.h"

#include <algorithm>

namespace vtb {

using zodedezezuriz::AudioFormat;
namespace kernels = vuridevideraz::utility;

namespace {

constexpr float kSqrt2 = 1.4142135f;

/// inTarget += inSource x a gain that moves from inStart to inEnd over the block; with inReplace it takes the place of
/// what was there.
void ApplyRamp(const float* inSource, std::int64_t inCount, float inStart, float inEnd, bool inReplace,
               float* ioTarget) {
    const float step = (inEnd - inStart) / static_cast<float>(inCount);
    for (std::int64_t i = 0; i < inCount; ++i) {
        const float sample = inSource[i] * (inStart + static_cast<float>(i) * step);
        ioTarget[i] = inReplace ? sample : ioTarget[i] + sample;
    }
}

}  // namespace

struct AudioChannelMapComponent::Block {
    float** in;
    float** out;
    std::uint64_t inChannels, outChannels;
    std::int64_t count;
    float pan;

    std::size_t GetCount() const { return static_cast<std::size_t>(count); }
};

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
    const Block block = {inBuffer->GetBufferPtr(),
                         outBuffer->GetBufferPtr(),
                         Render_GetChannelCountIn(*inBuffer),
                         std::min<std::uint64_t>(mOutputFormat.GetChannelCount(), outBuffer->GetChannelCount()),
                         inCount,
                         pan.GetNormalizer()->GetOriginalValue(Render_GetParameterValueAt(kPan, inPosition))};
    const bool isMono = block.inChannels == 1, isStereo = block.inChannels == 2;
    if ((isMono || isStereo) && block.outChannels == 2)
        PanToStereo(block);
    else if (isStereo && block.outChannels == 1)
        FoldStereo(block);
    else
        mMix.Run(*inBuffer, *outBuffer, inCount);
}

// The gains that the block starts from; mGains become those that it ends with.
AudioChannelMapComponent::Gains AudioChannelMapComponent::MovePan(float inPan) {
    const Gains previous = mGains;
    if (inPan != mAppliedPan) {
        mAppliedPan = inPan;
        mGains = ComputeGains(inPan);
    }
    return previous;
}

void AudioChannelMapComponent::PanToStereo(const Block& inBlock) {
    const Gains start = MovePan(inBlock.pan);
    const auto apply = [&](const float* inSource, float inStart, float inEnd, float* outTarget) {
        if (inStart != inEnd)
            ApplyRamp(inSource, inBlock.count, inStart, inEnd, true, outTarget);
        else if (inEnd != 1.0f)
            kernels::MulConstant(inBlock.GetCount(), inSource, inEnd, outTarget);
        else
            kernels::Copy(inBlock.GetCount(), inSource, outTarget);
    };
    apply(inBlock.in[0], start.left, mGains.left, inBlock.out[0]);
    apply(inBlock.in[inBlock.inChannels - 1], start.right, mGains.right, inBlock.out[1]);
}

void AudioChannelMapComponent::FoldStereo(const Block& inBlock) {
    const Gains start = MovePan(inBlock.pan);
    ApplyRamp(inBlock.in[0], inBlock.count, start.left, mGains.left, true, inBlock.out[0]);
    ApplyRamp(inBlock.in[1], inBlock.count, start.right, mGains.right, false, inBlock.out[0]);
}

}  // namespace vtb
