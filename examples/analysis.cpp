/// Measures how loud a WAVE file is.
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
        const dsp::StatisticResultData results = host::MeasureLevels(host::Open(inArguments[1]).document);
        for (const auto& [channel, data] : results.channels)
            std::cout << "Channel " << channel + 1 << ": peak " << ToDecibels(data.peak) << " dB, average "
                      << ToDecibels(data.rms) << " dB\n";
        std::cout << "Loudness: " << results.loudness << " LKFS\n";
    });
}
