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

}  // namespace wave_format
