/*
 * Checks how a mono source is spread over the six speakers, against volumes worked out here and
 * against the sum of their squares, which has to stay 1. Place turns degrees into the six volumes,
 * and the helpers after it compare them or add up their power. The pan law is shared state that
 * outlives a test.
 */
#include "vtbackend/MixingEngine/outputs/SpeakerLayout.h"

#include "vtbackend/MixingEngine/outputs/PanLaw.h"

#include <gtest/gtest.h>

#include <array>
#include <cmath>
#include <limits>
#include <numbers>
#include <numeric>

namespace vtb {
namespace {

using Volumes = std::array<float, kSpeakerCount>;

// The array starts uninitialised, so the function under test has to write all six volumes, zeros
// included.
Volumes Place(double inDegrees, float inRadius = 1.0f, float inCenterLevel = 1.0f) {
    Volumes volumes;
    GetSpeakerVolumesForMono(static_cast<float>(inDegrees * std::numbers::pi / 180.0), inRadius, inCenterLevel,
                             volumes.data());
    return volumes;
}

double GetPower(const Volumes& inVolumes) {
    return std::inner_product(inVolumes.begin(), inVolumes.end(), inVolumes.begin(), 0.0);
}

void ExpectVolumes(const Volumes& inVolumes, const Volumes& inExpected, double inTolerance, double inDegrees) {
    for (std::size_t i = 0; i < inVolumes.size(); ++i)
        EXPECT_NEAR(inVolumes[i], inExpected[i], inTolerance) << "speaker " << i << " at " << inDegrees;
}

TEST(SpeakerLayout, NamesSpeakersAndNothingElse) {
    EXPECT_EQ(GetSpeakerCount(), 6);
    EXPECT_EQ(GetSpeakerAngleByIndex(5), 200.0f);
    EXPECT_EQ(GetSpeakerLabelByIndex(5), zodedezezuriz::kAudioChannelLabel_RightSurround);
    for (int index : {-1, 6}) {
        EXPECT_EQ(GetSpeakerAngleByIndex(index), 0.0f);
        EXPECT_EQ(GetSpeakerLabelByIndex(index), 0);
    }
}

// With the usual pan law the powers of a pair are 1 - s and 1 + s, halved: s runs from -1 to 1 with the position.
TEST(SpeakerLayout, APointSourceFollowsThePanLawAroundTheCircle) {
    // Two speakers stand here twice, a turn apart: 340 also as -20 and 60 also as 420. Thus an
    // angle from 0 up to 360 has a neighbour on either side.
    const struct {
        double angle;
        std::size_t speaker;
    } circle[] = {{-20, 4}, {60, 0}, {90, 2}, {120, 1}, {200, 5}, {340, 4}, {420, 0}};
    for (double degrees = 0.0; degrees < 360.0; degrees += 0.5) {
        std::size_t next = 1;
        while (circle[next].angle < degrees) ++next;
        const auto &from = circle[next - 1], &to = circle[next];
        // Example: 67.5 is a quarter of the way from 60 to 90, so pan is -0.5, nearer 0.5 and
        // shape -(2 / 1.25 - 1) = -0.6. Left gets a power of 0.8, the centre 0.2.
        const double pan = 2.0 * (degrees - from.angle) / (to.angle - from.angle) - 1.0;
        const double nearer = 1.0 - std::fabs(pan);
        const double shape = std::copysign(2.0 / (nearer * nearer + 1.0) - 1.0, pan);
        Volumes expected{};
        expected[from.speaker] = static_cast<float>(std::sqrt((1.0 - shape) / 2.0));
        expected[to.speaker] = static_cast<float>(std::sqrt((1.0 + shape) / 2.0));
        ExpectVolumes(Place(degrees), expected, 1e-3, degrees);
        ExpectVolumes(Place(degrees - 720.0), expected, 1e-3, degrees);
    }
}

TEST(SpeakerLayout, PowerStaysWhateverTheWidthAndTheLaw) {
    for (const auto& [mode, power] :
         {std::pair{kPanMode_ConstantPower, -3.0}, {kPanMode_ConstantPower, -6.0}, {kPanMode_Logarithmic, -3.0}}) {
        SetPanMode(mode);
        SetPanPower(power);
        for (double degrees = 0.0; degrees < 360.0; degrees += 7.5)
            for (float radius : {0.0f, 0.2f, 0.7f, 0.999f, 1.0f, 1.5f})
                for (float center : {0.0f, 0.5f, 1.0f})
                    EXPECT_NEAR(GetPower(Place(degrees, radius, center)), 1.0, 1e-5) << degrees << " " << radius;
    }
    // Without this the last settings of the loop would also apply to whatever test runs next in
    // the same process.
    SetPanMode(kPanMode_ConstantPower);
    SetPanPower(-3.0);
}

TEST(SpeakerLayout, ASourceGetsWiderTowardsTheListener) {
    EXPECT_EQ(GetSoundField(1.0f), 0.0f);
    EXPECT_EQ(GetSoundField(-1.0f), 360.0f);
    EXPECT_NEAR(GetSoundField(0.5f), 360.0 * std::pow(0.5, std::numbers::e), 1e-4);
    // 54.7 degrees wide in front: the centre keeps most, left and right get the same.
    const Volumes half = Place(90.0, 0.5f);
    EXPECT_NEAR(half[0], half[1], 1e-5);
    EXPECT_GT(half[2], half[0]);
    EXPECT_GT(half[0], 0.1f);
    // The field reaches from about 62.6 to 117.4 degrees, which is between left and right, so the
    // surrounds get exactly nothing.
    EXPECT_EQ(half[4], 0.0f);
    // Around the listener every pair of neighbours gets the share of the circle between them, wherever the source is.
    const Volumes around = Place(90.0, 0.0f);
    for (std::size_t speaker : {0, 1, 2, 4, 5}) EXPECT_GT(around[speaker], 0.1f) << speaker;
    EXPECT_EQ(around[kLFESpeaker], 0.0f);
    EXPECT_NEAR(around[4], around[5], 1e-5);
}

TEST(SpeakerLayout, TheCentreHandsItsPowerToItsNeighbours) {
    const float half = std::sqrt(0.5f);
    ExpectVolumes(Place(90.0, 1.0f, 0.0f), {half, half, 0.0f, 0.0f, 0.0f, 0.0f}, 1e-6, 90.0);
    // The centre keeps 0.6, a power of 0.36. Half of the other 0.64 goes to each neighbour, and
    // the root of 0.32 is 0.4 times the root of 2.
    ExpectVolumes(Place(90.0, 1.0f, 0.6f), {0.4f * std::sqrt(2.0f), 0.4f * std::sqrt(2.0f), 0.6f, 0.0f, 0.0f, 0.0f},
                  1e-6, 90.0);
    ExpectVolumes(Place(270.0, 1.0f, 0.0f), {0.0f, 0.0f, 0.0f, 0.0f, half, half}, 1e-6, 270.0);
}

TEST(SpeakerLayout, ANumberThatIsNoneIsSilent) {
    for (float angle : {std::numeric_limits<float>::quiet_NaN(), std::numeric_limits<float>::infinity()}) {
        Volumes volumes;
        GetSpeakerVolumesForMono(angle, 1.0f, 1.0f, volumes.data());
        EXPECT_EQ(volumes, Volumes{});
    }
}

}  // namespace
}  // namespace vtb
