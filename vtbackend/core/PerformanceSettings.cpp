#include "vtbackend/core/PerformanceSettings.h"

#include "vtbackend/layers/vidavad/Debug.h"

#include <algorithm>
#include <atomic>
#include <cstdlib>

namespace vtb::perf {

namespace {

/// Blocks of the audio file system hold whole frames of up to three bytes a sample in every usual channel count.
constexpr std::uint32_t kAFSBlockSizeStep = 3072;

std::atomic<std::uint32_t> sAFSBlockSize{20 * kAFSBlockSizeStep};
std::atomic<std::uint32_t> sProcessingBlockSize{65536};
std::atomic<std::uint32_t> sSequenceRendererBlockSize{8192};
std::atomic<std::uint32_t> sConformBlockSize{65536};
std::atomic<bool> sShouldProcessEffectsWhenBypassed{false};

}  // namespace

void InitializePerformanceSettings(std::uint32_t inAFSBlockSize, std::uint32_t inProcessingBlockSize,
                                   std::uint32_t inSequenceRendererBlockSize, std::uint32_t inConformBlockSize) {
    sAFSBlockSize = std::max(inAFSBlockSize / kAFSBlockSizeStep, 1u) * kAFSBlockSizeStep;
    sProcessingBlockSize = inProcessingBlockSize;
    sSequenceRendererBlockSize = inSequenceRendererBlockSize;
    sConformBlockSize = inConformBlockSize;
}

std::uint32_t GetAFSBlockSize() {
    return sAFSBlockSize;
}
std::uint32_t GetProcessingBlockSize() {
    return sProcessingBlockSize;
}
std::uint32_t GetSequenceRendererBlockSize() {
    return sSequenceRendererBlockSize;
}
std::uint32_t GetConformBlockSize() {
    return sConformBlockSize;
}

bool GetShouldProcessEffectsWhenBypassed() {
    return sShouldProcessEffectsWhenBypassed;
}
void SetShouldProcessEffectsWhenBypassed(bool inShouldProcess) {
    sShouldProcessEffectsWhenBypassed = inShouldProcess;
}

std::uint32_t GetTargetPeakDataSize() {
    const auto entry = vidavad::debug::DebugDatabase::Instance().GetEntry("Perf_TargetPeakDataSize", "500000");
    return static_cast<std::uint32_t>(std::strtoll(entry.c_str(), nullptr, 10));
}

}  // namespace vtb::perf
