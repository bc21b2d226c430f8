/*
 * Checks that destination, format and delay line reach the render side through the message queue,
 * with both sides played by one thread. Posting runs the control half of a message at once; Pump
 * then runs the render half and the control side's turn.
 */
#include "vtbackend/MixingEngine/tracks/AudioTrackOutput.h"

#include "support/RenderSide.h"
#include "support/TestBlock.h"
#include "vtbackend/core/AudioBufferCache.h"

#include <gtest/gtest.h>

namespace vtb {
namespace {

const auto kStereo = zodedezezuriz::AudioFormat::CreateDefaultAudioFormat(2, 44100);
const auto kSurround = zodedezezuriz::AudioFormat::CreateDefaultAudioFormat(6, 44100);

class TrackOutput : public ::testing::Test {
protected:
    TrackOutput() { mQueue->SetProcessing(true); }
    void Pump() {
        {
            // The inner scope ends the render role before the control side pumps.
            test::RenderSide guard;
            mQueue->PumpFromRealtimeThread();
        }
        mQueue->PumpFromControlThread();
    }

    const boost::intrusive_ptr<zedevirav::RealtimeMessageQueue> mQueue{new zedevirav::RealtimeMessageQueue(16)};
    AudioTrackOutput mOutput;
};

TEST_F(TrackOutput, TheRenderSideLearnsOfADestinationByMessage) {
    // Only compared as an address, never dereferenced.
    auto* track = reinterpret_cast<AudioRenderTrack*>(this);
    mQueue->Post(mOutput.CreateSetDestTrackMessage(track));
    EXPECT_EQ(mOutput.GetDestTrack_Control(), track);
    EXPECT_EQ(mOutput.GetDestTrack_Render(), nullptr);
    Pump();
    EXPECT_EQ(mOutput.GetDestTrack_Render(), track);
    mQueue->Post(mOutput.CreateSetDestTrackMessage(track));
    // Stereo at 44100 is the format the output starts with, and no line is asked for.
    mQueue->Post(mOutput.CreateSetAudioFormatMessage(kStereo, false));
    EXPECT_EQ(mQueue->GetSize(), 0u) << "nothing changes, so nothing travels";
}

TEST_F(TrackOutput, DelayLinesFollowTheSettings) {
    mOutput.SetDelayLineBufferSize(64);
    mOutput.SetDelayCapacity(100);
    mOutput.SetDelay(10);
    mQueue->Post(mOutput.CreateSetAudioFormatMessage(kSurround, true));
    Pump();
    test::TestBlock block(kSurround, 64, 1.0f, 1.0f);
    mOutput.WriteDataToDelayLine(&block);
    float** delayed = mOutput.GetDelayedOutput(64);
    // A delay of 10 puts the block's first sample at index 10, so index 9 is still silent.
    EXPECT_EQ(delayed[5][9], 0.0f);
    EXPECT_EQ(delayed[5][10], 6.0f);
    mOutput.RebuildDelayLine();
    // Without a destination the line counts as used, so its size comes from the setting, now 4
    // instead of 64.
    EXPECT_EQ(mOutput.CreateDelayLineForCurrentSettings()->GetBufferSize(), 4);
    EXPECT_EQ(mOutput.GetDelay(), 10);
}

}  // namespace
}  // namespace vtb
