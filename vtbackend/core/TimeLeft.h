#pragma once

#include <cstdint>

namespace vtb {

/// How many seconds work will still take, from the time stamp of its start (0 before) and how much of it is done. -1
/// when nobody can know yet.
double EstimateSecondsLeft(std::uint64_t inStartTime, double inPercent);

}  // namespace vtb
