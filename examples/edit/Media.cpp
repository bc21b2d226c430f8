#include "Media.h"

#include "vtbackend/AsyncOperations/interfaces/AudioDestinations.h"
#include "vtbackend/AudioFileSubSystem/AudioFileSystem.h"
#include "vtbackend/AudioFileSubSystem/VirtualAudioFile.h"
#include "vtbackend/core/AudioBuffer.h"
#include "vtbackend/core/ExtendedErrorInfo.h"
#include "vtbackend/core/SafeSaveHelper.h"
#include "vtbackend/FerroHost/FerroAudioFileSettings.h"
#include "vtbackend/FerroHost/FerroAudioWriter.h"
#include "vtbackend/FerroHost/FerroFileWrapper.h"
#include "vtbackend/FerroHost/FerroHost.h"
#include "vtbackend/FerroHost/MedioraMediaReader.h"
#include "vtbackend/MixingEngine/components/AudioComponent.h"
#include "vtbackend/MixingEngine/components/RenderingContext.h"

#include <algorithm>
#include <stdexcept>

using namespace vtb;
using vidavad::UTF16String;
using vidavad::filesupport::FromNativePath;

namespace {

constexpr std::int64_t kBlock = 4096;  // frames

vidavad::utility::Guid GetWaveFormat() {
    return FerroHost::GetNativeHandlerID(FerroHost::kNativePlugin_Wave);
}

[[noreturn]] void Fail(const std::filesystem::path& inPath, const UTF16String& inReason) {
    throw std::runtime_error(inPath.string() + ": " + vidavad::utility::UTF16to8(inReason));
}

/// Some effects change a buffer, others fill a second one. False when the result could not be stored.
bool RunThrough(const Document& inDocument, Range inRange, AudioComponent& ioEffect, BasicOAudioInterface& ioResult) {
    AudioBuffer input(kBlock, inDocument->GetAudioFormat()), output(kBlock, inDocument->GetAudioFormat());
    const bool isInPlace = ioEffect.CanDoInplace();
    for (std::int64_t position = inRange.start; position < inRange.end; position += kBlock) {
        const std::int64_t count = std::min(kBlock, inRange.end - position);
        inDocument->GetAudioData(position, count, input.GetChannelCount(), input.GetBufferPtr(), false);
        input.SetDataSize(count);
        if (isInPlace)
            ioEffect.ProcessBlockInplace(position, &input, count, position, true);
        else
            ioEffect.ProcessBlock(position, &input, &output, count, position, true);
        const AudioBuffer& result = isInPlace ? input : output;
        if (!ioResult.PutAudio_Safe(result.GetBufferPtr(), result.GetChannelCount(), position - inRange.start, count))
            return false;
    }
    return true;
}

}  // namespace

Document OpenWave(const std::filesystem::path& inPath) {
    const UTF16String path = FromNativePath(inPath.string()), name = FromNativePath(inPath.filename().string());
    FerroFileWrapper file;
    if (!FerroHost::Instance().OpenFile(path, GetWaveFormat(), file)) Fail(inPath, file.GetErrorInfo().GetErrorText());
    return AudioSourceSequence::Create(name, CreateVirtualAudioFileFromMediaReader(path, file.GetMediaReader()), name);
}

AudioSelection Process(const Document& inDocument, Range inRange, AudioComponent& ioEffect) {
    const char* const kNoRoom = "There is no room for temporary audio.";
    const auto file =
        afs::AudioFileSystem::AudioFileCreateNormal(inDocument->GetSampleRate(), inDocument->GetChannelLayout());
    if (!file) throw std::runtime_error(kNoRoom);
    const auto peaks = pk::CreatePeakChannels(inDocument->GetChannelCount(), inRange.start);
    const boost::intrusive_ptr<BasicOAudioInterface> result(new TypicalAudioDestination(file, peaks, inRange.start));

    ioEffect.SetProcSize(kBlock);
    ioEffect.Start(inRange.start, inRange.end, 0, true, false, new RenderingContext(kRenderingContext_Offline));
    const bool isComplete = RunThrough(inDocument, inRange, ioEffect, *result);
    ioEffect.Stop();
    if (!isComplete) throw std::runtime_error(kNoRoom);

    file->EndWrite(true);
    const auto blocks = AudioSourceBlock::CreateBlocksFromMultiChannelSource(inRange.start, inRange.end, 0, file);
    return AudioSourceSequence::CreateAudioSelectionFromBlocksAndPeaks(blocks, peaks, file->GetFormat());
}

void WriteWave(const Document& inDocument, const std::filesystem::path& inPath) {
    utility::SafeSaveHelper target{vidavad::filesupport::File(FromNativePath(inPath.string()))};
    FerroFileWrapper file;
    if (!FerroHost::Instance().NewFile(GetWaveFormat(), file)) Fail(inPath, u"There is no plug-in for WAVE files.");
    const auto writer = file.GetAudioWriter();
    const auto check = [&](FerroAudioWriter::FerroAudioWriterExtendedError inError) {
        if (inError == FerroAudioWriter::kFerroAudioWriterExtendedError_NoError) return;
        const UTF16String reason = writer->GetExtendedErrorString();
        Fail(inPath, reason.empty() ? u"The file could not be written." : reason);
    };

    const boost::intrusive_ptr<FerroAudioFileSettings> settings(new FerroAudioFileSettings);
    settings->SetAudioFormat(inDocument->GetAudioFormat());
    check(writer->Initialize(target.GetWriteFile().FullPath(), settings));
    check(writer->Start());

    const zodedezezuriz::AudioSampleType type = inDocument->GetSampleType();
    std::vector<std::vector<std::byte>> samples(inDocument->GetChannelCount());
    std::vector<void*> channels;
    for (auto& channel : samples) {
        channel.resize(kBlock * GetBytesPerSample(type));
        channels.push_back(channel.data());
    }
    for (std::int64_t position = 0; position < inDocument->GetDuration(); position += kBlock) {
        const std::int64_t count = std::min(kBlock, inDocument->GetDuration() - position);
        if (!inDocument->GetAudioData_Native(position, count, channels.size(), channels.data(), type, false))
            Fail(inPath, u"The audio of the document could not be read.");
        check(writer->WriteChannels(position, count, channels));
    }
    check(writer->Finish());
    if (!target.AllDone(true)) Fail(inPath, u"The file could not be replaced.");
}
