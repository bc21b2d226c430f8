/// Multitrack sessions: putting documents on tracks, and what comes of it. Times are samples.
#pragma once

#include "Media.h"
#include "vtbackend/multitrack/AudioClipTrack.h"
#include "vtbackend/multitrack/AudioSourceSequenceClip.h"
#include "vtbackend/multitrack/MultitrackSequence.h"

#include <cstdint>

namespace host {

/// Below those that are there. It feeds the master.
vtb::AudioClipTrack::Ptr AddTrack(vtb::MultitrackSequence& ioSession, const vidavad::UTF16String& inName);

/// Plays the document from its beginning. The clip holds no audio of its own. Throws std::runtime_error when the
/// document has another sample rate than the session: see Convert in Edits.h.
vtb::AudioSourceSequenceClip::Ptr AddClip(vtb::MultitrackSequence& ioSession, const vtb::AudioClipTrack::Ptr& inTrack,
                                          const Document& inDocument, std::int64_t inStart, std::int64_t inEnd);

/// All that is heard, with the echo behind the last clip. The session can be played and edited meanwhile. Throws
/// std::runtime_error when nothing is.
Work<Media> MixDown(const vtb::MultitrackSequence& inSession);

}  // namespace host
