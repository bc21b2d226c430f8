/*
 * Drives an AudioFilterComponentRack through its public calls and checks the slots, the rendered
 * samples, the settings and the automation that result. The test effect multiplies its input by
 * parameter 0, and the blocks hold ones unless told otherwise, so one output sample tells which
 * effects took part. EffectsRack starts the rack's component group by hand, without a message
 * queue. PlayingRack keeps the group running: a change is posted to the queue, taken over by the
 * next rendered block, and reported back when the control side pumps. RackThatIsOff adds an
 * envelope on the rack's bypass to that.
 */
#include "vtbackend/MixingEngine/effects/AudioFilterComponentRack.h"

#include "support/MainLoop.h"
#include "support/RenderSide.h"
#include "support/TempFolder.h"
#include "support/TestBlock.h"
#include "support/TestFilter.h"
#include "vtbackend/core/DirtyState.h"
#include "vtbackend/core/ThreadUtils.h"
#include "vtbackend/layers/lumaudiofilterhost/AudioFilterFactory.h"
#include "vtbackend/layers/lumaudiofilterhost/AudioFilterProxy.h"
#include "vtbackend/layers/lumaudiofilters/AudioFilters.h"
#include "vtbackend/MixingEngine/automation/AudioParameterList.h"
#include "vtbackend/MixingEngine/components/AudioInputComponent.h"
#include "vtbackend/MixingEngine/components/RenderingContext.h"

#include <gtest/gtest.h>

#include <cmath>
#include <fstream>
#include <limits>
#include <thread>

namespace vtb {
namespace {

using lumaudiofilterhost::PresetData;
using test::TestFilter;
using vidavad::UTF16String;
using vidavad::proplist::PropList;
constexpr std::int64_t kBlock = 256;
const auto kStereo = zodedezezuriz::AudioFormat::CreateDefaultAudioFormat(2, 48000);

class EffectsRack : public ::testing::Test {
protected:
    /// Fills slots with effects whose parameter 0 tells them apart: slot n has n / 100.
    void Fill(std::initializer_list<std::uint32_t> inSlots) {
        // Filling a slot that is in use replaces its effect. The parameter doubles as the gain
        // that is heard: slot 5 turns ones into 0.05, and slots 2 and 3 in series would give
        // 0.0006.
        for (const std::uint32_t slot : inSlots) {
            mRack->SetSlotEffect(slot, TestFilter::kID, true, nullptr);
            mRack->GetSlotVtComp(slot)->SetParam(0, static_cast<float>(slot) / 100.0f);
        }
    }
    /// Which effect lies in each of the sixteen slots, -1 for none.
    std::vector<int> GetOrder() const {
        // Reads the mark that Fill has left, so the answer follows an effect wherever it is moved.
        // An effect that Fill has not marked still has its initial 1.0 and shows as 100.
        std::vector<int> order;
        for (std::uint32_t slot = 0; slot < AudioFilterComponentRack::kSlotCount; ++slot) {
            const auto component = mRack->GetSlotVtComp(slot);
            // The cast cuts off decimals, so 0.5 is added first: a mark that comes back as 6.9999
            // has to count as 7, not 6.
            order.push_back(component ? static_cast<int>(component->GetParam(0) * 100.0f + 0.5f) : -1);
        }
        return order;
    }

