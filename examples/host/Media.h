/// Audio on its way from a file into a document, and back.
#pragma once

#include "vtbackend/AudioSourceSequence/AudioSourceSequence.h"
#include "vtbackend/FerroHost/FerroAudioFileSettings.h"
#include "vtbackend/metadata/XmpMetadata.h"

#include <filesystem>

namespace host {

/// A document, and what a file of it holds beside the audio.
struct Media {
    explicit Media(const vtb::AudioSourceSequence::Ptr& inDocument);

    vtb::AudioSourceSequence::Ptr document;
    boost::intrusive_ptr<vtb::FerroAudioFileSettings> settings;
    boost::intrusive_ptr<vtb::XmpMetadata> metadata;
};

// Both throw std::runtime_error with the reason where they fail.

/// A file of any format for which there is a plug-in. Copies the audio, so that the file may go away.
Media Open(const std::filesystem::path& inPath);
/// As a WAVE file. One that is there is replaced once the new one is whole.
void Save(const Media& inMedia, const std::filesystem::path& inPath);

}  // namespace host
