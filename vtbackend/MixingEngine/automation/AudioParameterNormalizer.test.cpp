#include "vtbackend/MixingEngine/automation/AudioParameterNormalizer.h"

#include <gtest/gtest.h>

#include <cmath>
#include <numbers>

namespace vtb {
namespace {

using vidavad::UTF16String;
constexpr float kPi = std::numbers::pi_v<float>;

TEST(AudioParameterNormalizer, ShowsValuesTheWayUsersReadThem) {
    const AudioGainParameterNormalizerImp gain(-300.0f, 15.0f);
    const AudioPercentParameterNormalizerImp percent(0.0f, 1.0f);
    const AudioRadAngleParameterNormalizerImp angle(-kPi, kPi);
    const AudioSpreadParameterNormalizerImp spread(0.0f, 2.0f * kPi);
    const AudioPanParameterNormalizerImp pan(-100.0f, 100.0f);
    const OnOffParameterNormalizer onOff(false), inverted(true);
    const struct {
        const AudioParameterNormalizer& normalizer;
        float value;
        float normalized;
        UTF16String text;
    } cases[] = {{gain, 1.0f, 0.65f, u"0.0 dB"},      {gain, 0.0f, 0.0f, u"-\u221E dB"},
                 {percent, 0.333f, 0.333f, u"33.3%"}, {angle, kPi / 2.0f, 0.75f, u"0.0\u00B0"},
                 {angle, 0.0f, 0.5f, u"-90.0\u00B0"}, {spread, kPi, 0.5f, u"180.0\u00B0"},
                 {pan, -100.0f, 1.0f, u"1"},          {pan, 100.0f, 0.0f, u"0"},
                 {onOff, 1.0f, 1.0f, u"On"},          {onOff, 0.3f, 0.3f, u"Off"},
                 {inverted, 1.0f, 0.0f, u"On"}};
    for (const auto& c : cases) {
        EXPECT_NEAR(c.normalizer.GetNormalizedValue(c.value), c.normalized, 1e-5f);
        EXPECT_EQ(c.normalizer.GetTooltipString(c.normalizer.GetNormalizedValue(c.value)), c.text);
        const auto clone = c.normalizer.Clone();
        EXPECT_EQ(clone->GetTooltipString(c.normalized), c.normalizer.GetTooltipString(c.normalized));
    }
    EXPECT_EQ(gain.GetOriginalValue(gain.GetNormalizedValue(1.0f)), 1.0f) << "0 dB must change no sample";
    EXPECT_EQ(AudioGainParameterNormalizerImp(-300.0f, 96.0f).GetMaxTooltipValue(), 96.0f);
}

TEST(AudioParameterNormalizer, TypedAnglesFindTheirWayBack) {
    const AudioRadAngleParameterNormalizerImp panner(-kPi, kPi), full(0.0f, 2.0f * kPi);
    for (float degrees = -179.0f; degrees <= 180.0f; degrees += 7.0f) {
        for (const auto* normalizer : {&panner, &full}) {
            const float normalized = normalizer->GetNormalizedValueFromTooltipValue(degrees);
            EXPECT_GE(normalized, 0.0f) << degrees;
            EXPECT_LE(normalized, 1.0f) << degrees;
            EXPECT_NEAR(std::remainder(normalizer->GetTooltipValue(normalized) - degrees, 360.0f), 0.0f, 0.1f);
        }
    }
    EXPECT_NEAR(panner.GetNormalizedValueFromTooltipValue(135.0f), 0.125f, 1e-5f);
    EXPECT_NEAR(panner.GetTooltipValue(panner.GetNormalizedValueFromTooltipValue(270.0f)), -90.0f, 1e-3f);
}

}  // namespace
}  // namespace vtb