    // Declared before the rack, so it is built first and destroyed last: the test effect is there
    // for as long as the rack lives.
    const TestFilter::Installation mInstallation;
    AudioFilterComponentRack::Ptr mRack{new AudioFilterComponentRack(kStereo)};
};

TEST_F(EffectsRack, StartsCleanAndOffAndGoesOnWithTheFirstEffect) {
    // A rack without effects counts as bypassed. The first effect that comes in ends that, as the
    // checks further down show, without a call to SetBypass.
    EXPECT_TRUE(mRack->GetBypass() && mRack->GetPreFader() && mRack->Empty() && mRack->HasDefaultSettings());
    EXPECT_FALSE(mRack->GetPreRenderDirtyState()->Get());
    std::vector<std::string> events;
    // The last argument is the pointer that the caller gave to the rack. Comparing it with this
    // shows whether the rack hands it on, so that a listener can recognise changes of its own.
    mRack->ConnectSlotEffectAddedOrRemoved([&](std::uint32_t inSlot, bool inAdded, auto, void* inData) {
        events.push_back((inAdded ? "added " : "removed ") + std::to_string(inSlot) +
                         (inData == this ? " by test" : ""));
    });
    mRack->ConnectSlotPowerChanged([&](std::uint32_t inSlot, bool inPower) {
        events.push_back("power " + std::to_string(inSlot) + (inPower ? " on" : " off"));
    });
    mRack->SetSlotEffect(3, TestFilter::kID, true, this);
    EXPECT_EQ(events, (std::vector<std::string>{"added 3 by test", "power 3 on"}));
    EXPECT_FALSE(mRack->GetBypass());
    EXPECT_TRUE(mRack->IsSlotActive(3));
    EXPECT_FALSE(mRack->GetSlotVtComp(3)->GetBypass());

    events.clear();
    // Replacing is a removal followed by an insertion. The removal is reported without the
    // caller's pointer, the power goes off in between, and no "power on" follows because the new
    // effect comes in with its power off.
    mRack->SetSlotEffect(3, u"Unknown", false, this);
    EXPECT_EQ(events, (std::vector<std::string>{"removed 3", "power 3 off", "added 3 by test"}));
    // An ID that nobody can make still occupies the slot. It counts as an effect but not as one
    // that can be rendered, so the two questions have different answers here.
    EXPECT_TRUE(mRack->HasSlotEffects());
    EXPECT_FALSE(mRack->HasRenderableSlotEffects());
    mRack->RemoveSlotEffect(3, nullptr, true);
    EXPECT_TRUE(mRack->GetBypass());
    // Empty slots hold no effect, yet asking for a null effect must not find the first of them.
    EXPECT_EQ(mRack->GetSlotOfEffect(nullptr), AudioFilterComponentRack::kNoSlot);
}

TEST_F(EffectsRack, AListenerMayFillTheSlotThatIsBeingEmptied) {
    Fill({3});
    // The scoped connection ends with the test body, before the fixture lets go of the rack, so
    // the refilling cannot happen while the rack is torn down.
    boost::signals2::scoped_connection refill =
        mRack->ConnectSlotEffectAddedOrRemoved([&](std::uint32_t inSlot, bool inAdded, auto, void*) {
            // Calls back into the rack in the middle of its own removal. The test for !inAdded
            // matters: filling a slot that is full removes first, so reacting to insertions as
            // well would go round without end.
            if (!inAdded) mRack->SetSlotEffect(inSlot, TestFilter::kID, true, nullptr);
        });
    mRack->RemoveSlotEffect(3, nullptr, true);
    // The rack has to look at the slot again after it has told its listeners. If it went on as
    // though the slot were empty, it would switch the power off and bypass itself with an effect
    // inside.
    EXPECT_TRUE(mRack->IsSlotPowered(3) && mRack->IsSlotActive(3));
    EXPECT_FALSE(mRack->GetBypass());
}

TEST_F(EffectsRack, ShowsLevelsAlsoWhenItWasFilledBeforeTheFirstPlayback) {
    Fill({3});
    const auto group = mRack->GetAudioComponentGroup();
    // Processing is bypassed on purpose: the input meter has to show the 0.5 of the block all the
    // same.
    group->SetProcessBypass(true);
    group->SetProcSize(kBlock);
    // Asked for before Start but after the effect was put in, which is the order that the test is
    // about.
    mRack->ReferenceMeters();
    group->Start(0, 1 << 20, 0, true, false, nullptr);
    test::TestBlock in(kStereo, kBlock, 0.5f), out(kStereo, kBlock);
    group->Process(0, &in, &out, kBlock, 0);
    float levels[2] = {};
    mRack->GetEffectGroupInputMeterValues(0, levels, 2);
    EXPECT_EQ(levels[0], 0.5f);
    group->Stop();
}

using EffectsRackThreads = EffectsRack;

/// An effect's window or its maker's own threads may still have something to say when it is gone.
TEST_F(EffectsRackThreads, WhatAnEffectTellsOnItsOwnThreadIsHeardOnTheMainThreadUnlessItWasReplaced) {
    ThreadUtils::Initialize();
    test::MainLoop loop;
    Fill({0});
    const auto effect = boost::dynamic_pointer_cast<TestFilter>(mRack->GetSlotEffect(0));
    const auto component = mRack->GetSlotVtComp(0);
    const auto getValue = [&] { return component->GetAudioParameterList()->GetParameterValue(0); };
    // Joining makes sure that the effect has spoken before the value is read. It still reads 0,
    // the mark of slot 0, because the message waits for the main loop.
    std::thread([&] { effect->Automate(0, 0.25f); }).join();
    EXPECT_EQ(getValue(), 0.0f);
    loop.Pump();
    EXPECT_EQ(getValue(), 0.25f);

    std::thread([&] { effect->Automate(0, 0.5f); }).join();
    // Exchanged while the 0.5 is under way. The message belongs to the effect that has gone, so
    // pumping must drop it and leave the 1.0 with which a new TestFilter starts.
    component->SetVtComponent(new TestFilter);
    loop.Pump();
    EXPECT_EQ(getValue(), 1.0f);
    ThreadUtils::Terminate();
}

TEST_F(EffectsRack, MovesPushTheOthersAside) {
    Fill({2, 3, 4});
    // Effect 4 lands in slot 2, and those from there up to the hole it left move up by one: 2 goes
    // to slot 3 and 3 to slot 4. Slots beyond the old place are not touched.
    EXPECT_TRUE(mRack->MoveEffect(4, 2, false));
    EXPECT_EQ(GetOrder(), (std::vector<int>{-1, -1, 4, 2, 3, -1, -1, -1, -1, -1, -1, -1, -1, -1, -1, -1}));
    Fill({0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15});
    EXPECT_EQ(mRack->GetNextFreeSlot(0), AudioFilterComponentRack::kNoSlot);
    AudioFilterComponentRack::SlotMap full;
    // Kept so that the second move starts from the same order as the first. Without putting it
    // back, slot 3 would hold effect 4 by then.
    mRack->GetSlotInfos(full);
    // Moving towards the end closes the hole from the other side: effects 4 to 15 go down by one,
    // and effect 3 takes slot 15. This works in a full rack, since no free slot is needed.
    EXPECT_TRUE(mRack->MoveEffect(3, 15, false));
    EXPECT_EQ(GetOrder(), (std::vector<int>{0, 1, 2, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15, 3}));
    mRack->SetSlotInfos(full);
    // With true the effect goes in front of the one that lies in the target slot. Effect 15
    // therefore stays where it is, and effect 3 ends in slot 14.
    EXPECT_TRUE(mRack->MoveEffect(3, 15, true));
    EXPECT_EQ(GetOrder(), (std::vector<int>{0, 1, 2, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 3, 15}));
    // The target is signed, so -1 can arrive as well as 16, the first index past the end. Both
    // calls have to refuse, and a source that does not exist is refused too.
    for (const auto& [from, to] : {std::pair<std::uint32_t, std::int32_t>{0, -1}, {16, 0}, {0, 16}}) {
        EXPECT_FALSE(mRack->CanMoveEffect(from, to, false));
        EXPECT_FALSE(mRack->MoveEffect(from, to, true));
    }
}

TEST_F(EffectsRack, AnEffectThatComesBackIsHeardWhenItsPowerIsOn) {
    Fill({0, 1});
    // The power is switched while the whole rack is bypassed, and the effect is outside when the
    // bypass ends. It hears nothing of that, so whatever it remembers about being bypassed is out
    // of date.
    mRack->SetBypass(true);
    mRack->SetSlotPower(0, false);
    mRack->SetSlotPower(0, true);
    const auto removed = mRack->GetSlotInfo(0);
    mRack->RemoveSlotEffect(0, nullptr, false);
    mRack->SetBypass(false);
    // Putting it back has to work out the component's bypass from the slot's power and the present
    // state of the rack, instead of trusting what the component brings along.
    mRack->SetSlotInfo(0, removed, true, nullptr);
    EXPECT_TRUE(mRack->IsSlotPowered(0));
    EXPECT_FALSE(mRack->GetSlotVtComp(0)->GetBypass());
}

TEST_F(EffectsRack, IgnoresSlotsThatItDoesNotHave) {
    Fill({0});
    const auto info = mRack->GetSlotInfo(0);
    // Index 16 is one past the last slot, and kNoSlot is what searches return when they find
    // nothing, so it may well be passed on. The setters have no result to check: they just have to
    // return without touching a slot.
    for (const std::uint32_t slot : {16u, AudioFilterComponentRack::kNoSlot}) {
        mRack->SetSlotEffect(slot, TestFilter::kID, true, nullptr);
        mRack->SetSlotInfo(slot, info, false, nullptr);
        mRack->SetSlotPower(slot, true);
        AudioFilterComponentRack::SlotInfo found;
        EXPECT_FALSE(mRack->GetSlotInfoForIndex(slot, found));
    }
}

TEST_F(EffectsRack, MarksPreRenderedAudioAsStaleWithoutAListenerToo) {
    Fill({0, 1});
    const auto dirty = mRack->GetPreRenderDirtyState();
    // The order counts. Effect 0 moves to slot 5 and stays on when slot 1 is switched off, so the
    // gain and the mix still have something to act on. ClearRack comes last because it leaves the
    // empty rack that the final check needs.
    const std::function<void()> changes[] = {
        [&] { mRack->MoveEffect(0, 5, false); }, [&] { mRack->SetSlotPower(1, false); },
        [&] { mRack->SetEffectGroupInputGain(0.5f, true); }, [&] { mRack->SetEffectGroupDryWetMix(0.5f, true); },
        [&] { mRack->ClearRack(); }};
    for (const auto& change : changes) {
        // Reset before each change, or the first one would answer for those that follow.
        dirty->Set(false);
        change();
        EXPECT_TRUE(dirty->Get());
    }
    dirty->Set(false);
    mRack->SetEffectGroupInputGain(0.25f, true);
    EXPECT_FALSE(dirty->Get()) << "nobody hears the gain of an empty rack";
}

TEST_F(EffectsRack, EffectsFollowTheFormat) {
    // Both the channel count and the rate differ from the format with which the rack and its
    // effect were made.
    const auto surround = zodedezezuriz::AudioFormat::CreateDefaultAudioFormat(6, 96000);
    Fill({2});
    mRack->SetAudioFormat(surround);
    const auto group = mRack->GetAudioComponentGroup();
    group->SetProcSize(kBlock);
    for (const bool bypass : {false, true}) {
        mRack->GetSlotVtComp(2)->SetBypass(bypass);
        group->Start(0, 1 << 20, 0, true, false, nullptr);
        // The output starts at 9, a value that neither case yields, so a channel that nobody
        // writes is noticed. That is why the last of the six is read.
        test::TestBlock in(surround, kBlock), out(surround, kBlock, 9.0f);
        group->Process(0, &in, &out, kBlock, 0);
        // A bypassed effect has to pass the sixth channel through as 1.0. An active one multiplies
        // it by its mark, 0.02.
        EXPECT_FLOAT_EQ(out.At(5, 10), bypass ? 1.0f : 0.02f);
        group->Stop();
    }
}

TEST_F(EffectsRack, AnEffectThatComesBackTakesTheFormatThatTheRackHasNow) {
    const auto surround = zodedezezuriz::AudioFormat::CreateDefaultAudioFormat(6, 96000);
    Fill({2});
    const auto removed = mRack->GetSlotInfo(2);
    mRack->RemoveSlotEffect(2, nullptr, false);
    // The effect is outside the rack at this moment, so the change of format cannot reach it.
    // SetSlotInfo has to bring it up to date, or it would return with two channels at 48000.
    mRack->SetAudioFormat(surround);
    mRack->SetSlotInfo(2, removed, true, nullptr);
    const auto group = mRack->GetAudioComponentGroup();
    group->SetProcSize(kBlock);
    group->Start(0, 1 << 20, 0, true, false, nullptr);
    test::TestBlock in(surround, kBlock), out(surround, kBlock, 9.0f);
    group->Process(0, &in, &out, kBlock, 0);
    // The whole frame is compared, because an effect still set for stereo could treat the first
    // two channels properly and leave the other four alone.
    EXPECT_EQ(out.GetFrame(10), std::vector<float>(6, 0.02f));
    group->Stop();
    // The rate is changed after the run has ended, and the slot is filled after that, so the new
    // effect must be made at the rack's present rate.
    mRack->SetSampleRate(44100);
    Fill({3});
    EXPECT_EQ(mRack->GetSlotVtComp(3)->GetAudioFormat().GetSampleRate(), 44100);
}

TEST_F(EffectsRack, AChangeThatNobodyTakesToThePlayingGroupIsHeardFromTheNextRun) {
    // The group has no message queue here, and nobody is connected to the rack's request for a
    // change. What is altered during a run therefore waits until the group is stopped and started.
    const auto group = mRack->GetAudioComponentGroup();
    group->SetProcSize(kBlock);
    const auto render = [&] {
        test::TestBlock in(kStereo, kBlock), out(kStereo, kBlock, 9.0f);
        group->Process(0, &in, &out, kBlock, 0);
        return out.At(1, 10);
    };
    // The first call stops a group that has not been started yet, which has to be harmless.
    const auto restart = [&] {
        group->Stop();
        group->Start(0, 1 << 20, 0, true, false, nullptr);
    };
    restart();
    Fill({2});
    // The effect is in the rack but not in the running group, so the ones pass unchanged.
    EXPECT_EQ(render(), 1.0f);
    restart();
    EXPECT_FLOAT_EQ(render(), 0.02f);
    Fill({3});
    mRack->RemoveSlotEffect(2, nullptr, false);
    // Two changes are waiting now, an insertion and a removal, and the old effect plays on alone.
    EXPECT_FLOAT_EQ(render(), 0.02f);
    restart();
    // Both have been carried out. Had only the insertion been, the result would be 0.02 * 0.03 =
    // 0.0006, and with only the removal it would be 1.0.
    EXPECT_FLOAT_EQ(render(), 0.03f);
    group->Stop();
}

/// Several renderers hear of a change, and leave it to the one that runs the group. An operation may end its run just
/// then, and never hear of it.
TEST_F(EffectsRack, AChangeThatEveryRendererLeavesToAnotherIsNotLost) {
    const auto group = mRack->GetAudioComponentGroup();
    // Somebody listens, so the rack has asked, but the message is taken by no one. The rack cannot
    // conclude from a connected listener that the change is on its way.
    mRack->ConnectRequestAudioComponentsChange([](auto, auto, auto) {});
    group->Start(0, 1 << 20, 0, true, false, nullptr);
    Fill({2});
    // Ending the run has to carry out what is still open. No further Start is made before the
    // check.
    group->Stop();
    EXPECT_FALSE(group->Empty()) << "after the run";
    // Here the run ends inside the rack's question. The group was playing when the rack asked and
    // is not when the answer comes, so the rack has to look again afterwards and do the work
    // itself.
    mRack->ConnectRequestAudioComponentsChange([&](auto, auto, auto) { group->Stop(); });
    group->Start(0, 1 << 20, 0, true, false, nullptr);
    mRack->ClearRack();
    EXPECT_TRUE(group->Empty()) << "during the question";
}

TEST_F(EffectsRack, EffectsWorkAtTheRateThatWasSet) {
    const auto group = mRack->GetAudioComponentGroup();
    mRack->SetSlotEffect(0, lumaudiofilters::kHardLimiterID, true, nullptr);
    const std::int64_t latency = mRack->GetInitialDelay();  // its look-ahead
    ASSERT_GT(latency, 0);
    mRack->SetSampleRate(96000);
    group->Start(0, 1 << 20, 0, true, false, nullptr);
    // The look-ahead is a length of time, so twice the rate means twice the samples: 240 at 48000
    // become 480 at 96000. One sample of difference is allowed for rounding.
    EXPECT_NEAR(static_cast<double>(group->GetInitialDelay()), 2.0 * static_cast<double>(latency), 1.0);
    // The run goes on at the old rate. The new one has to be in force after the restart, where the
    // latency is again exactly what it was at first.
    mRack->SetSampleRate(48000);  // while it plays
    group->Stop();
    group->Start(0, 1 << 20, 0, true, false, nullptr);
    EXPECT_EQ(group->GetInitialDelay(), latency);
    group->Stop();
}

/// Delay lines are as long as effects say.
TEST_F(EffectsRack, EffectsMaySayThatTheyTakeAnyTime) {
    // Passes audio on like its base class and only claims a latency, so the samples that come out
    // can be checked whatever it claims.
    struct Boaster : TestFilter {
        explicit Boaster(std::int64_t inDelay) : delay(inDelay) {}
        std::int64_t GetInitialDelay() const override { return delay; }
        const std::int64_t delay;
    };
    // A negative delay, one far beyond what memory can hold, and one whose size in bytes
    // overflows: 2^62 samples of four bytes are 2^64, which is 0 in 64 bits. None of them may be
    // used as a length unchecked.
    for (const std::int64_t delay : {std::int64_t{-1000}, std::int64_t{1} << 45, std::int64_t{1} << 62}) {
        const AudioFilterComponent::Ptr component(new AudioFilterComponent(kStereo));
        component->SetVtComponent(new Boaster(delay));
        // Put in as a finished component, because an effect that takes a constructor argument of
        // the test is not one to be had by ID. In the second and third round it replaces the one
        // before.
        mRack->SetSlotInfo(0, {component, true}, false, nullptr);
        const auto group = mRack->GetAudioComponentGroup();
        group->Start(0, 1 << 20, 0, true, false, nullptr);
        test::TestBlock in(kStereo, kBlock), out(kStereo, kBlock, 9.0f);
        group->Process(0, &in, &out, kBlock, 0);
        // The effect was not given a mark, so its gain is 1. Read at the end of the block, where
        // the ones have to arrive in spite of the claim.
        EXPECT_EQ(out.At(1, kBlock - 1), 1.0f) << delay;
        group->Stop();
    }
}

TEST_F(EffectsRack, ParametersThatStillExistKeepTheirKeyframes) {
    // The index of a parameter that exists for one, two and six channels alike, though the format
    // changes around it.
    constexpr std::uint32_t kLeftGain = 2;
    mRack->SetSlotEffect(0, lumaudiofilters::kAmplifyID, true, nullptr);
    mRack->GetSlotVtComp(0)->GetAudioParameterList()->GetKeyframeContainer(kLeftGain)->InsertKeyframe(0, 0.5f, false,
                                                                                                      true);
    // The rack goes from stereo to six channels, then to mono and back to stereo. The clone is
    // taken before each step, so the same conversion is also tried on a copy with its own
    // parameter list.
    for (const std::uint64_t channels : {6, 1, 2}) {
        const auto format = zodedezezuriz::AudioFormat::CreateDefaultAudioFormat(channels, 48000);
        const AudioFilterComponentRack::Ptr clone = mRack->Clone(false);
        clone->SetAudioFormat(format);
        EXPECT_TRUE(clone->GetSlotVtComp(0)->GetAudioParameterList()->IsAutomated(kLeftGain)) << channels;
        mRack->SetAudioFormat(format);
        EXPECT_TRUE(mRack->GetSlotVtComp(0)->GetAudioParameterList()->IsAutomated(kLeftGain)) << channels;
    }
}

/// The rack of a track that plays: the owner posts the rack's messages.
class PlayingRack : public EffectsRack {
protected:
    PlayingRack() {
        // The rack does not post by itself: it hands the message to this listener. The queue comes
        // from the context with which the group is started, and the group is told of it before
        // Start.
        mRack->ConnectRequestAudioComponentsChange([this](auto, auto, auto inMessage) { mQueue->Post(inMessage); });
        const auto group = mRack->GetAudioComponentGroup();
        group->SetMessageQueue(mQueue);
        group->SetProcSize(kBlock);
        group->Start(0, 1 << 22, 0, true, false, mContext);
        mQueue->SetProcessing(true);
    }
    // Stopped first, then the queue is emptied. The rack belongs to the base class and is still
    // alive here, so messages that concern it go before it does.
    ~PlayingRack() override {
        mRack->GetAudioComponentGroup()->Stop();
        mQueue->Clear();
    }
    /// Renders ones and gives what comes out.
    float Render() {
        test::TestBlock in(kStereo, kBlock), out(kStereo, kBlock, 9.0f);
        {
            // The guard marks the thread as the render side, for the messages and the block alike,
            // and ends before the result is read. Taking the messages first is what makes a change
            // audible in this very block.
            test::RenderSide guard;
            mQueue->PumpFromRealtimeThread();
            mRack->GetAudioComponentGroup()->ProcessBlock(mPosition, &in, &out, kBlock, mPosition, true);
        }
        mPosition += kBlock;
        return out.At(1, kBlock - 1);
    }
    // The way back: what the render side has finished is reported here. A test that wants to see
    // the rack's reaction needs Render and then Pump.
    void Pump() { mQueue->PumpFromControlThread(); }

