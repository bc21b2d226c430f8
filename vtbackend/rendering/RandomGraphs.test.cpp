/*
 * Builds random graphs of tracks, effects, sends and side chains, changes them at random and
 * checks that they sound like a mix worked out without any latency. RandomGraph keeps the real
 * nodes together with a record of how they are connected, and Compare works out the expected block
 * from that record alone. Changes travel as messages through the queue, which Render empties
 * before it runs the tracks. After a change, Settle has to run before Compare, because the graph
 * as it was is heard for a while. One test does all this in turn, the other changes the graph
 * while two more threads render and pump.
 */
#include "support/RenderGraph.h"
#include "support/RenderSide.h"
#include "support/TestFilter.h"
#include "vtbackend/MixingEngine/effects/AudioComponentGroup.h"
#include "vtbackend/MixingEngine/effects/AudioFilterComponent.h"
#include "vtbackend/MixingEngine/outputs/AudioSendComponent.h"

#include <gtest/gtest.h>

#include <atomic>
#include <map>
#include <random>
#include <thread>

namespace vtb {
namespace {

using test::MakeFormat;
using test::RenderGraph;
using FilterPtr = AudioFilterComponent::Ptr;
using Block = std::vector<float>;
constexpr std::int64_t kBlock = RenderGraph::kBlock;

/// What the clips of a track hold at a position.
float GetContent(std::uint32_t inTrack, std::int64_t inPosition) {
    // Depends on nothing but track and position, so Compare can work it out by itself. Values run
    // from -1 to 1: track 0 at position 5 gives 5 * 3 % 17 = 15, then (15 - 8) / 8 = 0.875. The
    // factor differs from track to track, so mixed-up tracks can be told apart.
    return inPosition < 0 ? 0.0f : static_cast<float>(inPosition * (2 * inTrack + 3) % 17 - 8) / 8.0f;
}

/// Reads its content where the latencies behind it ask for it.
class Source : public AudioRenderTrack {
public:
    using AudioRenderTrack::AudioRenderTrack;

protected:
    void PrepInputData(std::int64_t inCount, bool inReverse) override {
        for (std::int64_t i = 0; i < inCount; ++i)
            mContent[static_cast<std::size_t>(i)] = GetContent(GetTrackID(), GetCurrentRenderPosition() + i);
        // Both channels point to the same buffer, so left and right carry the same content.
        float* channels[] = {mContent.data(), mContent.data()};
        AddToAudioInput(channels, inCount);
        AudioRenderTrack::PrepInputData(inCount, inReverse);
    }

private:
    // Room for kBlock samples, which is the most that RenderAnything, Compare and Settle ask for.
    Block mContent = Block(kBlock);
};

/// Tracks in the order of their routes, the last one being the main track, with effects that take time, sends to buses
/// and side chains, beside a mixer that knows no latency.
class RandomGraph : protected RenderGraph {
public:
    RandomGraph(RenderingContextID inContext, unsigned inSeed) : RenderGraph(inContext), mRandom(inSeed) {
        // Two to six tracks. They are all made before the first is routed, since an output needs
        // the node of a later track.
        const std::uint32_t count = 2 + Pick(5);
        for (std::uint32_t id = 0; id < count; ++id) {
            Track track;
            track.node = new Source(MakeFormat(2), context);
            track.node->SetTrackID(id);
            track.rack = new AudioComponentGroup(MakeFormat(2));
            track.rack->SetBypass(false);
            mTracks.push_back(track);
        }
        for (std::uint32_t id = 0; id < count; ++id) {
            Track& track = mTracks[id];
            // Leads to a later track, so there are no loops: of five tracks, track 1 goes to 2, 3
            // or 4. The last one gets the count itself, the index of the extra input that Compare
            // returns as the result.
            track.destination = id + 1 == count ? count : id + 1 + Pick(count - id - 1);
            track.filters = MakeFilters({});
            track.rack->LoadEffectList({track.filters.begin(), track.filters.end()});
            AudioRenderTrack* const destination = id + 1 == count ? nullptr : mTracks[track.destination].node.get();
            Add(*track.node, {track.rack, MakeOutput(2, 2, destination)});
        }
        // Comes after the filters of all tracks are made, as AddSend picks among those of its
        // destination. The last track is left out because there is no track behind it to send to.
        for (std::uint32_t id = 0; id + 1 < count; ++id) AddSend(id);
        Pump();
        for (const Track& track : mTracks) track.node->PrepAudioData(0);
        // Posted behind the messages of the sends, so that the delays are set after the graph is
        // complete.
        queue->Post(CreateDelays());
    }
    // Resets the nodes while all of them still exist; the members and the base are destroyed only
    // after this body.
    ~RandomGraph() {
        for (const Track& track : mTracks) track.node->Reset();
    }

