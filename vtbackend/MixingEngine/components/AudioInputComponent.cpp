/*
 * Scales a block by a gain that glides from the value of the last block to the current one, and
 * negates it if the polarity is switched. mLastGain carries the gain from block to block;
 * OnStarted sets it so that a run begins without a glide.
 */
#include "vtbackend/MixingEngine/components/AudioInputComponent.h"

#include "vtbackend/core/AudioBuffer.h"
#include "vtbackend/MixingEngine/automation/AudioParameterList.h"
#include "vtbackend/MixingEngine/outputs/ChannelMix.h"

namespace vtb {

AudioInputComponent::AudioInputComponent(const zodedezezuriz::AudioFormat& inFormat) : AudioInplaceComponent(inFormat) {
    static const boost::intrusive_ptr<AudioParameterNormalizer> sGain(
        new AudioGainParameterNormalizerImp(-300.0f, 15.0f));
    // The order must match kGain = 0 and kPolarity = 1, which are used as indices.
    SetAudioParameterList(
        AudioParameterList::Create({{.normalizer = sGain, .value = 1.0f, .isAutomatable = true}, {}}));
}

void AudioInputComponent::Copy(Ptr inOther) {
    AudioComponent::Copy(inOther);
    mLastGain = inOther->mLastGain.load();
}

void AudioInputComponent::OnStarted(std::int64_t) {
    mLastGain = GetParam(kGain);
}

void AudioInputComponent::ProcessInplace(std::int64_t inPosition, AudioBuffer* ioBuffer, std::int64_t inCount,
                                         std::int64_t inSequencePosition) {
    if (!Render_PrepareBlock(inPosition, *ioBuffer, inSequencePosition)) return;
    const AudioParameterList& parameters = *Render_GetAudioParameterList();
    const float gain = parameters.GetParameterValue(kGain);
    const float sign = parameters.GetParameterValue(kPolarity) == 1.0f ? -1.0f : 1.0f;
    // The sign applies to both ends of the ramp, so a polarity change flips at the block's start
    // and does not fade through zero.
    for (std::size_t c = 0; c < Render_GetChannelCountIn(*ioBuffer); ++c)
        MixChannel(*ioBuffer, c, *ioBuffer, c, inCount, {sign * mLastGain, sign * gain});
    // Stored only after the loop, as all channels must ramp from the same gain.
    mLastGain = gain;
}

}  // namespace vtb
