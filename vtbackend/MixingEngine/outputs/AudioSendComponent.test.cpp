#include "vtbackend/MixingEngine/outputs/AudioSendComponent.h"

#include "support/RenderGraph.h"
#include "support/TestBlock.h"
#include "vtbackend/MixingEngine/automation/AudioParameterList.h"

#include <gtest/gtest.h>

#include <atomic>
#include <cmath>
#include <random>
#include <stdexcept>
#include <thread>

namespace vtb {
namespace {

using test::MakeFormat;
using test::RenderGraph;
using test::TestBlock;
using Frame = std::vector<float>;
using SendPtr = AudioSendComponent::Ptr;
constexpr std::int64_t kBlock = RenderGraph::kBlock;

SendPtr MakeSend(std::uint64_t inChannels, float inLevel) {
    const SendPtr send(new AudioSendComponent(MakeFormat(inChannels), 3));
    send->SetParam(AudioSendComponent::kPower, 1.0f);
    send->SetParam(AudioSendComponent::kLevel, inLevel);
    return send;
}

Frame Process(AudioSendComponent& ioSend, std::int64_t inSample = 3) {
    TestBlock in(ioSend.GetAudioFormat(), 4, 1.0f), out(MakeFormat(6), 4, 99.0f);
    {
        test::RenderSide guard;
        ioSend.Process(0, &in, &out, 4, 0);
    }
    return out.GetFrame(inSample);
}

TEST(AudioSend, KeepsTheOutputStageThatFits) {
    const SendPtr send = MakeSend(2, 1.0f);
    EXPECT_FALSE(send->GetOutputComponent() || send->HasTrackOutput());
    send->SetAutomationModeOnAllParameters(kAutomationMode_Latch);
    send->SetPrePost(true);
    send->SetProcSize(512);
    send->SetOutputFormat(MakeFormat(2));
    const auto panner = send->GetOutputComponent();
    EXPECT_EQ(panner->GetCompID(), u"Velto.StereoPanner");
    EXPECT_EQ(panner->GetProcSize(), 512);
    EXPECT_TRUE(send->HasTrackOutput()->GetOutputPrePost());
    panner->SetPan(50.0);
    send->SetOutputFormat(MakeFormat(2));
    EXPECT_EQ(send->GetOutputComponent(), panner);
    send->SetOutputFormat(MakeFormat(6));
    EXPECT_EQ(send->GetOutputComponent()->GetCompID(), u"Velto.StereoTo51Panner");
    EXPECT_TRUE(send->HasTrackOutput()->GetOutputPrePost());
    send->RemoveOutputComponent();
    EXPECT_FALSE(send->GetOutputComponent() || send->HasTrackOutput());

    const SendPtr copy = MakeSend(2, 0.0f);
    copy->Copy(send);
    EXPECT_EQ(copy->GetIndex(), 3u);
    EXPECT_TRUE(copy->GetPrePost());
    EXPECT_NEAR(copy->GetParam(AudioSendComponent::kLevel), 1.0f, 1e-5f);
}

TEST(AudioSend, AJumpEndsTheWritingOfItsPanToo) {
    const SendPtr send = MakeSend(2, 1.0f);
    send->SetOutputFormat(MakeFormat(2));
    send->SetAutomationModeOnAllParameters(kAutomationMode_Write);
    RenderGraph graph;
    send->SetMessageQueue(graph.queue);
    send->Start(0, 48000, 0, true, false, graph.context);
    for (const std::int64_t position : {0, 4, 100}) {
        graph.context->GetAutomationPass()->MoveTo({position, 4}, true);
        Process(*send);
    }
    for (const AudioComponent::Ptr& component :
         {AudioComponent::Ptr(send), AudioComponent::Ptr(send->GetOutputComponent())})
        EXPECT_EQ(component->GetAudioParameterList()->GetAutomationMode(0), kAutomationMode_Touch)
            << "written once, then only where the user touches it";
    send->Stop();
    send->SetMessageQueue(nullptr);
}

TEST(AudioSend, ALongBlockOfAMixdownFollowsTheAutomatedPan) {
    constexpr std::int64_t kLength = 8192;
    const SendPtr send = MakeSend(1, 1.0f);
    send->SetOutputFormat(MakeFormat(2));
    const auto pan = send->GetOutputComponent()->GetAudioParameterList()->GetKeyframeContainer(0);
    pan->InsertKeyframe(0, 0.0f, false, true);
    pan->InsertKeyframe(kLength / 2, 1.0f, false, true);  // full left
    pan->InsertKeyframe(kLength, 0.0f, false, true);
    send->SetAutomationModeOnAllParameters(kAutomationMode_Read);
    send->Start(0, kLength, 0, true, false, nullptr);
    TestBlock in(MakeFormat(1), kLength, 1.0f), out(MakeFormat(2), kLength, 99.0f);
    send->ProcessBlock(0, &in, &out, kLength, 0, true);
    EXPECT_LT(out.At(1, kLength / 2), 0.1f);
    EXPECT_GT(out.At(1, kLength - 1), 1.3f);
    send->Stop();
}

TEST(AudioSend, LevelAndPowerDecideWhatGoesOut) {
    const SendPtr send(new AudioSendComponent(MakeFormat(2), 0));
    EXPECT_TRUE(send->GetBypass());
    EXPECT_NEAR(send->GetParam(AudioSendComponent::kLevel), 0.0f, 1e-10f);
    send->SetOutputFormat(MakeFormat(2));
    send->SetParam(AudioSendComponent::kLevel, 1.0f);
    send->SetBypass(false);
    send->Start(0, 100, 0, true, false, nullptr);
    EXPECT_NEAR(Process(*send)[1], 1.0f, 1e-5f);
    send->SetParam(AudioSendComponent::kLevel, 0.5f);
    EXPECT_NEAR(Process(*send, 2)[1], 0.75f, 1e-5f);
    EXPECT_NEAR(Process(*send, 0)[1], 0.5f, 1e-5f);
    send->SetBypass(true);
    EXPECT_NEAR(Process(*send)[0], 0.0f, 1e-6f);
    send->SetParam(AudioSendComponent::kPower, 0.5f);
    EXPECT_TRUE(send->GetBypass());
    EXPECT_NEAR(Process(*send)[0], 0.0f, 1e-6f);
    send->GetOutputComponent()->SetPan(-100.0);
    send->SetParam(AudioSendComponent::kPower, 1.0f);  // as automation does
    Process(*send);
    EXPECT_EQ(Process(*send)[1], 0.0f) << "still panned";
    send->Stop();
}

TEST(AudioSend, WhoHearsOfARideOnAStageThatIsReplacedMayThrow) {
    RenderGraph graph;
    const auto track = graph.MakeTrack(2), stereo = graph.MakeTrack(2, 100), surround = graph.MakeTrack(6, 101);
    const SendPtr send = MakeSend(2, 1.0f);
    send->SetAutomationModeOnAllParameters(kAutomationMode_Write);
    send->SetOutputFormat(MakeFormat(2));
    graph.Add(*track, {send});
    graph.queue->Post(send->CreateSetDestinationTrackMessage(stereo.get()));
    graph.Start({track, stereo, surround});
    const std::vector<float> ones(kBlock, 1.0f);
    graph.Render({track}, ones);
    send->GetOutputComponent()->SetPan(50.0);
    graph.Render({track}, ones);
    int told = 0;
    send->GetOutputComponent()->GetAudioParameterList()->GetKeyframeContainer(0)->ConnectKeyframesChanged(
        [&](auto, bool) {
            ++told;
            throw std::runtime_error("a faulty listener");
        });
    graph.queue->Post(send->CreateSetDestinationTrackMessage(surround.get()));
    graph.Render({track}, ones);
    graph.Pump();
    EXPECT_EQ(told, 1);
    track->Reset();
}

/// A track that plays while its output and its send are led to other buses, in the steps that a renderer takes.
class ReroutedTrack : protected RenderGraph {
public:
    static constexpr std::uint64_t kBuses[] = {1, 2, 2, 6};
    static constexpr std::size_t kNone = std::size(kBuses);
    static constexpr float kSendLevel = 0.5f;

