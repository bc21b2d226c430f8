#include "vtbackend/MixingEngine/components/AudioFadeComponent.h"

#include "vtbackend/core/AudioBuffer.h"
#include "vtbackend/core/SilenceUtils.h"
#include "vtbackend/layers/dsp/Samples.h"
#include "vtbackend/layers/vuridevideraz/Utility.h"
#include "vtbackend/MixingEngine/automation/AudioParameterList.h"

#include <algorithm>

namespace vtb {

namespace {
constexpr std::int64_t kGainsAtOnce = 64;
}

/// The parameters as the render side uses them.
struct AudioFadeComponent::Fade : vidavad::utility::RefCountedObject {
    explicit Fade(const FadeParameters& inParameters)
        : parameters(inParameters), length(static_cast<double>(inParameters.end - inParameters.start)) {}

    bool IsSet() const { return parameters.start != parameters.end; }

    const FadeParameters parameters;
    const double length;
};

AudioFadeComponent::AudioFadeComponent(const zodedezezuriz::AudioFormat& inFormat) : AudioInplaceComponent(inFormat) {
    SetAudioParameterList(AudioParameterList::Create({}));
    ClearFadeParams();
}

AudioFadeComponent::~AudioFadeComponent() = default;

void AudioFadeComponent::SetFadeParams(const FadeParameters& inParameters) {
    mParameters = inParameters;
    InstallFade();
}

FadeParameters AudioFadeComponent::GetFadeParams() const {
    return mParameters;
}

const FadeParameters& AudioFadeComponent::Render_GetFadeParams() const {
    return mFade.Get()->parameters;
}

void AudioFadeComponent::ClearFadeParams() {
    mParameters.start = mParameters.end = mParameters.silenceEnd = 0;
    mParameters.fadeIn = mParameters.logarithmic = true;
    mParameters.type = 0;
    mParameters.curve = 0.0f;
    InstallFade();
}

void AudioFadeComponent::InstallFade() {
    ReplaceForRenderSide(mFade, boost::intrusive_ptr<Fade>(new Fade(mParameters)));
}

bool AudioFadeComponent::ComputeFadeGainAt(std::int64_t inPosition, float& outGain) const {
    const Fade& fade = *mFade.Get();
    if (fade.length <= 0.0) {
        outGain = fade.parameters.fadeIn ? 1.0f : 0.0f;
        return false;
    }
    const double passed = static_cast<double>(inPosition - fade.parameters.start);
    const float x = static_cast<float>((fade.parameters.fadeIn ? passed : fade.length - passed - 1.0) / fade.length);
    if (x < 0.0f || x > 1.0f) {
        outGain = x < 0.0f ? 0.0f : 1.0f;
        return false;
    }
    outGain = fade.parameters.logarithmic ? dsp::CalculateLogFadeValue(x, fade.parameters.curve)
                                          : dsp::CalculateCosineFadeValue(x, fade.parameters.curve);
    return true;
}

void AudioFadeComponent::ProcessInplace(std::int64_t inPosition, AudioBuffer* ioBuffer, std::int64_t inCount,
                                        std::int64_t) {
    if (IsBypassedOrFrozen() || ioBuffer->GetDataSize() == 0) return;
    const Fade& fade = *mFade.Get();
    if (!fade.IsSet()) return;
    const std::int64_t blockEnd = inPosition + inCount;
    const std::int64_t fadeEnd = std::clamp(fade.parameters.end, inPosition, blockEnd);
    float** channels = ioBuffer->GetBufferPtr();
    const std::uint64_t channelCount = ioBuffer->GetChannelCount();  // a mono document is played on more than its own
    for (std::int64_t position = std::max(inPosition, fade.parameters.start); position < fadeEnd;
         position += kGainsAtOnce) {
        float gains[kGainsAtOnce];
        const std::int64_t count = std::min(kGainsAtOnce, fadeEnd - position);
        for (std::int64_t i = 0; i < count; ++i) ComputeFadeGainAt(position + i, gains[i]);
        for (std::size_t c = 0; c < channelCount; ++c)
            vuridevideraz::utility::Mul_InPlace(static_cast<std::size_t>(count), gains,
                                                channels[c] + (position - inPosition));
    }
    const std::int64_t silenceEnd =
        fade.parameters.silenceEnd == 0 ? blockEnd : std::min(fade.parameters.silenceEnd, blockEnd);
    if (!fade.parameters.fadeIn && fadeEnd < silenceEnd)
        SilenceUtils::FillBuffersWithNoise(channels, channelCount, silenceEnd - fadeEnd, fadeEnd - inPosition, false);
}

AudioFadeComponent::Ptr GetActiveFadeComponentAtSampleIndex(const std::vector<AudioFadeComponent::Ptr>& inFades,
                                                            std::int64_t inSample) {
    const auto next =
        std::upper_bound(inFades.begin(), inFades.end(), inSample,
                         [](std::int64_t inIndex, const auto& f) { return inIndex < f->GetFadeParams().start; });
    return next == inFades.begin() ? nullptr : *(next - 1);
}

}  // namespace vtb
