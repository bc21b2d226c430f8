// Makes the audio over which the engine's conversion loops are measured: a second of two voices, stereo, 44100 Hz,
// 32-bit float.
//
//     MakeReferenceFile FILE

#include "vtbackend/layers/vidavad/FileSupport.h"
#include "vtbackend/layers/wave/WaveWriter.h"

#include <cmath>
#include <cstdint>
#include <iostream>
#include <numbers>
#include <vector>

namespace {

constexpr std::uint32_t kSampleRate = 44100, kChannels = 2;

/// A tone with harmonics that swells and fades, so that small and large samples occur.
float GetVoice(double inFrequency, std::uint32_t inFrame) {
    const double time = static_cast<double>(inFrame) / kSampleRate;
    double sample = 0.0;
    for (int harmonic = 1; harmonic <= 5; ++harmonic)
        sample += std::sin(2.0 * std::numbers::pi * inFrequency * harmonic * time) / harmonic;
    return static_cast<float>(0.5 * sample * std::sin(std::numbers::pi * time));
}

}  // namespace

int main(int inCount, char** inArguments) {
    if (inCount != 2) {
        std::cerr << "usage: MakeReferenceFile FILE\n";
        return 2;
    }
    std::vector<float> samples;
    for (std::uint32_t frame = 0; frame < kSampleRate; ++frame) {
        samples.push_back(GetVoice(220.0, frame));
        samples.push_back(GetVoice(330.0, frame));
    }
    wave::WaveWriteSettings settings;
    settings.sampleRate = kSampleRate;
    settings.channels = kChannels;
    settings.bytesPerSample = sizeof(float);
    settings.bitsPerSample = 32;
    settings.encoding = wave::kWaveEncoding_Float;
    wave::WaveWriteError error;
    const auto file = wave::WaveWriter::Create(vidavad::filesupport::FromNativePath(inArguments[1]), settings, error);
    const auto size = static_cast<std::uint32_t>(samples.size() * sizeof(float));
    if (file && file->WriteDataBytes(0, size, samples.data(), error) && file->Finish(error)) return 0;
    std::cerr << "cannot write " << inArguments[1] << "\n";
    return 1;
}
