#include "vtbackend/MixingEngine/effects/AudioComponentGroup.h"

#include "support/RenderSide.h"
#include "support/TestBlock.h"
#include "support/TestFilter.h"
#include "vtbackend/layers/lumaudiofilters/ParametricEQ.h"
#include "vtbackend/MixingEngine/automation/AudioParameterList.h"
#include "vtbackend/MixingEngine/automation/AutomationPass.h"
#include "vtbackend/MixingEngine/components/AudioInputComponent.h"
#include "vtbackend/MixingEngine/components/RenderingContext.h"
#include "vtbackend/MixingEngine/components/SideChainInput.h"
#include "vtbackend/MixingEngine/effects/AudioFilterComponent.h"
#include "vtbackend/MixingEngine/meters/AudioLevelMeterComponent.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <functional>
#include <stdexcept>

namespace vtb {
namespace {

using test::TestFilter;
using Filters = AudioComponentGroup::ComponentList;
constexpr std::int64_t kBlock = 256;
const auto kStereo = zodedezezuriz::AudioFormat::CreateDefaultAudioFormat(2, 48000);

/// A group in a running graph. Sample n of the input is n, so that every output sample tells when it came in.
class RunningGroup : public ::testing::Test {
protected:
    RunningGroup() {
        mGroup->SetBypass(false);
        mGroup->SetGroupControlBypass(false);
        mGroup->SetProcessBypass(false);
    }
    ~RunningGroup() override {
        mGroup->Stop();
        mQueue->Clear();
    }

    static AudioComponent::Ptr MakeFilter(std::int64_t inLatency, float inGain = 1.0f) {
        const AudioFilterComponent::Ptr component(new AudioFilterComponent(kStereo));
        component->SetVtComponent(new TestFilter(inLatency));
        component->SetParam(0, inGain);
        return component;
    }
    static TestFilter& GetFilter(const AudioComponent::Ptr& inComponent) {
        return dynamic_cast<TestFilter&>(*dynamic_cast<AudioFilterComponent&>(*inComponent).GetAudioFilter());
    }
    void Start(std::int64_t inEnd = 1 << 22) {
        mGroup->SetMessageQueue(mQueue);
        mGroup->SetProcSize(kBlock);
        mGroup->Start(0, inEnd, 0, true, false, mContext);
        mQueue->SetProcessing(true);
    }
    /// Renders a block and gives its first sample.
    float Render() {
        for (std::int64_t i = 0; i < kBlock; ++i)
            mIn.GetBufferPtr()[0][i] = mIn.GetBufferPtr()[1][i] = static_cast<float>(mPosition + i);
        mIn.SetDataSize(kBlock);
        {
            test::RenderSide guard;
            mQueue->PumpFromRealtimeThread();
            mContext->GetAutomationPass()->MoveTo({mPosition, kBlock}, true);
            mGroup->TakeSideChain(mPosition, kBlock);
            mGroup->ProcessBlock(mPosition, &mIn, &mOut, kBlock, mPosition, true);
        }
        mPosition += kBlock;
        EXPECT_EQ(mOut.GetDataSize(), kBlock);
        return mOut.At(1, 0);
    }
    void Post(const Filters& inFilters) { mQueue->Post(mGroup->CreateLoadEffectListMessage(inFilters)); }

