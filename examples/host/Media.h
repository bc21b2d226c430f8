/// Audio on its way from a file into a document, and back.
#pragma once

#include "Engine.h"
#include "vtbackend/AudioSourceSequence/AudioSourceSequence.h"
#include "vtbackend/FerroHost/FerroAudioFileSettings.h"
#include "vtbackend/Markers/MarkerContainer.h"
#include "vtbackend/Markers/PlayListItem.h"
#include "vtbackend/metadata/XmpMetadata.h"

#include <filesystem>
#include <memory>
#include <vector>

namespace host {

using Document = vtb::AudioSourceSequence::Ptr;

/// A document, and what a file of it holds beside the audio. Copies share it all.
struct Media {
    explicit Media(const Document& inDocument);

    Document document;
    vtb::MarkerContainer::Ptr markers;                           // they follow the edits in Edits.h
    std::vector<vtb::PlayListItem::Ptr> playList;                // of these markers
    boost::intrusive_ptr<vtb::XmpMetadata> metadata;             // titles, and when the audio was recorded
    boost::intrusive_ptr<vtb::FerroAudioFileSettings> settings;  // with what other programs have put into the file
};

/// A file of any format for which there is a plug-in. Copies the audio, so that the file may go away.
Work<Media> Open(const std::filesystem::path& inPath);
/// As a WAVE file of what the media is now, in the document's sample type. One that is there is replaced once the new
/// one is whole. It gets the document's samples: for what is only heard, call ApplyEffects (Edits.h) first.
Work<> Save(const Media& inMedia, const std::filesystem::path& inPath);

/// Tells the next run what is open: after a crash that has it all back, with titles and markers. For a program to have
/// one, as long as it works.
class Notebook {
public:
    Notebook() = default;
    ~Notebook();
    Notebook(const Notebook&) = delete;

    Work<> Write(const std::vector<Media>& inOpen);
    std::vector<Media> Read() const;  // before the first Write

private:
    const std::shared_ptr<std::vector<Document>> mNoted =
        std::make_shared<std::vector<Document>>();  // keep their audio
};

}  // namespace host
