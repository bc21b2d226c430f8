/*
 * Sends a plug-in the commands for choosing export settings and for writing a file. As with
 * reading, a handler on the stack carries the arguments in and the answers out of one CallPlugIn.
 * The settings methods work without a session. WriteStart creates one, which then goes through
 * WriteSamples for each block and to WriteFinish at the end. A failed write is reported to the
 * caller and not repeated.
 */
#include "vtbackend/FerroHost/FerroPlugin.h"
#include "vtbackend/FerroHost/FerroFormatHandler.h"
#include "vtbackend/FerroHost/FerroInterfaceValues.h"
#include "vtbackend/FerroHost/FerroPluginImpl.h"
#include "vtbackend/FerroHost/FerroSessionState.h"

#include <optional>

using namespace vidavad;
using namespace ferro;

namespace vtb {

namespace {

constexpr std::uint64_t kFixAllMask = 7;

// Gathers the answer from two places: the setters here fill mInfo, while other values arrive
// through the format interface and stay in mFormat until GetInfo joins them.
class FerroGetExportSettingsInfoHandler final : public FerroHandler<FerroGetExportSettingsInfoInterface> {
public:
    FerroGetExportSettingsInfoHandler(const FerroPlugin::Settings& inSettings, std::uint32_t inFixFormatMode)
        : mFormat(inSettings), mFixFormatMode(inFixFormatMode) {}
    FerroPlugin::Settings GetSettings() { return mFormat.GetSettings(); }
    FerroPlugin::ExtendedExportSettingsInfo GetInfo();

    FerroFormatInterface* GetFormatInterface() override { return &mFormat; }
    std::uint32_t GetFixFormatMode() override { return mFixFormatMode; }
    void SetExportInfoNumber(std::uint64_t inNumber) override { mInfo.exportInfoNumber = inNumber; }
    std::uint64_t GetExportInfoNumber() override { return mInfo.exportInfoNumber; }
    void SetExportInfoFlag(bool inFlag) override { mInfo.exportInfoFlag = inFlag; }
    bool GetExportInfoFlag() override { return mInfo.exportInfoFlag; }
    void SetLossy(bool inLossy) override { mInfo.lossy = inLossy; }
    bool GetLossy() override { return mInfo.lossy; }
    void SetExportInfoDescription(const char16_t* inText) override { mInfo.description = TextOrEmpty(inText); }
    const char16_t* GetExportInfoDescription() override { return mInfo.description.c_str(); }

private:
    FerroFormatHandler mFormat;
    const std::uint32_t mFixFormatMode;
    FerroPlugin::ExtendedExportSettingsInfo mInfo;
};

// To be called after the command, when both parts are filled. It returns a copy that holds the
// extensions as strings of its own, so it can outlive the handler. supportedUnchanged is not known
// here; GetExportSettingsInfo sets it from the result code.
FerroPlugin::ExtendedExportSettingsInfo FerroGetExportSettingsInfoHandler::GetInfo() {
    FerroPlugin::ExtendedExportSettingsInfo info = mInfo;
    info.exportInfoText = mFormat.GetExportInfoText();
    info.xmpHandlerId = mFormat.GetXmpHandlerId();
    info.exportInfoValue = mFormat.GetExportInfoValue();
    info.allowedExtensions = WidenTexts(mFormat.GetAllowedExtensions());
    info.error = GetErrors();
    return info;
}

class FerroRunExportSettingsDialogHandler final : public FerroHandler<FerroRunExportSettingsDialogInterface> {
public:
    // The plug-in sees the choice as a mask: 7 when inFixAll is set, otherwise 0.
    FerroRunExportSettingsDialogHandler(const FerroPlugin::Settings& inSettings, void* inParentWindow, bool inFixAll)
        : mFormat(inSettings), mParentWindow(inParentWindow), mFixFormatMask(inFixAll ? kFixAllMask : 0) {}
    FerroPlugin::Settings GetSettings() { return mFormat.GetSettings(); }

