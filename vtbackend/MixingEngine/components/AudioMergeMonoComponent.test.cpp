/*
 * Checks that a document split into mono tracks and merged again yields the right mix for pairs of
 * layouts, and that empty blocks pass through as empty. SplitAndMerge sends each channel through
 * its own split and merge component and adds up the results, so the expected values are those of
 * the whole mix and not of one channel.
 */
#include "vtbackend/MixingEngine/components/AudioMergeMonoComponent.h"

#include "support/RenderSide.h"
#include "support/TestBlock.h"
#include "vtbackend/MixingEngine/components/AudioSplitToMonoComponent.h"

#include <gtest/gtest.h>

namespace vtb {
namespace {

using test::TestBlock;
using zodedezezuriz::AudioFormat;

// Keeps the channel's own description, so that its label survives in the mono format.
AudioFormat MakeChannelFormat(const AudioFormat& inFormat, std::uint32_t inChannel) {
    return AudioFormat::CreateAudioFormat({inFormat.GetChannelDescription(inChannel)}, 48000);
}

/// Splits a document into its channels and merges them again into another layout, as its renderer does.
std::vector<float> SplitAndMerge(const AudioFormat& inDocument, const AudioFormat& inMain,
                                 const std::vector<float>& inFrame) {
    std::vector<float> sum(inMain.GetChannelCount());
    for (std::uint32_t channel = 0; channel < inFrame.size(); ++channel) {
        const AudioFormat mono = MakeChannelFormat(inDocument, channel);
        const AudioSplitToMonoComponent::Ptr split(new AudioSplitToMonoComponent(inDocument, mono, channel));
        const AudioMergeMonoComponent::Ptr merge(new AudioMergeMonoComponent(mono, inDocument, inMain, channel));
        // The result starts at 99 so that a channel which merge fails to write stands out in the
        // sum.
        TestBlock document(inDocument, 4), track(mono, 4, 0.0f), result(inMain, 4, 99.0f);
        // Only the last of the four samples carries the frame, and only that one is read back, so
        // a block processed too short would show.
        for (std::uint64_t c = 0; c < inFrame.size(); ++c) document.GetBufferPtr()[c][3] = inFrame[c];
        test::RenderSide guard;
        split->Process(0, &document, &track, 4, 0);
        merge->Process(0, &track, &result, 4, 0);
        EXPECT_EQ(result.GetDataSize(), 4);
        for (std::size_t c = 0; c < sum.size(); ++c) sum[c] += result.At(c, 3);
    }
    return sum;
}

TEST(AudioMergeMono, ChannelsComeTogetherInTheMainTrack) {
    const auto format = [](std::uint64_t n) { return AudioFormat::CreateDefaultAudioFormat(n, 48000); };
    const auto unlabelled = [](std::size_t n) {
        return AudioFormat::CreateAudioFormat(zodedezezuriz::AudioChannelLayout(n), 48000);
    };
    // The 5.1 to stereo case uses 1, 10 and 100 so that the contributions stay apart: the third
    // channel reaches both sides, the first and fifth only the left.
    constexpr float kFront = 0.39129114f, kCentre = 0.26884377f, kLFE = 0.17741895f, kSurround = 0.17218685f;
    const struct {
        AudioFormat document, main;
        std::vector<float> frame, expected;
    } cases[] = {
        {format(2), format(2), {1, 10}, {1, 10}},
        {format(1), format(2), {1}, {1, 1}},
        {format(1), format(6), {1}, {1, 1, 0, 0, 0, 0}},
        {format(2), format(6), {1, 10}, {1, 10, 0, 0, 0, 0}},
        {format(2), format(1), {1, 10}, {5.5f}},
        {format(6), format(1), {1, 1, 1, 1, 1, 1}, {kFront + kCentre + kLFE + kSurround}},
        {format(6), format(2), {1, 0, 10, 0, 100, 0}, {kFront + 10 * kCentre + 100 * kSurround, 10 * kCentre}},
        {unlabelled(4), format(2), {4, 8, 100, 100}, {1, 2}},  // channels that it lacks are left out
        {unlabelled(4), unlabelled(6), {1, 2, 3, 4}, {1, 2, 3, 4, 0, 0}},
        {unlabelled(6), format(2), {1, 2, 100, 100, 100, 100}, {1, 2}},
    };
    for (const auto& c : cases) {
        const auto sum = SplitAndMerge(c.document, c.main, c.frame);
        for (std::size_t i = 0; i < sum.size(); ++i)
            EXPECT_NEAR(sum[i], c.expected[i], 1e-4f)
                << c.document.GetChannelCount() << " to " << c.main.GetChannelCount() << ", channel " << i;
    }
}

TEST(AudioMergeMono, EmptyBlocksStayEmpty) {
    const AudioFormat stereo = AudioFormat::CreateDefaultAudioFormat(2, 48000), mono = MakeChannelFormat(stereo, 0);
    TestBlock document(stereo, 4), track(mono, 4), result(stereo, 4);
    // Channel index 2 lies beyond stereo, so the split empties the track, and the merge must pass
    // that on although it is asked for 4 samples. The temporary pointer keeps the component alive
    // until the full expression ends.
    AudioSplitToMonoComponent::Ptr(new AudioSplitToMonoComponent(stereo, mono, 2))->Process(0, &document, &track, 4, 0);
    EXPECT_EQ(track.GetDataSize(), 0) << "there is no third channel";
    AudioMergeMonoComponent::Ptr(new AudioMergeMonoComponent(mono, stereo, stereo, 0))
        ->Process(0, &track, &result, 4, 0);
    EXPECT_EQ(result.GetDataSize(), 0);
}

}  // namespace
}  // namespace vtb
