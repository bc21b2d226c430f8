/// Measures how loud a WAVE file is, and where nobody speaks.
///
///     analysis FILE.wav
#include "host/Host.h"
#include "vtbackend/AsyncOperations/analysis/AnalyzeAudioSourceSequenceOperation.h"
#include "vtbackend/AsyncOperations/analysis/AudioStatisticsAnalyzer.h"
#include "vtbackend/layers/dsp/Decibels.h"

#include <iostream>

// The argument is read only inside the function handed to RunWithEngine, together with the
// condition that there is exactly one. Each step waits for the one before it: open, measure, print
// the levels, then look for pauses.
int main(int inCount, char** inArguments) {
    return host::RunWithEngine("analysis FILE.wav", inCount == 2, [&] {
        const host::Document document = host::Open(inArguments[1]).Wait().document;
        constexpr double kWindow = 50;  // milliseconds
        // Held here as well as passed to the operation, because the results are read from the
        // analyzer after the operation has run.
        const boost::intrusive_ptr<vtb::AudioStatisticsAnalyzer> levels(
            new vtb::AudioStatisticsAnalyzer(kWindow, /*inSquareWaveReference*/ false, /*inDCPassFirst*/ false,
                                             /*inLoudness*/ true, /*inWithLastWindow*/ true));
        host::Run(new vtb::AnalyzeAudioSourceSequenceOperation(u"Measure " + document->GetName(), document->GetName(),
                                                               document, /*inChannels: all*/ {}, levels));
        const dsp::StatisticResultData results = levels->GetStatisticResultData();
        // Channels count from 0 and are printed from 1. Peak and average are linear gains until
        // they are converted.
        for (const auto& [channel, data] : results.channels)
            std::cout << "Channel " << channel + 1 << ": peak " << dsp::GainToDecibels(data.peak) << " dB, average "
                      << dsp::GainToDecibels(data.rms) << " dB\n";
        std::cout << "Loudness: " << results.loudness << " LKFS\n";

        const int rate = document->GetSampleRate();
        // Positions and lengths are in samples, so passing the rate as the shortest length asks
        // for pauses of at least one second.
        for (const auto& pause : host::FindPauses(document, /*inLoudest*/ -45, /*inShortest*/ rate).Wait())
            std::cout << "Quiet from second " << pause.start / rate << " to " << pause.end / rate << "\n";
    });
}
