#include "Media.h"

#include "vtbackend/AsyncOperations/files/ConformOperation.h"
#include "vtbackend/AsyncOperations/files/ExportAudioOperation.h"
#include "vtbackend/core/ExtendedErrorInfo.h"
#include "vtbackend/FerroHost/FerroAudioWriter.h"
#include "vtbackend/FerroHost/FerroFileWrapper.h"
#include "vtbackend/FerroHost/FerroHost.h"
#include "vtbackend/FerroHost/MediaReader.h"
#include "vtbackend/layers/vidavad/FileSupport.h"
#include "vtbackend/metadata/RiffMarkers.h"

#include <algorithm>
#include <string>

namespace host {

using namespace vtb;
using vidavad::filesupport::File;
using vidavad::proplist::PropList;

namespace {

/// Names are bytes, and not all of them are UTF-8.
File GetFile(const std::filesystem::path& inPath) {
    return File(vidavad::filesupport::FromNativePath(std::filesystem::absolute(inPath).string()));
}

/// Whatever takes time, as an operation.
struct Job : AsyncOperation {
    Job(const std::u16string& inName, std::function<void(Job&)> inBody)
        : AsyncOperation(inName, inName), mBody(std::move(inBody)) {}
    void Process() override { mBody(*this); }
    using AsyncOperation::SetProgress;

