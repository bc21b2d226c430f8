/*
 * Checks the conversion matrix with a table of layouts, one row for each situation: reordering,
 * missing speakers, surround pairs that stand in for each other, and channels without labels. The
 * cases go through the public function, so they cover the reading of both layouts, the search for
 * a place and the folding together.
 */
#include "vtbackend/layers/zodedezezuriz/Speakers.h"

#include <gtest/gtest.h>

using namespace zodedezezuriz;

namespace {

constexpr auto L = kAudioChannelLabel_Left, R = kAudioChannelLabel_Right, C = kAudioChannelLabel_Center,
               LFE = kAudioChannelLabel_LFE, Ls = kAudioChannelLabel_LeftSurround,
               Rs = kAudioChannelLabel_RightSurround, Back = kAudioChannelLabel_BackCenter,
               Sl = kAudioChannelLabel_SideLeft, Sr = kAudioChannelLabel_SideRight, None = kAudioChannelLabel_Discrete;

TEST(Speakers, EachChannelIsHeardWhereItBelongsOrFromTheNearest) {
    // Must be the very number used by the implementation, because the matrices are compared for
    // exact equality.
    constexpr double h = 0.70710678;
    const struct {
        const char* what;
        AudioChannelLayout source, target;
        // Outer entries are target channels, inner ones source channels. In the 5.1 case the first
        // row {1, 0, h, 0, h, 0} is what the left speaker plays: left, centre and left surround,
        // without low frequencies.
        std::vector<std::vector<double>> matrix;
    } cases[] = {
        {"in another order", {L, C, R}, {L, R, C}, {{1, 0, 0}, {0, 0, 1}, {0, 1, 0}}},
        {"5.1 on two speakers", {L, R, C, LFE, Ls, Rs}, {L, R}, {{1, 0, h, 0, h, 0}, {0, 1, h, 0, 0, h}}},
        {"sides are surrounds",
         {L, R, Sl, Sr},
         {Ls, Rs, L, R},
         {{0, 0, 1, 0}, {0, 0, 0, 1}, {1, 0, 0, 0}, {0, 1, 0, 0}}},
        {"both pairs in one", {Sl, Ls, Sr, Rs}, {L, Ls, Rs}, {{0, 0, 0, 0}, {h, 1, 0, 0}, {0, 0, h, 1}}},
        {"behind", {L, R, Back}, {L, R, Sl, Sr}, {{1, 0, 0}, {0, 1, 0}, {0, 0, h}, {0, 0, h}}},
        {"behind, on two speakers", {L, R, Back}, {L, R}, {{1, 0, h}, {0, 1, h}}},
        {"one speaker plays all", {L, C, Rs, LFE}, {L}, {{h, 1, h, 0}}},
        {"a single channel is in front", {L}, {L, R, C}, {{0}, {0}, {1}}},
        {"nobody knows the speakers", {None, None, None}, {L, R}, {{1, 0, 0}, {0, 1, 0}}},
        {"nobody knows those of the target", {L, R, C}, {None, None, None}, {{1, 0, 0}, {0, 1, 0}, {0, 0, 1}}},
        {"a channel without a name beside others",
         {C, L, R, Sl},
         {L, R, C, None},
         {{0, 1, 0, 0}, {0, 0, 1, 0}, {1, 0, 0, 0}, {0, 0, 0, 1}}},
        {"two channels without names are stereo", {None, None}, {L, C, R}, {{1, 0}, {0, 0}, {0, 1}}},
        {"two surrounds alone", {Ls, Rs}, {L, R}, {{1, 0}, {0, 1}}},
        {"two surrounds among others", {Ls, Rs}, {L, Rs, Ls}, {{0, 0}, {0, 1}, {1, 0}}},
    };
    // The name of the case is printed on failure, since all cases share this one expectation.
    for (const auto& test : cases)
        EXPECT_EQ(ComputeChannelConversionMatrix(test.source, test.target), test.matrix) << test.what;
}

}  // namespace
