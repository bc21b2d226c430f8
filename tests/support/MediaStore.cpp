#include "support/MediaStore.h"

#include "vtbackend/AsyncOperations/files/ConformOperation.h"
#include "vtbackend/FerroHost/FerroAudioWriter.h"
#include "vtbackend/FerroHost/FerroFileWrapper.h"
#include "vtbackend/FerroHost/MedioraMediaReader.h"

#include <gtest/gtest.h>

#include <algorithm>

using namespace vtb;

namespace test {

OpenedMedia Open(FerroHost& ioHost, const std::u16string& inPath, bool inInPlace) {
    FerroFileWrapper file;
    EXPECT_TRUE(ioHost.OpenFile(inPath, file)) << vidavad::utility::UTF16to8(file.GetErrorInfo().GetErrorText());
    OpenedMedia opened;
    file.GetSettings(opened.settings);
    opened.settings->KeepMetadata();
    opened.settings->SetAudioFormat(file.GetMediaReader()->GetFormat());
    if (inInPlace) {
        const auto audio = CreateVirtualAudioFileFromMediaReader(inPath, file.GetMediaReader());
        opened.document = AudioSourceSequence::Create(u"Take", audio, u"");
        return opened;
    }
    const boost::intrusive_ptr<ConformOperation> conform(new ConformOperation(u"", u"", file.GetMediaReader()));
    conform->ProcessStart(true);
    EXPECT_EQ(conform->GetOperationStatus(), AsyncOperation::Completed);
    AudioSelection audio;
    conform->GetAudioData(audio);
    opened.document = AudioSourceSequence::Create(u"Take", audio, opened.settings->GetAudioFormat().GetSampleType());
    return opened;
}

ExportPtr MakeOperation(FerroHost& ioHost, const Export& inExport) {
    FerroFileWrapper file;
    EXPECT_TRUE(ioHost.NewFile(inExport.format, file));
    using vidavad::filesupport::File;
    return new ExportAudioOperation(
        u"", u"", inExport.document, inExport.openedFrom, File(inExport.source), File(inExport.target),
        File(inExport.temporary.empty() ? inExport.target : inExport.temporary),
        inExport.hasWriter ? file.GetAudioWriter() : nullptr, inExport.settings, inExport.metadata, 0, inExport.options,
        inExport.savePeakFile, inExport.type, inExport.readSpectralAudio, inExport.rangeStart, inExport.rangeLength,
        inExport.isRanged);
}

ExportPtr MakeSave(FerroHost& ioHost, const OpenedMedia& inMedia, const std::u16string& inPath, bool inWithPeakFile) {
    return MakeOperation(ioHost, {.document = inMedia.document,
                                  .settings = inMedia.settings,
                                  .openedFrom = inPath,
                                  .target = inPath,
                                  .savePeakFile = inWithPeakFile,
                                  .type = ExportConstants::kExportType_Save});
}

ExportPtr Save(FerroHost& ioHost, const OpenedMedia& inMedia, const std::u16string& inPath) {
    const ExportPtr operation = MakeSave(ioHost, inMedia, inPath);
    operation->ProcessStart(true);
    return operation;
}

std::u16string ReadTitle(const std::u16string& inPath) {
    XmpMetadata metadata;
    bool hasFailed = false;
    std::u16string title;
    metadata.ReadFromFile(inPath, hasFailed, false);
    metadata.GetAudioTitle(title);
    return title;
}

MediaStore::MediaStore() {
    XmpMetadata::XmpSystemInitialize();
    formats.AddWave();
    host.Initialize(nullptr, {}, {});
}

MediaStore::~MediaStore() {
    XmpMetadata::XmpSystemTerminate();
}

std::vector<std::string> MediaStore::ListFiles() const {
    std::vector<std::string> names;
    for (const auto& entry : std::filesystem::directory_iterator(store.Folder().Path()))
        if (entry.is_regular_file()) names.push_back(entry.path().filename().string());
    std::sort(names.begin(), names.end());
    return names;
}

ProgressWatch::ProgressWatch(AsyncOperation& ioOperation, int inCancelAtCall) {
    ioOperation.ConnectToProgressChangedSignal([this, &ioOperation, inCancelAtCall](float inPercent, bool) {
        if (std::ssize(percents) == inCancelAtCall) ioOperation.Cancel();
        percents.push_back(inPercent);
    });
}

}  // namespace test
