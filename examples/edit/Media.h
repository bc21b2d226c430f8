/// Audio on its way into a document, through effects, and out into a file. Throws std::runtime_error with the reason
/// where that fails.
#pragma once

#include "Edits.h"

#include <filesystem>

namespace vtb {
class AudioComponent;
}

/// The document reads its samples where they lie in the file.
Document OpenWave(const std::filesystem::path& inPath);

/// What an effect, a rack of effects or a fade makes of a range, ready to be pasted over it.
vtb::AudioSelection Process(const Document& inDocument, Range inRange, vtb::AudioComponent& ioEffect);

/// In the document's own sample type. A file that is there is replaced once the new one is whole.
void WriteWave(const Document& inDocument, const std::filesystem::path& inPath);
