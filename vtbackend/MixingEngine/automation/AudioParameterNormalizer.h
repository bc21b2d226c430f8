#pragma once

#include "vtbackend/layers/vidavad/FaderTranslator.h"
#include "vtbackend/layers/vidavad/RefCounting.h"
#include "vtbackend/layers/vidavad/Types.h"

#include <boost/smart_ptr/intrusive_ptr.hpp>

namespace vtb {

/// Maps a parameter's value in its own unit to the control range 0 to 1, in which values and keyframes are stored, and
/// back; gives the value, text and unit that the user sees. Immutable once it serves a parameter: any thread may ask.
class AudioParameterNormalizer : public vidavad::utility::RefCountedObject {
public:
    virtual float GetNormalizedValue(float inValue) const;
    virtual float GetOriginalValue(float inNormalized) const;
    virtual float GetTooltipValue(float inNormalized) const;
    virtual float GetNormalizedValueFromTooltipValue(float inTooltipValue) const;
    virtual bool SupportsStringForArbitraryValues() const;
    virtual vidavad::UTF16String GetTooltipString(float inNormalized) const;
    virtual vidavad::UTF16String GetUnitLabel() const;
    virtual boost::intrusive_ptr<AudioParameterNormalizer> Clone() const;
};

/// A normalizer over a range in the parameter's own unit.
class AudioParameterNormalizerImp : public AudioParameterNormalizer {
public:
    AudioParameterNormalizerImp(float inMinimum, float inMaximum);
    float GetTooltipValue(float inNormalized) const override;
    float GetNormalizedValueFromTooltipValue(float inTooltipValue) const override;
    boost::intrusive_ptr<AudioParameterNormalizer> Clone() const override;
    virtual void SetMinMax(float inMinimum, float inMaximum);
    virtual float GetMinTooltipValue() const;
    virtual float GetMaxTooltipValue() const;

protected:
    float mMinimum;
    float mMaximum;
};

/// Straight line over the range. Values outside it give results outside 0 to 1.
class AudioLinearParameterNormalizerImp : public AudioParameterNormalizerImp {
public:
    using AudioParameterNormalizerImp::AudioParameterNormalizerImp;
    float GetNormalizedValue(float inValue) const override;
    float GetOriginalValue(float inNormalized) const override;
    boost::intrusive_ptr<AudioParameterNormalizer> Clone() const override;
};

/// A fraction, shown in percent.
class AudioPercentParameterNormalizerImp : public AudioLinearParameterNormalizerImp {
public:
    using AudioLinearParameterNormalizerImp::AudioLinearParameterNormalizerImp;
    float GetTooltipValue(float inNormalized) const override;
    float GetNormalizedValueFromTooltipValue(float inTooltipValue) const override;
    vidavad::UTF16String GetTooltipString(float inNormalized) const override;
    vidavad::UTF16String GetUnitLabel() const override;
    boost::intrusive_ptr<AudioParameterNormalizer> Clone() const override;
};

/// An opening angle in radians, shown in degrees.
class AudioSpreadParameterNormalizerImp : public AudioLinearParameterNormalizerImp {
public:
    using AudioLinearParameterNormalizerImp::AudioLinearParameterNormalizerImp;
    float GetTooltipValue(float inNormalized) const override;
    float GetNormalizedValueFromTooltipValue(float inTooltipValue) const override;
    vidavad::UTF16String GetTooltipString(float inNormalized) const override;
    vidavad::UTF16String GetUnitLabel() const override;
    boost::intrusive_ptr<AudioParameterNormalizer> Clone() const override;
};

/// A direction, with 0 in front: pi/2 shows as 0, 0 as -90.
class AudioRadAngleParameterNormalizerImp : public AudioSpreadParameterNormalizerImp {
public:
    using AudioSpreadParameterNormalizerImp::AudioSpreadParameterNormalizerImp;
    float GetTooltipValue(float inNormalized) const override;
    float GetNormalizedValueFromTooltipValue(float inTooltipValue) const override;
    boost::intrusive_ptr<AudioParameterNormalizer> Clone() const override;
    float GetMinTooltipValue() const override;
    float GetMaxTooltipValue() const override;
};

/// A pan position. Stored backwards: the left end of the range is 1.
class AudioPanParameterNormalizerImp : public AudioLinearParameterNormalizerImp {
public:
    using AudioLinearParameterNormalizerImp::AudioLinearParameterNormalizerImp;
    float GetNormalizedValue(float inValue) const override;
    float GetOriginalValue(float inNormalized) const override;
    boost::intrusive_ptr<AudioParameterNormalizer> Clone() const override;

protected:
    virtual float InvertNormalizedValue(float inNormalized) const;
};

/// Two states, each with its text.
class SwitchParameterNormalizer : public AudioPanParameterNormalizerImp {
public:
    SwitchParameterNormalizer(vidavad::UTF16String inHighText, vidavad::UTF16String inLowText, bool inInvert);
    vidavad::UTF16String GetTooltipString(float inNormalized) const override;
    boost::intrusive_ptr<AudioParameterNormalizer> Clone() const override;

protected:
    float InvertNormalizedValue(float inNormalized) const override;
    bool IsInverted() const { return mInvert; }

private:
    vidavad::UTF16String mHighText;
    vidavad::UTF16String mLowText;
    bool mInvert;
};

class OnOffParameterNormalizer : public SwitchParameterNormalizer {
public:
    explicit OnOffParameterNormalizer(bool inInvert, bool inLabelsSwapped = false);
    boost::intrusive_ptr<AudioParameterNormalizer> Clone() const override;

private:
    bool mLabelsSwapped;
};

/// A linear gain along the fader law, shown in decibels. The range is given in decibels.
class AudioGainParameterNormalizerImp : public AudioParameterNormalizerImp {
public:
    AudioGainParameterNormalizerImp(float inMinimumDecibels, float inMaximumDecibels);
    float GetNormalizedValue(float inValue) const override;
    float GetOriginalValue(float inNormalized) const override;
    float GetTooltipValue(float inNormalized) const override;
    float GetNormalizedValueFromTooltipValue(float inTooltipValue) const override;
    vidavad::UTF16String GetTooltipString(float inNormalized) const override;
    vidavad::UTF16String GetUnitLabel() const override;
    boost::intrusive_ptr<AudioParameterNormalizer> Clone() const override;
    virtual float GetNormalizedValueFromDecibelValue(float inDecibels) const;
    float GetMinTooltipValue() const override { return mMinimum; }
    float GetMaxTooltipValue() const override { return mMaximum; }

private:
    vidavad::utility::FaderTranslator<float> mTranslator;
};

}  // namespace vtb
