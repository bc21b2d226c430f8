/*
 * Measures what one clip costs in heap memory when 10,000 of them lie end to end on one track, all
 * over the same empty document. Document and track exist before the measurement starts, so the
 * figure holds the clips and whatever the track grows by to take them in.
 */
#include "Harness.h"
#include "Memory.h"

#include "vtbackend/AudioSourceSequence/AudioSourceSequence.h"
#include "vtbackend/multitrack/AudioClipTrack.h"
#include "vtbackend/multitrack/AudioSourceSequenceClip.h"

namespace {

using namespace vtb;

constexpr std::int64_t kClipLength = 1000;

AudioSourceSequenceClip::Ptr MakeClip(const AudioSourceSequence::Ptr& inDocument, std::int64_t inStart) {
    return AudioSourceSequenceClip::CreateClip(inStart, inStart + kClipLength, 0, inDocument->GetAudioFormat(),
                                               inDocument);
}

const benchmarks::Comparison kBytes("Clips: bytes of one among 10,000 on a track, in KB", 16.0, [] {
    const auto format = zodedezezuriz::AudioFormat::CreateDefaultAudioFormat(2, 48000);
    const auto document = AudioSourceSequence::CreateEmpty(u"", format);
    const auto track = AudioClipTrack::Create(format, u"");
    std::int64_t start = 0;
    const double bytes = benchmarks::MeasureBytes(10'000, [&] {
        const auto clip = MakeClip(document, start);
        // Clip 3 runs from 3000 to 4000, where the next one starts.
        start += kClipLength;
        track->AddClip(clip);
        return clip;
    });
    // Dividing by 1024 makes the ratio read as KB: 8192 bytes show as 8.00.
    return benchmarks::Figures{.subject = bytes, .baseline = 1024.0};
});

}  // namespace
