#pragma once

#include "vtbackend/rendering/AudioIOPortInfo.h"
#include "vtbackend/rendering/AudioTrackGroupRenderer.h"

namespace vtb {

/// What the render side goes through for a block. Ports are shared with the lists before and after it.
struct AudioTrackGroupRenderer::RenderList : vidavad::utility::RefCountedObject {
    TrackVector tracks;
    PortMap outputPorts;
    InputPorts inputPorts;
};

/// While it lives, blocks only fill delay lines: they reach neither devices nor recordings.
class AudioTrackGroupRenderer::SuppressOutput {
public:
    explicit SuppressOutput(AudioTrackGroupRenderer& ioGroup)
        : mGroup(ioGroup), mBefore(ioGroup.mOutputSuppressed.exchange(true)) {}
    ~SuppressOutput() { mGroup.mOutputSuppressed = mBefore; }
    SuppressOutput(const SuppressOutput&) = delete;
    SuppressOutput& operator=(const SuppressOutput&) = delete;

private:
    AudioTrackGroupRenderer& mGroup;
    const bool mBefore;
};

}  // namespace vtb
