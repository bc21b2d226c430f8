/*
 * Loads a WAVE file into a document, renders an effect over a range of it, and exports the
 * document again. OpenWave and SaveWave each set up an operation and give it to Run, which turns
 * the UI thread's loop until the operation has ended. Process instead works on the calling thread,
 * one block at a time through RunThrough. The settings and metadata that OpenWave reads stay in
 * the Recording, and SaveWave passes them on to the export.
 */
#include "Media.h"

#include "vtbackend/AsyncOperations/AsyncQueueManager.h"
#include "vtbackend/AsyncOperations/files/ConformOperation.h"
#include "vtbackend/AsyncOperations/files/ExportAudioOperation.h"
#include "vtbackend/AsyncOperations/interfaces/AudioDestinations.h"
#include "vtbackend/AudioFileSubSystem/AudioFileSystem.h"
#include "vtbackend/AudioFileSubSystem/VirtualAudioFile.h"
#include "vtbackend/core/AudioBuffer.h"
#include "vtbackend/core/ExtendedErrorInfo.h"
#include "vtbackend/core/ThreadUtils.h"
#include "vtbackend/FerroHost/FerroAudioWriter.h"
#include "vtbackend/FerroHost/FerroFileWrapper.h"
#include "vtbackend/FerroHost/FerroHost.h"
#include "vtbackend/FerroHost/MediaReader.h"
#include "vtbackend/MixingEngine/components/AudioComponent.h"
#include "vtbackend/MixingEngine/components/RenderingContext.h"

#include <poll.h>

#include <algorithm>
#include <iostream>
#include <stdexcept>

using namespace vtb;
using vidavad::UTF16String;
using vidavad::filesupport::File;
using vidavad::filesupport::FromNativePath;

namespace {

// RunThrough's buffers hold this many frames, and Process announces the same number to the effect,
// so both must use this constant.
constexpr std::int64_t kBlock = 4096;  // frames

vidavad::utility::Guid GetWaveFormat() {
    return FerroHost::GetNativeHandlerID(FerroHost::kNativePlugin_Wave);
}

[[noreturn]] void Fail(const std::filesystem::path& inPath, const UTF16String& inReason) {
    throw std::runtime_error(inPath.string() + ": " + vidavad::utility::UTF16to8(inReason));
}

/// Turns the main loop while the operation works on a thread of its own.
void Run(const AsyncOperation::Ptr& inOperation, const std::filesystem::path& inPath) {
    bool hasEnded = false;
    // Connected before the operation is queued, so that one which ends at once is not missed,
    // which would keep the loop below turning forever. The handler refers to a local variable, and
    // Run stays in its loop until that is set.
    inOperation->ConnectToProcessingFinishedSignal([&](const AsyncOperation::Ptr&) { hasEnded = true; }, 0);
    AsyncQueueManager::Queue(inOperation, AsyncQueueManager::General);
    auto& loop = *ThreadUtils::GetUIThreadExecutor();
    for (int next = 10; !hasEnded;) {
        // The descriptor ends the wait early when the loop has work. The timeout makes sure that
        // progress is looked at even when there is none.
        pollfd wake{loop.GetWakeDescriptor(), POLLIN, 0};
        ::poll(&wake, 1, 10);  // milliseconds, between two looks at the progress
        loop.RunPending();
        // Catches up in steps of ten: if progress jumps from 5 to 37, this prints 10, 20 and 30
        // and leaves next at 40. It still runs in the round in which the end is noticed, so the
        // last steps are printed too.
        for (; static_cast<float>(next) <= inOperation->GetProgress(); next += 10)
            std::cout << next << " % " << std::flush;
    }
    std::cout << "\n";
    const AsyncOperationError error = inOperation->GetOperationError();
    if (error.HasError()) Fail(inPath, error.GetErrorText());
}

/// Some effects change a buffer, others fill a second one. False when the result could not be stored.
bool RunThrough(const Document& inDocument, Range inRange, AudioComponent& ioEffect, BasicOAudioInterface& ioResult) {
    // Both buffers are reused for every block. The second one is filled only by effects that can't
    // work in place.
    AudioBuffer input(kBlock, inDocument->GetAudioFormat()), output(kBlock, inDocument->GetAudioFormat());
    const bool isInPlace = ioEffect.CanDoInplace();
    for (std::int64_t position = inRange.start; position < inRange.end; position += kBlock) {
        // The last block may be shorter: 10000 frames are split into 4096, 4096 and 1808. An empty
        // range has no blocks and counts as stored.
        const std::int64_t count = std::min(kBlock, inRange.end - position);
        inDocument->GetAudioData(position, count, input.GetChannelCount(), input.GetBufferPtr(), false);
        input.SetDataSize(count);
        if (isInPlace)
            ioEffect.ProcessBlockInplace(position, &input, count, position, true);
        else
            ioEffect.ProcessBlock(position, &input, &output, count, position, true);
        const AudioBuffer& result = isInPlace ? input : output;
        // The effect is told positions in the document, but the temporary file counts from 0. With
        // a range that starts at 48000, the first block goes to 0 and the second to 4096.
        if (!ioResult.PutAudio_Safe(result.GetBufferPtr(), result.GetChannelCount(), position - inRange.start, count))
            return false;
    }
    return true;
}

}  // namespace

