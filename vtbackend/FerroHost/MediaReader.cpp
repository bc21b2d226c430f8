/*
 * Gives the answers of a reader that offers neither raw bytes nor single video frames, and has the
 * helper with which readers fill up short reads of audio.
 */
#include "vtbackend/FerroHost/MediaReader.h"

#include "vtbackend/core/SampleConversion.h"
#include "vtbackend/core/VideoFormat.h"

namespace vtb {

bool MediaReader::CanReadRawSampleBytes(bool& outRealTime) const {
    outRealTime = false;
    return false;
}

void MediaReader::SetRequestedVideoFormat(VideoFormat, int) {}

// The decimation is left as the caller had it; the format is the file's own.
const VideoFormat& MediaReader::GetRequestedVideoFormat(int*) const {
    return GetVideoFormat();
}

bool MediaReader::ReadVideoFrame(int, VideoFrameContent*) {
    return false;
}

bool MediaReader::ReadVideoFrameAsync(int, zedevirav::VideoFrame*, VideoFrameReadCallback) {
    return false;
}

void MediaReader::SilenceTail(const std::vector<void*>& outChannels, std::int64_t inDelivered, std::int64_t inCount,
                              zodedezezuriz::AudioSampleType inType) {
    if (inDelivered >= inCount) return;
    // With 600 of 1000 float frames delivered, silence starts 2400 bytes into each buffer and
    // lasts 400 frames. Buffers that are null are passed over.
    const std::size_t delivered = static_cast<std::size_t>(inDelivered) * zodedezezuriz::GetBytesPerSample(inType);
    for (void* channel : outChannels)
        if (channel) FillWithSilence(static_cast<std::uint8_t*>(channel) + delivered, inCount - inDelivered, inType);
}

}  // namespace vtb
