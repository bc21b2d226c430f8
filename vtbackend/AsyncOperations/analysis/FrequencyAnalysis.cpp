#include "vtbackend/AsyncOperations/analysis/FrequencyAnalysis.h"

#include <iterator>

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
    static constexpr dsp::FFTWindowType kWindows[] = {dsp::kFFTWindow_Default,        dsp::kFFTWindow_Triangular,
                                                      dsp::kFFTWindow_Hann,           dsp::kFFTWindow_Hamming,
                                                      dsp::kFFTWindow_Welch,          dsp::kFFTWindow_Blackman,
                                                      dsp::kFFTWindow_BlackmanHarris, dsp::kFFTWindow_Rectangular};
    const auto index = static_cast<std::size_t>(inType);  // a negative one becomes too large
    return index < std::size(kWindows) ? kWindows[index] : dsp::kFFTWindow_Default;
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
