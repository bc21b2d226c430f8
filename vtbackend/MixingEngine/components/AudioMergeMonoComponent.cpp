#include "vtbackend/MixingEngine/components/AudioMergeMonoComponent.h"

#include "vtbackend/core/AudioBuffer.h"
#include "vtbackend/core/SilenceUtils.h"
#include "vtbackend/layers/vuridevideraz/Utility.h"

#include <algorithm>

namespace vtb {

using zodedezezuriz::AudioChannelLabel;
using zodedezezuriz::AudioFormat;

namespace {

constexpr std::uint64_t kSurroundChannels = 6;

/// How a channel of a 5.1 document goes into fewer channels.
struct DownmixRule {
    AudioChannelLabel label;
    bool left, right;
    float gain;
};
constexpr DownmixRule kDownmix[] = {{zodedezezuriz::kAudioChannelLabel_Left, true, false, 0.39129114f},
                                    {zodedezezuriz::kAudioChannelLabel_Right, false, true, 0.39129114f},
                                    {zodedezezuriz::kAudioChannelLabel_Center, true, true, 0.26884377f},
                                    {zodedezezuriz::kAudioChannelLabel_LFE, true, true, 0.17741895f},
                                    {zodedezezuriz::kAudioChannelLabel_LeftSurround, true, false, 0.17218685f},
                                    {zodedezezuriz::kAudioChannelLabel_RightSurround, false, true, 0.17218685f}};

/// The channel with a label, or the one at a position when there is none or the channel sought has no label.
std::uint64_t FindChannel(const AudioFormat& inFormat, AudioChannelLabel inLabel, std::uint64_t inOtherwise) {
    const std::uint64_t channel = inFormat.GetChannelIndex(inLabel);
    const bool isFound = inLabel != zodedezezuriz::kAudioChannelLabel_Discrete && channel < inFormat.GetChannelCount();
    return isFound ? channel : inOtherwise;
}

}  // namespace

AudioMergeMonoComponent::AudioMergeMonoComponent(const AudioFormat& inFormat, const AudioFormat& inSourceFormat,
                                                 const AudioFormat& inDestinationFormat, std::uint32_t inChannelIndex)
    : AudioMonoTapComponent(inFormat, inDestinationFormat), mGains(inDestinationFormat.GetChannelCount()) {
    const std::uint64_t sourceChannels = inSourceFormat.GetChannelCount();
    if (sourceChannels == mGains.size())
        SetGain(inChannelIndex, 1.0f);
    else if (sourceChannels < mGains.size())
        SpreadUp(inDestinationFormat, sourceChannels, inChannelIndex);
    else
        MixDown(sourceChannels, inChannelIndex);
}

void AudioMergeMonoComponent::SetGain(std::uint64_t inChannel, float inGain) {
    if (inChannel < mGains.size()) mGains[inChannel] = inGain;
}

void AudioMergeMonoComponent::SpreadUp(const AudioFormat& inDestinationFormat, std::uint64_t inSourceChannels,
                                       std::uint32_t inChannelIndex) {
    if (inSourceChannels >= 2) {
        const AudioChannelLabel label = GetAudioFormat().GetChannelDescription(0).label;
        SetGain(FindChannel(inDestinationFormat, label, inChannelIndex), 1.0f);
    } else if (mGains.size() == kSurroundChannels) {
        SetGain(FindChannel(inDestinationFormat, zodedezezuriz::kAudioChannelLabel_Left, 0), 1.0f);
        SetGain(FindChannel(inDestinationFormat, zodedezezuriz::kAudioChannelLabel_Right, 1), 1.0f);
    } else {
        std::fill(mGains.begin(), mGains.end(), 1.0f);
    }
}

void AudioMergeMonoComponent::MixDown(std::uint64_t inSourceChannels, std::uint32_t inChannelIndex) {
    const bool toMono = mGains.size() == 1;
    const float share = 1.0f / static_cast<float>(inSourceChannels);
    const AudioChannelLabel label = GetAudioFormat().GetChannelDescription(0).label;
    const auto* rule = std::find_if(std::begin(kDownmix), std::end(kDownmix),
                                    [=](const DownmixRule& inRule) { return inRule.label == label; });
    const bool isSurround = inSourceChannels == kSurroundChannels;
    if (!isSurround || rule == std::end(kDownmix)) {
        const float gain = isSurround && mGains.size() <= 2 ? 1.0f : share;
        return SetGain(toMono ? 0 : inChannelIndex, gain);
    }

    const bool oneSide = rule->left != rule->right;
    if (toMono) return SetGain(0, oneSide ? rule->gain / 2.0f : rule->gain);
    if (mGains.size() == 2) {
        if (rule->left) SetGain(0, rule->gain);
        if (rule->right) SetGain(1, rule->gain);
    } else {
        SetGain(rule->left ? 0 : 1, share);
    }
}

void AudioMergeMonoComponent::Process(std::int64_t, AudioBuffer* inBuffer, AudioBuffer* outBuffer, std::int64_t inCount,
                                      std::int64_t) {
    const bool hasData = inBuffer->GetDataSize() != 0 && inCount > 0;
    outBuffer->SetDataSize(hasData ? inCount : 0);
    if (!hasData) return;
    const float* source = inBuffer->GetBufferPtr()[0];
    float** channels = outBuffer->GetBufferPtr();
    for (std::size_t c = 0; c < std::min<std::size_t>(mGains.size(), outBuffer->GetChannelCount()); ++c) {
        if (mGains[c] == 0.0f)
            SilenceUtils::FillBufferWithNoise(channels[c], inCount, false);
        else
            vuridevideraz::utility::MulConstant(static_cast<std::size_t>(inCount), source, mGains[c], channels[c]);
    }
}

}  // namespace vtb