    FerroFormatInterface* GetFormatInterface() override { return &mFormat; }
    void* GetParentWindow() override { return mParentWindow; }
    void SetCancelled(bool inCancelled) override { mCancelled = inCancelled; }
    bool GetCancelled() override { return mCancelled; }
    std::uint64_t GetFixFormatMask() override { return mFixFormatMask; }

private:
    FerroFormatHandler mFormat;
    void* const mParentWindow;
    const std::uint64_t mFixFormatMask;
    bool mCancelled = false;
};

// Creates the session before the command, so that the plug-in can store its data while it starts.
// WriteStart hands the session on only after success; otherwise it is released with the handler.
class FerroWriteStartHandler final : public FerroFileHandler<FerroWriteStartInterface> {
public:
    FerroWriteStartHandler(const UTF16String& inPath, const FerroPlugin::Settings& inSettings)
        : FerroFileHandler(inPath), mFormat(inSettings), mSession(new FerroSessionState(nullptr)) {}
    const FerroPlugin::Session& GetSession() const { return mSession; }

    FerroFormatInterface* GetFormatInterface() override { return &mFormat; }
    void SetFormatFlags(std::uint32_t inFlags) override { mFormatFlags = inFlags; }
    std::uint32_t GetFormatFlags() override { return mFormatFlags; }
    void SetFormatDescription(const char16_t* inText) override { mFormatDescription = TextOrEmpty(inText); }
    // Valid until the description is set again or the handler ends.
    const char16_t* GetFormatDescription() override { return mFormatDescription.c_str(); }
    void SetSessionData(void* inData) override { mSession->SetSessionData(inData); }
    void* GetSessionData() override { return mSession->GetSessionData(); }

private:
    FerroFormatHandler mFormat;
    const FerroPlugin::Session mSession;
    std::uint32_t mFormatFlags = 0;
    UTF16String mFormatDescription;
};

class FerroWriteSamplesHandler final : public FerroHandler<FerroWriteSamplesInterface> {
public:
    FerroWriteSamplesHandler(std::int64_t inStart, std::int64_t inCount, const std::vector<void*>& inChannels,
                             const FerroPlugin::Settings& inSettings)
        : mStart(inStart), mCount(inCount), mChannels(inChannels), mSettings(inSettings) {}

    std::int64_t GetStartSample() override { return mStart; }
    std::int64_t GetSampleCount() override { return mCount; }
    void* GetChannelBuffer(std::int32_t inChannel) override { return ChannelBuffer(mChannels, inChannel); }
    FerroFormatInterface* GetFormatInterface() override {
        // Built at the first request and then reused, so a plug-in that asks several times during
        // one block gets the same object, with whatever it has changed in it.
        if (!mFormat) mFormat.emplace(mSettings);
        return &*mFormat;
    }

private:
    const std::int64_t mStart, mCount;
    const std::vector<void*>& mChannels;
    // A reference is enough, as the settings belong to WriteSamples, which outlives the handler.
    // The format may be built from them at any moment of the command.
    const FerroPlugin::Settings& mSettings;
    std::optional<FerroFormatHandler> mFormat;  // only made for plug-ins that ask: it copies all metadata
};

// Ends both a complete and an abandoned file; the plug-in learns which from GetAbandoned.
class FerroWriteFinishHandler final : public FerroHandler<FerroWriteFinishInterface> {
public:
    FerroWriteFinishHandler(bool inAbandoned, const FerroPlugin::Settings& inSettings)
        : mAbandoned(inAbandoned), mFormat(inSettings) {}

