#include "vtbackend/MixingEngine/tracks/AudioRenderMetronomeTrack.h"

namespace vtb {

/// Clicks are heard at normal speed only. Outputs that got nothing from the chain send silence.
bool AudioRenderMetronomeTrack::ProcessAudioData(std::int64_t inRenderPosition, std::int64_t inCount,
                                                 std::int64_t inPosition) {
    const RenderRun& run = Render_GetRun();
    if (run.GetSpeed() != 1.0f || (run.monitorsInputOnly && !IsRecording())) return true;
    return AudioRenderTrack::ProcessAudioData(inRenderPosition, inCount, inPosition);
}

}  // namespace vtb