    const boost::intrusive_ptr<RenderingContext> mContext{new RenderingContext(kRenderingContext_Offline)};
    const boost::intrusive_ptr<zedevirav::RealtimeMessageQueue> mQueue = mContext->GetMessageQueue();
    const AudioComponentGroup::Ptr mGroup{new AudioComponentGroup(kStereo)};
    test::TestBlock mIn{kStereo, kBlock}, mOut{kStereo, kBlock};
    std::int64_t mPosition = 0;
};

TEST(AudioComponentGroup, StartsBypassedAndIdle) {
    const AudioComponentGroup::Ptr group(new AudioComponentGroup(kStereo));
    EXPECT_TRUE(group->GetBypass() && group->GetGroupControlBypass() && group->GetMetersBypass());
    EXPECT_TRUE(group->Empty() && group->CanDoInplace());
    EXPECT_EQ(group->GetInitialDelay(), 0);
    test::TestBlock in(kStereo, 4, 1.0f), out(kStereo, 4, 9.0f);
    group->Process(0, &in, &out, 4, 0);
    EXPECT_EQ(out.At(0, 0), 9.0f) << "never started";
    const auto dry = group->GetAudioParameterList()->Clone()->GetAudioParameter(1)->GetNormalizer()->Clone();
    EXPECT_EQ(dry->GetTooltipString(0.25f), u"25%");
    EXPECT_EQ(dry->GetNormalizedValueFromTooltipValue(50.0f), 0.5f);
}

TEST_F(RunningGroup, MixesTheInputInStepWithTheMembers) {
    mGroup->LoadEffectList({MakeFilter(100, 0.5f), MakeFilter(156)});
    mGroup->SetParam(AudioComponentGroup::kDryAmount, 0.5f);
    mGroup->SetInputGain(2.0f, false);
    Start();
    EXPECT_EQ(mGroup->GetInitialDelay(), 256);
    for (int i = 0; i < 3; ++i) Render();
    EXPECT_NEAR(Render(), 512.0f, 0.1f) << "both halves 256 samples late, and the dry one without the gain";
    mGroup->SetParam(AudioComponentGroup::kDryAmount, 0.0f);
    mGroup->SetOutputGain(0.0f, false);
    Render();
    EXPECT_NEAR(Render(), 0.0f, 1e-3f);
    mGroup->SetFreeze(true);
    EXPECT_EQ(mGroup->GetInitialDelay(), 0);
    EXPECT_EQ(Render(), 6 * 256.0f);
}

/// The input is monitored before anything is recorded.
TEST_F(RunningGroup, IsHeardWhileTheTimelineIsEmpty) {
    mGroup->LoadEffectList({MakeFilter(0, 0.5f)});
    Start(0);
    Render();
    EXPECT_EQ(Render(), 0.5f * kBlock);
}

TEST_F(RunningGroup, BypassLetsTheDelayedInputThrough) {
    const auto filter = MakeFilter(512, 0.5f);
    mGroup->LoadEffectList({filter});
    Start();
    for (int i = 0; i < 4; ++i) Render();
    EXPECT_EQ(Render(), 256.0f);
    mGroup->SetBypass(true);
    EXPECT_EQ(Render(), 768.0f);
    const int processed = GetFilter(filter).GetProcessedBlocks();
    EXPECT_EQ(Render(), 1024.0f);
    EXPECT_EQ(GetFilter(filter).GetProcessedBlocks(), processed) << "members rest";
    mGroup->SetBypass(false);
    EXPECT_EQ(Render(), 1280.0f) << "until the members have caught up";
    EXPECT_EQ(Render(), 1536.0f);
    EXPECT_EQ(Render(), 896.0f);

    mGroup->SetProcessBypass(true);
    mGroup->SetBypass(true);
    EXPECT_EQ(Render(), 2048.0f);
    mGroup->SetBypass(false);
    EXPECT_EQ(Render(), 1152.0f) << "members that go on while bypassed are there at once";
}

TEST_F(RunningGroup, AnImpulseArrivesOnceAtTheReportedDelayHoweverMembersChange) {
    const auto a = MakeFilter(100), b = MakeFilter(300), c = MakeFilter(100), d = MakeFilter(0);
    const Filters lists[] = {{a, b}, {b}, {b, a}, {}, {c}, {a}, {c, d, b}, {d}};
    mGroup->LoadEffectList({a});
    Start();
    for (const Filters& list : lists) {
        Post(list);
        mQueue->PumpFromControlThread();
        const std::int64_t latency = mGroup->GetInitialDelay();
        for (int i = 0; i < 4; ++i) {  // what is on its way through the old members leaves
            Render();
            mQueue->PumpFromControlThread();
        }
        std::vector<std::int64_t> found;
        for (std::int64_t block = 0; block < 4; ++block) {
            test::TestBlock in(kStereo, kBlock, 0.0f);
            if (block == 0) in.GetBufferPtr()[0][17] = 1.0f;
            mGroup->Process(mPosition, &in, &mOut, kBlock, mPosition);
            mPosition += kBlock;
            for (std::int64_t i = 0; i < kBlock; ++i)
                if (mOut.At(0, i) == 1.0f) found.push_back(block * kBlock + i - 17);
        }
        EXPECT_EQ(found, std::vector<std::int64_t>{latency});
    }
}

// Replacing an effect posts a removal and an insertion before the next block.
TEST_F(RunningGroup, TwoExchangesBeforeOneBlockActAsOne) {
    const auto before = MakeFilter(256, 0.5f), after = MakeFilter(256, 0.25f), other = MakeFilter(0);
    mGroup->LoadEffectList({before});
    mGroup->SetParam(AudioComponentGroup::kDryAmount, 1.0f);
    Start();
    std::vector<std::int64_t> latencyChanges;
    Filters removedOnes;
    for (const Filters& list : {Filters{}, Filters{other}, Filters{after}}) {
        const auto message = mGroup->CreateLoadEffectListMessage(list);
        message->ConnectEffectsAddedRemoved([&](const Filters&, const Filters& inRemoved, std::int64_t inChange) {
            removedOnes.insert(removedOnes.end(), inRemoved.begin(), inRemoved.end());
            latencyChanges.push_back(inChange);
        });
        mQueue->Post(message);
    }
    EXPECT_EQ(mGroup->GetInitialDelay(), 256) << "known at once";
    for (int i = 0; i < 3; ++i) Render();
    EXPECT_EQ(Render(), 512.0f) << "the dry signal keeps the delay";
    mQueue->PumpFromControlThread();
    EXPECT_EQ(removedOnes, (Filters{before, other}));
    EXPECT_EQ(latencyChanges, (std::vector<std::int64_t>{-256, 0, 256}));
    EXPECT_TRUE(GetFilter(before).IsSuspended() && GetFilter(other).IsSuspended());
    EXPECT_FALSE(GetFilter(after).IsSuspended());
}

TEST_F(RunningGroup, AComponentPutBackInTimeNeverLeaves) {
    const auto filter = MakeFilter(0, 0.5f);
    mGroup->LoadEffectList({filter});
    Start();
    Render();
    Filters removedOnes;
    const auto removal = mGroup->CreateLoadEffectListMessage({});
    removal->ConnectEffectsAddedRemoved(
        [&](const Filters&, const Filters& inRemoved, std::int64_t) { removedOnes = inRemoved; });
    mQueue->Post(removal);
    Post({filter});
    Render();
    mQueue->PumpFromControlThread();
    EXPECT_TRUE(removedOnes.empty());
    EXPECT_FALSE(GetFilter(filter).IsSuspended());
    EXPECT_EQ(Render(), 256.0f);
}

TEST_F(RunningGroup, AComponentThatLeavesTwiceIsStoppedWhenTheRenderSideHasLetGo) {
    const auto filter = MakeFilter(0, 0.5f);
    mGroup->LoadEffectList({filter});
    Start();
    Post({});
    Render();
    Post({filter});
    Render();
    Post({});
    mQueue->PumpFromControlThread();
    EXPECT_FALSE(GetFilter(filter).IsSuspended()) << "only the first message has come back";
    Render();
    mQueue->PumpFromControlThread();
    EXPECT_TRUE(GetFilter(filter).IsSuspended());
}

TEST_F(RunningGroup, SideChainsFollowTheLatencyInFrontOfThem) {
    const auto first = MakeFilter(kBlock), second = MakeFilter(0);
    GetFilter(second).SetSideChainTargetBus(
        {zodedezezuriz::CreateMonoChannelLayout(), lumaudiofilterhost::AudioFilter::kBusType_SideChain});
    mGroup->LoadEffectList({second});
    Start();
    std::vector<float> fed(kBlock, 10000.0f);
    float* channels[] = {fed.data()};
    Post({first, second});
    mQueue->PumpFromRealtimeThread();
    SideChainInput::Sender sender;
    second->GetSideChain()->Add(channels, 1, kBlock, sender);
    EXPECT_EQ(Render(), 0.0f);
    second->GetSideChain()->Add(channels, 1, kBlock, sender);
    EXPECT_EQ(Render(), 10000.0f) << "input and side chain arrive together";
}

TEST_F(RunningGroup, AMemberThatRefusesToStartLeavesTheOthersAsTheyAre) {
    const auto receiver = MakeFilter(0, 0.5f), refusing = MakeFilter(0);
    GetFilter(receiver).SetSideChainTargetBus(
        {zodedezezuriz::CreateMonoChannelLayout(), lumaudiofilterhost::AudioFilter::kBusType_SideChain});
    GetFilter(refusing).onResume = [] { throw std::runtime_error("No licence"); };
    mGroup->LoadEffectList({receiver});
    Start();
    EXPECT_THROW(Post({MakeFilter(kBlock), receiver, refusing}), std::runtime_error);
    Render();
    mQueue->PumpFromControlThread();
    EXPECT_EQ(Render(), 0.5f * kBlock);
}

// Otherwise a control of an effect that is held over the end of a loop is recorded with positions that run backwards.
TEST_F(RunningGroup, AControlInsideThatIsHeldOverAJumpIsWrittenOnBothSidesOfIt) {
    const AudioComponent::Ptr filter = MakeFilter(0), stage = mGroup->GetInputComponent();
    mGroup->LoadEffectList({filter});
    for (const auto& component : {filter, stage}) component->SetAutomationModeOnAllParameters(kAutomationMode_Touch);
    Start();
    while (mPosition < 150 * kBlock) Render();
    for (const auto& component : {filter, stage}) component->SetParam(0, 0.25f);
    while (mPosition < 200 * kBlock) Render();
    mPosition = 0;
    while (mPosition < 50 * kBlock) Render();
    mGroup->Stop();
    for (const auto& component : {filter, stage}) {
        const AudioParameter& volume = *component->GetAudioParameterList()->GetAudioParameter(0);
        const auto getValue = [&](std::int64_t inBlock) {
            return volume.GetNormalizer()->GetOriginalValue(volume.GetKeyframeContainer()->GetValue(inBlock * kBlock));
        };
        EXPECT_NEAR(getValue(10), 0.25f, 0.001f);
        EXPECT_NEAR(getValue(100), 1.0f, 0.001f);
        EXPECT_NEAR(getValue(190), 0.25f, 0.001f);
    }
}

TEST_F(RunningGroup, MetersExistWhileSomebodyWantsThem) {
    float values[2] = {};
    mGroup->SetMetersBypass(false);
    mGroup->ReferenceMeters();
    mGroup->UnreferenceMeters();
    mGroup->UnreferenceMeters();
    Start();
    EXPECT_FALSE(mGroup->GetInputMeterValues(0, values, 2));
    mGroup->ReferenceMeters();
    mGroup->ReferenceMeters();
    mGroup->SetOutputGain(0.5f, false);
    Render();
    Render();
    EXPECT_TRUE(mGroup->GetInputMeterValues(511, values, 2));
    EXPECT_EQ(values[1], AudioLevelMeterComponent::kClipped);
    mGroup->UnreferenceMeters();
    Render();
    mQueue->PumpFromControlThread();
    EXPECT_TRUE(mGroup->GetOutputMeterValues(511, values, 2));
    mGroup->UnreferenceMeters();
    EXPECT_FALSE(mGroup->GetOutputMeterValues(511, values, 2));
}

TEST_F(RunningGroup, TheFormatReachesEveryStage) {
    const auto surround = zodedezezuriz::AudioFormat::CreateDefaultAudioFormat(6, 48000);
    mGroup->ReferenceMeters();
    mGroup->SetAudioFormat(surround);
    mGroup->SetInputGain(0.5f, false);
    Start();
    test::TestBlock in(surround, kBlock, 1.0f), out(surround, kBlock, 9.0f);
    mGroup->Process(0, &in, &out, kBlock, 0);
    EXPECT_NEAR(out.At(5, 100), 0.5f, 1e-5f);
    mGroup->Stop();
    mGroup->SetAudioFormat(kStereo);
    Start();
    EXPECT_EQ(Render(), 0.0f);
}

// Otherwise a mixdown in long blocks would follow them late.
TEST_F(RunningGroup, AutomatedGainsAreRenderedInSlices) {
    EXPECT_EQ(mGroup->GetBlockSizeForSlicing(kBlock), kBlock);
    for (const auto& stage : {mGroup->GetInputComponent(), mGroup->GetOutputComponent()}) {
        const auto keyframes = stage->GetAudioParameterList()->GetKeyframeContainer(AudioInputComponent::kGain);
        keyframes->InsertKeyframe(0, 0.5f, false, true);
        EXPECT_EQ(mGroup->GetBlockSizeForSlicing(kBlock), 64);
        keyframes->RemoveKeyframeAt(0);
    }
}

TEST_F(RunningGroup, WhatItsMembersHeardBeforeAFreezeIsNotHeardAfterIt) {
    mGroup->LoadEffectList({MakeFilter(2 * kBlock, 0.5f)});
    Start();
    for (int i = 0; i < 4; ++i) Render();
    mGroup->SetFreeze(true);
    for (int i = 0; i < 4; ++i) Render();
    mGroup->StartRestingMembers();
    mGroup->SetFreeze(false);
    for (const float expected : {0.0f, 0.0f, 0.5f * 8.0f, 0.5f * 9.0f}) EXPECT_EQ(Render(), expected * kBlock);
}

TEST_F(RunningGroup, AChangeOfFormatWhileFrozenLosesNoDelay) {
    mGroup->LoadEffectList({MakeFilter(kBlock, 0.5f)});
    mGroup->SetParam(AudioComponentGroup::kDryAmount, 1.0f);
    Start();
    mGroup->SetFreeze(true);
    mGroup->SetAudioFormat(kStereo);
    Render();
    mGroup->StartRestingMembers();
    mGroup->SetFreeze(false);
    for (int i = 0; i < 2; ++i) Render();
    EXPECT_EQ(Render(), 512.0f);
}

TEST_F(RunningGroup, EverySampleOfTheProcessingRegionIsProcessed) {
    for (const std::int64_t latency : {0, 100, 1000}) {
        mPosition = 0;
        mGroup->LoadEffectList({MakeFilter(latency, 0.5f)});
        mGroup->SetProcessingRegion(1100, 3000);
        Start();
        while (mPosition < 3000) {
            const std::int64_t start = mPosition;
            Render();
            for (std::int64_t i = 0; i < kBlock; ++i) {
                const std::int64_t position = start + i;
                if (position < 1100 || position < latency) continue;
                ASSERT_EQ(mOut.At(1, i), 0.5f * static_cast<float>(position - latency)) << position << " " << latency;
            }
        }
        mGroup->Stop();
    }
}

TEST_F(RunningGroup, EveryRunSoundsTheSame) {
    mGroup->LoadEffectList({MakeFilter(100, 0.5f)});
    for (int run = 0; run < 3; ++run) {
        mPosition = 0;
        mGroup->SetBypass(false);
        Start();
        Render();
        EXPECT_EQ(mOut.At(1, 150), 25.0f) << run;
        mGroup->SetBypass(true);
        Render();
        mGroup->Stop();
    }
}

/// Repeats its input for ever, and cannot forget it.
class Echo : public TestFilter {
public:
    bool ForgetPast() override { return false; }
    void ProcessWithMapping(const float* const* inChannels, float* const* outChannels, std::int32_t inCount,
                            SilentChannels& ioSilent) override {
        TestFilter::ProcessWithMapping(inChannels, outChannels, inCount, ioSilent);
        const float last = inChannels[0][inCount - 1];
        for (std::int32_t i = 0; i < inCount; ++i) outChannels[0][i] += mLast;
        mLast = last;
    }

private:
    float mLast = 0.0f;
};

TEST_F(RunningGroup, OnlyTheCurrentInputIsHeardWhenAnEffectIsSwitchedOnAgain) {
    using lumaudiofilters::ParametricEQ;
    const AudioFilterComponent::Ptr equalizer(new AudioFilterComponent(kStereo)),
        echo(new AudioFilterComponent(kStereo));
    equalizer->SetVtComponent(new ParametricEQ);
    for (const auto parameter : {ParametricEQ::kOn, ParametricEQ::kGain})
        equalizer->SetParam(ParametricEQ::GetIndex(0, parameter), 1.0f);
    echo->SetVtComponent(new Echo);
    for (const auto& component : {equalizer, echo}) component->SetProcessBypass(false);
    mGroup->LoadEffectList({equalizer, echo});
    Start();
    const auto play = [&](float inLevel, int inBlocks) {
        float peak = 0.0f;
        for (int i = 0; i < inBlocks; ++i, mPosition += kBlock) {
            test::TestBlock in(kStereo, kBlock, inLevel), out(kStereo, kBlock);
            mGroup->ProcessBlock(mPosition, &in, &out, kBlock, mPosition, true);
            for (std::int64_t k = 0; k < kBlock; ++k) peak = std::max(peak, std::abs(out.At(0, k)));
        }
        return peak;
    };
    const std::function<void(bool)> switches[] = {
        [&](bool inOn) { mGroup->SetBypass(!inOn); },
        [&](bool inOn) {
            equalizer->SetBypass(!inOn);
            echo->SetBypass(!inOn);
        },
        [&](bool inOn) { equalizer->SetParam(ParametricEQ::GetIndex(0, ParametricEQ::kOn), inOn ? 1.0f : 0.0f); }};
    for (const auto& turn : switches) {
        EXPECT_GT(play(0.25f, 20), 0.2f);
        turn(false);
        play(0.0f, 200);
        turn(true);
        EXPECT_LT(play(0.0f, 4), 1e-6f);
    }
}

TEST_F(RunningGroup, OutsideTheProcessingRegionTheInputPasses) {
    mGroup->LoadEffectList({MakeFilter(0, 0.5f)});
    mGroup->SetProcessingRegion(512, 1000);
    Start();
    const float expected[] = {0.0f, 128.0f, 256.0f, 384.0f, 1024.0f};
    for (float value : expected) EXPECT_EQ(Render(), value);
}

}  // namespace
}  // namespace vtb