    bool GetAbandoned() override { return mAbandoned; }
    FerroFormatInterface* GetFormatInterface() override { return &mFormat; }

private:
    const bool mAbandoned;
    FerroFormatHandler mFormat;
};

}  // namespace

// Needs no file or session: the plug-in fills a format that starts without settings. On false
// outSettings is not touched.
bool FerroPlugin::GetDefaultFormat(Settings& outSettings) {
    if (!mImpl->IsLoaded()) return false;
    FerroGetDefaultFormatHandler handler({}, this);
    const std::int32_t result = mImpl->CallPlugIn(kFerroInterfaceCommand_GetDefaultFormat, {}, handler);
    if (result != kFerroInterfaceReturnCode_Success) return false;
    outSettings = handler.GetSettings();
    // Marks the settings as this plug-in's. Unlike GetVideoFormat, this does not keep a formatID
    // that the plug-in may have set.
    outSettings->SetHandlerID({GetInfo().id, {}});
    return true;
}

// Asks whether the plug-in can write with inSettings. It may accept them as they are or adjust
// them, and both give true; supportedUnchanged tells which, and outSettings holds the settings to
// use.
bool FerroPlugin::GetExportSettingsInfo(Settings inSettings, std::uint32_t inFixFormatMode, Settings& outSettings,
                                        ExtendedExportSettingsInfo& outInfo) const {
    outInfo = {};
    if (!mImpl->IsLoaded()) return false;
    FerroGetExportSettingsInfoHandler handler(inSettings, inFixFormatMode);
    const std::int32_t result = mImpl->CallPlugIn(kFerroInterfaceCommand_GetExportSettingsInfo, {}, handler);
    const bool unchanged = result == kFerroInterfaceReturnCode_Success;
    // SettingsAdjusted is an answer and not an error, so only other codes fail. In that case
    // outInfo carries nothing but the error, and outSettings stays as it was.
    if (!unchanged && result != kFerroInterfaceReturnCode_SettingsAdjusted) {
        outInfo.error = TakeErrors(handler.GetInfo().error, result);
        return false;
    }
    outSettings = handler.GetSettings();
    // The error record is taken as the plug-in left it, without TakeErrors, which would turn the
    // code for adjusted settings into an error.
    outInfo = handler.GetInfo();
    outInfo.supportedUnchanged = unchanged;
    return true;
}

// True means that the dialog ran, not that the user agreed: outCancelled must be checked before
// outSettings is used.
bool FerroPlugin::RunExportSettingsDialog(Settings inSettings, Settings& outSettings, void* inParentWindow,
                                          bool inFixAll, bool& outCancelled) const {
    if (!mImpl->IsLoaded()) return false;
    FerroRunExportSettingsDialogHandler handler(inSettings, inParentWindow, inFixAll);
    const std::int32_t result = mImpl->CallPlugIn(kFerroInterfaceCommand_RunExportSettingsDialog, {}, handler);
    if (result != kFerroInterfaceReturnCode_Success) return false;
    outSettings = handler.GetSettings();
    outCancelled = handler.GetCancelled();
    return true;
}

bool FerroPlugin::WriteStart(const UTF16String& inPath, Settings inSettings, Session& outSession,
                             std::uint32_t& outFormatFlags, UTF16String& outFormatDescription,
                             ExtendedErrorInfo& outError) const {
    FerroWriteStartHandler handler(inPath, inSettings);
    const std::int32_t result = mImpl->CallPlugIn(kFerroInterfaceCommand_WriteStart, {}, handler);
    // Filled before the result is tested, so warnings reach the caller after a success too.
    outError = TakeErrors(handler.GetErrors(), result);
    if (result != kFerroInterfaceReturnCode_Success) return false;
    // The caller's copy of the pointer keeps the session alive when the handler goes. After a
    // failure the session, flags and description are not written, so there is nothing to close.
    outSession = handler.GetSession();
    outFormatFlags = handler.GetFormatFlags();
    outFormatDescription = handler.GetFormatDescription();
    return true;
}

// Writes one block, from inStart on for inCount samples. inChannels is a pointer but must not be
// null. The plug-in gets null for a channel number outside the vector.
bool FerroPlugin::WriteSamples(Session inSession, Settings inSettings, std::int64_t inStart, std::int64_t inCount,
                               const std::vector<void*>* inChannels, ExtendedErrorInfo& outError) const {
    FerroWriteSamplesHandler handler(inStart, inCount, *inChannels, inSettings);
    const std::int32_t result = mImpl->CallPlugIn(kFerroInterfaceCommand_WriteSamples, inSession, handler);
    outError = TakeErrors(handler.GetErrors(), result);
    return result == kFerroInterfaceReturnCode_Success;
}

// Tells the plug-in that no more samples follow. The session is neither closed nor invalidated
// here; that is the work of CloseSession.
bool FerroPlugin::WriteFinish(Session inSession, Settings inSettings, bool inAbandon,
                              ExtendedErrorInfo& outError) const {
    FerroWriteFinishHandler handler(inAbandon, inSettings);
    const std::int32_t result = mImpl->CallPlugIn(kFerroInterfaceCommand_WriteFinish, inSession, handler);
    outError = TakeErrors(handler.GetErrors(), result);
    return result == kFerroInterfaceReturnCode_Success;
}

}  // namespace vtb
