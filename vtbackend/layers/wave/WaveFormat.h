/// The format chunk of a WAVE file, and the conversion of its samples to float.
#pragma once

#include "vtbackend/layers/zodedezezuriz/Audio.h"

#include <cstdint>
#include <span>
#include <vector>

namespace wave {

/// A chunk's id as it lies in the file, first character in the lowest byte.
constexpr std::uint32_t MakeChunkId(const char (&inText)[5]) {
    std::uint32_t id = 0;
    for (int i = 3; i >= 0; --i) id = id << 8 | static_cast<std::uint8_t>(inText[i]);
    return id;
}

constexpr std::uint32_t kChunkHeaderSize = 8;  // id, size

enum WaveFormatKind : std::int32_t {
    kWaveFormat_Other = -1,
    kWaveFormat_PCM = 0,
    kWaveFormat_Float = 1,
    kWaveFormat_ADPCM = 2,
    kWaveFormat_IMAADPCM = 3,
    kWaveFormat_ALaw = 4,
    kWaveFormat_MuLaw = 5,
    kWaveFormat_GSM610 = 6,
    kWaveFormat_AmbisonicPCM = 7,
    kWaveFormat_AmbisonicFloat = 8
};

/// How the bytes of one sample are to be understood.
/// Two old variants store floats in files that call themselves integer PCM: one over the range of 16-bit samples,
/// marked by two extra bytes 1, 0 in the format chunk, one over that of 24-bit samples, marked by 24 bits in 4 bytes.
/// Others write integers under that second mark, so the samples themselves decide.
enum WaveSampleEncoding : std::uint32_t {
    kWaveEncoding_Integer = 1,
    kWaveEncoding_Float = 2,
    kWaveEncoding_FloatIn16BitRange = 3,
    kWaveEncoding_FloatIn24BitRange = 4
};

struct WaveFormatInfo {
    std::uint16_t formatTag = 0;  // an extensible chunk's sub-format is mapped to its plain tag
    std::uint32_t sampleRate = 0;
    std::int32_t channels = 0;
    std::uint32_t bytesPerSample = 0;  // of one channel; 0 without channels
    std::uint32_t bitsPerSample = 0;
    WaveFormatKind kind = kWaveFormat_Other;
    std::uint32_t validBits = 0;
    std::vector<zodedezezuriz::AudioChannelLabel> channelLabels;  // empty unless the chunk is extensible
    std::vector<std::uint8_t> extraBytes;                         // what follows the known fields
};

/// Fills the record from the bytes of a "fmt " chunk. False when they are too few to hold a format.
bool ParseWaveFormat(std::span<const std::uint8_t> inChunk, WaveFormatInfo& outFormat);

/// The order in which a file has the speakers of a layout: that of the mask, which can't tell another one. A layout
/// that the mask can't tell stays as it is.
zodedezezuriz::AudioChannelLayout GetFileLayout(const zodedezezuriz::AudioChannelLayout& inLayout);

/// The bytes of the "fmt " chunk, without chunk header, for the record's rate, channels, bytes, bits, kind, channel
/// labels and extra bytes. Mono, stereo and layouts without speaker positions get the plain structure, others the
/// extensible one.
std::vector<std::uint8_t> WriteWaveFormatHeader(const WaveFormatInfo& inFormat);

/// Turns inCount samples of one channel into floats. inSamples points at the channel's first sample, inStride is the
/// distance to its next one in samples: the channel count.
using WaveSampleConverter = void (*)(const void* inSamples, std::uint64_t inStride, std::uint64_t inCount,
                                     float* outSamples);

/// Null when no such samples exist.
WaveSampleConverter SelectWaveSampleConverter(std::uint32_t inBytesPerSample, std::uint32_t inBitsPerSample,
                                              WaveSampleEncoding inEncoding);

}  // namespace wave
