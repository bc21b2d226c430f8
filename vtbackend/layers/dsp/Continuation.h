#pragma once

#include <atomic>
#include <cstddef>
#include <random>
#include <span>
#include <vector>

namespace dsp {

/// Continues a stretch of audio as the sum of the tones and decays that it consists of, and the noise between them.
/// Never louder than that was.
///
/// The filter is found by Burg's method and runs as a lattice. Its factors lie between -1 and 1 however they were
/// rounded, so it can't grow by itself, which the same filter as weights of the last samples does: where these tell the
/// next one all but exactly, its weights would be made of rounding errors.
class Continuation {
public:
    /// All memory is taken here.
    Continuation(std::size_t inLongestPast, std::size_t inHighestOrder);

    void Listen(std::span<const double> inPast, const std::atomic<bool>* inCancel = nullptr);
    /// The next sample, without the noise.
    double GetNext() { return Step(0); }
    /// The next sample of the noise alone: uncorrelated samples through the same filter. For a copy that never gave the
    /// other.
    void BeginNoise(unsigned inSeed);
    double GetNextOfNoise();
    double GetLoudest() const { return mLoudest; }  // of what it heard

private:
    struct Stage {
        double factor, before;  // what the stage got from the one below it a sample ago
    };

    double Step(double inSurprise);

    const std::size_t mHighestOrder;
    std::vector<double> mForward, mBackward;
    std::vector<Stage> mStages;
    double mLoudest = 0.0;
    double mSurprise = 0.0;  // how far off the filter usually is
    std::minstd_rand mRandom;
};

}  // namespace dsp
