/*
 * Sends a plug-in the commands for examining, opening, reading and closing a file. For a command
 * with arguments, a handler object on the stack carries them in and takes the answers back while
 * mImpl->CallPlugIn runs. Open joins OpenForRead and GetVideoFormat and records in the session how
 * the file was opened. The read methods go through Read, which after a failure may reopen the file
 * by that record and repeat the call once. They expect the caller to hold the session's mutex,
 * whereas CloseSession takes it itself.
 */
#include "vtbackend/FerroHost/FerroPlugin.h"
#include "vtbackend/FerroHost/FerroAudioFileSettings.h"
#include "vtbackend/FerroHost/FerroFormatHandler.h"
#include "vtbackend/FerroHost/FerroInterfaceValues.h"
#include "vtbackend/FerroHost/FerroPluginImpl.h"
#include "vtbackend/FerroHost/FerroSessionState.h"
#include "vtbackend/layers/vidavad/Clock.h"
#include "vtbackend/layers/vidavad/Config.h"
#include "vtbackend/layers/vidavad/Debug.h"

#include <mutex>
#include <optional>

using namespace vidavad;
using namespace ferro;

namespace vtb {

namespace {

// Stays in the result when the plug-in sets no hint of its own.
constexpr std::uint64_t kDefaultOpenHint = 0x100000;

class FerroPreOpenForReadHandler final : public FerroFileHandler<FerroPreOpenInterface> {
public:
    explicit FerroPreOpenForReadHandler(const UTF16String& inPath) : FerroFileHandler(inPath) {}

    void SetRequiresUserInteraction(bool inRequired) override { mRequired = inRequired; }
    bool GetRequiresUserInteraction() override { return mRequired; }

private:
    bool mRequired = false;
};

// The settings pass through mFormat in both directions: it is built from those of the caller, and
// GetSettings gives what it holds after the dialog.
class FerroRunImportSettingsDialogHandler final : public FerroFileHandler<FerroRunImportSettingsDialogInterface> {
public:
    FerroRunImportSettingsDialogHandler(const UTF16String& inPath, const FerroPlugin::Settings& inSettings,
                                        void* inParentWindow)
        : FerroFileHandler(inPath), mFormat(inSettings), mParentWindow(inParentWindow) {}
    FerroPlugin::Settings GetSettings() { return mFormat.GetSettings(); }

    FerroFormatInterface* GetFormatInterface() override { return &mFormat; }
    void* GetParentWindow() override { return mParentWindow; }
    void SetCancelled(bool inCancelled) override { mCancelled = inCancelled; }
    bool GetCancelled() override { return mCancelled; }

private:
    FerroFormatHandler mFormat;
    void* const mParentWindow;
    bool mCancelled = false;
};

// Collects what the plug-in tells while it opens a file. The session exists before the command
// starts, so SetSessionData has a place for the plug-in's pointer at once. When the open fails,
// TakeResult is not called and the result goes away with the handler.
class FerroOpenHandler final : public FerroFileHandler<FerroOpenInterface> {
public:
    FerroOpenHandler(const UTF16String& inPath, const FerroPlugin::Settings& inSettings,
                     const std::function<void(float)>& inTellProgress)
        : FerroFileHandler(inPath), mFormat(inSettings), mTellProgress(inTellProgress) {
        mResult.session = new FerroSessionState(nullptr);
        mResult.openHint = kDefaultOpenHint;
    }
    // Moves the result out, so the session getters and setters must not be used afterwards. The
    // errors are not part of it and can still be fetched.
    FerroOpenResult TakeResult() { return std::move(mResult); }

