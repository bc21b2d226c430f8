#pragma once

#include "vtbackend/MixingEngine/components/AudioMonoTapComponent.h"

namespace vtb {

/// Sends one channel of a document to its mono track.
class AudioSplitToMonoComponent : public AudioMonoTapComponent {
public:
    using Ptr = boost::intrusive_ptr<AudioSplitToMonoComponent>;

    AudioSplitToMonoComponent(const zodedezezuriz::AudioFormat& inFormat,
                              const zodedezezuriz::AudioFormat& inDestinationFormat, std::uint32_t inChannelIndex);
    void Process(std::int64_t inPosition, AudioBuffer* inBuffer, AudioBuffer* outBuffer, std::int64_t inCount,
                 std::int64_t inSequencePosition) override;

private:
    const std::uint32_t mChannelIndex;
};

}  // namespace vtb
