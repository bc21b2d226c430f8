/// The block sizes that the application fixes once at start-up, and two tunables.
#pragma once

#include <cstdint>

/// Set on the main thread before any worker reads them; later every thread may read.
namespace vtb::perf {

/// The size of a block of the audio file system is in bytes, and cut to a multiple of 3072 (at least once that); the
/// others are in frames and kept as given.
void InitializePerformanceSettings(std::uint32_t inAFSBlockSize, std::uint32_t inProcessingBlockSize,
                                   std::uint32_t inSequenceRendererBlockSize, std::uint32_t inConformBlockSize);
std::uint32_t GetAFSBlockSize();
std::uint32_t GetProcessingBlockSize();
std::uint32_t GetSequenceRendererBlockSize();
std::uint32_t GetConformBlockSize();

bool GetShouldProcessEffectsWhenBypassed();
void SetShouldProcessEffectsWhenBypassed(bool inShouldProcess);

/// The debug database's "Perf_TargetPeakDataSize", read anew by every call.
std::uint32_t GetTargetPeakDataSize();

}  // namespace vtb::perf
