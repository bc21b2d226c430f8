/// Audio on its way into a document, through effects, and out into a file. Throws std::runtime_error with the reason
/// where that fails.
#pragma once

#include "Edits.h"
#include "vtbackend/FerroHost/FerroAudioFileSettings.h"
#include "vtbackend/metadata/XmpMetadata.h"

#include <filesystem>

namespace vtb {
class AudioComponent;
}

/// A document, and what else the file had that it comes from.
struct Recording {
    Document document;
    boost::intrusive_ptr<vtb::FerroAudioFileSettings> settings;
    boost::intrusive_ptr<vtb::XmpMetadata> metadata;
};

/// Copies the audio, so that the file may go away.
Recording OpenWave(const std::filesystem::path& inPath);

/// What an effect, a rack of effects or a fade makes of a range, ready to be pasted over it.
vtb::AudioSelection Process(const Document& inDocument, Range inRange, vtb::AudioComponent& ioEffect);

/// In the format that it was opened in. A file that is there is replaced once the new one is whole.
void SaveWave(const Recording& inRecording, const std::filesystem::path& inPath);
