#pragma once

#include "vtbackend/layers/zodedezezuriz/Audio.h"

#include <cstdint>

namespace test {

/// Floats, with the speakers that so many channels usually have.
inline zodedezezuriz::AudioFormat MakeFormat(std::uint64_t inChannels, std::int32_t inRate = 48000) {
    return zodedezezuriz::AudioFormat::CreateDefaultAudioFormat(inChannels, inRate);
}

}  // namespace test
