/// Stands in for an effect that is not installed or not awake, and gives its state back to it.
#pragma once

#include "vtbackend/layers/lumaudiofilterhost/AudioFilter.h"

#include <atomic>
#include <cstdint>
#include <vector>

namespace lumaudiofilterhost {

/// Keeps everything an effect is set to and passes audio through. The form made from an id alone, for an effect that is
/// not installed, has no buses: a rack saves it unchanged and leaves it out of the graph. Its channel maps are kept as
/// they were saved, since nobody knows what they must fit.
class AudioFilterProxy : public AudioFilter {
public:
    explicit AudioFilterProxy(const boost::intrusive_ptr<AudioFilter>& inEffect);
    AudioFilterProxy(const vidavad::UTF16String& inID, const vidavad::UTF16String& inDisplayName,
                     std::uint32_t inParameterCount, bool inHasChunk);
    boost::intrusive_ptr<AudioFilter> CreateAudioFilterFromZombieState();  // null: still not there
    bool IsProxy() const override { return true; }
    vidavad::UTF16String GetID() const override { return mID; }
    vidavad::UTF16String GetDisplayName() const override { return mDisplayName; }
    void ProcessWithMapping(const float* const*, float* const*, std::int32_t, SilentChannels&) override;  // copies
    bool ForgetPast() override { return true; }

    void SetAudioFilterHost(IAudioFilterHost* inHost) override { mHost = inHost; }
    std::uint32_t GetParameterCount() const override { return static_cast<std::uint32_t>(mParameters.size()); }
    float GetParameter(std::uint32_t) const override;
    void SetParameter(std::uint32_t, float) override;
    boost::intrusive_ptr<AudioFilterParameterInfo> GetParameterInfo(std::uint32_t) const override;
    void SetParameterIsAutomated(std::uint32_t, bool) override;
    void SaveSettings(PresetData&) const override;
    bool LoadSettings(const PresetData&) override;
    bool SetBusConfiguration(const BusList& inInputs, const BusList& inOutputs) override;
    bool CanUseSideChaining() const override { return mCanUseSideChaining; }
    bool IsChannelMapDefault(int inDirection) const override;
    bool SaveChannelMapSettings(vidavad::proplist::PropList&) const override;
    bool LoadChannelMapSettings(const vidavad::proplist::PropList&, bool inNotify) override;

private:
    struct Parameter {
        std::atomic<float> value{0.0f};
        std::atomic<bool> changed{false};  // since the settings were saved or loaded
        std::atomic<bool> automated{false};
        boost::intrusive_ptr<AudioFilterParameterInfo> info;
    };

    void TakeOverState(const AudioFilter& inEffect);

    vidavad::UTF16String mID;
    vidavad::UTF16String mDisplayName;
    IAudioFilterHost* mHost = nullptr;
    std::vector<Parameter> mParameters;
    vidavad::proplist::PropList mSettings;          // as given by the effect or a preset
    vidavad::proplist::PropList mSavedChannelMaps;  // only without buses
    std::atomic<std::uint32_t> mPassedChannels{0};
    bool mHasBuses;
    bool mCanUseSideChaining = false;
};

}  // namespace lumaudiofilterhost
