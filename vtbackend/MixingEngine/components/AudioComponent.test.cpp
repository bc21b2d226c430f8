#include "vtbackend/MixingEngine/components/AudioComponent.h"

#include "support/MainLoop.h"
#include "support/ManualClock.h"
#include "support/RenderSide.h"
#include "support/TestBlock.h"
#include "vtbackend/core/ThreadUtils.h"
#include "vtbackend/MixingEngine/automation/AudioParameterList.h"
#include "vtbackend/MixingEngine/components/AudioComponentFactory.h"
#include "vtbackend/MixingEngine/components/RenderingContext.h"

#include <gtest/gtest.h>

#include <thread>

using namespace std::chrono_literals;

namespace vtb {
namespace {

const auto kStereo = zodedezezuriz::AudioFormat::CreateDefaultAudioFormat(2, 48000);

/// Notes the blocks it gets and the value of its first parameter in each.
class Recorder : public AudioComponent {
public:
    struct Call {
        std::int64_t position, count, sequencePosition, inOffset;
        bool operator==(const Call&) const = default;
    };

    explicit Recorder(std::uint32_t inParameters = 1) : AudioComponent(kStereo) {
        const boost::intrusive_ptr<AudioParameterList> parameters(new AudioParameterList);
        parameters->Init(inParameters);
        for (std::uint32_t i = 0; i < inParameters; ++i) parameters->SetAutomation(i, true);
        SetAudioParameterList(parameters);
        mCalls.reserve(100);
    }
    void ReplaceParameters(std::uint32_t inCount) {
        const boost::intrusive_ptr<AudioParameterList> parameters(new AudioParameterList);
        parameters->Init(inCount);
        parameters->SetParameterValue(0, 0.125f);
        SetAudioParameterList(parameters);
    }
    void ProcessInplace(std::int64_t inPosition, AudioBuffer* ioBuffer, std::int64_t inCount,
                        std::int64_t inSequencePosition) override {
        Process(inPosition, ioBuffer, ioBuffer, inCount, inSequencePosition);
    }
    void Process(std::int64_t inPosition, AudioBuffer* inBuffer, AudioBuffer* outBuffer, std::int64_t inCount,
                 std::int64_t inSequencePosition) override {
        if (!Render_PrepareBlock(inPosition, *inBuffer, inSequencePosition)) return;
        outBuffer->SetDataSize(inCount);
        mCalls.push_back({inPosition, inCount, inSequencePosition, inBuffer->GetOffset()});
        mValue = Render_GetParameterValueAt(0, inPosition);
    }