    FerroFormatInterface* GetFormatInterface() override { return &mFormat; }
    void SetSessionData(void* inData) override { mResult.session->SetSessionData(inData); }
    void* GetSessionData() override { return mResult.session->GetSessionData(); }
    void SetFormatFlags(std::uint32_t inFlags) override { mResult.formatFlags = inFlags; }
    std::uint32_t GetFormatFlags() override { return mResult.formatFlags; }
    void SetFormatDescription(const char16_t* inText) override { mResult.formatDescription = TextOrEmpty(inText); }
    // The pointer refers to the handler's own string, so it holds only until the next
    // SetFormatDescription or the end of the command.
    const char16_t* GetFormatDescription() override { return mResult.formatDescription.c_str(); }
    void SetBitRate(std::int32_t inRate) override { mResult.bitRate = inRate; }
    std::int32_t GetBitRate() override { return mResult.bitRate; }
    void SetOpenHint(std::uint64_t inHint) override { mResult.openHint = inHint; }
    std::uint64_t GetOpenHint() override { return mResult.openHint; }
    void SetProgress(float inPart) override {
        if (mTellProgress) mTellProgress(inPart);
    }

private:
    FerroFormatHandler mFormat;
    // A reference, not a copy: the caller's function must outlive the handler, as it does in
    // OpenForRead.
    const std::function<void(float)>& mTellProgress;
    FerroOpenResult mResult;
};

// Describes one block of samples to the plug-in and keeps its answer about how many it delivered.
// The channel vector is held by reference and must outlive the command.
class FerroReadHandler final : public FerroHandler<FerroReadSamplesInterface> {
public:
    FerroReadHandler(std::int64_t inStart, std::int64_t inCount, const std::vector<void*>& inChannels,
                     std::int32_t inBytesPerSample)
        : mStart(inStart),
          mCount(inCount),
          mChannels(inChannels),
          mBufferSize(inBytesPerSample * inCount),
          mSamplesRead(inCount) {}
    std::int64_t GetSamplesRead() const { return mSamplesRead; }
    const std::optional<std::int64_t>& GetNewSampleCount() const { return mNewSampleCount; }

    std::int64_t GetStartSample() override { return mStart; }
    std::int64_t GetSampleCount() override { return mCount; }
    void* GetChannelBuffer(std::int32_t inChannel) override { return ChannelBuffer(mChannels, inChannel); }
    std::int64_t GetBufferSize() override { return mBufferSize; }
    void SetSamplesRead(std::int64_t inCount) override { mSamplesRead = inCount; }
    void SetNewSampleCount(std::int64_t inCount) override { mNewSampleCount = inCount; }

private:
    const std::int64_t mStart, mCount;
    const std::vector<void*>& mChannels;
    const std::int64_t mBufferSize;
    std::int64_t mSamplesRead;
    // Empty until the plug-in reports a count, so that a reported 0 differs from no report at all.
    std::optional<std::int64_t> mNewSampleCount;
};

// Has no setter for a count, so a raw read can only succeed or fail as a whole for the caller.
class FerroReadRawHandler final : public FerroHandler<FerroReadSamplesRawInterface> {
public:
    FerroReadRawHandler(std::int64_t inOffset, std::int64_t inCount, void* outBytes)
        : mOffset(inOffset), mCount(inCount), mBytes(outBytes) {}

    std::int64_t GetByteOffset() override { return mOffset; }
    std::int64_t GetByteCount() override { return mCount; }
    void* GetBuffer() override { return mBytes; }

private:
    const std::int64_t mOffset, mCount;
    void* const mBytes;
};

class FerroReadVideoFrameHandler final : public FerroHandler<FerroReadVideoFrameInterface> {
public:
    FerroReadVideoFrameHandler(std::uint32_t inStream, std::uint32_t inFrame, const VideoFormat* inFormat,
                               std::uint32_t inFlags, void* outFrame)
        : mStream(inStream), mFrame(inFrame), mFormat(inFormat), mFlags(inFlags), mDestination(outFrame) {}

    std::uint32_t GetFrameNumber() override { return mFrame; }
    std::uint32_t GetStreamIndex() override { return mStream; }
    FerroVideoFormatInterface* GetVideoFormatInterface() override { return &mFormat; }
    std::uint32_t GetFrameFlags() override { return mFlags; }
    void* GetDestination() override { return mDestination; }

private:
    const std::uint32_t mStream, mFrame;
    FerroVideoFormatHandler mFormat;
    const std::uint32_t mFlags;
    void* const mDestination;
};

// The cookie is passed back unchanged: only the plug-in knows which item it denotes.
class FerroReadMetadataHandler final : public FerroHandler<FerroReadMetadataInterface> {
public:
    FerroReadMetadataHandler(std::uint64_t inCookie, std::int64_t inOffset, std::int64_t inSize, void* outBytes)
        : mCookie(inCookie), mOffset(inOffset), mSize(inSize), mBytes(outBytes) {}

