#include "vtbackend/MixingEngine/effects/AudioFilterComponent.h"

#include "support/RenderSide.h"
#include "support/TestFilter.h"
#include "vtbackend/core/AudioBuffer.h"
#include "vtbackend/MixingEngine/automation/AudioParameterList.h"
#include "vtbackend/MixingEngine/automation/AutomationPass.h"
#include "vtbackend/MixingEngine/components/RenderingContext.h"
#include "vtbackend/MixingEngine/effects/AudioEQComponent.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <limits>
#include <numeric>
#include <vector>

namespace vtb {
namespace {

using test::TestFilter;
constexpr std::int64_t kBlock = 256;
const auto kStereo = zodedezezuriz::AudioFormat::CreateDefaultAudioFormat(2, 48000);

/// One effect in a running graph. Sample n of the input is n, so that every output sample tells when it came in.
class RunningFilter : public ::testing::Test {
protected:
    ~RunningFilter() override {
        mComponent->Stop();
        mComponent->SetMessageQueue(nullptr);  // it may still hold messages that hold the component
    }

    void Start() {
        mComponent->SetMessageQueue(mContext->GetMessageQueue());
        mComponent->SetProcSize(kBlock);
        mComponent->Start(0, 1 << 20, 0, true, false, mContext);
        mContext->GetMessageQueue()->SetProcessing(true);
    }
    /// Renders a block and gives the first output sample; all others must follow it in step.
    float Render() {
        for (std::int64_t i = 0; i < kBlock; ++i)
            mIn.GetBufferPtr()[0][i] = mIn.GetBufferPtr()[1][i] = static_cast<float>(mPosition + i);
        mIn.SetDataSize(kBlock);
        {
            test::RenderSide guard;
            mContext->GetMessageQueue()->PumpFromRealtimeThread();
            mContext->GetAutomationPass()->MoveTo({mPosition, kBlock}, true);
            mComponent->TakeSideChain(mPosition, kBlock);
            mComponent->ProcessBlock(mPosition, &mIn, &mOut, kBlock, mPosition, true);
        }
        mContext->GetMessageQueue()->PumpFromControlThread();
        mPosition += kBlock;
        EXPECT_EQ(mOut.GetDataSize(), kBlock);
        return mOut.GetBufferPtr()[1][0];
    }

