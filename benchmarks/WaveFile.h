/*
 * Makes WAVE files of any length for measurements: one second of noise is computed in memory and
 * written again and again at rising offsets. A file that cannot be created or finished ends in an
 * exception.
 */
#pragma once

#include "vtbackend/layers/wave/WaveWriter.h"

#include <cstdint>
#include <filesystem>
#include <stdexcept>
#include <vector>

namespace benchmarks {

/// Writes a file in which each second holds the same noise.
inline void WriteWaveFile(const std::filesystem::path& inPath, std::int64_t inSeconds, std::uint32_t inSampleRate,
                          std::uint32_t inChannels, std::uint32_t inBytesPerSample) {
    wave::WaveWriteSettings settings;
    settings.sampleRate = inSampleRate;
    settings.channels = inChannels;
    settings.bytesPerSample = inBytesPerSample;
    settings.bitsPerSample = 8 * inBytesPerSample;
    wave::WaveWriteError error;
    const auto writer = wave::WaveWriter::Create(inPath.u16string(), settings, error);
    if (!writer) throw std::runtime_error("the file cannot be made");
    std::vector<std::uint8_t> noise(std::size_t{inSampleRate} * inChannels * inBytesPerSample);
    // Keeps bits 5 to 12 of the product, so the bytes look irregular yet are the same in every
    // run: 1 gives 247, and 2 gives 494 - 256 = 238.
    for (std::size_t i = 0; i < noise.size(); ++i) noise[i] = static_cast<std::uint8_t>(i * 7919 >> 5);
    const auto size = static_cast<std::uint32_t>(noise.size());
    // The offset counts bytes and is computed in 64 bits, so files may grow beyond 4 GiB. Zero
    // seconds write no data, but Finish still runs.
    for (std::int64_t second = 0; second < inSeconds; ++second)
        writer->WriteDataBytes(second * size, size, noise.data(), error);
    if (!writer->Finish(error)) throw std::runtime_error("no room for the file");
}

}  // namespace benchmarks
