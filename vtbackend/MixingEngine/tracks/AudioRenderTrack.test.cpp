#include "vtbackend/MixingEngine/tracks/AudioRenderTrack.h"

#include "support/RenderGraph.h"
#include "support/TestBlock.h"
#include "support/TestFilter.h"
#include "vtbackend/MixingEngine/automation/AudioParameterList.h"
#include "vtbackend/MixingEngine/components/AudioFaderComponent.h"
#include "vtbackend/MixingEngine/components/AudioMuteComponent.h"
#include "vtbackend/MixingEngine/effects/AudioComponentGroup.h"
#include "vtbackend/MixingEngine/effects/AudioFilterComponent.h"
#include "vtbackend/MixingEngine/meters/AudioLevelMeterComponent.h"
#include "vtbackend/MixingEngine/outputs/AudioSendComponent.h"

#include <gtest/gtest.h>

#include <atomic>
#include <numeric>
#include <random>
#include <thread>

namespace vtb {
namespace {

using test::Latency;
using test::MakeFormat;
using test::RenderGraph;
using Block = std::vector<float>;
using TrackPtr = AudioRenderTrack::Ptr;
using LatencyPtr = boost::intrusive_ptr<Latency>;
constexpr std::int64_t kBlock = RenderGraph::kBlock;
const Block kOnes(kBlock, 1.0f), kNothing(kBlock, 0.0f);

AudioComponentGroup::Ptr MakeRack(const AudioFilterComponent::Ptr& inEffect, std::int64_t inLatency) {
    inEffect->SetVtComponent(new test::TestFilter(inLatency));
    const AudioComponentGroup::Ptr rack(new AudioComponentGroup(MakeFormat(2)));
    rack->SetBypass(false);
    rack->LoadEffectList({inEffect});
    return rack;
}

class RenderTrack : public ::testing::Test, protected RenderGraph {
protected:
    /// A bus or main track that hands its sum out.
    TrackPtr MakeMain(std::uint64_t inChannels) {
        const TrackPtr track = MakeTrack(inChannels, 1);
        Add(*track, {MakeOutput(inChannels, inChannels, nullptr)});
        return track;
    }
    static AudioSendComponent::Ptr MakeSend(AudioRenderTrack* inTrack, std::uint64_t inChannels) {
        const AudioSendComponent::Ptr send(new AudioSendComponent(MakeFormat(2), 0));
        send->SetOutputFormat(MakeFormat(inChannels));
        send->GetOutputComponent()->SetDestTrack(inTrack);
        send->SetParam(AudioSendComponent::kPower, 1.0f);
        send->SetParam(AudioSendComponent::kLevel, 1.0f);
        return send;
    }
};

// ---- One block

TEST_F(RenderTrack, WithoutComponentsDeliversNothing) {
    const TrackPtr track = MakeTrack(2);
    Start({track});
    EXPECT_TRUE(Render({track}, kOnes).empty());
    EXPECT_EQ(track->IsProcessed(), 0);
    EXPECT_EQ(track->IsProcessed(), 1);
    track->ResetProcessState();
    EXPECT_EQ(track->IsProcessed(), 0);
}

TEST_F(RenderTrack, ABusSumsItsSourcesAndIsSilentWithoutAny) {
    const TrackPtr main = MakeMain(2), a = MakeTrack(2), b = MakeTrack(1);
    Add(*a, {MakeOutput(2, 2, main.get())});
    Add(*b, {MakeOutput(1, 2, main.get())});
    Start({a, b, main});
    EXPECT_EQ(Render({a, b, main}, kOnes)[1], kOnes) << "one source has input, the other silence";
    EXPECT_EQ(Render({main}, kNothing)[1], kNothing);
    float* input[] = {const_cast<float*>(kOnes.data())};
    b->AddToAudioInput(input, kBlock);
    EXPECT_EQ(Render({a, b, main}, kOnes)[0], Block(kBlock, 2.0f));
    AudioBufferCache* line = nullptr;
    EXPECT_FALSE(main->GetAudioData(0, &line, kBlock + 1, false)) << "longer than it was made for";
}

TEST_F(RenderTrack, HandsOutItsMainOutputWhateverItsSendsDo) {
    const TrackPtr bus = MakeMain(2);
    for (AudioRenderTrack* destination : {bus.get(), static_cast<AudioRenderTrack*>(nullptr)}) {
        const TrackPtr track = MakeTrack(2);
        const AudioSendComponent::Ptr send = MakeSend(destination, 2);
        send->SetParam(AudioSendComponent::kLevel, 0.25f);
        Add(*track, {send, MakeOutput(2, 2, nullptr)});
        Start({track, bus});
        EXPECT_EQ(Render({track}, kOnes)[0], kOnes) << "the track's signal, not the send's";
        EXPECT_NEAR(Render({bus}, kNothing)[0][0], destination ? 0.25f : 0.0f, 1e-6f);
    }
}

/// Gives what it hears through its side chain.
class SideChainListener : public Latency {
public:
    explicit SideChainListener(std::uint32_t inChannels) : Latency(2, 0) {
        SetProcSize(kBlock);
        sideChain.SetChannelCount(inChannels);
    }
    void ProcessInplace(std::int64_t, AudioBuffer* ioBuffer, std::int64_t inCount, std::int64_t inPosition) override {
        float* heard[4] = {};
        const std::uint32_t channels = sideChain.GetChannelCount();
        const bool hears = sideChain.Read(inPosition, inCount, heard, channels);
        for (std::uint32_t c = 0; c < 2; ++c)
            for (std::int64_t i = 0; i < inCount; ++i)
                ioBuffer->GetBufferPtr()[c][i] = hears && c < channels ? heard[c][i] : 0.0f;
    }
};

TEST_F(RenderTrack, SideChainsHearTheSumOfTheirSendersAndOtherwiseSilence) {
    const boost::intrusive_ptr<SideChainListener> effect(new SideChainListener(4)), other(new SideChainListener(1));
    const TrackPtr receiver = MakeTrack(2, 1), a = MakeTrack(2), b = MakeTrack(2);
    Add(*receiver, {effect, MakeOutput(2, 2, nullptr)});
    AudioSendComponent::Ptr sends[2] = {MakeSend(receiver.get(), 2), MakeSend(receiver.get(), 2)};
    for (const auto& send : sends) send->SetSideChainComponent(effect);
    Add(*a, {sends[0]});
    Add(*b, {new Latency(2, 0), sends[1]});
    Start({a, b, receiver});
    const auto render = [&] {
        float* input[] = {const_cast<float*>(kOnes.data()), const_cast<float*>(kOnes.data())};
        b->AddToAudioInput(input, kBlock);
        return Render({a, b, receiver}, kOnes);
    };
    EXPECT_EQ(render()[1], Block(kBlock, 2.0f));

    sends[0]->SetSideChainComponent(other);
    EXPECT_EQ(render()[1], Block(kBlock, 2.0f)) << "no message has said so yet";
    queue->Post(a->CreateChangeAudioComponentsMessage({sends[0]}, {sends[0]}, nullptr, false));
    EXPECT_EQ(render()[1], kOnes);
    queue->Post(b->CreateRemoveComponentMessage(sends[1]));
    EXPECT_EQ(render()[1], kNothing);
}

/// A track with clips, which pass its input on only while there is any.
class ContentTrack : public AudioRenderTrack {
public:
    using AudioRenderTrack::AudioRenderTrack;
    std::uint64_t contentWidth = 2;  // render side

protected:
    MessagePtr CreateWidenBuffersMessage(const zodedezezuriz::AudioFormat& inFormat) override {
        return new zedevirav::DeferredFunctionMessage(
            [this, width = inFormat.GetChannelCount()] { contentWidth = width; });
    }
    bool IsContentTrack() const override { return true; }
    void PrepInputData(std::int64_t, bool) override {}
};

TEST_F(RenderTrack, ABlockThatDoesNotRunTheChainIsSilent) {
    const TrackPtr track(new ContentTrack(MakeFormat(2), context));
    Add(*track, {MakeOutput(2, 2, nullptr)});
    queue->Post(track->CreateArmForRecordMessage(true));
    queue->Post(track->CreateSetInputMonitoringModeMessage(kInputMonitoringMode_Smart, false));
    ChangeRun([](RenderRun& ioRun) { ioRun.monitorsInputOnly = true; });
    Start({track});
    EXPECT_EQ(Render({track}, kOnes)[0], kOnes);
    queue->Post(track->CreateArmForRecordMessage(false));
    EXPECT_EQ(Render({track}, kOnes)[0], kNothing) << "not the last block again";
}

TEST_F(RenderTrack, BuffersGetWiderWithTheFirstSendThatNeedsIt) {
    const TrackPtr bus = MakeMain(6);
    const boost::intrusive_ptr<ContentTrack> track(new ContentTrack(MakeFormat(2), context));
    Add(*track, {MakeOutput(2, 2, nullptr)});
    Start({track, bus});
    Render({track}, kOnes);
    queue->Post(track->CreateAddComponentMessage(MakeSend(bus.get(), 6), nullptr, false));
    EXPECT_EQ(track->GetBufferFormat(), MakeFormat(6));
    EXPECT_EQ(track->contentWidth, 2u);
    const auto played = Render({track, bus}, kOnes);
    EXPECT_NEAR(played[1][0], 0.70710677f, 1e-5f);
    EXPECT_EQ(played[5], kNothing);
    EXPECT_EQ(track->contentWidth, 6u);
}

// A track that is added while others play: its messages wait for the render side, which does not know it yet.
TEST_F(RenderTrack, PlaysAtOnceThoughItWasPreparedBeforeItsMessagesArrived) {
    const TrackPtr track = MakeTrack(2);
    const auto output = MakeOutput(2, 6, nullptr);
    Add(*track, {output});
    queue->Post(output->CreateSetOutputFormatMessage(MakeFormat(6)));
    queue->Post(CreateDelayMessage({track}));
    track->PrepAudioData(0);
    for (int block = 0; block < 2; ++block) EXPECT_NEAR(Render({track}, kOnes)[0][0], 0.70710677f, 1e-5f);
}

TEST_F(RenderTrack, ASendWithoutADestinationIsSilentUntilItLeaves) {
    const TrackPtr track = MakeTrack(2), bus = MakeMain(2);
    const AudioSendComponent::Ptr send = MakeSend(bus.get(), 2);
    Add(*track, {send, MakeOutput(2, 2, nullptr)});
    Start({track, bus});
    Render({track}, kOnes);
    EXPECT_NEAR(Render({bus}, kNothing)[0][0], 1.0f, 1e-5f);
    send->RemoveOutputComponent();
    queue->Post(send->CreateSetDestinationTrackMessage(nullptr));
    Render({track}, kOnes);
    EXPECT_EQ(Render({bus}, kNothing)[0], kNothing);
}

TEST_F(RenderTrack, AnOutputMovesBetweenABusAndTheDeviceWithoutAGap) {
    const TrackPtr bus = MakeMain(2), track = MakeTrack(2);
    const auto output = MakeOutput(2, 2, bus.get());
    Add(*track, {output, new AudioMuteComponent(MakeFormat(2))});
    Start({track, bus});
    for (int turn = 0; turn < 2; ++turn) {
        EXPECT_EQ(Render({track, bus}, kOnes)[0], kOnes);
        queue->Post(output->CreateSetDestTrackMessage(nullptr));
        EXPECT_EQ(Render({track}, kOnes)[0], kOnes);
        queue->Post(output->CreateSetDestTrackMessage(bus.get()));
    }
}

// ---- Latency

/// Each gets the place of what it hears, which is as far ahead as all effects from there on are late.
TEST_F(RenderTrack, ComponentsGetTheirPlaceOnTheTimeline) {
    const LatencyPtr first(new Latency(2, 50)), second(new Latency(2, 0));
    const TrackPtr main = MakeMain(2), track = MakeTrack(2);
    Add(*main, {new Latency(2, 100)});
    Add(*track, {first, second, MakeOutput(2, 2, main.get())});
    queue->Post(CreateDelayMessage({track, main}));
    Start({track, main});
    constexpr std::int64_t kTurn = 2000;
    const struct {
        const char* name;
        std::int64_t loopBackTo, loopEnd, position;
        std::int64_t first, second;  // of the last piece that they hear in the block
    } cases[] = {{"without a loop", 0, 0, 1000, 1150, 1100},
                 {"before a loop", kTurn, 3000, 0, 150, 100},
                 {"in a loop", 200, kTurn, 1000, 1150, 1100},
                 {"in the block that turns", 200, kTurn, kTurn - kBlock, 200, 200},
                 {"in a block of which some turns", 200, kTurn, kTurn - kBlock - 120, 200, kTurn - kBlock - 20}};
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        ChangeRun([&](RenderRun& ioRun) {
            ioRun.SetOrder({.end = 1 << 20, .loopBack = c.loopBackTo, .loopEnd = c.loopEnd});
        });
        position = c.position;
        Render({track}, kOnes);
        EXPECT_EQ(track->GetCurrentRenderPosition(), c.position + 150);
        EXPECT_EQ(first->position, c.first);
        EXPECT_EQ(second->position, c.second);
    }
}

// An impulse goes from a track straight to the main track, through a bus with an effect, and by a pre-fader send from
// before its own effects.
TEST_F(RenderTrack, AllWaysArriveTogether) {
    const TrackPtr main = MakeMain(2), bus = MakeTrack(2), track = MakeTrack(2);
    const AudioSendComponent::Ptr preFader = MakeSend(main.get(), 2), postFader = MakeSend(bus.get(), 2);
    const AudioComponentGroup::Ptr rack = MakeRack(new AudioFilterComponent(MakeFormat(2)), 30);
    preFader->SetPrePost(true);
    Add(*bus, {new Latency(2, 100), MakeOutput(2, 2, main.get())});
    Add(*track, {preFader, new AudioFaderComponent(MakeFormat(2)), rack, postFader, MakeOutput(2, 2, main.get())});
    queue->Post(CreateDelayMessage({track, bus, main}));
    Start({track, bus, main});
    EXPECT_EQ(track->CalculateTotalDelay(), 130);
    EXPECT_EQ(track->CalculateTotalDelayCapacity(), 130);
    EXPECT_TRUE(track->GetNeedsInitialDelayFilled());

    Block impulse = kNothing;
    impulse[7] = 1.0f;
    const Block played = Render({track, bus, main}, impulse)[0];
    EXPECT_EQ(played[137], 3.0f);
    EXPECT_EQ(std::accumulate(played.begin(), played.end(), 0.0f), 3.0f);

    // Another pass that changes nothing leaves what is on its way alone.
    impulse[7] = 0.0f;
    impulse[200] = 1.0f;
    Render({track, bus, main}, impulse);
    track->SetNeedsInitialDelayFilled(false);
    queue->Post(CreateDelayMessage({track, bus, main}));
    EXPECT_EQ(queue->GetSize(), 0u);
    EXPECT_FALSE(track->GetNeedsInitialDelayFilled());
    EXPECT_EQ(Render({track, bus, main}, kNothing)[0][200 + 130 - kBlock], 3.0f);
}

TEST_F(RenderTrack, LatencyIsFoundAlongManyWays) {
    std::vector<TrackPtr> tracks;
    constexpr int kLayers = 40;  // 2 to the power of 40 ways
    TrackPtr next = MakeMain(2);
    for (int layer = 0; layer < kLayers; ++layer) {
        tracks.push_back(next);
        const TrackPtr detour = MakeTrack(2), track = MakeTrack(2);
        Add(*detour, {new Latency(2, 1), MakeOutput(2, 2, next.get())});
        Add(*track, {MakeSend(detour.get(), 2), MakeOutput(2, 2, next.get()), MakeOutput(2, 2, track.get())});
        tracks.push_back(detour);
        next = track;
    }
    EXPECT_EQ(next->CalculateTotalDelay(), kLayers) << "an output that leads back to its own track adds nothing";
}

// ---- Gates

TEST_F(RenderTrack, EveryOutputFadesWhereThePunchRangeBegins) {
    const TrackPtr track = MakeTrack(2), bus = MakeMain(2);
    Add(*track, {MakeSend(bus.get(), 2), MakeOutput(2, 2, nullptr)});
    queue->Post(track->CreateSetInputMonitoringModeMessage(kInputMonitoringMode_Default, false));
    queue->Post(track->CreateSetRecordMessage(true));
    ChangeRun([](RenderRun& ioRun) { ioRun.punch = {kBlock + 37, 3 * kBlock + 10}; });
    Start({track, bus});
    EXPECT_EQ(Render({track}, kOnes)[0], kOnes);
    Render({bus}, kNothing);
    position = kBlock;
    for (const Block& played : {Render({track}, kOnes)[0], Render({bus}, kNothing)[0]}) {
        EXPECT_EQ(played[37], 1.0f);
        EXPECT_NEAR(played[37 + 64], 0.5f, 1e-5f);
        EXPECT_EQ(played[37 + 128], 0.0f);
    }
    position = 2 * kBlock;
    EXPECT_EQ(Render({track}, kOnes)[0], kNothing);
    const Block back = Render({track}, kOnes)[0];
    EXPECT_EQ(back[10], 0.0f);
    EXPECT_EQ(back[10 + 128], 1.0f);

    position = 2 * kBlock;
    Render({track}, kOnes);
    position = 0;
    EXPECT_EQ(Render({track}, kOnes)[0][128], 1.0f) << "the loop ended within the range";

    for (const auto& [start, gain] : {std::pair{0, 1.0f}, {kBlock + 100, 0.0f}, {4 * kBlock, 1.0f}}) {
        Start({track, bus}, start);
        EXPECT_EQ(Render({track}, kOnes)[0][0], gain) << start;
    }
}

TEST_F(RenderTrack, NothingOfAnInputIsHeardThatOnlyTheMetersShow) {
    const TrackPtr track = MakeTrack(2);
    Add(*track, {MakeOutput(2, 2, nullptr)});
    queue->Post(track->CreateSetInputMonitoringModeMessage(kInputMonitoringMode_Meters, false));
    ChangeRun([](RenderRun& ioRun) { ioRun.monitorsInputOnly = true; });
    Start({track});
    EXPECT_EQ(Render({track}, kOnes)[0], kNothing);
}

TEST_F(RenderTrack, AnOutputThatJoinsIsAsLoudAsTheOthers) {
    const TrackPtr track = MakeTrack(2);
    const auto output = MakeOutput(2, 2, nullptr);
    Add(*track, {output});
    queue->Post(track->CreateSetInputMonitoringModeMessage(kInputMonitoringMode_Default, false));
    queue->Post(track->CreateSetRecordMessage(true));
    Start({track});
    EXPECT_EQ(Render({track}, kOnes)[0], kNothing);
    queue->Post(track->CreateChangeAudioComponentsMessage({output}, {MakeOutput(2, 2, nullptr)}, nullptr, false));
    EXPECT_EQ(Render({track}, kOnes)[0], kNothing);
    queue->Post(track->CreateSetRecordMessage(false));
    EXPECT_NEAR(Render({track}, kOnes)[0][64], 0.5f, 1e-5f);
}

// As for a preview of an effect on a selection: what is in it is heard with the effect, everything else without.
TEST_F(RenderTrack, AnEffectIsHeardWhereTheProcessingRegionIsThoughItTakesTime) {
    const TrackPtr track = MakeTrack(2);
    const AudioFilterComponent::Ptr effect(new AudioFilterComponent(MakeFormat(2)));
    effect->SetVtComponent(new test::TestFilter(2 * kBlock));
    effect->SetParam(0, 0.5f);
    Add(*track, {effect, MakeOutput(2, 2, nullptr)});
    queue->Post(CreateDelayMessage({track}));
    Start({track});
    ChangeRun([](RenderRun& ioRun) { ioRun.processing = {3 * kBlock + 1, 5 * kBlock - 1}; }, {track});
    position = -2 * kBlock;
    for (int block = -2; block < 0; ++block) Render({track}, Block(kBlock, static_cast<float>(block + 3)));
    const float gains[] = {1.0f, 1.0f, 1.0f, 0.5f, 0.5f, 1.0f, 1.0f};
    for (int block = 0; block < 7; ++block)  // the input comes as early as the track asks for it
        EXPECT_EQ(Render({track}, Block(kBlock, static_cast<float>(block + 3)))[0][0],
                  static_cast<float>(block + 1) * gains[block])
            << block;
}

// ---- Messages

std::vector<std::int64_t> GetOrder(AudioRenderTrack& ioTrack, std::initializer_list<LatencyPtr> inComponents) {
    // Each component stands a different number of samples behind those after it.
    std::vector<std::int64_t> positions;
    for (const LatencyPtr& component : inComponents)
        positions.push_back(ioTrack.GetCurrentRenderPosition() - component->position);
    return positions;
}

TEST_F(RenderTrack, ComponentsComeWhereTheirAnchorIs) {
    const LatencyPtr a(new Latency(2, 1)), b(new Latency(2, 10)), c(new Latency(2, 100));
    const TrackPtr track = MakeTrack(2);
    Add(*track, {a, b});
    Start({track}, 10000);
    const struct {
        AudioComponent::Ptr anchor;
        bool before;
        std::vector<std::int64_t> behind;  // a, b, c
    } cases[] = {{b, true, {0, 101, 1}},
                 {a, false, {0, 101, 1}},
                 {a, true, {100, 101, 0}},
                 {nullptr, true, {0, 1, 11}},
                 {new Latency(2, 0), true, {0, 1, 11}}};
    for (const auto& test : cases) {
        queue->Post(track->CreateAddComponentMessage(c, test.anchor, test.before));
        Render({track}, kOnes);
        EXPECT_EQ(GetOrder(*track, {a, b, c}), test.behind);
        EXPECT_TRUE(c->IsBusy());
        queue->Post(track->CreateChangeAudioComponentsMessage({c}, {a, b}, nullptr, false));
        Pump();
        EXPECT_FALSE(c->IsBusy()) << "ends its run when it has left";
        EXPECT_TRUE(a->IsBusy()) << "was only moved";
    }
}

TEST_F(RenderTrack, AComponentThatComesBackAtOnceGoesOn) {
    const AudioComponent::Ptr effect(new Latency(2, 0));
    const TrackPtr track = MakeTrack(2);
    Add(*track, {effect});
    Start({track});
    int latencyChanges = 0;
    track->ConnectLatencyChanged([&] { ++latencyChanges; });
    queue->Post(track->CreateChangeAudioComponentsMessage({effect}, {nullptr}, nullptr, false));
    queue->Post(track->CreateChangeAudioComponentsMessage({nullptr}, {effect}, nullptr, false));
    Pump();
    EXPECT_TRUE(effect->IsBusy());
    boost::dynamic_pointer_cast<Latency>(effect)->SendLatencyChanged();
    EXPECT_EQ(latencyChanges, 1);
    queue->Post(track->CreateRemoveComponentMessage(effect));
    boost::dynamic_pointer_cast<Latency>(effect)->SendLatencyChanged();
    EXPECT_EQ(latencyChanges, 1);
    Pump();
    EXPECT_FALSE(effect->IsBusy());
}

TEST_F(RenderTrack, AComponentThatHasLeftObeysItsControlsAtOnce) {
    const AudioFaderComponent::Ptr fader(new AudioFaderComponent(MakeFormat(2)));
    const TrackPtr track = MakeTrack(2);
    Add(*track, {fader});
    Start({track});
    queue->Post(track->CreateRemoveComponentMessage(fader));
    queue->PumpFromRealtimeThread();
    fader->SetParam(AudioFaderComponent::kVolume, 0.25f);  // its message waits for the next block
    queue->PumpFromControlThread();
    fader->SetParam(AudioFaderComponent::kVolume, 0.5f);
    queue->PumpFromRealtimeThread();
    test::TestBlock first(MakeFormat(2), kBlock), second(MakeFormat(2), kBlock);
    for (test::TestBlock* block : {&first, &second}) fader->ProcessInplace(0, block, kBlock, 0);
    EXPECT_NEAR(second.At(0, 0), 0.5f, 1e-5f);
}

TEST_F(RenderTrack, TheMeterMeasuresTheInputWhileThatIsMonitored) {
    const AudioLevelMeterComponent::Ptr meter(new AudioLevelMeterComponent(MakeFormat(2)));
    const auto half = [&] {  // a component that halves, so that the meter tells where it stands
        const AudioFaderComponent::Ptr component(new AudioFaderComponent(MakeFormat(2)));
        component->SetParam(AudioFaderComponent::kVolume, 0.5f);
        return component;
    };
    const TrackPtr track = MakeTrack(2);
    Add(*track, {half(), meter, half()});
    queue->Post(track->CreateSetMeterComponentMessage(meter));
    Start({track});
    const struct {
        InputMonitoringMode mode;
        bool isLast;
        float level;
    } cases[] = {{kInputMonitoringMode_Default, false, 0.8f},
                 {kInputMonitoringMode_None, false, 0.4f},
                 {kInputMonitoringMode_Smart, false, 0.8f},
                 {kInputMonitoringMode_None, true, 0.2f}};
    for (const auto& c : cases) {
        queue->Post(track->CreateSetMeterIsLastComponentMessage(c.isLast));
        queue->Post(track->CreateSetInputMonitoringModeMessage(c.mode, false));
        Pump();
        track->ResetMeter(1.0f);
        Render({track}, Block(kBlock, 0.8f));
        float level[2]{};
        EXPECT_TRUE(meter->GetMeterValues(position, level, 2));
        EXPECT_NEAR(level[0], c.level, 1e-3f) << &c - cases;
    }
    queue->Post(track->CreateSetInputMonitoringModeMessage(kInputMonitoringMode_None, false));
    queue->Post(track->CreateSetOutputPortMessage(AudioRenderTrack::kNoPort));
    EXPECT_EQ(queue->GetSize(), 0u) << "nothing new";
    queue->Post(track->CreateSetInputPortMessage(7));
    EXPECT_EQ(track->GetInputPortID(), 7u);
    EXPECT_EQ(track->GetInputPortID_Render(), AudioRenderTrack::kNoPort);
    Pump();
    EXPECT_EQ(track->GetInputPortID_Render(), 7u);
}

TEST_F(RenderTrack, ARackThatJoinsAFrozenTrackTakesNoTime) {
    const TrackPtr track = MakeTrack(2);
    Add(*track, {MakeOutput(2, 2, nullptr)});
    queue->Post(track->CreateSetTrackFreezeMessage(true, false));
    Start({track});
    Add(*track, {MakeRack(new AudioFilterComponent(MakeFormat(2)), 64)});
    queue->Post(CreateDelayMessage({track}));
    Render({track}, kOnes);
    EXPECT_EQ(track->GetCurrentRenderPosition(), 0);
}

// As for a file that takes the place of a track's clips, while its fader goes on to work.
TEST_F(RenderTrack, AComponentThatWasFrozenByItselfRestsForTheWholeRun) {
    const TrackPtr track = MakeTrack(2);
    const AudioFaderComponent::Ptr fader(new AudioFaderComponent(MakeFormat(2)));
    fader->SetParam(AudioFaderComponent::kVolume, 0.5f);
    Add(*track, {fader, MakeOutput(2, 2, nullptr)});
    Pump();
    fader->SetFreeze(true);
    Start({track});
    EXPECT_EQ(Render({track}, kOnes)[0], kOnes);
}

TEST_F(RenderTrack, ATrackThatIsUnfrozenJustBeforeItStartsPlaysItsEffects) {
    const TrackPtr track = MakeTrack(2);
    const AudioFilterComponent::Ptr effect(new AudioFilterComponent(MakeFormat(2)));
    Add(*track, {MakeRack(effect, 0), MakeOutput(2, 2, nullptr)});
    effect->SetParam(0, 0.5f);
    queue->Post(track->CreateSetTrackFreezeMessage(true, false));
    Pump();
    queue->Post(track->CreateSetTrackFreezeMessage(false, false));
    track->PrepAudioData(0);
    EXPECT_TRUE(effect->IsBusy());
    EXPECT_EQ(Render({track}, kOnes)[0][0], 0.5f);
}

TEST_F(RenderTrack, ATrackIsFrozenOrNotAlsoWhenItStopsBeforeTheNextBlock) {
    const TrackPtr track = MakeTrack(2);
    const AudioComponentGroup::Ptr rack = MakeRack(new AudioFilterComponent(MakeFormat(2)), 0);
    Add(*track, {rack, MakeOutput(2, 2, nullptr)});
    for (const bool isFrozen : {true, false}) {
        Start({track});
        queue->Post(track->CreateSetTrackFreezeMessage(isFrozen, false));
        track->Reset();
        Pump();
        EXPECT_EQ(rack->GetFreeze(), isFrozen);
    }
}

TEST_F(RenderTrack, ARackThatWasAwayWhileItsTrackWasUnfrozenPlaysItsEffects) {
    for (const bool hasLeft : {true, false}) {  // or is on its way
        const TrackPtr track = MakeTrack(2);
        const AudioFilterComponent::Ptr effect(new AudioFilterComponent(MakeFormat(2)));
        const AudioComponentGroup::Ptr rack = MakeRack(effect, 0);
        effect->SetParam(0, 0.5f);
        queue->Post(track->CreateSetTrackFreezeMessage(true, false));
        Add(*track, {rack, MakeOutput(2, 2, nullptr)});
        Start({track});
        queue->Post(track->CreateRemoveComponentMessage(rack));
        if (hasLeft) Pump();
        queue->Post(track->CreateSetTrackFreezeMessage(false, false));
        queue->Post(track->CreateAddComponentMessage(rack, nullptr, false));
        EXPECT_TRUE(effect->IsBusy()) << hasLeft;
        Pump();
        EXPECT_FALSE(rack->GetFreeze());
    }
}

TEST_F(RenderTrack, AFrozenTrackKeepsMuteOutputAndFader) {
    const TrackPtr track = MakeTrack(2);
    const AudioFilterComponent::Ptr effect(new AudioFilterComponent(MakeFormat(2)));
    const AudioComponentGroup::Ptr rack = MakeRack(effect, 64);
    effect->SetParam(0, 0.5f);
    const AudioFaderComponent::Ptr fader(new AudioFaderComponent(MakeFormat(2)));
    const AudioMuteComponent::Ptr mute(new AudioMuteComponent(MakeFormat(2)));
    const auto output = MakeOutput(2, 2, nullptr);

    queue->Post(track->CreateSetTrackFreezeMessage(true, true));
    Add(*track, {rack, fader, mute, output});
    Start({track});
    EXPECT_TRUE(rack->GetFreeze());
    EXPECT_FALSE(fader->GetFreeze() || mute->GetFreeze() || output->GetFreeze());
    EXPECT_FALSE(effect->IsBusy()) << "a group that is frozen at the start leaves its members alone";
    queue->Post(CreateDelayMessage({track}));
    EXPECT_EQ(Render({track}, kOnes)[0], kOnes);

    queue->Post(track->CreateSetTrackFreezeMessage(false, false));
    EXPECT_TRUE(effect->IsBusy());
    EXPECT_EQ(track->CalculateTotalDelay(), 64) << "known before the render side follows";
    Render({track}, kOnes);
    EXPECT_NEAR(Render({track}, kOnes)[0][0], 0.5f, 1e-5f);
    queue->Post(track->CreateSetTrackFreezeMessage(true, false));
    EXPECT_EQ(track->CalculateTotalDelay(), 0);
    Pump();
    EXPECT_TRUE(fader->GetFreeze());
}

// ---- On two threads

using RenderTrackThreads = RenderTrack;

TEST_F(RenderTrackThreads, AChainThatChangedInEveryWaySoundsAsItShould) {
    const TrackPtr main = MakeMain(2), track = MakeTrack(2);
    const AudioComponentGroup::Ptr rack = MakeRack(new AudioFilterComponent(MakeFormat(2)), 30);
    const AudioFaderComponent::Ptr fader(new AudioFaderComponent(MakeFormat(2)));
    const AudioSendComponent::Ptr send = MakeSend(main.get(), 2);
    const AudioRenderTrack::ComponentList chain{rack, fader, send};
    const auto output = MakeOutput(2, 2, main.get());
    Add(*track, chain);
    Add(*track, {output});
    Start({track, main});

    std::atomic<bool> ends{false};
    std::atomic<int> blocks{0};
    std::thread device([&] {
        while (!ends) {
            Render({track, main}, kOnes);
            if (++blocks % 20 == 0) position = 0;
        }
    });
    std::thread worker([&] {  // what one thread posts, another may finish
        while (!ends) queue->PumpFromControlThread();
    });
    std::minstd_rand random(1);
    for (int change = 0; change < 10000; ++change) {
        const AudioComponent::Ptr component = *std::next(chain.begin(), random() % 3);
        switch (random() % 6) {
            case 0:
                queue->Post(track->CreateRemoveComponentMessage(component));
                break;
            case 1:
                queue->Post(track->CreateChangeAudioComponentsMessage({component}, {component}, output, true));
                break;
            case 2:
                queue->Post(track->CreateSetTrackFreezeMessage(random() % 2 == 0, false));
                break;
            case 3:
                component->SetAutomationModeOnAllParameters(static_cast<AutomationMode>(random() % 5));
                break;
            case 4:
                component->GetAudioParameterList()->GetKeyframeContainer(0)->InsertKeyframe(random() % 9999, 0.3f,
                                                                                            false, true);
                break;
            default:
                component->SetParam(0, 0.7f);
        }
        if (change % 8 == 0) queue->PumpFromControlThread();
        for (const int before = blocks; change % 64 == 0 && blocks == before;) std::this_thread::yield();
    }
    ends = true;
    device.join();
    worker.join();

    queue->Post(track->CreateSetTrackFreezeMessage(false, false));
    queue->Post(track->CreateChangeAudioComponentsMessage(chain, chain, output, true));
    for (const AudioComponent::Ptr& component : chain) component->SetAutomationModeOnAllParameters(kAutomationMode_Off);
    rack->SetBypass(false);
    fader->SetParam(AudioFaderComponent::kVolume, 0.5f);
    send->SetParam(AudioSendComponent::kPower, 1.0f);
    for (int block = 0; block < 3; ++block) Render({track, main}, kOnes);
    EXPECT_NEAR(Render({track, main}, kOnes)[0][0], 0.5f + 0.5f, 1e-5f) << "by the output and by the send";
}

TEST_F(RenderTrackThreads, ASideChainIsFedWhileItsEffectRestsStartsAndChanges) {
    const TrackPtr main = MakeMain(2), receiver = MakeTrack(2, 2), voice = MakeTrack(2);
    const AudioFilterComponent::Ptr effect(new AudioFilterComponent(MakeFormat(2)));
    const AudioComponentGroup::Ptr rack = MakeRack(effect, 0);
    const auto setSideChain = [&](const zodedezezuriz::AudioChannelLayout& inLayout) {
        effect->GetAudioFilter()->SetSideChainTargetBus({inLayout, test::TestFilter::kBusType_SideChain});
    };
    setSideChain(zodedezezuriz::CreateMonoChannelLayout());
    const AudioSendComponent::Ptr send = MakeSend(receiver.get(), 2);
    send->SetSideChainComponent(effect);
    Add(*receiver, {rack, MakeOutput(2, 2, main.get())});
    Add(*voice, {send});
    queue->Post(receiver->CreateSetTrackFreezeMessage(true, false));
    Start({voice, receiver, main});
    EXPECT_EQ(Render({voice, receiver, main}, kOnes)[0], kNothing);

    std::atomic<bool> ends{false};
    std::atomic<int> blocks{0};
    std::thread device([&] {
        for (; !ends; ++blocks) Render({voice, receiver, main}, kOnes);
    });
    for (int change = 0; change < 2000; ++change) {
        queue->Post(receiver->CreateSetTrackFreezeMessage(change % 2 != 0, false));
        setSideChain(change % 3 == 0 ? zodedezezuriz::CreateStereoChannelLayout()
                                     : zodedezezuriz::CreateMonoChannelLayout());
        send->SetSideChainComponent(change % 5 == 0 ? nullptr : effect);
        queue->Post(voice->CreateChangeAudioComponentsMessage({send}, {send}, nullptr, false));
        queue->PumpFromControlThread();
        for (const int before = blocks; change % 16 == 0 && blocks == before;) std::this_thread::yield();
    }
    ends = true;
    device.join();
    queue->Post(receiver->CreateSetTrackFreezeMessage(false, false));
    Start({voice, receiver, main}, position);
    EXPECT_EQ(Render({voice, receiver, main}, kOnes)[0], kOnes);
}

}  // namespace
}  // namespace vtb
