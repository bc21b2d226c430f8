/*
 * Checks that a fade depends on each sample's place in it and not on the block cuts, and that a
 * crossfade moves from one signal to the other. In the second test the calls reuse the same
 * buffers, so their order matters.
 */
#include "vtbackend/core/CrossfadeUtils.h"

#include <gtest/gtest.h>
#include <vector>

using namespace vtb::CrossfadeUtils;

TEST(CrossfadeUtils, AFadeIsTheSameHoweverItIsCut) {
    constexpr std::int64_t kLength = 300000;
    const std::vector<float> ones(kLength, 1.0f);
    std::vector<float> whole(kLength), cut(kLength + 1, 5.0f);
    FadeSingleChannel(ones.data(), whole.data(), kLength, 0, kLength, false);
    // The last block starts at 262144 and asks for 65536 samples where 37856 remain, so the call
    // must stop at the fade's end.
    for (std::int64_t start = 0; start < kLength; start += 65536)
        FadeSingleChannel(ones.data() + start, cut.data() + start, 65536, start, kLength, false);
    EXPECT_TRUE(std::equal(whole.begin(), whole.end(), cut.begin()));
    EXPECT_EQ(cut[kLength], 5.0f);  // behind the fade's end
    EXPECT_TRUE(whole.front() == 0.0f && whole.back() == 1.0f);
    for (std::size_t i = 1; i < whole.size(); ++i)
        ASSERT_TRUE(whole[i] >= whole[i - 1] && whole[i] - whole[i - 1] < 1e-5f);
}

TEST(CrossfadeUtils, OneSideGoesAsTheOtherComes) {
    float outgoing[2][5] = {{2, 2, 2, 2, 2}, {4, 4, 4, 4, 4}}, incoming[2][5] = {{8, 8, 8, 8, 8}, {0, 0, 0, 0, 0}};
    float* const out[] = {outgoing[0], outgoing[1]};
    const float* const in[] = {incoming[0], incoming[1]};
    CrossfadeMultipleChannels(out, in, out, 2, 100, 0, 5);  // in place
    EXPECT_TRUE(outgoing[0][0] == 2 && outgoing[0][4] == 8 && outgoing[1][0] == 4 && outgoing[1][4] == 0);
    EXPECT_FLOAT_EQ(outgoing[0][2], 5);

    float single[5] = {1, 1, 1, 1, 1};
    FadeSingleChannel(single, single, 5, 0, 5, true);
    EXPECT_TRUE(single[0] == 1 && single[4] == 0);
    // Covers places 3 and 4 of five, so single[1] is the last place and holds the incoming 8 in
    // full.
    CrossfadeSingleChannel(single, in[0], single, 2, 3, 5);
    EXPECT_EQ(single[1], 8.0f);
    FadeSingleChannel(in[0], single, 5, 5, 5, false);  // behind the end
    EXPECT_EQ(single[1], 8.0f);
    // With one sample the first and the last place coincide; the start wins and gives 0.
    FadeSingleChannel(in[0], single, 1, 0, 1, false);
    EXPECT_EQ(single[0], 0.0f);
}
