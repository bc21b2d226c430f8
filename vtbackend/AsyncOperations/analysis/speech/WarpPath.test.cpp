/*
 * Builds artificial recordings from numbered sounds and runs them through FindWarpPath to check
 * the ratios and the offset. Sounds makes features and energies, and Find passes two recordings on
 * and copies the result into a Warp. The tests cover equal recordings, a pause of another length,
 * and lengths that no path can join.
 */
#include "vtbackend/AsyncOperations/analysis/speech/WarpPath.h"

#include <gtest/gtest.h>

#include <atomic>
#include <cmath>
#include <vector>

using namespace vtb;

namespace {

// This has to lie below the loudest frame by more than the margin that Find passes: sounds are at
// 0, so the threshold is 0 - 25 = -25.
constexpr float kSilent = -60.0f;

/// A recording as sounds, each a number that stands for one sound and how many frames it lasts; 0 is silence.
struct Sounds {
    explicit Sounds(const std::vector<std::pair<int, int>>& inSounds) {
        std::vector<std::pair<int, int>> frames;  // sound, and place within it
        for (const auto& [sound, count] : inSounds)
            for (int i = 0; i < count; ++i) frames.emplace_back(sound, i);
        features.resize(8, frames.size());
        energies.resize(frames.size(), 1);
        for (std::size_t i = 0; i < frames.size(); ++i) {
            const auto [sound, place] = frames[i];
            energies.data()[i] = sound == 0 ? kSilent : 0.0f;
            // Features depend on the sound alone, so matching frames of one sound costs next to
            // nothing. Silence gets features other than zero, because a frame of length 0 would
            // match everything.
            for (int value = 0; value < 8; ++value)
                features.column(i)[value] = sound == 0 ? static_cast<float>(value % 2) - 0.5f
                                                       : std::sin(static_cast<float>(sound * 7 + value * sound));
        }
    }
    array features, energies;
};

struct Warp {
    bool isFinished;
    std::vector<float> ratios;
    std::int32_t offset;
};

Warp Find(const Sounds& inReference, const Sounds& inStudio, bool inLongStretches, int inRadius) {
    const std::atomic<bool> cancel{false};
    volatile float progress = 0;
    array warp;
    std::int32_t offset = 0;
    const bool isFinished =
        FindWarpPath(inReference.features, inReference.energies, inStudio.features, inStudio.energies, -25.0f,
                     inLongStretches, inRadius, warp, offset, {0.0f, 100.0f, &cancel, &progress});
    EXPECT_LE(progress, 100.0f);
    return {isFinished, std::vector<float>(warp.data(), warp.data() + warp.size()), offset};
}

}  // namespace

TEST(WarpPath, LeavesEqualRecordingsAlone) {
    // A steady sound is where rounding could make a detour look cheap.
    for (const float rounding : {0.0f, 1e-6f}) {
        Sounds sounds({{0, 10}, {1, 30}, {2, 1000}, {3, 20}, {0, 15}, {4, 25}});
        for (std::size_t i = 0; i < sounds.features.size(); ++i)
            sounds.features.data()[i] *= 1.0f + rounding * static_cast<float>(i * 7919 % 17);
        const Warp warp = Find(sounds, sounds, true, 5);
        ASSERT_TRUE(warp.isFinished);
        EXPECT_EQ(warp.offset, 0);
        // Smoothing keeps ones at exactly 1, since the weighted sum then equals the sum of the
        // weights.
        EXPECT_EQ(warp.ratios, std::vector<float>(1100, 1.0f));
    }
}

TEST(WarpPath, StretchesPausesAndTellsHowFarTheStartsLieApart) {
    const Sounds reference({{0, 5}, {1, 20}, {2, 20}, {0, 60}, {3, 20}, {4, 20}});
    const Sounds studio({{0, 25}, {1, 20}, {2, 20}, {0, 20}, {3, 20}, {4, 20}, {0, 10}});
    const Warp warp = Find(reference, studio, false, 0);
    ASSERT_TRUE(warp.isFinished);
    EXPECT_EQ(warp.offset, -20);
    double frames = 0;  // of the reference, up to each studio frame
    for (std::size_t i = 25; i < 125; ++i) {
        // Sounds 3 and 4 start here. For sound 3 the reference is at frame 105, 100 after its
        // first sound; 85 - 25 + 40 gives the same, 40 being the difference between the pauses.
        if (i == 85 || i == 105) {
            EXPECT_NEAR(frames, static_cast<double>(i) - 25 + 40, 2) << i;
        }
        if (i >= 30 && i < 60) {
            EXPECT_EQ(warp.ratios[i], 1.0f) << i;
        }
        frames += warp.ratios[i];
    }
}

// Within sound a step covers at most 2 studio frames for one of the reference, so 20 frames reach
// only 40 of the 90, even with long stretches allowed.
TEST(WarpPath, ChangesNothingWhenNoPathLeadsToTheEnd) {
    const Warp warp = Find(Sounds({{1, 20}}), Sounds({{1, 90}}), true, 5);
    ASSERT_TRUE(warp.isFinished);
    EXPECT_EQ(warp.ratios, std::vector<float>(90, 1.0f));
}
