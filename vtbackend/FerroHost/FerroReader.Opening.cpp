#include "vtbackend/core/ExtendedErrorInfo.h"
#include "vtbackend/FerroHost/FerroAudioFileSettings.h"
#include "vtbackend/FerroHost/FerroReaderImpl.h"
#include "vtbackend/FerroHost/FerroReaderOpenOptions.h"
#include "vtbackend/layers/vidavad/Config.h"
#include "vtbackend/layers/vidavad/FileSupport.h"
#include "vtbackend/plugin/ferro.h"

using namespace vidavad;

namespace vtb {

namespace {

/// The record of the latest command, with the warnings of those before it.
void TakeErrors(ExtendedErrorInfo inErrors, ExtendedErrorInfo& ioErrors) {
    for (std::size_t i = 0; i < ioErrors.GetWarningCount(); ++i) inErrors.AddWarning(ioErrors.GetWarningText(i), false);
    ioErrors = std::move(inErrors);
}

}  // namespace

int FerroReader::Impl::Open(const UTF16String& inPath, ExtendedErrorInfo& outError, Settings& ioSettings,
                            void* inParentWindow, FerroReaderOpenOptions& ioOptions) {
    SetFileAside();
    outError.Clear();
    mTitle = filesupport::File(inPath).GetName();
    if (const auto result = ChooseSettings(inPath, outError, ioSettings, inParentWindow, ioOptions)) return *result;
    ioSettings.reset();
    const int result = OpenFile(inPath, outError);
    if (result == 0) ioSettings = mSettings;
    return result;
}

/// Leaves the reader without a file. The old one closes with the last metadata resource that reads from it.
void FerroReader::Impl::SetFileAside() {
    Session session;
    {
        std::lock_guard lock(mMutex);
        std::erase_if(mReplacedSessions, [](const Session& inSession) { return !inSession->IsValid(); });
        session = mOpenResult.session;
        if (session && session->IsValid()) mReplacedSessions.push_back(session);
        Reset();
    }
    if (session && session->Replace()) mPlugIn->CloseSession(session);
}

/// Asks the plug-in, and the user when it wants that, what is needed to open the file, unless the caller knows.
std::optional<int> FerroReader::Impl::ChooseSettings(const UTF16String& inPath, ExtendedErrorInfo& outError,
                                                     Settings& ioSettings, void* inParentWindow,
                                                     FerroReaderOpenOptions& ioOptions) {
    if (ioSettings && !ioSettings->GetPrivateSettings().GetSerialized().empty()) {
        TakeSettings(ioSettings);
        return {};
    }
    FerroPreOpenResult preOpen;
    const int result = mPlugIn->PreOpenForRead(inPath, preOpen);
    outError = preOpen.error;
    if (result != 0) return result;
    if (!preOpen.requiresUserInteraction) return {};
    if (!ioOptions.allowDialogs) {
        outError.SetErrorCode(ferro::kFerroInterfaceReturnCode_GeneralError);
        outError.SetErrorText(
            ZString("$$$/VtBackEnd/FerroHost/AllowDialogsDuringOpen=This file requires user interaction in order to "
                    "open successfully."));
        return ferro::kFerroInterfaceReturnCode_GeneralError;
    }
    ioOptions.cancelled = false;
    bool cancelled = true;
    // A plug-in without the dialog is still asked to open the file.
    if (!mPlugIn->RunImportSettingsDialog(inPath, mSettings, ioSettings, inParentWindow, cancelled)) return {};
    TakeSettings(ioSettings);
    ioOptions.privateSettings = ioSettings->GetPrivateSettings().GetSerialized();
    ioOptions.cancelled = cancelled;
    return cancelled ? std::optional(0) : std::nullopt;
}

int FerroReader::Impl::OpenFile(const UTF16String& inPath, ExtendedErrorInfo& outError) {
    FerroOpenResult opened;
    ExtendedErrorInfo errors;
    const UTF16String privateSettings = mSettings ? mSettings->GetPrivateSettings().GetSerialized() : UTF16String();
    const int openResult = mPlugIn->OpenForRead(inPath, opened, errors, mSettings);
    TakeErrors(errors, outError);
    if (openResult != 0) return openResult;
    // Without the session's mutex: the plug-in may read metadata that it announces here. Nobody else has the session
    // yet.
    Settings settings;
    FerroVideoStreamInfo video;
    const int formatResult = mPlugIn->GetVideoFormat(opened.session, settings, video, &errors);
    TakeErrors(errors, outError);
    if (formatResult != 0) {
        mPlugIn->CloseSession(opened.session);  // nobody knows how its samples are to be read
        if (outError.GetErrorText().empty())
            outError.SetErrorText(
                ZString("$$$/VtBackEnd/FerroHost/GetSettingsError=Error reading format and settings information from "
                        "the file.  This file cannot be read."));
        return formatResult;
    }
    TakeSettings(settings);
    mOpener = utility::AsciiToUTF16(mPlugIn->GetInfo().id.AsUTF8String()) + privateSettings;
    mVideoFrameCount = video.frameCount;
    mVideoFormat = mRequestedVideoFormat = video.format;
    mVideoFormatDescription = video.description;
    std::lock_guard lock(mMutex);
    mOpenResult = opened;
    return 0;
}

/// Also notes what they say of the audio: the application gets the same object, and changes it for an export while the
/// file is still read.
void FerroReader::Impl::TakeSettings(const Settings& inSettings) {
    mSettings = inSettings;
    mFormat = inSettings->GetAudioFormat();
    mSampleCount = inSettings->GetSampleCount();
}

void FerroReader::Impl::Reset() {
    mOpenResult = {};
    mVideoFrameCount = 0;
    mRequestedDecimation = 0;
    mVideoQuality = kNormalQuality;
}

bool FerroReader::Impl::CloseAll() {
    std::vector<Session> sessions;
    {
        std::lock_guard lock(mMutex);
        sessions.swap(mReplacedSessions);
        if (mOpenResult.session) sessions.push_back(mOpenResult.session);
    }
    bool closed = true;
    for (const Session& session : sessions) {
        closed &= mPlugIn->CloseSession(session);
        std::lock_guard lock(mMutex);
        if (mOpenResult.session == session) Reset();
    }
    return closed;
}

}  // namespace vtb
