#include "vtbackend/AsyncOperations/analysis/Factorization.h"

#include "vtbackend/layers/vidavad/System.h"

#include <cblas.h>

#include <algorithm>
#include <cmath>
#include <mutex>
#include <numeric>

namespace vtb {

namespace {

constexpr float kEpsilon = Factorization::kEpsilon;
constexpr std::uint64_t kFramesAtOnce = 128;  // few enough for what belongs to them to stay in the processor's cache

int ToInt(std::uint64_t inSize) {
    return static_cast<int>(inSize);
}

enum Orientation { kPlain = CblasNoTrans, kTransposed = CblasTrans };

/// A B, each of them turned over if wanted, in place of the product or added to it.
void Multiply(const array& inA, Orientation inATurned, const array& inB, Orientation inBTurned, array& ioProduct,
              bool inAdd = false) {
    const std::uint64_t inner = inATurned == kPlain ? inA.cols() : inA.rows();
    if (ioProduct.size() == 0) return;
    cblas_sgemm(CblasColMajor, static_cast<CBLAS_TRANSPOSE>(inATurned), static_cast<CBLAS_TRANSPOSE>(inBTurned),
                ToInt(ioProduct.rows()), ToInt(ioProduct.cols()), ToInt(inner), 1.0f, inA.data(),
                ToInt(std::max<std::uint64_t>(1, inA.rows())), inB.data(),
                ToInt(std::max<std::uint64_t>(1, inB.rows())), inAdd ? 1.0f : 0.0f, ioProduct.data(),
                ToInt(ioProduct.rows()));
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

std::mutex sThreadsMutex;
int sFactorizations = 0, sUsualThreads = 1;

}  // namespace

Factorization::OneThread::OneThread() {
    const std::lock_guard lock(sThreadsMutex);
    if (sFactorizations++ > 0) return;
    sUsualThreads = openblas_get_num_threads();
    openblas_set_num_threads(1);
}

Factorization::OneThread::~OneThread() {
    const std::lock_guard lock(sThreadsMutex);
    if (--sFactorizations == 0) openblas_set_num_threads(sUsualThreads);
}

Factorization::Factorization(const array& inV, std::uint64_t inComponents, float inBeta,
                             const std::atomic<bool>* inCancel)
    : mV(inV), mBeta(inBeta), mCancel(inCancel) {
    mW.resize(inV.rows(), inComponents);
    mH.resize(inComponents, inV.cols());
    const std::uint64_t frames = std::min(kFramesAtOnce, inV.cols());
    mRatio.resize(inV.rows(), frames);
    mWNumerator.resize(inV.rows(), inComponents);
    mHNumerator.resize(inComponents, frames);
    if (mBeta == 1.0f) return;
    mPower.resize(inV.rows(), frames);
    mWDenominator.resize(inV.rows(), inComponents);
    mHDenominator.resize(inComponents, frames);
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

/// Makes ioRatio, which holds W H, what V has in its place. The epsilon lies inside the power: silence would else
/// become infinite.
void Factorization::CompareWithV(const float* inV, array& ioRatio, array& outPower) const {
    const std::uint64_t count = ioRatio.size();
    float* const ratio = ioRatio.data();
    if (mBeta == 1.0f) {
        for (std::uint64_t i = 0; i < count; ++i) ratio[i] = inV[i] / (ratio[i] + kEpsilon);
        return;
    }
    for (std::uint64_t i = 0; i < count; ++i) ratio[i] += kEpsilon;
    float* const power = outPower.data();
    RaiseToPower(count, ratio, mBeta - 1.0f, power);
    for (std::uint64_t i = 0; i < count; ++i) ratio[i] = power[i] / ratio[i] * inV[i];
}

/// Changes the levels of these frames, and adds up what W is to be changed by. Both start from the same W and H.
void Factorization::ImproveFrames(std::uint64_t inFirst, std::uint64_t inCount, float inSparsity) {
    const std::uint64_t components = mH.rows();
    array levels(mH.column(inFirst), components, inCount);
    array ratio(mRatio.data(), mV.rows(), inCount), numerator(mHNumerator.data(), components, inCount);
    array power(mPower.data(), mV.rows(), inCount), denominator(mHDenominator.data(), components, inCount);
    Multiply(mW, kPlain, levels, kPlain, ratio);
    CompareWithV(mV.column(inFirst), ratio, power);
    Multiply(ratio, kPlain, levels, kTransposed, mWNumerator, true);
    Multiply(mW, kTransposed, ratio, kPlain, numerator);
    if (mBeta == 1.0f) {
        MultiplyValues(levels.size(), numerator.data(), levels.data());
    } else {
        Multiply(power, kPlain, levels, kTransposed, mWDenominator, true);
        Multiply(mW, kTransposed, power, kPlain, denominator);
        UpdateByRatio(levels.size(), numerator.data(), denominator.data(), levels.data());
    }
    if (inSparsity != 0.0f) ThinOut(levels, inSparsity);
}

bool Factorization::Improve(std::uint64_t inFreeColumns, float inSparsity) {
    mWNumerator.fill(0.0f);
    mWDenominator.fill(0.0f);
    for (std::uint64_t first = 0; first < mH.cols(); first += kFramesAtOnce) {
        if (IsCancelled()) return false;
        ImproveFrames(first, std::min(kFramesAtOnce, mH.cols() - first), inSparsity);
    }
    if (mBeta == 1.0f)
        MultiplyValues(mW.size(), mW.data(), mWNumerator.data());
    else
        UpdateByRatio(mW.size(), mW.data(), mWDenominator.data(), mWNumerator.data());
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
