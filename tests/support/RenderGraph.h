/// A small render graph that a test drives block by block, as a renderer would.
#pragma once

#include "support/Format.h"
#include "support/RenderSide.h"
#include "vtbackend/core/AudioBufferCache.h"
#include "vtbackend/layers/dsp/Samples.h"
#include "vtbackend/layers/lumaudiofilterhost/DelayLine.h"
#include "vtbackend/MixingEngine/automation/AutomationPass.h"
#include "vtbackend/MixingEngine/components/AudioComponentFactory.h"
#include "vtbackend/MixingEngine/components/AudioInplaceComponent.h"
#include "vtbackend/MixingEngine/components/RenderingContext.h"
#include "vtbackend/MixingEngine/components/SideChainInput.h"
#include "vtbackend/MixingEngine/outputs/AudioOutputComponent.h"
#include "vtbackend/MixingEngine/tracks/AudioRenderTrack.h"

#include <algorithm>
#include <initializer_list>
#include <vector>

namespace test {

/// A component that takes its time, and notes what it is asked to do.
class Latency : public vtb::AudioInplaceComponent {
public:
    // The delay line is built with the same number of samples that SetInitialDelay announces, so
    // the latency the component reports is the one its audio really has.
    Latency(std::uint64_t inChannels, std::int64_t inSamples)
        : AudioInplaceComponent(MakeFormat(inChannels)),
          mLine(new lumaudiofilterhost::DelayLine(8192, inSamples, static_cast<std::uint32_t>(inChannels))) {
        SetInitialDelay(inSamples);
    }
    using AudioComponent::SendLatencyChanged;
    // Hands out the member itself, so a test can reach the same input through sideChain.
    vtb::SideChainInput* GetSideChain() override { return &sideChain; }
    // Writes the block into the line first and then copies the delayed samples back over the same
    // buffer. The order matters: copying first would destroy the input before the line has it.
    void ProcessInplace(std::int64_t inPosition, vtb::AudioBuffer* ioBuffer, std::int64_t inCount,
                        std::int64_t) override {
        position = inPosition;
        mLine->WriteData(ioBuffer->GetBufferPtr(), inCount);
        float** delayed = mLine->GetDelayedOutput(inCount);
        for (std::uint32_t c = 0; c < mLine->GetChannelCount(); ++c)
            std::copy_n(delayed[c], inCount, ioBuffer->GetBufferPtr()[c]);
    }

    vtb::SideChainInput sideChain{*this};
    // Stays -1 until ProcessInplace runs for the first time, so a test can tell a component that
    // was never reached from one that rendered position 0.
    std::int64_t position = -1;  // of the last block

private:
    const boost::intrusive_ptr<lumaudiofilterhost::DelayLine> mLine;
};

// Tracks are made with MakeTrack and filled with Add, which only posts messages. Start applies
// these and prepares the tracks, and each Render then moves on by one block. Real-time work runs
// under a RenderSide guard, so a lock or an allocation in there fails the test, while the graph's
// own vectors are built and copied outside of it.
class RenderGraph {
public:
    // Also the block size of the run set in the constructor. Render reads this many samples from
    // its input, so the vector passed in must hold at least 256.
    static constexpr std::int64_t kBlock = 256;
    using TrackPtr = vtb::AudioRenderTrack::Ptr;
    using OutputPtr = vtb::AudioOutputComponent::Ptr;

    explicit RenderGraph(vtb::RenderingContextID inID = vtb::kRenderingContext_Playback)
        : context(new vtb::RenderingContext(inID)), queue(context->GetMessageQueue()) {
        queue->SetProcessing(true);
        vtb::RenderRun run;
        // The end lies far beyond what a test renders: 1 << 30 samples are 4,194,304 blocks of
        // 256, counted from position 0.
        run.SetOrder({.end = 1 << 30});
        run.blockSize = kBlock;
        context->SetRun(run);
    }
    // Messages that were never pumped can still hold references to tracks, as the one from
    // ChangeRun does, so they are dropped here.
    ~RenderGraph() { queue->Clear(); }

