/// Measures how loud a WAVE file is.
///
///     analysis FILE.wav
#include "host/Engine.h"
#include "host/Media.h"
#include "vtbackend/AsyncOperations/analysis/AnalyzeAudioSourceSequenceOperation.h"
#include "vtbackend/AsyncOperations/analysis/AudioStatisticsAnalyzer.h"

#include <cmath>
#include <iostream>

namespace {

double ToDecibels(double inLevel) {
    return 20 * std::log10(inLevel);
}

}  // namespace

int main(int inCount, char** inArguments) {
    if (inCount != 2) {
        std::cerr << "analysis FILE.wav\n";
        return 2;
    }
    return host::RunWithEngine([&] {
        using namespace vtb;
        const host::Media media = host::Open(inArguments[1]);
        constexpr double kWindow = 50;  // milliseconds
        const boost::intrusive_ptr<AudioStatisticsAnalyzer> levels(
            new AudioStatisticsAnalyzer(kWindow, /*inSquareWaveReference*/ false, /*inDCPassFirst*/ false,
                                        /*inLoudness*/ true, /*inWithLastWindow*/ true));
        host::Run(new AnalyzeAudioSourceSequenceOperation(u"Measure", u"Levels", media.document, {}, levels));

        const dsp::StatisticResultData results = levels->GetStatisticResultData();
        for (const auto& [channel, data] : results.channels)
            std::cout << "Channel " << channel + 1 << ": peak " << ToDecibels(data.peak) << " dB, average "
                      << ToDecibels(data.rms) << " dB\n";
        std::cout << "Loudness: " << results.loudness << " LKFS\n";
    });
}
