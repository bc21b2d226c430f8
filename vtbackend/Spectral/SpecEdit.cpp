#include "vtbackend/Spectral/SpecEdit.h"

#include "vtbackend/layers/dsp/Decibels.h"
#include "vtbackend/layers/dsp/Filtering.h"
#include "vtbackend/layers/dsp/Windowing.h"
#include "vtbackend/layers/vuridevideraz/Transform.h"
#include "vtbackend/Spectral/BitMask.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <numbers>
#include <utility>
#include <vector>

namespace vtb::spectral {

class SpecEdit::Work {
public:
    virtual ~Work() = default;
    virtual void PreProcess(const float* inSamples, std::int32_t inCount) = 0;
    virtual std::int32_t Process(const float* inSamples, float* outSamples, std::int32_t inCount) = 0;
};

/// A band without a mask.
class SpecEdit::BandWork : public Work {
public:
    explicit BandWork(dsp::FFTFilt inFilter) : mFilter(std::move(inFilter)) { mFilter.Initialize(); }

    void PreProcess(const float*, std::int32_t) override {}
    std::int32_t Process(const float* inSamples, float* outSamples, std::int32_t inCount) override {
        return mFilter.Process(inSamples, outSamples, inCount);
    }

private:
    dsp::FFTFilt mFilter;
};

/// The frames overlap, so that each sample lies in several. Every frequency of a frame is scaled by the mask's value at
/// its place, and the frames are added up again. Two frames at a time are the real and the imaginary part of one
/// transform.
class SpecEdit::MaskWork : public Work {
public:
    MaskWork(const SpecEdit& inEdit, std::int64_t inStart);

    void PreProcess(const float* inSamples, std::int32_t inCount) override { AppendInput(inSamples, inCount); }
    std::int32_t Process(const float* inSamples, float* outSamples, std::int32_t inCount) override;

private:
    using Transform = vuridevideraz::transform::FFTImpl<vuridevideraz::FFTState_Complex_Double_Deinterleaved, double>;
    static constexpr std::size_t kPoints = 3;  // of the mask, averaged for each bin
    using BinRows = std::array<std::uint32_t, kPoints>;
    using Column = std::vector<std::uint8_t>;  // the mask's cells at one time, and behind them one that is not selected

    void MakeWindows(std::size_t inOverlap, int inExponent);
    void MakeRows(double inLowCut, double inHighCut);
    void MakeGains();

    std::int32_t AppendInput(const float* inSamples, std::int32_t inCount);
    std::int32_t TakeOutput(float* outSamples, std::int32_t inCount);
    void EditFrames();
    void NoiseReduceSamples();
    void ScaleBins();
    void ReadColumn(std::int64_t inFrameTime, Column& outColumn) const;
    double GetGain(const Column& inColumn, std::size_t inBin) const;
    void AddFrame(const std::vector<double>& inFrame, float* outSamples);

    const Settings mSettings;
    const std::size_t mSize;  // of a frame
    const std::size_t mHop;   // from one frame to the next

    std::vector<BinRows> mRows;  // of each bin's points in a column
    std::vector<double> mGains;  // for each sum of a bin's cells
    Column mFirstColumn;
    Column mSecondColumn;

    std::vector<double> mAnalysisWindow;
    std::vector<double> mInverseWindow;
    std::vector<double> mSynthesisWindow;