Recording OpenWave(const std::filesystem::path& inPath) {
    const UTF16String path = FromNativePath(inPath.string()), name = FromNativePath(inPath.filename().string());
    FerroFileWrapper file;
    if (!FerroHost::Instance().OpenFile(path, GetWaveFormat(), file)) Fail(inPath, file.GetErrorInfo().GetErrorText());
    Recording recording;
    recording.metadata = new XmpMetadata;
    file.GetSettings(recording.settings);
    // Taken from the reader, so that a later save writes the format of the opened file.
    recording.settings->SetAudioFormat(file.GetMediaReader()->GetFormat());
    recording.settings->KeepMetadata();
    bool hasFailed = false;
    recording.metadata->ReadFromFile(path, hasFailed, true);

    // The operation reads through the media reader of file, which therefore has to stay in scope
    // until Run returns.
    const boost::intrusive_ptr<ConformOperation> conform(new ConformOperation(u"Open", name, file.GetMediaReader()));
    Run(conform, inPath);
    AudioSelection audio;
    conform->GetAudioData(audio);
    // Checked before the document is created, so a returned Recording has audio in it.
    if (audio.empty()) Fail(inPath, u"There is no audio in it.");
    recording.document = AudioSourceSequence::Create(name, audio, recording.settings->GetAudioFormat().GetSampleType());
    return recording;
}

AudioSelection Process(const Document& inDocument, Range inRange, AudioComponent& ioEffect) {
    const char* const kNoRoom = "There is no room for temporary audio.";
    const auto file =
        afs::AudioFileSystem::AudioFileCreateNormal(inDocument->GetSampleRate(), inDocument->GetChannelLayout());
    if (!file) throw std::runtime_error(kNoRoom);
    const auto peaks = pk::CreatePeakChannels(inDocument->GetChannelCount(), inRange.start);
    // Takes the rendered samples along with their peaks. Both are needed below to build the
    // selection.
    const boost::intrusive_ptr<BasicOAudioInterface> result(new TypicalAudioDestination(file, peaks, inRange.start));

    ioEffect.SetProcSize(kBlock);
    ioEffect.Start(inRange.start, inRange.end, 0, true, false, new RenderingContext(kRenderingContext_Offline));
    // The outcome is kept rather than thrown at once, so that the effect is stopped even when
    // storage ran out.
    const bool isComplete = RunThrough(inDocument, inRange, ioEffect, *result);
    ioEffect.Stop();
    if (!isComplete) throw std::runtime_error(kNoRoom);

    file->EndWrite(true);
    // Frame 0 of the file becomes inRange.start again, the reverse of the shift in RunThrough. The
    // selection thus lies where its source was.
    const auto blocks = AudioSourceBlock::CreateBlocksFromMultiChannelSource(inRange.start, inRange.end, 0, file);
    return AudioSourceSequence::CreateAudioSelectionFromBlocksAndPeaks(blocks, peaks, file->GetFormat());
}

void SaveWave(const Recording& inRecording, const std::filesystem::path& inPath) {
    FerroFileWrapper file;
    if (!FerroHost::Instance().NewFile(GetWaveFormat(), file)) Fail(inPath, u"There is no plug-in for WAVE files.");
    // These two calls change the metadata object that the caller's Recording points to, in spite
    // of the const reference. They come before the export is queued, as it is given that same
    // object.
    inRecording.metadata->MarkContentChanged();
    inRecording.metadata->ApplyChangesForSaveAs("audio/wav");
    const File target(FromNativePath(inPath.string()));
    const boost::intrusive_ptr<ExportAudioOperation> save(new ExportAudioOperation(
        u"Save", target.GetName(), inRecording.document, {}, {}, target, target, file.GetAudioWriter(),
        inRecording.settings, inRecording.metadata, XmpMetadata::XmpHandlerIdUnknown(), 0, true,
        ExportConstants::kExportType_SaveAs, false, 0, 0, false));
    Run(save, inPath);
    // Warnings don't make the save fail. Errors have already been thrown by Run.
    if (!save->GetWarningText().empty()) std::cout << vidavad::utility::UTF16to8(save->GetWarningText()) << "\n";
}
