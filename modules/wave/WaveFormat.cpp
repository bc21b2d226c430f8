/// The format plug-in for WAVE and RF64 files.
#include "ReadSession.h"
#include "vtbackend/plugin/ferro.h"
#include "WriteSession.h"

#include <memory>

using namespace ferro;
using namespace wave_format;

namespace {

/// By this id the engine finds the handler of WAVE files; see vtcore::utility::GetNativeHandlerID.
constexpr const char* kHandlerId = "5635E6F2-895E-4880-80AB-59E08754FB55";
// The first letter is in the highest byte, unlike in the chunk ids that ReadId builds.
constexpr std::uint32_t kXmpHandlerId = 0x57415620;  // "WAV "

std::int32_t GetInfo(FerroGetFerroInfoInterface& outInfo) {
    FerroStringListOwner extensions;
    for (const char* extension : {"wav", "bwf", "rf64"}) extensions.Add(extension);
    outInfo.SetVersion(kFerroInterfaceVersion_First, kFerroInterfaceVersion_Second);
    outInfo.SetIdAndName(kHandlerId, u"WAVE");
    outInfo.AddImportFileType(u"Wave PCM", u"WAVE", extensions.Get(), nullptr);
    outInfo.AddExportFileType(u"Wave PCM", u"WAVE", extensions.Get(), nullptr);
    return kFerroInterfaceReturnCode_Success;
}

std::int32_t GetDefaultFormat(FerroFormatInterface& outFormat) {
    outFormat.SetSampleRate(48000);
    // Int24 is in the layout table, so AdjustSettings keeps it.
    outFormat.SetSampleType(kAudioSampleType_Int24);
    outFormat.SetChannelCount(2);
    return kFerroInterfaceReturnCode_Success;
}

std::int32_t GetExportSettingsInfo(FerroGetExportSettingsInfoInterface& ioInfo) {
    constexpr std::uint32_t kKeepRateAndChannels = 1;
    ioInfo.SetLossy(false);
    ioInfo.GetFormatInterface()->SetXmpHandlerId(kXmpHandlerId);
    // In this mode a rate or channel count that doesn't fit is refused rather than changed. An
    // unfit sample type is replaced even then.
    const std::int32_t result =
        WriteSession::AdjustSettings(*ioInfo.GetFormatInterface(), ioInfo.GetFixFormatMode() == kKeepRateAndChannels);
    if (result != kFerroInterfaceReturnCode_Success) ioInfo.GetErrorInterface()->SetErrorText(kUnfitFormat);
    return result;
}

/// Ends the session, however it goes.
std::int32_t Finish(WriteSession& ioSession, FerroWriteFinishInterface& inFinish) {
    // Takes the session over from the host, so that it is deleted after success, failure or an
    // exception alike. The host's pointer is dead once this returns.
    const std::unique_ptr<WriteSession> session(&ioSession);
    return session->Finish(inFinish);
}

// OpenForRead and WriteStart go to static functions, which create a session and hand it to the
// host; the commands bound to member functions work on that session. The two kinds end
// differently: Close deletes a ReadSession, while a WriteSession is deleted by Finish above. A new
// command needs an entry here.
constexpr Answer kAnswers[] = {{kFerroInterfaceCommand_GetInfo, CallFunction<&GetInfo>},
                               {kFerroInterfaceCommand_OpenForRead, CallFunction<&ReadSession::Open>},
                               {kFerroInterfaceCommand_GetVideoFormat, CallFunction<&ReadSession::DescribeFormat>},
                               {kFerroInterfaceCommand_ReadSamplesRaw, CallFunction<&ReadSession::ReadSamplesRaw>},
                               {kFerroInterfaceCommand_ReadMetadata, CallFunction<&ReadSession::ReadMetadata>},
                               {kFerroInterfaceCommand_Close, DeleteSession<ReadSession>},
                               {kFerroInterfaceCommand_GetDefaultFormat, CallFunction<&GetDefaultFormat>},
                               {kFerroInterfaceCommand_GetExportSettingsInfo, CallFunction<&GetExportSettingsInfo>},
                               {kFerroInterfaceCommand_WriteStart, CallFunction<&WriteSession::Start>},
                               {kFerroInterfaceCommand_WriteSamples, CallFunction<&WriteSession::WriteSamples>},
                               {kFerroInterfaceCommand_WriteFinish, CallFunction<&Finish>}};

}  // namespace

// inSessionData is what Open or Start handed over, and which of the two classes it is has to
// follow from the command.
FERRO_EXPORT std::int32_t FerroInterface(std::int32_t inCommand, void* inSessionData, void* inInterface) {
    return FindAnswer(kAnswers, inCommand, inSessionData, inInterface);
}
