/*
 * Measures the integrated loudness of a programme with libebur128. Init builds a meter, Process
 * feeds it, and the getters ask for the loudness of all that came since Init. Without a meter,
 * because there are no channels or the library gave none, Process does nothing and the loudness
 * counts as not valid.
 */
#include "vtbackend/layers/dsp/Analysis.h"

#include <ebur128.h>

#include <cmath>
#include <iterator>

namespace dsp {

namespace {

constexpr float kNoLoudness = -70.0f;  // LKFS, where the absolute gate lies

// Owns the library's state. mState holds it as a pointer to void, but the shared pointer was made
// for a Meter and so still runs this destructor.
struct Meter {
    ~Meter() { ebur128_destroy(&state); }

    ebur128_state* state = nullptr;
    std::vector<float> interleaved;
};

double GetLoudness(const std::shared_ptr<void>& inMeter) {
    // Stays at minus infinity without a meter or when the library reports an error, which both
    // getters take as no loudness.
    double loudness = -HUGE_VAL;
    if (inMeter) ebur128_loudness_global(static_cast<const Meter*>(inMeter.get())->state, &loudness);
    return loudness;
}

}  // namespace

void Itu1770::Init(std::uint32_t inBlockSize, std::uint32_t inSampleRate, const std::vector<std::uint32_t>& inKinds) {
    // The centre counts once, as any channel does that isn't known.
    static constexpr int kChannels[] = {EBUR128_CENTER, EBUR128_LEFT,          EBUR128_RIGHT,         EBUR128_CENTER,
                                        EBUR128_UNUSED, EBUR128_LEFT_SURROUND, EBUR128_RIGHT_SURROUND};
    mState.reset();
    if (inKinds.empty()) return;
    const auto channelCount = static_cast<unsigned>(inKinds.size());
    ebur128_state* const state = ebur128_init(channelCount, inSampleRate, EBUR128_MODE_I);
    if (!state) return;
    const auto meter = std::make_shared<Meter>();
    meter->state = state;
    // Process then needs no memory for blocks of up to inBlockSize frames.
    meter->interleaved.reserve(std::size_t(inBlockSize) * channelCount);
    for (unsigned channel = 0; channel < channelCount; ++channel) {
        const std::uint32_t kind = inKinds[channel];
        // Kinds from 7 on are read as kind 0. Kind 4 is left out of the loudness.
        ebur128_set_channel(state, channel, kChannels[kind < std::size(kChannels) ? kind : 0]);
    }
    mState = meter;
}

void Itu1770::Process(const float* const* inChannels, std::uint32_t inFrames) {
    if (!mState) return;
    Meter& meter = *static_cast<Meter*>(mState.get());
    const std::size_t channelCount = meter.state->channels;
    meter.interleaved.resize(std::size_t(inFrames) * channelCount);
    for (std::size_t channel = 0; channel < channelCount; ++channel) {
        const float* const samples = inChannels[channel];
        // Each channel fills every channelCount-th place from its own number on: with two
        // channels, frame 3 of channel 1 goes to 3 * 2 + 1 = 7.
        float* const target = meter.interleaved.data() + channel;
        // One sample without a value would leave the meter's filters without one for good.
        for (std::size_t i = 0; i < inFrames; ++i)
            target[i * channelCount] = std::isfinite(samples[i]) ? samples[i] : 0.0f;
    }
    ebur128_add_frames_float(meter.state, meter.interleaved.data(), inFrames);
}

float Itu1770::GetLKFS() const {
    const double loudness = GetLoudness(mState);
    return std::isfinite(loudness) ? static_cast<float>(loudness) : kNoLoudness;
}

bool Itu1770::IsValid() const {
    return std::isfinite(GetLoudness(mState));
}

}  // namespace dsp
