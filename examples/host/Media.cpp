#include "Media.h"

#include "Engine.h"
#include "vtbackend/AsyncOperations/files/ConformOperation.h"
#include "vtbackend/AsyncOperations/files/ExportAudioOperation.h"
#include "vtbackend/core/ExtendedErrorInfo.h"
#include "vtbackend/FerroHost/FerroAudioWriter.h"
#include "vtbackend/FerroHost/FerroFileWrapper.h"
#include "vtbackend/FerroHost/FerroHost.h"
#include "vtbackend/FerroHost/MediaReader.h"

#include <iostream>
#include <stdexcept>

namespace host {

using namespace vtb;
using vidavad::filesupport::File;
using vidavad::utility::UTF16to8;

namespace {

const vidavad::utility::Guid& GetWaveFormat() {
    static const vidavad::utility::Guid sID = FerroHost::GetNativeHandlerID(FerroHost::kNativePlugin_Wave);
    return sID;
}

void PrintWarning(const std::u16string& inText) {
    if (!inText.empty()) std::cout << UTF16to8(inText) << "\n";
}

/// Some plug-ins keep the packet with titles and markers themselves, and tell of it among the other metadata. Without
/// one that can be read the media gets a new one.
void ReadMetadata(const std::u16string& inPath, const MediaReader& inReader, Media& ioMedia) {
    if (!inReader.DoNotUseXmpHandler()) {
        bool hasFailed = false;
        ioMedia.metadata->ReadFromFile(inPath, hasFailed, true);
        return;
    }
    FerroAudioFileSettings::MetadataList items;
    ioMedia.settings->GetMetadata(items);
    for (const auto& item : items) {
        if (item->GetTypeID() != MetadataResource::GetXmpMetadataResourceID()) continue;
        std::string packet(item->GetSize(), '\0');
        if (item->ReadBytes(0, static_cast<std::int64_t>(packet.size()), packet.data()))
            ioMedia.metadata->Initialize(packet);
    }
}

}  // namespace

Media::Media(const AudioSourceSequence::Ptr& inDocument)
    : document(inDocument), settings(new FerroAudioFileSettings), metadata(new XmpMetadata) {
    settings->SetAudioFormat(document->GetAudioFormat());
}

Media Open(const std::filesystem::path& inPath) {
    const std::u16string path = std::filesystem::absolute(inPath).u16string(), name = inPath.filename().u16string();
    FerroFileWrapper file;
    if (!FerroHost::Instance().OpenFile(path, file))
        throw std::runtime_error(inPath.string() + ": " + UTF16to8(file.GetErrorInfo().GetErrorText()));
    for (std::size_t i = 0; i < file.GetErrorInfo().GetWarningCount(); ++i)
        PrintWarning(file.GetErrorInfo().GetWarningText(i));

    const boost::intrusive_ptr<ConformOperation> copy(
        new ConformOperation(u"Open " + name, name, file.GetMediaReader()));
    Run(copy);
    std::u16string warning;  // of audio that is missing
    copy->GetCompletionText(warning);
    PrintWarning(warning);
    AudioSelection audio;
    copy->GetAudioData(audio);
    if (audio.empty()) throw std::runtime_error(inPath.string() + ": There is no audio in it.");

    Media media(AudioSourceSequence::Create(name, audio, file.GetMediaReader()->GetFormat().GetSampleType()));
    file.GetSettings(media.settings);
    media.settings->SetAudioFormat(media.document->GetAudioFormat());
    media.settings->KeepMetadata();
    ReadMetadata(path, *file.GetMediaReader(), media);
    return media;
}

void Save(const Media& inMedia, const std::filesystem::path& inPath) {
    FerroFileWrapper file;
    if (!FerroHost::Instance().NewFile(GetWaveFormat(), file))
        throw std::runtime_error("There is no plug-in for WAVE files.");
    inMedia.metadata->MarkContentChanged();
    inMedia.metadata->ApplyChangesForSaveAs("audio/wav");

    const File target(std::filesystem::absolute(inPath).u16string()), noSource;
    const boost::intrusive_ptr<ExportAudioOperation> save(new ExportAudioOperation(
        u"Save " + target.GetName(), target.GetName(), inMedia.document, /*inOpenedFrom*/ {}, noSource, target,
        /*inTemporary*/ target, file.GetAudioWriter(), inMedia.settings, inMedia.metadata,
        XmpMetadata::XmpHandlerIdUnknown(), /*inOptions*/ 0, /*inSavePeakFile*/ true,
        ExportConstants::kExportType_SaveAs, /*inReadSpectralAudio*/ false, 0, 0, /*inIsRanged*/ false));
    Run(save);
    PrintWarning(save->GetWarningText());
}

}  // namespace host
