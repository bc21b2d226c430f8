#include "vtbackend/layers/lumaudiodevice/InputBridge.h"

#include "support/RenderSide.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <cmath>
#include <vector>

namespace lumaudiodevice {
namespace {

constexpr std::size_t kLongest = 8192;

TEST(InputBridge, OnOneThreadKeepsWhatWaitsToTheBit) {
    InputBridge bridge(1, kLongest, 0);
    std::vector<float> in(700), out(700);
    float next = 0.0f, expected = 0.0f;
    const test::RenderSide guard;
    for (int cycle = 0; cycle < 1000; ++cycle) {
        for (float& sample : in) sample = next++;
        const float* const input = in.data();
        ASSERT_EQ(bridge.Put(&input, 0, in.size()), in.size());
        if (cycle % 7 < 5) continue;  // no cycle could run
        for (int missed = cycle % 7 == 5 ? 6 : 1; missed > 0; --missed) {
            float* const output = out.data();
            bridge.Take(&output, out.size());
            for (const float sample : out) ASSERT_EQ(sample, expected++) << cycle;
        }
    }
}

/// One device's second is a little longer than the other's. Nothing of a tone breaks off, and it never comes much
/// later.
TEST(InputBridge, LeadsFromOneClockToAnother) {
    constexpr double kStep = 0.02;
    constexpr std::size_t kReserve = 480, kPut = 441, kTake = 512, kMinutes = 1;
    for (const double ratio : {0.9995, 1.0, 1.0005}) {
        SCOPED_TRACE(ratio);
        InputBridge bridge(1, kLongest, kReserve);
        std::vector<float> in(kPut), out(kTake);
        double put = 0.0, owed = 0.0, worst = 0.0;
        std::array<double, 2> last{};
        std::size_t mostWaiting = 0;
        for (std::size_t taken = 0; taken < kMinutes * 60 * 48000; taken += kTake) {
            for (owed += kTake * ratio; owed >= kPut; owed -= kPut) {
                for (float& sample : in) sample = static_cast<float>(std::sin(kStep * put++));
                const float* const input = in.data();
                ASSERT_EQ(bridge.Put(&input, 0, kPut), kPut);
            }
            float* const output = out.data();
            bridge.Take(&output, kTake);
            mostWaiting = std::max(mostWaiting, static_cast<std::size_t>(bridge.GetPut() - bridge.GetTaken()));
            for (const float sample : out) {
                const bool hasBegun = taken > 48000;
                const double next = 2.0 * std::cos(kStep) * last[1] - last[0];  // as a tone goes on
                if (hasBegun) worst = std::max(worst, std::fabs(static_cast<double>(sample) - next));
                last = {last[1], static_cast<double>(sample)};
            }
        }
        EXPECT_LT(worst, 1e-4);
        EXPECT_LT(mostWaiting, 4 * kReserve + kPut + kTake);
    }
}

}  // namespace
}  // namespace lumaudiodevice
