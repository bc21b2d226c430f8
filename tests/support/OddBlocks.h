/// Block sizes that divide nothing evenly, so that the joins between blocks are heard.
#pragma once

#include "vtbackend/core/PerformanceSettings.h"

namespace test {

class OddBlocks {
public:
    static constexpr std::uint32_t kProcessing = 997, kRenderer = 769;

    OddBlocks() { Set(kProcessing, kRenderer); }
    ~OddBlocks() { Set(mProcessing, mRenderer); }
    OddBlocks(const OddBlocks&) = delete;
    OddBlocks& operator=(const OddBlocks&) = delete;

private:
    static void Set(std::uint32_t inProcessing, std::uint32_t inRenderer) {
        vtb::perf::InitializePerformanceSettings(vtb::perf::GetAFSBlockSize(), inProcessing, inRenderer,
                                                 vtb::perf::GetConformBlockSize());
    }

    const std::uint32_t mProcessing = vtb::perf::GetProcessingBlockSize();
    const std::uint32_t mRenderer = vtb::perf::GetSequenceRendererBlockSize();
};

}  // namespace test