    const boost::intrusive_ptr<RenderingContext> mContext{new RenderingContext(kRenderingContext_Offline)};
    const AudioFilterComponent::Ptr mComponent{new AudioFilterComponent(kStereo)};
    AudioBuffer mIn{kBlock, kStereo}, mOut{kBlock, kStereo};
    std::int64_t mPosition = 0;
};

TEST_F(RunningFilter, WithoutAnEffectPassesEverythingOn) {
    EXPECT_EQ(mComponent->GetParam(0), 0.0f);
    EXPECT_TRUE(mComponent->GetDisplayName().empty());
    Start();
    EXPECT_EQ(Render(), 0.0f);
    EXPECT_EQ(Render(), 256.0f);
    mIn.SetDataSize(0);
    mComponent->Process(0, &mIn, &mOut, kBlock, 0);
    EXPECT_EQ(mOut.GetDataSize(), 0);
}

TEST_F(RunningFilter, BypassSwitchesInTimeWithTheLatency) {
    const TestFilter::Ptr filter(new TestFilter(512));
    filter->SetParameter(0, 0.5f);  // half the level tells the effect from the delayed input
    mComponent->SetVtComponent(filter);
    EXPECT_EQ(mComponent->GetInitialDelay(), 512);
    Start();
    for (int i = 0; i < 4; ++i) Render();
    EXPECT_EQ(Render(), 256.0f);  // block 4: (1024 - 512) / 2
    mComponent->SetBypass(true);
    EXPECT_EQ(Render(), 384.0f) << "the effect plays on for its latency";
    EXPECT_EQ(Render(), 512.0f);
    EXPECT_EQ(Render(), 1280.0f) << "then the input, as late as the effect was";
    mComponent->SetBypass(false);
    EXPECT_EQ(Render(), 1536.0f);
    EXPECT_EQ(Render(), 1792.0f);
    EXPECT_EQ(Render(), 1024.0f);
    mComponent->SetFreeze(true);
    EXPECT_EQ(mComponent->GetInitialDelay(), 0);
    EXPECT_EQ(Render(), 11 * 256.0f);
}

TEST_F(RunningFilter, OutsideTheProcessingRegionTheInputPasses) {
    const TestFilter::Ptr filter(new TestFilter);
    filter->SetParameter(0, 0.5f);
    mComponent->SetVtComponent(filter);
    mComponent->SetProcessingRegion(512, 1000);
    Start();
    const float expected[] = {0.0f, 128.0f, 256.0f, 384.0f, 1024.0f};
    for (float value : expected) EXPECT_EQ(Render(), value) << "a block that touches the region's edge is inside";
}

TEST_F(RunningFilter, EffectsAreReplacedWhileItPlays) {
    const TestFilter::Ptr first(new TestFilter(0, 3)), second(new TestFilter(kBlock, 1000));
    second->SetParameter(0, 0.25f);
    second->SetBlockSize(16);  // it must learn the size of the blocks that are running
    mComponent->SetVtComponent(first);
    Start();
    EXPECT_EQ(Render(), 0.0f);
    mComponent->SetVtComponent(second);
    EXPECT_FALSE(first->IsSuspended()) << "the render side may still be inside";
    EXPECT_EQ(mComponent->GetAudioFilter(), second);
    Render();
    EXPECT_TRUE(first->IsSuspended());
    EXPECT_EQ(Render(), 64.0f);
    mComponent->SetVtComponent(nullptr);
    EXPECT_EQ(Render(), 768.0f);
    EXPECT_TRUE(second->IsSuspended());
}

/// Notes whether its gain is automated.
class AutomatedGain : public TestFilter {
public:
    void SetParameterIsAutomated(std::uint32_t, bool inAutomated) override { isAutomated = inAutomated; }
    bool isAutomated = false;
};

TEST_F(RunningFilter, AnEffectThatComesWhileItPlaysKnowsWhatIsAutomated) {
    const boost::intrusive_ptr<AutomatedGain> first(new AutomatedGain), second(new AutomatedGain);
    mComponent->SetVtComponent(first);
    Start();
    EXPECT_FALSE(first->isAutomated);
    mComponent->GetAudioParameterList()->GetKeyframeContainer(0)->InsertKeyframe(0, 0.5f, false, true);
    EXPECT_TRUE(first->isAutomated);
    mComponent->SetVtComponent(second);
    EXPECT_TRUE(second->isAutomated);
    Render();  // takes it over
}

TEST_F(RunningFilter, ParametersTravelBothWays) {
    const TestFilter::Ptr filter(new TestFilter(0, 2));
    mComponent->SetVtComponent(filter);
    mComponent->SetAutomationModeOnAllParameters(kAutomationMode_Read);
    Start();
    mComponent->SetParam(1, 0.25f);
    EXPECT_EQ(filter->GetParameter(1), 0.25f);
    filter->Automate(1, 0.75f);
    EXPECT_EQ(mComponent->GetAudioParameterList()->GetParameterValue(1), 0.75f);

    const auto normalizer = mComponent->GetAudioParameterList()->GetAudioParameter(1)->GetNormalizer()->Clone();
    EXPECT_EQ(normalizer->GetOriginalValue(0.75f), 0.75f);

    mComponent->GetAudioParameterList()->GetKeyframeContainer(0)->InsertKeyframe(0, 0.5f, false, true);
    EXPECT_EQ(mComponent->GetBlockSizeForSlicing(150), 64);
    Render();
    EXPECT_EQ(Render(), 128.0f) << "the effect follows the keyframes";

    filter->SetParameterCount(5);
    EXPECT_EQ(mComponent->GetAudioParameterList()->GetNumParams(), 5u);
    while (mPosition < 2 * kStereo.GetSampleRate()) Render();
    const float input = static_cast<float>(mPosition);
    EXPECT_EQ(Render(), input / 2.0f) << "parameters that still exist keep their keyframes";
}

TEST_F(RunningFilter, AutomationIsRecordedWhileTheNumberOfParametersChanges) {
    const TestFilter::Ptr filter(new TestFilter(0, 2));
    mComponent->SetVtComponent(filter);
    mComponent->SetAutomationModeOnAllParameters(kAutomationMode_Latch);
    Start();
    const auto ride = [&](float inValue) {
        filter->Automate(0, inValue);
        for (int i = 0; i < 10; ++i) Render();
    };
    ride(0.25f);
    filter->SetParameterCount(5);
    ride(0.75f);
    mComponent->Stop();
    const auto envelope = mComponent->GetAudioParameterList()->GetKeyframeContainer(0);
    EXPECT_EQ(envelope->GetValue(2 * kBlock), 0.25f);
    EXPECT_EQ(envelope->GetValue(15 * kBlock), 0.75f);
}

TEST_F(RunningFilter, AutomationGoesOnAfterAPresetWasLoaded) {
    const TestFilter::Ptr filter(new TestFilter);
    mComponent->SetVtComponent(filter);
    mComponent->GetAudioParameterList()->GetKeyframeContainer(0)->InsertKeyframe(0, 0.5f, false, true);
    mComponent->SetAutomationModeOnAllParameters(kAutomationMode_Read);
    Start();
    Render();
    vidavad::proplist::PropList settings;
    lumaudiofilterhost::PresetData preset(settings);
    filter->SaveSettings(preset);
    preset.SetParameterList({1.0f});
    filter->LoadSettings(preset);
    EXPECT_EQ(filter->GetParameter(0), 1.0f);
    while (mPosition < 2 * kStereo.GetSampleRate()) Render();
    EXPECT_FLOAT_EQ(filter->GetParameter(0), 0.5f);
}

/// Takes blocks of 100 frames, and notes the longest that it got.
class ShortBlocks : public TestFilter {
public:
    std::uint32_t GetMaxProcessingBlockSize() const override { return 100; }
    void ProcessWithMapping(const float* const* inChannels, float* const* outChannels, std::int32_t inCount,
                            SilentChannels& ioSilent) override {
        longest = std::max(longest, inCount);
        TestFilter::ProcessWithMapping(inChannels, outChannels, inCount, ioSilent);
    }
    std::int32_t longest = 0;
};

TEST_F(RunningFilter, NoEffectGetsALongerBlockThanItTakes) {
    const boost::intrusive_ptr<ShortBlocks> filter(new ShortBlocks);
    mComponent->SetVtComponent(filter);
    Start();
    Render();
    EXPECT_EQ(Render(), 256.0f);
    EXPECT_EQ(mOut.GetBufferPtr()[1][kBlock - 1], 511.0f);
    EXPECT_EQ(filter->longest, 100);
}

TEST_F(RunningFilter, AnEffectThatDoesNotFitIsLeftOut) {
    const TestFilter::Ptr filter(new TestFilter(kBlock));
    filter->SetParameter(0, 0.5f);
    constexpr std::size_t kMost = zodedezezuriz::kMostChannels;
    const auto tooMany = zodedezezuriz::AudioFormat::CreateDefaultAudioFormat(kMost + 1, 48000);
    const AudioFilterComponent::Ptr component(new AudioFilterComponent(tooMany));
    component->SetVtComponent(filter);
    EXPECT_TRUE(component->IsFilterRefused());
    EXPECT_EQ(component->GetInitialDelay(), 0);
    component->SetProcSize(kBlock);
    component->Start(0, 1 << 20, 0, true, false, nullptr);
    AudioBuffer in(kBlock, tooMany), out(kBlock, tooMany);
    std::fill_n(in.GetBufferPtr()[kMost], kBlock, 0.75f);
    in.SetDataSize(kBlock);
    component->Process(0, &in, &out, kBlock, 0);
    EXPECT_EQ(out.GetBufferPtr()[kMost][kBlock - 1], 0.75f);
    component->Stop();
}

TEST_F(RunningFilter, AnEffectFollowsItsTrackToOtherChannels) {
    const TestFilter::Ptr filter(new TestFilter(kBlock));
    filter->SetParameter(0, 0.5f);
    mComponent->SetVtComponent(filter);
    mComponent->SetAudioFormat(zodedezezuriz::AudioFormat::CreateDefaultAudioFormat(1, kStereo.GetSampleRate()));
    Start();
    Render();
    mComponent->SetAudioFormat(kStereo);
    EXPECT_EQ(Render(), 256.0f) << "as it is, while the effect changes";
    EXPECT_EQ(mComponent->GetInitialDelay(), kBlock);
    Render();
    EXPECT_EQ(Render(), 256.0f) << "half of what came a block before";
}

// A preview that plays on while the effect is applied, and one that begins when that has ended.
TEST_F(RunningFilter, OneGraphAtATimeRunsAnEffect) {
    const TestFilter::Ptr filter(new TestFilter);
    filter->SetParameter(0, 0.5f);
    mComponent->SetVtComponent(filter);
    Start();
    Render();
    const boost::intrusive_ptr<RenderingContext> otherContext(new RenderingContext(kRenderingContext_Offline));
    const AudioFilterComponent::Ptr other(
        new AudioFilterComponent(zodedezezuriz::AudioFormat::CreateDefaultAudioFormat(1, 44100)));
    other->SetVtComponent(filter);
    other->SetProcSize(kBlock);
    other->Start(0, 1 << 20, 0, true, false, otherContext);
    EXPECT_TRUE(other->IsFilterRefused());
    EXPECT_EQ(Render(), 128.0f);
    other->Stop();
    EXPECT_FALSE(filter->IsSuspended());
    EXPECT_EQ(Render(), 256.0f);

    mComponent->Stop();
    EXPECT_TRUE(filter->IsSuspended());
    other->Start(0, 1 << 20, 0, true, false, otherContext);
    EXPECT_FALSE(other->IsFilterRefused());
    EXPECT_EQ(filter->GetNumberOfInputChannels(), 1u);
    other->Stop();
    Start();
    EXPECT_EQ(Render(), 384.0f) << "in stereo again";
}

/// Gives one damaged sample.
class Damaged : public TestFilter {
public:
    void ProcessWithMapping(const float* const* inChannels, float* const* outChannels, std::int32_t inCount,
                            SilentChannels& ioSilent) override {
        TestFilter::ProcessWithMapping(inChannels, outChannels, inCount, ioSilent);
        if (throws) throw std::runtime_error("a faulty effect");
        if (damage != 0.0f) outChannels[1][inCount / 2] = damage;
    }
    void Suspend() override {
        TestFilter::Suspend();
        if (throws) throw std::runtime_error("a faulty effect");
    }
    float damage = 0.0f;
    bool throws = false;
};

TEST_F(RunningFilter, WhatIsNoSoundBecomesSilenceAndTheHostHearsOfIt) {
    const boost::intrusive_ptr<Damaged> filter(new Damaged);
    int told = 0;
    filter->ConnectOutputSilenced([&] { ++told; });
    mComponent->SetVtComponent(filter);
    Start();
    Render();
    EXPECT_EQ(Render(), 256.0f);
    for (const float damage :
         {std::numeric_limits<float>::quiet_NaN(), -std::numeric_limits<float>::infinity(), 1e30f}) {
        filter->damage = damage;
        EXPECT_EQ(Render(), 0.0f);
        EXPECT_EQ(*std::max_element(mOut.GetBufferPtr()[1], mOut.GetBufferPtr()[1] + kBlock), 0.0f);
        EXPECT_GT(mOut.GetBufferPtr()[0][kBlock - 1], 0.0f);
    }
    filter->damage = 0.0f;
    EXPECT_EQ(Render(), 5 * 256.0f);
    EXPECT_EQ(told, 1);
    EXPECT_TRUE(mContext->HasSilencedEffect());
}

TEST_F(RunningFilter, OneThatThrowsFailsAnOperationButIsOnlySilentWhileTheRestPlays) {
    const boost::intrusive_ptr<Damaged> filter(new Damaged);
    filter->throws = true;
    mComponent->SetVtComponent(filter);
    Start();
    const auto render = [&] {
        std::fill_n(mOut.GetBufferPtr()[0], kBlock, 1.0f);
        mIn.SetDataSize(kBlock);
        mComponent->Process(0, &mIn, &mOut, kBlock, 0);
    };
    EXPECT_THROW(render(), std::runtime_error);
    mContext->SetIsPlaying(true);
    render();
    EXPECT_EQ(*std::max_element(mOut.GetBufferPtr()[0], mOut.GetBufferPtr()[0] + kBlock), 0.0f);
    EXPECT_TRUE(mContext->HasSilencedEffect());

    mComponent->SetVtComponent(new TestFilter);  // the other one ends where nobody can hear what it throws
    Render();
    EXPECT_EQ(Render(), 256.0f);
}

/// Throws in one of the calls around its blocks.
class Faulty : public TestFilter {
public:
    enum Call { kNone, kSetCurrentOffset, kSetParameter, kForgetPast };
    void SetCurrentOffset(std::int64_t) override { Enter(kSetCurrentOffset); }
    void SetParameter(std::uint32_t inIndex, float inValue) override {
        Enter(kSetParameter);
        TestFilter::SetParameter(inIndex, inValue);
    }
    bool ForgetPast() override {
        Enter(kForgetPast);
        return TestFilter::ForgetPast();
    }
    Call fault = kNone;

private:
    void Enter(Call inCall) const {
        if (inCall == fault) throw std::runtime_error("a faulty effect");
    }
};

TEST_F(RunningFilter, OneThatThrowsAroundItsBlocksStopsNothingElseThatPlays) {
    const boost::intrusive_ptr<Faulty> filter(new Faulty);
    mComponent->SetVtComponent(filter);
    mComponent->SetAutomationModeOnAllParameters(kAutomationMode_Read);
    mComponent->GetAudioParameterList()->GetKeyframeContainer(0)->InsertKeyframe(0, 0.5f, false, true);
    Start();
    filter->SetParameter(0, 0.25f);
    const struct {
        Faulty::Call fault;
        bool isBypassed;
        float expected;
    } cases[] = {{Faulty::kSetParameter, false, 0.25f},  // as it was
                 {Faulty::kSetCurrentOffset, false, 0.0f},
                 {Faulty::kForgetPast, true, 1.0f}};
    for (const auto& c : cases) {
        filter->fault = c.fault;
        mComponent->SetBypass(c.isBypassed);
        std::fill_n(mIn.GetBufferPtr()[0], kBlock, 1.0f);
        mIn.SetDataSize(kBlock);
        mContext->SetIsPlaying(false);
        EXPECT_THROW(mComponent->Process(0, &mIn, &mOut, kBlock, 0), std::runtime_error) << c.fault;
        mContext->SetIsPlaying(true);
        mComponent->Process(0, &mIn, &mOut, kBlock, 0);
        EXPECT_EQ(mOut.GetBufferPtr()[0][kBlock - 1], c.expected) << c.fault;
    }
}

TEST_F(RunningFilter, StaysWithItsEffectWhenAnotherRefusesToStart) {
    const TestFilter::Ptr filter(new TestFilter), refusing(new TestFilter);
    refusing->onResume = [] { throw std::runtime_error("No licence"); };
    mComponent->SetVtComponent(filter);
    Start();
    EXPECT_THROW(mComponent->SetVtComponent(refusing), std::runtime_error);
    filter->Automate(0, 0.25f);
    EXPECT_EQ(mComponent->GetAudioParameterList()->GetParameterValue(0), 0.25f)
        << "its own window still turns controls";
}

// Operations slice their blocks, players don't.
TEST_F(RunningFilter, AutomationMovesInTheSameStepsInPlaybackAndMixdown) {
    mComponent->SetVtComponent(new TestFilter);
    mComponent->SetAutomationModeOnAllParameters(kAutomationMode_Read);
    const auto envelope = mComponent->GetAudioParameterList()->GetKeyframeContainer(0);
    envelope->InsertKeyframe(0, 0.0f, false, true);
    envelope->InsertKeyframe(kBlock, 1.0f, false, true);
    Start();
    std::vector<float> sliced(kBlock), whole(kBlock);
    std::fill_n(mIn.GetBufferPtr()[0], kBlock, 1.0f);
    mIn.SetDataSize(kBlock);
    mComponent->ProcessBlock(0, &mIn, &mOut, kBlock, 0, true);
    std::copy_n(mOut.GetBufferPtr()[0], kBlock, sliced.data());
    mComponent->ProcessBlock(0, &mIn, &mOut, kBlock, 0, false);
    std::copy_n(mOut.GetBufferPtr()[0], kBlock, whole.data());
    EXPECT_EQ(whole, sliced);
    EXPECT_EQ(whole[kBlock - 1], 0.75f);
}

// The ride of a track that is switched over in the middle of a pass.
TEST_F(RunningFilter, AModeChangedWhileItPlaysTakesEffectAtOnce) {
    const TestFilter::Ptr filter(new TestFilter);
    mComponent->SetVtComponent(filter);
    const auto envelope = mComponent->GetAudioParameterList()->GetKeyframeContainer(0);
    mComponent->SetAutomationModeOnAllParameters(kAutomationMode_Touch);
    mComponent->SetParam(0, 0.875f);
    envelope->InsertKeyframe(0, 0.25f, false, true);
    Start();
    Render();
    mComponent->SetAutomationModeOnAllParameters(kAutomationMode_Read);
    Render();
    EXPECT_EQ(filter->GetParameter(0), 0.25f) << "it follows its envelope, not the value from before";

    mComponent->SetAutomationModeOnAllParameters(kAutomationMode_Latch);
    Render();
    filter->Automate(0, 0.5f);
    for (int i = 0; i < 40; ++i) Render();
    mComponent->SetAutomationModeOnAllParameters(kAutomationMode_Off);
    Render();
    mComponent->SetAutomationModeOnAllParameters(kAutomationMode_Read);
    Render();
    EXPECT_EQ(filter->GetParameter(0), 0.25f);
    mComponent->Stop();
    mComponent->SetMessageQueue(nullptr);
    EXPECT_EQ(envelope->GetValue(20 * kBlock), 0.5f) << "the ride was recorded";
    mComponent->SetOffset(20 * kBlock, 20 * kBlock);
    EXPECT_EQ(filter->GetParameter(0), 0.5f) << "at rest it follows the playhead";
}

TEST_F(RunningFilter, TheSideChainReachesTheEffectInTime) {
    const TestFilter::Ptr filter(new TestFilter(0, 2));
    mComponent->SetVtComponent(filter);
    filter->SetSideChainTargetBus({zodedezezuriz::CreateMonoChannelLayout(), TestFilter::kBusType_SideChain});
    SideChainInput& sideChain = *mComponent->GetSideChain();
    EXPECT_EQ(sideChain.GetChannelCount(), 1u);
    sideChain.SetDelay(kBlock);
    // Automated, the effect renders in slices.
    mComponent->GetAudioParameterList()->GetKeyframeContainer(1)->InsertKeyframe(0, 0.5f, false, true);
    mComponent->SetAutomationModeOnAllParameters(kAutomationMode_Read);
    Start();
    std::vector<float> fed(kBlock);
    std::iota(fed.begin(), fed.end(), 0.0f);
    float* channels[] = {fed.data()};
    SideChainInput::Sender one, two;
    sideChain.Add(channels, 1, kBlock, one);
    EXPECT_EQ(Render(), 0.0f);
    sideChain.Add(channels, 1, kBlock, one);
    sideChain.Add(channels, 1, kBlock, two);
    Render();
    for (std::int64_t i = 0; i < kBlock; ++i)
        ASSERT_EQ(mOut.GetBufferPtr()[0][i], static_cast<float>(kBlock + 2 * i)) << "each sample hears its own";
    Render();
    for (std::int64_t i = 0; i < kBlock; ++i)
        ASSERT_EQ(mOut.GetBufferPtr()[0][i], static_cast<float>(2 * kBlock + 3 * i)) << "and the sum of both senders";
    EXPECT_EQ(Render(), 3 * 256.0f) << "nobody sends any more";

    filter->SetSideChainTargetBus({zodedezezuriz::CreateStereoChannelLayout(), TestFilter::kBusType_SideChain});
    sideChain.Add(channels, 1, kBlock, one);  // the render side has the old line until the message is there
    EXPECT_EQ(Render(), 4 * 256.0f);
}

TEST(AudioEQComponent, StartsBypassedAndCopiesItsAutomation) {
    const AudioEQComponent::Ptr equalizer(new AudioEQComponent(kStereo)), copy(new AudioEQComponent(kStereo));
    EXPECT_TRUE(equalizer->GetBypass());
    equalizer->SetParam(3, 0.9f);
    equalizer->GetAudioParameterList()->GetKeyframeContainer(8)->InsertKeyframe(0, 0.5f, false, true);
    copy->Copy(equalizer);
    EXPECT_FLOAT_EQ(copy->GetParam(3), 0.9f);
    EXPECT_TRUE(copy->GetAudioParameterList()->IsAutomated(8));
    EXPECT_NE(copy->GetAudioFilter(), equalizer->GetAudioFilter());
}

}  // namespace
}  // namespace vtb
