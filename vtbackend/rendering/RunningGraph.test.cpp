#include "support/RenderSide.h"
#include "support/TestBlock.h"
#include "support/TestFilter.h"
#include "vtbackend/MixingEngine/automation/AudioParameterList.h"
#include "vtbackend/MixingEngine/automation/AutomationPass.h"
#include "vtbackend/MixingEngine/components/AudioFaderComponent.h"
#include "vtbackend/MixingEngine/components/RenderingContext.h"
#include "vtbackend/MixingEngine/effects/AudioFilterComponentRack.h"

#include <gtest/gtest.h>

#include <atomic>
#include <cmath>
#include <random>
#include <thread>

namespace vtb {
namespace {

using test::TestFilter;
constexpr std::int64_t kBlock = 256;
const auto kStereo = zodedezezuriz::AudioFormat::CreateDefaultAudioFormat(2, 48000);

/// A rack and a fader that a thread of their own renders without a pause, in a loop of one second.
class MixingEngineThreads : public ::testing::Test {
protected:
    void Start() {
        mRack->ConnectRequestAudioComponentsChange([this](auto, auto, auto inMessage) { mQueue->Post(inMessage); });
        for (const AudioComponent::Ptr& component :
             {AudioComponent::Ptr(mRack->GetAudioComponentGroup()), AudioComponent::Ptr(mFader)}) {
            component->SetMessageQueue(mQueue);
            component->SetProcSize(kBlock);
            component->Start(0, kLoop, 0, true, false, mContext);
        }
        mQueue->SetProcessing(true);
        mRenderer = std::thread([this] { Render(); });
    }
    void Stop() {
        mRunning = false;
        mRenderer.join();
        mRack->GetAudioComponentGroup()->Stop();
        mFader->Stop();
        mQueue->Clear();
    }
    /// Waits until the render side has taken up everything posted so far.
    void WaitForBlocks(int inCount) {
        const int target = mBlocks + inCount;
        while (mBlocks < target) std::this_thread::yield();
        mQueue->PumpFromControlThread();
    }

    static constexpr std::int64_t kLoop = 48000 / kBlock * kBlock;
    const TestFilter::Installation mInstallation{100, 40};
    const boost::intrusive_ptr<RenderingContext> mContext{new RenderingContext(kRenderingContext_Offline)};
    const boost::intrusive_ptr<zedevirav::RealtimeMessageQueue> mQueue = mContext->GetMessageQueue();
    const AudioFilterComponentRack::Ptr mRack{new AudioFilterComponentRack(kStereo)};
    const AudioFaderComponent::Ptr mFader{new AudioFaderComponent(kStereo)};
    std::atomic<int> mBlocks{0};
    std::atomic<int> mBadSamples{0};

private:
    void Render() {
        test::TestBlock in(kStereo, kBlock), out(kStereo, kBlock);
        test::RenderSide guard;
        for (std::int64_t position = 0; mRunning; position += kBlock) {
            if (position == kLoop) {
                position = 0;
                mRack->GetAudioComponentGroup()->ResetMeters();
            }
            mQueue->PumpFromRealtimeThread();
            mContext->GetAutomationPass()->MoveTo({position, kBlock}, true);
            for (int c = 0; c < 2; ++c) std::fill_n(in.GetBufferPtr()[c], kBlock, 1.0f);
            in.SetDataSize(kBlock);
            mRack->GetAudioComponentGroup()->ProcessBlock(position, &in, &out, kBlock, position, true);
            mFader->ProcessBlockInplace(position, &out, kBlock, position, false);
            for (int i = 0; i < kBlock; ++i)
                if (!(std::fabs(out.At(1, i)) <= 4.0f)) ++mBadSamples;
            ++mBlocks;
        }
    }

