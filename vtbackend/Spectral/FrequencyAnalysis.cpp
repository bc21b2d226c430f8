#include "vtbackend/Spectral/FrequencyAnalysis.h"

#include "vtbackend/layers/vidavad/Config.h"
#include "vtbackend/layers/vidavad/Text.h"
#include "vtbackend/layers/vtcore/Utility.h"

#include <cmath>
#include <iterator>
#include <numbers>
#include <string>

namespace vtb {

ChannelFrequencyData::ChannelFrequencyData(const dsp::FrequencyAnalysisWorker& inWorker)
    : spectrum(inWorker.GetAnalysisDataSetSize()), sampleRate(static_cast<std::int32_t>(inWorker.GetSampleRate())) {}

vidavad::UTF16String ChannelFrequencyData::FreqToNote(float inHertz) {
    static constexpr const char* kNotes[] = {"C", "C@0", "D", "D@0", "E", "F", "F@0", "G", "G@0", "A", "A@0", "B"};
    constexpr double kOctavesPerHertz = 0.97849764684069;  // so that C0 is 4
    constexpr int kZeroOctave = 4, kLowestOctave = -3;
    const double octaves = std::log(inHertz * kOctavesPerHertz) / std::numbers::ln2;
    const vidavad::UTF16String none = vidavad::ZString("$$$/VtBackEnd/FrequencyAnalysis/NoFrequency=N/A");
    if (!std::isfinite(octaves)) return none;
    int octave = static_cast<int>(octaves);
    const double halfTones = (octaves - octave) * 12.0;
    int note = static_cast<int>(halfTones + 0.5);
    const double deviation = halfTones - note;
    if (note == 12) {
        note = 0;
        ++octave;
    }
    if (note < 0 || octave - kZeroOctave < kLowestOctave) return none;

    std::string text = kNotes[note] + std::to_string(octave - kZeroOctave) + (deviation <= 0 ? " -" : " +") +
                       std::to_string(static_cast<int>(std::abs(deviation) * 100)) + " ";
    vidavad::UTF16String result =
        vidavad::utility::AsciiToUTF16(text) + vidavad::ZString("$$$/VtBackEnd/FrequencyAnalysis/Cents=cents");
    static const vidavad::UTF16String kSharp = vtcore::utility::SupportsSharpSymbol() ? u"\u266F" : u"#";
    const std::size_t place = result.find(u"@0");
    if (place != vidavad::UTF16String::npos) result.replace(place, 2, kSharp);
    return result;
}

void FrequencyAnalysisResultData::Combine(dsp::FrequencyAnalysisWorker& ioWorker) {
    combined = nullptr;
    if (channels.size() == 1) combined = new ChannelFrequencyData(*channels.begin()->second);
    if (channels.size() < 2) return;
    std::vector<const float*> spectra;
    for (const auto& entry : channels) spectra.push_back(entry.second->spectrum.data());
    combined = new ChannelFrequencyData(ioWorker);
    ioWorker.ComputeAnalysisAverage(spectra.data(), static_cast<std::uint32_t>(spectra.size()),
                                    combined->spectrum.data());
}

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
        const boost::intrusive_ptr<ChannelFrequencyData> data(new ChannelFrequencyData(ioWorker));
        ioWorker.Analyze(inBuffers[channel], data->spectrum.data());
        data->overallFrequency = static_cast<float>(ioWorker.FindOverallFrequency(inBuffers[channel]));
        result->channels[channel] = data;
    }
    result->Combine(ioWorker);
    return result;
}

}  // namespace vtb
