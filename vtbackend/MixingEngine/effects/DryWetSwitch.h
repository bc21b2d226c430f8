#pragma once

#include <atomic>
#include <cstdint>

namespace vtb {

/// Decides block by block what is heard of an effect or a rack: its output ("wet"), or the input, as late as the output
/// would be ("dry").
///
/// A bypass is switched in step with the latency. The processing region is one of the audio that comes out now, so the
/// effect goes on unheard in front of it, and the region's first sample is wet.
class DryWetSwitch {
public:
    struct Verdict {
        bool isDry;
        bool needsEffect;  ///< heard or not; else it may rest
    };

    /// A run begins. What is asked for until its first block is heard at once.
    void Start();
    /// The bypass has changed, which is heard after the latency; a second change in the meantime at once. Control side.
    void Change(std::int64_t inLatency);

    // Render side
    /// For a bypass that may be automated: switched on, it is heard at once, and switched off, after the latency.
    void Follow(bool inBypassed, std::int64_t inLatency);
    Verdict Judge(bool inBypassed, bool inOutsideRegion, std::int64_t inLatency, std::int64_t inCount);

private:
    enum Followed : std::uint8_t { kNone, kOff, kOn };

    std::atomic<bool> mHasBegun{false};       ///< there was a block in this run
    std::atomic<std::int64_t> mCountdown{0};  ///< samples until the last change is heard
    std::atomic<Followed> mFollowed{kNone};   ///< the bypass of the last block
};

}  // namespace vtb
