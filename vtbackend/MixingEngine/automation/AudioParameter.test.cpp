/*
 * Plays an AudioParameter block by block and checks the value that is heard and the envelope that
 * remains afterwards. A pass begins with a mode and AutomationRenderInit(), goes on with an update
 * and a record for every block, and ends with a commit and a reset. Values and releases are set
 * between two stretches of playback, so the next block is the first to see them. Positions count
 * samples at 48000 per second, and expected values follow from linear interpolation between
 * keyframes. The last tests put the same parameters into an AudioParameterList and check indices,
 * clones and change signals.
 */
#include "vtbackend/MixingEngine/automation/AudioParameter.h"

#include "support/RenderSide.h"
#include "vtbackend/MixingEngine/automation/AudioParameterList.h"

#include <gtest/gtest.h>

#include <cmath>
#include <random>

namespace vtb {
namespace {

constexpr std::uint32_t kRate = 48000;
constexpr std::uint32_t kBlock = 480;  // 10 ms
// Passed on as the block size of a pass, while the tests advance by 480 samples or fewer. The
// distance between two updates therefore cannot be taken from this number; the parameter has to
// measure it.
constexpr std::uint32_t kLongestBlock = 8192;
// For values that should come back unchanged. Checks that allow 0.01 or more leave room for the
// distance of one block or for the thinning of recorded points.
constexpr float kTolerance = 1e-4f;

/// One automatable parameter, played block by block as a component does it.
class AudioParameterPass : public ::testing::Test {
protected:
    // A parameter is not automatable by default, and CanBeWritten() would refuse to record
    // anything.
    AudioParameterPass() { mParameter->SetAutomatable(true); }

    // The mode is set first because it decides the state in which the pass begins. The automatch
    // time is in seconds: 0.1 makes a glide of 4800 samples, and 0 leaves no glide at all.
    void Start(AutomationMode inMode, float inAutomatchTime = 0.0f) {
        mParameter->SetAutomationMode(inMode);
        mParameter->AutomationRenderInit(kLongestBlock, inAutomatchTime, true, true, 30, 0, kRate);
    }
    // Render and UI position are the same here, so both copies of the value move alike. The value
    // after a call belongs to the last block that began before inTo: after Play(0, 24000) that is
    // the one at 23520.
    void Play(std::int64_t inFrom, std::int64_t inTo, std::int64_t inBlock = kBlock) {
        test::RenderSide guard;
        // The loop counts in the member, so Stop() knows where playback ended. Record() has to
        // follow UpdateControl(), which moves the value that is to be written.
        for (mPosition = inFrom; mPosition < inTo; mPosition += inBlock) {
            mParameter->UpdateControl(mPosition, mPosition);
            mParameter->Record(mPosition);
        }
    }
    void Stop() {
        // The range starts at 0 even when playback began later, so a commit must go by what was
        // recorded and not by the range. The commit comes before the reset, which drops the state
        // of the pass.
        mParameter->CommitRecordedKeyframes(0, mPosition, kRate);
        mParameter->ResetAutomationState();
    }
    // An entry is a value followed by its position. The range of 2^30 samples lasts more than six
    // hours at this rate, so the old keyframes of a test are gone afterwards, and an empty list
    // clears the envelope.
    void SetKeyframes(const vtc::KeyframeList& inKeyframes) { Envelope().ReplaceKeyframes(0, 1 << 30, inKeyframes); }
    vtc::KeyframeContainer& Envelope() { return *mParameter->GetKeyframeContainer(); }
    float GetValue() const { return mParameter->Render_GetParameterValue(); }

