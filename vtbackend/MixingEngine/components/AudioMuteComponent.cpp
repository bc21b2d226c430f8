/*
 * Silences blocks by overwriting them with noise too faint to hear. The plain mute covers a whole
 * block, in one channel or in all, while the spectral one covers only the part that overlaps a
 * selection. Both do so if either the user's switch or solo muting is on, and otherwise leave the
 * samples alone.
 */
#include "vtbackend/MixingEngine/components/AudioMuteComponent.h"

#include "vtbackend/core/AudioBuffer.h"
#include "vtbackend/core/SilenceUtils.h"
#include "vtbackend/MixingEngine/automation/AudioParameterList.h"
#include "vtbackend/MixingEngine/components/AudioComponentFactory.h"

#include <algorithm>

namespace vtb {

namespace {
// Registers the plain mute during static initialisation, so nothing needs to refer to this object.
const AudioComponentRegistrar sRegistrar(AudioMuteComponent::kID, &CreateComponent<AudioMuteComponent>);
}  // namespace

AudioMuteComponent::AudioMuteComponent(const zodedezezuriz::AudioFormat& inFormat) : AudioInplaceComponent(inFormat) {
    static const boost::intrusive_ptr<AudioParameterNormalizer> sMute(new OnOffParameterNormalizer(true));
    // The order must match kMuting = 0 and kMute = 1.
    SetAudioParameterList(
        AudioParameterList::Create({{}, {.name = u"mute", .normalizer = sMute, .isAutomatable = true}}));
}

void AudioMuteComponent::ProcessInplace(std::int64_t inPosition, AudioBuffer* ioBuffer, std::int64_t inCount,
                                        std::int64_t inSequencePosition) {
    if (!Render_PrepareBlock(inPosition, *ioBuffer, inSequencePosition)) return;
    // The user's switch is stored backwards: 0 is muted.
    const bool muted =
        Render_GetParameterValueAt(kMute, inPosition) < 0.5f || Render_GetParameterValueAt(kMuting, inPosition) == 1.0f;
    if (!muted) return;

    float** channels = ioBuffer->GetBufferPtr();
    const std::uint64_t channelCount = ioBuffer->GetChannelCount();
    // Read once, so that the range check and the index use the same value even if the channel is
    // changed meanwhile.
    const std::int32_t only = mChannelIndex;
    if (only >= 0 && static_cast<std::uint64_t>(only) < channelCount)
        SilenceUtils::FillBufferWithNoise(channels[only], inCount, false);
    else
        SilenceUtils::FillBuffersWithNoise(channels, channelCount, inCount, 0, false);
}

void AudioSpectralMuteComponent::Copy(Ptr inOther) {
    AudioMuteComponent::Copy(inOther);
    mSelectionStart = inOther->mSelectionStart.load();
    mSelectionEnd = inOther->mSelectionEnd.load();
}

void AudioSpectralMuteComponent::ProcessInplace(std::int64_t inPosition, AudioBuffer* ioBuffer, std::int64_t inCount,
                                                std::int64_t inSequencePosition) {
    const std::int64_t start = mSelectionStart, end = mSelectionEnd;
    if (start == end || !Render_PrepareBlock(inPosition, *ioBuffer, inSequencePosition)) return;
    const AudioParameterList& parameters = *Render_GetAudioParameterList();
    // These are plain values, where 0.5 or more is muted; the base class compares the stored ones,
    // which run the other way.
    if (parameters.GetParameterValue(kMute) < 0.5f && parameters.GetParameterValue(kMuting) != 1.0f) return;

    // The selection is counted in sequence positions and moved to the block's own: 1000 to 1300 in
    // a block at 900 becomes 100 to 400. A start before the block gives 0, an end behind it gives
    // inCount.
    const std::int64_t from = std::max(start - inSequencePosition, std::int64_t{0});
    const std::int64_t to = std::min(end - inSequencePosition, inCount);
    // No overlap leaves from at or above to, and the block stays untouched. The fill takes the
    // length first and then the offset.
    if (from < to)
        SilenceUtils::FillBuffersWithNoise(ioBuffer->GetBufferPtr(), ioBuffer->GetChannelCount(), to - from, from,
                                           false);
}

}  // namespace vtb