    explicit ReroutedTrack(std::uint64_t inChannels)
        : mTrack(MakeTrack(inChannels)), mSend(MakeSend(inChannels, kSendLevel)) {
        for (const std::uint64_t channels : kBuses) {
            mBuses.push_back(MakeTrack(channels, 100));
            Add(*mBuses.back(), {MakeOutput(channels, channels, nullptr)});
        }
        mOutput = MakeOutput(inChannels, 1, mBuses[0].get());
        Add(*mTrack, {mOutput});
        Start({mTrack, mBuses[0], mBuses[1], mBuses[2], mBuses[3]});
    }
    ~ReroutedTrack() { mTrack->Reset(); }

    /// All in one render cycle.
    void Route(std::size_t inOutput, std::size_t inSend) {
        const boost::intrusive_ptr<zedevirav::RealtimeMultiMessage> message(new zedevirav::RealtimeMultiMessage);
        for (const Message& step : MakeSteps(inOutput, inSend)) message->AddMessage(step);
        queue->Post(message);
    }
    /// With blocks between the steps, whose levels lie between the old and the new ones.
    void RouteStepByStep(std::size_t inOutput, std::size_t inSend) {
        for (const Message& step : MakeSteps(inOutput, inSend)) {
            queue->Post(step);
            RenderAndCompare();
            PumpControlSide();
        }
    }
    void PumpControlSide() { queue->PumpFromControlThread(); }

