#pragma once

#include "vtbackend/layers/vidavad/RefCounting.h"
#include "vtbackend/rendering/AudioRenderContentTrack.h"

#include <cstdint>

namespace vtb {

/// Brings one content track up to the latency of the slowest track, in two steps of the message that aligns them all.
class SetExtraDelayHelper : public vidavad::utility::RefCountedObject {
public:
    SetExtraDelayHelper(AudioRenderContentTrack::Ptr inTrack, std::int64_t inOverallMaximumDelay)
        : mTrack(std::move(inTrack)), mMaximumDelay(inOverallMaximumDelay) {}

    /// Control side. False when the track stays as it is.
    bool UpdateExtraDelay();
    /// Render side.
    void Apply();

private:
    const AudioRenderContentTrack::Ptr mTrack;
    const std::int64_t mMaximumDelay;
    AudioRenderTrack::MessagePtr mMessage;
};

}  // namespace vtb
