/// Explaining spectra by a few shapes: V, a column a frame, is brought close to W H, where each column of W is a shape
/// and each row of H says how loud it is in every frame. Nothing in them is negative.
///
/// Random start values come from the calling thread's sequence, so a seeded run repeats exactly.
#pragma once

#include "vtbackend/AsyncOperations/analysis/Array.h"

#include <atomic>
#include <cstdint>

namespace vtb {

class Factorization {
public:
    static constexpr float kEpsilon = 1.1920929e-07f;

    /// V stays where it is. A beta of 1 measures closeness by the Kullback-Leibler divergence, 2 by squares. The flag,
    /// which may be null, ends what goes on.
    Factorization(const array& inV, std::uint64_t inComponents, float inBeta, const std::atomic<bool>* inCancel);

    array& GetW() { return mW; }
    array& GetH() { return mH; }

    /// One step towards V. The first columns of W are free to change; they sum up to 1 then. Sparsity thins out the
    /// components of each frame. False when cancelled.
    bool Improve(std::uint64_t inFreeColumns, float inSparsity = 0.0f);

    static void FillWithRandomValues(float* outValues, std::uint64_t inCount);
    /// Lets each column sum up to 1.
    static void NormalizeColumns(array& ioMatrix, std::uint64_t inColumns);

private:
    /// Matrix products keep to the calling thread while one of these lives. The library's own threads, where it has
    /// them, wait for each other in loops: beside anything else that runs they make a product many times slower.
    struct OneThread {
        OneThread();
        ~OneThread();
        OneThread(const OneThread&) = delete;
        OneThread& operator=(const OneThread&) = delete;
    };

    void ImproveFrames(std::uint64_t inFirst, std::uint64_t inCount, float inSparsity);
    void CompareWithV(const float* inV, array& ioRatio, array& outPower) const;
    bool IsCancelled() const { return mCancel && *mCancel; }

    const OneThread mOneThread;
    const array& mV;
    const float mBeta;
    const std::atomic<bool>* const mCancel;
    array mW, mH;
    array mWNumerator, mWDenominator;  // no denominators and no power when beta is 1
    // Of a few frames at a time: what W H still lacks, a power of W H, and what the levels are to be changed by.
    array mRatio, mPower, mHNumerator, mHDenominator;
};

/// Learns so many shapes from V. Adds inProgressShare to the progress, in percent.
void FactorizeNMF(const array& inV, array& outW, std::uint64_t inComponents, std::uint64_t inIterations, float inBeta,
                  float inProgressShare, const std::atomic<bool>* inCancel, volatile float* ioProgress);
/// Splits V into what known shapes explain, and what so many free ones do. When cancelled, both stay as they are.
void FactorizeWithFixedBasis(const array& inV, const array& inFixedBasis, array& outFree, array& outFixed,
                             std::uint64_t inFreeComponents, std::int64_t inIterations, float inBeta, float inSparsity,
                             float inProgressShare, const std::atomic<bool>* inCancel, volatile float* ioProgress,
                             bool inUpdateAllColumns);

}  // namespace vtb
