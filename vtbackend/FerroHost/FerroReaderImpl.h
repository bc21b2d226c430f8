/// A reader's file: opening it in FerroReader.Opening.cpp, reading it in FerroReader.cpp.
#pragma once

#include "vtbackend/core/VideoFormat.h"
#include "vtbackend/FerroHost/FerroAudioFileSettings.h"
#include "vtbackend/FerroHost/FerroPlugin.h"
#include "vtbackend/FerroHost/FerroReader.h"
#include "vtbackend/FerroHost/FerroSessionState.h"
#include "vtbackend/layers/vidavad/FileSupport.h"

#include <atomic>
#include <mutex>
#include <optional>
#include <vector>

namespace vtb {

class FerroReader::Impl {
public:
    using Session = boost::intrusive_ptr<FerroSessionState>;
    using Settings = boost::intrusive_ptr<FerroAudioFileSettings>;

    explicit Impl(boost::intrusive_ptr<FerroPlugin> inPlugIn) : mPlugIn(std::move(inPlugIn)) {}

    // Opening and closing.
    int Open(const vidavad::UTF16String& inPath, ExtendedErrorInfo& outError, Settings& ioSettings,
             void* inParentWindow, FerroReaderOpenOptions& ioOptions);
    bool CloseAll();
    /// Closes the file for a while. Its metadata stays readable.
    void LetGoOfFile();
    void TakeFileBack();  // throws when it can't be read any more, or has another format
    bool FollowName();

    /// What the plug-in said when it opened the file; without a session when none is open.
    FerroOpenResult GetOpenResult() const {
        std::lock_guard lock(mMutex);
        return mOpenResult;
    }
    Session GetSession() const {
        std::lock_guard lock(mMutex);
        return mOpenResult.session;
    }
    bool HasFlag(std::uint32_t inFlag) const {
        std::lock_guard lock(mMutex);
        return (mOpenResult.formatFlags & inFlag) != 0;
    }

    /// Calls inFunction with the session of the open file while nobody else talks to the plug-in about it. False when
    /// there is no file, or it was closed while this thread waited.
    template <class Function>
    bool CallWithSession(Function inFunction) const {
        const Session session = GetSession();
        if (!session) return false;
        std::lock_guard lock(session->GetMutex());
        return session == GetSession() && !session->IsClosed() && inFunction(session);
    }
    /// The same for its pictures, which have a session of their own: the sound goes on while one of them hangs.
    template <class Function>
    bool CallWithPictures(Function inFunction) {
        const Session session = GetPictures();
        if (!session) return false;
        std::lock_guard lock(session->GetMutex());
        return !session->IsClosed() && inFunction(session);
    }

    /// What the plug-in said when a read of audio, or of a picture, failed.
    vidavad::UTF16String GetReadError() const {
        std::lock_guard lock(mMutex);
        return mReadError;
    }
    void SetReadError(const vidavad::UTF16String& inText) const {
        std::lock_guard lock(mMutex);
        mReadError = inText;
    }

    bool ReadRaw(std::int64_t inOffset, std::int64_t inCount, void* outBytes) const;
    /// How many of the frames the file has. Its length may be an estimate: then all.
    std::int64_t LimitToFile(std::int64_t inStart, std::int64_t inCount) const;
    ExtendedError ReadSamples(std::int64_t inStart, std::int64_t inCount, const std::vector<void*>& outChannels,
                              std::int64_t& outRead);
    ExtendedError ReadRawChannels(std::int64_t inStart, std::int64_t inCount, const std::vector<void*>& outChannels,
                                  std::int64_t& outRead) const;

    const boost::intrusive_ptr<FerroPlugin> mPlugIn;
    boost::signals2::signal<void()> mMediaChanged;
    std::atomic<std::int64_t> mSampleCount{0};
    std::atomic<std::uint32_t> mVideoFrameCount{0};
    std::atomic<int> mRequestedDecimation{0};
    std::atomic<zodedezezuriz::RenderQuality> mVideoQuality{kNormalQuality};

    // Changed by Open alone.
    Settings mSettings;
    zodedezezuriz::AudioFormat mFormat;
    VideoFormat mVideoFormat;
    vidavad::UTF16String mVideoFormatDescription;
    vidavad::UTF16String mTitle;
    vidavad::UTF16String mFormatID;
    vidavad::UTF16String mOpener;  // the plug-in's id, and the private settings that it opened the file with

    mutable std::mutex mMutex;  // guards what follows; taken after a session's mutex, never held during a plug-in call
    VideoFormat mRequestedVideoFormat;

private:
    static constexpr zodedezezuriz::RenderQuality kNormalQuality{3};

    // The steps of an open. A value ends it.
    void SetFileAside();
    std::optional<int> ChooseSettings(const vidavad::UTF16String& inPath, ExtendedErrorInfo& outError,
                                      Settings& ioSettings, void* inParentWindow, FerroReaderOpenOptions& ioOptions);
    int OpenFile(ExtendedErrorInfo& outError, const std::function<void(float)>& inTellProgress);
    int OpenSession(ExtendedErrorInfo& outError, const std::function<void(float)>& inTellProgress,
                    FerroOpenResult& outOpened, Settings& outSettings, FerroVideoStreamInfo& outVideo) const;

    int OpenAgain(ExtendedErrorInfo& outError, FerroOpenResult& outOpened, Settings& outSettings) const;
    Session GetPictures();
    void ClosePictures(const Session& inSessionOfSound);  // which nobody gets any more

    void TakeSettings(const Settings& inSettings);
    void KeepToldSettings();
    void Reset();

    vidavad::UTF16String mPath;
    vidavad::filesupport::File::Identity mIdentity;  // of the file that had it when it was opened
    Settings mSettingsToOpen;                        // nobody else's; may be null
    bool mIsLetGo = false;

    std::mutex mPicturesMutex;  // guards mPictures, also while they are opened
    Session mPictures;          // that of the sound where a file can't be opened twice

    FerroOpenResult mOpenResult;  // mMutex guards this and what follows
    mutable vidavad::UTF16String mReadError;
    std::vector<Session> mReplacedSessions;  // of files open before, from which metadata is still read
};

}  // namespace vtb
