/// What stands where a document has no audio: noise far below hearing, or true zeros when these are asked for.
#pragma once

#include <cstdint>

/// The noise is made once, between Initialize and Terminate; fills copy it from random places, on any thread, without
/// locks or allocations. Without it a fill writes zeros.
namespace vtb::SilenceUtils {

bool Initialize();
void Terminate();

/// From now on the noise is the same in every run, and always taken from its start. For tests.
bool UseDeterministicNoiseBuffer();
bool IsUsingDeterministicNoiseBuffer();
/// From now on fills write zeros, and add nothing.
bool UseTrueSilenceInsteadOfNoise();

// With inAdd the noise is mixed in. Null channels are left out.
void FillBufferWithNoise(float* outSamples, std::int64_t inCount, bool inAdd);
void FillBuffersWithNoise(float* const* outChannels, std::uint64_t inChannelCount, std::int64_t inCount,
                          std::int64_t inOffset, bool inAdd);
void FillBufferWithSilence(float* outSamples, std::int64_t inCount);
void FillBuffersWithSilence(float* const* outChannels, std::uint64_t inChannelCount, std::int64_t inCount,
                            std::int64_t inOffset);

/// Samples that are no number become silent. Broken programs leave them in files, and whatever is mixed with one is
/// lost.
void SilenceDamage(float* const* ioChannels, std::uint64_t inChannelCount, std::int64_t inCount);

// True when every sample is exactly zero; the noise is not silent.
bool CheckBufferForSilence(const float* inSamples, std::int64_t inCount);
bool CheckBuffersForSilence(const float* const* inChannels, std::uint64_t inChannelCount, std::int64_t inCount,
                            std::int64_t inOffset);

/// Noise also when true silence is on. Null before Initialize and for more than 65536 samples.
const float* GetNoiseBuffer(std::int64_t inCount);

}  // namespace vtb::SilenceUtils
