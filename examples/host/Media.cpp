#include "Media.h"

#include "Engine.h"
#include "vtbackend/AsyncOperations/files/ConformOperation.h"
#include "vtbackend/AsyncOperations/files/ExportAudioOperation.h"
#include "vtbackend/core/ExtendedErrorInfo.h"
#include "vtbackend/FerroHost/FerroAudioWriter.h"
#include "vtbackend/FerroHost/FerroHost.h"
#include "vtbackend/FerroHost/MediaReader.h"

#include <iostream>
#include <stdexcept>

namespace host {

using namespace vtb;
using vidavad::filesupport::File;
using vidavad::filesupport::ToNativePath;
using vidavad::utility::UTF16to8;

namespace {

const vidavad::utility::Guid& GetWaveFormat() {
    static const vidavad::utility::Guid sID = FerroHost::GetNativeHandlerID(FerroHost::kNativePlugin_Wave);
    return sID;
}

/// Names are bytes, and not all of them are UTF-8.
File GetFile(const std::filesystem::path& inPath) {
    return File(vidavad::filesupport::FromNativePath(std::filesystem::absolute(inPath).string()));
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
    Opening opening(inPath);
    Run(opening.GetOperation());
    return opening.Finish();
}

void Save(const Media& inMedia, const std::filesystem::path& inPath) {
    Saving saving(inMedia, inPath);
    Run(saving.GetOperation());
    saving.Finish();
}

Opening::Opening(const std::filesystem::path& inPath) : mFile(GetFile(inPath)) {
    if (!FerroHost::Instance().OpenFile(mFile.FullPath(), mMedia))
        throw std::runtime_error(inPath.string() + ": " + UTF16to8(mMedia.GetErrorInfo().GetErrorText()));
    for (std::size_t i = 0; i < mMedia.GetErrorInfo().GetWarningCount(); ++i)
        PrintWarning(mMedia.GetErrorInfo().GetWarningText(i));
    mOperation = new ConformOperation(u"Open " + mFile.GetName(), mFile.GetName(), mMedia.GetMediaReader());
}

Media Opening::Finish() {
    CheckEnd(mOperation);
    const auto& copy = static_cast<const ConformOperation&>(*mOperation);
    std::u16string warning;  // of audio that is missing
    copy.GetCompletionText(warning);
    PrintWarning(warning);
    AudioSelection audio;
    copy.GetAudioData(audio);
    if (audio.empty()) throw std::runtime_error(ToNativePath(mFile.FullPath()) + ": There is no audio in it.");

    const MediaReader& reader = *mMedia.GetMediaReader();
    Media media(AudioSourceSequence::Create(mFile.GetName(), audio, reader.GetFormat().GetSampleType()));
    mMedia.GetSettings(media.settings);
    media.settings->SetAudioFormat(media.document->GetAudioFormat());
    media.settings->KeepMetadata();
    ReadMetadata(mFile.FullPath(), reader, media);
    return media;
}

Saving::Saving(const Media& inMedia, const std::filesystem::path& inPath) {
    FerroFileWrapper file;
    if (!FerroHost::Instance().NewFile(GetWaveFormat(), file))
        throw std::runtime_error("There is no plug-in for WAVE files.");
    inMedia.metadata->MarkContentChanged();
    inMedia.metadata->ApplyChangesForSaveAs("audio/wav");

    const File target = GetFile(inPath), noSource;
    mOperation = new ExportAudioOperation(
        u"Save " + target.GetName(), target.GetName(), inMedia.document, /*inOpenedFrom*/ {}, noSource, target,
        /*inTemporary*/ target, file.GetAudioWriter(), inMedia.settings, inMedia.metadata,
        XmpMetadata::XmpHandlerIdUnknown(), /*inOptions*/ 0, /*inSavePeakFile*/ true,
        ExportConstants::kExportType_SaveAs, /*inReadSpectralAudio*/ false, 0, 0, /*inIsRanged*/ false);
}

void Saving::Finish() {
    CheckEnd(mOperation);
    PrintWarning(static_cast<const ExportAudioOperation&>(*mOperation).GetWarningText());
}

}  // namespace host
