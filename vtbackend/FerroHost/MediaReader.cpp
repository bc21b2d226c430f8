#include "vtbackend/FerroHost/MediaReader.h"

#include "vtbackend/core/VideoFormat.h"

namespace vtb {

bool MediaReader::CanReadRawSampleBytes(bool& outRealTime) const {
    outRealTime = false;
    return false;
}

void MediaReader::SetRequestedVideoFormat(VideoFormat, int) {}

const VideoFormat& MediaReader::GetRequestedVideoFormat(int*) const {
    return GetVideoFormat();
}

bool MediaReader::ReadVideoFrame(int, VideoFrameContent*) {
    return false;
}

bool MediaReader::ReadVideoFrameAsync(int, zedevirav::VideoFrame*, VideoFrameReadCallback) {
    return false;
}

}  // namespace vtb
