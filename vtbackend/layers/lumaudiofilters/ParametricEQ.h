/// Five bands of second-order sections; flat at first.
#pragma once

#include "vtbackend/layers/lumaudiofilters/AudioFilters.h"

#include <array>
#include <vector>

namespace lumaudiofilters {

// Each band keeps the parameter values its section was computed for, the section itself and a fade
// position in frames. The channels share these, while the filter memory in mStates is separate for
// each channel and band. The flag changesSound selects which end of the fade a band moves towards,
// so a band is settled or fading by comparing its position with that end.
class ParametricEQ : public MultiChannelAudioFilterBase {
public:
    static constexpr std::uint32_t kBandCount = 5;
    enum BandParameter : std::uint32_t { kOn, kType, kFrequency, kGain, kWidth, kParametersPerBand };
    enum BandType { kBell, kLowShelf, kHighShelf, kLowPass, kHighPass, kNotch };
    // Parameters lie band after band, five to a band: kGain of band 2 is 2 * 5 + 3 = 13. Neither
    // argument is range-checked.
    static constexpr std::uint32_t GetIndex(std::uint32_t inBand, BandParameter inParameter) {
        return inBand * kParametersPerBand + inParameter;
    }

    ParametricEQ();
    bool ForgetPast() override;

protected:
    void Reset() override;
    void ProcessChannels(const float* const* inChannels, float* const* outChannels, std::int32_t inCount) override;

private:
    struct Section {
        // With these defaults the output equals the input, as long as the state is zero.
        double b0 = 1.0, b1 = 0.0, b2 = 0.0, a1 = 0.0, a2 = 0.0;
    };
    struct State {
        double z1 = 0.0, z2 = 0.0;
    };
    using BandValues = std::array<float, kParametersPerBand>;
    struct Band {
        BandValues values{};  // for which the section was computed
        bool changesSound = false;
        std::int64_t heard = 0;  // frames of the fade between the sound without the band and that with it
        Section section;
    };

    static bool IsAnotherFilter(const BandValues& inBefore, const BandValues& inNow);
    void UpdateBand(std::uint32_t inBand);
    // The target is mFadeLength with the band and 0 without it.
    bool IsFading(const Band& inBand) const { return inBand.heard != (inBand.changesSound ? mFadeLength : 0); }
    void FadeBand(std::uint32_t inBand, float* const* ioChannels, std::int32_t inCount);
    // Jumps to the targets that IsFading compares with, so no band is fading afterwards.
    void EndFades() {
        for (Band& band : mBands) band.heard = band.changesSound ? mFadeLength : 0;
    }
    template <std::size_t kBands>
    void FilterBands(const std::uint32_t* inBands, float* const* ioChannels, std::int32_t inCount);
    template <std::size_t kBands, std::size_t kLanes>
    void FilterChannels(const std::uint32_t* inBands, std::size_t inFirstChannel, float* const* ioChannels,
                        std::int32_t inCount);
    Section DesignSection(std::uint32_t inBand) const;

    std::int64_t mFadeLength = 0;
    std::array<Band, kBandCount> mBands;
    std::vector<std::array<State, kBandCount>> mStates;  // by channel
};

}  // namespace lumaudiofilters