    Transform mTransform;
    std::vector<double> mFirst;  // the frames of a pair
    std::vector<double> mSecond;
    std::vector<float> mInput;    // from the first sample of the next frame on
    std::int64_t mFramePosition;  // of that sample on the mask's time axis
    std::vector<double> mSum;     // of the frames, from the next output sample on
    std::vector<float> mOutput;   // of a pair
    std::size_t mTaken;           // samples of it that were handed out
};

SpecEdit::MaskWork::MaskWork(const SpecEdit& inEdit, std::int64_t inStart)
    : mSettings(inEdit.mSettings),
      mSize(inEdit.mFFTSize),
      mHop(inEdit.mFFTSize / inEdit.mOverlap),
      mFirst(mSize),
      mSecond(mSize),
      mFramePosition(inStart - inEdit.mPreProcess),
      mOutput(2 * mHop),
      mTaken(mOutput.size()) {
    MakeWindows(inEdit.mOverlap, mSettings.algorithm == kSpectralAlgorithm_MaskEdit ? 4 : 5);
    MakeRows(inEdit.mLowCut, inEdit.mHighCut);
    MakeGains();
    mTransform.SetSize(static_cast<std::uint32_t>(mSize));
    mInput.reserve(3 * mSize);
}

void SpecEdit::MaskWork::MakeWindows(std::size_t inOverlap, int inExponent) {
    constexpr int kWindowType = 8453;
    constexpr double kAttenuation = 140.0, kSmallest = 1e-7;
    mAnalysisWindow.resize(mSize);
    dsp::GetFFTWindow(mAnalysisWindow.data(), static_cast<std::uint32_t>(mSize), 1.0, kWindowType, kAttenuation);
    mInverseWindow.resize(mSize);
    std::transform(mAnalysisWindow.begin(), mAnalysisWindow.end(), mInverseWindow.begin(),
                   [](double inValue) { return inValue > kSmallest ? 1.0 / inValue : 0.0; });

    // Ten samples a hop shorter than the frame.
    const std::size_t length =
        std::max(std::min<std::size_t>(mHop, 4), std::max<std::size_t>(mHop, 11) - 10) * inOverlap;
    mSynthesisWindow.resize(length);
    for (std::size_t i = 0; i < length; ++i) {
        const double place = static_cast<double>(i) / static_cast<double>(length);
        mSynthesisWindow[i] = std::pow(std::cos(2.0 * std::numbers::pi * (place + 0.5)) + 1.0, inExponent);
    }
    double sum = 0.0;  // of all frames at one sample
    for (std::size_t i = mHop / 2; i < length; i += mHop) sum += mSynthesisWindow[i];
    for (double& value : mSynthesisWindow) value /= sum;
    mSum.resize(length);
}

/// Where each bin looks into the mask: at its frequency, and at one and two thirds of the way to the next.
void SpecEdit::MaskWork::MakeRows(double inLowCut, double inHighCut) {
    const std::uint32_t height = mSettings.mask->GetHeight(), notSelected = height;
    constexpr double kLowestLogarithmic = 1.0 / 4096.0;  // of the sample rate
    const double binWidth = mSettings.sampleRate / static_cast<double>(mSize);
    const double low =
        mSettings.isLogarithmic ? std::max(inLowCut, mSettings.sampleRate * kLowestLogarithmic) : inLowCut;
    const auto getRow = [&](double inFrequency) {
        if (height == 0 || !(inFrequency >= low && inFrequency <= inHighCut)) return notSelected;
        const double place = mSettings.isLogarithmic ? std::log(inFrequency / low) / std::log(inHighCut / low)
                                                     : (inFrequency - low) / (inHighCut - low);
        return static_cast<std::uint32_t>(std::clamp(place, 0.0, 1.0) * (height - 1));
    };
    mRows.resize(mSize / 2 + 1);
    for (std::size_t bin = 0; bin < mRows.size(); ++bin)
        for (std::size_t point = 0; point < kPoints; ++point)
            mRows[bin][point] = getRow((static_cast<double>(bin) + static_cast<double>(point) / kPoints) * binWidth);
    mFirstColumn.resize(height + std::size_t(1));
    mSecondColumn.resize(height + std::size_t(1));
}

void SpecEdit::MaskWork::MakeGains() {
    constexpr std::size_t kFullSum = kPoints * 255;
    constexpr double kDeepestFloor = -200.0;
    const auto [low, high] = std::minmax({mSettings.unselectedLevel, mSettings.selectedLevel});
    const double range = high - low, lowGain = dsp::DecibelsToGain(low), highGain = dsp::DecibelsToGain(high);
    const double floor = dsp::DecibelsToGain(std::clamp(low, kDeepestFloor, 0.0));
    const double exponent = mSettings.mask->GetExponent();
    mGains.resize(kFullSum + 1);
    for (std::size_t sum = 0; sum <= kFullSum; ++sum) {
        double selected = static_cast<double>(sum) / kFullSum;
        if (mSettings.unselectedLevel > mSettings.selectedLevel) selected = 1.0 - selected;
        if (selected < 1.0 && exponent != 1.0) selected = std::pow(selected, 1.0 / exponent);
        double gain = 0.0;
        switch (mSettings.mask->GetMappingMode()) {
            case BitMask::kMappingMode_Linear:
                gain = (highGain - lowGain) * selected + lowGain;
                break;
            case BitMask::kMappingMode_InverseDecibels:
                gain = 1.0 - dsp::DecibelsToGain((1.0 - selected) * range + low);
                break;
            default:
                gain = dsp::DecibelsToGain(range * selected + low);
        }
        mGains[sum] = mSettings.isInverse ? std::min(gain, highGain) : std::max(gain, floor);
    }
}

std::int32_t SpecEdit::MaskWork::Process(const float* inSamples, float* outSamples, std::int32_t inCount) {
    std::int32_t taken = 0, written = TakeOutput(outSamples, inCount);
    while (written < inCount) {
        taken += AppendInput(inSamples + taken, inCount - taken);
        if (mInput.size() < mSize + mHop) return written;  // was not pre-processed
        EditFrames();
        written += TakeOutput(outSamples + written, inCount - written);
    }
    AppendInput(inSamples + taken, inCount - taken);
    return written;
}

std::int32_t SpecEdit::MaskWork::AppendInput(const float* inSamples, std::int32_t inCount) {
    const std::size_t count = std::min<std::size_t>(static_cast<std::size_t>(inCount), 3 * mSize - mInput.size());
    mInput.resize(mInput.size() + count);
    dsp::CopyFinite(count, inSamples, mInput.data() + mInput.size() - count);
    return static_cast<std::int32_t>(count);
}

std::int32_t SpecEdit::MaskWork::TakeOutput(float* outSamples, std::int32_t inCount) {
    const std::size_t count = std::min(static_cast<std::size_t>(inCount), mOutput.size() - mTaken);
    std::copy_n(mOutput.data() + mTaken, count, outSamples);
    mTaken += count;
    return static_cast<std::int32_t>(count);
}

void SpecEdit::MaskWork::EditFrames() {
    if (mSettings.algorithm == kSpectralAlgorithm_MaskEdit) {
        NoiseReduceSamples();
    } else {
        std::copy_n(mInput.data(), mSize, mFirst.data());
        std::copy_n(mInput.data() + mHop, mSize, mSecond.data());
    }
    AddFrame(mFirst, mOutput.data());
    AddFrame(mSecond, mOutput.data() + mHop);
    mTaken = 0;
    mInput.erase(mInput.begin(), mInput.begin() + static_cast<std::ptrdiff_t>(2 * mHop));
    mFramePosition += static_cast<std::int64_t>(2 * mHop);
}

void SpecEdit::MaskWork::NoiseReduceSamples() {
    const float* const first = mInput.data();
    const float* const second = first + mHop;
    for (std::size_t i = 0; i < mSize; ++i) {
        mFirst[i] = first[i] * mAnalysisWindow[i];
        mSecond[i] = second[i] * mAnalysisWindow[i];
    }
    mTransform.ProcessFwd(mFirst.data(), mSecond.data(), mFirst.data(), mSecond.data());
    ReadColumn(mFramePosition, mFirstColumn);
    ReadColumn(mFramePosition + static_cast<std::int64_t>(mHop), mSecondColumn);
    ScaleBins();
    mTransform.ProcessInv(mFirst.data(), mSecond.data(), mFirst.data(), mSecond.data());
    for (std::size_t i = 0; i < mSize; ++i) {
        mFirst[i] *= mInverseWindow[i];
        mSecond[i] *= mInverseWindow[i];
    }
    if (!mSettings.isInverse) return;
    for (std::size_t i = 0; i < mSize; ++i) {
        mFirst[i] = first[i] - mFirst[i];
        mSecond[i] = second[i] - mSecond[i];
    }
}

/// The spectrum of the first frame is what is symmetric in the common one, that of the second what is antisymmetric.
void SpecEdit::MaskWork::ScaleBins() {
    for (std::size_t bin = 0; bin <= mSize / 2; ++bin) {
        const std::size_t mirrored = (mSize - bin) % mSize;
        const double firstGain = 0.5 * GetGain(mFirstColumn, bin), secondGain = 0.5 * GetGain(mSecondColumn, bin);
        const double firstReal = (mFirst[bin] + mFirst[mirrored]) * firstGain;
        const double firstImaginary = (mSecond[bin] - mSecond[mirrored]) * firstGain;
        const double secondReal = (mFirst[bin] - mFirst[mirrored]) * secondGain;
        const double secondImaginary = (mSecond[bin] + mSecond[mirrored]) * secondGain;
        mFirst[bin] = firstReal + secondReal;
        mSecond[bin] = secondImaginary + firstImaginary;
        mFirst[mirrored] = firstReal - secondReal;
        mSecond[mirrored] = secondImaginary - firstImaginary;
    }
}

void SpecEdit::MaskWork::ReadColumn(std::int64_t inFrameTime, Column& outColumn) const {
    const BitMask& mask = *mSettings.mask;
    const auto size = static_cast<std::int64_t>(mSize);
    const double time =
        static_cast<double>(inFrameTime + size / 4 + size / 3) / static_cast<double>(mSettings.sampleCount);
    if (!mask.GetMask() || !(time >= 0.0 && time < 1.0)) {
        std::fill(outColumn.begin(), outColumn.end(), std::uint8_t(0));
        return;
    }
    const std::size_t width = mask.GetWidth();
    const std::uint8_t* cell = mask.GetMask() + static_cast<std::size_t>(static_cast<double>(width) * time);
    for (std::size_t row = 0; row < mask.GetHeight(); ++row, cell += width) outColumn[row] = *cell;
}

double SpecEdit::MaskWork::GetGain(const Column& inColumn, std::size_t inBin) const {
    const BinRows& rows = mRows[inBin];
    return mGains[std::size_t(inColumn[rows[0]]) + inColumn[rows[1]] + inColumn[rows[2]]];
}

/// Adds the frame and gives the samples that no later frame touches.
void SpecEdit::MaskWork::AddFrame(const std::vector<double>& inFrame, float* outSamples) {
    for (std::size_t i = 0; i < mSum.size(); ++i) mSum[i] += inFrame[i] * mSynthesisWindow[i];
    std::copy_n(mSum.begin(), mHop, outSamples);
    std::copy(mSum.begin() + static_cast<std::ptrdiff_t>(mHop), mSum.end(), mSum.begin());
    std::fill(mSum.end() - static_cast<std::ptrdiff_t>(mHop), mSum.end(), 0.0);
}

SpecEdit::SpecEdit() {
    CalculateInternals();
}

SpecEdit::~SpecEdit() = default;

// Settings.

void SpecEdit::SetBitMask(const boost::intrusive_ptr<BitMask>& inMask) {
    mSettings.mask = BitMask::CreateByCopy(inMask);  // the caller goes on painting it
    CalculateInternals();
}

void SpecEdit::SetSampleRate(double inRate) {
    if (!(inRate > 0.0)) return;
    mSettings.sampleRate = inRate;
    CalculateInternals();
}

void SpecEdit::SetFreqRange(double inLow, double inHigh) {
    if (!std::isfinite(inLow) || !std::isfinite(inHigh)) return;
    mSettings.lowFrequency = inLow;
    mSettings.highFrequency = inHigh;
    CalculateInternals();
}

void SpecEdit::SetGainLevels(double inUnselected, double inSelected) {
    mSettings.unselectedLevel = inUnselected;
    mSettings.selectedLevel = inSelected;
    CalculateInternals();
}

void SpecEdit::SetFadeInOut(bool inFadeIn, bool inFadeOut) {
    mSettings.fadesIn = inFadeIn;
    mSettings.fadesOut = inFadeOut;
}

void SpecEdit::CalculateInternals() {
    Deinitialize();
    const bool isEverything = mSettings.highFrequency == 0.0;
    const double low = isEverything ? 0.0 : mSettings.lowFrequency;
    const double high = isEverything ? mSettings.sampleRate / 2.0 : mSettings.highFrequency;
    constexpr double kLowestLogarithmic = 5.0, kNarrowestBand = 0.5;  // Hz
    mLowCut = mSettings.isLogarithmic ? std::max(low, kLowestLogarithmic) : low;
    mHighCut = std::max(high, low + kNarrowestBand);
    mFFTSize = ChooseFFTSize(low, high);
    mOverlap = ChooseOverlap();
    mPreProcess = mSettings.mask ? mFFTSize + mFFTSize / mOverlap : 0;
    mLatency = mSettings.mask ? mPreProcess : static_cast<std::uint32_t>(MakeBandFilter().GetLatency());
}

/// Narrow bands need fine frequencies, short ranges fine times.
std::uint32_t SpecEdit::ChooseFFTSize(double inLow, double inHigh) const {
    constexpr std::uint32_t kUnchangedSize = 2048, kSmallest = 64, kSmallestForBand = 512, kLargest = 32768;
    constexpr std::uint32_t kLimitedSize = 1024;
    constexpr std::int64_t kUnknownLength = 441000;
    // The next power of two above a value.
    const auto getPowerAbove = [](double inValue) {
        return std::uint32_t(2) << std::ilogb(std::clamp<double>(inValue, 1.0, kLargest));
    };
    std::uint32_t size = kUnchangedSize;
    if (mSettings.algorithm == kSpectralAlgorithm_MaskEdit) {
        double width = std::abs(inHigh - inLow);
        if (inLow > 1.0) width = std::min(width, 1.5 * inLow);
        if (inHigh > 1.0) width = std::min(width, 1.5 * inHigh);
        const double bandsInRate = mSettings.sampleRate / std::max(width, 0.1);
        size = std::clamp(getPowerAbove(bandsInRate * (mSettings.mask ? 16.0 : 64.0)), kSmallestForBand, kLargest);
        const std::int64_t length = mSettings.sampleCount == 0 ? kUnknownLength : mSettings.sampleCount;
        const double bound = 0.75 * static_cast<double>(length);
        if (size > bound) size = std::max(getPowerAbove(bound), kSmallest);
    }
    if (!mSettings.isSizeLimited) return size;
    return mSettings.sampleCount == 0 ? kLimitedSize : std::min(size, kLimitedSize);
}

std::uint32_t SpecEdit::ChooseOverlap() const {
    constexpr std::int64_t kFewestHops = 64, kLargest = 32;
    const std::uint32_t overlap = mSettings.algorithm == kSpectralAlgorithm_MaskEdit ? 8 : 16;
    const std::int64_t count = mSettings.sampleCount;
    if (count <= kLargest || count / (mFFTSize / overlap) >= kFewestHops) return overlap;
    const std::int64_t wanted = std::min(mFFTSize * kFewestHops / count, kLargest);
    return std::uint32_t(2) << std::ilogb(static_cast<double>(wanted - 1));
}

dsp::FFTFilt SpecEdit::MakeBandFilter() const {
    dsp::FFTFilt filter;
    filter.SetFilterOrder(mFFTSize);
    filter.SetBandPassCutoffs(mLowCut / mSettings.sampleRate, mHighCut / mSettings.sampleRate, false);
    return filter;
}

// Work.

void SpecEdit::Initialize(std::int64_t inStart, std::int64_t inOutputPosition) {
    if (mWork) return;
    if (mSettings.mask)
        mWork = std::make_unique<MaskWork>(*this, inStart);
    else
        mWork = std::make_unique<BandWork>(MakeBandFilter());
    mOutputPosition = inOutputPosition;
}

void SpecEdit::Deinitialize() {
    mWork.reset();
}

int SpecEdit::PreProcess(const float* inSamples, std::int32_t inCount) {
    if (mWork && inCount > 0) mWork->PreProcess(inSamples, inCount);
    return 0;
}

int SpecEdit::Process(const float* inSamples, float* outSamples, std::int32_t inCount) {
    if (!mWork || inCount <= 0) return 0;
    const std::int32_t written = mWork->Process(inSamples, outSamples, inCount);
    HandleCrossfade(outSamples, written);
    mOutputPosition += written;
    return written;
}

/// The selected part begins and ends in silence, so that it joins what lies around the range.
void SpecEdit::HandleCrossfade(float* ioSamples, std::int32_t inCount) const {
    const std::int64_t length = mSettings.crossfade, end = mSettings.sampleCount;
    if (std::min(length, end / 2 - 1) <= 1) return;
    const std::int64_t first = mOutputPosition - mLatency, last = first + inCount;  // within the range
    const auto scale = [&](std::int64_t inPosition, double inPlace) {
        ioSamples[inPosition - first] *= static_cast<float>((1.0 - std::cos(std::numbers::pi * inPlace)) / 2.0);
    };
    if (mSettings.fadesIn) {
        for (std::int64_t i = first; i < std::min(length, last); ++i)
            scale(i, static_cast<double>(std::max<std::int64_t>(i, 0)) / static_cast<double>(length));
    }
    if (mSettings.fadesOut) {
        for (std::int64_t i = std::max(first, end - length); i < std::min(end, last); ++i)
            scale(i, static_cast<double>(end - i) / static_cast<double>(length));
    }
}

}  // namespace vtb::spectral
