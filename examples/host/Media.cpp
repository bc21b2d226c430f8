#include "Host.h"

#include "vtbackend/AsyncOperations/files/ConformOperation.h"
#include "vtbackend/AsyncOperations/files/ExportAudioOperation.h"
#include "vtbackend/core/ExtendedErrorInfo.h"
#include "vtbackend/FerroHost/FerroAudioWriter.h"
#include "vtbackend/FerroHost/FerroFileWrapper.h"
#include "vtbackend/FerroHost/FerroHost.h"
#include "vtbackend/FerroHost/MediaReader.h"
#include "vtbackend/layers/vidavad/FileSupport.h"
#include "vtbackend/layers/vidavad/PropList.h"
#include "vtbackend/metadata/MetadataResourceBuffer.h"
#include "vtbackend/metadata/RiffMarkers.h"
#include "vtbackend/MixingEngine/effects/AudioFilterComponentRack.h"

#include <optional>
#include <string>

namespace host {

using namespace vtb;
using lumaudiofilterhost::PresetData;
using vidavad::filesupport::File;
using vidavad::filesupport::ToNativePath;
using vidavad::proplist::PropList;
using vidavad::utility::Guid;
using MetadataList = FerroAudioFileSettings::MetadataList;

namespace {

/// Names are bytes, and not all of them are UTF-8.
File GetFile(const std::filesystem::path& inPath) {
    return File(vidavad::filesupport::FromNativePath(std::filesystem::absolute(inPath).string()));
}

/// Some plug-ins keep the packet with titles and markers themselves, and tell of it among the other metadata.
bool ReadPacket(const File& inFile, const FerroAudioFileSettings& inSettings, XmpMetadata& outMetadata) {
    bool hasFailed = false;
    if (outMetadata.ReadFromFile(inFile.FullPath(), hasFailed, true)) return true;
    MetadataList items;
    inSettings.GetMetadata(items);
    for (const auto& item : items) {
        if (item->GetTypeID() != MetadataResource::GetXmpMetadataResourceID()) continue;
        std::string packet(item->GetSize(), '\0');
        hasFailed |= !item->ReadBytes(0, std::ssize(packet), packet.data()) || !outMetadata.Initialize(packet);
    }
    return !hasFailed;
}

/// Takes all of the file, on a thread of the engine: it may lie on a slow drive, or go away.
Media Read(const File& inFile, Job& ioJob) {
    FerroFileWrapper file;
    if (!FerroHost::Instance().OpenFile(inFile.FullPath(), file))
        throw std::runtime_error(ToNativePath(file.GetErrorInfo().GetErrorText()));
    const auto reader = file.GetMediaReader();
    boost::intrusive_ptr<FerroAudioFileSettings> settings;
    file.GetSettings(settings);
    settings->KeepMetadata();
    const XmpMetadata::Ptr metadata(new XmpMetadata);
    const bool hasPacket = ReadPacket(inFile, *settings, *metadata);

    const boost::intrusive_ptr<ConformOperation> copy(new ConformOperation({}, {}, reader));
    const boost::signals2::scoped_connection progress = copy->ConnectToProgressChangedSignal([&](float i, bool) {
        if (ioJob.SetProgress(i)) copy->Cancel();
    });
    copy->ProcessStart(true);
    ioJob.outcome = copy->GetOperationError();
    for (std::size_t i = 0; i < file.GetErrorInfo().GetWarningCount(); ++i)
        ioJob.outcome.AddWarning(file.GetErrorInfo().GetWarningText(i));
    if (!hasPacket) ioJob.outcome.AddWarning(u"Its titles could not be read.");

    AudioSelection audio;
    copy->GetAudioData(audio);
    const Document document =
        audio.empty() ? AudioSourceSequence::CreateEmpty(inFile.GetName(), reader->GetFormat())
                      : AudioSourceSequence::Create(inFile.GetName(), audio, reader->GetFormat().GetSampleType());
    return Media(document, metadata, settings);
}

/// With the markers as they are now, which the packet gets too.
boost::intrusive_ptr<FerroAudioFileSettings> MakeSettings(const Media& inMedia) {
    const auto markers = inMedia.markers->GetAllMarkers();
    inMedia.metadata->SetMarkers(markers, inMedia.document->GetSampleRate());
    auto settings = inMedia.settings->Clone();
    settings->SetAudioFormat(inMedia.document->GetAudioFormat());
    MetadataList chunks;
    settings->GetMetadata(chunks);
    InsertMarkersIntoRiffData(chunks, markers, inMedia.playList);
    settings->SetMetadata(chunks);
    return settings;
}

std::string GetChunkKey(int inNumber) {
    return "Chunk_" + std::to_string(inNumber);
}

}  // namespace

Media::Media(const Document& inDocument, const XmpMetadata::Ptr& inMetadata,
             const boost::intrusive_ptr<FerroAudioFileSettings>& inSettings)
    : document(inDocument), markers(new MarkerContainer), metadata(inMetadata), settings(inSettings) {
    // Most markers stand both in chunks, which all programs know, and in the packet.
    MetadataList chunks;
    std::vector<Marker::Ptr> found;
    settings->GetMetadata(chunks);
    ExtractMarkersFromRiffData(chunks, found, playList);
    markers->AddMarkers(found);
    metadata->GetPrimaryMarkers(found, document->GetSampleRate());
    std::erase_if(found, [&](const Marker::Ptr& i) { return !markers->FindMarkers(i->GetStart()).empty(); });
    metadata->GetSecondaryMarkers(found, document->GetSampleRate());  // which no chunk holds
    markers->AddMarkers(found);
}

Work<Media> Open(const std::filesystem::path& inPath) {
    const File file = GetFile(inPath);
    const auto media = std::make_shared<std::optional<Media>>();
    return {new Job(u"Open " + file.GetName(), [=](Job& ioJob) { *media = Read(file, ioJob); }),
            [=] { return **media; }};
}

Work<> Save(const Media& inMedia, const std::filesystem::path& inPath) {
    FerroFileWrapper file;
    FerroHost::Instance().NewFile(FerroHost::GetNativeHandlerID(FerroHost::kNativePlugin_Wave), file);
    const auto settings = MakeSettings(inMedia);
    inMedia.metadata->MarkContentChanged();
    inMedia.metadata->ApplyChangesForSaveAs("audio/wav");
    const File target = GetFile(inPath), noSource;
    return {new ExportAudioOperation(u"Save " + target.GetName(), target.GetName(),
                                     AudioSourceSequence::CreateSnapshot(inMedia.document), /*inOpenedFrom*/ {},
                                     noSource, target, /*inTemporary*/ target, file.GetAudioWriter(), settings,
                                     inMedia.metadata->Clone(), XmpMetadata::XmpHandlerIdUnknown(), /*inOptions*/ 0,
                                     /*inSavePeakFile: Open makes its own*/ false, ExportConstants::kExportType_SaveAs,
                                     /*inReadSpectralAudio*/ false, 0, 0, /*inIsRanged*/ false),
            [] {}, Queue::IOBound};  // of two to one name, the newer one is there in the end
}

PropList Describe(const Media& inMedia) {
    PropList description;
    MetadataList chunks;
    MakeSettings(inMedia)->GetMetadata(chunks);
    for (int i = 0; const auto& chunk : chunks) {
        std::string bytes(chunk->GetSize(), '\0');
        if (!chunk->ReadBytes(0, std::ssize(bytes), bytes.data())) continue;
        PropList& item = *description.NewSubList(GetChunkKey(i++));
        item.SetValue("Type", chunk->GetTypeID().AsString());
        item.SetValue("Place", chunk->GetLocationHint());
        item.SetValue("Bytes", bytes);
    }
    XmpMetadata::ByteString packet;
    inMedia.metadata->GetPayload(packet);
    description.SetValue("Packet", std::string(packet.begin(), packet.end()));

    AudioSourceSequence& document = *inMedia.document;
    const FadeParameters fade = document.GetFadeParams();
    description.SetValue("Gain", document.GetMasterGain());
    description.SetValue(
        "Fade", std::vector<std::int64_t>{fade.start, fade.end, fade.fadeIn, fade.logarithmic, fade.type, fade.flag1,
                                          fade.flag2, fade.flag3, fade.silenceEnd});
    description.SetValue("FadeCurve", fade.curve);
    PresetData effects(*description.NewSubList("Effects"));
    document.GetAudioFilterComponentRack()->SaveSettings(effects);
    return description;
}

Media Recall(const Document& inDocument, const PropList& inDescription) {
    MetadataList chunks;
    for (int i = 0; const PropList* const item = inDescription.GetSubList(GetChunkKey(i)); ++i) {
        std::u16string type;
        std::string bytes;
        double place = 1;
        item->GetValue("Type", type);
        item->GetValue("Place", place);
        item->GetValue("Bytes", bytes);
        const boost::intrusive_ptr<MetadataResourceBuffer> chunk(
            new MetadataResourceBuffer(Guid::StringToGUID(type), bytes.data(), bytes.size()));
        chunk->SetLocationHint(place);
        chunks.push_back(chunk);
    }
    const boost::intrusive_ptr<FerroAudioFileSettings> settings(new FerroAudioFileSettings);
    settings->SetMetadata(chunks);
    const XmpMetadata::Ptr metadata(new XmpMetadata);
    std::string packet;
    inDescription.GetValue("Packet", packet);
    metadata->Initialize(packet);
    const Media media(inDocument, metadata, settings);

    double gain = 0;
    if (inDescription.GetValue("Gain", gain)) inDocument->SetMasterGain(gain);
    FadeParameters fade;
    std::vector<std::int64_t> i;
    if (inDescription.GetValue("Fade", i) && i.size() == 9)
        fade = {i[0], i[1], i[2] != 0, i[3] != 0, std::int32_t(i[4]), 0, i[5] != 0, i[6] != 0, i[7] != 0, i[8]};
    inDescription.GetValue("FadeCurve", fade.curve);
    inDocument->SetFadeParams(fade);
    if (const PropList* const stored = inDescription.GetSubList("Effects")) {
        PropList effects = *stored;
        inDocument->GetAudioFilterComponentRack()->LoadSettings(PresetData(effects));
    }
    return media;
}

}  // namespace host
