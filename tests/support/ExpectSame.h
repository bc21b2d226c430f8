/*
 * Compares samples within a tolerance and reports where they first part. The overload for channels
 * calls the one for samples and adds the channel's number to its message.
 */
#pragma once

#include "support/Documents.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <string>

namespace test {

/// The library's silence is noise far below any sample.
constexpr float kSilence = 1e-8f;

inline void ExpectSame(const Samples& inHeard, const Samples& inExpected, float inTolerance = kSilence) {
    // Ends this function on a difference in length, because the search below takes the length of
    // the first range for both.
    ASSERT_EQ(inHeard.size(), inExpected.size());
    // Written so that a NaN counts as a difference, even against another NaN.
    const auto [heard, expected] =
        std::mismatch(inHeard.begin(), inHeard.end(), inExpected.begin(),
                      [=](float inA, float inB) { return std::fabs(inA - inB) <= inTolerance; });
    if (heard != inHeard.end())
        ADD_FAILURE() << *heard << " instead of " << *expected << " at " << heard - inHeard.begin();
}

inline void ExpectSame(const Channels& inHeard, const Channels& inExpected, float inTolerance = kSilence) {
    ASSERT_EQ(inHeard.size(), inExpected.size());
    for (std::size_t c = 0; c < inHeard.size(); ++c) {
        SCOPED_TRACE("channel " + std::to_string(c));
        ExpectSame(inHeard[c], inExpected[c], inTolerance);
    }
}

}  // namespace test
