#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <vector>

namespace dsp {

struct Click {
    std::int64_t position = 0, length = 0;  // frames
    float level = 0;                        // the highest of what was taken off; 1.0 full scale
};

/// Finds clicks in one channel and mends them. A click is a short stretch that neither what lies before nor what lies
/// behind it leads to, while everything around is as expected; the start of a loud sound is none.
class ClickRepair {
public:
    /// Quieter clicks are left alone.
    ClickRepair(float inSmallestLevel, double inSampleRate);

    /// Samples wanted on both sides of a range, where there are any.
    std::size_t GetContext() const { return mContext; }

    /// Mends the clicks that begin in a range of the samples. Their positions count from the first sample.
    std::vector<Click> Mend(float* ioSamples, std::size_t inCount, std::size_t inFirst, std::size_t inEnd);

private:
    struct Smear {
        std::size_t first, end;
        float edge;  // the difference above which a sample belongs to it
    };

    /// Another place with what surrounds a gap, as a sound that repeats itself has it.
    struct Twin {
        std::ptrdiff_t distance = 0;  // 0: there is none
        float gain = 0;               // how loud the gap's surroundings are beside the other's
    };

    void Predict(const float* inSamples, std::size_t inCount);
    void Fill(std::span<float> ioSamples, std::size_t inFirst, std::size_t inEnd) const;
    Twin FindTwin(std::span<const float> inSamples, std::size_t inFirst, std::size_t inEnd) const;
    /// From the position on. An empty one when there is none.
    Smear FindOutlier(std::size_t inFirst, std::size_t inEnd) const;
    float FindEdge(std::size_t inClick) const;
    bool StandsAlone(const Smear& inSmear) const;
    bool IsOnset(std::span<const float> inSamples, std::size_t inFirst, std::size_t inEnd) const;

    const float mSmallestLevel;
    const std::size_t mContext, mNear, mBlock;  // samples that last as long at every rate
    std::vector<float> mForward, mBackward;     // how far each sample is from what leads to it, from either side
    float mUsual = 0;                           // of these differences
};

}  // namespace dsp
