#include "vtbackend/layers/vidavad/FaderTranslator.h"

#include <gtest/gtest.h>

#include <cmath>

using vidavad::utility::FaderTranslator;

TEST(FaderTranslator, PositionsAndDecibelsAreInverse) {
    const FaderTranslator<double> fader(0.65, 15);
    EXPECT_NEAR(fader.GetExponent(), 2.2335, 1e-4);
    EXPECT_NEAR(fader.GetDecibelValue(0.65), 0, 1e-12);
    EXPECT_NEAR(fader.GetDecibelValue(1), 15, 1e-9);
    EXPECT_EQ(fader.GetDecibelValue(0), -300);
    for (double position = 0.01; position <= 1; position += 0.01)
        EXPECT_NEAR(fader.GetNormalizedValue(fader.GetDecibelValue(position)), position, 1e-12);
    EXPECT_EQ(fader.GetNormalizedValue(100), 1);
    EXPECT_EQ(fader.GetNormalizedValue(-INFINITY), 0);
}

TEST(FaderTranslator, OddSettingsAreClamped) {
    const FaderTranslator<float> fader(0.2f, 500);
    EXPECT_EQ(fader.GetZeroPosition(), 0.51f);
    EXPECT_EQ(fader.GetMaximumDecibels(), 96);
}