    std::vector<Call> mCalls;
    float mValue = -1.0f;
};
using RecorderPtr = boost::intrusive_ptr<Recorder>;

TEST(AudioComponent, SlicesBlocksOnlyForAutomatedParameters) {
    const RecorderPtr component(new Recorder);
    test::TestBlock in(kStereo, 150), out(kStereo, 150);
    component->ProcessBlock(1000, &in, &out, 150, 7, true);
    EXPECT_EQ(component->mCalls, (std::vector<Recorder::Call>{{1000, 150, 7, 0}}));

    component->mCalls.clear();
    component->GetAudioParameterList()->GetKeyframeContainer(0)->InsertKeyframe(0, 0.5f, false, true);
    component->ProcessBlock(1000, &in, &out, 150, 7, true);
    component->ProcessBlockInplace(0, &in, 64, 0, true);
    EXPECT_EQ(component->mCalls,
              (std::vector<Recorder::Call>{{1000, 64, 7, 0}, {1064, 64, 71, 64}, {1128, 22, 135, 128}, {0, 64, 0, 0}}));
    EXPECT_EQ(in.GetOffset(), 0);
    EXPECT_EQ(out.GetDataSize(), 150) << "the next component must find the whole block";
}

TEST(AudioComponent, ValuesAndKeyframesReachTheRenderSideByMessages) {
    const boost::intrusive_ptr<RenderingContext> context(new RenderingContext(kRenderingContext_Offline));
    const auto queue = context->GetMessageQueue();
    const RecorderPtr component(new Recorder(1000));
    component->SetAutomationModeOnAllParameters(kAutomationMode_Read);
    component->SetMessageQueue(queue);
    component->SetParam(0, 0.25f);
    component->Start(0, 1 << 20, 0, true, false, context);
    queue->SetProcessing(true);
    test::TestBlock block(kStereo, 64);
    const auto render = [&](std::int64_t inPosition) {
        {
            test::RenderSide guard;
            queue->PumpFromRealtimeThread();
            component->ProcessInplace(inPosition, &block, 64, inPosition);
        }
        queue->PumpFromControlThread();
        return component->mValue;
    };
    EXPECT_EQ(render(0), 0.25f);
    component->SetParam(0, 0.5f);
    EXPECT_EQ(render(64), 0.5f);
    const auto keyframes = component->GetAudioParameterList()->GetKeyframeContainer(0);
    keyframes->ReplaceKeyframes(0, 1, {{0.0f, 0}, {1.0f, 1000}});
    keyframes->SendKeyframesChangedSignal(true);
    EXPECT_EQ(render(750), 0.75f);
    keyframes->RemoveKeyframes(0, 2000, true);
    EXPECT_EQ(render(750), 0.5f);

    component->ReplaceParameters(2);
    component->SetParam(0, 0.625f);
    EXPECT_EQ(render(0), 0.625f);
    component->Stop();
}

TEST(AudioComponent, AReleasedControlIsHeardGlidingBack) {
    const RecorderPtr component(new Recorder);
    component->SetAutomationModeOnAllParameters(kAutomationMode_Read);
    component->GetAudioParameterList()->GetKeyframeContainer(0)->InsertKeyframe(0, 0.25f, false, true);
    component->SetProcSize(480);
    component->Start(0, 1 << 20, 0, true, false, nullptr);
    test::TestBlock block(kStereo, 480);
    std::int64_t position = 0;
    const auto render = [&] {
        component->ProcessInplace(position, &block, 480, position);
        position += 480;
        return component->mValue;
    };
    EXPECT_EQ(render(), 0.25f);
    component->SetParam(0, 1.0f);
    EXPECT_EQ(render(), 1.0f);
    component->GetAudioParameterList()->GetAudioParameter(0)->ControlReleased();
    render();
    for (int i = 0; i < 50; ++i) render();
    EXPECT_NEAR(component->mValue, 0.625f, 0.01f) << "half way, after half a second";
    EXPECT_EQ(component->mValue, component->GetParam(0)) << "as it is shown";
    for (int i = 0; i < 50; ++i) render();
    EXPECT_EQ(component->mValue, 0.25f);
    component->Stop();
}

// Both arrive before the next block, as when the automation of a loop's last round is merged.
TEST(AudioComponent, AControlTakenWhileItsEnvelopeChangesIsHeld) {
    const boost::intrusive_ptr<RenderingContext> context(new RenderingContext(kRenderingContext_Offline));
    const RecorderPtr component(new Recorder);
    component->SetAutomationModeOnAllParameters(kAutomationMode_Touch);
    component->SetMessageQueue(context->GetMessageQueue());
    component->SetProcSize(64);
    component->Start(0, 1 << 20, 0, true, false, context);
    test::TestBlock block(kStereo, 64);
    const auto render = [&](std::int64_t inPosition) {
        test::RenderSide guard;
        context->GetMessageQueue()->PumpFromRealtimeThread();
        component->ProcessInplace(inPosition, &block, 64, inPosition);
        return component->mValue;
    };
    EXPECT_EQ(render(0), 0.0f);
    component->SetParam(0, 0.75f);
    component->GetAudioParameterList()->GetKeyframeContainer(0)->InsertKeyframe(100000, 0.25f, false, true);
    render(64);
    EXPECT_EQ(render(128), 0.75f);
    component->Stop();
    context->GetMessageQueue()->Clear();
}

// The component goes while a change of one of its parameters is still on its way.
TEST(AudioComponent, MessagesOutliveTheirComponent) {
    const boost::intrusive_ptr<RenderingContext> context(new RenderingContext(kRenderingContext_Offline));
    context->GetMessageQueue()->SetProcessing(true);
    RecorderPtr component(new Recorder(3));
    component->SetMessageQueue(context->GetMessageQueue());
    component->SetParam(1, 0.5f);
    component->GetAudioParameterList()->GetKeyframeContainer(2)->InsertKeyframe(0, 0.5f, false, true);
    component.reset();
    context->GetMessageQueue()->PumpFromRealtimeThread();
    context->GetMessageQueue()->PumpFromControlThread();
    EXPECT_EQ(context->GetMessageQueue()->GetSize(), 0u);
}

TEST(AudioComponent, BypassAndFreezeSwitchItOffTogether) {
    const RecorderPtr component(new Recorder);
    test::TestBlock block(kStereo, 16);
    const auto isOff = [&] {
        component->mCalls.clear();
        component->ProcessInplace(0, &block, 16, 0);
        return component->mCalls.empty();
    };
    component->SetBypass(true);
    component->SetFreeze(false);
    EXPECT_TRUE(isOff());
    component->SetFreeze(true);
    component->SetBypass(false);
    EXPECT_TRUE(isOff());
    component->SetFreeze(false);
    EXPECT_FALSE(isOff());
}

TEST(AudioComponentThreads, ListenersHearOfChangesOnTheMainThread) {
    ThreadUtils::Initialize();
    test::MainLoop loop;
    test::ManualClock clock;
    const auto tick = [&] {
        clock.Advance(30ms);
        loop.Pump();
    };
    RecorderPtr component(new Recorder(2));
    std::vector<std::pair<std::uint32_t, float>> heard;
    boost::signals2::scoped_connection connection =
        component->ConnectParameterChanged(1, [&](std::uint32_t inIndex, float inValue) {
            EXPECT_TRUE(ThreadUtils::IsCallingThreadUIThread());
            heard.emplace_back(inIndex, inValue);
        });
    component->SetParam(1, 0.25f);
    EXPECT_EQ(heard.size(), 1u) << "at once on the main thread";
    std::thread([&] { component->SetParam(1, 0.5f); }).join();
    EXPECT_EQ(heard.size(), 1u);
    tick();
    tick();
    EXPECT_EQ(heard, (std::vector<std::pair<std::uint32_t, float>>{{1, 0.25f}, {1, 0.5f}}));
    EXPECT_FALSE(component->ConnectParameterChanged(2, [](std::uint32_t, float) {}).connected());

    component.reset();  // with a listener
    tick();
    EXPECT_EQ(heard.size(), 2u);
    ThreadUtils::Terminate();
}

TEST(AudioComponentThreads, AListenerThatTurnsTheMainLoopCostsNobodyHisPlace) {
    ThreadUtils::Initialize();
    test::MainLoop loop;
    test::ManualClock clock;
    const RecorderPtr component(new Recorder(2));
    const auto setElsewhere = [&](std::uint32_t inIndex) {
        std::thread([&] { component->SetParam(inIndex, 0.5f); }).join();
        clock.Advance(30ms);
        loop.Pump();
    };
    int heard = 0;
    boost::signals2::scoped_connection leaving = component->ConnectParameterChanged(1, [](std::uint32_t, float) {});
    component->ConnectParameterChanged(0, [&](std::uint32_t, float) {
        leaving.disconnect();
        clock.Advance(30ms);
        loop.Pump();
        component->ConnectParameterChanged(1, [&](std::uint32_t, float) { ++heard; });
    });
    setElsewhere(0);
    setElsewhere(1);
    EXPECT_EQ(heard, 1);
    ThreadUtils::Terminate();
}

TEST(AudioComponentFactory, MakesRegisteredComponentsByTheirIds) {
    auto& factory = AudioComponentFactory::GetInstance();
    for (const char16_t* id : {u"Velto.EQ", u"Velto.Fader", u"Velto.Mute"}) {
        const AudioComponent::Ptr component = factory.CreateAudioComp(id, kStereo);
        ASSERT_TRUE(component);
        EXPECT_EQ(component->GetCompID(), id);
    }
    EXPECT_FALSE(factory.CreateAudioComp(u"velto.eq", kStereo));
    factory.RegisterFactoryFunction(u"Velto.Mute", [](auto) { return AudioComponent::Ptr(new Recorder); });
    EXPECT_EQ(factory.CreateAudioComp(u"Velto.Mute", kStereo)->GetCompID(), u"Velto.Mute") << "the first one wins";
}

}  // namespace
}  // namespace vtb
