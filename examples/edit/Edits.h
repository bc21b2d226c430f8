/// The entries of an editor's Edit menu. Wherever they join audio anew, a short crossfade keeps the joint from
/// clicking.
#pragma once

#include "vtbackend/AudioSourceSequence/AudioSourceSequence.h"

#include <cstdint>

using Document = vtb::AudioSourceSequence::Ptr;
using Range = vidavad::value_range<std::int64_t>;  // samples

/// Copies no samples: a selection shares them with the document, however long it is.
vtb::AudioSelection Copy(const Document& inDocument, Range inRange);

void Cut(const Document& inDocument, Range inRange);

/// Puts the audio in place of the range. With an empty range it is inserted there.
void Paste(const Document& inDocument, Range inRange, const vtb::AudioSelection& inAudio);

/// Moves what follows behind the range.
void InsertSilence(const Document& inDocument, Range inRange);
