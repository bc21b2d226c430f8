#include "vtbackend/rendering/AudioTrackGroupRenderer.h"

#include "support/RenderGraph.h"
#include "vtbackend/layers/lumaudiodevice/AudioDevice.h"
#include "vtbackend/MixingEngine/tracks/AudioContentReader.h"
#include "vtbackend/rendering/AudioRenderContentTrack.h"

#include <gtest/gtest.h>

#include <cmath>
#include <optional>

namespace vtb {
namespace {

using test::Latency;
using test::RenderGraph;
using TrackPtr = AudioRenderTrack::Ptr;

constexpr std::int64_t kBlock = 256;
constexpr std::int64_t kImpulse = 1000;

/// An impulse at one position of the timeline, or ones everywhere.
class TestReader : public AudioContentReader {
public:
    explicit TestReader(std::optional<std::int64_t> inImpulse) : mImpulse(inImpulse) {}
    std::int64_t ReadAudioData(float** outChannels, std::int64_t inPosition, std::int64_t inCount, bool) override {
        for (std::int64_t i = 0; i < inCount; ++i)
            outChannels[0][i] = !mImpulse || inPosition + i == *mImpulse ? 1.0f : 0.0f;
        return inCount;
    }

private:
    const std::optional<std::int64_t> mImpulse;
};

/// A group over mono tracks that all lead to a master on the device that is driven by hand.
class TrackGroup : public ::testing::Test {
protected:
    TrackGroup() {
        const auto layout = test::MakeFormat(1).GetChannelLayout();
        lumaudiodevice::UseManualDevice({.inputLayout = layout, .outputLayout = layout});
        lumaudiodevice::SetCycleFunction([this](std::uint32_t inSamples) {
            const test::RenderSide guard;
            mGraph.queue->PumpFromRealtimeThread();
            mGroup->GetAudioData(mPosition, inSamples, nullptr, -1, false, false, false);
        });
        mGraph.queue->SetProcessing(false);
        mMaster = AddTrack(mGraph.MakeTrack(1, 1), {}, nullptr);
        mGraph.queue->Post(mMaster->CreateSetOutputPortMessage(1));
    }
    ~TrackGroup() override {
        mGroup->ResetAudioData();
        lumaudiodevice::SetCycleFunction({});
        lumaudiodevice::UseNoDevice();
    }

    TrackPtr AddTrack(const TrackPtr& inTrack, AudioRenderTrack::ComponentList inComponents,
                      AudioRenderTrack* inDestination) {
        inComponents.push_back(RenderGraph::MakeOutput(1, 1, inDestination));
        mGraph.Add(*inTrack, inComponents);
        mGraph.queue->Post(mGroup->CreateAddTrackMessage(inTrack, true));
        return inTrack;
    }
    boost::intrusive_ptr<AudioRenderContentTrack> AddContent(std::int64_t inLatency, AudioRenderTrack* inDestination,
                                                             std::optional<std::int64_t> inImpulse = kImpulse) {
        const boost::intrusive_ptr<AudioRenderContentTrack> track(
            new AudioRenderContentTrack(test::MakeFormat(1), mGraph.context, new TestReader(inImpulse), false));
        mLastEffect = new Latency(1, inLatency);
        AddTrack(track, {mLastEffect}, inDestination);
        return track;
    }
    void Align() { mGraph.queue->Post(mGroup->CreateLatencyCompensationMessage()); }
    void Start(std::int64_t inStart = 0, std::int64_t inEnd = 1 << 30, std::int64_t inLoopBack = 0) {
        Align();
        mGraph.queue->PumpFromControlThread();
        mGroup->PrepAudioData(inStart, {.end = inEnd, .loopBack = inLoopBack, .loopEnd = inEnd}, kBlock, kBlock, false,
                              true, false);
        Align();
        mGraph.queue->PumpFromControlThread();
        mGroup->FillInitialDelay();
        mGraph.queue->SetProcessing(true);
    }
    /// What is heard.
    std::vector<float> Render(std::int64_t inPosition, const std::vector<float>& inInput = std::vector<float>(kBlock)) {
        std::vector<float> played(inInput.size());
        const float* input = inInput.data();
        float* output = played.data();
        mPosition = inPosition;
        lumaudiodevice::RunManualCycle(static_cast<std::uint32_t>(inInput.size()), &input, &output);
        mGraph.queue->PumpFromControlThread();
        return played;
    }

