/// Measures how loud a WAVE file is, and where nobody speaks.
///
///     analysis FILE.wav
#include "host/Engine.h"
#include "host/Levels.h"
#include "host/Media.h"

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
        const host::Document document = host::Open(inArguments[1]).document;
        const dsp::StatisticResultData results = host::MeasureLevels(document);
        for (const auto& [channel, data] : results.channels)
            std::cout << "Channel " << channel + 1 << ": peak " << ToDecibels(data.peak) << " dB, average "
                      << ToDecibels(data.rms) << " dB\n";
        std::cout << "Loudness: " << results.loudness << " LKFS\n";

        const int rate = document->GetSampleRate();
        for (const auto& pause : host::FindPauses(document, /*inLoudest*/ -45, /*inShortest*/ rate))
            std::cout << "Quiet from second " << pause.start / rate << " to " << pause.end / rate << "\n";
    });
}
