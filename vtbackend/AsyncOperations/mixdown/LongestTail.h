#pragma once

#include <cstdint>

namespace vtb {

/// Some effects never fall silent.
constexpr std::int64_t kLongestTailInSeconds = 30;

}  // namespace vtb
