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
    outFormat.SetSampleType(kAudioSampleType_Int24);
    outFormat.SetChannelCount(2);
    return kFerroInterfaceReturnCode_Success;
}

std::int32_t GetExportSettingsInfo(FerroGetExportSettingsInfoInterface& ioInfo) {
    constexpr std::uint32_t kKeepRateAndChannels = 1;
    ioInfo.SetLossy(false);
    ioInfo.GetFormatInterface()->SetXmpHandlerId(kXmpHandlerId);
    const std::int32_t result =
        WriteSession::AdjustSettings(*ioInfo.GetFormatInterface(), ioInfo.GetFixFormatMode() == kKeepRateAndChannels);
    if (result != kFerroInterfaceReturnCode_Success) ioInfo.GetErrorInterface()->SetErrorText(kUnfitFormat);
    return result;
}

template <class Interface>
Interface& As(void* inInterface) {
    return *static_cast<Interface*>(inInterface);
}

/// Commands that need no open file.
std::int32_t AnswerGeneral(std::int32_t inCommand, void* inInterface) {
    switch (inCommand) {
        case kFerroInterfaceCommand_GetInfo:
            return GetInfo(As<FerroGetFerroInfoInterface>(inInterface));
        case kFerroInterfaceCommand_Startup:
        case kFerroInterfaceCommand_Shutdown:
        case kFerroInterfaceCommand_PreOpenForRead:
            return kFerroInterfaceReturnCode_Success;
        case kFerroInterfaceCommand_OpenForRead:
            return ReadSession::Open(As<FerroOpenInterface>(inInterface));
        case kFerroInterfaceCommand_GetDefaultFormat:
            return GetDefaultFormat(As<FerroFormatInterface>(inInterface));
        case kFerroInterfaceCommand_GetExportSettingsInfo:
            return GetExportSettingsInfo(As<FerroGetExportSettingsInfoInterface>(inInterface));
        case kFerroInterfaceCommand_WriteStart:
            return WriteSession::Start(As<FerroWriteStartInterface>(inInterface));
        case kFerroInterfaceCommand_RunImportSettingsDialog:
        case kFerroInterfaceCommand_RunExportSettingsDialog:
            return kFerroInterfaceReturnCode_UnsupportedCommand;
        default:
            return kFerroInterfaceReturnCode_UnknownCommand;
    }
}

std::int32_t AnswerReading(std::int32_t inCommand, ReadSession* inSession, void* inInterface) {
    switch (inCommand) {
        case kFerroInterfaceCommand_GetVideoFormat:
            return inSession->DescribeFormat(As<FerroFormatInterface>(inInterface));
        case kFerroInterfaceCommand_ReadSamplesRaw:
            return inSession->ReadSamplesRaw(As<FerroReadSamplesRawInterface>(inInterface));
        case kFerroInterfaceCommand_ReadMetadata:
            return inSession->ReadMetadata(As<FerroReadMetadataInterface>(inInterface));
        case kFerroInterfaceCommand_CloseAudio:
            return kFerroInterfaceReturnCode_Success;
        case kFerroInterfaceCommand_Close:
            delete inSession;
            return kFerroInterfaceReturnCode_Success;
        default:
            return kFerroInterfaceReturnCode_UnsupportedCommand;
    }
}

std::int32_t AnswerWriting(std::int32_t inCommand, WriteSession* inSession, void* inInterface) {
    if (inCommand == kFerroInterfaceCommand_WriteSamples)
        return inSession->WriteSamples(As<FerroWriteSamplesInterface>(inInterface));
    const std::unique_ptr<WriteSession> session(inSession);  // ends with this command, however it goes
    return session->Finish(As<FerroWriteFinishInterface>(inInterface));
}

bool IsReading(std::int32_t inCommand) {
    return inCommand >= kFerroInterfaceCommand_GetVideoFormat && inCommand <= kFerroInterfaceCommand_Close;
}

bool IsWriting(std::int32_t inCommand) {
    return inCommand == kFerroInterfaceCommand_WriteSamples || inCommand == kFerroInterfaceCommand_WriteFinish;
}

}  // namespace

FERRO_EXPORT std::int32_t FerroInterface(std::int32_t inCommand, void* inSessionData, void* inInterface) {
    if (!IsReading(inCommand) && !IsWriting(inCommand)) return AnswerGeneral(inCommand, inInterface);
    if (!inSessionData) return kFerroInterfaceReturnCode_GeneralError;  // never opened, or closed already
    return IsReading(inCommand) ? AnswerReading(inCommand, static_cast<ReadSession*>(inSessionData), inInterface)
                                : AnswerWriting(inCommand, static_cast<WriteSession*>(inSessionData), inInterface);
}
