/// A media file that is open through the media engine's importer.
#pragma once

#include "vtbackend/core/VideoFormat.h"
#include "vtbackend/FerroHost/MediaReader.h"
#include "vtbackend/layers/vtm/ImporterHost.h"

#include <boost/smart_ptr/shared_ptr.hpp>

#include <memory>

namespace vtb {

namespace afs {
class VirtualAudioFile;
}
class ExtendedErrorInfo;
struct FerroReaderOpenOptions;

/// Audio comes as 32-bit float whatever the file holds; video frames are read asynchronously only.
class MedioraMediaReader : public MediaReader {
public:
    using MediaChangedSignal = boost::signals2::signal<void()>;

    /// Null when the file could not be opened, with the reason in outError.
    static boost::intrusive_ptr<MedioraMediaReader> Create(const vidavad::UTF16String& inPath,
                                                           ExtendedErrorInfo& outError,
                                                           FerroReaderOpenOptions& ioOptions);
    ~MedioraMediaReader() override { mEngine->Close(); }

    bool ReadRawSampleBytes(std::int64_t, std::int64_t, void*) override { return false; }
    boost::signals2::connection ConnectMediaChanged(const MediaChangedSignal::slot_type& inSlot) override {
        return mMediaChanged->connect(inSlot);
    }
    vidavad::UTF16String GetTitle() override { return mEngine->GetTitle(); }
    const zodedezezuriz::AudioFormat& GetFormat() const override { return mAudioFormat; }
    std::int64_t GetSampleCount() const override {
        return mEngine->GetAudioDuration().ToFrame64(mEngine->GetAudioFrameRate());
    }
    int GetBitRate() const override { return 0; }
    vidavad::UTF16String GetFormatName() override { return mEngine->GetFormatName(); }
    vidavad::UTF16String GetFormatDescription() override { return mEngine->GetFormatDescription(); }
    bool IsMediaPending(float* outProgress) const override { return mEngine->IsMediaPending(outProgress); }
    ExtendedError ReadChannels(std::int64_t inStart, std::int64_t inCount, const std::vector<void*>& outChannels,
                               std::int64_t& outRead) override;
    bool CanReadRawSampleBytes(bool& outRealTime) const override;
    void CloseAudio() override { mEngine->CloseAudio(); }
    int GetVideoFrameCount() const override {
        return mEngine->GetVideoDuration().ToFrame32(mEngine->GetVideoFrameRate());
    }
    const VideoFormat& GetVideoFormat() const override { return mVideoFormat; }
    boost::rational<std::int64_t> GetEmbeddedTimecodeStartTime() override {
        return zodedezezuriz::TimeToRatioTime(mEngine->GetEmbeddedTimecodeStartTime());
    }
    bool SupportsDecimation() const override { return true; }
    void SetRequestedVideoFormat(VideoFormat inFormat, int inDecimation) override;
    const VideoFormat& GetRequestedVideoFormat(int* outDecimation) const override;
    vidavad::UTF16String GetVideoFormatDescription() override { return mEngine->GetVideoFormatDescription(); }
    bool CanReadVideoAsync() const override { return true; }
    bool ReadVideoFrameAsync(int inFrame, zedevirav::VideoFrame* outFrame, VideoFrameReadCallback inCallback) override;
    std::uint64_t GetNumPendingVideoReads() const override {
        return static_cast<std::uint64_t>(mEngine->GetNumPendingVideoReads());
    }
    void CancelPendingVideoReads() override { mEngine->CancelPendingVideoReads(); }
    void CloseVideo() override { mEngine->CloseVideo(); }
    bool Close() override { return mEngine->Close(); }

private:
    explicit MedioraMediaReader(boost::shared_ptr<vtm::ImporterHostReader> inEngine);

    const boost::shared_ptr<vtm::ImporterHostReader> mEngine;
    const zodedezezuriz::AudioFormat mAudioFormat;
    const VideoFormat mVideoFormat;
    VideoFormat mRequestedVideoFormat;
    int mRequestedDecimation = 0;
    const std::shared_ptr<MediaChangedSignal> mMediaChanged{new MediaChangedSignal};
    const boost::signals2::scoped_connection mEngineConnection;
};

/// A virtual audio file whose blocks are read in place, through the reader. Null when that can't be: ConformOperation
/// then copies the audio into temporary storage. Without a reader, or with one that has no audio, an empty temporary
/// file.
boost::intrusive_ptr<afs::VirtualAudioFile> CreateVirtualAudioFileFromMediaReader(
    const vidavad::UTF16String& inPath, boost::intrusive_ptr<MediaReader> inReader);

}  // namespace vtb
