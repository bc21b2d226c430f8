#pragma once

#include <cstddef>
#include <cstdint>

namespace zedevirav {
class AudioPlaybackStream;
}

namespace vtb {

/// Copies a block that a playback stream has read ahead for one of its sources. What it lacks is silent. Render side.
void ReadPrefetchedAudio(zedevirav::AudioPlaybackStream& ioStream, std::int32_t inSourceID, std::int64_t inPosition,
                         std::int64_t inCount, float* const* outChannels, std::size_t inChannelCount);

}  // namespace vtb
