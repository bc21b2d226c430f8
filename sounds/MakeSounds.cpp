// Makes what the library plays and measures with, as WAVE files with 44100 Hz:
//
//     MakeSounds FOLDER
//
// BaseFile.wav, over which the conversion loops are measured: a second of two voices, stereo, 32-bit float.
//
// Metronome/, ten sets of three sounds, mono, 16 bits. Every sound is something struck: tones that die away, each at
// its own pace, and a burst of noise. The first sound of a set stands for the first beat of a bar, the second for other
// accents, the third for the beats between.

#include "vtbackend/layers/vidavad/FileSupport.h"
#include "vtbackend/layers/wave/WaveWriter.h"

#include <algorithm>
#include <cmath>
#include <cstdint>
#include <iostream>
#include <numbers>
#include <random>
#include <string>
#include <type_traits>
#include <vector>

namespace {

constexpr double kSampleRate = 44100.0;

struct Tone {
    double frequency;  // Hz
    double level;
    double decay;  // seconds to 1/e
};

struct Noise {
    double level = 0.0;
    double decay = 0.01;
    double lowest = 0.0, highest = 20000.0;  // Hz
};

struct Sound {
    std::vector<Tone> tones;
    Noise noise;
    double fall = 0.0;  // of the pitch at the start, in octaves: a loose skin gives way
};

struct SoundSet {
    const char* name;
    Sound sounds[3];
};

/// A membrane's lowest modes.
Sound Drum(double inFrequency, double inDecay, double inFall, Noise inSlap) {
    return {{{inFrequency, 1.0, inDecay},
             {1.59 * inFrequency, 0.45, 0.6 * inDecay},
             {2.14 * inFrequency, 0.25, 0.4 * inDecay},
             {2.65 * inFrequency, 0.15, 0.3 * inDecay}},
            inSlap,
            inFall};
}

/// A short bar of wood, or with a longer decay of metal.
Sound Bar(double inFrequency, double inDecay, double inKnock) {
    return {{{inFrequency, 1.0, inDecay},
             {2.76 * inFrequency, 0.5, 0.5 * inDecay},
             {5.4 * inFrequency, 0.2, 0.3 * inDecay}},
            {inKnock, 0.002, 1500.0, 12000.0}};
}

Sound Cowbell(double inFrequency, double inDecay) {
    return {{{inFrequency, 1.0, inDecay},
             {1.48 * inFrequency, 0.9, 0.8 * inDecay},
             {2.57 * inFrequency, 0.35, 0.4 * inDecay},
             {3.99 * inFrequency, 0.2, 0.25 * inDecay}},
            {0.3, 0.003, 2000.0, 14000.0}};
}

/// Many tones without a common measure.
Sound Plate(double inFrequency, double inDecay, double inHiss) {
    Sound sound{{}, {inHiss, 0.8 * inDecay, 5000.0, 18000.0}};
    for (const double ratio : {1.0, 1.342, 1.731, 2.294, 2.917, 3.513, 4.271, 5.183})
        sound.tones.push_back({inFrequency * ratio, 0.5 / std::sqrt(ratio), inDecay / std::sqrt(ratio)});
    return sound;
}

/// The loaded skin of a tabla rings in harmonics.
Sound Tabla(double inFrequency, double inDecay, double inFall) {
    return {{{inFrequency, 0.7, inDecay},
             {2.0 * inFrequency, 1.0, 0.9 * inDecay},
             {3.0 * inFrequency, 0.6, 0.7 * inDecay},
             {4.0 * inFrequency, 0.3, 0.5 * inDecay},
             {5.0 * inFrequency, 0.2, 0.4 * inDecay}},
            {0.4, 0.003, 1000.0, 9000.0},
            inFall};
}

Sound Beep(double inFrequency) {
    return {{{inFrequency, 1.0, 0.04}, {2.0 * inFrequency, 0.1, 0.03}}, {}};
}

std::vector<SoundSet> MakeSoundSets() {
    return {{"TickAfricanA",
             {Drum(72.0, 0.12, 0.5, {0.3, 0.006, 200.0, 2500.0}), Drum(390.0, 0.03, 0.1, {1.2, 0.012, 1500.0, 9000.0}),
              Drum(210.0, 0.06, 0.15, {0.4, 0.005, 500.0, 5000.0})}},
            {"TickAfricanB", {Cowbell(420.0, 0.11), Cowbell(633.0, 0.09), Bar(520.0, 0.03, 0.3)}},
            {"TickBeeps", {Beep(1760.0), Beep(1318.5), Beep(880.0)}},
            {"TickCymbals", {Plate(610.0, 0.16, 0.6), Plate(1180.0, 0.09, 0.3), Plate(2900.0, 0.018, 1.2)}},
            {"TickKit",
             {Drum(52.0, 0.11, 1.4, {0.25, 0.003, 500.0, 5000.0}), Drum(185.0, 0.05, 0.2, {1.5, 0.05, 900.0, 12000.0}),
              Plate(4100.0, 0.02, 0.8)}},
            {"TickLatinA",
             {Drum(130.0, 0.10, 0.1, {0.2, 0.004, 300.0, 3000.0}), Drum(270.0, 0.07, 0.1, {0.3, 0.004, 600.0, 5000.0}),
              Drum(340.0, 0.018, 0.0, {0.9, 0.006, 1000.0, 6000.0})}},
            {"TickLatinB",
             {Cowbell(560.0, 0.07), Drum(430.0, 0.09, 0.05, {0.8, 0.02, 2500.0, 12000.0}), Cowbell(845.0, 0.03)}},
            {"TickLatinC", {Bar(2450.0, 0.025, 0.1), Bar(1150.0, 0.03, 0.2), {{}, {1.0, 0.02, 5000.0, 14000.0}}}},
            {"TickSticks", {Bar(1620.0, 0.011, 1.0), Bar(1290.0, 0.010, 0.9), Bar(980.0, 0.009, 0.7)}},
            {"TickTabla", {Tabla(88.0, 0.13, -0.35), Tabla(310.0, 0.07, 0.0), Tabla(233.0, 0.035, 0.0)}}};
}

double GetLongestDecay(const Sound& inSound) {
    double longest = inSound.noise.level > 0.0 ? inSound.noise.decay : 0.0;
    for (const Tone& tone : inSound.tones) longest = std::max(longest, tone.decay);
    return longest;
}

/// The pitch falls (or, with a negative fall, rises) to its place within some hundredths of a second.
void AddTone(const Tone& inTone, double inFall, std::vector<double>& ioSamples) {
    constexpr double kFallTime = 0.02;
    double phase = 0.0;
    for (std::size_t i = 0; i < ioSamples.size(); ++i) {
        const double time = static_cast<double>(i) / kSampleRate;
        ioSamples[i] += inTone.level * std::exp(-time / inTone.decay) * std::sin(phase);
        phase +=
            2.0 * std::numbers::pi * inTone.frequency * std::exp2(inFall * std::exp(-time / kFallTime)) / kSampleRate;
    }
}

/// Two simple filters cut the band out of the noise.
void AddNoise(const Noise& inNoise, std::vector<double>& ioSamples) {
    const auto follow = [](double inFrequency) {
        return 1.0 - std::exp(-2.0 * std::numbers::pi * inFrequency / kSampleRate);
    };
    const double fast = follow(inNoise.highest), slow = follow(inNoise.lowest);
    std::minstd_rand random;
    const double scale = 2.0 / static_cast<double>(std::minstd_rand::max());
    double upper = 0.0, lower = 0.0;
    for (std::size_t i = 0; i < ioSamples.size(); ++i) {
        upper += fast * (static_cast<double>(random()) * scale - 1.0 - upper);
        lower += slow * (upper - lower);
        const double time = static_cast<double>(i) / kSampleRate;
        ioSamples[i] += inNoise.level * std::exp(-time / inNoise.decay) * (upper - lower);
    }
}

std::vector<double> Render(const Sound& inSound) {
    constexpr double kSixtyDecibels = 6.9;  // in decay times
    std::vector<double> samples(static_cast<std::size_t>(kSixtyDecibels * GetLongestDecay(inSound) * kSampleRate));
    for (const Tone& tone : inSound.tones) AddTone(tone, inSound.fall, samples);
    AddNoise(inSound.noise, samples);
    return samples;
}

/// Brings the peak to a level, and the end to silence.
std::vector<std::int16_t> ToSamples(const std::vector<double>& inSound, double inLevel) {
    double peak = 0.0;
    for (const double sample : inSound) peak = std::max(peak, std::abs(sample));
    std::vector<std::int16_t> samples;
    for (std::size_t i = 0; i < inSound.size(); ++i) {
        constexpr double kFadeLength = 200.0;
        const double fade = std::min(1.0, static_cast<double>(inSound.size() - 1 - i) / kFadeLength);
        samples.push_back(static_cast<std::int16_t>(std::lround(inSound[i] / peak * inLevel * fade * 32767.0)));
    }
    return samples;
}

/// A tone with harmonics that swells and fades, so that small and large samples occur.
float GetVoice(double inFrequency, int inFrame) {
    const double time = inFrame / kSampleRate;
    double sample = 0.0;
    for (int harmonic = 1; harmonic <= 5; ++harmonic)
        sample += std::sin(2.0 * std::numbers::pi * inFrequency * harmonic * time) / harmonic;
    return static_cast<float>(0.5 * sample * std::sin(std::numbers::pi * time));
}

template <class Sample>
bool Write(const std::string& inPath, std::uint16_t inChannels, const std::vector<Sample>& inSamples) {
    wave::WaveWriteSettings settings;
    settings.sampleRate = static_cast<std::uint32_t>(kSampleRate);
    settings.channels = inChannels;
    settings.bytesPerSample = sizeof(Sample);
    settings.bitsPerSample = 8 * sizeof(Sample);
    if (std::is_same_v<Sample, float>) settings.encoding = wave::kWaveEncoding_Float;
    wave::WaveWriteError error;
    const auto file = wave::WaveWriter::Create(vidavad::filesupport::FromNativePath(inPath), settings, error);
    const auto size = static_cast<std::uint32_t>(inSamples.size() * sizeof(Sample));
    return file && file->WriteDataBytes(0, size, inSamples.data(), error) && file->Finish(error);
}

}  // namespace

int main(int inCount, char** inArguments) {
    if (inCount != 2) {
        std::cerr << "usage: MakeSounds FOLDER\n";
        return 2;
    }
    const std::string folder = inArguments[1];
    std::vector<float> voices;
    for (int frame = 0; frame < kSampleRate; ++frame)
        for (const double frequency : {220.0, 330.0}) voices.push_back(GetVoice(frequency, frame));
    bool isWritten = Write(folder + "/BaseFile.wav", 2, voices);
    constexpr double kLevels[] = {0.9, 0.75, 0.6};
    for (const SoundSet& set : MakeSoundSets())
        for (int i = 0; i < 3; ++i)
            isWritten &= Write(folder + "/Metronome/" + set.name + std::to_string(i + 1) + ".wav", 1,
                               ToSamples(Render(set.sounds[i]), kLevels[i]));
    if (!isWritten) std::cerr << "cannot write into " << folder << "\n";
    return isWritten ? 0 : 1;
}
