#pragma once

#include <cstddef>
#include <cstdint>

namespace zedevirav {
class AudioPlaybackStream;
}

namespace vtb {

/// Copies a block that a playback stream has read ahead for one of its sources, from one of its channels on. What it
/// lacks is silent. Render side.
void ReadPrefetchedAudio(zedevirav::AudioPlaybackStream& ioStream, std::int32_t inSourceID, std::int64_t inPosition,
                         std::int64_t inCount, float* const* outChannels, std::size_t inChannelCount,
                         std::size_t inFirstChannel = 0);

}  // namespace vtb
