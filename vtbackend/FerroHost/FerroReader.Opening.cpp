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

}  // namespace

int FerroReader::Initialize(const UTF16String& inPath, ExtendedErrorInfo& outError, Settings& ioSettings,
                            void* inParentWindow, FerroReaderOpenOptions& ioOptions) {
    SetFileAside();
    outError.Clear();
    mPath = inPath;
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
    FerroOpenResult opened;
    Settings settings;
    FerroVideoStreamInfo video;
    {
        // Before a save replaces the file or after it, not between its last look whether somebody reads it and that.
        const xmp::FileLock lock(filesupport::File(mPath), xmp::FileLock::kRead);
        if (const int result = mPlugIn->Open(mPath, mSettings, opened, settings, video, outError, inTellProgress))
            return result;
    }
    mOpener = utility::AsciiToUTF16(mPlugIn->GetInfo().id.AsUTF8String()) +
              opened.session->GetOpening().settings->GetPrivateSettings().GetSerialized();
    {
        const std::lock_guard lock(mMutex);
        mOpenResult = std::move(opened);
    }
    TakeSettings(settings);
    mVideoFrameCount = video.frameCount;
    mVideoFormat = mRequestedVideoFormat = video.format;
    mVideoFormatDescription = video.description;
    return 0;
}

void FerroReader::Quiet() {
    const Session session = GetSession();
    if (!session || session->IsClosed()) return;
    session->KeepResources();
    mPlugIn->CloseSession(session);
    ClosePictures(session);
}

/// Opened with the first picture, which no lock waits for.
FerroReader::Session FerroReader::GetPictures() {
    Session sound;
    {
        const std::lock_guard lock(mMutex);
        sound = mOpenResult.session;
        if (mPictures || !sound || sound->IsClosed()) return mPictures;
    }
    if (!sound->GetOpening().HasItsName()) return sound;  // until its drive is back
    FerroOpenResult opened;
    if (mPlugIn->OpenAgain(sound, opened))
        opened.session->AllowOtherMetadata();
    else
        opened.session = sound;
    Session pictures;
    {
        const std::lock_guard lock(mMutex);
        if (!mPictures && mOpenResult.session == sound && !sound->IsClosed()) mPictures = opened.session;
        pictures = mPictures;
    }
    if (opened.session != pictures && opened.session != sound) mPlugIn->CloseSession(opened.session);
    return pictures;
}

void FerroReader::ClosePictures(const Session& inSessionOfSound) {
    Session pictures;
    {
        const std::lock_guard lock(mMutex);
        pictures.swap(mPictures);
    }
    if (pictures && pictures != inSessionOfSound) mPlugIn->CloseSession(pictures);
}

void FerroReader::ReOpenWaveFileForRead() {
    const Session before = GetSession();
    if (!before || !before->IsClosed()) return;
    FerroOpenResult opened;
    if (!mPlugIn->OpenAgain(before, opened, FerroPlugin::Length::kAny))  // the application may have replaced it
        throw std::runtime_error("the file can't be opened again, or has another format now");
    const std::lock_guard lock(mMutex);
    mOpenResult = std::move(opened);
}

bool FerroReader::FollowName() {
    const xmp::FileLock lock(filesupport::File(mPath), xmp::FileLock::kRead);
    const Session before = GetSession();
    FerroOpenResult opened;
    if (!before || before->GetOpening().HasItsName()) return true;
    if (!mPlugIn->OpenAgain(before, opened)) return false;
    Quiet();
    const std::lock_guard guard(mMutex);
    mOpenResult = std::move(opened);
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
