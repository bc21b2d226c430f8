/// A loaded format plug-in and the commands that it takes.
#pragma once

#include "vtbackend/core/ExtendedErrorInfo.h"
#include "vtbackend/core/VideoFormat.h"
#include "vtbackend/FerroHost/FerroInfo.h"
#include "vtbackend/layers/vidavad/RefCounting.h"

#include <cstdint>
#include <functional>
#include <memory>
#include <vector>

namespace vtb {

class FerroAudioFileSettings;
class FerroSessionState;

struct FerroPreOpenResult {
    bool requiresUserInteraction = false;  // the import settings dialog must come before the open
    ExtendedErrorInfo error;
};

struct FerroOpenResult {
    boost::intrusive_ptr<FerroSessionState> session;
    std::uint32_t formatFlags = 0;  // of ferro::FormatFlag
    std::int32_t bitRate = 0;
    std::uint64_t openHint = 0;  // kept as the plug-in left it
    vidavad::UTF16String formatDescription;
};

/// The first video stream of a file.
struct FerroVideoStreamInfo {
    VideoFormat format;
    std::uint32_t frameCount = 0;
    vidavad::UTF16String description;
};

/// One module and its entry point. The module stays loaded until Shutdown or the last release.
///
/// No call into the plug-in can harm the process: what it throws and most crashes end the call with a failure. Once
/// the module is gone every command fails without a call.
///
/// Any thread may send commands; those on one session are sent by whoever holds the session's mutex. Load and Shutdown
/// are the host's.
class FerroPlugin : public vidavad::utility::RefCountedObject {
public:
    using Settings = boost::intrusive_ptr<FerroAudioFileSettings>;
    using Session = boost::intrusive_ptr<FerroSessionState>;

    /// What a plug-in says about given export settings.
    struct ExtendedExportSettingsInfo {
        bool supportedUnchanged = false;
        bool exportInfoFlag = false;
        bool lossy = true;
        std::uint64_t exportInfoNumber = 0;
        vidavad::UTF16String description;
        vidavad::UTF8String exportInfoText;
        std::uint32_t xmpHandlerId;
        std::uint32_t exportInfoValue = 0;
        std::vector<vidavad::UTF16String> allowedExtensions;
        ExtendedErrorInfo error;
        ExtendedExportSettingsInfo();
    };

    /// Null when the file is no module, or its plug-in is refused: without id or file types, for another version of the
    /// interface, or failing to start. The reason is for the trace.
    static boost::intrusive_ptr<FerroPlugin> Load(const vidavad::UTF16String& inModulePath,
                                                  vidavad::UTF8String* outReason = nullptr);
    FerroPlugin();
    ~FerroPlugin() override;
    void Shutdown();
    const FerroInfo& GetInfo() const;
    /// As its record has it: a record with another time is of another module.
    static vidavad::UTF16String GetModificationTime(const vidavad::UTF16String& inModulePath);

    /// What a return code means, in words for the user: the error record of a failed open has the code, and a text of
    /// its own only when the plug-in gave one.
    static vidavad::UTF16String GetReturnCodeText(std::int32_t inCode);

