/*
 * Spreads one mono track over the channels of a destination. The gains are worked out once, at
 * construction, from the two layouts and the channel's index, so Process only multiplies. Each
 * document channel has a component of its own, and a full mix arises when their outputs are
 * summed.
 */
#include "vtbackend/MixingEngine/components/AudioMergeMonoComponent.h"

#include "vtbackend/core/AudioBuffer.h"
#include "vtbackend/core/SilenceUtils.h"
#include "vtbackend/layers/vuridevideraz/Utility.h"
#include "vtbackend/layers/zodedezezuriz/Speakers.h"
#include "vtbackend/MixingEngine/outputs/SpeakerLayout.h"

#include <algorithm>
#include <optional>

namespace vtb {

using zodedezezuriz::AudioChannelLayout;
using zodedezezuriz::AudioFormat;

namespace {

/// Mono is heard from all channels, but in 5.1 from left and right.
std::vector<float> SpreadMono(const AudioChannelLayout& inTarget) {
    if (inTarget.size() != kSpeakerCount) return std::vector<float>(inTarget.size(), 1.0f);
    std::vector<float> gains(kSpeakerCount);
    // Where a layout carries no such label, the first two channels stand in for left and right.
    gains[FindSpeaker(inTarget, zodedezezuriz::kAudioChannelLabel_Left).value_or(0)] = 1.0f;
    gains[FindSpeaker(inTarget, zodedezezuriz::kAudioChannelLabel_Right).value_or(1)] = 1.0f;
    return gains;
}

/// What each channel of the target takes of one of the source.
std::vector<float> GetGains(const AudioFormat& inSource, const AudioFormat& inTarget, std::size_t inChannel) {
    const AudioChannelLayout &source = inSource.GetChannelLayout(), &target = inTarget.GetChannelLayout();
    if (source.size() == 1) return SpreadMono(target);
    std::vector<float> gains;
    // Fold51 has one row for each target channel. Without a result, the general conversion below
    // decides.
    if (const auto folded = target.size() <= 2 ? Fold51(inSource, target.size() == 1) : std::nullopt) {
        for (const auto& row : *folded) gains.push_back(row[inChannel]);
        return gains;
    }
    // Fewer channels get their share of each.
    const bool sharesOut = target.size() < source.size() && (source.size() != kSpeakerCount || target.size() > 2);
    // Stereo to mono gives each channel 1/2, so 1 and 10 add up to 5.5; four channels to stereo
    // give 1/4 each.
    const float share = sharesOut ? 1.0f / static_cast<float>(source.size()) : 1.0f;
    // A single target channel takes every source channel alike, whatever its label.
    if (target.size() == 1) return {share};
    for (const auto& row : ComputeChannelConversionMatrix(source, target))
        gains.push_back(static_cast<float>(row[inChannel]) * share);
    return gains;
}

}  // namespace

AudioMergeMonoComponent::AudioMergeMonoComponent(const AudioFormat& inFormat, const AudioFormat& inSourceFormat,
                                                 const AudioFormat& inDestinationFormat, std::uint32_t inChannelIndex)
    : AudioMonoTapComponent(inFormat, inDestinationFormat),
      mGains(GetGains(inSourceFormat, inDestinationFormat, inChannelIndex)) {}

void AudioMergeMonoComponent::Process(std::int64_t, AudioBuffer* inBuffer, AudioBuffer* outBuffer, std::int64_t inCount,
                                      std::int64_t) {
    const bool hasData = inBuffer->GetDataSize() != 0 && inCount > 0;
    // The output's size is set even when there is no data, so that an empty input makes an empty
    // output and not a repeat of old samples.
    outBuffer->SetDataSize(hasData ? inCount : 0);
    if (!hasData) return;
    const float* source = inBuffer->GetBufferPtr()[0];
    float** channels = outBuffer->GetBufferPtr();
    // The smaller count keeps the loop inside both the gains and the buffer.
    for (std::size_t c = 0; c < std::min<std::size_t>(mGains.size(), outBuffer->GetChannelCount()); ++c) {
        if (mGains[c] == 0.0f)
            SilenceUtils::FillBufferWithNoise(channels[c], inCount, false);
        else
            vuridevideraz::utility::MulConstant(static_cast<std::size_t>(inCount), source, mGains[c], channels[c]);
    }
}

}  // namespace vtb
