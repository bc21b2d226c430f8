/*
 * Runs conversions in place on short blocks and compares each output with the sum expected from
 * the gains. Convert fills the source channels with powers of two, calls both the upmix and the
 * downmix, and returns a sample from each output. The table of cases covers fixed levels, the 5.1
 * fold, averaging and the label matrix.
 */
#include "vtbackend/AsyncOperations/conversion/ChannelConversion.h"

#include <gtest/gtest.h>

using namespace vtb;
using namespace zodedezezuriz;

namespace {

constexpr auto L = kAudioChannelLabel_Left, R = kAudioChannelLabel_Right, C = kAudioChannelLabel_Center,
               LFE = kAudioChannelLabel_LFE, Ls = kAudioChannelLabel_LeftSurround,
               Rs = kAudioChannelLabel_RightSurround, Back = kAudioChannelLabel_BackCenter;

/// Channel i of the source holds 2^i, so a result tells what went into it.
std::vector<float> Convert(const AudioChannelLayout& inSource, const AudioChannelLayout& inTarget) {
    constexpr std::size_t kFrames = 5;
    const std::size_t channels = std::max(inSource.size(), inTarget.size());
    // Channels beyond the source keep 1000, so an output that was not written stands out.
    std::vector<std::vector<float>> samples(channels, std::vector<float>(kFrames, 1000.0f));
    ChannelBuffers buffers;
    for (std::size_t i = 0; i < channels; ++i) {
        if (i < inSource.size()) samples[i].assign(kFrames, static_cast<float>(1 << i));
        buffers.push_back(samples[i].data());
    }
    ChannelScratch scratch;
    UpmixChannels(buffers, inSource, buffers, inTarget, kFrames, 1.0f, 1.0f, scratch);
    // At most one of the two calls acts, as one wants more outputs than inputs and the other
    // fewer. The levels differ so that a mix-up shows: 0.5 * 1 + 0.25 * 2 is 1, the other way
    // round 1.25.
    DownmixChannels(buffers, inSource, buffers, inTarget, kFrames, 0.5f, 0.25f, scratch);
    std::vector<float> result;
    for (std::size_t i = 0; i < inTarget.size(); ++i) {
        // The first and last frame agree only if the block was converted to its end.
        EXPECT_EQ(samples[i].front(), samples[i].back());
        result.push_back(samples[i].back());
    }
    return result;
}

TEST(ChannelConversion, MixesInPlaceByWhatTheChannelsAre) {
    // These are the gains of the fold from 5.1 to stereo. Mono is the mean of both stereo outputs,
    // so front and surround count half there, while center and low, being in both, count in full.
    constexpr float kFront = 0.39129114f, kCenter = 0.26884377f, kLow = 0.17741894f, kSurround = 0.17218685f;
    const struct {
        const char* what;
        AudioChannelLayout source, target;
        std::vector<float> result;
    } kCases[] = {
        {"mono to stereo", {L}, {L, R}, {1, 1}},
        {"mono to 5.1", {L}, CreateBroadcast51ChannelLayout(), {1, 1, 0, 0, 0, 0}},
        {"stereo to 5.1", {L, R}, CreateBroadcast51ChannelLayout(), {1, 2, 0, 0, 0, 0}},
        {"three to 5.1", {L, R, C}, CreateBroadcast51ChannelLayout(), {1, 2, 4, 0, 0, 0}},
        {"stereo to mono", {L, R}, {L}, {0.5f * 1 + 0.25f * 2}},
        {"four to mono", {L, R, Ls, Rs}, {L}, {15.0f / 4}},
        {"5.1 to stereo",
         CreateBroadcast51ChannelLayout(),
         {L, R},
         {1 * kFront + 4 * kCenter + 8 * kLow + 16 * kSurround, 2 * kFront + 4 * kCenter + 8 * kLow + 32 * kSurround}},
        {"5.1 in film order to stereo",
         {L, C, R, Ls, Rs, LFE},
         {L, R},
         {1 * kFront + 2 * kCenter + 32 * kLow + 8 * kSurround, 4 * kFront + 2 * kCenter + 32 * kLow + 16 * kSurround}},
        {"5.1 without labels to mono",
         AudioChannelLayout(6),
         {L},
         {(1 + 2) * kFront * 0.5f + 4 * kCenter + 8 * kLow + (16 + 32) * kSurround * 0.5f}},
        {"by the matrix, in another order", {R, L, C, Back}, {L, R, C}, {2 + 8 * 0.70710678f, 1 + 8 * 0.70710678f, 4}},
    };
    for (const auto& test : kCases) {
        const std::vector<float> result = Convert(test.source, test.target);
        // Stops here on a mismatch, since the loop below indexes both by the same number.
        ASSERT_EQ(result.size(), test.result.size());
        for (std::size_t i = 0; i < result.size(); ++i) EXPECT_NEAR(result[i], test.result[i], 1e-5f) << test.what << i;
    }
}

}  // namespace
