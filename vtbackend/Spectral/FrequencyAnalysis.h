/// Spectra and dominant frequencies of audio.
#pragma once

#include "vtbackend/layers/dsp/Analysis.h"
#include "vtbackend/layers/vidavad/RefCounting.h"
#include "vtbackend/layers/vidavad/Types.h"

#include <boost/smart_ptr/intrusive_ptr.hpp>

#include <cstddef>
#include <cstdint>
#include <map>
#include <vector>

namespace vtb {

/// The analysis windows offered to the user.
enum WindowType : std::int32_t {
    kWindowType_Default = 0,
    kWindowType_Triangular,
    kWindowType_Hann,
    kWindowType_Hamming,
    kWindowType_Welch,
    kWindowType_Blackman,
    kWindowType_BlackmanHarris,
    kWindowType_Rectangular
};

/// Of one channel.
class ChannelFrequencyData : public vidavad::utility::RefCountedObject {
public:
    ChannelFrequencyData() = default;
    /// With a spectrum of zeros, as long as the worker makes them.
    explicit ChannelFrequencyData(const dsp::FrequencyAnalysisWorker& inWorker);

    /// The nearest note and how far off it is, for the user. Below C-3 there are none.
    static vidavad::UTF16String FreqToNote(float inHertz);

    std::vector<float> spectrum;    // linear magnitudes from 0 Hz up to half the sample rate
    float overallFrequency = 0.0f;  // the dominant one, in hertz
    std::int32_t sampleRate = 0;
};

/// Filled by one thread and then handed over. A copy shares the entries.
class FrequencyAnalysisResultData : public vidavad::utility::RefCountedObject {
public:
    using Ptr = boost::intrusive_ptr<FrequencyAnalysisResultData>;

    std::map<std::uint64_t, boost::intrusive_ptr<ChannelFrequencyData>> channels;  // by channel index
    boost::intrusive_ptr<ChannelFrequencyData> combined;  // the average of all; null without channels

    /// Makes the combined entry anew. One channel is its own average, dominant frequency included.
    void Combine(dsp::FrequencyAnalysisWorker& ioWorker);
};

/// The default window for a type that does not exist.
dsp::FFTWindowType GetFAWindowTypeFromVtbWindowWindowType(WindowType inType);

/// Analyses one window of each channel; every buffer holds as many samples as the worker's FFT size.
FrequencyAnalysisResultData::Ptr DoLiveFrequencyAnalysis(const float* const* inBuffers, std::size_t inChannelCount,
                                                         dsp::FrequencyAnalysisWorker& ioWorker);

}  // namespace vtb
