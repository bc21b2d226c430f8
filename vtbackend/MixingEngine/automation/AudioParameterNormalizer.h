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
    using Ptr = boost::intrusive_ptr<AudioParameterNormalizer>;

    virtual float GetNormalizedValue(float) const { return 0.0f; }
    virtual float GetOriginalValue(float) const { return 0.0f; }
    virtual float GetTooltipValue(float) const { return 0.0f; }
    virtual float GetNormalizedValueFromTooltipValue(float) const { return 0.0f; }
    virtual bool SupportsStringForArbitraryValues() const { return true; }
    virtual vidavad::UTF16String GetTooltipString(float inNormalized) const;
    virtual vidavad::UTF16String GetUnitLabel() const { return {}; }
    virtual Ptr Clone() const { return new AudioParameterNormalizer; }
};

/// A normalizer over a range in the parameter's own unit.
class AudioParameterNormalizerImp : public AudioParameterNormalizer {
public:
    AudioParameterNormalizerImp(float inMinimum, float inMaximum);
    float GetTooltipValue(float inNormalized) const override { return GetOriginalValue(inNormalized); }
    float GetNormalizedValueFromTooltipValue(float inTooltipValue) const override {
        return GetNormalizedValue(inTooltipValue);
    }
    Ptr Clone() const override { return new AudioParameterNormalizerImp(*this); }
    virtual void SetMinMax(float inMinimum, float inMaximum);
    virtual float GetMinTooltipValue() const { return GetTooltipValue(GetNormalizedValue(mMinimum)); }
    virtual float GetMaxTooltipValue() const { return GetTooltipValue(GetNormalizedValue(mMaximum)); }

protected:
    float mMinimum;
    float mMaximum;
};

/// Straight line over the range. Values outside it give results outside 0 to 1.
class AudioLinearParameterNormalizerImp : public AudioParameterNormalizerImp {
public:
    using AudioParameterNormalizerImp::AudioParameterNormalizerImp;
    float GetNormalizedValue(float inValue) const override { return (inValue - mMinimum) / (mMaximum - mMinimum); }
    float GetOriginalValue(float inNormalized) const override {
        return mMinimum + inNormalized * (mMaximum - mMinimum);
    }
    Ptr Clone() const override { return new AudioLinearParameterNormalizerImp(*this); }
};

/// A fraction, shown in percent.
class AudioPercentParameterNormalizerImp : public AudioLinearParameterNormalizerImp {
public:
    using AudioLinearParameterNormalizerImp::AudioLinearParameterNormalizerImp;
    float GetTooltipValue(float inNormalized) const override { return GetOriginalValue(inNormalized) * 100.0f; }
    float GetNormalizedValueFromTooltipValue(float inTooltipValue) const override {
        return GetNormalizedValue(inTooltipValue / 100.0f);
    }
    vidavad::UTF16String GetTooltipString(float inNormalized) const override;
    vidavad::UTF16String GetUnitLabel() const override { return u"%"; }
    Ptr Clone() const override { return new AudioPercentParameterNormalizerImp(*this); }
};

/// An opening angle in radians, shown in degrees.
class AudioSpreadParameterNormalizerImp : public AudioLinearParameterNormalizerImp {
public:
    using AudioLinearParameterNormalizerImp::AudioLinearParameterNormalizerImp;
    float GetTooltipValue(float inNormalized) const override;
    float GetNormalizedValueFromTooltipValue(float inTooltipValue) const override;
    vidavad::UTF16String GetTooltipString(float inNormalized) const override;
    vidavad::UTF16String GetUnitLabel() const override;
    Ptr Clone() const override { return new AudioSpreadParameterNormalizerImp(*this); }
};

/// A direction, with 0 in front: pi/2 shows as 0, 0 as -90.
class AudioRadAngleParameterNormalizerImp : public AudioSpreadParameterNormalizerImp {
public:
    using AudioSpreadParameterNormalizerImp::AudioSpreadParameterNormalizerImp;
    float GetTooltipValue(float inNormalized) const override;
    float GetNormalizedValueFromTooltipValue(float inTooltipValue) const override;
    Ptr Clone() const override { return new AudioRadAngleParameterNormalizerImp(*this); }
    float GetMinTooltipValue() const override { return -180.0f; }
    float GetMaxTooltipValue() const override { return 180.0f; }
};

/// A pan position. Stored backwards: the left end of the range is 1.
class AudioPanParameterNormalizerImp : public AudioLinearParameterNormalizerImp {
public:
    using AudioLinearParameterNormalizerImp::AudioLinearParameterNormalizerImp;
    float GetNormalizedValue(float inValue) const override {
        return InvertNormalizedValue(AudioLinearParameterNormalizerImp::GetNormalizedValue(inValue));
    }
    float GetOriginalValue(float inNormalized) const override {
        return AudioLinearParameterNormalizerImp::GetOriginalValue(InvertNormalizedValue(inNormalized));
    }
    Ptr Clone() const override { return new AudioPanParameterNormalizerImp(*this); }

protected:
    virtual float InvertNormalizedValue(float inNormalized) const;
};

/// Two states, each with its text.
class SwitchParameterNormalizer : public AudioPanParameterNormalizerImp {
public:
    SwitchParameterNormalizer(vidavad::UTF16String inHighText, vidavad::UTF16String inLowText, bool inInvert);
    vidavad::UTF16String GetTooltipString(float inNormalized) const override {
        return InvertNormalizedValue(inNormalized) >= 0.5f ? mHighText : mLowText;
    }
    Ptr Clone() const override { return new SwitchParameterNormalizer(mHighText, mLowText, mInvert); }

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
    Ptr Clone() const override { return new OnOffParameterNormalizer(IsInverted(), mLabelsSwapped); }

private:
    bool mLabelsSwapped;
};

/// A linear gain along the fader law, shown in decibels. The range is given in decibels.
class AudioGainParameterNormalizerImp : public AudioParameterNormalizerImp {
public:
    AudioGainParameterNormalizerImp(float inMinimumDecibels, float inMaximumDecibels);
    float GetNormalizedValue(float inValue) const override;
    float GetOriginalValue(float inNormalized) const override;
    float GetTooltipValue(float inNormalized) const override { return mTranslator.GetDecibelValue(inNormalized); }
    float GetNormalizedValueFromTooltipValue(float inTooltipValue) const override {
        return GetNormalizedValueFromDecibelValue(inTooltipValue);
    }
    vidavad::UTF16String GetTooltipString(float inNormalized) const override;
    vidavad::UTF16String GetUnitLabel() const override { return u"dB"; }
    Ptr Clone() const override { return new AudioGainParameterNormalizerImp(*this); }
    virtual float GetNormalizedValueFromDecibelValue(float inDecibels) const {
        return mTranslator.GetNormalizedValue(inDecibels);
    }
    float GetMinTooltipValue() const override { return mMinimum; }
    float GetMaxTooltipValue() const override { return mMaximum; }

private:
    vidavad::utility::FaderTranslator<float> mTranslator;
};

}  // namespace vtb