    const boost::intrusive_ptr<RenderingContext> mContext{new RenderingContext(kRenderingContext_Offline)};
    // Initialised from mContext, which therefore has to be declared before it.
    const boost::intrusive_ptr<zedevirav::RealtimeMessageQueue> mQueue = mContext->GetMessageQueue();
    std::int64_t mPosition = 0;
};

TEST_F(PlayingRack, EffectsComeAndGoWhileItPlays) {
    int completed = 0;
    mRack->ConnectAudioComponentsChanged([&](auto, auto, std::int64_t) { ++completed; });
    EXPECT_EQ(Render(), 1.0f);
    Fill({5});
    const auto first = mRack->GetSlotVtComp(5);
    // Posting is not completion. The count stays at 0 until a block has taken the change over and
    // the control side has been pumped.
    EXPECT_EQ(completed, 0);
    EXPECT_FLOAT_EQ(Render(), 0.05f);
    Pump();
    EXPECT_EQ(completed, 1);
    first->GetAudioParameterList()->GetKeyframeContainer(0)->InsertKeyframe(0, 0.5f, false, true);

    Fill({5});  // replaced: a removal and an insertion at once
    EXPECT_FALSE(first->GetAudioFilter()->IsSuspended()) << "the render side may still be inside";
    EXPECT_FLOAT_EQ(Render(), 0.05f);
    Pump();
    // One for the first insertion, one for the removal and one for the new insertion.
    EXPECT_EQ(completed, 3);
    // An effect that has left is replaced by a proxy, but only after the render side has let it
    // go, hence the check before Render that it is not suspended yet. The component itself lives
    // on, with its parameter list.
    EXPECT_TRUE(first->GetAudioFilter()->IsProxy());
    EXPECT_TRUE(first->GetAudioParameterList()->IsAutomated(0)) << "a sleeping effect keeps its automation";
    EXPECT_FLOAT_EQ(Render(), 0.05f);

    mRack->SetSlotInfo(7, {first, true}, false, nullptr);  // back from the undo history
    Pump();
    Render();
    EXPECT_FALSE(first->GetAudioFilter()->IsProxy());
    // The new effect in slot 5 gives 0.05. The returned one follows its keyframe at 0.5 rather
    // than its old mark, so the two in series give 0.025.
    EXPECT_FLOAT_EQ(Render(), 0.05f * 0.5f);
}

TEST_F(PlayingRack, AnEffectPutBackBeforeTheNextBlockPlaysOn) {
    Fill({5});
    Render();
    Pump();
    const auto info = mRack->GetSlotInfo(5);
    // Removal and return wait in the queue together. When the removal is reported, the effect is
    // in its slot again, so it must not be put to sleep on the strength of that report.
    mRack->RemoveSlotEffect(5, nullptr, false);
    mRack->SetSlotInfo(5, info, false, nullptr);
    Render();
    Pump();
    EXPECT_FALSE(info.component->GetAudioFilter()->IsProxy());
    EXPECT_FLOAT_EQ(Render(), 0.05f);
}

/// The host's own, which has told nobody how to make another one.
class OnlyOne : public TestFilter {
public:
    // Its own ID, so that it is not mistaken for the installed TestFilter, of which a new one
    // could be made from a proxy.
    UTF16String GetID() const override { return u"Test.OnlyOne"; }
};

TEST_F(PlayingRack, AnEffectThatNobodyCanMakeAgainComesBackWithUndo) {
    const AudioFilterComponent::Ptr component(new AudioFilterComponent(kStereo));
    component->SetVtComponent(new OnlyOne);
    component->SetParam(0, 0.25f);
    mRack->SetSlotInfo(0, {component, true}, false, nullptr);
    EXPECT_FLOAT_EQ(Render(), 0.25f);
    const auto info = mRack->GetSlotInfo(0);
    mRack->RemoveSlotEffect(0, nullptr, false);
    EXPECT_EQ(Render(), 1.0f);
    // This is where a removed effect would normally become a proxy. Nothing could turn such a
    // proxy into the effect again, so this very object has to be kept, and the 0.25 below comes
    // from it.
    Pump();
    mRack->SetSlotInfo(0, info, true, nullptr);
    EXPECT_FLOAT_EQ(Render(), 0.25f);
}

TEST_F(PlayingRack, AnEffectMovedToAnotherRackWorksThere) {
    // Four cases: the other rack is running or idle during the move, and the effect is put in
    // there before or after it leaves here. When it goes in first, both racks hold the same
    // component for a while.
    for (const bool isPlaying : {false, true})
        for (const bool insertsFirst : {false, true}) {
            const AudioFilterComponentRack::Ptr other(new AudioFilterComponentRack(kStereo));
            const auto group = other->GetAudioComponentGroup();
            const auto start = [&] {
                // Both groups share one queue, so the order in which the two racks post is also
                // the order in which the render side takes their messages.
                group->SetMessageQueue(mQueue);
                group->SetProcSize(kBlock);
                group->Start(0, 1 << 22, 0, true, false, mContext);
            };
            const auto renderOther = [&] {
                // Plays the first rack, whose block empties the shared queue. The other group is
                // then processed directly and has its change by that time.
                Render();  // takes the messages of both over
                Pump();
                test::TestBlock in(kStereo, kBlock), out(kStereo, kBlock, 9.0f);
                group->Process(mPosition, &in, &out, kBlock, mPosition);
                return out.At(1, 10);
            };
            boost::signals2::scoped_connection request;
            if (isPlaying) {
                request = other->ConnectRequestAudioComponentsChange(
                    [this](auto, auto, auto inMessage) { mQueue->Post(inMessage); });
                start();
            }
            // Needed in every round, since the previous one has moved the effect away.
            Fill({5});
            Render();
            Pump();
            const auto info = mRack->GetSlotInfo(5);
            if (insertsFirst) other->SetSlotInfo(1, info, true, nullptr);
            // When the removal is reported here, the effect may already work in the other rack.
            // Putting it to sleep then would silence it there.
            mRack->RemoveSlotEffect(5, nullptr, false);
            if (!insertsFirst) other->SetSlotInfo(1, info, true, nullptr);
            Render();
            Pump();
            // The idle rack starts with the effect already inside, the playing one has received it
            // during its run.
            if (!isPlaying) start();
            // The gain is 0.05 although the effect now lies in slot 1: the mark travels with the
            // effect.
            EXPECT_FLOAT_EQ(renderOther(), 0.05f) << isPlaying << insertsFirst;
            EXPECT_FALSE(info.component->GetAudioFilter()->IsProxy());
            group->Stop();
            // A second run shows that the effect is part of the other rack for good, not just of
            // the run in which it came.
            start();
            EXPECT_FLOAT_EQ(renderOther(), 0.05f) << isPlaying << insertsFirst;
            group->Stop();
        }
}

TEST_F(PlayingRack, TheProtectionOfAParameterComesBackWithItsEffect) {
    Fill({5});
    Render();
    Pump();
    const auto info = mRack->GetSlotInfo(5);
    const auto isSafe = [](const AudioFilterComponent::Ptr& inComponent) {
        return inComponent->GetAudioParameterList()->GetSafeDuringWrite(0);
    };
    // Set on the parameter list, not on the effect, and so at risk when the effect is exchanged
    // for a proxy and later made anew.
    info.component->GetAudioParameterList()->SetSafeDuringWrite(true, 0);
    mRack->RemoveSlotEffect(5, nullptr, false);
    Render();
    Pump();
    // Without this the rest would prove nothing: the flag has to survive a sleep that really took
    // place.
    ASSERT_TRUE(info.component->GetAudioFilter()->IsProxy());
    mRack->SetSlotInfo(5, info, true, nullptr);
    EXPECT_TRUE(isSafe(mRack->GetSlotVtComp(5)));
    EXPECT_TRUE(isSafe(mRack->Clone(false)->GetSlotVtComp(5)));
    const AudioFilterComponentRack::Ptr sleeping = mRack->Clone(true);
    // Checked without waking the clone, so the proxies have to carry the flag as well.
    EXPECT_TRUE(isSafe(sleeping->GetSlotVtComp(5)));
}

TEST_F(PlayingRack, AskingForItsStateIsNotHeardInASideChain) {
    Fill({5});
    const auto effect = mRack->GetSlotEffect(5);
    const auto makeBus = [](std::uint64_t inChannels, std::uint32_t inType) {
        return zodedezezuriz::AudioBusDescription(
            zodedezezuriz::AudioFormat::CreateDefaultAudioFormat(inChannels, 48000).GetChannelLayout(), inType);
    };
    const auto main = makeBus(2, TestFilter::kBusType_Main), narrow = makeBus(1, TestFilter::kBusType_SideChain),
               wide = makeBus(2, TestFilter::kBusType_SideChain);
    // Two side chain buses of different width, one channel and two. The narrow one is chosen, so a
    // switch to the other would show in the channel count.
    effect->SetBusConfiguration({main, narrow, wide}, {main});
    effect->SetSideChainTargetBus(narrow);
    Render();
    Pump();
    // Counted rather than assumed to be zero. Asking whether the preset has changed must neither
    // post anything to the render side nor alter the chosen bus, because it may be asked at any
    // moment of playback.
    const std::size_t waiting = mQueue->GetSize();
    mRack->GetPresetNameAndDirtyState();
    EXPECT_EQ(mQueue->GetSize(), waiting);
    EXPECT_EQ(effect->GetSideChainTargetBusChannelCount(), 1u);
}

TEST_F(PlayingRack, PreRenderedAudioIsStaleAlsoWhenPlaybackGoesBeforeTheMessageIsBack) {
    Fill({5});
    Render();
    Pump();
    mRack->GetPreRenderDirtyState()->Set(false);
    mRack->MoveEffect(5, 3, false);
    // The message of the move is thrown away before a block could take it, and nothing is reported
    // back. The mark therefore cannot depend on that report.
    mQueue->Clear();
    EXPECT_TRUE(mRack->GetPreRenderDirtyState()->Get());
}

using PlayingRackThreads = PlayingRack;

/// An operation ends its run on its own thread.
TEST_F(PlayingRackThreads, HearsOnTheMainThreadThatItsEffectsWereExchanged) {
    ThreadUtils::Initialize();
    test::MainLoop loop;
    int changes = 0;
    mRack->ConnectAudioComponentsChanged([&](auto, auto, std::int64_t) { ++changes; });
    Fill({0});
    Render();
    // The report arrives on a foreign thread, so the rack passes it to the main loop: the count is
    // still 0 after the join and 1 after the loop was pumped.
    std::thread([&] { Pump(); }).join();
    EXPECT_EQ(changes, 0);
    loop.Pump();
    EXPECT_EQ(changes, 1);

    const AudioFilterComponentRack::SlotInfo info = mRack->GetSlotInfo(0);
    mRack->RemoveSlotEffect(0, nullptr, false);
    Render();
    std::thread([&] { Pump(); }).join();
    // Placed between the end of the removal and the moment the main thread learns of it. The late
    // news must be checked against the slots as they are now, or it would put to sleep an effect
    // that is back in use.
    mRack->SetSlotInfo(0, info, true, nullptr);
    loop.Pump();
    EXPECT_FALSE(mRack->GetSlotEffect(0)->IsProxy()) << "it is back before the rack hears that it left";
    ThreadUtils::Terminate();
}

TEST_F(PlayingRack, MayGoWhileItsMessagesTravel) {
    AudioFilterComponentRack::Ptr rack(new AudioFilterComponentRack(kStereo));
    rack->ConnectRequestAudioComponentsChange([this](auto, auto, auto inMessage) { mQueue->Post(inMessage); });
    rack->SetSlotEffect(0, TestFilter::kID, true, nullptr);
    // The test's last hold on the rack goes before the queue is pumped. Whatever has been posted
    // must be able to run both ways without the rack.
    rack.reset();
    Render();
    Pump();
    EXPECT_EQ(mQueue->GetSize(), 0u);
}

// ---- Settings

PropList Save(const AudioFilterComponentRack& inRack) {
    PropList list;
    // The preset works on the list that it is given and not on a copy, which is why filling it
    // fills the list that is returned. GetEntry relies on the same.
    PresetData preset(list);
    inRack.SaveSettings(preset);
    return list;
}

// Takes the settings by value, so that loading cannot change the list that a test compares with
// afterwards.
bool Load(AudioFilterComponentRack& ioRack, PropList inSettings) {
    return ioRack.LoadSettings(PresetData(inSettings));
}

// Names count from one, slots from zero: "SlotNumber_1" is slot 0. The entry has to exist, since
// the pointers on the way are not checked. The result lies inside the caller's list, so changes to
// it are changes to the settings.
PropList& GetEntry(PropList& ioSettings, const char* inSlot) {
    return *PresetData(ioSettings).GetCustomData()->GetSubList("EffectsList")->GetSubList(inSlot);
}

TEST_F(EffectsRack, SettingsComeBackAsTheyWere) {
    Fill({2, 9});
    mRack->SetSlotPower(9, false);
    mRack->SetEffectGroupOutputGain(2.0f, false);
    mRack->SetEffectGroupDryWetMix(0.25f, false);
    const PropList saved = Save(*mRack);
    const AudioFilterComponentRack::Ptr other(new AudioFilterComponentRack(kStereo));
    ASSERT_TRUE(Load(*other, saved));
    // Comparing complete lists covers gains, powers, empty slots and effect settings at once.
    EXPECT_TRUE(Save(*other) == saved);
    EXPECT_FLOAT_EQ(other->GetSlotVtComp(9)->GetAudioParameterList()->GetParameterValue(0), 0.09f);
    EXPECT_TRUE(other->IsSlotPowered(2) && !other->IsSlotPowered(9) && !other->GetBypass());

    PropList empty;
    // The settings of an empty rack are not the same as no settings: loading them has to succeed,
    // take out the two effects and bring the bypass back on.
    PresetData preset(empty);
    AudioFilterComponentRack::SaveSettingsForEmptyRack(preset);
    ASSERT_TRUE(Load(*other, empty));
    EXPECT_FALSE(other->HasSlotEffects());
    EXPECT_TRUE(other->GetBypass());
    EXPECT_FALSE(other->HasDefaultSettings()) << "it has slots";
}

/// As sessions and presets have had it from the start.
constexpr const char *kStoredRack = R"(<?xml version="1.0" encoding="UTF-8"?>
<proplist version="1">
  <f32 key="Version">1</f32>
  <i32 key="PresetType">3</i32>
  <list key="CustomData">
    <bool key="RackPower">1</bool>
    <f32 key="RackInputGain">1</f32>
    <f32 key="RackOutputGain">0.49999997</f32>
    <f32 key="RackWetDryMix">0</f32>
    <list key="EffectsList">
      <list key="SlotNumber_1">
        <utf16 key="EffectID">Builtin.Amplify</utf16>
        <utf16 key="DisplayName">Amplify</utf16>
        <bool key="EffectPower">1</bool>
        <list key="EffectSettings">
          <f32 key="Version">1</f32>
          <i32 key="PresetType">0</i32>
          <f32s key="Parameters">0.6666667 0.6666667 0.5 0.6666667</f32s>
        </list>
        <list key="ChannelMaps">
          <i64s key="InputChannelMap">1 0</i64s>
          <i64s key="OutputChannelMap">0 1</i64s>
          <bool key="UseChannelMap">1</bool>
        </list>
      </list>
)",
                     *kStoredRackEnd = "</list></list></proplist>";

TEST_F(EffectsRack, WhatWasStoredLongAgoComesBack) {
    const test::TempFolder folder;
    std::ofstream file(folder.Path() / "rack.xml");
    file << kStoredRack;
    // The stored text holds the first slot only. The other fifteen need entries too, even if
    // empty, because a list that lacks a slot is refused.
    for (int slot = 2; slot <= 16; ++slot)
        file << "<list key=\"SlotNumber_" << slot << "\"><utf16 key=\"EffectID\"></utf16></list>";
    file << kStoredRackEnd;
    // Closed before reading, so that the text has left the stream's buffer.
    file.close();
    PropList stored;
    ASSERT_TRUE(vidavad::proplist::utils::LoadPropList(folder / "rack.xml", stored));
    ASSERT_TRUE(Load(*mRack, stored));
    EXPECT_TRUE(mRack->IsSlotActive(0));
    // The stored input map is "1 0", so channel 0 is fed from channel 1.
    EXPECT_EQ(mRack->GetSlotEffect(0)->GetChannelMap(0)[0], 1);
    // Saved again, it has to be the same list, down to an output gain of 0.49999997. A conversion
    // that does not give back the very value it was given would show here.
    EXPECT_TRUE(Save(*mRack) == stored);
}

// They come back after a conversion, and from a preset that was made for other channels.
TEST_F(EffectsRack, CrossedChannelsThatNoLongerFitCostNoEffect) {
    Fill({0, 1});
    mRack->GetSlotEffect(1)->SetChannelMap(zodedezezuriz::ChannelMap({1, 0}, kStereo.GetChannelLayout()), 0);
    const PropList crossed = Save(*mRack);
    // Makes sure that the swapped map counts as one of its own. Otherwise the checks for a default
    // map below would hold without any conversion.
    ASSERT_FALSE(mRack->GetSlotEffect(1)->IsChannelMapDefault(0));
    // Once too few channels for the swap and once more than it describes. In both directions the
    // map may be given up, but not the effect, and not its neighbour in slot 0.
    for (const std::uint64_t channels : {1, 6}) {
        const auto format = zodedezezuriz::AudioFormat::CreateDefaultAudioFormat(channels, 48000);
        const AudioFilterComponentRack::Ptr other(new AudioFilterComponentRack(format));
        EXPECT_TRUE(Load(*other, crossed));
        EXPECT_EQ(Save(*other), Save(*other->Clone(false)));
        const AudioFilterComponentRack::Ptr converted = mRack->Clone(false);
        // Unlike loading into a rack of another format, this converts an effect that is already
        // there, and its map has to fall back to the default.
        converted->SetAudioFormat(format);
        EXPECT_TRUE(converted->GetSlotEffect(1)->IsChannelMapDefault(0)) << channels;
        EXPECT_TRUE(Load(*other, Save(*converted)));
        for (const std::uint32_t slot : {0, 1}) EXPECT_TRUE(other->IsSlotActive(slot)) << channels;
    }
}

TEST_F(EffectsRack, KeepsWhatALaterVersionHasStored) {
    const auto later = [](PropList& ioList) { ioList.SetValue("Later", 7); };
    mRack->SetSlotEffect(0, lumaudiofilters::kAmplifyID, true, nullptr);
    mRack->SetSlotEffect(3, lumaudiofilters::kHardLimiterID, true, nullptr);
    PropList saved = Save(*mRack);
    PropList& custom = *PresetData(saved).GetCustomData();
    // An unknown value is placed at four depths: beside the controls, in a slot with an effect, in
    // an empty slot, and in a seventeenth slot that the rack does not have.
    later(custom);
    later(GetEntry(saved, "SlotNumber_1"));
    later(GetEntry(saved, "SlotNumber_9"));
    later(*custom.GetSubList("EffectsList")->NewSubList("SlotNumber_17"));
    // Settings that these effects would not write themselves: a higher version with fifty
    // parameters for one, a chunk for the other. They have to be kept as they are rather than be
    // replaced by what the effects make of them.
    PresetData amplify(*GetEntry(saved, "SlotNumber_1").GetSubList("EffectSettings"));
    amplify.SetVersion(2.0f);
    amplify.SetParameterList(std::vector<float>(50, 0.25f));
    PresetData limiter(*GetEntry(saved, "SlotNumber_4").GetSubList("EffectSettings"));
    limiter.SetPresetType(TestFilter::kPresetType_Chunk);
    limiter.SetChunkData({1, 2, 3});

    ASSERT_TRUE(Load(*mRack, saved));
    mRack->AwakeFromZombieState();
    EXPECT_TRUE(Save(*mRack) == saved);
    EXPECT_TRUE(Save(*mRack->Clone(false)) == saved);
    mRack->MoveEffect(0, 5, false);
    PropList moved = Save(*mRack);
    // Unknown values belong to the effect and not to the place, so they move from slot 0 to slot
    // 5, whose entry is "SlotNumber_6".
    EXPECT_TRUE(GetEntry(moved, "SlotNumber_6").HasValue("Later"));
}

/// Where automation has the rack off.
class RackThatIsOff : public PlayingRack {
protected:
    // Five seconds at 48000, which is position 240000. The rack is off before that, on up to
    // 480000, and off again from there.
    static constexpr std::int64_t kOnFrom = 5 * 48000;