    // Reading. The int results are return codes of the interface, 0 for success.
    std::int32_t PreOpenForRead(const vidavad::UTF16String& inPath, FerroPreOpenResult& outResult) const;
    bool RunImportSettingsDialog(const vidavad::UTF16String& inPath, Settings inSettings, Settings& outSettings,
                                 void* inParentWindow, bool& outCancelled) const;
    /// inTellProgress hears from 0 to 1 how far a long open has come.
    std::int32_t OpenForRead(const vidavad::UTF16String& inPath, FerroOpenResult& outResult,
                             ExtendedErrorInfo& outError, Settings inSettings,
                             const std::function<void(float)>& inTellProgress = {}) const;
    /// Both steps of an open, OpenForRead and GetVideoFormat. A file that can't be described is closed again.
    std::int32_t Open(const vidavad::UTF16String& inPath, Settings inSettings, FerroOpenResult& outOpened,
                      Settings& outSettings, FerroVideoStreamInfo& outVideo, ExtendedErrorInfo& outError,
                      const std::function<void(float)>& inTellProgress = {});
    enum class Length { kAsBefore, kAny };
    /// The file of a session that is or was open once more, in a session of its own. False when it can't be opened, or
    /// has another format or length by now.
    bool OpenAgain(const Session& inSession, FerroOpenResult& outOpened, Length inLength = Length::kAsBefore);
    /// Delivers the opened file's whole settings, and its first video stream when it has one.
    std::int32_t GetVideoFormat(Session inSession, Settings& outSettings, FerroVideoStreamInfo& outVideo,
                                ExtendedErrorInfo* outError = nullptr);
    // A read that fails is sent again once the file could be opened again: its drive may have been away for a moment,
    // or came back new after the computer slept. What was open there stays dead, but the file is whole.
    /// outNewSampleCount is only set when the plug-in reports a new total, outReason of a failure perhaps to nothing.
    bool ReadSamples(Session inSession, std::int64_t inStart, std::int64_t inCount,
                     const std::vector<void*>& outChannels, std::int32_t inBytesPerSample, std::int64_t& outRead,
                     std::int64_t& outNewSampleCount, vidavad::UTF16String* outReason = nullptr);
    bool ReadSamplesRaw(Session inSession, std::int64_t inByteOffset, std::int64_t inByteCount, void* outBytes,
                        vidavad::UTF16String* outReason = nullptr);
    bool ReadVideoFrame(Session inSession, std::uint32_t inStream, std::uint32_t inFrame, const VideoFormat* inFormat,
                        std::uint32_t inFlags, void* outFrame, vidavad::UTF16String* outReason = nullptr);
    bool ReadMetadata(Session inSession, std::uint64_t inCookie, std::int64_t inOffset, std::int64_t inSize,
                      void* outBytes);
    void CloseAudio(Session inSession) const;
    bool Close(Session inSession) const;
    /// Closes the file and takes the session out of use, once. Waits for a call on the session that is under way.
    bool CloseSession(const Session& inSession) const;  // true also when it was closed before

    // Writing
    bool GetDefaultFormat(Settings& outSettings);
    /// True also when the plug-in cannot write the settings as they are: outSettings then are what it can write. When
    /// it refuses them, outInfo has nothing but the reason.
    bool GetExportSettingsInfo(Settings inSettings, std::uint32_t inFixFormatMode, Settings& outSettings,
                               ExtendedExportSettingsInfo& outInfo) const;
    bool RunExportSettingsDialog(Settings inSettings, Settings& outSettings, void* inParentWindow, bool inFixAll,
                                 bool& outCancelled) const;
    bool WriteStart(const vidavad::UTF16String& inPath, Settings inSettings, Session& outSession,
                    std::uint32_t& outFormatFlags, vidavad::UTF16String& outFormatDescription,
                    ExtendedErrorInfo& outError) const;
    bool WriteSamples(Session inSession, Settings inSettings, std::int64_t inStart, std::int64_t inCount,
                      const std::vector<void*>* inChannels, ExtendedErrorInfo& outError) const;
    bool WriteFinish(Session inSession, Settings inSettings, bool inAbandon, ExtendedErrorInfo& outError) const;

private:
    ExtendedErrorInfo TakeErrors(ExtendedErrorInfo inErrors, std::int32_t inResult) const;
    bool CheckRead(std::int32_t inResult, const ExtendedErrorInfo& inErrors,
                   vidavad::UTF16String* outReason = nullptr) const;
    template <class Call>
    bool Read(const Session& inSession, const Call& inCall);
    bool Revive(const Session& inSession);

    class Impl;
    std::unique_ptr<Impl> mImpl;
};

}  // namespace vtb
