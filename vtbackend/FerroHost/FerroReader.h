/// A media file that is open through a format plug-in.
#pragma once

#include "vtbackend/FerroHost/MediaReader.h"

#include <memory>

namespace vtb {

class ExtendedErrorInfo;
class FerroAudioFileSettings;
class FerroPlugin;
struct FerroReaderOpenOptions;

/// Reads come from any thread and reach the plug-in one at a time, those of pictures beside those of sound. Initialize
/// is for one thread, with no read under way.
class FerroReader : public MediaReader {
public:
    explicit FerroReader(boost::intrusive_ptr<FerroPlugin> inPlugIn);
    ~FerroReader() override;

    /// Opens the file; 0, or the return code of the command that failed, with the reason in outError. ioSettings carry
    /// the settings to open with and come back as those of the file. A cancelled dialog gives 0, the mark in the
    /// options, and a reader without a file.
    /// Metadata of a file that was open before stays readable until Close; without any the old file closes at once.
    int Initialize(const vidavad::UTF16String& inPath, ExtendedErrorInfo& outError,
                   boost::intrusive_ptr<FerroAudioFileSettings>& ioSettings, void* inParentWindow,
                   FerroReaderOpenOptions& ioOptions);
    bool RunImportSettingsDialog(const vidavad::UTF16String& inPath,
                                 boost::intrusive_ptr<FerroAudioFileSettings> inSettings,
                                 boost::intrusive_ptr<FerroAudioFileSettings>& outSettings, void* inParentWindow,
                                 bool& outCancelled) const;

    bool ReadRawSampleBytes(std::int64_t inOffset, std::int64_t inCount, void* outBytes) override;
    vidavad::UTF16String GetOpener() const override;
    bool FollowName() override;
    void KeepMetadata() override;
    void Quiet() override;
    void ReOpenWaveFileForRead() override;  // only after Quiet
    boost::signals2::connection ConnectMediaChanged(const boost::signals2::signal<void()>::slot_type& inSlot) override;
    vidavad::UTF16String GetTitle() override;
    const zodedezezuriz::AudioFormat& GetFormat() const override;
    std::int64_t GetSampleCount() const override;
    int GetBitRate() const override;
    vidavad::UTF16String GetFormatName() override;
    vidavad::UTF16String GetFormatDescription() override;
    bool IsMediaPending(float* outProgress) const override;
    ExtendedError ReadChannels(std::int64_t inStart, std::int64_t inCount, const std::vector<void*>& outChannels,
                               std::int64_t& outRead) override;
    bool CanReadRawSampleBytes(bool& outRealTime) const override;
    bool ConformUntilEndOfFile() const override;
    bool DoNotUseXmpHandler() const override;
    void CloseAudio() override;
    int GetVideoFrameCount() const override;
    const VideoFormat& GetVideoFormat() const override;
    boost::rational<std::int64_t> GetEmbeddedTimecodeStartTime() override;
    void SetRequestedVideoFormat(VideoFormat inFormat, int inDecimation) override;
    const VideoFormat& GetRequestedVideoFormat(int* outDecimation) const override;
    vidavad::UTF16String GetVideoFormatDescription() override;
    void SetVideoQuality(zodedezezuriz::RenderQuality inQuality) override;
    zodedezezuriz::RenderQuality GetVideoQuality() override;
    bool ReadVideoFrame(int inFrame, VideoFrameContent* outContent) override;
    void CloseVideo() override;
    bool Close() override;
    vidavad::UTF16String GetReadError() const override;

private:
    class Impl;
    std::unique_ptr<Impl> mImpl;
};

}  // namespace vtb