    TrackPtr MakeTrack(std::uint64_t inChannels, std::uint32_t inID = 0) const {
        const TrackPtr track(new vtb::AudioRenderTrack(MakeFormat(inChannels), context));
        track->SetTrackID(inID);
        return track;
    }
    /// The stage that leads from a track's channels to those of a destination; null: to a device of that width.
    static OutputPtr MakeOutput(std::uint64_t inSource, std::uint64_t inTarget, vtb::AudioRenderTrack* inTrack) {
        const auto component =
            vtb::AudioComponentFactory::GetInstance().CreatePannerComp(inSource, inTarget, MakeFormat(inSource));
        const auto output = boost::dynamic_pointer_cast<vtb::AudioOutputComponent>(component);
        output->SetOutputFormat(MakeFormat(inTarget));
        output->SetDestTrack(inTrack);
        return output;
    }
    // Nothing changes until the queue is pumped, by Start, Pump or the next Render.
    void Add(vtb::AudioRenderTrack& ioTrack, const vtb::AudioRenderTrack::ComponentList& inComponents) const {
        queue->Post(ioTrack.CreateChangeAudioComponentsMessage({}, inComponents, nullptr, false));
    }
    /// Times the outputs of all tracks at once.
    boost::intrusive_ptr<zedevirav::RealtimeMessage> CreateDelayMessage(
        std::initializer_list<TrackPtr> inTracks) const {
        // One message carries the delays of all the tracks, so no block is rendered with only some
        // of them changed. It is returned and not posted; the caller puts it on the queue.
        const boost::intrusive_ptr<zedevirav::RealtimeMultiMessage> message(new zedevirav::RealtimeMultiMessage);
        for (const TrackPtr& track : inTracks) message->AddMessage(track->CreateSetOutputDelayMessage());
        return message;
    }
    /// Of the whole graph, with the next block.
    void ChangeRun(const vtb::RenderingContext::ChangeRun& inChange, std::initializer_list<TrackPtr> inTracks = {}) {
        // The tracks are copied into a vector because the callback runs after this call has
        // returned, when the array behind an initializer list may be gone.
        queue->Post(context->CreateChangeRunMessage(inChange, [tracks = std::vector(inTracks)] {
            for (const TrackPtr& track : tracks) track->FollowRun();
        }));
    }
    void Start(std::initializer_list<TrackPtr> inTracks, std::int64_t inStart = 0) {
        // Components posted by Add have to be in place before PrepAudioData prepares the tracks.
        Pump();
        for (const TrackPtr& track : inTracks) track->PrepAudioData(inStart);
        position = inStart;
    }
    void Pump() const {
        {
            // The guard covers only the real-time half. Its scope ends before the control thread's
            // half, which is free to allocate and release.
            RenderSide guard;
            queue->PumpFromRealtimeThread();
        }
        queue->PumpFromControlThread();
    }

    /// Renders the next block of the tracks, which come in the order of their routes. Every channel of the first gets
    /// the input. Returns what the last one hands out, and nothing when it leads on.
    std::vector<std::vector<float>> Render(std::initializer_list<TrackPtr> inTracks,
                                           const std::vector<float>& inInput) {
        // All the channel pointers lead to the same samples. The vector is built here because
        // allocating under the guard below would count as a breach.
        std::vector<float*> input((*inTracks.begin())->GetTrackFormat().GetChannelCount(),
                                  const_cast<float*>(inInput.data()));
        vtb::AudioBufferCache* line = nullptr;
        bool hasOutput = false;
        {
            RenderSide guard;
            // Pending messages come first, then automation moves to this block, then the input is
            // added, and only then do the tracks render. Changes posted before the call therefore
            // apply to this very block.
            queue->PumpFromRealtimeThread();
            context->GetAutomationPass()->MoveTo({position, kBlock}, true);
            (*inTracks.begin())->AddToAudioInput(input.data(), kBlock);
            // Each track overwrites hasOutput, so the answer of the last one decides whether a
            // block is returned.
            for (const TrackPtr& track : inTracks) hasOutput = track->GetAudioData(position, &line, kBlock, false);
        }
        position += kBlock;
        std::vector<std::vector<float>> block;
        // Without output the loop ends before line is touched, as it may still be null, and the
        // result is empty.
        for (std::uint64_t c = 0; hasOutput && c < line->GetChannelCount(); ++c) {
            const float* samples = line->GetDelayedOutput(kBlock)[c];
            block.emplace_back(samples, samples + kBlock);
        }
        return block;
    }

    // Must stay declared before queue, which is initialised from it.
    const boost::intrusive_ptr<vtb::RenderingContext> context;
    const boost::intrusive_ptr<zedevirav::RealtimeMessageQueue> queue;
    std::int64_t position = 0;
};

}  // namespace test
