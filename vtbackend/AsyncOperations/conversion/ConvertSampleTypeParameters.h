#pragma once

#include "vtbackend/layers/zodedezezuriz/Audio.h"

#include <cstdint>

namespace vtb {

class AudioSourceSequence;

/// What a waveform document is to become.
struct ConvertSampleTypeParameters {
    std::int32_t sampleRate = 44100;
    std::int32_t bitDepth = 16;
    zodedezezuriz::AudioChannelLayout channelLayout = zodedezezuriz::CreateStereoChannelLayout();
    // Percent, of the first and second channel where their number changes: 100 keeps a channel as loud as it was, and
    // 50 two that become one. The defaults are nearly silent.
    double firstMixLevel = 1.0;
    double secondMixLevel = 1.0;
    double quality = 0.5;  // percent; the higher, the steeper the anti-alias filter
    bool antiAlias = true;
    bool dither = true;
    std::int32_t ditherPDF = 1;
    std::int32_t noiseShaping = -1;  // 0: none
    double crossover = 0.0;          // hertz
    double boost = 24.0;             // decibels
    std::int32_t adaptiveMode = -1;
    std::int32_t adaptivePreset = 1;  // 0 to 2

    zodedezezuriz::AudioSampleType GetSampleType() const;
    /// Dithering counts as a change even between equal formats.
    bool DoesSequenceNeedConversion(const AudioSourceSequence& inDocument) const;
};

/// 8, 16, 24 or 32; 0 for what is no sample type.
std::int32_t GetBitsOfSampleType(zodedezezuriz::AudioSampleType inType);

}  // namespace vtb
