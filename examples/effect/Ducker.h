/// An effect of one's own: music becomes softer while somebody speaks. The voice comes by the side chain, and the music
/// waits a moment for it, so that it is soft already when a word begins.
#pragma once

#include "vtbackend/layers/dsp/Decibels.h"
#include "vtbackend/layers/lumaudiofilterhost/AudioFilterFactory.h"
#include "vtbackend/layers/lumaudiofilterhost/DelayLine.h"
#include "vtbackend/layers/lumaudiofilters/EffectParameter.h"

#include <array>
#include <atomic>
#include <cmath>

class Ducker : public lumaudiofilterhost::AudioFilter {
public:
    static constexpr const char16_t* kID = u"Example.Ducker";
    /// Before a session is opened: racks make their effects by the id, and so do copies and mixdowns.
    static void Register() {
        lumaudiofilterhost::AudioFilterFactory::GetInstance().Register(
            kID, u"Ducker", [] { return boost::intrusive_ptr<AudioFilter>(new Ducker); });
    }

    Ducker() { SetSideChainTargetBus({zodedezezuriz::CreateMonoChannelLayout(), kBusType_SideChain}); }
    vidavad::UTF16String GetID() const override { return kID; }
    vidavad::UTF16String GetDisplayName() const override { return u"Ducker"; }

    // Two parameters. The engine automates and stores them; their values go from 0 to 1.
    std::uint32_t GetParameterCount() const override { return static_cast<std::uint32_t>(mValues.size()); }
    float GetParameter(std::uint32_t inIndex) const override { return mValues[inIndex]; }
    void SetParameter(std::uint32_t inIndex, float inValue) override { mValues[inIndex] = inValue; }
    boost::intrusive_ptr<lumaudiofilterhost::AudioFilterParameterInfo> GetParameterInfo(
        std::uint32_t inIndex) const override {
        return inIndex < mInfos.size() ? mInfos[inIndex] : nullptr;
    }

    bool CanUseSideChaining() const override { return true; }
    std::int64_t GetInitialDelay() const override { return std::llround(0.02f * GetSampleRate()); }

    /// Rate, channels and the longest block are known by now, and memory may be taken.
    void Resume() override {
        mChannels = GetNumberOfInputChannels();
        mHasVoice = GetSideChainTargetBusChannelCount() > 0;
        mMusic = new lumaudiofilterhost::DelayLine(GetBlockSize(), GetInitialDelay(), mChannels);
        mSpeed = 1.0f / (0.005f * GetSampleRate());
        AudioFilter::Resume();
    }
    void ProcessWithMapping(const float* const* inChannels, float* const* outChannels, std::int32_t inCount,
                            SilentChannels&) override {
        const float threshold = dsp::DecibelsToGain(mInfos[0]->GetDisplayValue(mValues[0]));
        const float soft = dsp::DecibelsToGain(mInfos[1]->GetDisplayValue(mValues[1]));
        mMusic->WriteData(inChannels, inCount);
        float** const music = mMusic->GetDelayedOutput(inCount);
        for (std::int32_t i = 0; i < inCount; ++i) {
            const float voice = mHasVoice ? std::fabs(inChannels[mChannels][i]) : 0.0f;  // behind the music's channels
            mVoice = std::max(voice, mVoice * (1.0f - 0.02f * mSpeed));
            mGain += ((mVoice > threshold ? soft : 1.0f) - mGain) * mSpeed;
            for (std::uint32_t c = 0; c < mChannels; ++c) outChannels[c][i] = music[c][i] * mGain;
        }
    }

private:
    using Parameter = lumaudiofilters::EffectParameter;
    const std::array<boost::intrusive_ptr<Parameter>, 2> mInfos{
        new Parameter(u"Threshold", u"dB", -60.0f, 0.0f, -40.0f), new Parameter(u"Music", u"dB", -48.0f, 0.0f, -12.0f)};
    std::array<std::atomic<float>, 2> mValues{mInfos[0]->GetDefault(), mInfos[1]->GetDefault()};
    boost::intrusive_ptr<lumaudiofilterhost::DelayLine> mMusic;
    std::uint32_t mChannels = 0;
    bool mHasVoice = false;
    float mSpeed = 0.0f, mVoice = 0.0f, mGain = 1.0f;
};
