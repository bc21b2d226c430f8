#pragma once

#include <atomic>

namespace vtb {

/// The part of an operation's progress, in percent, that one of its steps goes through; and whether it shall stop.
struct ProgressRange {
    float start, end;
    const std::atomic<bool>* cancel;
    volatile float* progress;

    void Set(double inFraction) const { *progress = start + (end - start) * static_cast<float>(inFraction); }
    bool IsCancelled() const { return *cancel; }
    ProgressRange GetPart(float inFrom, float inTo) const {
        return {start + (end - start) * inFrom, start + (end - start) * inTo, cancel, progress};
    }
};

}  // namespace vtb
