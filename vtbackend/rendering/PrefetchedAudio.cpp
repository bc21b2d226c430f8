/*
 * Asks a playback stream for a block and copies the wanted channels out of it.
 */
#include "vtbackend/rendering/PrefetchedAudio.h"

#include "vtbackend/core/SilenceUtils.h"
#include "vtbackend/layers/vuridevideraz/Utility.h"
#include "vtbackend/layers/zedevirav/Streams.h"

namespace vtb {

void ReadPrefetchedAudio(zedevirav::AudioPlaybackStream& ioStream, std::int32_t inSourceID, std::int64_t inPosition,
                         std::int64_t inCount, float* const* outChannels, std::size_t inChannelCount,
                         std::size_t inFirstChannel) {
    float** data = nullptr;
    ioStream.GetAudioData(inSourceID, inPosition, inCount, &data);
    // Without data the outputs are still written, so no old samples stay in them.
    if (!data) return SilenceUtils::FillBuffersWithNoise(outChannels, inChannelCount, inCount, 0, false);
    // With a first channel of 2 and two channels, data[2] and data[3] go to outputs 0 and 1.
    for (std::size_t c = 0; c < inChannelCount; ++c)
        vuridevideraz::utility::Copy(static_cast<std::size_t>(inCount), data[inFirstChannel + c], outChannels[c]);
}

}  // namespace vtb
