/// How the samples of the four sample types lie in a WAVE file.
#pragma once

#include "vtbackend/layers/wave/WaveReader.h"
#include "vtbackend/plugin/ferro.h"

namespace wave_format {

struct SampleLayout {
    ferro::AudioSampleType type;
    std::uint32_t bytes;
    std::uint32_t bits;
    wave::WaveSampleEncoding encoding;
    const char16_t* name;
};

/// Null when there is none: the file's samples then have to be converted.
const SampleLayout* FindSampleLayout(ferro::AudioSampleType inType);
const SampleLayout* FindSampleLayout(const wave::WaveReader& inFile);

/// Integers of 32 bits, which have no sample type of their own. They cross the interface as floats, with private
/// settings that make the next file hold such integers again.
extern const SampleLayout kWideIntegers;
inline constexpr char16_t kWideIntegerSettings[] = u"32-bit integer";
bool HasWideIntegers(const wave::WaveReader& inFile);

}  // namespace wave_format
