/*
 * Sends the sound through a chain of second-order filters, one per band, each fed by the one
 * before. ProcessChannels takes over the parameters once per block: UpdateBand compares them with
 * those last used and designs a new section only where something changed. Steady bands run in
 * pairs through FilterBands and FilterChannels, while a band that comes or goes is mixed in or out
 * alone by FadeBand. mStates carries the memory of each channel and band from block to block, and
 * Reset has to size it before the first one.
 */
#include "vtbackend/layers/lumaudiofilters/ParametricEQ.h"

#include "vtbackend/layers/lumaudiofilters/EffectParameter.h"
#include "vtbackend/layers/vidavad/Config.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <numbers>

namespace lumaudiofilters {

using vidavad::ZString;

namespace {

constexpr float kMaximumGain = 24.0f;       // dB, either way
constexpr float kAudibleGain = 0.001f;      // dB; a band below it is left out, so that a flat equalizer changes nothing
// At half the rate sin(w) would be 0 and above it negative, and the filter would ring on or grow.
// 20000 Hz at a rate of 32000 thus becomes 15680 Hz.
constexpr double kHighestFrequency = 0.49;  // of the sample rate
constexpr double kFadeSeconds = 0.02;       // of a band that is switched on or off while sound plays
constexpr double kSilence = 1e-30;          // what rings on below it is dropped before it gets slow to compute with

/// Differs from any value, so that a band is computed anew.
constexpr float kUnknown = std::numeric_limits<float>::quiet_NaN();

struct BandDefault {
    ParametricEQ::BandType type;
    float frequency;
};
// Indexed by band. All of these types have a gain, which starts at 0 dB, so the bands are switched
// on but change nothing yet.
constexpr BandDefault kDefaults[ParametricEQ::kBandCount] = {{ParametricEQ::kLowShelf, 80.0f},
                                                             {ParametricEQ::kBell, 250.0f},
                                                             {ParametricEQ::kBell, 1000.0f},
                                                             {ParametricEQ::kBell, 4000.0f},
                                                             {ParametricEQ::kHighShelf, 12000.0f}};

}  // namespace

ParametricEQ::ParametricEQ()
    : MultiChannelAudioFilterBase(kParametricEQID,
                                  ZString("$$$/lumaudiofilters/ParametricEQ/Name=Parametric Equalizer")) {
    const std::vector<vidavad::UTF16String> switchTexts = {ZString("$$$/lumaudiofilters/Off=Off"),
                                                           ZString("$$$/lumaudiofilters/On=On")};
    // Has to follow the order of BandType, since the index of the choice is cast to it.
    const std::vector<vidavad::UTF16String> typeTexts = {
        ZString("$$$/lumaudiofilters/ParametricEQ/Bell=Bell"),
        ZString("$$$/lumaudiofilters/ParametricEQ/LowShelf=Low Shelf"),
        ZString("$$$/lumaudiofilters/ParametricEQ/HighShelf=High Shelf"),
        ZString("$$$/lumaudiofilters/ParametricEQ/LowPass=Low Pass"),
        ZString("$$$/lumaudiofilters/ParametricEQ/HighPass=High Pass"),
        ZString("$$$/lumaudiofilters/ParametricEQ/Notch=Notch")};
    std::vector<boost::intrusive_ptr<EffectParameter>> infos;
    // Within a band the order has to match kOn, kType, kFrequency, kGain and kWidth, because
    // UpdateBand reads parameter i at inBand * kParametersPerBand + i.
    for (std::uint32_t band = 0; band < kBandCount; ++band) {
        const auto number = vidavad::utility::NumberToString(band + 1);
        const BandDefault& values = kDefaults[band];
        infos.emplace_back(
            new EffectParameter(ZString("$$$/lumaudiofilters/ParametricEQ/Band=Band @0", number), switchTexts, 1));
        infos.emplace_back(new EffectParameter(ZString("$$$/lumaudiofilters/ParametricEQ/Type=Type @0", number),
                                               typeTexts, values.type));
        infos.emplace_back(
            new EffectParameter(ZString("$$$/lumaudiofilters/ParametricEQ/Frequency=Frequency @0", number), u"Hz",
                                20.0f, 20000.0f, values.frequency, EffectParameter::kLogarithmic, 0));
        infos.emplace_back(new EffectParameter(ZString("$$$/lumaudiofilters/ParametricEQ/Gain=Gain @0", number), u"dB",
                                               -kMaximumGain, kMaximumGain, 0.0f));
        infos.emplace_back(new EffectParameter(ZString("$$$/lumaudiofilters/ParametricEQ/Width=Q @0", number), u"",
                                               0.1f, 10.0f, 1.0f, EffectParameter::kLogarithmic));
    }
    SetParameterInfos(infos);
}

void ParametricEQ::Reset() {
    mStates.assign(GetChannelCount(), {});
    for (std::uint32_t band = 0; band < kBandCount; ++band) {
        // A new sample rate leaves the values equal, so one is made unknown to force a new design.
        // With heard at 0, UpdateBand then takes them over at once instead of waiting for a
        // fade-out.
        mBands[band].values[kOn] = kUnknown;
        mBands[band].heard = 0;
        UpdateBand(band);
    }
    mFadeLength = std::llround(kFadeSeconds * GetSampleRate());
    EndFades();
}

/// And not one with its knobs turned a little.
bool ParametricEQ::IsAnotherFilter(const BandValues& inBefore, const BandValues& inNow) {
    constexpr float kLeap = 0.1f;  // of the whole range of frequencies, an octave
    return inBefore[kType] != inNow[kType] || std::fabs(inBefore[kFrequency] - inNow[kFrequency]) > kLeap;
}

// A band turned from bell to notch while it is heard needs more than one block: first it is marked
// as leaving and FadeBand runs the old section down to heard 0, then the new values are taken over
// and the band fades in.
void ParametricEQ::UpdateBand(std::uint32_t inBand) {
    Band& band = mBands[inBand];
    BandValues values;
    for (std::uint32_t i = 0; i < kParametersPerBand; ++i) values[i] = GetParameter(inBand * kParametersPerBand + i);
    if (values == band.values) return;
    if (band.heard > 0 && IsAnotherFilter(band.values, values)) {  // it comes when this one is faded out
        band.changesSound = false;
        // The old type and frequency stay for IsAnotherFilter, so a knob that is turned back
        // during the fade brings the filter back from where it is.
        band.values[kOn] = kUnknown;
        return;
    }
    band.values = values;

    const auto type = static_cast<BandType>(GetDisplayValue(GetIndex(inBand, kType)));
    const bool hasGain = type == kBell || type == kLowShelf || type == kHighShelf;
    // A bell or shelf at 0 dB passes the sound as it is; the other types have no gain and count
    // whenever they are switched on.
    band.changesSound = GetDisplayValue(GetIndex(inBand, kOn)) > 0.5f &&
                        (!hasGain || std::fabs(GetDisplayValue(GetIndex(inBand, kGain))) > kAudibleGain);
    // A band that goes silent keeps its last section, which FadeBand needs for the fade-out.
    if (band.changesSound) band.section = DesignSection(inBand);
}

// Clears what the filters remember of the sound; settings and sections stay.
bool ParametricEQ::ForgetPast() {
    std::fill(mStates.begin(), mStates.end(), std::array<State, kBandCount>());
    EndFades();
    return true;
}

// The usual bilinear designs of analogue second-order prototypes.
ParametricEQ::Section ParametricEQ::DesignSection(std::uint32_t inBand) const {
    const double frequency =
        std::min<double>(GetDisplayValue(GetIndex(inBand, kFrequency)) / GetSampleRate(), kHighestFrequency);
    const double w = 2.0 * std::numbers::pi * frequency;
    const double cosW = std::cos(w);
    // Above 0, as w lies between 0 and pi; this keeps a0 above 0 for the division at the end.
    const double alpha = std::sin(w) / (2.0 * GetDisplayValue(GetIndex(inBand, kWidth)));
    // The root of the wanted factor, because a bell reaches a * a at its center: 6 dB give a of
    // about 1.41 and a factor of about 2.
    const double a = std::pow(10.0, GetDisplayValue(GetIndex(inBand, kGain)) / 40.0);
    const double slope = 2.0 * std::sqrt(a) * alpha;

    // These values are the notch as it stands; low pass and high pass replace the b values and
    // share the rest.
    double b0 = 1.0, b1 = -2.0 * cosW, b2 = 1.0, a0 = 1.0 + alpha, a1 = -2.0 * cosW, a2 = 1.0 - alpha;
    const auto type = static_cast<BandType>(GetDisplayValue(GetIndex(inBand, kType)));
    // The shelves mirror each other, so one set of formulas serves both with some signs turned.
    const double direction = type == kLowShelf ? 1.0 : -1.0;
    switch (type) {
        case kBell:
            b0 = 1.0 + alpha * a;
            b2 = 1.0 - alpha * a;
            a0 = 1.0 + alpha / a;
            a2 = 1.0 - alpha / a;
            break;
        case kLowShelf:
        case kHighShelf:
            b0 = a * (a + 1.0 - direction * (a - 1.0) * cosW + slope);
            b1 = direction * 2.0 * a * (a - 1.0 - direction * (a + 1.0) * cosW);
            b2 = a * (a + 1.0 - direction * (a - 1.0) * cosW - slope);
            a0 = a + 1.0 + direction * (a - 1.0) * cosW + slope;
            a1 = direction * -2.0 * (a - 1.0 + direction * (a + 1.0) * cosW);
            a2 = a + 1.0 + direction * (a - 1.0) * cosW - slope;
            break;
        case kLowPass:
            b0 = b2 = (1.0 - cosW) / 2.0;
            b1 = 1.0 - cosW;
            break;
        case kHighPass:
            b0 = b2 = (1.0 + cosW) / 2.0;
            b1 = -(1.0 + cosW);
            break;
        case kNotch:
            break;
    }
    return {b0 / a0, b1 / a0, b2 / a0, a1 / a0, a2 / a0};
}

void ParametricEQ::ProcessChannels(const float* const* inChannels, float* const* outChannels, std::int32_t inCount) {
    // From here on the filters work in place on outChannels.
    for (std::size_t c = 0; c < mStates.size(); ++c)
        if (inChannels[c] != outChannels[c]) std::copy_n(inChannels[c], inCount, outChannels[c]);
    std::uint32_t waiting[2];
    std::size_t count = 0;
    const auto filterWaiting = [&] {
        if (count == 2) FilterBands<2>(waiting, outChannels, inCount);
        if (count == 1) FilterBands<1>(waiting, outChannels, inCount);
        count = 0;
    };
    // With bands 0, 2 and 3 steady, 1 fading and 4 silent, band 0 is filtered alone, 1 is faded,
    // and 2 and 3 run as a pair. Silent bands are passed over.
    for (std::uint32_t band = 0; band < kBandCount; ++band) {
        UpdateBand(band);
        if (IsFading(mBands[band])) {
            filterWaiting();  // their order stays, or all of them would start anew
            FadeBand(band, outChannels, inCount);
        } else if (mBands[band].changesSound) {
            waiting[count++] = band;
            if (count == 2) filterWaiting();
        }
    }
    filterWaiting();
}

// A filter that comes or goes at once clicks, whatever it does to the sound.
void ParametricEQ::FadeBand(std::uint32_t inBand, float* const* ioChannels, std::int32_t inCount) {
    Band& band = mBands[inBand];
    const Section& s = band.section;
    const int step = band.changesSound ? 1 : -1;
    std::int64_t heard = band.heard;
    for (std::size_t c = 0; c < mStates.size(); ++c) {
        State& state = mStates[c][inBand];
        // Each channel starts from the same count, so that all fade alike; it is stored after the
        // last one.
        heard = band.heard;
        for (std::int32_t i = 0; i < inCount; ++i) {
            heard = std::clamp<std::int64_t>(heard + step, 0, mFadeLength);
            const double part = static_cast<double>(heard) / static_cast<double>(mFadeLength);
            const double sound = ioChannels[c][i];
            // The filter runs in full during the fade and only the mix changes, so its memory fits
            // when the fade ends.
            const double filtered = s.b0 * sound + state.z1;
            state.z1 = s.b1 * sound + state.z2 - s.a1 * filtered;
            state.z2 = s.b2 * sound - s.a2 * filtered;
            // The weight is level at both ends: after 240 of 960 frames part is 0.25 and the
            // weight 0.0625 * 2.5, about 0.16.
            ioChannels[c][i] = static_cast<float>(sound + part * part * (3.0 - 2.0 * part) * (filtered - sound));
        }
    }
    band.heard = heard;
    if (heard == 0)  // it must not go on with old sound when it is switched on again
        for (auto& states : mStates) states[inBand] = {};
}

template <std::size_t kBands>
void ParametricEQ::FilterBands(const std::uint32_t* inBands, float* const* ioChannels, std::int32_t inCount) {
    const std::size_t channelCount = mStates.size();
    std::size_t done = 0;
    // Five channels go as 2, 2 and 1.
    for (; done + 2 <= channelCount; done += 2) FilterChannels<kBands, 2>(inBands, done, ioChannels, inCount);
    if (done < channelCount) FilterChannels<kBands, 1>(inBands, done, ioChannels, inCount);
}

// Each sample of a channel waits for the one before, so several channels and bands at once take hardly longer than one.
template <std::size_t kBands, std::size_t kLanes>
void ParametricEQ::FilterChannels(const std::uint32_t* inBands, std::size_t inFirstChannel, float* const* ioChannels,
                                  std::int32_t inCount) {
    static_assert(kLanes <= 2);
    using Pair [[gnu::vector_size(2 * sizeof(double))]] = double;
    Section sections[kBands];
    // Copies that are written back to mStates after the loop; with one lane the second stays 0.
    Pair z1[kBands] = {}, z2[kBands] = {};
    for (std::size_t band = 0; band < kBands; ++band) {
        sections[band] = mBands[inBands[band]].section;
        for (std::size_t lane = 0; lane < kLanes; ++lane) {
            const State& state = mStates[inFirstChannel + lane][inBands[band]];
            z1[band][lane] = state.z1;
            z2[band][lane] = state.z2;
        }
    }
    float* channels[kLanes];
    std::copy_n(ioChannels + inFirstChannel, kLanes, channels);
    for (std::int32_t i = 0; i < inCount; ++i) {
        Pair sound = {};
        for (std::size_t lane = 0; lane < kLanes; ++lane) sound[lane] = channels[lane][i];
#pragma GCC unroll 2
        for (std::size_t band = 0; band < kBands; ++band) {
            const Section& s = sections[band];
            const Pair filtered = s.b0 * sound + z1[band];
            // Has to take the old z2 before the next line replaces it.
            z1[band] = (s.b1 * sound + z2[band]) - s.a1 * filtered;
            z2[band] = s.b2 * sound - s.a2 * filtered;
            sound = filtered;
        }
        for (std::size_t lane = 0; lane < kLanes; ++lane) channels[lane][i] = static_cast<float>(sound[lane]);
    }
    for (std::size_t band = 0; band < kBands; ++band)
        for (std::size_t lane = 0; lane < kLanes; ++lane) {
            // Absolute values, so that opposite memories cannot cancel; a NaN or infinity in
            // either shows in the sum. Each lane is judged by itself, so damage in one channel
            // does not clear the other.
            const double ringing = std::fabs(z1[band][lane]) + std::fabs(z2[band][lane]);
            const bool isOver = ringing < kSilence || !std::isfinite(ringing);  // a damaged sample would ring for ever
            mStates[inFirstChannel + lane][inBands[band]] = isOver ? State() : State{z1[band][lane], z2[band][lane]};
        }
}

}  // namespace lumaudiofilters
