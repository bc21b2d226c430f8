/// One gain for each channel.
#pragma once

#include "vtbackend/layers/lumaudiofilters/AudioFilters.h"

#include <vector>

namespace lumaudiofilters {

/// Parameter kFirstGain + c is the gain of channel c, from -96 to 48 dB. At 0 dB samples pass unchanged.
class Amplify : public MultiChannelAudioFilterBase {
public:
    static constexpr std::uint32_t kFirstGain = 2;

    Amplify();
    bool SetBusConfiguration(const BusList& inInputs, const BusList& inOutputs) override;
    bool ForgetPast() override;

protected:
    void Reset() override;
    void ProcessChannels(const float* const* inChannels, float* const* outChannels, std::int32_t inCount) override;

private:
    void DescribeParameters();
    float GetGain(std::uint32_t inChannel) const;

    std::vector<float> mGains;  // reached at the end of the last block
};

}  // namespace lumaudiofilters
