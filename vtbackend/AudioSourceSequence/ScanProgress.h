#pragma once

#include <atomic>
#include <cstdint>

namespace vtb {

/// How far a background scan of a document is. The scan writes it, anyone may read it.
class ScanProgress {
public:
    void Begin();
    void Set(std::int64_t inDone, std::int64_t inTotal);
    void Finish() { mPercent = 100.0f; }

    unsigned GetPercent() const { return static_cast<unsigned>(mPercent.load()); }
    double GetSecondsLeft() const;  // -1 when unknown

private:
    std::atomic<float> mPercent{0.0f};
    std::atomic<std::uint64_t> mStartTime{0};  // time stamp, 0 before the first scan
};

}  // namespace vtb
