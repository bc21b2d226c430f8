#include "AsyncOperations/FrequencyAnalysis.h"

namespace vtb {

namespace {

using ChannelDataPtr = boost::intrusive_ptr<ChannelFrequencyData>;

ChannelDataPtr MakeChannelData(const dsp::FrequencyAnalysisWorker& inWorker) {
    const ChannelDataPtr data(new ChannelFrequencyData);
    data->sampleRate = static_cast<std::int32_t>(inWorker.GetSampleRate());
    data->spectrum.resize(inWorker.GetAnalysisDataSetSize());
    return data;
}

/// One channel is its own average, dominant frequency included.
ChannelDataPtr CombineChannels(const FrequencyAnalysisResultData& inResult, dsp::FrequencyAnalysisWorker& ioWorker) {
    if (inResult.channels.empty()) return {};
    if (inResult.channels.size() == 1) return new ChannelFrequencyData(*inResult.channels.begin()->second);
    std::vector<const float*> spectra;
    for (const auto& entry : inResult.channels) spectra.push_back(entry.second->spectrum.data());
    const ChannelDataPtr combined = MakeChannelData(ioWorker);
    ioWorker.ComputeAnalysisAverage(spectra.data(), static_cast<std::uint32_t>(spectra.size()),
                                    combined->spectrum.data());
    return combined;
}

}  // namespace

dsp::FFTWindowType GetFAWindowTypeFromVtbWindowWindowType(WindowType inType) {
    switch (inType) {
        case kWindowType_Triangular:
            return dsp::kFFTWindow_Triangular;
        case kWindowType_Hann:
            return dsp::kFFTWindow_Hann;
        case kWindowType_Hamming:
            return dsp::kFFTWindow_Hamming;
        case kWindowType_Welch:
            return dsp::kFFTWindow_Welch;
        case kWindowType_Blackman:
            return dsp::kFFTWindow_Blackman;
        case kWindowType_BlackmanHarris:
            return dsp::kFFTWindow_BlackmanHarris;
        case kWindowType_Rectangular:
            return dsp::kFFTWindow_Rectangular;
        case kWindowType_Default:
            break;
    }
    return dsp::kFFTWindow_Default;
}

FrequencyAnalysisResultData::Ptr DoLiveFrequencyAnalysis(const float* const* inBuffers, std::size_t inChannelCount,
                                                         dsp::FrequencyAnalysisWorker& ioWorker) {
    const FrequencyAnalysisResultData::Ptr result(new FrequencyAnalysisResultData);
    for (std::size_t channel = 0; channel < inChannelCount; ++channel) {
        const ChannelDataPtr data = MakeChannelData(ioWorker);
        ioWorker.Analyze(inBuffers[channel], data->spectrum.data());
        data->overallFrequency = static_cast<float>(ioWorker.FindOverallFrequency(inBuffers[channel]));
        result->channels[channel] = data;
    }
    result->combined = CombineChannels(*result, ioWorker);
    return result;
}

}  // namespace vtb
