#include "vtbackend/FerroHost/FerroReader.h"
#include "vtbackend/core/ExtendedErrorInfo.h"
#include "vtbackend/FerroHost/FerroAudioFileSettings.h"
#include "vtbackend/FerroHost/FerroReaderOpenOptions.h"
#include "vtbackend/FerroHost/FerroSessionState.h"
#include "vtbackend/layers/vidavad/Config.h"
#include "vtbackend/layers/vidavad/FileSupport.h"
#include "vtbackend/layers/xmp/FileHandler.h"
#include "vtbackend/plugin/ferro.h"

#include <filesystem>
#include <stdexcept>

using namespace vidavad;

namespace vtb {

namespace {

/// Plug-ins would open it, and wait there for ever: it came with somebody's songs, and nobody writes into it.
bool IsPipeOrDevice(const UTF16String& inPath) {
    std::error_code ignored;
    return std::filesystem::is_other(filesupport::ToNativePath(inPath), ignored);
}

/// The record of the latest command, with the warnings of those before it.
void TakeErrors(ExtendedErrorInfo inErrors, ExtendedErrorInfo& ioErrors) {
    for (std::size_t i = 0; i < ioErrors.GetWarningCount(); ++i) inErrors.AddWarning(ioErrors.GetWarningText(i), false);
    ioErrors = std::move(inErrors);
}

}  // namespace

int FerroReader::Initialize(const UTF16String& inPath, ExtendedErrorInfo& outError, Settings& ioSettings,
                            void* inParentWindow, FerroReaderOpenOptions& ioOptions) {
    SetFileAside();
    outError.Clear();
    mPath = inPath;
    mIsLetGo = false;
    mTitle = filesupport::File(inPath).GetName();
    if (IsPipeOrDevice(inPath)) {
        outError.SetErrorCode(ferro::kFerroInterfaceReturnCode_CorruptOrUnsupported);
        outError.SetErrorText(
            ZString("$$$/VtBackEnd/FerroHost/PipeOrDevice=A pipe or a device cannot be opened as a media file."));
        return ferro::kFerroInterfaceReturnCode_CorruptOrUnsupported;
    }
    if (const auto result = ChooseSettings(outError, ioSettings, inParentWindow, ioOptions)) return *result;
    ioSettings.reset();
    const int result = OpenFile(outError, ioOptions.tellProgress);
    if (result == 0) ioSettings = mSettings;
    return result;
}

/// Leaves the reader without a file. The old one closes with the last metadata resource that reads from it.
void FerroReader::SetFileAside() {
    Session session;
    {
        std::lock_guard lock(mMutex);
        std::erase_if(mReplacedSessions, [](const Session& inSession) { return !inSession->IsValid(); });
        session = mOpenResult.session;
        if (session && session->IsValid()) mReplacedSessions.push_back(session);
        Reset();
    }
    ClosePictures(session);
    if (session && session->Replace()) mPlugIn->CloseSession(session);
}

/// Asks the plug-in, and the user when it wants that, what is needed to open the file, unless the caller knows.
std::optional<int> FerroReader::ChooseSettings(ExtendedErrorInfo& outError, Settings& ioSettings, void* inParentWindow,
                                               FerroReaderOpenOptions& ioOptions) {
    if (ioSettings && !ioSettings->GetPrivateSettings().GetSerialized().empty()) {
        TakeSettings(ioSettings);
        return {};
    }
    FerroPreOpenResult preOpen;
    const int result = mPlugIn->PreOpenForRead(mPath, preOpen);
    outError = preOpen.error;
    if (result != 0) return result;
    if (!preOpen.requiresUserInteraction) return {};
    if (!ioOptions.allowDialogs) {
        ioOptions.mustAsk = true;
        outError.SetErrorCode(ferro::kFerroInterfaceReturnCode_GeneralError);
        outError.SetErrorText(
            ZString("$$$/VtBackEnd/FerroHost/AllowDialogsDuringOpen=This file requires user interaction in order to "
                    "open successfully."));
        return ferro::kFerroInterfaceReturnCode_GeneralError;
    }
    ioOptions.cancelled = false;
    bool cancelled = true;
    // A plug-in without the dialog is still asked to open the file.
    if (!mPlugIn->RunImportSettingsDialog(mPath, mSettings, ioSettings, inParentWindow, cancelled)) return {};
    TakeSettings(ioSettings);
    ioOptions.privateSettings = ioSettings->GetPrivateSettings().GetSerialized();
    ioOptions.cancelled = cancelled;
    return cancelled ? std::optional(0) : std::nullopt;
}

int FerroReader::OpenFile(ExtendedErrorInfo& outError, const std::function<void(float)>& inTellProgress) {
    mSettingsToOpen = mSettings ? mSettings->Clone() : nullptr;
    if (mSettingsToOpen) mSettingsToOpen->SetMetadata({});  // which would keep the file before open
    FerroOpenResult opened;
    Settings settings;
    FerroVideoStreamInfo video;
    {
        // Before a save replaces the file or after it, not between its last look whether somebody reads it and that.
        const filesupport::File file(mPath);
        const xmp::FileLock lock(file);
        mIdentity = file.GetIdentity();
        if (const int result = OpenSession(outError, inTellProgress, opened, settings, video)) return result;
    }
    {
        const std::lock_guard lock(mMutex);
        mOpenResult = std::move(opened);  // first: whatever happens now, it is closed with the reader
    }
    TakeSettings(settings);
    KeepToldSettings();
    mOpener = utility::AsciiToUTF16(mPlugIn->GetInfo().id.AsUTF8String());
    if (mSettingsToOpen) mOpener += mSettingsToOpen->GetPrivateSettings().GetSerialized();
    mVideoFrameCount = video.frameCount;
    mVideoFormat = mRequestedVideoFormat = video.format;
    mVideoFormatDescription = video.description;
    return 0;
}

/// What the plug-in tells of how it reads the file, say which of the sounds in it, is known at the next open.
void FerroReader::KeepToldSettings() {
    const FerroPrivateSettings& told = mSettings->GetPrivateSettings();
    if (told.GetSerialized().empty()) return;
    if (!mSettingsToOpen) mSettingsToOpen = new FerroAudioFileSettings;
    mSettingsToOpen->SetPrivateSettings(told);
}

int FerroReader::OpenSession(ExtendedErrorInfo& outError, const std::function<void(float)>& inTellProgress,
                             FerroOpenResult& outOpened, Settings& outSettings, FerroVideoStreamInfo& outVideo) const {
    ExtendedErrorInfo errors;
    int formatResult = 0;
    try {
        const int openResult = mPlugIn->OpenForRead(mPath, outOpened, errors, mSettingsToOpen, inTellProgress);
        TakeErrors(errors, outError);
        if (openResult != 0) return openResult;
        // Without the session's mutex: the plug-in may read metadata that it announces here. Nobody else has the
        // session yet.
        formatResult = mPlugIn->GetVideoFormat(outOpened.session, outSettings, outVideo, &errors);
        TakeErrors(errors, outError);
    } catch (...) {
        if (outOpened.session) mPlugIn->CloseSession(outOpened.session);
        throw;
    }
    if (formatResult == 0) return 0;
    mPlugIn->CloseSession(outOpened.session);  // nobody knows how its samples are to be read
    if (outError.GetErrorText().empty())
        outError.SetErrorText(
            ZString("$$$/VtBackEnd/FerroHost/GetSettingsError=Error reading format and settings information from the "
                    "file.  This file cannot be read."));
    return formatResult;
}

void FerroReader::Quiet() {
    const Session session = GetSession();
    if (!session || session->IsClosed()) return;
    session->KeepResources();
    mPlugIn->CloseSession(session);
    ClosePictures(session);
    mIsLetGo = true;
}

int FerroReader::OpenAgain(ExtendedErrorInfo& outError, FerroOpenResult& outOpened, Settings& outSettings) const {
    FerroPreOpenResult preOpen;
    const bool areSettingsKnown = mSettingsToOpen && !mSettingsToOpen->GetPrivateSettings().GetSerialized().empty();
    if (!areSettingsKnown) mPlugIn->PreOpenForRead(mPath, preOpen);
    FerroVideoStreamInfo video;
    return OpenSession(outError, {}, outOpened, outSettings, video);
}

/// Opened with the first picture.
FerroReader::Session FerroReader::GetPictures() {
    const std::lock_guard opening(mPicturesMutex);
    const Session sound = GetSession();
    if (mPictures || !sound || sound->IsClosed()) return mPictures;
    ExtendedErrorInfo ignored;
    FerroOpenResult opened;
    Settings settings;
    // Another film may have the name by now.
    const bool isStillThere = filesupport::File(mPath).GetIdentity() == mIdentity;
    mPictures = isStillThere && OpenAgain(ignored, opened, settings) == 0 ? opened.session : sound;
    return mPictures;
}

void FerroReader::ClosePictures(const Session& inSessionOfSound) {
    Session pictures;
    {
        const std::lock_guard lock(mPicturesMutex);
        pictures.swap(mPictures);
    }
    if (pictures && pictures != inSessionOfSound) mPlugIn->CloseSession(pictures);
}

void FerroReader::ReOpenWaveFileForRead() {
    if (!mIsLetGo) return;
    ExtendedErrorInfo error;
    FerroOpenResult opened;
    Settings settings;
    if (OpenAgain(error, opened, settings) != 0)
        throw std::runtime_error("the file can't be opened again: " + utility::UTF16to8(error.GetErrorText()));
    if (settings->GetAudioFormat() != mFormat) {
        mPlugIn->CloseSession(opened.session);
        throw std::runtime_error("the file has another format now");
    }
    mIsLetGo = false;
    mIdentity = filesupport::File(mPath).GetIdentity();
    std::lock_guard lock(mMutex);
    mOpenResult = opened;
}

bool FerroReader::FollowName() {
    const filesupport::File file(mPath);
    const xmp::FileLock fileLock(file);
    const auto identity = file.GetIdentity();
    if (identity == mIdentity) return true;
    ExtendedErrorInfo ignored;
    FerroOpenResult opened;
    Settings settings;
    if (OpenAgain(ignored, opened, settings) != 0) return false;
    if (settings->GetAudioFormat() != mFormat || settings->GetSampleCount() != mSampleCount) {
        mPlugIn->CloseSession(opened.session);
        return false;
    }
    Quiet();
    mIsLetGo = false;
    mIdentity = identity;
    const std::lock_guard lock(mMutex);
    mOpenResult = opened;
    return true;
}

/// Also notes what they say of the audio: the application gets the same object, and changes it for an export while the
/// file is still read.
void FerroReader::TakeSettings(const Settings& inSettings) {
    mSettings = inSettings;
    mFormat = inSettings->GetAudioFormat();
    mSampleCount = inSettings->GetSampleCount();
    mFormatID = inSettings->GetHandlerID().formatID;
}

void FerroReader::Reset() {
    mOpenResult = {};
    mVideoFrameCount = 0;
    mRequestedDecimation = 0;
    mVideoQuality = kNormalQuality;
}

bool FerroReader::Close() {
    std::vector<Session> replaced;
    Session current;
    {
        std::lock_guard lock(mMutex);
        replaced.swap(mReplacedSessions);
        current = mOpenResult.session;
    }
    bool closed = true;
    for (const Session& session : replaced) closed &= mPlugIn->CloseSession(session);
    if (!current) return closed;
    closed &= mPlugIn->CloseSession(current);
    ClosePictures(current);
    std::lock_guard lock(mMutex);
    if (mOpenResult.session == current) Reset();
    return closed;
}

}  // namespace vtb
