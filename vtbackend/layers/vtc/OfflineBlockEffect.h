#pragma once

#include "vtbackend/layers/vtc/ThreadedOfflineComponent.h"

#include <atomic>
#include <utility>

namespace dsp {
class AudioBuffer;
}

namespace vtc {

/// Runs any effect that works in blocks over a region, as an offline one. Its latency is taken off; what still sounds
/// behind the region is kept.
class OfflineBlockEffect : public ThreadedOfflineComponent {
public:
    explicit OfflineBlockEffect(boost::intrusive_ptr<lumaudiofilterhost::AudioFilter> inEffect)
        : mEffect(std::move(inEffect)) {}
    ~OfflineBlockEffect() override { OfflineBlockEffect::Suspend(); }

    vidavad::UTF16String GetID() const override { return mEffect->GetID(); }
    vidavad::UTF16String GetDisplayName() const override { return mEffect->GetDisplayName(); }
    std::uint32_t GetMaxProcessingBlockSize() const override { return mEffect->GetMaxProcessingBlockSize(); }
    std::uint32_t GetParameterCount() const override { return mEffect->GetParameterCount(); }
    float GetParameter(std::uint32_t inIndex) const override { return mEffect->GetParameter(inIndex); }
    void SetParameter(std::uint32_t inIndex, float inValue) override { mEffect->SetParameter(inIndex, inValue); }
    boost::intrusive_ptr<lumaudiofilterhost::AudioFilterParameterInfo> GetParameterInfo(
        std::uint32_t inIndex) const override {
        return mEffect->GetParameterInfo(inIndex);
    }
    void ProcessWithMapping(const float* const* inChannels, float* const* outChannels, std::int32_t inCount,
                            SilentChannels& ioSilent) override {
        mEffect->ProcessWithMapping(inChannels, outChannels, inCount, ioSilent);
    }
    bool SetBusConfiguration(const BusList& inInputs, const BusList& inOutputs) override;  // what the effect takes
    void GetOfflineCompletionText(vidavad::UTF16String& outText) override;  // says when the effect gave no sound
    void Resume() override;
    void Suspend() override;

protected:
    void Render(OfflineIInterface& ioInput, const Outputs& inOutputs, std::int64_t inStart, std::int64_t inLength,
                const std::atomic<bool>& inStop) override;

private:
    void ProcessBlock(std::int64_t inPosition, dsp::AudioBuffer& inInput, dsp::AudioBuffer& outOutput);

    const boost::intrusive_ptr<lumaudiofilterhost::AudioFilter> mEffect;
    std::atomic<bool> mHasFailed{false};  // in the last run
};

}  // namespace vtc
