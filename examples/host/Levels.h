/// How loud a document is, and where it is quiet.
#pragma once

#include "Edits.h"
#include "vtbackend/layers/dsp/Analysis.h"
#include "vtbackend/layers/vidavad/Types.h"

#include <cstdint>
#include <vector>

namespace host {

// Both throw as Run does.

/// Its loudness, and the levels of each channel.
dsp::StatisticResultData MeasureLevels(const Document& inDocument);

/// Stretches in which no channel is louder than so many decibels for at least so many samples, in their order.
std::vector<vidavad::value_range<std::int64_t>> FindPauses(const Document& inDocument, double inLoudest,
                                                           std::int64_t inShortest);

}  // namespace host
