/// How one parameter of a built-in effect is named, scaled and shown.
#pragma once

#include "vtbackend/layers/lumaudiofilterhost/AudioFilter.h"

#include <vector>

namespace lumaudiofilters {

// Describes either a number with a range or a list of choices; a non-empty mChoices marks the
// second kind and makes the display value an index. The setters for hidden and not automatable
// work one way, as they can clear their flag but not set it again.
class EffectParameter : public lumaudiofilterhost::AudioFilterParameterInfo {
public:
    enum Scale { kLinear, kLogarithmic };

    /// A number with a unit.
    EffectParameter(vidavad::UTF16String inName, vidavad::UTF16String inUnit, float inMinimum, float inMaximum,
                    float inDefault, Scale inScale = kLinear, std::uint32_t inDecimals = 1);
    /// One of several texts.
    EffectParameter(vidavad::UTF16String inName, std::vector<vidavad::UTF16String> inChoices, std::uint32_t inDefault);

    void SetHidden() { mExposed = false; }
    void SetNotAutomatable() { mAutomatable = false; }
    float GetDefault() const { return mDefault; }  // normalized

    vidavad::UTF16String GetName() const override { return mName; }
    vidavad::UTF16String GetLabel() const override { return mUnit; }
    bool IsExposed() const override { return mExposed; }
    bool IsAutomatable() const override { return mAutomatable; }
    float GetDisplayValue(float inNormalized) const override;
    float GetNormalizedValue(float inDisplay) const override;
    // False for choices, although GetText returns their text too.
    bool SupportsText() const override { return mChoices.empty(); }
    vidavad::UTF16String GetText(float inNormalized) const override;

private:
    vidavad::UTF16String mName, mUnit;
    // In display units; for choices 0 and the last index, so six texts give 0 to 5.
    float mMinimum, mMaximum;
    // Normalized; set in the constructor bodies, once range and scale are in place.
    float mDefault = 0.0f;
    Scale mScale = kLinear;
    std::uint32_t mDecimals = 0;
    std::vector<vidavad::UTF16String> mChoices;
    bool mExposed = true;
    bool mAutomatable = true;
};

}  // namespace lumaudiofilters
