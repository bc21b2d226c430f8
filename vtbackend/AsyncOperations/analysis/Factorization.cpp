#include "vtbackend/AsyncOperations/analysis/Factorization.h"

#include "vtbackend/layers/vidavad/System.h"

#include <cblas.h>

#include <algorithm>
#include <cmath>
#include <numeric>

namespace vtb {

namespace {

constexpr float kEpsilon = Factorization::kEpsilon;

int ToInt(std::uint64_t inSize) {
    return static_cast<int>(inSize);
}

enum Orientation { kPlain = CblasNoTrans, kTransposed = CblasTrans };

/// outProduct = A B, each of them turned over if wanted.
void Multiply(const array& inA, Orientation inATurned, const array& inB, Orientation inBTurned, array& outProduct) {
    const std::uint64_t inner = inATurned == kPlain ? inA.cols() : inA.rows();
    if (outProduct.size() == 0) return;
    cblas_sgemm(CblasColMajor, static_cast<CBLAS_TRANSPOSE>(inATurned), static_cast<CBLAS_TRANSPOSE>(inBTurned),
                ToInt(outProduct.rows()), ToInt(outProduct.cols()), ToInt(inner), 1.0f, inA.data(),
                ToInt(std::max<std::uint64_t>(1, inA.rows())), inB.data(),
                ToInt(std::max<std::uint64_t>(1, inB.rows())), 0.0f, outProduct.data(), ToInt(outProduct.rows()));
}

/// The part of W H that some neighbouring components make.
void MultiplyComponents(const array& inW, const array& inH, std::uint64_t inFirst, std::uint64_t inCount,
                        array& outProduct) {
    outProduct.resize(inW.rows(), inH.cols());
    if (inCount == 0) outProduct.fill(0.0f);
    if (inCount == 0 || outProduct.size() == 0) return;
    cblas_sgemm(CblasColMajor, CblasNoTrans, CblasNoTrans, ToInt(inW.rows()), ToInt(inH.cols()), ToInt(inCount), 1.0f,
                inW.column(inFirst), ToInt(inW.rows()), inH.data() + inFirst, ToInt(inH.rows()), 0.0f,
                outProduct.data(), ToInt(outProduct.rows()));
}

// Plain loops over separate arrays, which the compiler turns into vectors.

/// ioNumerator = factors x numerator / denominator
void UpdateByRatio(std::uint64_t inCount, const float* inFactors, const float* inDenominator, float* ioNumerator) {
    for (std::uint64_t i = 0; i < inCount; ++i)
        ioNumerator[i] = inFactors[i] / (inDenominator[i] + kEpsilon) * ioNumerator[i];
}

void MultiplyValues(std::uint64_t inCount, const float* inFactors, float* ioValues) {
    for (std::uint64_t i = 0; i < inCount; ++i) ioValues[i] *= inFactors[i];
}

/// The powers that are usual take no call for each value.
void RaiseToPower(std::uint64_t inCount, const float* inValues, float inPower, float* outValues) {
    if (inPower == 1.0f)
        std::copy_n(inValues, inCount, outValues);
    else if (inPower == -1.0f)
        for (std::uint64_t i = 0; i < inCount; ++i) outValues[i] = 1.0f / inValues[i];
    else if (inPower == 0.5f)
        for (std::uint64_t i = 0; i < inCount; ++i) outValues[i] = std::sqrt(inValues[i]);
    else if (inPower == -0.5f)
        for (std::uint64_t i = 0; i < inCount; ++i) outValues[i] = 1.0f / std::sqrt(inValues[i]);
    else
        for (std::uint64_t i = 0; i < inCount; ++i) outValues[i] = std::pow(inValues[i], inPower);
}

/// Takes the same off every component of a frame, so that weak ones vanish.
void ThinOut(array& ioH, float inSparsity) {
    const float threshold = inSparsity / static_cast<float>(ioH.rows());
    for (std::uint64_t frame = 0; frame < ioH.cols(); ++frame) {
        float* const levels = ioH.column(frame);
        const float sum = std::accumulate(levels, levels + ioH.rows(), kEpsilon);
        for (std::uint64_t k = 0; k < ioH.rows(); ++k) levels[k] = sum * std::max(levels[k] / sum - threshold, 0.0f);
    }
}

}  // namespace

Factorization::Factorization(const array& inV, std::uint64_t inComponents, float inBeta,
                             const std::atomic<bool>* inCancel)
    : mV(inV), mBeta(inBeta), mCancel(inCancel) {
    mW.resize(inV.rows(), inComponents);
    mH.resize(inComponents, inV.cols());
    mRatio.resize(inV.rows(), inV.cols());
    mWNumerator.resize(inV.rows(), inComponents);
    mHNumerator.resize(inComponents, inV.cols());
    if (mBeta == 1.0f) return;
    mPower.resize(inV.rows(), inV.cols());
    mWDenominator.resize(inV.rows(), inComponents);
    mHDenominator.resize(inComponents, inV.cols());
}

void Factorization::FillWithRandomValues(float* outValues, std::uint64_t inCount) {
    std::generate_n(outValues, inCount, [] { return static_cast<float>(vidavad::utility::Rand() / 32767.0 + 0.4); });
}

void Factorization::NormalizeColumns(array& ioMatrix, std::uint64_t inColumns) {
    for (std::uint64_t column = 0; column < inColumns; ++column) {
        float* const values = ioMatrix.column(column);
        const float sum = std::accumulate(values, values + ioMatrix.rows(), kEpsilon);
        for (std::uint64_t i = 0; i < ioMatrix.rows(); ++i) values[i] /= sum;
    }
}

/// From W H in mRatio. The epsilon lies inside the power: silence would else become infinite.
void Factorization::CompareWithV() {
    const std::uint64_t count = mV.size();
    const float* const v = mV.data();
    float* const ratio = mRatio.data();
    if (mBeta == 1.0f) {
        for (std::uint64_t i = 0; i < count; ++i) ratio[i] = v[i] / (ratio[i] + kEpsilon);
        return;
    }
    for (std::uint64_t i = 0; i < count; ++i) ratio[i] += kEpsilon;
    float* const power = mPower.data();
    RaiseToPower(count, ratio, mBeta - 1.0f, power);
    for (std::uint64_t i = 0; i < count; ++i) ratio[i] = power[i] / ratio[i] * v[i];
}

bool Factorization::Improve(std::uint64_t inFreeColumns, float inSparsity) {
    Multiply(mW, kPlain, mH, kPlain, mRatio);
    if (IsCancelled()) return false;
    CompareWithV();
    Multiply(mRatio, kPlain, mH, kTransposed, mWNumerator);
    if (IsCancelled()) return false;
    // Both updates start from the same W.
    Multiply(mW, kTransposed, mRatio, kPlain, mHNumerator);
    if (IsCancelled()) return false;
    if (mBeta == 1.0f) {
        MultiplyValues(mW.size(), mW.data(), mWNumerator.data());
        MultiplyValues(mH.size(), mHNumerator.data(), mH.data());
    } else {
        Multiply(mPower, kPlain, mH, kTransposed, mWDenominator);
        if (IsCancelled()) return false;
        Multiply(mW, kTransposed, mPower, kPlain, mHDenominator);
        if (IsCancelled()) return false;
        UpdateByRatio(mW.size(), mW.data(), mWDenominator.data(), mWNumerator.data());
        UpdateByRatio(mH.size(), mH.data(), mHDenominator.data(), mHNumerator.data());
        std::swap(mH, mHNumerator);
    }
    if (inSparsity != 0.0f) ThinOut(mH, inSparsity);
    std::copy_n(mWNumerator.data(), inFreeColumns * mW.rows(), mW.data());
    NormalizeColumns(mW, inFreeColumns);
    return !IsCancelled();
}

void FactorizeNMF(const array& inV, array& outW, std::uint64_t inComponents, std::uint64_t inIterations, float inBeta,
                  float inProgressShare, const std::atomic<bool>* inCancel, volatile float* ioProgress) {
    outW.resize(inV.rows(), inComponents);
    Factorization factors(inV, inComponents, inBeta, inCancel);
    Factorization::FillWithRandomValues(factors.GetW().data(), factors.GetW().size());
    Factorization::FillWithRandomValues(factors.GetH().data(), factors.GetH().size());
    for (std::uint64_t i = 0; i < inIterations && factors.Improve(inComponents); ++i)
        *ioProgress = *ioProgress + inProgressShare / static_cast<float>(inIterations);
    std::copy_n(factors.GetW().data(), outW.size(), outW.data());
}

void FactorizeWithFixedBasis(const array& inV, const array& inFixedBasis, array& outFree, array& outFixed,
                             std::uint64_t inFreeComponents, std::int64_t inIterations, float inBeta, float inSparsity,
                             float inProgressShare, const std::atomic<bool>* inCancel, volatile float* ioProgress,
                             bool inUpdateAllColumns) {
    const std::uint64_t components = inFreeComponents + inFixedBasis.cols();
    Factorization factors(inV, components, inBeta, inCancel);
    array& w = factors.GetW();
    Factorization::FillWithRandomValues(w.data(), inFreeComponents * w.rows());
    Factorization::NormalizeColumns(w, inFreeComponents);
    std::copy_n(inFixedBasis.data(), inFixedBasis.size(), w.column(inFreeComponents));
    Factorization::FillWithRandomValues(factors.GetH().data(), factors.GetH().size());
    for (std::int64_t i = 0; i < inIterations; ++i) {
        if (!factors.Improve(inUpdateAllColumns ? components : inFreeComponents, inSparsity)) return;
        *ioProgress = *ioProgress + inProgressShare / static_cast<float>(inIterations);
    }
    if (inCancel && *inCancel) return;
    MultiplyComponents(w, factors.GetH(), 0, inFreeComponents, outFree);
    MultiplyComponents(w, factors.GetH(), inFreeComponents, inFixedBasis.cols(), outFixed);
}

}  // namespace vtb
