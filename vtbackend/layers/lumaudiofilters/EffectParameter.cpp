/*
 * Converts a parameter between its normalized value from 0 to 1 and the number or text that is
 * shown for it. Both constructors set the range first and then store the default through
 * GetNormalizedValue, which reads that range and scale. GetText goes through GetDisplayValue, so
 * text and number agree.
 */
#include "vtbackend/layers/lumaudiofilters/EffectParameter.h"

#include "vtbackend/layers/vidavad/Text.h"

#include <algorithm>
#include <cmath>

namespace lumaudiofilters {

EffectParameter::EffectParameter(vidavad::UTF16String inName, vidavad::UTF16String inUnit, float inMinimum,
                                 float inMaximum, float inDefault, Scale inScale, std::uint32_t inDecimals)
    : mName(std::move(inName)),
      mUnit(std::move(inUnit)),
      mMinimum(inMinimum),
      mMaximum(inMaximum),
      mScale(inScale),
      mDecimals(inDecimals) {
    mDefault = EffectParameter::GetNormalizedValue(inDefault);
}

// The largest value is the last index. It is read from inChoices before the move, because the
// class declares mMaximum ahead of mChoices.
EffectParameter::EffectParameter(vidavad::UTF16String inName, std::vector<vidavad::UTF16String> inChoices,
                                 std::uint32_t inDefault)
    : mName(std::move(inName)),
      mMinimum(0.0f),
      mMaximum(static_cast<float>(inChoices.size() - 1)),
      mChoices(std::move(inChoices)) {
    mDefault = EffectParameter::GetNormalizedValue(static_cast<float>(inDefault));
}

float EffectParameter::GetDisplayValue(float inNormalized) const {
    if (!mChoices.empty()) return std::round(inNormalized * mMaximum);
    // From 20 to 20000 Hz, 0.5 gives 20 * 1000^0.5, about 632 Hz. The minimum has to be above 0.
    if (mScale == kLogarithmic) return mMinimum * std::pow(mMaximum / mMinimum, inNormalized);
    return mMinimum + inNormalized * (mMaximum - mMinimum);
}

float EffectParameter::GetNormalizedValue(float inDisplay) const {
    const float value = std::clamp(inDisplay, mMinimum, mMaximum);
    if (mScale == kLogarithmic) return std::log(value / mMinimum) / std::log(mMaximum / mMinimum);
    return (value - mMinimum) / (mMaximum - mMinimum);
}

vidavad::UTF16String EffectParameter::GetText(float inNormalized) const {
    // Held within 0 to 1 so that the rounded index stays inside mChoices.
    const float value = GetDisplayValue(inNormalized > 0.0f ? std::min(inNormalized, 1.0f) : 0.0f);  // NaN gives 0
    if (!mChoices.empty()) return mChoices[static_cast<std::size_t>(value)];
    return vidavad::utility::NumberToString(value, 1, mDecimals, vidavad::utility::kNumberToString_KeepDecimals);
}

}  // namespace lumaudiofilters
