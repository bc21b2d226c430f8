/*
 * Checks what a sequencer writes, block by block. The helpers build clips of known sample values
 * and render them into stereo buffers, so the expected output can be worked out by hand. The
 * playback tests alternate clip changes and triggers with calls of Play, each of which goes on
 * where the one before it stopped. The last test runs these two sides on separate threads instead.
 */
#include "vtbackend/MixingEngine/metronome/MultiChannelSequencer.h"

#include "support/RenderSide.h"
#include "vtbackend/core/BasicAudioInterface.h"

#include <gtest/gtest.h>

#include <atomic>
#include <thread>

namespace vtb {
namespace {

using Samples = std::vector<float>;
constexpr std::int64_t kBlock = 256;

MetronomeSoundClip::Ptr MakeClip(std::int64_t inCount, float inFirst, float inStep = 0.0f) {
    Samples samples;
    for (std::int64_t i = 0; i < inCount; ++i) samples.push_back(inFirst + static_cast<float>(i) * inStep);
    return new MetronomeSoundClip(samples.data(), inCount);
}

Samples Play(MultiChannelSequencer& ioSequencer, int inBlocks = 1) {
    // No test expects the value 9, so a sample that the sequencer leaves unwritten shows up in the
    // comparisons.
    Samples left(kBlock * inBlocks, 9.0f), right = left;
    test::RenderSide guard;
    for (int i = 0; i < inBlocks; ++i) {
        float* channels[] = {left.data() + i * kBlock, right.data() + i * kBlock};
        ioSequencer.GetNextAudio(channels, 2, kBlock);
    }
    EXPECT_EQ(left, right);
    return left;
}

TEST(MultiChannelSequencer, PlaysASoundOnceOrOverAndOver) {
    for (const bool loop : {false, true}) {
        const MultiChannelSequencer::Ptr sequencer(new MultiChannelSequencer(2, loop));
        sequencer->SetSoundClipForChannel(1, MakeClip(1000, 1.0f, 1.0f));
        sequencer->SetSoundClipForChannel(2, MakeClip(1000, 1.0f));  // there is no such channel
        EXPECT_EQ(Play(*sequencer), Samples(kBlock));
        sequencer->TriggerSound(2, 1.0, 0.0);
        sequencer->TriggerSound(1, 0.5, 0.0);
        constexpr int kBlocks = 40;  // some have a longer piece at their end than at their start
        // 40 blocks of 256 are 10240 samples, a little over ten rounds of the clip. As 1000 is 3 *
        // 256 + 232, the first round ends 232 samples into the fourth block. Halves of whole
        // numbers up to 1000 are exact in float, which permits ASSERT_EQ.
        const Samples played = Play(*sequencer, kBlocks);
        for (std::size_t i = 0; i < played.size(); ++i) {
            const float expected = loop || i < 1000 ? 0.5f * static_cast<float>(i % 1000 + 1) : 0.0f;
            ASSERT_EQ(played[i], expected) << "sample " << i << (loop ? " of a loop" : "");
        }
    }
}

TEST(MultiChannelSequencer, FadesWhatATriggerOrANewClipEnds) {
    const MultiChannelSequencer::Ptr sequencer(new MultiChannelSequencer(2, false));
    const auto clip = MakeClip(10000, 1.0f);
    sequencer->SetSoundClipForChannel(0, clip);
    sequencer->TriggerSound(0, 1.0, 0.0);
    EXPECT_EQ(Play(*sequencer), Samples(kBlock, 1.0f));

    sequencer->SetSoundClipForChannel(0, clip);  // the same one goes on
    EXPECT_EQ(Play(*sequencer), Samples(kBlock, 1.0f));

    sequencer->TriggerSound(0, 0.25, 0.0);
    const Samples again = Play(*sequencer);
    // The old sound fades out over one block while the new one starts at its full gain: 1.0 + 0.25
    // at first, 0.5 + 0.25 halfway and 0.25 at the end.
    EXPECT_EQ(again.front(), 1.25f);
    EXPECT_NEAR(again[kBlock / 2], 0.75f, 0.01f);
    EXPECT_EQ(again.back(), 0.25f);

    sequencer->SetSoundClipForChannel(0, MakeClip(10000, 5.0f));
    const Samples replaced = Play(*sequencer);
    // What fades here is the old clip at its gain of 0.25. Had the new clip started by itself, its
    // value of 5 would show.
    EXPECT_EQ(replaced.front(), 0.25f);
    EXPECT_EQ(replaced.back(), 0.0f);
    EXPECT_EQ(Play(*sequencer), Samples(kBlock)) << "a new clip waits for its trigger";
}

TEST(MultiChannelSequencer, LoopsOneSoundAtATime) {
    const MultiChannelSequencer::Ptr sequencer(new MultiChannelSequencer(3, true));
    for (std::uint32_t i = 0; i < 3; ++i)
        sequencer->SetSoundClipForChannel(i, MakeClip(100, static_cast<float>(i + 1)));
    sequencer->TriggerSound(0, 1.0, 0.0);
    Play(*sequencer);
    sequencer->TriggerSound(2, 1.0, 0.0);
    sequencer->TriggerSound(1, 1.0, 0.0);
    const Samples change = Play(*sequencer);
    // Two triggers came before this block and the later one wins: the value 3 of channel 2 is not
    // heard, while channel 0 fades from 1 under the 2 of channel 1.
    EXPECT_EQ(change.front(), 1.0f + 2.0f);
    EXPECT_EQ(change.back(), 2.0f);
    EXPECT_EQ(Play(*sequencer), Samples(kBlock, 2.0f));
}

TEST(MultiChannelSequencer, IsAStereoStreamForPlayers) {
    const auto stream = MultiChannelSequencer::GetSequencerAsIAudioStream(new MultiChannelSequencer(1, false));
    EXPECT_EQ(stream->GetChannelCount(), 2u);
    EXPECT_EQ(stream->GetSampleRate(), 44100);
    Samples left(10, 9.0f), right = left;
    float* channels[] = {left.data(), right.data()};
    // Without a clip the stream still succeeds and writes silence over the fill.
    EXPECT_TRUE(stream->GetAudio(channels, 2, 10));
    EXPECT_EQ(right, Samples(10));
    EXPECT_FALSE(MultiChannelSequencer::GetSequencerAsIAudioStream({})->GetAudio(channels, 2, 10));
}

TEST(MultiChannelSequencerThreads, ClipsMayChangeWhileTheyPlay) {
    const MultiChannelSequencer::Ptr sequencer(new MultiChannelSequencer(1, false));
    std::atomic<bool> isPlaying{true};
    std::thread renderer([&] {
        while (isPlaying) {
            // The bound of 2 is one clip at 1 plus a predecessor that still fades from 1. A failed
            // assertion leaves just this lambda, so the loop below still ends and the join
            // returns.
            const Samples played = Play(*sequencer, 4);
            // Each clip holds one value throughout, so a freed one would show.
            for (const float sample : played) ASSERT_TRUE(sample >= 0.0f && sample <= 2.0f) << sample;
        }
    });
    for (int i = 0; i < 5000; ++i) {
        sequencer->SetSoundClipForChannel(0, MakeClip(700, 1.0f));
        sequencer->TriggerSound(0, 1.0, 0.0);
    }
    // Has to come before the join, which would otherwise wait for a loop that does not end.
    isPlaying = false;
    renderer.join();
}

}  // namespace
}  // namespace vtb
