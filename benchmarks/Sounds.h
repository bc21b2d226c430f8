/// Sounds to measure with. All are made anew by every call, and always the same.
#pragma once

#include <cstddef>
#include <vector>

namespace benchmarks {

using Samples = std::vector<float>;

constexpr double kSoundRate = 48'000;

Samples MakeChord(std::size_t inFrames);  // four notes with eight partials each, which ring on
Samples MakeBass(std::size_t inFrames);   // the lowest string, 41 Hz
Samples MakeDrums(std::size_t inFrames);  // bass drum, snare and hi-hat, out of digital silence
Samples MakeVoice(std::size_t inFrames);  // a man's vowels and hisses, whose pitch glides
Samples MakeHiss(std::size_t inFrames);
Samples MakeMusic(std::size_t inFrames);  // all of them together

/// Where the bass drum is struck: every so many frames from the first on.
constexpr std::size_t kBeat = 24'000;

Samples Mix(const Samples& inA, const Samples& inB, float inGainOfB);

}  // namespace benchmarks