    const AudioParameter::Ptr mParameter{new AudioParameter};
    std::int64_t mPosition = 0;
};

TEST_F(AudioParameterPass, FollowsTheEnvelopeUntilTheUserHoldsTheControl) {
    SetKeyframes({{0.2f, 0}, {0.8f, 48000}});
    Start(kAutomationMode_Read, 0.1f);
    Play(0, 24000);
    // The last block began at 23520, where the envelope is at 0.2 + 0.6 * 23520 / 48000 = 0.494,
    // hence the wider tolerance.
    EXPECT_NEAR(GetValue(), 0.5f, 0.01f);
    mParameter->SetParameterValue(0.1f);
    Play(24000, 28800);
    EXPECT_EQ(GetValue(), 0.1f);
    EXPECT_TRUE(mParameter->Render_IsOverridingRead());

    mParameter->ControlReleased();
    float last = GetValue();
    for (std::int64_t position = 28800; position < 34000; position += kBlock) {
        Play(position, position + kBlock);
        EXPECT_GE(GetValue(), last) << "glides back in one direction";
        EXPECT_LE(GetValue(), Envelope().GetValue(position) + kTolerance) << "and never beyond the envelope";
        last = GetValue();
    }
    // The release at 28800 and a glide of 4800 samples meet at 33600, which is also where the last
    // block of the loop begins. From there on the value has to be the envelope's again.
    EXPECT_NEAR(GetValue(), Envelope().GetValue(33600), kTolerance);
    Stop();
    EXPECT_NEAR(Envelope().GetValue(24000), 0.5f, kTolerance) << "reading writes nothing";
}

TEST_F(AudioParameterPass, AGlideBackLastsAsLongInShorterBlocks) {
    SetKeyframes({{0.8f, 0}});
    Start(kAutomationMode_Read, 1.0f);
    // Both rounds belong to one pass, so the step changes while it runs. A glide counted in blocks
    // instead of samples would last thirty times as long in one round as in the other. Half a
    // second after the release the value must be midway between 0.2 and 0.8, and after a full
    // second it must have arrived.
    for (const std::int64_t block : {16, 480}) {
        mParameter->SetParameterValue(0.2f);
        Play(0, 4800, block);
        mParameter->ControlReleased();
        Play(4800, 4800 + kRate / 2, block);
        EXPECT_NEAR(GetValue(), 0.5f, 0.02f) << block;
        Play(4800 + kRate / 2, 9600 + kRate, block);
        EXPECT_EQ(GetValue(), 0.8f);
    }
}

// Its sign says nothing, but made the control look set by hand for good.
TEST_F(AudioParameterPass, AZeroWithASignStillFollowsTheEnvelope) {
    SetKeyframes({{0.0f, 0}, {0.0f, 24000}, {1.0f, 48000}});
    Start(kAutomationMode_Read);
    Play(0, 12000);
    // Both zeros compare equal, so IsUntouched() holds although their bits differ. The envelope
    // leaves zero at 24000, and a control that still follows it is at 0.98 in the last block, at
    // 47520.
    mParameter->SetParameterValue(-0.0f);
    Play(12000, 48000);
    EXPECT_NEAR(GetValue(), 1.0f, 0.03f);
}

TEST_F(AudioParameterPass, AControlSetJustBeforeAJumpIsHeldBehindIt) {
    SetKeyframes({{0.5f, 0}});
    Start(kAutomationMode_Touch);
    mParameter->SetParameterValue(0.9f);
    Play(0, 48000);
    mParameter->ControlReleased();
    Play(48000, 96000);
    // No block runs between this change and the end of the pass. The new pass must still find the
    // control held, although the touch before it was released.
    mParameter->SetParameterValue(0.1f);
    mParameter->EndPass();
    Play(0, 48000);
    EXPECT_EQ(GetValue(), 0.1f);
    Stop();
    // The first pass wrote 0.9 over the same stretch, so passes have to be merged in the order in
    // which they were played.
    EXPECT_NEAR(Envelope().GetValue(24000), 0.1f, kTolerance);
}

// As a host may do that stops playback when the automation of a pass has arrived.
TEST_F(AudioParameterPass, WhoHearsOfWrittenAutomationMayEndThePass) {
    // Stop() runs inside MergeEndedPasses() here, so commit and reset are entered while a merge is
    // still under way. The recording must be in a state that bears this before the envelope sends
    // its signal.
    Envelope().ConnectKeyframesChanged([&](auto, bool) { Stop(); });
    Start(kAutomationMode_Write);
    mParameter->SetParameterValue(0.5f);
    Play(0, 48000);
    mParameter->EndPass();
    mParameter->MergeEndedPasses();
    EXPECT_NEAR(Envelope().GetValue(24000), 0.5f, kTolerance);
}

TEST_F(AudioParameterPass, ModeOffLeavesTheValueAlone) {
    SetKeyframes({{0.2f, 0}});
    Start(kAutomationMode_Off);
    mParameter->SetParameterValue(0.9f);
    Play(0, 4800);
    EXPECT_EQ(GetValue(), 0.9f);
}

TEST_F(AudioParameterPass, ATouchReplacesItsStretchAndNothingElse) {
    SetKeyframes({{0.5f, 0}, {0.5f, 480000}});
    Start(kAutomationMode_Touch);
    Play(0, 96000);
    mParameter->SetParameterValue(0.9f);
    Play(96000, 144000);
    mParameter->ControlReleased();
    Play(144000, 240000);
    mParameter->SetParameterValue(0.1f);
    Play(240000, 288000);
    mParameter->ControlReleased();
    Play(288000, 384000);
    Stop();
    // The touches cover 96000 to 144000 and 240000 to 288000. The probes next to their edges lie
    // 1000 to 5000 samples away, so a ramp between old and new value has to be short and must not
    // reach far into the old automation.
    const struct {
        std::int64_t position;
        float value;
    } cases[] = {{0, 0.5f},      {95000, 0.5f},  {100000, 0.9f}, {140000, 0.9f}, {145000, 0.5f}, {200000, 0.5f},
                 {239000, 0.5f}, {245000, 0.1f}, {285000, 0.1f}, {290000, 0.5f}, {480000, 0.5f}};
    for (const auto& c : cases) EXPECT_NEAR(Envelope().GetValue(c.position), c.value, 0.01f) << c.position;
}

TEST_F(AudioParameterPass, BesideAPassTheOldAutomationStays) {
    const struct {
        vtc::KeyframeList envelope;
        // The values expected 1000 samples before the pass and from 1000 samples behind it. The
        // third song has keyframes exactly at these places, and the pass between them must not
        // move either.
        float before, behind;
    } songs[] = {{{}, 0.5f, 0.5f}, {{{0.5f, 0}}, 0.5f, 0.5f}, {{{0.5f, 0}, {0.8f, 47000}, {0.3f, 97000}}, 0.8f, 0.3f}};
    for (const auto& song : songs)
        for (const AutomationMode mode : {kAutomationMode_Write, kAutomationMode_Latch, kAutomationMode_Touch})
            for (const bool letsGo : {false, true}) {
                SetKeyframes(song.envelope);
                // Set outside a pass, so on the empty envelope this becomes the default, which is
                // the 0.5 expected on both sides of the pass.
                mParameter->SetParameterValue(0.5f);
                Start(mode, 1.0f);
                mParameter->SetParameterValue(0.1f);
                Play(48000, 72000);
                // In touch mode the glide would last from 72000 to 120000, but the pass ends at
                // 96000. What is left of the glide must not reach the envelope behind the stop.
                if (letsGo) mParameter->ControlReleased();  // less than a second before the stop
                Play(72000, 96000);
                Stop();
                EXPECT_NEAR(Envelope().GetValue(60000), 0.1f, kTolerance) << mode;
                EXPECT_NEAR(Envelope().GetValue(47000), song.before, kTolerance) << mode << letsGo;
                for (const std::int64_t position : {97000, 480000})
                    EXPECT_NEAR(Envelope().GetValue(position), song.behind, kTolerance) << mode << letsGo;
            }
}

TEST_F(AudioParameterPass, ATouchWithinAStepLeavesTheStepWhereItIs) {
    // The third member makes the keyframe a step that holds 0.2 until 480000. If the touch ended
    // on an ordinary keyframe, the envelope would climb from there towards 0.8 and be at about
    // 0.48 at 300000.
    SetKeyframes({{0.2f, 0, true}, {0.8f, 480000}});
    for (const float value : {0.9f, 0.2f}) {  // the second one ends on the value of the step
        Start(kAutomationMode_Touch);
        Play(0, 96000);
        mParameter->SetParameterValue(0.9f);
        Play(96000, 120000);
        mParameter->SetParameterValue(value);
        Play(120000, 144000);
        mParameter->ControlReleased();
        Play(144000, 192000);
        Stop();
        EXPECT_NEAR(Envelope().GetValue(110000), 0.9f, kTolerance);
        for (const std::int64_t position : {150000, 300000, 479999})
            EXPECT_NEAR(Envelope().GetValue(position), 0.2f, kTolerance) << position;
    }
}

TEST_F(AudioParameterPass, WritingThatJumpsElsewhereAsItBeginsChangesNothingThere) {
    SetKeyframes({{0.2f, 0}, {0.8f, 4000}, {0.2f, 8000}});
    for (const std::int64_t start : {7000, 2000}) {
        Start(kAutomationMode_Write);
        // A single block, in which nobody touches the control. The commit covers everything from
        // 0, yet the peak at 4000 and the slopes beside it must survive, whether the block lies
        // behind the peak or before it.
        Play(start, start + kBlock);
        Stop();
        for (const auto& [position, value] : {std::pair{2000, 0.5f}, {4000, 0.8f}, {6000, 0.5f}})
            EXPECT_NEAR(Envelope().GetValue(position), value, kTolerance) << position;
    }
}

// While somebody scrubs, the position runs backwards and nobody reports a jump.
TEST_F(AudioParameterPass, ATouchWhosePositionRunsBackwardsKeepsTheRestOfTheEnvelope) {
    SetKeyframes({{0.5f, 0}, {0.5f, 96000}, {0.3f, 240000}, {0.3f, 480000}});
    Start(kAutomationMode_Touch);
    mParameter->SetParameterValue(0.9f);
    Play(144000, 192000);
    mParameter->SetParameterValue(0.7f);
    // Starts 144000 samples before the place where the last stretch ended, without EndPass(),
    // while the control is still held. One touch thus holds positions that do not ascend.
    Play(48000, 72000);
    Stop();
    vtc::KeyframeSet keyframes;
    Envelope().GetKeyframes(keyframes);
    for (const auto& keyframe : keyframes)
        EXPECT_TRUE(Envelope().HasKeyframeAt(keyframe.position)) << keyframe.position << " is out of order";
    EXPECT_NEAR(Envelope().GetValue(24000), 0.5f, kTolerance);
    EXPECT_NEAR(Envelope().GetValue(300000), 0.3f, kTolerance);
}

TEST_F(AudioParameterPass, TouchesOnAnEmptyEnvelopeReturnToTheDefault) {
    // Becomes the default value, which an empty envelope answers with. Once the touches add
    // keyframes, the stretches outside them need keyframes of their own to keep 0.5, and so the
    // first one must lie at 0.
    mParameter->SetParameterValue(0.5f);
    Start(kAutomationMode_Touch);
    Play(0, 48000);
    mParameter->SetParameterValue(0.9f);
    Play(48000, 96000);
    mParameter->ControlReleased();
    Play(96000, 192000);
    mParameter->SetParameterValue(0.1f);  // still held at the stop
    Play(192000, 240000);
    Stop();
    EXPECT_NEAR(Envelope().GetValue(0), 0.5f, kTolerance);
    EXPECT_NEAR(Envelope().GetValue(90000), 0.9f, kTolerance);
    EXPECT_NEAR(Envelope().GetValue(150000), 0.5f, 0.01f) << "not the value of the second touch";
    EXPECT_NEAR(Envelope().GetValue(239000), 0.1f, kTolerance);
    std::int64_t first = -1;
    EXPECT_TRUE(Envelope().GetFirstKeyframe(&first, nullptr));
    EXPECT_EQ(first, 0);
}

TEST_F(AudioParameterPass, ValueAndReleaseInOneCallEndTheTouch) {
    SetKeyframes({{0.5f, 0}});
    Start(kAutomationMode_Touch);
    Play(0, 48000);
    mParameter->SetParameterValue(0.9f);
    // Change and release reach the render side in the same block. The touch must begin and end all
    // the same, or the value would be held although nobody holds the control.
    mParameter->ControlReleased();
    Play(48000, 144000);
    EXPECT_NEAR(GetValue(), 0.5f, kTolerance);
    Stop();
    EXPECT_NEAR(Envelope().GetValue(100000), 0.5f, 0.01f);
}

TEST_F(AudioParameterPass, ALatchedValueThatNeverMovesAgainIsKept) {
    mParameter->SetParameterValue(0.5f);
    Start(kAutomationMode_Latch);
    Play(0, 48000);
    mParameter->SetParameterValue(0.8f);
    // Latch mode ignores the release. The value does not move after 48000, so the commit itself
    // has to carry it on to the end of the pass.
    mParameter->ControlReleased();
    Play(48000, 96000);
    Stop();
    EXPECT_NEAR(Envelope().GetValue(90000), 0.8f, kTolerance);
    EXPECT_NEAR(Envelope().GetValue(40000), 0.5f, 0.01f);
}

TEST_F(AudioParameterPass, NothingIsWrittenWhenNothingWasChanged) {
    int signals = 0;
    Envelope().ConnectKeyframesChanged([&](auto, bool) { ++signals; });
    // Set after the listener was connected, so the count of zero covers this call too: a new
    // default alone is not reported as changed keyframes.
    mParameter->SetParameterValue(0.5f);
    for (AutomationMode mode : {kAutomationMode_Write, kAutomationMode_Latch, kAutomationMode_Touch}) {
        Start(mode);
        Play(0, 48000);
        Stop();
    }
    EXPECT_TRUE(Envelope().IsEmpty());
    EXPECT_EQ(signals, 0);
}

TEST_F(AudioParameterPass, WriteModeWritesFromTheStart) {
    SetKeyframes({{0.2f, 0}, {0.3f, 20000}, {0.2f, 480000}});
    // Set before the pass begins and not touched again. Write mode records it from the first
    // block, whereas touch and latch wait for a change during the pass.
    mParameter->SetParameterValue(0.7f);
    Start(kAutomationMode_Write);
    Play(0, 96000);
    Stop();
    EXPECT_NEAR(Envelope().GetValue(20000), 0.7f, kTolerance);
    EXPECT_NEAR(Envelope().GetValue(480000), 0.2f, kTolerance);
}

TEST_F(AudioParameterPass, WhatCannotBeWrittenKeepsItsValueAtOnce) {
    // The rounds stand for not automatable, frozen and safe during write. CanBeWritten() is false
    // in each, so a value set during the pass goes straight into the default and the stop must not
    // bring back 0.2.
    for (int protection = 0; protection < 3; ++protection) {
        mParameter->SetAutomatable(protection != 0);
        mParameter->SetFreeze(protection == 1);
        mParameter->SetSafeDuringWrite(protection == 2);
        mParameter->SetParameterValue(0.2f);
        Start(kAutomationMode_Touch);
        mParameter->SetParameterValue(0.9f);
        EXPECT_EQ(Envelope().GetDefaultValue(), 0.9f) << protection;
        Stop();
        EXPECT_EQ(mParameter->GetParameterValue(), 0.9f) << protection;
    }
    mParameter->SetFreeze(true);
    // Freeze and safe during write share the one read-only mark of the envelope, so ending one of
    // them may not simply clear it.
    mParameter->SetSafeDuringWrite(false);
    EXPECT_TRUE(Envelope().mReadOnly) << "one protection ended, the other still holds";
}

TEST_F(AudioParameterPass, WhatNoBlockHasRecordedStaysAsItWasSet) {
    for (const AutomationMode mode : {kAutomationMode_Write, kAutomationMode_Latch, kAutomationMode_Touch}) {
        mParameter->SetParameterValue(0.2f);
        Start(mode);
        Play(0, 48000);
        // Comes after the last block, so there is nothing to record. The stop must neither write
        // it nor fall back to the 0.2 from before the pass.
        mParameter->SetParameterValue(0.9f);
        Stop();
        EXPECT_EQ(mParameter->GetParameterValue(), 0.9f) << mode;
        EXPECT_EQ(GetValue(), 0.9f) << mode;
        EXPECT_TRUE(Envelope().IsEmpty());
    }
}

TEST_F(AudioParameterPass, AClearedEnvelopeLeavesNoValueBehindWhenNothingIsPlayed) {
    for (const AutomationMode mode : {kAutomationMode_Write, kAutomationMode_Latch, kAutomationMode_Touch}) {
        mParameter->SetParameterValue(0.2f);
        Start(mode);
        mParameter->SetParameterValue(0.9f);
        Play(0, 48000);
        Stop();
        EXPECT_FALSE(Envelope().IsEmpty());
        // The recorded 0.9 goes with the keyframes. The next pass has no block that could correct
        // the value, so beginning and ending it must be enough to return to the default of 0.2.
        SetKeyframes({});
        Start(mode);  // and it is frozen, or no device opens
        Stop();
        EXPECT_EQ(mParameter->GetParameterValue(), 0.2f) << mode;
    }
}

TEST_F(AudioParameterPass, ACopyDoesNotTakeWhatIsBeingRecorded) {
    SetKeyframes({{0.5f, 0}});
    Start(kAutomationMode_Touch);
    mParameter->SetParameterValue(0.9f);
    Play(0, 48000);
    const AudioParameter::Ptr copy(new AudioParameter(*mParameter));
    // The original is in the middle of a touch, but the copy records nothing. Its value therefore
    // goes into its own default at once, and its commit leaves its envelope alone, while the
    // original still writes its 0.9.
    copy->SetParameterValue(0.3f);
    EXPECT_EQ(copy->GetKeyframeContainer()->GetDefaultValue(), 0.3f);
    copy->CommitRecordedKeyframes(0, 48000, kRate);
    EXPECT_NEAR(copy->GetKeyframeContainer()->GetValue(24000), 0.5f, kTolerance);
    Stop();
    EXPECT_NEAR(Envelope().GetValue(24000), 0.9f, kTolerance);
}

// A loop of one second, played three times, with a touch in the first and one that is held over the jump.
TEST_F(AudioParameterPass, AJumpKeepsWhatWasRecordedAndTheHeldControl) {
    SetKeyframes({{0.5f, 0}, {0.5f, 48000}});
    Start(kAutomationMode_Touch);
    Play(0, 9600);
    mParameter->SetParameterValue(0.9f);
    Play(9600, 14400);
    mParameter->ControlReleased();
    Play(14400, 48000);
    EXPECT_TRUE(mParameter->EndPass());
    EXPECT_NEAR(Envelope().GetValue(12000), 0.5f, kTolerance) << "the render side leaves the envelope alone";
    mParameter->MergeEndedPasses();
    EXPECT_NEAR(Envelope().GetValue(12000), 0.9f, kTolerance);
    EXPECT_NEAR(Envelope().GetValue(30000), 0.5f, kTolerance);

    Play(0, 43200);
    mParameter->SetParameterValue(0.1f);
    Play(43200, 48000);
    // Not merged at once this time: the commit in Stop() has to merge this pass and the one that
    // follows it, in that order.
    EXPECT_TRUE(mParameter->EndPass());
    Play(0, 4800);
    EXPECT_EQ(GetValue(), 0.1f) << "still held";
    mParameter->ControlReleased();
    Play(4800, 48000);
    Stop();
    // These places come from different passes: 46000 from the second, 2400 from the third and
    // 12000 from the first. Nobody touched 30000.
    EXPECT_NEAR(Envelope().GetValue(46000), 0.1f, kTolerance);
    EXPECT_NEAR(Envelope().GetValue(2400), 0.1f, kTolerance);
    EXPECT_NEAR(Envelope().GetValue(12000), 0.9f, kTolerance);
    EXPECT_NEAR(Envelope().GetValue(30000), 0.5f, kTolerance);
}

// Between two blocks it hardly moves, so no point of it lies far from its neighbours.
TEST_F(AudioParameterPass, ASlowRideKeepsItsShapeInFewKeyframes) {
    constexpr int kBlocks = 2000;
    const auto getValue = [](int inBlock) {
        return 0.1f + 0.8f * std::sin(static_cast<float>(inBlock) * 3.14159f / kBlocks);
    };
    Start(kAutomationMode_Touch);
    for (int i = 0; i < kBlocks; ++i) {
        // The steepest change is 0.8 * pi / 2000, about 0.0013 per block, far below the allowed
        // error of 0.011. Thinning has to compare with the points it has already dropped, or the
        // error would add up along the curve.
        mParameter->SetParameterValue(getValue(i));
        Play(i * kBlock, (i + 1) * kBlock);
    }
    Stop();
    for (int i = 0; i < kBlocks; i += 50) EXPECT_NEAR(Envelope().GetValue(i * kBlock), getValue(i), 0.011f) << i;
    vtc::KeyframeSet keyframes;
    Envelope().GetKeyframes(keyframes);
    EXPECT_LT(keyframes.size(), 20u);
}

TEST_F(AudioParameterPass, AValueThatLastsIsWrittenHoweverSoonItCameAfterAnother) {
    SetKeyframes({{0.5f, 0}, {0.5f, 480000}});
    Start(kAutomationMode_Touch);
    Play(0, 48000);
    mParameter->SetParameterValue(0.9f);
    Play(48000, 48000 + kBlock);
    // Follows the last change after 480 samples, while the minimum interval of 30 ms is 1440. If
    // it were thinned out, the envelope would run from 0.9 to 0.7 and be at about 0.8 at 144000.
    mParameter->SetParameterValue(0.3f);
    Play(48000 + kBlock, 240000);
    mParameter->SetParameterValue(0.7f);
    Play(240000, 288000);
    Stop();
    for (const std::int64_t position : {60000, 144000, 230000})
        EXPECT_NEAR(Envelope().GetValue(position), 0.3f, kTolerance) << position;
}

TEST_F(AudioParameterPass, LongRidesAreRecordedWithoutHelpOfTheRenderSide) {
    Start(kAutomationMode_Touch, 1.0f);
    // A fixed seed gives the same ride in every run. It makes 5000 changes, 100 ms apart, so
    // neither thinning nor a recording of fixed size may lose one. The room has to be made on the
    // control side, since the render side does not allocate.
    std::mt19937 random(1);
    std::vector<float> values;
    for (int i = 0; i < 5000; ++i) {
        values.push_back(static_cast<float>(random() % 1000) / 1000.0f);
        mParameter->SetParameterValue(values.back());
        Play(i * 4800, (i + 1) * 4800);
    }
    Stop();
    for (std::size_t i = 0; i < values.size(); ++i)
        ASSERT_NEAR(Envelope().GetValue(static_cast<std::int64_t>(i) * 4800 + 2400), values[i], 0.011f) << i;
}

TEST_F(AudioParameterPass, ARideIsWrittenWhateverTheModeIsByThen) {
    for (const AutomationMode written : {kAutomationMode_Touch, kAutomationMode_Latch, kAutomationMode_Write})
        for (const AutomationMode then : {kAutomationMode_Read, kAutomationMode_Off})
            for (const bool jumps : {false, true}) {
                SetKeyframes({{0.5f, 0}, {0.5f, 480000}});
                mParameter->SetParameterValue(0.5f);
                Start(written);
                Play(0, 48000);
                mParameter->SetParameterValue(0.9f);
                Play(48000, 96000);
                // The new mode writes nothing, but what was recorded up to 96000 must still be
                // merged, by a plain stop as well as after a jump. From the change on, the old
                // automation stays.
                mParameter->SetAutomationMode(then);
                Play(96000, 144000);
                if (jumps) mParameter->EndPass();
                Stop();
                EXPECT_NEAR(Envelope().GetValue(70000), 0.9f, kTolerance) << written << " " << then << " " << jumps;
                EXPECT_NEAR(Envelope().GetValue(130000), 0.5f, kTolerance) << written << " " << then << " " << jumps;
            }
}

// Letting go of one knob of an effect may tell all others too.
TEST_F(AudioParameterPass, AReleaseNeverEndsALaterTouch) {
    SetKeyframes({{0.5f, 0}});
    for (const AutomationMode mode : {kAutomationMode_Read, kAutomationMode_Touch}) {
        Start(mode, 0.5f);
        mParameter->SetParameterValue(0.9f);
        Play(0, 4800);
        mParameter->ControlReleased();
        Play(4800, 9600);
        // Notes the same change as the first release. The glide of 24000 samples is still running
        // when 0.2 is set; that counts as a new change, so the noted one no longer matches and
        // IsLetGo() stays false.
        mParameter->ControlReleased();  // while it glides back
        Play(9600, 14400);
        mParameter->SetParameterValue(0.2f);
        Play(14400, 96000);
        EXPECT_EQ(GetValue(), 0.2f) << mode;
        Stop();
    }
    Start(kAutomationMode_Write);
    // A release before any touch in this pass must not let go of the 0.3 that is set later.
    mParameter->ControlReleased();
    Play(0, 24000);
    mParameter->SetParameterValue(0.3f);
    Play(24000, 48000);
    mParameter->EndPass();
    Play(0, 24000);
    EXPECT_EQ(GetValue(), 0.3f) << "held over the end of the loop";
}

TEST_F(AudioParameterPass, ATouchInThePreRollLeavesTheEnvelopeAsItWas) {
    SetKeyframes({{0.5f, 0}, {0.5f, 480000}});
    Start(kAutomationMode_Touch);
    // Negative positions lie before the start of the audio. The first touch ends at -9600 and
    // leaves nothing; the second is held across 0 and must begin there with its full value, not
    // with a ramp.
    Play(-24000, -19200);
    mParameter->SetParameterValue(0.9f);
    Play(-19200, -9600);
    mParameter->ControlReleased();
    Play(-9600, 48000);
    Stop();
    EXPECT_EQ(Envelope().GetValue(0), 0.5f);
    Start(kAutomationMode_Touch);
    Play(-24000, -19200);
    mParameter->SetParameterValue(0.9f);
    Play(-19200, 24000);
    mParameter->ControlReleased();
    Play(24000, 48000);
    Stop();
    EXPECT_EQ(Envelope().GetValue(0), 0.9f) << "held into the audio";
    EXPECT_NEAR(Envelope().GetValue(20000), 0.9f, kTolerance);
}

TEST_F(AudioParameterPass, AGlideBackIsWrittenAsItWasHeard) {
    SetKeyframes({{0.2f, 0}, {0.4f, 480000}});
    // The glide takes 192000 samples, from 72000 to 264000, while the envelope itself rises from
    // 0.23 to 0.31. The loop runs on to 288000, so the end of the glide is compared too.
    Start(kAutomationMode_Touch, 4.0f);
    Play(0, 48000);
    mParameter->SetParameterValue(1.0f);
    Play(48000, 72000);
    mParameter->ControlReleased();
    std::vector<float> heard;
    for (std::int64_t position = 72000; position < 288000; position += kBlock) {
        Play(position, position + kBlock);
        heard.push_back(GetValue());
    }
    Stop();
    for (std::size_t i = 0; i < heard.size(); ++i)
        EXPECT_NEAR(Envelope().GetValue(72000 + static_cast<std::int64_t>(i) * kBlock), heard[i], 0.011f) << i;
}

TEST_F(AudioParameterPass, RefusesBlocksOfNoLength) {
    // The kind of exception is left open; what counts is that a block size of zero is refused
    // before a pass begins.
    EXPECT_ANY_THROW(mParameter->AutomationRenderInit(0, 1.0f, true, true, 30, 0, kRate));
}

TEST(AudioParameterList, TellsWhatChangedAndWhichParametersAreAutomated) {
    AudioParameterList::Ptr list(new AudioParameterList);
    list->Init(4);
    std::vector<std::pair<int, bool>> changes;
    list->ConnectKeyframesChanged(
        [&](int inIndex, bool inDefaultOnly) { changes.emplace_back(inIndex, inDefaultOnly); });
    // The position comes first here, unlike in a keyframe list. Parameter 2 now counts as
    // automated, while the plain value for parameter 1 is reported as a change of the default
    // only.
    list->GetKeyframeContainer(2)->InsertKeyframe(0, 0.5f, false, true);
    list->SetParameterValue(1, 0.7f);
    EXPECT_EQ(changes, (std::vector<std::pair<int, bool>>{{2, false}, {1, true}}));
    ASSERT_EQ(list->GetAutomatedNumParams(), 1u);
    EXPECT_EQ(list->GetAutomatedParamIndex(0), 2u);

    const AudioParameterList::Ptr clone = list->Clone();
    EXPECT_EQ(clone->GetAutomatedNumParams(), 1u);
    clone->GetKeyframeContainer(2)->RemoveKeyframeAt(0);
    EXPECT_EQ(clone->GetAutomatedNumParams(), 0u);
    EXPECT_EQ(changes.size(), 2u) << "a clone has its own envelopes";
}

// As an effect does that gets more parameters while its automation is written.
TEST(AudioParameterList, ARecordedRideCanBeUndoneWhenTheListWasReplacedMeanwhile) {
    AudioParameterList::Ptr list(new AudioParameterList);
    list->Init(1);
    list->SetAutomation(0, true);
    list->GetKeyframeContainer(0)->InsertKeyframe(0, 0.5f, false, true);
    list->SetAutomationMode(kAutomationMode_Write, AudioParameterList::kAllParameters);
    list->AutomationRenderInit(kLongestBlock, 0.0f, true, true, 30, 0, kRate);
    list->SetParameterValue(0, 0.9f);
    for (std::int64_t position = 0; position < 48000; position += kBlock) {
        list->UpdateControl(0, position, position);
        list->GetAudioParameter(0)->Record(position);
    }

    // The ride was recorded by the first list, but the longer one commits it. It must take over
    // the recording as well as the envelope from before the pass, which the undo needs.
    const AudioParameterList::Ptr longer = list->CloneWithCount(1, 2);
    longer->CommitRecordedKeyframes(0, 48000, kRate);
    EXPECT_NEAR(longer->GetKeyframeContainer(0)->GetValue(24000), 0.9f, kTolerance);
    const auto before = longer->GetSharedAudioParameter(0)->DetachPreviousKeyframes();
    ASSERT_TRUE(before);
    ASSERT_EQ(before->size(), 1u);
    EXPECT_EQ(before->begin()->value, 0.5f);
}

TEST(AudioParameterList, AnswersForParametersThatDoNotExist) {
    AudioParameterList::Ptr list(new AudioParameterList);
    list->Init(2);
    list->SetAutomation(0, true);
    // With two parameters, index 2 is the first that does not exist. Reading gives 0 and writing
    // is ignored, while asking for a flag throws and asking for the parameter itself gives null.
    EXPECT_EQ(list->GetParameterValue(2), 0.0f);
    list->SetParameterValue(2, 1.0f);
    EXPECT_THROW(list->IsAutomatable(2), std::out_of_range);
    EXPECT_FALSE(list->GetSharedAudioParameter(2));

    list->SetAutomationMode(kAutomationMode_Touch, AudioParameterList::kAllParameters);
    // A mode for an index that does not exist must change neither the mode of the list nor that of
    // a parameter.
    list->SetAutomationMode(kAutomationMode_Read, 2);
    EXPECT_EQ(list->GetAutomationMode(), kAutomationMode_Touch);
    EXPECT_EQ(list->GetAutomationMode(1), kAutomationMode_Touch);
    list->SetFreezeOnAllParams(true);
    EXPECT_TRUE(list->IsFrozen(0));
    EXPECT_FALSE(list->IsFrozen(1)) << "only what is automatable";
}

}  // namespace
}  // namespace vtb
