/// What applications do with a document: edits that don't click and can be undone, and the results of operations.
#pragma once

#include "Media.h"
#include "vtbackend/AsyncOperations/processing/AsyncSequenceRenderOperation.h"

#include <cstdint>

namespace host {

using Document = vtb::AudioSourceSequence::Ptr;

// All throw std::runtime_error when the document doesn't take the edit, and those that run an operation as Run does.

/// Takes a stretch out, and joins the rest.
void Cut(const Document& inDocument, std::int64_t inStart, std::int64_t inEnd);
/// Out of the audio and its markers.
void Cut(const Media& inMedia, std::int64_t inStart, std::int64_t inEnd);
/// Puts audio of the same sample rate and number of channels in the place of a stretch. The fades at both ends are at
/// most so long.
void Paste(const Document& inDocument, std::int64_t inStart, std::int64_t inEnd, vtb::AudioSelection inAudio,
           std::int64_t inLongestFade);
/// The end of the document and the start of the other one are heard together for as long as the crossfade.
void Append(const Document& inDocument, const Document& inOther, std::int64_t inCrossfade);

/// All audio as it is now. A copy of an hour costs next to nothing, so this is all that an undo needs.
vtb::AudioSelection Keep(const Document& inDocument);
void Undo(const Document& inDocument, const vtb::AudioSelection& inKept);

/// Runs an operation, and puts its result in the place of the audio that it was made for.
void Apply(const boost::intrusive_ptr<vtb::AsyncSequenceRenderOperation>& inOperation);
/// Makes gain, fade and effects part of the samples, as a saved file needs it.
void ApplyEffects(const Document& inDocument);
/// To another sample rate and number of channels. What was kept before doesn't fit afterwards.
void Convert(const Document& inDocument, int inSampleRate, const zodedezezuriz::AudioChannelLayout& inLayout);

}  // namespace host
