#pragma once

#include "vtbackend/MixingEngine/tracks/AudioRenderTrack.h"

namespace vtb {

/// The track that everything else leads to.
class AudioRenderMasterTrack : public AudioRenderTrack {
public:
    using AudioRenderTrack::AudioRenderTrack;
};

}  // namespace vtb
