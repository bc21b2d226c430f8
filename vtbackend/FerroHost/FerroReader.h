/// A media file that is open through a format plug-in.
#pragma once

#include "vtbackend/core/VideoFormat.h"
#include "vtbackend/FerroHost/FerroPlugin.h"
#include "vtbackend/FerroHost/MediaReader.h"

#include <atomic>
#include <mutex>
#include <optional>
#include <vector>

namespace vtb {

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
    vidavad::UTF16String GetOpener() const override { return mOpener; }
    bool FollowName() override;
    void KeepMetadata() override;
    void Quiet() override;
    void ReOpenWaveFileForRead() override;  // only after Quiet
    boost::signals2::connection ConnectMediaChanged(const boost::signals2::signal<void()>::slot_type& inSlot) override {
        return mMediaChanged.connect(inSlot);
    }
    vidavad::UTF16String GetTitle() override { return mTitle; }
    const zodedezezuriz::AudioFormat& GetFormat() const override { return mFormat; }
    std::int64_t GetSampleCount() const override { return mSampleCount; }
    int GetBitRate() const override;
    vidavad::UTF16String GetFormatName() override;
    vidavad::UTF16String GetFormatDescription() override;
    bool IsMediaPending(float*) const override { return false; }
    ExtendedError ReadChannels(std::int64_t inStart, std::int64_t inCount, const std::vector<void*>& outChannels,
                               std::int64_t& outRead) override;
    bool CanReadRawSampleBytes(bool& outRealTime) const override;
    bool ConformUntilEndOfFile() const override;
    bool DoNotUseXmpHandler() const override;
    void CloseAudio() override;
    int GetVideoFrameCount() const override { return static_cast<int>(mVideoFrameCount); }
    const VideoFormat& GetVideoFormat() const override { return mVideoFormat; }
    boost::rational<std::int64_t> GetEmbeddedTimecodeStartTime() override { return 0; }
    void SetRequestedVideoFormat(VideoFormat inFormat, int inDecimation) override;
    const VideoFormat& GetRequestedVideoFormat(int* outDecimation) const override;
    vidavad::UTF16String GetVideoFormatDescription() override { return mVideoFormatDescription; }
    void SetVideoQuality(zodedezezuriz::RenderQuality inQuality) override { mVideoQuality = inQuality; }
    zodedezezuriz::RenderQuality GetVideoQuality() override { return mVideoQuality; }
    bool ReadVideoFrame(int inFrame, VideoFrameContent* outContent) override;
    void CloseVideo() override {}
    bool Close() override;
    vidavad::UTF16String GetReadError() const override;

private:
    using Session = boost::intrusive_ptr<FerroSessionState>;
    using Settings = boost::intrusive_ptr<FerroAudioFileSettings>;
    static constexpr zodedezezuriz::RenderQuality kNormalQuality{3};

    // The steps of an open, in FerroReader.Opening.cpp. A value ends it.
    void SetFileAside();
    std::optional<int> ChooseSettings(ExtendedErrorInfo& outError, Settings& ioSettings, void* inParentWindow,
                                      FerroReaderOpenOptions& ioOptions);
    int OpenFile(ExtendedErrorInfo& outError, const std::function<void(float)>& inTellProgress);
    Session GetPictures();
    void ClosePictures(const Session& inSessionOfSound);  // which is closed
    void TakeSettings(const Settings& inSettings);
    void Reset();

    /// What the plug-in said when it opened the file; without a session when none is open.
    FerroOpenResult GetOpenResult() const;
    Session GetSession() const;
    bool HasFlag(std::uint32_t inFlag) const;
    /// Calls inFunction with the session while nobody else talks to the plug-in about it. False when there is none, or
    /// it was closed while this thread waited.
    template <class Function>
    static bool CallWithSession(const Session& inSession, Function inFunction);
    void SetReadError(const vidavad::UTF16String& inText);
    /// How many of the frames the file has. Its length may be an estimate: then all.
    std::int64_t LimitToFile(std::int64_t inStart, std::int64_t inCount) const;
    ExtendedError ReadSamples(std::int64_t inStart, std::int64_t inCount, const std::vector<void*>& outChannels,
                              std::int64_t& outRead);
    ExtendedError ReadRawChannels(std::int64_t inStart, std::int64_t inCount, const std::vector<void*>& outChannels,
                                  std::int64_t& outRead);

    const boost::intrusive_ptr<FerroPlugin> mPlugIn;
    boost::signals2::signal<void()> mMediaChanged;
    std::atomic<std::int64_t> mSampleCount{0};
    std::atomic<std::uint32_t> mVideoFrameCount{0};
    std::atomic<int> mRequestedDecimation{0};
    std::atomic<zodedezezuriz::RenderQuality> mVideoQuality{kNormalQuality};

    // Changed by an open alone.
    vidavad::UTF16String mPath, mTitle, mFormatID, mVideoFormatDescription;
    vidavad::UTF16String mOpener;  // the plug-in's id, and the private settings that it opened the file with
    Settings mSettings;
    zodedezezuriz::AudioFormat mFormat;
    VideoFormat mVideoFormat;

    mutable std::mutex mMutex;  // guards what follows; taken after a session's mutex, never held during a plug-in call
    VideoFormat mRequestedVideoFormat;
    FerroOpenResult mOpenResult;
    Session mPictures;  // a session of their own: the sound goes on while one hangs. That of the sound where a file
                        // can't be opened twice
    vidavad::UTF16String mReadError;         // what the plug-in said when a read of audio, or of a picture, failed
    std::vector<Session> mReplacedSessions;  // of files open before, from which metadata is still read
};

}  // namespace vtb
