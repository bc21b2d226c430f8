/*
 * Covers two costs of rendering. The first pulls a long sequence through an offline renderer and
 * compares that with reading the same sequence in equal blocks. The second builds a graph of
 * tracks and buses and times only the message that recomputes its render order. That graph is
 * changed through a message queue: commands are posted first and take effect when the queue is
 * pumped.
 */
#include "HourOfStereo.h"

#include "vtbackend/core/PerformanceSettings.h"
#include "vtbackend/MixingEngine/components/RenderingContext.h"
#include "vtbackend/MixingEngine/outputs/AudioOutputComponent.h"
#include "vtbackend/rendering/AudioSourceSequenceRenderer.h"

#include <memory>

namespace {

using benchmarks::HourOfStereo;

// The renderer must not be running on entry and is stopped again on return. The block has to be
// positive, or the loop would not advance.
void Render(vtb::AudioSourceSequenceRenderer& ioRenderer, std::int64_t inBlock) {
    ioRenderer.Start(0, HourOfStereo::kLength, 0, static_cast<std::int32_t>(inBlock), true, false);
    for (std::int64_t start = 0; start < HourOfStereo::kLength; start += inBlock) {
        float** channels = nullptr;
        ioRenderer.GetAudioData(start, std::min(inBlock, HourOfStereo::kLength - start), &channels, -1, false, false,
                                false);
        benchmarks::Keep(channels[0][0]);
    }
    ioRenderer.Stop();
}

const benchmarks::Comparison kRender("Hour of stereo: rendering it through an empty chain to reading it", 1.3, [] {
    const auto document = std::make_shared<HourOfStereo>();
    const std::int64_t block = vtb::perf::GetSequenceRendererBlockSize();
    return benchmarks::Pair{.subject =
                                [=] {
                                    // The renderer is created in each run, so its setup counts.
                                    // The temporary lives until Render returns, which keeps the
                                    // reference valid.
                                    Render(*vtb::AudioSourceSequenceRenderer::Create(
                                               document->sequence, document->format, vtb::kRenderingContext_Offline),
                                           block);
                                },
                            .baseline = [=] { document->Read(block); }};
});

/// Tracks that feed the first bus, and buses that each feed the next ten.
class Session {
public:
    // Tracks come first in the vector and buses after them, and links only lead to higher indices,
    // so there is no cycle. With 200 tracks and 30 buses, bus 200 feeds 201 to 210, bus 228 feeds
    // only 229, and 229 feeds none. That makes 445 links, against 23 in the small session. Paths
    // multiply much faster: 512 lead from bus 200 to bus 210 alone, so a search that followed each
    // path would be slow.
    Session(int inTracks, int inBuses) {
        for (int i = 0; i < inTracks + inBuses; ++i) mTracks.emplace_back(new vtb::AudioRenderTrack(mFormat, mContext));
        for (int i = 0; i < inTracks; ++i) Connect(i, inTracks);
        for (int i = inTracks; i < inTracks + inBuses; ++i)
            for (int next = i + 1; next <= i + 10 && next < inTracks + inBuses; ++next) Connect(i, next);
        mContext->GetMessageQueue()->Post(mGroup->CreateAddTracksMessage(mTracks, false));
        mContext->GetMessageQueue()->PumpFromControlThread();
    }
    // Runs while the context, the group and the tracks still exist, so messages left in the queue
    // go before what they refer to.
    ~Session() { mContext->GetMessageQueue()->Clear(); }

    // The graph stays as it is, so each run repeats the same search.
    void FindRenderOrder() const {
        mContext->GetMessageQueue()->Post(mGroup->CreateUpdateRenderListMessage());
        mContext->GetMessageQueue()->PumpFromControlThread();
    }

private:
    // Looks both tracks up by index, so mTracks must be full before the first call. The link is
    // only posted here; the constructor pumps the queue.
    void Connect(int inFrom, int inTo) const {
        const vtb::AudioOutputComponent::Ptr output(new vtb::AudioOutputComponent(mFormat));
        output->SetDestTrack(mTracks[static_cast<std::size_t>(inTo)].get());
        mContext->GetMessageQueue()->Post(
            mTracks[static_cast<std::size_t>(inFrom)]->CreateAddComponentMessage(output, nullptr, false));
    }

    const zodedezezuriz::AudioFormat mFormat = zodedezezuriz::AudioFormat::CreateDefaultAudioFormat(2, 48'000);
    // Declared before the group, which is constructed from it.
    const boost::intrusive_ptr<vtb::RenderingContext> mContext{
        new vtb::RenderingContext(vtb::kRenderingContext_Playback)};
    const vtb::AudioTrackGroupRenderer::Ptr mGroup{new vtb::AudioTrackGroupRenderer(mContext)};
    vtb::AudioTrackGroupRenderer::TrackVector mTracks;
};

const benchmarks::Comparison kOrder("Render order: 200 tracks and 30 buses to 20 tracks and 3 buses", 50.0, [] {
    const auto large = std::make_shared<Session>(200, 30), small = std::make_shared<Session>(20, 3);
    return benchmarks::Pair{.subject = [=] { large->FindRenderOrder(); },
                            .baseline = [=] { small->FindRenderOrder(); }};
});

}  // namespace
