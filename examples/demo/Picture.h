#pragma once

#include "Edits.h"
#include "Song.h"

#include <filesystem>

/// Draws what became of the recording as an SVG image: its edits, the session, and the mixdown below, all on one time
/// scale. Throws std::runtime_error when it can't be written.
void DrawSong(const vtb::AudioSourceSequence::Ptr& inRecording, const std::vector<Edit>& inEdits, const Song& inSong,
              const vtb::AudioSourceSequence::Ptr& inMixdown, const std::filesystem::path& inPath);
