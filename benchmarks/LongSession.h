/// A session as long as a benchmark asks for.
#pragma once

#include "vtbackend/AudioSourceSequence/AudioSourceSequence.h"
#include "vtbackend/multitrack/AudioClipTrack.h"
#include "vtbackend/multitrack/AudioSourceSequenceClip.h"
#include "vtbackend/multitrack/MultitrackSequence.h"

#include <cstddef>
#include <cstdint>
#include <vector>

namespace benchmarks {

inline constexpr std::uint32_t kRate = 48000;
// A clip has 192,000 frames, which is four seconds.
inline constexpr std::int64_t kTracks = 10, kClipLength = 4 * kRate;

/// Ten tracks of clips, one behind the other.
inline vtb::MultitrackSequence::Ptr MakeSession(std::int64_t inClips) {
    const auto session = vtb::MultitrackSequence::Create(u"", zodedezezuriz::CreateStereoChannelLayout(), kRate);
    const auto format = session->GetAudioFormat();
    const auto audio = vtb::AudioSourceSequence::CreateEmpty(u"", format);
    // All clips play this one stretch of silence, so a longer session adds clips but no audio.
    audio->AddSilence(0, kClipLength, true);
    std::vector<vtb::AudioClipTrack::Ptr> tracks;
    for (std::int64_t i = 0; i < kTracks; ++i) {
        // The tracks join the session before any clip does, and are kept in a list so that a clip
        // can find its own by index.
        tracks.push_back(vtb::AudioClipTrack::Create(format, u""));
        session->AppendAudioClipTrack(tracks.back());
    }
    for (std::int64_t i = 0; i < inClips; ++i) {
        // The division has to come first, since it drops the remainder: clip 23 starts at 2 *
        // 192,000 = 384,000 on track 3. Ten clips in a row thus share a start, one on each track.
        const std::int64_t start = i / kTracks * kClipLength;
        session->AddAudioSourceSequenceClip(
            vtb::AudioSourceSequenceClip::CreateClip(start, start + kClipLength, 0, format, audio),
            tracks[static_cast<std::size_t>(i % kTracks)], false, true);
    }
    return session;
}

}  // namespace benchmarks