    // Changes the record and the real graph alike. One case in four adds a send, one removes the
    // oldest, and two choose new filters. If the chosen track allows no such change, only the
    // delays are posted.
    void Change() {
        const std::uint32_t id = Pick(static_cast<std::uint32_t>(mTracks.size()));
        const boost::intrusive_ptr<zedevirav::RealtimeMultiMessage> message(new zedevirav::RealtimeMultiMessage);
        Track& track = mTracks[id];
        switch (Pick(4)) {
            case 0:
                if (id + 1 < mTracks.size()) AddSend(id);
                break;
            case 1:
                if (track.sends.empty()) break;
                // The message is made from the recorded component, so it has to come before the
                // entry is erased.
                message->AddMessage(track.node->CreateRemoveComponentMessage(track.sends.front().component));
                track.sends.erase(track.sends.begin());
                break;
            default:
                track.filters = MakeFilters(track.filters);
                message->AddMessage(
                    track.rack->CreateLoadEffectListMessage({track.filters.begin(), track.filters.end()}));
        }
        // Edit and delays travel in one message, so the render side gets them together. A new send
        // has been posted by AddSend already, and the delays follow it.
        message->AddMessage(CreateDelays());
        queue->Post(message);
    }

    /// A block of any length; gives the left channel.
    Block Render(std::int64_t inCount) {
        AudioBufferCache* line = nullptr;
        {
            const test::RenderSide guard;
            queue->PumpFromRealtimeThread();
            // Routes and sends lead only to later tracks, so in this order a track has all its
            // input before it runs. The line that is left at the end is that of the main track.
            for (const Track& track : mTracks) track.node->GetAudioData(position, &line, inCount, false);
        }
        position += inCount;
        const float* samples = line->GetDelayedOutput(inCount)[0];
        return {samples, samples + inCount};
    }
    // Draws from a generator of its own, because it runs on the device thread while Change uses
    // mRandom on another.
    void RenderAnything() { Render(1 + mBlockLengths() % kBlock); }

    /// The next block, and what it should be.
    std::pair<Block, Block> Compare() {
        // The start is noted now, since Render moves the position on at the end of this method.
        const std::int64_t count = 1 + Pick(kBlock), start = position;
        std::map<const AudioComponent*, Block> sideChains;
        // One input for each track and one more for what the main track puts out.
        std::vector<Block> inputs(mTracks.size() + 1, Block(static_cast<std::size_t>(count)));
        // A side chain that is met for the first time is an empty block; the resize gives it zeros
        // to add to.
        const auto add = [&](Block& ioTarget, const Block& inSource, float inGain) {
            ioTarget.resize(inSource.size());
            for (std::size_t i = 0; i < inSource.size(); ++i) ioTarget[i] += inGain * inSource[i];
        };
        for (std::uint32_t id = 0; id < mTracks.size(); ++id) {
            Block& block = inputs[id];
            for (std::int64_t i = 0; i < count; ++i) block[static_cast<std::size_t>(i)] += GetContent(id, start + i);
            for (const FilterPtr& filter : mTracks[id].filters) {
                // The filter's gain applies to the track alone, and the side chain is added after
                // it: 0.5 at a gain of 0.5 with 0.2 in the side chain gives 0.25 + 0.4 = 0.65.
                for (float& sample : block) sample *= filter->GetParam(0);
                if (sideChains.contains(filter.get())) add(block, sideChains[filter.get()], 2.0f);  // of both channels
            }
            // Sends take the track behind its filters, at the level that AddSend sets. If the
            // effect has since been dropped, the sum goes to a side chain that no filter reads and
            // is not heard.
            for (const Send& send : mTracks[id].sends)
                add(send.effect ? sideChains[send.effect.get()] : inputs[send.destination], block, 0.5f);
            add(inputs[mTracks[id].destination], block, 1.0f);
        }
        return {Render(count), inputs.back()};
    }
    /// Renders until nothing is heard any more of how it was before the last change.
    void Settle() {
        for (int block = 0; block < 40; ++block) Render(kBlock);
        queue->PumpFromControlThread();
    }
    // For the worker thread of a test, which cannot reach the queue because the base is protected.
    void PumpControl() const { queue->PumpFromControlThread(); }

private:
    struct Send {
        AudioSendComponent::Ptr component;
        // An index into mTracks, above that of the sending track.
        std::uint32_t destination;
        FilterPtr effect;  // whose side chain it feeds; null for a bus
    };
    struct Track {
        boost::intrusive_ptr<Source> node;
        AudioComponentGroup::Ptr rack;
        std::vector<FilterPtr> filters;
        std::vector<Send> sends;
        std::uint32_t destination = 0;
    };

    std::uint32_t Pick(std::uint32_t inCount) { return static_cast<std::uint32_t>(mRandom() % inCount); }

    // Keeps about two thirds of the old filters in a new order and mixes in up to two new ones,
    // with no more than four in all. Kept filters are the same objects, so sends to their side
    // chains stay valid.
    std::vector<FilterPtr> MakeFilters(const std::vector<FilterPtr>& inOld) {
        std::vector<FilterPtr> filters;
        for (const FilterPtr& filter : inOld)
            if (Pick(3) != 0) filters.push_back(filter);
        std::shuffle(filters.begin(), filters.end(), mRandom);
        for (std::uint32_t i = Pick(3); i > 0 && filters.size() < 4; --i) {
            const bool listens = Pick(2) == 0;
            const FilterPtr filter(new AudioFilterComponent(MakeFormat(2)));
            filter->SetVtComponent(new test::TestFilter(listens ? 0 : Pick(300)));
            filter->SetParam(0, Pick(2) == 0 ? 0.5f : 1.0f);
            if (listens)
                filter->GetAudioFilter()->SetSideChainTargetBus(
                    {zodedezezuriz::CreateStereoChannelLayout(), test::TestFilter::kBusType_SideChain});
            filters.insert(filters.begin() + Pick(static_cast<std::uint32_t>(filters.size()) + 1), filter);
        }
        return filters;
    }

