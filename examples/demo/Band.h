/// A small band, computed for want of a real one: four bars of two seconds, over and over.
#pragma once

#include "vtbackend/AudioSourceSequence/AudioSourceSequence.h"

#include <cstdint>

namespace band {

constexpr int kRate = 48000;
constexpr std::int64_t kBeat = kRate / 2, kBar = 4 * kBeat;  // samples

// The documents lie in the engine's temporary storage. Throw std::runtime_error when there is no room.

/// One bar in which the player goes wrong and stops, then the four bars; somebody coughs in the third.
vtb::AudioSourceSequence::Ptr PlayGuitar();
vtb::AudioSourceSequence::Ptr PlayBells();
vtb::AudioSourceSequence::Ptr PlayBass();
/// One bar, to be looped.
vtb::AudioSourceSequence::Ptr PlayDrums();

}  // namespace band
