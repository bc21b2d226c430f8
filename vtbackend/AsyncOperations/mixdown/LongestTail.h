#pragma once

#include <cstdint>

namespace vtb {

/// Some effects never fall silent.
constexpr std::int64_t kLongestTailInSeconds = 30;
/// Echoes may be so far apart.
constexpr std::int64_t kLongestPauseInSeconds = 1;

}  // namespace vtb