    void AddSend(std::uint32_t inTrack) {
        Send send;
        // The track must not be the last, or Pick would divide by zero; both callers see to that.
        send.destination = inTrack + 1 + Pick(static_cast<std::uint32_t>(mTracks.size()) - inTrack - 1);
        // Each filter with a side chain has an even chance, and a later one replaces an earlier.
        // If none is chosen, the send goes to the input of the destination.
        for (const FilterPtr& filter : mTracks[send.destination].filters)
            if (filter->GetSideChain()->GetChannelCount() != 0 && Pick(2) == 0) send.effect = filter;
        send.component = new AudioSendComponent(MakeFormat(2), 0);
        send.component->SetOutputFormat(MakeFormat(2));
        send.component->SetSideChainComponent(send.effect);
        send.component->GetOutputComponent()->SetDestTrack(mTracks[send.destination].node.get());
        send.component->SetParam(AudioSendComponent::kPower, 1.0f);
        send.component->SetParam(AudioSendComponent::kLevel, 0.5f);
        queue->Post(mTracks[inTrack].node->CreateChangeAudioComponentsMessage({}, {send.component},
                                                                              mTracks[inTrack].rack, false));
        mTracks[inTrack].sends.push_back(send);
    }

    // Covers all tracks and not just the changed one: an effect that takes time on one track
    // changes how long the others must wait to stay in step with it.
    boost::intrusive_ptr<zedevirav::RealtimeMessage> CreateDelays() const {
        const boost::intrusive_ptr<zedevirav::RealtimeMultiMessage> message(new zedevirav::RealtimeMultiMessage);
        for (const Track& track : mTracks) message->AddMessage(track.node->CreateSetOutputDelayMessage());
        return message;
    }

    std::minstd_rand mRandom;        // control side
    std::minstd_rand mBlockLengths;  // render side
    std::vector<Track> mTracks;
};

// The tolerance grows with the level, as sends and routes add up: 0.001 at silence, 0.004 where
// 3.0 is expected.
void ExpectTheSame(const std::pair<Block, Block>& inRenderedAndExpected, unsigned inSeed) {
    const auto& [rendered, expected] = inRenderedAndExpected;
    for (std::size_t i = 0; i < expected.size(); ++i)
        ASSERT_NEAR(rendered[i], expected[i], 1e-3f * (1.0f + std::abs(expected[i])))
            << "seed " << inSeed << " at " << i;
}

class RandomGraphs : public ::testing::TestWithParam<RenderingContextID> {};
INSTANTIATE_TEST_SUITE_P(Contexts, RandomGraphs,
                         ::testing::Values(kRenderingContext_Offline, kRenderingContext_Playback));

TEST_P(RandomGraphs, SoundLikeAMixerWithoutLatencyAfterEveryChange) {
    for (unsigned seed = 1; seed <= 40 && !HasFatalFailure(); ++seed) {
        RandomGraph graph(GetParam(), seed);
        for (int round = 0; round < 5; ++round) {
            graph.Settle();
            for (int block = 0; block < 4; ++block) ASSERT_NO_FATAL_FAILURE(ExpectTheSame(graph.Compare(), seed));
            // Seeds divisible by 4 change nothing and just play on; seed 7 makes three changes a
            // round. They come last, so that the next round settles before it compares.
            for (unsigned change = seed % 4; change > 0; --change) graph.Change();
        }
    }
}

TEST(RandomGraphsThreads, SoundLikeAMixerAfterManyChangesWhilePlaying) {
    for (unsigned seed = 1; seed <= 10; ++seed) {
        RandomGraph graph(kRenderingContext_Playback, seed);
        std::atomic<bool> ends{false};
        std::atomic<int> blocks{0};
        std::thread device([&] {
            for (; !ends; ++blocks) graph.RenderAnything();
        });
        std::thread worker([&] {
            while (!ends) graph.PumpControl();
        });
        for (int change = 0; change < 200; ++change) {
            graph.Change();
            // At every sixteenth change this waits until the device has finished another block, so
            // that the changes are spread over the playing and do not all pile up in the queue. At
            // the others the condition fails at once.
            for (const int before = blocks; change % 16 == 0 && blocks == before;) std::this_thread::yield();
        }
        ends = true;
        device.join();
        worker.join();
        // Both threads have ended, so this one may take the render side and compare the outcome of
        // all 200 changes.
        graph.Settle();
        for (int block = 0; block < 4; ++block) ASSERT_NO_FATAL_FAILURE(ExpectTheSame(graph.Compare(), seed));
    }
}

}  // namespace
}  // namespace vtb
