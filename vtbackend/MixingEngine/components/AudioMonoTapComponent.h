#pragma once

#include "vtbackend/MixingEngine/components/AudioComponent.h"
#include "vtbackend/MixingEngine/tracks/AudioTrackOutput.h"

namespace vtb {

/// The ways between the main track of a waveform document and the mono tracks on which its channels are processed.
/// Taps: the chain that they stand in goes on unchanged, their result only leaves through their output.
class AudioMonoTapComponent : public AudioComponent {
public:
    AudioTrackOutput* HasTrackOutput() override { return &mTrackOutput; }
    /// Set-up: the render side does not run the component yet.
    void SetDestTrack(AudioRenderTrack* inTrack) { mTrackOutput.SetDestTrack(inTrack); }

protected:
    AudioMonoTapComponent(const zodedezezuriz::AudioFormat& inFormat,
                          const zodedezezuriz::AudioFormat& inDestinationFormat);

private:
    AudioTrackOutput mTrackOutput;
};

}  // namespace vtb