    std::uint64_t GetResourceCookie() override { return mCookie; }
    std::int64_t GetOffset() override { return mOffset; }
    std::int64_t GetSize() override { return mSize; }
    void* GetBuffer() override { return mBytes; }

private:
    const std::uint64_t mCookie;
    const std::int64_t mOffset, mSize;
    void* const mBytes;
};

}  // namespace

/// What the plug-in said during a command, with something to report of a failure when it said nothing.
ExtendedErrorInfo FerroPlugin::TakeErrors(ExtendedErrorInfo inErrors, std::int32_t inResult) const {
    // Set on success too, since a record without an error may still carry warnings that need a
    // source.
    inErrors.SetHandlerID(GetInfo().id);
    if (inResult == kFerroInterfaceReturnCode_Success) return inErrors;
    // Added to the flags that are there, so the others survive.
    if (!inErrors.HasError()) inErrors.SetFlags(inErrors.GetFlags() | ExtendedErrorInfo::kFlag_Error);
    // The plug-in's own code wins. With a result of 5, a record with code 0 gets 5, while one with
    // code 12 keeps 12.
    if (inErrors.GetErrorCode() == 0) inErrors.SetErrorCode(inResult);
    return inErrors;
}

/// Of a read. Not everybody who reads can pass on what the plug-in said.
bool FerroPlugin::CheckRead(std::int32_t inResult, const ExtendedErrorInfo& inErrors, UTF16String* outReason) const {
    static debug::TraceSite trace("FerroPlugin", 5);
    if (inResult == kFerroInterfaceReturnCode_Success) return true;
    // Written on failure only. After a read that succeeded at the second try it may still hold the
    // text of the first, so it means something only when the read returned false.
    if (outReason) *outReason = inErrors.GetErrorText();
    // Enabled is asked before the text is converted, which spares the work when nobody traces.
    if (!inErrors.GetErrorText().empty() && trace.Enabled())
        trace.Write("A read failed: " + utility::UTF16to8(inErrors.GetErrorText()));
    return false;
}

/// With the session's mutex held.
template <class Call>
bool FerroPlugin::Read(const Session& inSession, const Call& inCall) {
    // inCall runs at most twice. Without a session the first call is still made, but there is
    // nothing to reopen.
    if (inCall()) return true;
    if (!inSession || !inSession->IsThereAgain()) return false;
    constexpr std::uint32_t kMillisecondsBetweenTries = 1000;
    // Revive renews the very session object that inCall has captured, so the same call can be
    // repeated as it is. When Revive fails, inCall is not run again.
    const bool hasHelped = Revive(inSession) && inCall();
    // Also reached when the file could be reopened but the repeated call failed. The next try is
    // then put one second ahead.
    if (!hasHelped) inSession->SetNextTry(threads::Clock::After(kMillisecondsBetweenTries));
    return hasHelped;
}

/// The session goes on with the file as it was just opened, and so do all who have it.
bool FerroPlugin::Revive(const Session& inSession) {
    FerroOpenResult opened;
    // The file is opened anew before the old state is closed, so a failure here leaves the session
    // as it was.
    if (!OpenAgain(inSession, opened)) return false;
    // Close and not CloseSession: that would lock the mutex which the caller already holds, and
    // invalidate the session that is to go on. opened.session is not closed either, because
    // inSession continues with what it opened.
    Close(inSession);
    inSession->GoOnWith(*opened.session);
    return true;
}

std::int32_t FerroPlugin::PreOpenForRead(const UTF16String& inPath, FerroPreOpenResult& outResult) const {
    // Cleared first, so that no early return leaves an answer from an earlier file.
    outResult = {};
    if (!mImpl->IsLoaded()) return kFerroInterfaceReturnCode_GeneralError;
    FerroPreOpenForReadHandler handler(inPath);
    const std::int32_t result = mImpl->CallPlugIn(kFerroInterfaceCommand_PreOpenForRead, {}, handler);
    outResult.error = TakeErrors(handler.GetErrors(), result);
    if (result == kFerroInterfaceReturnCode_Success)
        outResult.requiresUserInteraction = handler.GetRequiresUserInteraction();
    return result;
}

// A cancelled dialog is no failure: when the plug-in returns success, the result is true and
// outCancelled tells the difference. On false, outSettings and outCancelled are left untouched.
bool FerroPlugin::RunImportSettingsDialog(const UTF16String& inPath, Settings inSettings, Settings& outSettings,
                                          void* inParentWindow, bool& outCancelled) const {
    if (!mImpl->IsLoaded()) return false;
    FerroRunImportSettingsDialogHandler handler(inPath, inSettings, inParentWindow);
    const std::int32_t result = mImpl->CallPlugIn(kFerroInterfaceCommand_RunImportSettingsDialog, {}, handler);
    if (result != kFerroInterfaceReturnCode_Success) return false;
    outSettings = handler.GetSettings();
    outCancelled = handler.GetCancelled();
    return true;
}

std::int32_t FerroPlugin::OpenForRead(const UTF16String& inPath, FerroOpenResult& outResult,
                                      ExtendedErrorInfo& outError, Settings inSettings,
                                      const std::function<void(float)>& inTellProgress) const {
    FerroOpenHandler handler(inPath, inSettings, inTellProgress);
    const std::int32_t result = mImpl->CallPlugIn(kFerroInterfaceCommand_OpenForRead, {}, handler);
    // Should TakeErrors throw, the session is already in outResult, where the handler in Open
    // finds and closes it. After a failure outResult keeps what the caller had in it.
    if (result == kFerroInterfaceReturnCode_Success) outResult = handler.TakeResult();  // first: the caller closes it
    outError = TakeErrors(handler.GetErrors(), result);
    return result;
}

std::int32_t FerroPlugin::GetVideoFormat(Session inSession, Settings& outSettings, FerroVideoStreamInfo& outVideo,
                                         ExtendedErrorInfo* outError) {
    if (!mImpl->IsLoaded()) return kFerroInterfaceReturnCode_GeneralError;
    // Starts from no settings: the plug-in describes the open file through the handler, which also
    // gets the plug-in and the session.
    FerroFormatHandler handler({}, this, inSession);
    const std::int32_t result = mImpl->CallPlugIn(kFerroInterfaceCommand_GetVideoFormat, inSession, handler);
    if (outError) *outError = TakeErrors(handler.GetErrors(), result);
    if (result != kFerroInterfaceReturnCode_Success) return result;
    outSettings = handler.GetSettings();
    // The handler id is replaced by this plug-in's own, while the formatID that the plug-in chose
    // is kept.
    outSettings->SetHandlerID({GetInfo().id, outSettings->GetHandlerID().formatID});
    const auto& streams = handler.GetVideoFormat().GetStreams();
    // Only stream 0 is reported. For a file without video outVideo stays as the caller set it, so
    // it should be initialised before the call.
    if (!streams.empty()) outVideo = {streams[0].format, streams[0].frameCount, streams[0].description};
    return result;
}

// Opens the file and asks for its format, and succeeds only when both commands do. On success the
// caller owns an open session and must close it with CloseSession; on failure or an exception it
// has been closed here. Warnings of both commands end up in outError, along with those it held on
// entry.
std::int32_t FerroPlugin::Open(const UTF16String& inPath, Settings inSettings, FerroOpenResult& outOpened,
                               Settings& outSettings, FerroVideoStreamInfo& outVideo, ExtendedErrorInfo& outError,
                               const std::function<void(float)>& inTellProgress) {
    // The record of the latest command, with the warnings of those before it.
    const auto takeErrors = [&](ExtendedErrorInfo inErrors) {
        // Runs before outError is replaced, since the older warnings are read from it. If the open
        // gave warning A and the format query gives B, both are in the final record.
        for (std::size_t i = 0; i < outError.GetWarningCount(); ++i)
            inErrors.AddWarning(outError.GetWarningText(i), false);
        outError = std::move(inErrors);
    };
    // A clone, because the metadata and perhaps the private settings are changed below, and the
    // caller's object must not change with them. Identity and mark are taken before the plug-in
    // touches the file.
    FerroOpening opening{inPath, inSettings ? inSettings->Clone() : Settings(new FerroAudioFileSettings),
                         filesupport::File(inPath).GetIdentity(), afs::FileMark::Of(inPath)};
    opening.settings->SetMetadata({});  // which would keep the file that they come from open
    ExtendedErrorInfo errors;
    int formatResult = 0;
    try {
        const int openResult = OpenForRead(inPath, outOpened, errors, opening.settings, inTellProgress);
        takeErrors(errors);
        if (openResult != 0) return openResult;
        // Without the session's mutex: the plug-in may read metadata that it announces here. Nobody else has the
        // session yet.
        formatResult = GetVideoFormat(outOpened.session, outSettings, outVideo, &errors);
        takeErrors(errors);
    } catch (...) {
        // The session is null when the exception came before OpenForRead had stored its result.
        if (outOpened.session) CloseSession(outOpened.session);
        throw;
    }
    if (formatResult != 0) {
        CloseSession(outOpened.session);  // nobody knows how its samples are to be read
        if (outError.GetErrorText().empty())
            outError.SetErrorText(
                ZString("$$$/VtBackEnd/FerroHost/GetSettingsError=Error reading format and settings information from "
                        "the file.  This file cannot be read."));
        return formatResult;
    }
    // Format and length are kept as the measure by which OpenAgain decides whether a reopened file
    // is still the same to its readers.
    opening.format = outSettings->GetAudioFormat();
    opening.sampleCount = outSettings->GetSampleCount();
    // What the plug-in tells of how it reads the file, say which of the sounds in it, is known at the next open.
    const FerroPrivateSettings& told = outSettings->GetPrivateSettings();
    // When the plug-in told nothing, the private settings that came with inSettings stay in place.
    if (!told.GetSerialized().empty()) opening.settings->SetPrivateSettings(told);
    // Done last, so only a session that was opened completely carries a record to reopen from.
    outOpened.session->GetOpening() = std::move(opening);
    return 0;
}

// Repeats an earlier open from the record in inSession and checks that the file still fits. On
// true the caller gets a second open session in outOpened; on false none is left open. inSession
// itself is not changed.
bool FerroPlugin::OpenAgain(const Session& inSession, FerroOpenResult& outOpened, Length inLength) {
    const FerroOpening& before = inSession->GetOpening();
    FerroPreOpenResult preOpen;
    // Private settings already say how to read the file, so the pre-open is needed only without
    // them. Its result is not looked at: the open below decides.
    if (before.settings->GetPrivateSettings().GetSerialized().empty()) PreOpenForRead(before.path, preOpen);
    Settings settings;
    FerroVideoStreamInfo video;
    ExtendedErrorInfo ignored;
    // Open closes its own session when it fails, so nothing needs closing here.
    if (Open(before.path, before.settings, outOpened, settings, video, ignored) != 0) return false;
    const FerroOpening& now = outOpened.session->GetOpening();
    // The format must match in any case, because readers of the session go on with the one they
    // know. The length may differ only with kAny: a file that grew from 48000 to 50000 samples is
    // accepted then, and otherwise closed again.
    if (now.format == before.format && (inLength == Length::kAny || now.sampleCount == before.sampleCount)) return true;
    CloseSession(outOpened.session);
    return false;
}

// outRead may be smaller than inCount when the plug-in reports fewer samples, and is 0 after a
// failure. outNewSampleCount is written only when the plug-in reports a new length, so the caller
// must give it a value beforehand.
bool FerroPlugin::ReadSamples(Session inSession, std::int64_t inStart, std::int64_t inCount,
                              const std::vector<void*>& outChannels, std::int32_t inBytesPerSample,
                              std::int64_t& outRead, std::int64_t& outNewSampleCount, UTF16String* outReason) {
    return Read(inSession, [&] {
        // Made inside the lambda, so that a repeated call starts with fresh counts and errors
        // instead of those from the failed try.
        FerroReadHandler handler(inStart, inCount, outChannels, inBytesPerSample);
        const std::int32_t result = mImpl->CallPlugIn(kFerroInterfaceCommand_ReadSamples, inSession, handler);
        const bool succeeded = CheckRead(result, handler.GetErrors(), outReason);
        outRead = succeeded ? handler.GetSamplesRead() : 0;
        if (succeeded && handler.GetNewSampleCount()) outNewSampleCount = *handler.GetNewSampleCount();
        return succeeded;
    });
}

bool FerroPlugin::ReadSamplesRaw(Session inSession, std::int64_t inByteOffset, std::int64_t inByteCount, void* outBytes,
                                 UTF16String* outReason) {
    return Read(inSession, [&] {
        FerroReadRawHandler handler(inByteOffset, inByteCount, outBytes);
        const std::int32_t result = mImpl->CallPlugIn(kFerroInterfaceCommand_ReadSamplesRaw, inSession, handler);
        return CheckRead(result, handler.GetErrors(), outReason);
    });
}

bool FerroPlugin::ReadVideoFrame(Session inSession, std::uint32_t inStream, std::uint32_t inFrame,
                                 const VideoFormat* inFormat, std::uint32_t inFlags, void* outFrame,
                                 UTF16String* outReason) {
    return Read(inSession, [&] {
        FerroReadVideoFrameHandler handler(inStream, inFrame, inFormat, inFlags, outFrame);
        const std::int32_t result = mImpl->CallPlugIn(kFerroInterfaceCommand_ReadVideoFrame, inSession, handler);
        return CheckRead(result, handler.GetErrors(), outReason);
    });
}

// Serves FerroMetadataResource, which holds the session's mutex around it. The caller gets no
// reason for a failure; its text goes to the trace only.
bool FerroPlugin::ReadMetadata(Session inSession, std::uint64_t inCookie, std::int64_t inOffset, std::int64_t inSize,
                               void* outBytes) {
    return Read(inSession, [&] {
        // Inside the lambda, so it is asked again after Revive, which may have changed the
        // session. A session with other metadata fails here before the old cookie reaches the
        // plug-in.
        if (inSession && inSession->HasOtherMetadata()) return false;
        FerroReadMetadataHandler handler(inCookie, inOffset, inSize, outBytes);
        const std::int32_t result = mImpl->CallPlugIn(kFerroInterfaceCommand_ReadMetadata, inSession, handler);
        return CheckRead(result, handler.GetErrors());
    });
}

// Leaves the session valid and does not take its mutex; CloseSession is still needed to end it.
void FerroPlugin::CloseAudio(Session inSession) const {
    mImpl->CallPlugIn(kFerroInterfaceCommand_CloseAudio, inSession);
}

/// The plug-in frees the session data, so nobody may get through to it any more once the mutex is released.
bool FerroPlugin::CloseSession(const Session& inSession) const {
    const std::lock_guard lock(inSession->GetMutex());
    // A second close does not reach the plug-in and counts as success, so several owners may call
    // this. The session must not be null.
    if (inSession->IsClosed()) return true;
    const bool isClosed = Close(inSession);
    // Done even when the plug-in reports a failure, and before the mutex is released: a metadata
    // read that waits for it then finds IsValid false.
    inSession->Invalidate();
    return isClosed;
}

// Sends the bare command, without locking or invalidating. Revive needs it in this form, since its
// session lives on.
bool FerroPlugin::Close(Session inSession) const {
    return mImpl->CallPlugIn(kFerroInterfaceCommand_Close, inSession) == kFerroInterfaceReturnCode_Success;
}

}  // namespace vtb
