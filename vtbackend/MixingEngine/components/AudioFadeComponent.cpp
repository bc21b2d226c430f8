#include "vtbackend/MixingEngine/components/AudioFadeComponent.h"

#include "vtbackend/core/AudioBuffer.h"
#include "vtbackend/core/SilenceUtils.h"
#include "vtbackend/layers/dsp/Samples.h"
#include "vtbackend/layers/vuridevideraz/Utility.h"
#include "vtbackend/MixingEngine/automation/AudioParameterList.h"

#include <algorithm>

namespace vtb {

/// One set of parameters as the render side uses it.
struct AudioFadeComponent::Fade : vidavad::utility::RefCountedObject {
    Fade(const FadeParameters& inParameters, std::int64_t inBlockLength)
        : parameters(inParameters),
          start(std::max<std::int64_t>(inParameters.start, 0)),
          length(static_cast<double>(inParameters.end - inParameters.start)),
          gains(IsSet() ? static_cast<std::size_t>(inBlockLength) : 0) {}

    bool IsSet() const { return parameters.start != parameters.end; }

    const FadeParameters parameters;
    const std::int64_t start;
    const double length;       // from the start as given, so a fade that begins before 0 stops on its way
    std::vector<float> gains;  // room for one block
};

AudioFadeComponent::AudioFadeComponent(const zodedezezuriz::AudioFormat& inFormat) : AudioInplaceComponent(inFormat) {
    const boost::intrusive_ptr<AudioParameterList> parameters(new AudioParameterList);
    parameters->Init(0);
    SetAudioParameterList(parameters);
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

void AudioFadeComponent::ClearFadeParams() {
    mParameters.start = mParameters.end = 0;
    mParameters.fadeIn = mParameters.logarithmic = true;
    mParameters.type = 0;
    mParameters.curve = 0.0f;
    InstallFade();
}

void AudioFadeComponent::InstallFade() {
    ReplaceForRenderSide(mFade, boost::intrusive_ptr<Fade>(new Fade(mParameters, GetProcSize())));
}

void AudioFadeComponent::SetProcSize(std::int64_t inSamples) {
    const bool changes = inSamples != GetProcSize();
    AudioComponent::SetProcSize(inSamples);
    if (changes) InstallFade();
}

bool AudioFadeComponent::ComputeFadeGainAt(std::int64_t inPosition, float& outGain) const {
    const Fade& fade = *mFade.Get();
    if (fade.length <= 0.0) {
        outGain = fade.parameters.fadeIn ? 1.0f : 0.0f;
        return false;
    }
    const double passed = static_cast<double>(inPosition - fade.start);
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
    Fade& fade = *mFade.Get();
    if (!fade.IsSet()) return;
    const std::int64_t blockEnd = inPosition + inCount;
    if (blockEnd <= fade.start || inPosition >= fade.parameters.end) {
        const bool isOver = !fade.parameters.fadeIn && fade.parameters.end <= inPosition;
        if (isOver) Silence(*ioBuffer, inCount);
        return;
    }
    float** channels = ioBuffer->GetBufferPtr();
    const std::int64_t room = static_cast<std::int64_t>(fade.gains.size());
    std::int64_t position = std::max(inPosition, fade.start);
    while (position < blockEnd && room > 0) {
        const std::int64_t count = std::min(room, blockEnd - position);
        for (std::int64_t i = 0; i < count; ++i)
            ComputeFadeGainAt(position + i, fade.gains[static_cast<std::size_t>(i)]);
        for (std::size_t c = 0; c < Render_GetChannelCountIn(*ioBuffer); ++c)
            vuridevideraz::utility::Mul_InPlace(static_cast<std::size_t>(count), fade.gains.data(),
                                                channels[c] + (position - inPosition));
        position += count;
    }
}

void AudioFadeComponent::Silence(AudioBuffer& ioBuffer, std::int64_t inCount) const {
    SilenceUtils::FillBuffersWithNoise(ioBuffer.GetBufferPtr(), Render_GetChannelCountIn(ioBuffer), inCount, 0, false);
}

AudioFadeComponent::Ptr GetActiveFadeComponentAtSampleIndex(const std::vector<AudioFadeComponent::Ptr>& inFades,
                                                            std::int64_t inSample) {
    const auto next =
        std::upper_bound(inFades.begin(), inFades.end(), inSample,
                         [](std::int64_t inIndex, const auto& f) { return inIndex < f->GetFadeParams().start; });
    return next == inFades.begin() ? nullptr : *(next - 1);
}

}  // namespace vtb
