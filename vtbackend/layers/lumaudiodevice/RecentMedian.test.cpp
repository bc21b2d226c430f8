#include "vtbackend/layers/lumaudiodevice/RecentMedian.h"

#include <gtest/gtest.h>

#include <cmath>

namespace lumaudiodevice {
namespace {

/// As a busy sound server tells when its input has begun: every third time a few milliseconds early.
TEST(RecentMedian, IsNotLedAstrayAndFollowsWhatLasts) {
    RecentMedian median;
    for (const double start : {5.0, 5.5}) {
        double found = 0.0;
        for (int i = 0; i < 200; ++i) found = median.Add(start + (i % 3 == 0 ? -0.008 : 1e-5 * std::sin(i)));
        EXPECT_NEAR(found, start, 1e-4);
    }
}

}  // namespace
}  // namespace lumaudiodevice
