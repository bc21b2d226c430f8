#pragma once

#include <cstdint>
#include <deque>

namespace vtb::afs {

/// Bytes a second over about the last second, from a total that somebody looks at now and then.
class TransferRate {
public:
    /// inSeconds: the time of the look, from any fixed start. 0 until ten looks were taken.
    double Update(std::int64_t inTotalBytes, double inSeconds);

private:
    struct Sample {
        std::int64_t bytes;
        double seconds;
    };
    std::deque<Sample> mSamples;  // oldest first
};

}  // namespace vtb::afs