    const std::function<void(Job&)> mBody;
};

/// Some plug-ins keep the packet with titles and markers themselves, and tell of it among the other metadata.
bool ReadMetadata(const File& inFile, const MediaReader& inReader, const Media& ioMedia) {
    bool hasFailed = false;
    if (!inReader.DoNotUseXmpHandler()) {
        ioMedia.metadata->ReadFromFile(inFile.FullPath(), hasFailed, true);
        return !hasFailed;
    }
    FerroAudioFileSettings::MetadataList items;
    ioMedia.settings->GetMetadata(items);
    for (const auto& item : items) {
        if (item->GetTypeID() != MetadataResource::GetXmpMetadataResourceID()) continue;
        std::string packet(item->GetSize(), '\0');
        hasFailed |= !item->ReadBytes(0, std::ssize(packet), packet.data()) || !ioMedia.metadata->Initialize(packet);
    }
    return !hasFailed;
}

/// Takes all of the file, on a thread of the engine: it may lie on a slow drive, or go away.
void Read(const File& inFile, Media& outMedia, AudioSelection& outAudio, Job& ioJob) {
    FerroFileWrapper file;
    if (!FerroHost::Instance().OpenFile(inFile.FullPath(), file))
        throw AsyncOperationException({AsyncOperationError::kGenericFailure, file.GetErrorInfo().GetErrorText()});
    AsyncOperationError warnings;
    for (std::size_t i = 0; i < file.GetErrorInfo().GetWarningCount(); ++i)
        warnings.AddWarning(file.GetErrorInfo().GetWarningText(i));
    const auto reader = file.GetMediaReader();
    file.GetSettings(outMedia.settings);
    outMedia.settings->SetAudioFormat(reader->GetFormat());
    outMedia.settings->KeepMetadata();
    if (!ReadMetadata(inFile, *reader, outMedia)) warnings.AddWarning(u"Its titles could not be read.");

    const boost::intrusive_ptr<ConformOperation> copy(new ConformOperation({}, {}, reader));
    const boost::signals2::scoped_connection progress = copy->ConnectToProgressChangedSignal([&](float i, bool) {
        if (ioJob.SetProgress(i)) copy->Cancel();
    });
    copy->ProcessStart(true);
    if (copy->GetOperationError().HasError()) throw AsyncOperationException(copy->GetOperationError());
    std::u16string missing;
    copy->GetCompletionText(missing);
    if (!missing.empty()) warnings.AddWarning(missing);
    copy->GetAudioData(outAudio);
    throw AsyncOperationException(warnings);  // which is no failure
}

/// A file can hold markers in two places: in chunks, which all programs know, and in the packet. Most stand in both.
void CollectMarkers(Media& ioMedia) {
    FerroAudioFileSettings::MetadataList chunks;
    std::vector<Marker::Ptr> cues, others;
    ioMedia.settings->GetMetadata(chunks);
    ExtractMarkersFromRiffData(chunks, cues, ioMedia.playList);
    ioMedia.markers->AddMarkers(cues);
    ioMedia.metadata->GetPrimaryMarkers(others, ioMedia.document->GetSampleRate());
    ioMedia.metadata->GetSecondaryMarkers(others, ioMedia.document->GetSampleRate());
    for (const Marker::Ptr& marker : others) {
        const auto cue = std::find_if(cues.begin(), cues.end(), [&](const Marker::Ptr& inCue) {
            return inCue->GetStart() == marker->GetStart() && inCue->GetName() == marker->GetName();
        });
        if (cue == cues.end()) {
            ioMedia.markers->AddMarker(marker);
        } else {
            (*cue)->SetContents(marker);
        }
    }
}

void PutMarkers(const Media& inMedia) {
    inMedia.metadata->SetMarkers(inMedia.markers->GetAllMarkers(), inMedia.document->GetSampleRate());
}

constexpr const char *kNote = "open-documents.xml", *kPacket = "Metadata";

}  // namespace

Media::Media(const Document& inDocument)
    : document(inDocument),
      markers(new MarkerContainer),
      metadata(new XmpMetadata),
      settings(new FerroAudioFileSettings) {}

Work<Media> Open(const std::filesystem::path& inPath) {
    const File file = GetFile(inPath);
    const auto media = std::make_shared<Media>(nullptr);
    const auto audio = std::make_shared<AudioSelection>();
    return {new Job(u"Open " + file.GetName(), [=](Job& ioJob) { Read(file, *media, *audio, ioJob); }), [=] {
                const zodedezezuriz::AudioFormat& format = media->settings->GetAudioFormat();
                media->document = audio->empty()
                                      ? AudioSourceSequence::CreateEmpty(file.GetName(), format)
                                      : AudioSourceSequence::Create(file.GetName(), *audio, format.GetSampleType());
                CollectMarkers(*media);
                return *media;
            }};
}

Work<> Save(const Media& inMedia, const std::filesystem::path& inPath) {
    FerroFileWrapper file;
    if (!FerroHost::Instance().NewFile(FerroHost::GetNativeHandlerID(FerroHost::kNativePlugin_Wave), file))
        throw std::runtime_error("There is no plug-in for WAVE files.");
    PutMarkers(inMedia);
    inMedia.metadata->MarkContentChanged();
    inMedia.metadata->ApplyChangesForSaveAs("audio/wav");
    const auto settings = inMedia.settings->Clone();
    settings->SetAudioFormat(inMedia.document->GetAudioFormat());
    FerroAudioFileSettings::MetadataList chunks;
    settings->GetMetadata(chunks);
    InsertMarkersIntoRiffData(chunks, inMedia.markers->GetAllMarkers(), inMedia.playList);
    settings->SetMetadata(chunks);

    const File target = GetFile(inPath), noSource;
    const AsyncOperation::Ptr save(new ExportAudioOperation(
        u"Save " + target.GetName(), target.GetName(), AudioSourceSequence::CreateSnapshot(inMedia.document),
        /*inOpenedFrom*/ {}, noSource, target, /*inTemporary*/ target, file.GetAudioWriter(), settings,
        inMedia.metadata->Clone(), XmpMetadata::XmpHandlerIdUnknown(), /*inOptions*/ 0, /*inSavePeakFile*/ true,
        ExportConstants::kExportType_SaveAs, /*inReadSpectralAudio*/ false, 0, 0, /*inIsRanged*/ false));
    return {save, [] {}};
}

Notebook::~Notebook() {
    std::error_code error;
    std::filesystem::remove(GetRecoveryFolder() / kNote, error);
}

Work<> Notebook::Write(const std::vector<Media>& inOpen) {
    std::vector<Document> documents;
    std::vector<std::string> packets;
    for (const Media& media : inOpen) {
        XmpMetadata::ByteString packet;
        PutMarkers(media);
        media.metadata->GetPayload(packet);
        packets.emplace_back(packet.begin(), packet.end());
        documents.push_back(AudioSourceSequence::CreateSnapshot(media.document));
    }
    const auto write = [=](Job&) {
        PropList note;
        for (std::size_t i = 0; i < documents.size(); ++i) {
            PropList& media = *note.NewSubList("Media_" + std::to_string(i));
            documents[i]->SerializeOut(media);
            media.SetValue(kPacket, packets[i]);
        }
        vidavad::filesupport::SafeSave file(GetFile(GetRecoveryFolder() / kNote));
        vidavad::proplist::utils::SavePropList(file.GetTempFile(), note);
        file.Commit();
    };
    return {new Job(u"Note what is open", write), [=, noted = mNoted] { *noted = documents; }, Queue::IOBound};
}

std::vector<Media> Notebook::Read() const {
    std::vector<Media> open;
    PropList note;
    const File file = GetFile(GetRecoveryFolder() / kNote);
    if (file.Exists()) vidavad::proplist::utils::LoadPropList(file, note);
    for (const auto& key : note.GetKeys()) {
        const PropList& media = *note.GetSubList(key);
        const Document document = AudioSourceSequence::CreateFromSerialized(media);
        if (!document) continue;  // its audio is away
        document->RescanPeakForCrashRecovery();
        std::string packet;
        media.GetValue(kPacket, packet);
        open.emplace_back(document).metadata->Initialize(packet);
        CollectMarkers(open.back());
    }
    return open;
}

}  // namespace host
