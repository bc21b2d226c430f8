/*
 * Checks the values that a keyframe container gives at, between and beyond its keyframes, on
 * straight lines and splines, and also its snapshots, signals, trimming and shifting. Each test
 * builds its own container through MakeContainer, so no state passes from one to the next.
 * Keyframes are written as value, then position, with an optional flag that holds the value until
 * the next keyframe.
 */
#include "vtbackend/layers/vtc/Keyframes.h"

#include <gtest/gtest.h>

#include <limits>

namespace vtc {
namespace {

boost::intrusive_ptr<KeyframeContainer> MakeContainer(const KeyframeList& inKeyframes) {
    boost::intrusive_ptr<KeyframeContainer> container(new KeyframeContainer);
    container->ReplaceKeyframes(0, 0, inKeyframes);
    return container;
}

TEST(Keyframes, TheLineRunsThroughThem) {
    // The flag on 0.6 holds it up to 299, and the value jumps to 0.4 at 300. Without a flag, 150
    // lies halfway from 0.2 to 0.6 and gives 0.4.
    const auto container = MakeContainer({{0.2f, 100}, {0.6f, 200, true}, {0.4f, 300}});
    const struct {
        std::int64_t position;
        float value;
    } cases[] = {{-5, 0.2f}, {100, 0.2f}, {150, 0.4f}, {200, 0.6f}, {299, 0.6f}, {300, 0.4f}, {1000, 0.4f}};
    for (const auto& c : cases) EXPECT_FLOAT_EQ(container->GetValue(c.position), c.value) << c.position;
}

TEST(Keyframes, DamagedOnesAreLeftOutAndThoseFarApartHaveALineToo) {
    // The distance between these two does not fit into std::int64_t, so a plain subtraction of the
    // positions would overflow.
    constexpr auto kFirst = std::numeric_limits<std::int64_t>::min(), kLast = std::numeric_limits<std::int64_t>::max();
    const auto container = MakeContainer({{0.0f, kFirst}, {1.0f, kLast}});
    for (const float damaged : {std::numeric_limits<float>::quiet_NaN(), std::numeric_limits<float>::infinity()}) {
        // At kFirst a damaged value would replace a good keyframe, at 0 it would add one; either
        // would spoil the 0.5 expected below.
        for (const std::int64_t position : {kFirst, std::int64_t{0}})
            container->InsertKeyframe(position, damaged, false, false);
        container->OffsetKeyframes(damaged, kFirst, kLast);
    }
    for (const bool isSmooth : {false, true}) {
        container->EnableSplines(isSmooth);
        EXPECT_FLOAT_EQ(container->GetValue(0), 0.5f);
    }
}

TEST(Keyframes, SplinesPassThroughThemAndNeverOvershoot) {
    // The slope falls from 0.09 to about 0.001 a frame at 10, and the flat stretch ends in a steep
    // drop: places where an unlimited cubic could swing past 1.0.
    const auto container = MakeContainer({{0.0f, 0}, {0.9f, 10}, {1.0f, 100}, {1.0f, 200}, {0.0f, 210}});
    ASSERT_TRUE(container->CanShowSplines());
    container->EnableSplines(true);
    std::vector<float> values(211);
    ASSERT_TRUE(container->GetValues(0, 211, values.data()));
    EXPECT_FLOAT_EQ(values[10], 0.9f);
    for (std::size_t i = 1; i < values.size(); ++i) {
        EXPECT_GE(values[i], 0.0f);
        EXPECT_LE(values[i], 1.0f);
        if (i <= 100) {
            EXPECT_GE(values[i], values[i - 1]) << i;
        }
    }
}

TEST(Keyframes, ASnapshotDoesNotFollowTheContainer) {
    const auto container = MakeContainer({{0.25f, 0}});
    const auto snapshot = container->CreateRenderData();
    container->InsertKeyframe(0, 0.75f, false, false);
    EXPECT_FLOAT_EQ(snapshot->GetValue(0), 0.25f);
    EXPECT_FLOAT_EQ(container->GetValue(0), 0.75f);

    container->RemoveKeyframes(0, 0, false);
    container->SetDefaultValue(0.5f);
    const auto empty = container->CreateRenderData();
    EXPECT_FALSE(empty->HasKeyframes());
    EXPECT_FLOAT_EQ(empty->GetValue(7), 0.5f);
}

TEST(Keyframes, ChangesAreSignalledWhenAskedFor) {
    const auto container = MakeContainer({});
    int changes = 0, defaults = 0;
    container->ConnectKeyframesChanged([&](auto, bool) { ++changes; });
    container->ConnectDefaultValueChanged([&](auto) { ++defaults; });

    container->InsertKeyframe(10, 0.5f, false, false);
    EXPECT_EQ(changes, 0);
    container->InsertKeyframe(20, 0.5f, false, true);
    EXPECT_EQ(changes, 1);
    EXPECT_FALSE(container->RemoveKeyframeAt(15));
    EXPECT_EQ(changes, 1);
    // Setting 0.0 on a new container must signal nothing, while 0.3 below signals once.
    container->SetDefaultValue(0.0f);
    EXPECT_EQ(defaults, 0);
    container->SetDefaultValue(0.3f);
    EXPECT_EQ(defaults, 1);
}

TEST(Keyframes, TrimmingAndShiftingKeepTheLine) {
    const auto container = MakeContainer({{0.0f, 0}, {1.0f, 100}});
    KeyframeSet trimmed;
    // No keyframe lies at 25 or 75, so the end values must come from the line between 0 and 100.
    container->GetTrimmedKeyframes(25, 75, trimmed);
    ASSERT_EQ(trimmed.size(), 2u);
    EXPECT_FLOAT_EQ(trimmed.begin()->value, 0.25f);
    EXPECT_FLOAT_EQ(trimmed.rbegin()->value, 0.75f);

    container->ShiftKeyframes(50, -100);  // the moved keyframe replaces the one it meets
    EXPECT_FLOAT_EQ(container->GetValue(0), 1.0f);
    std::int64_t last = -1;
    EXPECT_TRUE(container->GetLastKeyframe(&last, nullptr));
    EXPECT_EQ(last, 0);
}

}  // namespace
}  // namespace vtc
