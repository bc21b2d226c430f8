/*
 * Copies a block that the stream has ready into the caller's channels. On false nothing has been
 * written, so the caller has to deal with the block itself. The stream must deliver at least
 * inChannelCount channels.
 */
#include "vtbackend/MixingEngine/rendering/PrefetchedAudio.h"

#include "vtbackend/layers/vuridevideraz/Utility.h"
#include "vtbackend/layers/zedevirav/Streams.h"

namespace vtb {

bool ReadPrefetchedAudio(zedevirav::AudioPlaybackStream& ioStream, std::int32_t inSourceID, std::int64_t inPosition,
                         std::int64_t inCount, float* const* outChannels, std::size_t inChannelCount) {
    float** data = nullptr;
    if (!ioStream.GetAudioData(inSourceID, inPosition, inCount, &data) || !data) return false;
    for (std::size_t c = 0; c < inChannelCount; ++c)
        vuridevideraz::utility::Copy(static_cast<std::size_t>(inCount), data[c], outChannels[c]);
    return true;
}

}  // namespace vtb
