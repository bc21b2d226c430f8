#pragma once

#include "MixingEngine/AudioComponent.h"
#include "MixingEngine/AudioTrackOutput.h"

#include <cstdint>

namespace vtb {

/// Sends the track of one document channel back to the main track: to the channel with its label, or mixed down with
/// fixed weights where the main track has fewer channels. A tap: the track's own chain goes on unchanged.
class AudioMergeMonoComponent : public AudioComponent {
public:
    using Ptr = boost::intrusive_ptr<AudioMergeMonoComponent>;

    /// inFormat: the channel's own; inSourceFormat: the whole document's; inDestinationFormat: the main track's.
    AudioMergeMonoComponent(const zodedezezuriz::AudioFormat& inFormat,
                            const zodedezezuriz::AudioFormat& inSourceFormat,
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
    std::uint64_t mTargets = 0;  ///< a bit for each destination channel that gets the signal
    float mGain = 1.0f;
};

}  // namespace vtb
