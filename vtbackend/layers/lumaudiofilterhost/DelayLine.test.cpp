/*
 * Sends numbered samples through a stereo delay line in blocks of changing length, so that each
 * value tells its own place in the stream.
 */
#include "vtbackend/layers/lumaudiofilterhost/DelayLine.h"

#include <gtest/gtest.h>

namespace lumaudiofilterhost {
namespace {

TEST(DelayLine, GivesEveryBlockBackLateAndWhole) {
    constexpr std::int64_t kDelay = 7;
    // This makes a ring of 12 samples, which the 40 written below go round more than three times,
    // with some blocks split at its end.
    DelayLine line(5, kDelay, 2);
    std::int64_t written = 0;
    for (std::int64_t count : {5, 3, 5, 1, 4, 5, 5, 2, 5, 5}) {
        std::vector<float> left, right;
        for (std::int64_t i = 0; i < count; ++i) {
            left.push_back(static_cast<float>(written + i + 1));
            right.push_back(-left.back());
        }
        const float* channels[] = {left.data(), right.data()};
        line.WriteData(channels, count);
        written += count;
        float** delayed = line.GetDelayedOutput(count);
        for (std::int64_t i = 0; i < count; ++i) {
            // For the second block, written is 8 and count 3: this gives -1, 0 and 1, so two
            // samples of silence and then the first one written.
            const std::int64_t sample = written - count + i + 1 - kDelay;
            EXPECT_EQ(delayed[0][i], sample > 0 ? static_cast<float>(sample) : 0.0f);
            EXPECT_EQ(delayed[1][i], -delayed[0][i]);
        }
    }
}

}  // namespace
}  // namespace lumaudiofilterhost
