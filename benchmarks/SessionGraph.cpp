/*
 * Checks that the cost of a session's render graph depends on what is heard and not on how many
 * clips exist. Two comparisons run the same work on renderers for 20000 and 200 clips: starting
 * and stopping, and jumping between positions near the beginning. The third takes its own times,
 * for a block of one clip that is faded under many or few others.
 */
#include "Harness.h"
#include "LongSession.h"

#include "vtbackend/layers/zedevirav/Streams.h"
#include "vtbackend/rendering/MultitrackSequenceRenderer.h"

#include <algorithm>
#include <functional>
#include <limits>
#include <vector>

namespace {

using namespace vtb;
using benchmarks::kClipLength;
using benchmarks::kRate;
using benchmarks::MakeSession;

constexpr std::int64_t kBlock = 512;

/// The graph of two sessions of which the same is heard: clips cost something only when playback comes to them.
benchmarks::Pair CompareLengths(const std::function<void(MultitrackSequenceRenderer&)>& inWork) {
    // Session and renderer are built here, once, and stay out of the timed work. The returned
    // closure holds its own copy of inWork, because the reference ends with this call. Work has to
    // leave the renderer stopped, as the next run starts it again.
    const auto make = [&](std::int64_t inClips) {
        return [inWork, renderer = MultitrackSequenceRenderer::Create(
                            MakeSession(inClips), nullptr, kRenderingContext_Playback)] { inWork(*renderer); };
    };
    return {.subject = make(20000), .baseline = make(200)};
}

void StartGraph(MultitrackSequenceRenderer& ioRenderer) {
    // The end is the same for both sessions, however long they are.
    ioRenderer.Start(0, std::numeric_limits<std::int32_t>::max(), 0, kBlock, true, false);
}
void RunGraph(MultitrackSequenceRenderer& ioRenderer, std::int64_t inPosition) {
    // No output is asked for here, so the channel pointer is null.
    ioRenderer.GetAudioData(inPosition, kBlock, nullptr, -1, false, false, false);
}

/// A block of music under effects of other clips: so many lie over it, and fade it.
double GetBlockOfBed(int inNeighbours) {
    const auto session = MultitrackSequence::Create(u"", zodedezezuriz::CreateStereoChannelLayout(), kRate);
    const auto format = session->GetAudioFormat();
    const auto audio = AudioSourceSequence::CreateEmpty(u"", format);
    audio->AddSilence(0, kClipLength, true);
    const auto track = AudioClipTrack::Create(format, u"");
    session->AppendAudioClipTrack(track);
    const auto bed = AudioSourceSequenceClip::CreateClip(0, kClipLength, 0, format, audio);
    // The neighbours are never added to the session. They exist only through this vector and the
    // fades that name them.
    std::vector<AudioClip::Ptr> neighbours;
    for (int i = 0; i < inNeighbours; ++i) {
        neighbours.push_back(AudioSourceSequenceClip::CreateClip(0, kClipLength, 0, format, audio));
        neighbours.back()->SetZOrder(1);
        // The fades are spread evenly over the clip and last ten samples each. With two neighbours
        // they start at zero and at half the length.
        const std::int64_t start = i * (kClipLength / inNeighbours);
        bed->SetStackFadeOutParams(neighbours.back(), {.start = start, .end = start + 10, .fadeIn = true});
    }
    session->AddAudioSourceSequenceClip(bed, track, false, true);
    const auto renderer = MultitrackSequenceRenderer::Create(session, kRenderingContext_Offline);
    renderer->Start(0, kClipLength, 0, kBlock, true, false);
    // The fastest block is the one least disturbed by the rest of the system. A remainder shorter
    // than a block is left out.
    double fastest = std::numeric_limits<double>::max();
    for (std::int64_t position = 0; position + kBlock <= kClipLength; position += kBlock)
        fastest = std::min(fastest, benchmarks::MeasureSeconds([&] {
                               float** channels = nullptr;
                               renderer->GetAudioData(position, kBlock, &channels, -1, false, false, false);
                           }));
    renderer->Stop();
    return fastest;
}

const benchmarks::Comparison kStart("The graph of a session: a start and a stop beside 20000 clips to 200", 1.5, [] {
    return CompareLengths([](MultitrackSequenceRenderer& ioRenderer) {
        StartGraph(ioRenderer);
        ioRenderer.Stop();
    });
});
const benchmarks::Comparison kJumps("The graph of a session: 1000 jumps and blocks beside 20000 clips to 200", 1.5, [] {
    return CompareLengths([](MultitrackSequenceRenderer& ioRenderer) {
        StartGraph(ioRenderer);
        for (std::int64_t i = 0; i < 1000; ++i) {
            // The target goes round three places: 0, one clip length, two clip lengths, then 0
            // again. Each jump is prepared for the very position that is fetched next.
            ioRenderer.PrepareJump(i % 3 * kClipLength);
            RunGraph(ioRenderer, i % 3 * kClipLength);
        }
        ioRenderer.Stop();
    });
});
const benchmarks::Comparison kFades("The graph of a session: a block faded under 2000 clips to one under 2", 2.0, [] {
    // Returns finished times instead of work to be timed, since building these sessions must not
    // count.
    return benchmarks::Figures{.subject = GetBlockOfBed(2000), .baseline = GetBlockOfBed(2)};
});

}  // namespace
