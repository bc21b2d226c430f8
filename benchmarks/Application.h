/// An application that opens and saves files through the WAVE plug-in.
#pragma once

#include "AudioStore.h"
#include "vtbackend/AsyncOperations/files/ConformOperation.h"
#include "vtbackend/AsyncOperations/files/ExportAudioOperation.h"
#include "vtbackend/AudioFileSubSystem/VirtualAudioFile.h"
#include "vtbackend/AudioSourceSequence/AudioSourceSequence.h"
#include "vtbackend/core/ThreadUtils.h"
#include "vtbackend/FerroHost/FerroAudioFileSettings.h"
#include "vtbackend/FerroHost/FerroAudioWriter.h"
#include "vtbackend/FerroHost/FerroFileWrapper.h"
#include "vtbackend/FerroHost/FerroHost.h"
#include "vtbackend/FerroHost/MediaReader.h"
#include "vtbackend/FerroHost/MedioraMediaReader.h"
#include "vtbackend/metadata/XmpMetadata.h"
#include "WaveFile.h"

#include <cstdint>
#include <filesystem>
#include <memory>
#include <stdexcept>

namespace benchmarks {

/// With a file of noise.
class Application {
public:
    static constexpr std::uint32_t kRate = 44100, kChannels = 2;

    // The order counts: the store must exist before GetPath can name a file in its folder, and the
    // file is written last. The minutes are turned into seconds in 64 bits, so 10 become 600.
    Application(std::uint32_t inMinutes, std::uint32_t inBytesPerSample) {
        vtb::ThreadUtils::Initialize();
        mStore = std::make_unique<benchmarks::AudioStore>();
        vtb::FerroHost::Instance().Initialize(nullptr, {}, {});
        WriteWaveFile(GetPath("in.wav"), std::int64_t{60} * inMinutes, kRate, kChannels, inBytesPerSample);
    }
    // The members are reset by hand because they would otherwise end after this body, and so after
    // Terminate. The document goes first, while the folder with its file is still there.
    ~Application() {
        mDocument.reset();
        mStore.reset();
        vtb::ThreadUtils::Terminate();
    }
    Application(const Application&) = delete;
    Application& operator=(const Application&) = delete;

    std::filesystem::path GetPath(const char* inName) const { return mStore->folder / inName; }

    // Runs a ConformOperation over the file and makes a new document from the audio it yields, on
    // each call. The wrapper has to live to the end, since its reader is asked for the sample type
    // after the operation. Throws if opening or conforming fails.
    vtb::AudioSourceSequence::Ptr Open() const {
        vtb::FerroFileWrapper file;
        OpenFile("in.wav", file);
        const boost::intrusive_ptr<vtb::ConformOperation> open(
            new vtb::ConformOperation(u"", u"", file.GetMediaReader()));
        Run(*open);
        vtb::AudioSelection audio;
        open->GetAudioData(audio);
        return vtb::AudioSourceSequence::Create(u"", audio, file.GetMediaReader()->GetFormat().GetSampleType());
    }

    /// The document reads the file itself, as a clip of a session does.
    vtb::AudioSourceSequence::Ptr OpenInPlace(const char* inName) const {
        vtb::FerroFileWrapper file;
        OpenFile(inName, file);
        // No operation runs here: the sequence is built straight on a virtual file made from the
        // reader.
        return vtb::AudioSourceSequence::Create(
            u"", vtb::CreateVirtualAudioFileFromMediaReader(GetPath(inName).u16string(), file.GetMediaReader()), u"");
    }

    static void Save(const vtb::AudioSourceSequence::Ptr& inDocument, zodedezezuriz::AudioSampleType inType,
                     const std::filesystem::path& inPath) {
        vtb::FerroFileWrapper file;
        vtb::FerroHost::Instance().NewFile(GetFormat(), file);
        const boost::intrusive_ptr<vtb::FerroAudioFileSettings> settings(new vtb::FerroAudioFileSettings);
        // Starts from a copy of the document's format and replaces only the sample type, so that
        // the rate and the channels stay as they are.
        zodedezezuriz::AudioFormat format = inDocument->GetAudioFormat();
        format.SetSampleType(inType);
        settings->SetAudioFormat(format);
        const vidavad::filesupport::File target(inPath.u16string());
        const boost::intrusive_ptr<vtb::ExportAudioOperation> save(new vtb::ExportAudioOperation(
            u"", u"", inDocument, {}, {}, target, target, file.GetAudioWriter(), settings, nullptr, 0, 0, false,
            vtb::ExportConstants::kExportType_Copy, false, 0, 0, false));
        Run(*save);
    }

    // Opens the file on the first call and returns the same document from then on. The reference
    // is to the member, so it is good only as long as the application lives. Nothing is locked, so
    // calls must not overlap.
    const vtb::AudioSourceSequence::Ptr& GetDocument() {
        if (!mDocument) mDocument = Open();
        return mDocument;
    }

    // The status is read right after the start, so this relies on ProcessStart(true) returning
    // only when the operation is over. Any status but Completed, a cancelled one included, becomes
    // an exception.
    static void Run(vtb::AsyncOperation& ioOperation) {
        ioOperation.ProcessStart(true);
        if (ioOperation.GetOperationStatus() != vtb::AsyncOperation::Completed)
            throw std::runtime_error(vidavad::utility::UTF16to8(ioOperation.GetOperationError().GetErrorText()));
    }

private:
    void OpenFile(const char* inName, vtb::FerroFileWrapper& outFile) const {
        if (!vtb::FerroHost::Instance().OpenFile(GetPath(inName).u16string(), GetFormat(), outFile))
            throw std::runtime_error("the WAVE plug-in cannot open the file");
    }
    // Opening and saving both use this identifier, so both go through the same plug-in.
    static vidavad::utility::Guid GetFormat() {
        return vtb::FerroHost::GetNativeHandlerID(vtb::FerroHost::kNativePlugin_Wave);
    }

    std::unique_ptr<benchmarks::AudioStore> mStore;
    vtb::AudioSourceSequence::Ptr mDocument;
};

}  // namespace benchmarks
