#pragma once

#include "vtbackend/layers/vuridevideraz/Transform.h"

#include <cstddef>
#include <memory>
#include <vector>

namespace dsp {

/// Convolves a stream with long responses, without delay, in blocks of any size. Every few samples the same work is
/// done, so small blocks cost little, none pays for the others, and the result does not depend on their sizes.
///
/// The first taps are applied one by one. The rest is cut into partitions, whose products with the spectra of earlier
/// blocks are added up: short partitions first, which are due at once, then long ones, which cost less for each tap and
/// have the time of a block to be calculated in.
class Convolution {
public:
    Convolution() = default;
    explicit Convolution(const std::vector<float>& inTaps);                        // from silence
    void Process(const float* inSamples, float* outSamples, std::size_t inCount);  // also in place

private:
    static constexpr std::size_t kStep = 64;

    /// Partitions of one size, a whole number of steps.
    class Stage {
    public:
        Stage(std::size_t inSize, const float* inTaps, std::size_t inCount);
        /// The part of the next samples that comes from this stage.
        const float* GetOutput() const { return &mOutput[mFilled]; }
        void TakeStep(const float* inSamples);

    private:
        using Transform = vuridevideraz::transform::FFTImpl<vuridevideraz::FFTState_Float, float>;

        std::size_t GetSpectrumSize() const { return 2 * mSize + 2; }  // floats
        void AddProducts(std::size_t inFirst, std::size_t inEnd);
        void TransformBlock();
        void FinishOutput(std::vector<float>& outSamples);

        std::size_t mSize;
        std::size_t mPartitionCount;
        std::unique_ptr<Transform> mTransform;
        std::vector<float> mResponses;  // spectra of the partitions
        std::vector<float> mSpectra;    // of as many blocks, each with the one before; a ring
        std::size_t mNewest = 0;        // in the ring
        std::vector<float> mFrame;      // the last whole block, then the one that fills
        std::size_t mFilled = 0;
        std::vector<float> mSum;
        std::vector<float> mFiltered;
        std::vector<float> mOutput;
        std::vector<float> mNextOutput;  // of a stage that has time
    };

    std::vector<float> mFirstTaps;
    std::vector<Stage> mStages;
    std::vector<float> mRecent = std::vector<float>(2 * kStep);  // the last step, then the one that fills
    std::size_t mFilled = 0;
};

}  // namespace dsp