    RenderGraph mGraph;
    const AudioTrackGroupRenderer::Ptr mGroup{new AudioTrackGroupRenderer(mGraph.context)};
    TrackPtr mMaster;
    AudioComponent::Ptr mLastEffect;  // of the last content track
    std::int64_t mPosition = 0;
};

TEST_F(TrackGroup, KnowsItsTracks) {
    const TrackPtr bus = AddTrack(mGraph.MakeTrack(1, 7), {}, mMaster.get());
    const TrackPtr source = AddContent(0, bus.get());
    int depth = -1;
    EXPECT_TRUE(mGroup->IsDownStream(source.get(), mMaster.get(), depth));
    EXPECT_EQ(depth, 2);
    EXPECT_TRUE(mGroup->IsDownStream(bus.get(), bus.get(), depth));
    EXPECT_EQ(depth, 0);
    EXPECT_FALSE(mGroup->IsDownStream(mMaster.get(), source.get(), depth));
    EXPECT_EQ(depth, 0);
    EXPECT_EQ(mGroup->GetTrackByID(7), bus.get());
    EXPECT_EQ(mGroup->GetTrackByIndex(3), nullptr);
    EXPECT_THROW(mGraph.queue->Post(mGroup->CreateAddTrackMessage(bus, true)), std::runtime_error);
    EXPECT_EQ(mGroup->GetNumTracks(), 3u);
}

TEST_F(TrackGroup, ImpulsesMeetInTheMaster) {
    const TrackPtr bus = AddTrack(mGraph.MakeTrack(1), {new Latency(1, 300)}, mMaster.get());
    AddContent(0, mMaster.get());
    AddContent(1000, mMaster.get());
    const TrackPtr source = AddContent(77, bus.get());
    const auto expectImpulses = [&](std::int64_t inStart, std::int64_t inEnd, float inSum, const char* inWhen) {
        for (std::int64_t position = inStart; position < inEnd; position += kBlock) {
            const std::vector<float> block = Render(position);
            for (std::int64_t i = 0; i < kBlock; ++i)
                ASSERT_EQ(block[static_cast<std::size_t>(i)], position + i == kImpulse ? inSum : 0.0f)
                    << inWhen << ' ' << position + i;
        }
    };
    Start();
    expectImpulses(0, 2048, 3.0f, "at the start");
    mGroup->ResetAudioData();
    Start(512, 2048, 512);
    expectImpulses(512, 2048, 3.0f, "in the first pass of a loop");
    expectImpulses(512, 2048, 3.0f, "in the second pass");

    // While the delays change there is a gap; then the tracks are in step again.
    const AudioComponent::Ptr effect(new Latency(1, 500));
    for (const auto& message : {source->CreateAddComponentMessage(effect, mLastEffect, false),
                                source->CreateRemoveComponentMessage(effect)}) {
        mGraph.queue->Post(message);
        Align();
        for (std::int64_t position = 512; position < 2048; position += kBlock) Render(position);
        expectImpulses(512, 2048, 3.0f, "after an effect came or went");
    }
}

TEST_F(TrackGroup, TracksComeAndGoWhileItPlays) {
    AddContent(0, mMaster.get(), std::nullopt);
    Start();
    EXPECT_EQ(Render(0).back(), 1.0f);
    const TrackPtr late = AddContent(0, mMaster.get(), std::nullopt);
    EXPECT_EQ(Render(kBlock).back(), 2.0f);
    mGraph.queue->Post(mGroup->CreateRemoveTrackMessage(late));
    EXPECT_EQ(Render(2 * kBlock).back(), 1.0f);
    EXPECT_FALSE(late->IsRendering());
    EXPECT_EQ(mGroup->GetNumTracks(), 2u);
}

// As an undo does: the new track stands over the components of the old one, which the render side may still be inside.
TEST_F(TrackGroup, ATrackRemovedAndInsertedAtOncePlaysOn) {
    const AudioComponent::Ptr effect(new Latency(1, 0)), output = RenderGraph::MakeOutput(1, 1, mMaster.get());
    const auto insert = [&] {
        const TrackPtr track(
            new AudioRenderContentTrack(test::MakeFormat(1), mGraph.context, new TestReader(std::nullopt), false));
        mGraph.Add(*track, {effect, output});
        mGraph.queue->Post(mGroup->CreateAddTrackMessage(track, true));
        return track;
    };
    const TrackPtr removed = insert();
    Start();
    EXPECT_EQ(Render(0).back(), 1.0f);
    mGraph.queue->Post(mGroup->CreateRemoveTrackMessage(removed));
    insert();
    for (int block = 1; block < 4; ++block) EXPECT_EQ(Render(block * kBlock).back(), 1.0f) << block;
    EXPECT_TRUE(effect->IsBusy());
    mGroup->ResetAudioData();
    EXPECT_FALSE(effect->IsBusy());
}

/// The very same, before the render side has let go of it.
TEST_F(TrackGroup, ATrackThatComesBackPlaysOn) {
    const TrackPtr track = AddContent(0, mMaster.get(), std::nullopt);
    Start();
    EXPECT_EQ(Render(0).back(), 1.0f);
    mGraph.queue->Post(mGroup->CreateRemoveTrackMessage(track));
    mGraph.queue->Post(mGroup->CreateAddTrackMessage(track, true));
    for (int block = 1; block < 4; ++block) EXPECT_EQ(Render(block * kBlock).back(), 1.0f) << block;
}

/// As when an undo brings one back, or an effect is put onto it.
TEST_F(TrackGroup, WhoeverJoinsKnowsTheWholeRun) {
    const auto join = [&] {
        const auto track = AddContent(0, mMaster.get(), std::nullopt);
        mGraph.queue->Post(track->CreateSetRecordMessage(true));
        return track;
    };
    Start(0, 1000);
    mGroup->SetPunchInTime(4 * kBlock);
    mGroup->SetPunchOutTime(5 * kBlock);
    mGroup->SetEndOffset(5000);
    const TrackPtr late = join();
    EXPECT_EQ(Render(0).back(), 1.0f) << "it records, but is heard outside the punch range";
    EXPECT_EQ(late->GetEndOffset(), 5000);
    EXPECT_EQ(mLastEffect->GetEndOffset(), 5000);
    EXPECT_EQ(Render(4 * kBlock).back(), 0.0f);

    mGroup->ResetAudioData();
    mGroup->MonitorInputOnly(true);
    Start();
    const auto armed = join();
    mGraph.queue->Post(armed->CreateSetInputPortMessage(1));
    mGraph.queue->Post(armed->CreateArmForRecordMessage(true));
    mGraph.queue->Post(armed->CreateSetInputMonitoringModeMessage(kInputMonitoringMode_Audio, false));
    mGraph.queue->Post(mGroup->CreateUpdateRenderListMessage());
    for (int block = 0; block < 3; ++block) Render(0, std::vector<float>(kBlock, 0.5f));
    EXPECT_EQ(Render(0, std::vector<float>(kBlock, 0.5f)).back(), 0.5f) << "its input, and nothing else";
}

TEST_F(TrackGroup, FadesOutAndStaysSilent) {
    AddContent(0, mMaster.get(), std::nullopt);
    Start();
    const auto fade = mGroup->CreateFadeMessage(1000, 1.0f, 0.0f, true);
    mGraph.queue->Post(fade);
    const float lastGains[] = {0.745f, 0.489f, 0.233f, 0.0f, 0.0f};
    for (int block = 0; block < 5; ++block) {
        EXPECT_EQ(mGroup->HasActiveStartStopFade(), block < 4) << block;
        EXPECT_NEAR(Render(block * kBlock).back(), lastGains[block], 1e-3f) << block;
    }
    mGraph.queue->Post(mGroup->CreateFadeMessage(100, 0.0f, 1.0f, false));
    Render(0);
    EXPECT_FALSE(mGroup->HasActiveStartStopFade()) << "nobody waits for it, and yet it ends";
}

TEST_F(TrackGroup, ARunWithoutBlocksRendersNothing) {
    AddContent(100, mMaster.get(), std::nullopt);
    mGroup->PrepAudioData(0, {}, 0, 0, false, true, false);
    mGroup->FillInitialDelay();
    EXPECT_EQ(Render(0).back(), 0.0f);
}

TEST_F(TrackGroup, ATrackOnAPortOfItsOwnIsHeardAtOnce) {
    mGraph.queue->Post(mMaster->CreateSetOutputPortMessage(AudioRenderTrack::kNoPort));
    AddContent(0, mMaster.get(), std::nullopt);
    Start();
    EXPECT_EQ(Render(0).back(), 0.0f);
    mGraph.queue->Post(mMaster->CreateSetOutputPortMessage(1));
    mGraph.queue->Post(mGroup->CreateUpdateRenderListMessage());
    EXPECT_EQ(Render(kBlock).back(), 1.0f);
}

}  // namespace
}  // namespace vtb
