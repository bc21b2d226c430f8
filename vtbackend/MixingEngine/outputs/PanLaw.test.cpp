/*
 * Checks the pan laws against known gains, then runs them backwards to recover pan and volume. The
 * fixture matters because the law is process-wide: each test may change it and leaves the usual
 * one behind.
 */
#include "vtbackend/MixingEngine/outputs/PanLaw.h"

#include <gtest/gtest.h>

#include <cmath>

namespace vtb {
namespace {

class PanLaw : public ::testing::Test {
protected:
    // Restores constant power at -3 dB, on which the tests that set no law of their own rely.
    ~PanLaw() override { Set(kPanMode_ConstantPower, -3.0); }
    static void Set(PANMODE inMode, double inPower) {
        SetPanMode(inMode);
        SetPanPower(inPower);
    }
};

TEST_F(PanLaw, GivesTheGainsOfEachLaw) {
    // At -6 dB a full pan has a gain of 10^(6/20) = 10^0.3. The last case passes the knee of the
    // logarithmic law: 61 dB become 115 dB.
    const struct {
        PANMODE mode;
        double power, pan, left, right;
    } cases[] = {{kPanMode_ConstantPower, -3.0, 0.0, 1.0, 1.0},
                 {kPanMode_ConstantPower, -3.0, 100.0, 0.0, 1.414213562373095},
                 {kPanMode_ConstantPower, -6.0, 0.0, 1.0, 1.0},
                 {kPanMode_ConstantPower, -6.0, -100.0, std::pow(10.0, 0.3), 0.0},
                 {kPanMode_Logarithmic, -3.0, 0.0, 1.0, 1.0},
                 {kPanMode_Logarithmic, -3.0, 50.0, std::pow(10.0, -15.25 / 20.0), 1.0},
                 {kPanMode_Logarithmic, -3.0, -100.0, 1.0, std::pow(10.0, -115.0 / 20.0)}};
    for (const auto& c : cases) {
        Set(c.mode, c.power);
        double left = -1.0, right = -1.0;
        PanVolToLeftRight(c.pan, 0.0, &left, &right);
        EXPECT_NEAR(left, c.left, 1e-12) << c.mode << " " << c.power << " " << c.pan;
        EXPECT_NEAR(right, c.right, 1e-12) << c.mode << " " << c.power << " " << c.pan;
    }
}

TEST_F(PanLaw, ScalesVolumeOnlyInTheConstantPowerLaw) {
    EXPECT_EQ(GetPanLawVolumeScaling(), 0.7071067811865475);
    SetPanPower(-6.0);
    EXPECT_EQ(GetPanLawVolumeScaling(), std::pow(10.0, -0.3));
    SetPanMode(kPanMode_Logarithmic);
    // The power is still -6 here, so this also shows that the logarithmic law ignores it.
    EXPECT_EQ(GetPanLawVolumeScaling(), 1.0);
}

TEST_F(PanLaw, NeverGivesGainsThatAreNoNumbers) {
    // Powers of -9 and -20 push the far side below zero power before the root. Gains cut off there
    // no longer determine the pan, so only the range of the result is checked.
    for (double power : {-1.0, -3.0, -6.0, -9.0, -20.0}) {
        SetPanPower(power);
        for (double pan = -100.0; pan <= 100.0; pan += 5.0) {
            double left, right, panBack, volume;
            PanVolToLeftRight(pan, 0.0, &left, &right);
            EXPECT_TRUE(std::isfinite(left) && std::isfinite(right)) << power << " " << pan;
            LeftRightToPanVol(left, right, &panBack, &volume);
            EXPECT_TRUE(std::fabs(panBack) <= 100.0) << power << " " << pan;
        }
    }
}

TEST_F(PanLaw, InverseGivesPanAndVolumeBack) {
    for (PANMODE mode : {kPanMode_ConstantPower, kPanMode_Logarithmic}) {
        for (double power : {-3.0, -6.0}) {
            Set(mode, power);
            // A pan of 99 means 59.8 dB in the logarithmic law, above the knee, so the expansion
            // and its reverse are covered as well.
            for (double pan : {-99.0, -50.0, 0.0, 12.5, 99.0}) {
                double left, right, panBack, volume;
                PanVolToLeftRight(pan, -7.0, &left, &right);
                LeftRightToPanVol(left, right, &panBack, &volume);
                EXPECT_NEAR(panBack, pan, 1e-4) << mode << " " << power;
                EXPECT_NEAR(volume, -7.0, 1e-6) << mode << " " << power;
            }
        }
    }
    Set(kPanMode_ConstantPower, -3.0);
    double pan = 1.0, volume = 0.0;
    // Zero and NaN are both raised to 1e-90. Equal gains mean the centre, and 20 * log10(1e-90) is
    // -1800 dB.
    LeftRightToPanVol(0.0, std::nan(""), &pan, &volume);
    EXPECT_EQ(pan, 0.0);
    EXPECT_NEAR(volume, -1800.0, 1e-6);
}

}  // namespace
}  // namespace vtb
