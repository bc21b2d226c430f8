/// Multitrack sessions: putting documents on tracks, and what comes of it. Times are samples.
#pragma once

#include "vtbackend/AudioSourceSequence/AudioSourceSequence.h"
#include "vtbackend/multitrack/AudioClipTrack.h"
#include "vtbackend/multitrack/AudioSourceSequenceClip.h"
#include "vtbackend/multitrack/MultitrackSequence.h"

#include <cstdint>

namespace host {

/// Below those that are there. It feeds the master.
vtb::AudioClipTrack::Ptr AddTrack(vtb::MultitrackSequence& ioSession, const vidavad::UTF16String& inName);

/// Plays the document from its beginning. The clip holds no audio of its own.
vtb::AudioSourceSequenceClip::Ptr AddClip(vtb::MultitrackSequence& ioSession, const vtb::AudioClipTrack::Ptr& inTrack,
                                          const vtb::AudioSourceSequence::Ptr& inDocument, std::int64_t inStart,
                                          std::int64_t inEnd);

/// All that is heard, as one document. Throws std::runtime_error where that fails.
vtb::AudioSourceSequence::Ptr MixDown(const vtb::MultitrackSequence& inSession);

}  // namespace host