    // Runs after the constructor has started playback. The one block that it renders brings the
    // effect in and leaves mPosition at 256, which Play still takes for the beginning.
    void SetUp() override {
        Fill({5});
        Render();
        Pump();
        AudioParameter& power = GetPower();
        // The parameter is the bypass, so 1 stands for off. The envelope holds normalised values,
        // hence the conversion.
        const auto value = [&](bool inOff) { return power.GetNormalizer()->GetNormalizedValue(inOff ? 1.0f : 0.0f); };
        power.GetKeyframeContainer()->ReplaceKeyframes(
            0, 1 << 30, {{value(true), 0, true}, {value(false), kOnFrom, true}, {value(true), 2 * kOnFrom, true}});
    }
    AudioParameter& GetPower() const {
        return *mRack->GetAudioComponentGroup()->GetAudioParameterList()->GetAudioParameter(
            AudioComponentGroup::kBypass);
    }
    void Play(AutomationMode inMode, std::int64_t inTo) {
        // At the beginning, or when a test has set mPosition back to 0, the group is restarted in
        // the given mode. A later call just plays on, and its mode has no effect.
        if (mPosition <= kBlock) {
            const auto group = mRack->GetAudioComponentGroup();
            group->Stop();
            mRack->SetAutomationMode(inMode);
            group->Start(0, 1 << 22, 0, true, false, mContext);
        }
        // Whole blocks, so the end may lie a little beyond the target: playing to 48000 ends at
        // 188 * 256 = 48128. Pumping after each block keeps the control side up to date.
        for (; mPosition < inTo; Pump()) Render();
    }
};

TEST_F(RackThatIsOff, AnEffectThatIsSwitchedOnThereIsHeardWhereTheRackIsOn) {
    Play(kAutomationMode_Read, 48000);
    ASSERT_TRUE(mRack->GetBypass());
    // Switched at a position where the envelope has the rack bypassed. The effect must not take
    // that momentary state for its own, or it would stay silent when the rack comes on at 240000.
    mRack->SetSlotPower(5, false);
    mRack->SetSlotPower(5, true);
    EXPECT_EQ(Render(), 1.0f);
    Play(kAutomationMode_Read, kOnFrom + 48000);
    EXPECT_FLOAT_EQ(Render(), 0.05f);
}

TEST_F(RackThatIsOff, ItsControlsMakeFrozenAudioStale) {
    Play(kAutomationMode_Read, 48000);
    const auto dirty = mRack->GetPreRenderDirtyState();
    for (const auto& change : {std::function<void()>([&] { mRack->SetEffectGroupInputGain(0.5f, true); }),
                               std::function<void()>([&] { mRack->SetEffectGroupDryWetMix(0.5f, true); })}) {
        // The rack is bypassed at this position, but frozen audio covers the stretch where it is
        // on as well, so the present bypass is no reason to leave the mark out.
        dirty->Set(false);
        change();
        EXPECT_TRUE(dirty->Get());
    }
}

// Presets and exchanged effects set the power of the rack, but nobody holds it.
TEST_F(RackThatIsOff, OnlyTheUserHoldsItsPower) {
    const PropList preset = Save(*mRack);
    // Three ways in which the rack sets its own bypass: loading, replacing its sole effect, and
    // taking that effect out and putting it back.
    const std::function<void()> changes[] = {
        [&] { Load(*mRack, preset); },
        [&] { mRack->SetSlotEffect(5, TestFilter::kID, true, nullptr); },
        [&] {
            const auto info = mRack->GetSlotInfo(5);
            mRack->RemoveSlotEffect(5, nullptr, true);
            mRack->SetSlotInfo(5, info, true, nullptr);
        },
    };
    const vtc::KeyframeContainer& envelope = *GetPower().GetKeyframeContainer();
    for (const AutomationMode mode : {kAutomationMode_Read, kAutomationMode_Touch})
        for (const auto& change : changes) {
            // Every round starts from the beginning, so that Play restarts the group in the mode
            // of the round.
            mPosition = 0;
            Play(mode, 48000);
            change();
            // Ends at 937 * 256 = 239872, just short of the keyframe at 240000, so the envelope
            // must still have the rack off.
            Play(mode, kOnFrom - kBlock);
            EXPECT_TRUE(mRack->GetBypass()) << mode;
            Play(mode, kOnFrom + 48000);
            // Had one of the changes been taken for a user's touch, the value would be held here
            // and the rack would not follow its envelope.
            EXPECT_FALSE(mRack->GetBypass()) << mode;
            mRack->GetAudioComponentGroup()->Stop();
            // In touch mode a held parameter writes over the envelope. That both keyframes are
            // still there shows that nothing was recorded.
            for (const std::int64_t position : {kOnFrom, 2 * kOnFrom})
                EXPECT_TRUE(envelope.HasKeyframeAt(position)) << mode << position;
            // Leaves the group running, as the constructor did, for the round that follows.
            mRack->GetAudioComponentGroup()->Start(0, 1 << 22, 0, true, false, mContext);
        }
}

TEST_F(PlayingRack, WhateverComesInIsAutomatedAsTheRackIs) {
    // Three origins: a component that has not been in a rack, one from a rack with a mode of its
    // own, and one that was removed here and sleeps as a proxy.
    const AudioFilterComponent::Ptr made(new AudioFilterComponent(kStereo));
    made->SetVtComponent(new TestFilter);
    const AudioFilterComponentRack::Ptr other(new AudioFilterComponentRack(kStereo));
    other->SetAutomationMode(kAutomationMode_Latch);
    other->SetSlotEffect(0, TestFilter::kID, true, nullptr);
    Fill({0});
    const auto removed = mRack->GetSlotInfo(0);
    removed.component->GetAudioParameterList()->GetKeyframeContainer(0)->InsertKeyframe(0, 0.5f, false, true);
    mRack->RemoveSlotEffect(0, nullptr, false);
    Render();
    Pump();
    ASSERT_TRUE(removed.component->GetAudioFilter()->IsProxy());
    // Two modes one after the other, both different from the other rack's latch, so a component
    // that kept the mode it came with would be noticed.
    for (const AutomationMode mode : {kAutomationMode_Off, kAutomationMode_Touch}) {
        mRack->SetAutomationMode(mode);
        mRack->SetSlotInfo(1, {made, true}, false, nullptr);
        mRack->SetSlotInfo(2, other->GetSlotInfo(0), false, nullptr);
        mRack->SetSlotInfo(3, removed, true, nullptr);
        for (const std::uint32_t slot : {1, 2, 3})
            EXPECT_EQ(mRack->GetSlotVtComp(slot)->GetAudioParameterList()->GetAutomationMode(0), mode) << slot;
    }
}

TEST_F(PlayingRack, AutomationGoesOnAfterAPresetWasLoaded) {
    // Saved before there is a keyframe, while the input gain is still 1.
    const PropList preset = Save(*mRack);
    const auto stage = mRack->GetAudioComponentGroup()->GetInputComponent();
    stage->GetAudioParameterList()->GetKeyframeContainer(0)->InsertKeyframe(0, 0.5f, false, true);
    Render();
    const float automated = mRack->GetEffectGroupInputGain();
    // The automated gain has to differ clearly from the 1 in the preset, or the comparison at the
    // end could not tell the two apart.
    EXPECT_LT(automated, 0.9f);
    ASSERT_TRUE(Load(*mRack, preset));
    // The preset's value shows at once. It must not count as a hand on the control, though, so
    // within two seconds of playback the envelope has taken over again.
    EXPECT_EQ(mRack->GetEffectGroupInputGain(), 1.0f);
    while (mPosition < 2 * kStereo.GetSampleRate()) Render();
    EXPECT_EQ(mRack->GetEffectGroupInputGain(), automated);
}

TEST_F(EffectsRack, DamagedSettingsLeaveItCleared) {
    Fill({0});
    const PropList good = Save(*mRack);
    const struct {
        const char* what;
        std::function<void(PropList&)> damage;
        // Version and type can be judged before anything is touched, so the old effects stay. The
        // other damage shows while the slots are being read, and then the rack is left empty
        // rather than half filled.
        bool keepsEffects;
    } cases[] = {
        {"version", [](PropList& l) { PresetData(l).SetVersion(2.0f); }, true},
        {"type", [](PropList& l) { PresetData(l).SetPresetType(0); }, true},
        {"no effects", [](PropList& l) { PresetData(l).GetCustomData()->RemoveValue("EffectsList"); }, false},
        {"no slot 9",
         [](PropList& l) { PresetData(l).GetCustomData()->GetSubList("EffectsList")->RemoveValue("SlotNumber_9"); },
         false},
        {"no settings", [](PropList& l) { GetEntry(l, "SlotNumber_1").RemoveValue("EffectSettings"); }, false},
        {"no power", [](PropList& l) { GetEntry(l, "SlotNumber_1").RemoveValue("EffectPower"); }, false}};
    for (const auto& c : cases) {
        // Loaded anew for each case, since the one before may have emptied the rack.
        ASSERT_TRUE(Load(*mRack, good)) << c.what;
        PropList damaged = good;
        c.damage(damaged);
        EXPECT_FALSE(Load(*mRack, damaged)) << c.what;
        EXPECT_EQ(mRack->HasSlotEffects(), c.keepsEffects) << c.what;
    }
}

TEST_F(EffectsRack, DamagedControlsDoNoHarmToTheAudio) {
    for (const char* key : {"RackInputGain", "RackOutputGain", "RackWetDryMix"}) {
        for (const float value : {std::numeric_limits<float>::quiet_NaN(), std::numeric_limits<float>::infinity()}) {
            // The mark of slot 0 is a gain of 0. That is the hard case for an infinite output
            // gain, because 0 times infinity is NaN.
            Fill({0});
            PropList saved = Save(*mRack);
            PresetData(saved).GetCustomData()->SetValue(key, value);
            // The result is left open: the rack may refuse such settings or repair them, as long
            // as finite samples come out.
            Load(*mRack, saved);
            const auto group = mRack->GetAudioComponentGroup();
            group->SetProcSize(kBlock);
            group->Start(0, 1 << 20, 0, true, false, nullptr);
            test::TestBlock in(kStereo, kBlock), out(kStereo, kBlock);
            group->Process(0, &in, &out, kBlock, 0);
            EXPECT_TRUE(std::isfinite(out.At(0, 10))) << key << " " << value;
            group->Stop();
        }
    }
}

/// Has channel maps that it cannot save.
class ForgetfulFilter : public TestFilter {
public:
    // Reports failure although there is a map, so a slot entry can come out without its channel
    // maps.
    bool SaveChannelMapSettings(PropList&) const override { return false; }
};

TEST_F(EffectsRack, AnEffectThatCannotSaveItsChannelMapsCostsNoOther) {
    Fill({0, 1});
    auto info = mRack->GetSlotInfo(0);
    const TestFilter::Ptr forgetful(new ForgetfulFilter);
    forgetful->SetChannelMap(zodedezezuriz::ChannelMap({1, 0}, kStereo.GetChannelLayout()), 0);
    // The slot info shares the component with the rack, so exchanging its effect here changes slot
    // 0 itself.
    info.component->SetVtComponent(forgetful);
    const AudioFilterComponentRack::Ptr other(new AudioFilterComponentRack(kStereo));
    EXPECT_TRUE(Load(*other, Save(*mRack)));
    EXPECT_TRUE(other->GetSlotEffect(0) && other->GetSlotEffect(1));
}

TEST_F(EffectsRack, EffectsThatAreNotInstalledAreKept) {
    Fill({4});
    mRack->GetSlotEffect(4)->SetChannelMap(zodedezezuriz::ChannelMap({1, 0}, kStereo.GetChannelLayout()), 0);
    PropList saved = Save(*mRack);
    // Stands for an effect that is known to the settings but not to this machine. Its own value
    // and its crossed channels are added so that there is something to lose.
    GetEntry(saved, "SlotNumber_5").SetValue("EffectID", u"Missing");
    PresetData(*GetEntry(saved, "SlotNumber_5").GetSubList("EffectSettings")).GetCustomData()->SetValue("Own", 7);
    ASSERT_TRUE(GetEntry(saved, "SlotNumber_5").GetSubList("ChannelMaps"));
    ASSERT_TRUE(Load(*mRack, saved));
    EXPECT_FALSE(mRack->IsSlotActive(4)) << "it cannot be rendered";
    // Loading succeeds and saving gives back the same list, though no such effect can be made:
    // what was read has to be kept along with the slot.
    EXPECT_TRUE(Save(*mRack) == saved);
    mRack->SetSlotInfos({{4, mRack->GetSlotInfo(4)}});
    EXPECT_TRUE(Save(*mRack->Clone(false)) == Save(*mRack));

    auto& factory = lumaudiofilterhost::AudioFilterFactory::GetInstance();
    factory.Register(u"Missing", u"Missing", [] { return TestFilter::Ptr(new TestFilter); });
    mRack->AwakeFromZombieState();
    // An empty maker takes the entry out again. The factory is shared by the whole process, so it
    // must not stay behind for other tests.
    factory.Register(u"Missing", {}, {});
    EXPECT_FALSE(mRack->GetSlotEffect(4)->IsProxy());
    EXPECT_EQ(mRack->GetSlotEffect(4)->GetChannelMap(0)[0], 1) << "installed later, it is as it was saved";
}

/// A plug-in that keeps its settings as a chunk.
class ChunkFilter : public TestFilter {
public:
    static constexpr const char16_t* kOldID = u"2:1517175108 DeEsser";  // one that could have a successor
    // Four parameters, so index 3 exists here but cannot be taken for granted while the plug-in is
    // missing.
    ChunkFilter() : TestFilter(0, 4) {}
    vidavad::UTF16String GetID() const override { return kOldID; }
    void SaveSettings(PresetData& outPreset) const override {
        outPreset.SetVersion(1.0f);
        outPreset.SetPresetType(kPresetType_Chunk);
        outPreset.SetChunkData({1, 2, 3});
    }
    bool LoadSettings(const PresetData& inPreset) override {
        std::vector<std::uint8_t> chunk;
        // Accepts the exact bytes that SaveSettings writes and nothing else, so a chunk that was
        // changed or lost on the way makes loading fail.
        return inPreset.GetChunkData(chunk) && chunk == std::vector<std::uint8_t>{1, 2, 3};
    }
    static void Install(bool inThere) {
        using Filter = boost::intrusive_ptr<lumaudiofilterhost::AudioFilter>;
        lumaudiofilterhost::AudioFilterFactory::Maker maker;
        // Without this the maker stays empty, and registering an empty maker removes the plug-in.
        if (inThere) maker = [] { return Filter(new ChunkFilter); };
        lumaudiofilterhost::AudioFilterFactory::GetInstance().Register(kOldID, u"De-Esser", maker);
    }
};

TEST_F(EffectsRack, APlugInThatIsMissingForAWhileLosesNothing) {
    ChunkFilter::Install(true);
    mRack->SetSlotEffect(0, ChunkFilter::kOldID, true, nullptr);
    const PropList saved = Save(*mRack);
    ASSERT_TRUE(Load(*mRack, saved));
    EXPECT_TRUE(mRack->IsSlotActive(0)) << "nothing else can take its place";
    EXPECT_TRUE(Save(*mRack) == saved);
    AudioComponent::KeyframeContainerMap automation, kept;
    mRack->GetSlotVtComp(0)->GetAudioParameterList()->GetKeyframeContainer(3)->InsertKeyframe(0, 0.25f, false, true);
    mRack->GetSlotVtComp(0)->GetAllNonEmptyKeyframes(automation);

    ChunkFilter::Install(false);
    ASSERT_TRUE(Load(*mRack, saved));
    mRack->GetSlotVtComp(0)->SetKeyframes(automation);
    mRack->SetAutomationMode(kAutomationMode_Touch);
    mRack->GetSlotVtComp(0)->GetKeyframes(kept, true);
    // Has to come before the access by index, which would add an empty entry for a missing key.
    ASSERT_EQ(kept.count(3), 1u);
    EXPECT_TRUE(kept[3]->HasKeyframeAt(0));
    EXPECT_TRUE(Save(*mRack) == saved);

    ChunkFilter::Install(true);
    // Copied while the plug-in is missing, so the clone has to take over the keyframes and the
    // mode that are merely being kept.
    const AudioFilterComponentRack::Ptr copy = mRack->Clone(false);
    for (const AudioFilterComponentRack::Ptr& rack : {mRack, copy}) {
        rack->AwakeFromZombieState();
        const auto parameters = rack->GetSlotVtComp(0)->GetAudioParameterList();
        EXPECT_EQ(parameters->GetNumParams(), 4u);
        EXPECT_TRUE(parameters->IsAutomated(3));
        // The mode was set while there was no parameter to set it on, and still applies when the
        // parameters appear.
        EXPECT_EQ(parameters->GetAutomationMode(3), kAutomationMode_Touch);
    }
    ChunkFilter::Install(false);
}

TEST_F(EffectsRack, TellsTheLatencyThatItsEffectsHaveNow) {
    constexpr std::uint32_t kLookAhead = 2;
    mRack->SetSlotEffect(0, lumaudiofilters::kHardLimiterID, true, nullptr);
    const std::int64_t before = mRack->GetInitialDelay();
    mRack->GetSlotVtComp(0)->SetParam(kLookAhead, 1.0f);
    // At 48000 samples per second 240 are 5 ms and 960 are 20 ms. The second answer has to follow
    // the parameter at once, without a restart.
    EXPECT_EQ(before, 240);
    EXPECT_EQ(mRack->GetInitialDelay(), 960);
}

TEST_F(EffectsRack, OldIdsLoadTheirSuccessors) {
    Fill({0});
    PropList saved = Save(*mRack);
    GetEntry(saved, "SlotNumber_1").SetValue("EffectID", lumaudiofilters::kHardLimiterIDLegacy);
    ASSERT_TRUE(Load(*mRack, saved));
    UTF16String id;
    PropList again = Save(*mRack);
    GetEntry(again, "SlotNumber_1").GetValue("EffectID", id);
    // The old ID is accepted when loading but not written again: saving names the effect that is
    // really there.
    EXPECT_EQ(id, lumaudiofilters::kHardLimiterID);
}

TEST_F(EffectsRack, KnowsWhetherItsPresetWasChanged) {
    using State = std::pair<UTF16String, bool>;
    Fill({0});
    mRack->SetPresetNameAndDirtyState({u"Warm", false});
    EXPECT_EQ(mRack->GetPresetNameAndDirtyState(), State(u"Warm", false));
    mRack->SetEffectGroupInputGain(0.5f, false);
    EXPECT_EQ(mRack->GetPresetNameAndDirtyState(), State(u"Warm", true));
    // Takes the present state as the unchanged one again, so that the next check is about the
    // channel map alone and not about the gain.
    mRack->SetPresetNameAndDirtyState({u"Warm", false});
    mRack->GetSlotEffect(0)->SetChannelMap(zodedezezuriz::ChannelMap({1, 0}, kStereo.GetChannelLayout()), 0);
    EXPECT_EQ(mRack->GetPresetNameAndDirtyState(), State(u"Warm", true));
}

TEST_F(EffectsRack, ACloneHasItsOwnEffectsAndAutomation) {
    Fill({2, 9});
    mRack->SetSlotPower(9, false);
    mRack->SetPreFader(false);
    mRack->SetEffectGroupInputGain(2.0f, false);
    mRack->GetSlotVtComp(2)->GetAudioParameterList()->GetKeyframeContainer(0)->InsertKeyframe(0, 0.5f, false, true);
    mRack->GetAudioComponentGroup()->GetAudioParameterList()->GetKeyframeContainer(1)->InsertKeyframe(0, 1, false,
                                                                                                      true);
    // With true the clone is made of proxies, which AwakeFromZombieState turns into effects. Both
    // ways have to end in the same rack.
    for (const bool proxies : {false, true}) {
        const AudioFilterComponentRack::Ptr clone = mRack->Clone(proxies);
        clone->AwakeFromZombieState();
        EXPECT_TRUE(Save(*clone) == Save(*mRack));
        EXPECT_FALSE(clone->GetPreFader());
        // The effects must be objects of their own, or turning a control in the clone would be
        // heard in the original.
        EXPECT_NE(clone->GetSlotEffect(2), mRack->GetSlotEffect(2));
        EXPECT_FALSE(clone->GetSlotEffect(2)->IsProxy());
        EXPECT_TRUE(clone->GetSlotVtComp(2)->HasAutomatedParameters());
        EXPECT_TRUE(clone->GetAudioComponentGroup()->HasAutomatedParameters());
    }
}

}  // namespace
}  // namespace vtb
