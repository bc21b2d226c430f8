/// A format plug-in for tests: records every command, and answers as its script says.
#include "support/FerroScript.h"

#include <dlfcn.h>
#include <unistd.h>
#include <csignal>
#include <stdexcept>

using namespace ferro;

namespace {

// Made on first use and shared by the whole module: the test changes it through GetFerroScript,
// and the commands read it each time they are called.
test::FerroScript& Script() {
    static test::FerroScript script;
    return script;
}

/// A copy of the module with such a name, or in such a folder, does when it is loaded what the name says.
struct StartUp {
    StartUp() {
        // Finds the file that this code was loaded from by the address of one of its own
        // functions, so each copy of the module sees its own path.
        Dl_info module{};
        ::dladdr(reinterpret_cast<void*>(&Script), &module);
        const std::string path = module.dli_fname;
        // "/Crashes" may stand anywhere in the path, as a folder or as the start of a name,
        // whereas the two below must be the whole file name. All this happens while the module is
        // being loaded, before any command can be sent.
        if (path.find("/Crashes") != path.npos) std::raise(SIGSEGV);
        if (path.ends_with("/Throws.ferro")) throw std::runtime_error("no");
        if (path.ends_with("/Hangs.ferro")) ::pause();
    }
} const sStartUp;

std::int32_t GetInfo(FerroGetFerroInfoInterface& outInfo) {
    FerroStringListOwner extensions;
    // Without file types the list stays empty, and both types are still announced, with no
    // extension.
    if (Script().hasFileTypes) extensions.Add(Script().extension.c_str());
    outInfo.SetVersion(Script().version, 0);
    outInfo.SetIdAndName(Script().id.c_str(), Script().name.c_str());
    outInfo.AddImportFileType(u"Scripted file", u"SCR", extensions.Get(), u"further text");
    outInfo.AddExportFileType(u"Scripted file", u"SCR", extensions.Get(), nullptr);
    return kFerroInterfaceReturnCode_Success;
}

std::int32_t DescribeFormat(FerroFormatInterface& outFormat) {
    outFormat.SetFormatID(u"SCR");
    outFormat.SetSampleRate(Script().sampleRate);
    outFormat.SetSampleType(Script().sampleType);
    outFormat.SetChannelCount(Script().channelCount);
    outFormat.SetSampleCount(Script().sampleCount);
    // Announced only if the script has metadata. The 7 is the cookie by which ReadMetadata knows
    // the resource again, so both must agree.
    if (!Script().metadata.empty())
        outFormat.AddMetadataResource(7, kMetadataType_GenericWave, Script().metadata.size(), 0.5);
    return kFerroInterfaceReturnCode_Success;
}

// Relies on integer sample types being numbered so that their tens give the bytes: anything from
// 20 to 29 gives 2. Float32 does not follow this and is named on its own.
std::uint32_t BytesPerSample() {
    return Script().sampleType == kAudioSampleType_Float32 ? 4 : Script().sampleType / 10;
}

// The value tells a test which frame and channel it came from, as long as frames stay below 1000.
// Frame 5 of channel 2 is 2005, or 0x7D5, stored as D5 07; a single byte keeps D5. For Float32
// these are the raw bits, not the number as a float.
void WriteSample(std::int64_t inFrame, std::uint64_t inChannel, std::uint8_t* outSample) {
    const std::uint64_t value = 1000 * inChannel + static_cast<std::uint64_t>(inFrame);
    for (std::uint32_t i = 0; i < BytesPerSample(); ++i) outSample[i] = static_cast<std::uint8_t>(value >> 8 * i);
}

std::int32_t ReadSamples(FerroReadSamplesInterface& ioRead) {
    for (std::uint64_t channel = 0; channel < Script().channelCount; ++channel) {
        auto* samples = static_cast<std::uint8_t*>(ioRead.GetChannelBuffer(static_cast<std::int32_t>(channel)));
        // A channel without a buffer is skipped, and the others are still filled.
        for (std::int64_t i = 0; samples && i < ioRead.GetSampleCount(); ++i, samples += BytesPerSample())
            WriteSample(ioRead.GetStartSample() + i, channel, samples);
    }
    return kFerroInterfaceReturnCode_Success;
}

std::int32_t ReadSamplesRaw(FerroReadSamplesRawInterface& ioRead) {
    const std::int64_t frameSize = std::int64_t{BytesPerSample()} * static_cast<std::int64_t>(Script().channelCount);
    // Reading has to start at a whole frame. With 2 channels of 2 bytes a frame has 4: offset 8 is
    // frame 2, while offset 6 is refused.
    if (ioRead.GetByteOffset() % frameSize != 0) return kFerroInterfaceReturnCode_ParameterOutOfRange;
    auto* samples = static_cast<std::uint8_t*>(ioRead.GetBuffer());
    // Channels alternate within each frame, unlike in ReadSamples. Bytes that do not fill a frame
    // are left alone: of 10 bytes with frames of 4, only 8 are written.
    for (std::int64_t i = 0; i < ioRead.GetByteCount() / frameSize; ++i)
        for (std::uint64_t channel = 0; channel < Script().channelCount; ++channel, samples += BytesPerSample())
            WriteSample(ioRead.GetByteOffset() / frameSize + i, channel, samples);
    return kFerroInterfaceReturnCode_Success;
}

std::int32_t ReadMetadata(FerroReadMetadataInterface& ioRead) {
    if (ioRead.GetResourceCookie() != 7) return kFerroInterfaceReturnCode_NoSuchItem;
    // Copies no more than is left behind the offset, so a request that goes past the end fills
    // only the front of the buffer.
    Script().metadata.copy(static_cast<char*>(ioRead.GetBuffer()), static_cast<std::size_t>(ioRead.GetSize()),
                           static_cast<std::size_t>(ioRead.GetOffset()));
    return kFerroInterfaceReturnCode_Success;
}

// Nothing checks the cast. The command alone says what the pointer is, so each case has to name
// the interface that belongs to it.
template <class Interface>
Interface& As(void* inInterface) {
    return *static_cast<Interface*>(inInterface);
}

// The answers when the script has none of its own. Reading and writing both hand out the address
// of session, which a test can look for in the later commands that were recorded.
std::int32_t AnswerByItself(std::int32_t inCommand, void* inInterface) {
    static int session;  // any address will do
    switch (inCommand) {
        case kFerroInterfaceCommand_GetInfo:
            return GetInfo(As<FerroGetFerroInfoInterface>(inInterface));
        case kFerroInterfaceCommand_OpenForRead:
            As<FerroOpenInterface>(inInterface).SetFormatFlags(Script().formatFlags);
            As<FerroOpenInterface>(inInterface).SetSessionData(&session);
            return kFerroInterfaceReturnCode_Success;
        case kFerroInterfaceCommand_GetVideoFormat:
            return DescribeFormat(As<FerroFormatInterface>(inInterface));
        case kFerroInterfaceCommand_ReadSamples:
            return ReadSamples(As<FerroReadSamplesInterface>(inInterface));
        case kFerroInterfaceCommand_ReadSamplesRaw:
            return ReadSamplesRaw(As<FerroReadSamplesRawInterface>(inInterface));
        case kFerroInterfaceCommand_ReadMetadata:
            return ReadMetadata(As<FerroReadMetadataInterface>(inInterface));
        case kFerroInterfaceCommand_WriteStart:
            As<FerroWriteStartInterface>(inInterface).SetFormatFlags(Script().formatFlags);
            As<FerroWriteStartInterface>(inInterface).SetSessionData(&session);
            return kFerroInterfaceReturnCode_Success;
        default:
            // Commands that are not handled above succeed without doing anything, so a test needs
            // to script only those it cares about.
            return kFerroInterfaceReturnCode_Success;
    }
}

}  // namespace

FERRO_EXPORT test::FerroScript* GetFerroScript() {
    return &Script();
}

FERRO_EXPORT std::int32_t FerroInterface(std::int32_t inCommand, void* inSessionData, void* inInterface) {
    // Recorded before it is answered, so that a command whose answer throws or fails is on record
    // too.
    Script().Record({inCommand, inSessionData});
    // An answer in the script replaces the built-in one entirely: session data, flags or a format
    // that the host then needs must come from it. It also receives the session data, which
    // AnswerByItself does not.
    const auto answer = Script().answers.find(inCommand);
    return answer != Script().answers.end() ? answer->second(inSessionData, inInterface)
                                            : AnswerByItself(inCommand, inInterface);
}
