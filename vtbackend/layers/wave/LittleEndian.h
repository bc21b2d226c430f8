/// Numbers as WAVE files hold them.
#pragma once

#include <concepts>
#include <cstddef>
#include <cstdint>
#include <vector>

namespace wave {

template <std::unsigned_integral Number>
Number ReadNumber(const std::uint8_t* inBytes) {
    Number value = 0;
    for (std::size_t i = 0; i < sizeof(Number); ++i) value |= static_cast<Number>(Number{inBytes[i]} << (8 * i));
    return value;
}

template <std::unsigned_integral Number>
void AppendNumber(std::vector<std::uint8_t>& ioBytes, Number inValue) {
    for (std::size_t i = 0; i < sizeof(Number); ++i) ioBytes.push_back(static_cast<std::uint8_t>(inValue >> (8 * i)));
}

}  // namespace wave
