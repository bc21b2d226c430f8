/*
 * Converts parameter values between the normalized position of a control, the value in its
 * original unit and the number or text shown in a tooltip. Each class replaces just the steps in
 * which its unit differs: angles turn radians into degrees, switches and pan may mirror the
 * position, and gain goes through decibels and a fader curve. The ways to and from the tooltip
 * must stay counterparts, or a value typed in would not land where it is shown.
 */
#include "vtbackend/MixingEngine/automation/AudioParameterNormalizer.h"

#include "vtbackend/layers/dsp/Decibels.h"
#include "vtbackend/layers/vidavad/Config.h"
#include "vtbackend/layers/vidavad/Text.h"

#include <algorithm>
#include <numbers>

namespace vtb {

using vidavad::UTF16String;
using vidavad::ZString;
using vidavad::utility::kNumberToString_KeepDecimals;
using vidavad::utility::NumberToString;

namespace {

constexpr float kPi = std::numbers::pi_v<float>;
constexpr float kZeroPosition = 0.65f;      // of a fader, where 0 dB lies
// Keeps the logarithm finite: a gain of 0 would otherwise become minus infinity.
constexpr float kLowestGain = 1e-15f;       // -300 dB
// Lies one decibel above that floor, so that rounding cannot keep silence from being recognized.
constexpr float kShownAsSilence = -299.0f;  // dB

float ClampToUnit(float inValue) {
    return std::clamp(inValue, 0.0f, 1.0f);
}

}  // namespace

UTF16String AudioParameterNormalizer::GetTooltipString(float inNormalized) const {
    return NumberToString(inNormalized, 1, 2);
}

AudioParameterNormalizerImp::AudioParameterNormalizerImp(float inMinimum, float inMaximum)
    : mMinimum(inMinimum), mMaximum(inMaximum) {}
void AudioParameterNormalizerImp::SetMinMax(float inMinimum, float inMaximum) {
    mMinimum = inMinimum;
    mMaximum = inMaximum;
}

UTF16String AudioPercentParameterNormalizerImp::GetTooltipString(float inNormalized) const {
    return NumberToString(GetTooltipValue(inNormalized), 1, 1) + GetUnitLabel();
}

float AudioRadAngleParameterNormalizerImp::GetTooltipValue(float inNormalized) const {
    // Moves the zero by a quarter turn: pi/2 shows as 0, pi as 90 and 0 as -90. An angle of -pi
    // gives -270, which the next line wraps to 90.
    float degrees = GetOriginalValue(inNormalized) * 180.0f / kPi - 90.0f;
    if (degrees < -180.0f) degrees += 360.0f;
    // A tiny negative remainder of the arithmetic counts as zero, so that no minus sign is shown
    // before it.
    return degrees > -0.1f && degrees < 0.0f ? 0.0f : degrees;
}
float AudioRadAngleParameterNormalizerImp::GetNormalizedValueFromTooltipValue(float inTooltipValue) const {
    const float degrees = inTooltipValue > 180.0f ? inTooltipValue - 360.0f : inTooltipValue;
    const float angle = (degrees + 90.0f) * kPi / 180.0f;
    // The same direction may lie a full turn away from here inside the range.
    for (const float turned : {angle - 2.0f * kPi, angle + 2.0f * kPi})
        if ((angle < mMinimum || angle > mMaximum) && turned >= mMinimum && turned <= mMaximum)
            return GetNormalizedValue(turned);
    return GetNormalizedValue(angle);
}

float AudioSpreadParameterNormalizerImp::GetTooltipValue(float inNormalized) const {
    // Unlike the angle above, this has no quarter-turn shift and no wrapping: pi shows as 180 and
    // 2 pi as 360.
    return GetOriginalValue(inNormalized) * 180.0f / kPi;
}
float AudioSpreadParameterNormalizerImp::GetNormalizedValueFromTooltipValue(float inTooltipValue) const {
    return GetNormalizedValue(inTooltipValue * kPi / 180.0f);
}
UTF16String AudioSpreadParameterNormalizerImp::GetTooltipString(float inNormalized) const {
    return NumberToString(GetTooltipValue(inNormalized), 1, 1, kNumberToString_KeepDecimals) + GetUnitLabel();
}
UTF16String AudioSpreadParameterNormalizerImp::GetUnitLabel() const {
    return ZString("$$$/Normalizers/DegreeSymbol=#{U+00B0}");
}

float AudioPanParameterNormalizerImp::InvertNormalizedValue(float inNormalized) const {
    // Mirrors the position, so 0.25 becomes 0.75, and the clamp turns 1.2 into 0.
    return ClampToUnit(1.0f - inNormalized);
}

SwitchParameterNormalizer::SwitchParameterNormalizer(UTF16String inHighText, UTF16String inLowText, bool inInvert)
    : AudioPanParameterNormalizerImp(0.0f, 1.0f),
      mHighText(std::move(inHighText)),
      mLowText(std::move(inLowText)),
      mInvert(inInvert) {}
float SwitchParameterNormalizer::InvertNormalizedValue(float inNormalized) const {
    // Only the mirrored value is clamped; without inversion the input is returned as it came.
    return mInvert ? ClampToUnit(1.0f - inNormalized) : inNormalized;
}

namespace {
UTF16String GetSwitchText(bool inOn) {
    return inOn ? ZString("$$$/vtb/MixingEngine/PowerParamNormalizer/On=On")
                : ZString("$$$/vtb/MixingEngine/PowerParamNormalizer/Off=Off");
}
}  // namespace

// The two flags are independent: inLabelsSwapped exchanges the texts, so that high reads Off,
// while inInvert mirrors the value.
OnOffParameterNormalizer::OnOffParameterNormalizer(bool inInvert, bool inLabelsSwapped)
    : SwitchParameterNormalizer(GetSwitchText(!inLabelsSwapped), GetSwitchText(inLabelsSwapped), inInvert),
      mLabelsSwapped(inLabelsSwapped) {}

// The range is in decibels although the original value is a linear gain. The translator gets only
// the maximum and the zero position; the minimum goes to the base class alone.
AudioGainParameterNormalizerImp::AudioGainParameterNormalizerImp(float inMinimumDecibels, float inMaximumDecibels)
    : AudioParameterNormalizerImp(inMinimumDecibels, inMaximumDecibels),
      mTranslator(kZeroPosition, inMaximumDecibels) {}
float AudioGainParameterNormalizerImp::GetNormalizedValue(float inValue) const {
    // A gain of 1 is 0 dB and lands at 0.65. Zero and negative gains are first raised to the
    // floor.
    return mTranslator.GetNormalizedValue(dsp::GainToDecibels(std::max(kLowestGain, inValue)));
}
float AudioGainParameterNormalizerImp::GetOriginalValue(float inNormalized) const {
    return dsp::DecibelsToGain(mTranslator.GetDecibelValue(inNormalized));
}
UTF16String AudioGainParameterNormalizerImp::GetTooltipString(float inNormalized) const {
    const float decibels = GetTooltipValue(inNormalized);
    // Silence raised to the floor is about -300 dB and so shows as minus infinity, not as a
    // number.
    const UTF16String number = decibels <= kShownAsSilence
                                   ? UTF16String(u"-\u221E")
                                   : NumberToString(decibels, 1, 1, kNumberToString_KeepDecimals);
    return number + u" " + GetUnitLabel();
}

}  // namespace vtb