    std::atomic<bool> mRunning{true};
    std::thread mRenderer;
};

TEST_F(MixingEngineThreads, EverythingMayChangeWhileItPlays) {
    Start();
    std::mt19937 random(1);
    const auto pick = [&](std::uint32_t inCount) { return static_cast<std::uint32_t>(random() % inCount); };
    AudioFilterComponentRack::SlotInfo taken;
    std::uint32_t takenFrom = 0;
    for (int i = 0; i < 3000; ++i) {
        const std::uint32_t slot = pick(6);
        const AudioFilterComponent::Ptr component = mRack->GetSlotVtComp(slot);
        switch (pick(14)) {
            case 0:
                mRack->SetSlotEffect(slot, TestFilter::kID, true, nullptr);
                break;
            case 1:
                taken = mRack->GetSlotInfo(slot);
                takenFrom = slot;
                mRack->RemoveSlotEffect(slot, nullptr, false);
                break;
            case 2:  // undo, perhaps before the removal has gone through
                if (taken.component && !mRack->GetSlotVtComp(takenFrom)) {
                    mRack->SetSlotInfo(takenFrom, taken, true, nullptr);
                    taken = {};
                }
                break;
            case 3:
                mRack->MoveEffect(slot, static_cast<std::int32_t>(pick(6)), pick(2) == 0);
                break;
            case 4:
                mRack->SetSlotPower(slot, pick(2) == 0);
                break;
            case 5:
                pick(2) == 0 ? mRack->ReferenceMeters() : mRack->UnreferenceMeters();
                break;
            case 6:
                mRack->SetAutomationMode(static_cast<AutomationMode>(pick(5)));
                mFader->SetAutomationModeOnAllParameters(static_cast<AutomationMode>(pick(5)));
                break;
            case 7:
                mFader->GetAudioParameterList()->GetKeyframeContainer(0)->InsertKeyframe(pick(kLoop), 0.5f, false,
                                                                                         true);
                break;
            case 8:
                mRack->SetBypass(pick(4) == 0);
                break;
            case 9: {  // the buffers of the graph stay as they are
                const auto format = zodedezezuriz::AudioFormat::CreateDefaultAudioFormat(pick(2) == 0 ? 2 : 6, 48000);
                if (pick(10) == 0) mRack->SetAudioFormat(format);
                break;
            }
            case 10: {  // as for a mixdown that begins meanwhile
                const AudioFaderComponent::Ptr fader(new AudioFaderComponent(kStereo));
                fader->Copy(mFader);
                const AudioComponentGroup::Ptr group(new AudioComponentGroup(kStereo));
                group->Copy(mRack->GetAudioComponentGroup());
                break;
            }
            default:  // a hand on the controls
                if (component) component->SetParam(pick(40), static_cast<float>(pick(100)) / 100.0f);
                mFader->SetParam(0, static_cast<float>(pick(100)) / 100.0f);
                mRack->SetEffectGroupDryWetMix(static_cast<float>(pick(100)) / 100.0f, pick(2) == 0);
                if (pick(3) == 0) mFader->GetAudioParameterList()->AutomationControlReleased();
                float values[2];
                mRack->GetEffectGroupOutputMeterValues(pick(kLoop), values, 2);
        }
        if (i % 20 == 0) mQueue->PumpFromControlThread();
        if (i % 100 == 0) WaitForBlocks(1);
    }
    WaitForBlocks(3);
    Stop();
    EXPECT_EQ(mBadSamples, 0);
}

TEST_F(MixingEngineThreads, ARideOverSeveralLoopsIsReadBack) {
    mFader->SetAutomationModeOnAllParameters(kAutomationMode_Touch);
    Start();
    for (int i = 0; i < 500; ++i) {
        mFader->SetParam(0, i % 2 == 0 ? 0.25f : 0.5f);
        if (i % 10 == 0) WaitForBlocks(1);
    }
    mFader->SetParam(0, 0.25f);
    WaitForBlocks(2 * kLoop / kBlock);  // held over two whole loops
    Stop();
    const auto keyframes = mFader->GetAudioParameterList()->GetKeyframeContainer(0);
    const auto* normalizer = mFader->GetAudioParameterList()->GetAudioParameter(0)->GetNormalizer();
    EXPECT_FALSE(keyframes->IsEmpty());
    for (std::int64_t position = 0; position < kLoop; position += 4800)
        EXPECT_NEAR(normalizer->GetOriginalValue(keyframes->GetValue(position)), 0.25f, 0.01f) << position;
}

}  // namespace
}  // namespace vtb