    /// Renders a block and compares its end, which a stage that stays may reach in a ramp. False when a bus is wrong.
    bool RenderAndCompare() {
        float* input[] = {mOnes.data(), mOnes.data()};
        queue->PumpFromRealtimeThread();
        mTrack->AddToAudioInput(input, kBlock);
        AudioBufferCache* line = nullptr;
        if (mTrack->GetAudioData(position, &line, kBlock, false)) return false;
        bool isRight = true;
        for (std::size_t bus = 0; bus < mBuses.size(); ++bus) {
            if (!mBuses[bus]->GetAudioData(position, &line, kBlock, false)) return false;
            const float gain = (bus == mHeardOutput ? 1.0f : 0.0f) + (bus == mHeardSend ? kSendLevel : 0.0f);
            for (std::size_t c = 0; c < kBuses[bus]; ++c)
                isRight &=
                    std::fabs(line->GetDelayedOutput(kBlock)[c][kBlock - 1] - gain * GetExpected(bus, c)) < 0.01f;
        }
        position += kBlock;
        return isRight;
    }

private:
    using Message = boost::intrusive_ptr<zedevirav::RealtimeMessage>;

    /// What a bus gets from ones on every channel, panned to the centre.
    float GetExpected(std::size_t inBus, std::size_t inChannel) const {
        const bool isMono = mTrack->GetTrackFormat().GetChannelCount() == 1;
        if (kBuses[inBus] == 1) return isMono ? 1.0f : 1.41421356f;
        if (kBuses[inBus] == 2) return 1.0f;
        return isMono ? (inChannel == 2 ? 1.0f : 0.0f) : (inChannel < 2 ? 0.70710677f : 0.0f);
    }

    std::vector<Message> MakeSteps(std::size_t inOutput, std::size_t inSend) {
        std::vector<Message> steps;
        LeadOutputTo(inOutput, steps);
        LeadSendTo(inSend, steps);
        steps.push_back(CreateDelayMessage({mTrack, mBuses[0], mBuses[1], mBuses[2], mBuses[3]}));
        steps.emplace_back(new zedevirav::DeferredFunctionMessage([=, this] {
            mHeardOutput = inOutput;
            mHeardSend = inSend;
        }));
        return steps;
    }

    void LeadOutputTo(std::size_t inBus, std::vector<Message>& outSteps) {
        const AudioRenderTrack::ComponentList before{mOutput};
        const OutputPtr fitting =
            MakeOutput(mTrack->GetTrackFormat().GetChannelCount(), kBuses[inBus], mBuses[inBus].get());
        if (fitting->GetCompID() == mOutput->GetCompID()) {
            outSteps.push_back(mOutput->CreateSetOutputFormatMessage(MakeFormat(kBuses[inBus])));
            outSteps.push_back(mOutput->CreateSetDestTrackMessage(mBuses[inBus].get()));
        } else {
            mOutput = fitting;
        }
        outSteps.push_back(mTrack->CreateChangeAudioComponentsMessage(before, {mOutput}, nullptr, false));
    }

    void LeadSendTo(std::size_t inBus, std::vector<Message>& outSteps) {
        AudioRenderTrack::ComponentList added;
        if (inBus == kNone) {
            mSend->RemoveOutputComponent();
        } else {
            mSend->SetOutputFormat(MakeFormat(kBuses[inBus]));
            added.push_back(mSend);
        }
        outSteps.push_back(mSend->CreateSetDestinationTrackMessage(inBus == kNone ? nullptr : mBuses[inBus].get()));
        outSteps.push_back(mTrack->CreateChangeAudioComponentsMessage({mSend}, added, mOutput, true));
    }

    Frame mOnes = Frame(kBlock, 1.0f);
    std::vector<TrackPtr> mBuses;
    const TrackPtr mTrack;
    const SendPtr mSend;
    OutputPtr mOutput;
    std::size_t mHeardOutput = 0, mHeardSend = kNone;  // render side
};

TEST(Rerouting, EveryBlockComesOutAtTheRightLevel) {
    std::minstd_rand random(1);
    for (const std::uint64_t channels : {1, 2}) {
        ReroutedTrack track(channels);
        for (int change = 0; change < 3000; ++change) {
            const std::size_t output = random() % ReroutedTrack::kNone, send = random() % (ReroutedTrack::kNone + 1);
            if (change % 4 == 0)
                track.RouteStepByStep(output, send);
            else
                track.Route(output, send);
            bool isRight = false;
            {
                test::RenderSide guard;
                isRight = track.RenderAndCompare();
            }
            ASSERT_TRUE(isRight) << change << ": output " << output << ", send " << send;
            track.PumpControlSide();
        }
    }
}

TEST(ReroutingThreads, TheDeviceThreadNeverMeetsWhatIsReplaced) {
    for (const std::uint64_t channels : {1, 2}) {
        ReroutedTrack track(channels);
        std::atomic<bool> ends{false};
        std::atomic<int> blocks{0}, wrong{0};
        std::thread device([&] {
            while (!ends) {
                if (!track.RenderAndCompare()) ++wrong;
                ++blocks;
            }
        });
        std::minstd_rand random(2);
        for (int change = 0; change < 3000; ++change) {
            track.Route(random() % ReroutedTrack::kNone, random() % (ReroutedTrack::kNone + 1));
            track.PumpControlSide();
            for (const int before = blocks; change % 16 == 0 && blocks == before;) std::this_thread::yield();
        }
        ends = true;
        device.join();
        EXPECT_EQ(wrong, 0) << "of " << blocks;
        track.PumpControlSide();
    }
}

}  // namespace
}  // namespace vtb
