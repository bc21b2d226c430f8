#include "HourOfStereo.h"

#include <memory>

namespace {

constexpr std::int64_t kBlock = 49'152;  // as the scan reads

const benchmarks::Comparison kScan("Hour of stereo: scanning its overview to reading it", 1.3, [] {
    const auto document = std::make_shared<benchmarks::HourOfStereo>();
    return benchmarks::Pair{.subject =
                                [=] {
                                    vtb::AudioSourceSequence::GeneratePeakData(
                                        document->sequence, 0, benchmarks::HourOfStereo::kLength, false);
                                },
                            .baseline = [=] { document->Read(kBlock); }};
});

}  // namespace
