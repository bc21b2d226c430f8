#pragma once

#include "vtbackend/MixingEngine/tracks/AudioRenderTrack.h"

namespace vtb {

/// Ticks while the transport runs: it is silent while only the input is monitored.
class AudioRenderMetronomeTrack : public AudioRenderTrack {
public:
    using AudioRenderTrack::AudioRenderTrack;

protected:
    bool ProcessAudioData(std::int64_t inRenderPosition, std::int64_t inCount, std::int64_t inPosition) override;
};

}  // namespace vtb
