#include "vtbackend/layers/lumaudiodevice/HeardOutput.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <numbers>
#include <vector>

namespace lumaudiodevice {
namespace {

constexpr double kLevel = 0.5, kStep = 2 * std::numbers::pi / 96;  // 500 Hz at 48000

/// Plays a tone, and returns what the device gets in cycles of odd lengths.
class Tone {
public:
    std::vector<float> Play(HeardOutput& ioOutput, std::size_t inCount) {
        std::vector<float> heard(inCount);
        for (std::size_t done = 0; done < inCount;) {
            const std::size_t cycle = std::min<std::size_t>(777, inCount - done);
            while (const std::size_t missing = std::min<std::size_t>(ioOutput.GetMissing(cycle), 777)) {
                for (std::size_t i = 0; i < missing; ++i)
                    ioOutput.GetRoom(0)[i] =
                        static_cast<float>(kLevel * std::sin(kStep * static_cast<double>(mPlayed++)));
                ioOutput.Add(missing);
            }
            float* const channel = heard.data() + done;
            ioOutput.Take(&channel, cycle);
            done += cycle;
        }
        return heard;
    }
    std::size_t GetPlayed() const { return mPlayed; }

private:
    std::size_t mPlayed = 0;
};

float GetSteepestStep(const std::vector<float>& inSamples) {
    float steepest = 0;
    for (std::size_t i = 1; i < inSamples.size(); ++i)
        steepest = std::max(steepest, std::abs(inSamples[i] - inSamples[i - 1]));
    return steepest;
}

TEST(HeardOutput, ATapeThatRunsFasterOrSlowerIsHigherOrLower) {
    for (const double speed : {0.25, 0.7, 1.3, 2.0, 5.0}) {
        HeardOutput output(1, 8192);
        Tone tone;
        output.SetSpeed(speed);
        const std::vector<float> heard = tone.Play(output, 48000);
        EXPECT_NEAR(static_cast<double>(tone.GetPlayed()), 48000 * speed, 100 * std::max(speed, 1.0)) << speed;
        for (std::size_t i = 1000; i < heard.size(); ++i)
            ASSERT_NEAR(heard[i], kLevel * std::sin(kStep * speed * static_cast<double>(i)), 1e-3)
                << speed << ", " << i;
    }
}

TEST(HeardOutput, SpeedsChangeWithoutAClickAndTheNormalOneIsExact) {
    HeardOutput output(1, 8192);
    Tone tone;
    std::vector<float> heard;
    for (const double speed : {1.0, 1.5, 1.0, 0.5, 0.6, 1.0}) {
        output.SetSpeed(speed);
        const std::vector<float> part = tone.Play(output, 5000);
        heard.insert(heard.end(), part.begin(), part.end());
    }
    EXPECT_LT(GetSteepestStep(heard), 2.6 * kLevel * kStep);
    // By now every sample is heard as it was played, and at once.
    const std::size_t played = tone.GetPlayed();
    for (std::size_t i = 1; i <= 1000; ++i)
        ASSERT_EQ(heard[heard.size() - i],
                  static_cast<float>(kLevel * std::sin(kStep * static_cast<double>(played - i))));
}

TEST(HeardOutput, ASoundThatBreaksOffFades) {
    HeardOutput output(1, 8192);
    Tone tone;
    std::vector<float> heard = tone.Play(output, 1024);  // in the middle of a wave
    std::vector<float> rest(1000, 9.0f);
    float* const channel = rest.data();
    output.Take(&channel, 100);
    float* const others = rest.data() + 100;
    output.Take(&others, 900);
    heard.insert(heard.end(), rest.begin(), rest.end());
    EXPECT_LT(GetSteepestStep(heard), 1.1 * kLevel * kStep);
    EXPECT_TRUE(std::all_of(rest.begin() + 300, rest.end(), [](float sample) { return sample == 0; }));
}

}  // namespace
}  // namespace lumaudiodevice
