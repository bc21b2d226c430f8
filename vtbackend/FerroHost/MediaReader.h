/// An opened media file.
#pragma once

#include "vtbackend/AudioFileSubSystem/FileReader.h"
#include "vtbackend/layers/vidavad/Types.h"
#include "vtbackend/layers/zodedezezuriz/Audio.h"
#include "vtbackend/layers/zodedezezuriz/Video.h"

#include <boost/function.hpp>
#include <boost/rational.hpp>
#include <boost/signals2.hpp>

#include <cstdint>
#include <vector>

namespace zedevirav {
class VideoFrame;
}

namespace vtb {

class VideoFormat;
class VideoFrameContent;

/// What every importer offers of the file that it has open. Optional services answer "not available" by default.
class MediaReader : public FileReader {
public:
    enum ExtendedError {
        kExtendedError_Success = 0,
        kExtendedError_LengthChanged = 1,  // read, but the file is longer or shorter than was said
        kExtendedError_Failed = 2
    };
    /// The frame's number, and the frame, or null when it could not be read.
    using VideoFrameReadCallback = boost::function<void(int, zedevirav::VideoFrame*)>;

    virtual boost::signals2::connection ConnectMediaChanged(
        const boost::signals2::signal<void()>::slot_type& inSlot) = 0;
    virtual vidavad::UTF16String GetTitle() = 0;
    virtual const zodedezezuriz::AudioFormat& GetFormat() const = 0;
    virtual std::int64_t GetSampleCount() const = 0;  // frames
    virtual int GetBitRate() const = 0;
    virtual vidavad::UTF16String GetFormatName() = 0;
    virtual vidavad::UTF16String GetFormatDescription() = 0;
    virtual bool IsMediaPending(
        float* outProgress) const = 0;  // not yet ready to be read; progress 0 to 1, may be null

    /// Reads into one buffer a channel, in the format's sample type. A null buffer is not wanted. At the end of the
    /// file outRead has the frames that are there, and silence follows them.
    virtual ExtendedError ReadChannels(std::int64_t inStart, std::int64_t inCount,
                                       const std::vector<void*>& outChannels, std::int64_t& outRead) = 0;
    /// outRealTime: fast enough to play from.
    virtual bool CanReadRawSampleBytes(bool& outRealTime) const;
    virtual bool ConformUntilEndOfFile() const { return false; }  // the sample count is an estimate
    virtual bool DoNotUseXmpHandler() const { return false; }
    virtual void CloseAudio() {}

    virtual int GetVideoFrameCount() const = 0;
    virtual const VideoFormat& GetVideoFormat() const = 0;
    virtual boost::rational<std::int64_t> GetEmbeddedTimecodeStartTime() = 0;  // seconds
    virtual bool SupportsDecimation() const { return false; }
    /// The low four bits of inDecimation ask for a whole frame (1) or for a half, quarter or eighth of its size (2, 4,
    /// 8).
    virtual void SetRequestedVideoFormat(VideoFormat inFormat, int inDecimation);
    virtual const VideoFormat& GetRequestedVideoFormat(int* outDecimation) const;  // may be null
    virtual vidavad::UTF16String GetVideoFormatDescription() { return {}; }
    virtual void SetVideoQuality(zodedezezuriz::RenderQuality) {}
    virtual zodedezezuriz::RenderQuality GetVideoQuality() { return zodedezezuriz::RenderQuality(3); }
    virtual bool ReadVideoFrame(int inFrame, VideoFrameContent* outContent);
    virtual bool CanReadVideoAsync() const { return false; }
    /// False when the read does not start; else the callback comes once, on any thread.
    virtual bool ReadVideoFrameAsync(int inFrame, zedevirav::VideoFrame* outFrame, VideoFrameReadCallback inCallback);
    virtual std::uint64_t GetNumPendingVideoReads() const { return 0; }
    virtual void CancelPendingVideoReads() {}
    virtual void CloseVideo() = 0;

    virtual bool Close() = 0;  // true also when nothing was open

    /// What the importer said of the last read of audio that failed; empty when it said nothing.
    virtual vidavad::UTF16String GetReadError() const { return {}; }

protected:
    /// Callers take the buffers as filled: what was not delivered must not be what was in them before.
    static void SilenceTail(const std::vector<void*>& outChannels, std::int64_t inDelivered, std::int64_t inCount,
                            zodedezezuriz::AudioSampleType inType);
};

}  // namespace vtb
