#pragma once

#include "MixingEngine/AudioComponent.h"
#include "MixingEngine/AudioTrackOutput.h"

#include <cstdint>

namespace vtb {

/// Sends one channel of a document to a mono track of its own. A tap: the track's own chain goes on unchanged.
class AudioSplitToMonoComponent : public AudioComponent {
public:
    using Ptr = boost::intrusive_ptr<AudioSplitToMonoComponent>;

    AudioSplitToMonoComponent(const zodedezezuriz::AudioFormat& inFormat,
                              const zodedezezuriz::AudioFormat& inDestinationFormat, std::uint32_t inChannelIndex);
    void SetDestTrack(AudioRenderTrack* inTrack) { mTrackOutput.SetDestTrack(inTrack); }

    AudioTrackOutput* HasTrackOutput() override;
    bool CanDoInplace() const override;
    void ProcessInplace(std::int64_t inPosition, AudioBuffer* ioBuffer, std::int64_t inCount,
                        std::int64_t inSequencePosition) override;
    void Process(std::int64_t inPosition, AudioBuffer* inBuffer, AudioBuffer* outBuffer, std::int64_t inCount,
                 std::int64_t inSequencePosition) override;

private:
    AudioTrackOutput mTrackOutput;
    const std::uint32_t mChannelIndex;
};

}  // namespace vtb
