#include "vtbackend/queues/AsyncOperationError.h"

#include "vtbackend/AudioFileSubSystem/AudioFileSystem.h"
#include "vtbackend/AudioFileSubSystem/Drive.h"
#include "vtbackend/layers/vidavad/Config.h"
#include "vtbackend/layers/vidavad/Debug.h"
#include "vtbackend/layers/vidavad/FileNames.h"
#include "vtbackend/layers/vidavad/Text.h"

#include <cerrno>
#include <cstdio>
#include <cstring>

namespace vtb {

vidavad::UTF16String AsyncOperationError::GetWarningText(unsigned inIndex) const {
    return inIndex < mWarnings.size() ? mWarnings[inIndex] : vidavad::UTF16String();
}

void FailOperation(vidavad::UTF16String inText) {
    throw AsyncOperationException({AsyncOperationError::kGenericFailure, std::move(inText)});
}

namespace {

/// A sentence for each temp folder with the room that it has, or why it takes nothing.
vidavad::UTF16String DescribeTempFolders() {
    const auto describe = [](double inBytes) { return vidavad::utility::NumberToMemoryString(inBytes, 0, false); };
    const afs::Patience patience;
    vidavad::UTF16String text;
    for (const afs::TempDrive& drive : afs::AudioFileSystem::GetTempDrives()) {
        const auto tryFile = [folder = vidavad::filesupport::Dir(drive.directory)] {
            return vidavad::filesupport::TryNewFile(folder).error;
        };
        const int error = afs::Drive::Of(drive.directory)->Ask(afs::Drive::kWriting, ETIMEDOUT, tryFile);
        text += u" ";
        text += error == 0 || error == ENOSPC
                    ? vidavad::ZString(
                          "$$$/VtBackEnd/AsyncOperation/TempFolderRoom=The folder \"@0\" has @1 "
                          "of free space, and @2 must stay free.",
                          drive.directory, describe(static_cast<double>(drive.freeSpace)),
                          describe(1024.0 * drive.keepFreeInK))
                    : vidavad::ZString(
                          "$$$/VtBackEnd/AsyncOperation/TempFolderRefuses=The folder \"@0\" "
                          "takes no files: @1.",
                          drive.directory, vidavad::utility::UTF8to16(std::strerror(error)));
    }
    return text;
}

}  // namespace

AsyncOperationError CreateTempFileWriteError() {
    static vidavad::debug::TraceSite trace("VtLog.Error", 5);
    if (trace.Enabled())
        trace.Write("An error was encountered in an operation: Unable to write data to the temporary file system.");
    return {AsyncOperationError::kGenericFailure,
            vidavad::config::Localizer::Get("$$$/VtBackEnd/AsyncOperation/WriteError=An error was encountered: Unable "
                                            "to write data to the temporary file system.") +
                DescribeTempFolders()};
}

AsyncOperationError CreateAudioReadError() {
    static vidavad::debug::TraceSite trace("VtLog.Error", 5);
    if (trace.Enabled())
        trace.Write("An error was encountered in an operation: Unable to read the audio of a document.");
    return {AsyncOperationError::kGenericFailure,
            vidavad::config::Localizer::Get("$$$/VtBackEnd/AsyncOperation/ReadError=An error was encountered: Unable "
                                            "to read the audio of a document.")};
}

AsyncOperationError CreateEffectRefusedError(const vidavad::UTF16String& inEffect) {
    return {AsyncOperationError::kGenericFailure,
            vidavad::ZString("$$$/VtBackEnd/AsyncOperation/EffectRefusedError=The effect \"@0\" does not take the "
                             "channels of this document, or is still in use.",
                             inEffect)};
}

AsyncOperationError CreateEffectMissingError(const vidavad::UTF16String& inEffect) {
    return {AsyncOperationError::kGenericFailure,
            vidavad::ZString("$$$/VtBackEnd/AsyncOperation/EffectMissingError=The effect \"@0\" is not available, so "
                             "it would be missing in the result.",
                             inEffect)};
}

AsyncOperationError CreateSampleRateError(int inSource, int inTarget) {
    const auto toText = [](int inRate) { return vidavad::utility::AsciiToUTF16(std::to_string(inRate)); };
    return {
        AsyncOperationError::kGenericFailure,
        vidavad::ZString("$$$/VtBackEnd/ConvertSampleType/SampleRateError=Audio of @0 Hz cannot be converted to @1 Hz.",
                         toText(inSource), toText(inTarget))};
}

namespace {

void CreateExceptionError(AsyncOperationError& outError, const char* inZString, std::uint32_t inExceptionCode) {
    static vidavad::debug::TraceSite trace("AsyncOperation", 5);
    char code[9];
    std::snprintf(code, sizeof code, "%08X", unsigned(inExceptionCode));
    outError = {AsyncOperationError::kGenericFailure,
                vidavad::ZString(inZString, vidavad::utility::AsciiToUTF16(code))};
    if (trace.Enabled()) trace.Write(vidavad::utility::UTF16to8(outError.GetErrorText()));
}

}  // namespace

void CreateMachineExceptionError(AsyncOperationError& outError, std::uint32_t inExceptionCode) {
    CreateExceptionError(
        outError, "$$$/VtBackEnd/AsyncOperation/MachineExceptionErrorString=A severe error was encountered (Code @0).",
        inExceptionCode);
}

void CreateUnknownExceptionError(AsyncOperationError& outError, std::uint32_t inExceptionCode) {
    CreateExceptionError(
        outError, "$$$/VtBackEnd/AsyncOperation/UnknownExceptionErrorString=An unknown exception was caught (Code @0).",
        inExceptionCode);
}

}  // namespace vtb
