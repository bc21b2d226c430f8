/*
 * Computes test signals from formulas and from a pseudo-random generator that starts at its
 * default seed in each call, so the same length gives the same samples. Notes are sums of sines,
 * drums are fading sounds added into one buffer, and the voice is a pulse with some noise, sent
 * through three resonators in a row. Mix joins two signals, and MakeMusic chains it over the
 * parts.
 */
#include "Sounds.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <numbers>
#include <random>

namespace benchmarks {

namespace {

constexpr double kTurn = 2 * std::numbers::pi;

class Noise {
public:
    // std::minstd_rand yields 1 to 2147483646, so dividing by 2^30 and subtracting 1 gives values
    // just inside -1 to 1.
    double operator()() { return static_cast<double>(mRandom()) / 1073741824.0 - 1; }

private:
    std::minstd_rand mRandom;
};

/// One formant.
class Resonator {
public:
    // A two-pole filter that feeds back its last two outputs, so it must be called once for every
    // sample, in order. The bandwidth sets how fast it rings off: 60 Hz gives a radius of about
    // 0.996.
    double Process(double inSample, double inFrequency, double inBandwidth) {
        const double radius = std::exp(-std::numbers::pi * inBandwidth / kSoundRate);
        const double next = inSample * (1 - radius) + 2 * radius * std::cos(kTurn * inFrequency / kSoundRate) * mLast -
                            radius * radius * mBeforeLast;
        mBeforeLast = mLast;
        return mLast = next;
    }

private:
    double mLast = 0, mBeforeLast = 0;
};

Samples MakeNotes(std::size_t inFrames, const std::vector<double>& inPitches, double inLevel) {
    Samples samples(inFrames);
    for (std::size_t i = 0; i < inFrames; ++i) {
        const double time = static_cast<double>(i) / kSoundRate;
        double sum = 0;
        // The offset of partial * partial radians keeps the partials from starting in step, which
        // would pile up their peaks.
        for (const double pitch : inPitches)
            for (int partial = 1; partial <= 8; ++partial)
                sum += std::sin(kTurn * pitch * partial * time + partial * partial) / partial;
        samples[i] = static_cast<float>(inLevel * sum);
    }
    return samples;
}

}  // namespace

Samples MakeChord(std::size_t inFrames) {
    return MakeNotes(inFrames, {220.0, 277.18, 329.63, 440.0}, 0.1);
}

Samples MakeBass(std::size_t inFrames) {
    return MakeNotes(inFrames, {41.2}, 0.3);
}

Samples MakeDrums(std::size_t inFrames) {
    Samples samples(inFrames);
    Noise noise;
    const auto strike = [&](std::size_t start, double decay, const auto& sound) {
        // After eight decay times a sound is down to about 0.0003. For the bass drum that is some
        // 26,880 frames, more than kBeat, so strikes overlap and are added.
        const auto length = static_cast<std::size_t>(8 * decay * kSoundRate);
        for (std::size_t i = start; i < std::min(start + length, inFrames); ++i) {
            const double time = static_cast<double>(i - start) / kSoundRate;
            samples[i] += static_cast<float>(std::exp(-time / decay) * sound(time));
        }
    };
    // The argument counts turns, and its slope is the pitch: 55 + 100 * exp(-time / 0.02), falling
    // from 155 to 55 Hz.
    const auto drum = [](double time) {
        return 0.8 * std::sin(kTurn * (55 * time + 2 * (1 - std::exp(-time / 0.02))));
    };
    const auto snare = [&](double time) { return 0.3 * noise() + 0.3 * std::sin(kTurn * 190 * time); };
    double last = 0;
    const auto hat = [&](double) {
        const double next = noise(), sample = 0.15 * (next - last);
        last = next;
        return sample;
    };
    // Snare and hats draw from one generator, so changing the order or length of strikes changes
    // the noise of the later ones.
    for (std::size_t beat = 0; beat < inFrames; beat += kBeat) {
        strike(beat, 0.07, drum);
        strike(beat + kBeat / 2, 0.03, snare);
        strike(beat + kBeat / 4, 0.01, hat);
        strike(beat + kBeat * 3 / 4, 0.01, hat);
    }
    return samples;
}

Samples MakeVoice(std::size_t inFrames) {
    constexpr std::array<std::array<double, 3>, 5> kVowels{
        {{730, 1090, 2440}, {270, 2290, 3010}, {570, 840, 2410}, {530, 1840, 2480}, {300, 870, 2240}}};
    constexpr double kSyllable = 0.22, kHiss = 0.05, kPause = 0.02;  // seconds
    Samples samples(inFrames);
    Noise noise;
    std::array<Resonator, 3> formants;
    std::array<double, 3> places = kVowels[0];
    double phase = 0, last = 0;
    for (std::size_t i = 0; i < inFrames; ++i) {
        const double time = static_cast<double>(i) / kSoundRate, within = std::fmod(time, kSyllable);
        const auto& vowel = kVowels[static_cast<std::size_t>(time / kSyllable) % kVowels.size()];
        const double pitch = 105 + 25 * std::sin(kTurn * 1.3 * time) + 8 * std::sin(kTurn * 4.1 * time);
        // Adding up the phase, instead of computing it from the time, avoids jumps while the pitch
        // glides.
        phase = std::fmod(phase + pitch / kSoundRate, 1.0);
        const double breath = noise(), hiss = within < kHiss ? 0.05 * (breath - last) : 0;
        last = breath;
        // The flow through the vocal folds rises slowly and breaks off, which is what one hears.
        const double flow = phase < 0.6 ? std::sin(std::numbers::pi * phase / 0.6) * phase : 0;
        // Each syllable of 0.22 s hisses until 0.05, is closed until 0.07, opens fully by 0.09 and
        // closes again from 0.20 on.
        const double opening = std::clamp(std::min(within - kHiss - kPause, kSyllable - within) / 0.02, 0.0, 1.0);
        double sample = opening * (flow + 0.01 * breath);
        for (std::size_t j = 0; j < formants.size(); ++j) {
            // Moves a thousandth of the way per sample, so vowels blend over some 20 ms.
            places[j] += 0.001 * (vowel[j] - places[j]);
            sample += 4 * formants[j].Process(sample, places[j], 60 + 40 * static_cast<double>(j));
        }
        samples[i] = static_cast<float>(0.02 * sample + hiss);
    }
    return samples;
}

Samples MakeHiss(std::size_t inFrames) {
    std::minstd_rand random;
    Samples hiss(inFrames);
    for (float& sample : hiss) sample = static_cast<float>(static_cast<double>(random()) / 4294967296.0 - 0.25);
    return hiss;
}

Samples MakeMusic(std::size_t inFrames) {
    Samples music = Mix(MakeChord(inFrames), MakeBass(inFrames), 0.5f);
    music = Mix(music, MakeDrums(inFrames), 0.7f);
    return Mix(music, MakeVoice(inFrames), 0.5f);
}

// The result is as long as inA, and inB must have at least as many samples.
Samples Mix(const Samples& inA, const Samples& inB, float inGainOfB) {
    Samples mix(inA.size());
    std::transform(inA.begin(), inA.end(), inB.begin(), mix.begin(),
                   [&](float a, float b) { return a + inGainOfB * b; });
    return mix;
}

}  // namespace benchmarks
