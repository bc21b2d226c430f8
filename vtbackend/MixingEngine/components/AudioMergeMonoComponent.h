#pragma once

#include "vtbackend/MixingEngine/components/AudioMonoTapComponent.h"

#include <vector>

namespace vtb {

/// Sends the track of one document channel back to the main track: to the channel of its speaker, or mixed down where
/// the main track has fewer channels.
class AudioMergeMonoComponent : public AudioMonoTapComponent {
public:
    using Ptr = boost::intrusive_ptr<AudioMergeMonoComponent>;

    /// inFormat: the channel's own; inSourceFormat: the whole document's; inDestinationFormat: the main track's.
    AudioMergeMonoComponent(const zodedezezuriz::AudioFormat& inFormat,
                            const zodedezezuriz::AudioFormat& inSourceFormat,
                            const zodedezezuriz::AudioFormat& inDestinationFormat, std::uint32_t inChannelIndex);
    void Process(std::int64_t inPosition, AudioBuffer* inBuffer, AudioBuffer* outBuffer, std::int64_t inCount,
                 std::int64_t inSequencePosition) override;

private:
    const std::vector<float> mGains;  ///< by channel of the main track; 0 for silence
};

}  // namespace vtb
