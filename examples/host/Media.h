/// Audio on its way from a file into a document, and back.
#pragma once

#include "vtbackend/AudioSourceSequence/AudioSourceSequence.h"
#include "vtbackend/FerroHost/FerroAudioFileSettings.h"
#include "vtbackend/FerroHost/FerroFileWrapper.h"
#include "vtbackend/layers/vidavad/FileSupport.h"
#include "vtbackend/metadata/XmpMetadata.h"
#include "vtbackend/queues/AsyncOperation.h"

#include <filesystem>

namespace host {

/// A document, and what a file of it holds beside the audio.
struct Media {
    explicit Media(const vtb::AudioSourceSequence::Ptr& inDocument);

    vtb::AudioSourceSequence::Ptr document;
    boost::intrusive_ptr<vtb::FerroAudioFileSettings> settings;
    boost::intrusive_ptr<vtb::XmpMetadata> metadata;
};

// Both throw as Run does.

/// A file of any format for which there is a plug-in. Copies the audio, so that the file may go away.
Media Open(const std::filesystem::path& inPath);
/// As a WAVE file, with samples of the type that the media's settings tell. One that is there is replaced once the new
/// one is whole. It gets the document's samples: for what is only heard, call ApplyEffects (Edits.h) first.
void Save(const Media& inMedia, const std::filesystem::path& inPath);

// The same for an application with a main loop of its own, which calls RunPending whenever GetWakeDescriptor can be
// read: it gives the operation to AsyncQueueManager::Queue, or to Cancel, and calls Finish when it has heard of the
// end. Finish throws as CheckEnd does.

class Opening {
public:
    explicit Opening(const std::filesystem::path& inPath);
    const vtb::AsyncOperation::Ptr& GetOperation() const { return mOperation; }
    Media Finish();

private:
    const vidavad::filesupport::File mFile;
    vtb::FerroFileWrapper mMedia;
    vtb::AsyncOperation::Ptr mOperation;
};

class Saving {
public:
    Saving(const Media& inMedia, const std::filesystem::path& inPath);
    const vtb::AsyncOperation::Ptr& GetOperation() const { return mOperation; }
    void Finish();

private:
    vtb::AsyncOperation::Ptr mOperation;
};

}  // namespace host
