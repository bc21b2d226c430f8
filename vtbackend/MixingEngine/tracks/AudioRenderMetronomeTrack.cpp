#include "vtbackend/MixingEngine/tracks/AudioRenderMetronomeTrack.h"

namespace vtb {

// Outputs that got nothing from the chain send silence.
bool AudioRenderMetronomeTrack::ProcessAudioData(std::int64_t inRenderPosition, std::int64_t inCount,
                                                 std::int64_t inPosition) {
    if (Render_GetRun().monitorsInputOnly && !IsRecording()) return true;
    return AudioRenderTrack::ProcessAudioData(inRenderPosition, inCount, inPosition);
}

}  // namespace vtb
