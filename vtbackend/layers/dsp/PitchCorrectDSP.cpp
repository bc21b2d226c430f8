#include "vtbackend/layers/dsp/Analysis.h"
#include "vtbackend/layers/vuridevideraz/Transform.h"
#include "vtbackend/layers/vuridevideraz/Utility.h"

#include <algorithm>
#include <bit>
#include <numeric>

namespace dsp {

namespace {

constexpr double kLowestPitch = 50.0, kHighestPitch = 1500.0;  // Hz
constexpr float kVoiced = 0.7f;                                // correlation of a stretch with a pitch
constexpr double kShortest = 0.012;                            // seconds that are compared at least
constexpr int kEnoughRate = 48000;                             // Hz, for comparing one lag after the other
constexpr float kFirstPeak = 0.9f;  // of the highest one: a period wins over its multiples, which match nearly as well

}  // namespace

/// Compares a window with itself, moved by every period that counts: the normalised autocorrelation
/// 2 * sum(x[i] * x[i + lag]) / sum(x[i]^2 + x[i + lag]^2), which is 1 for a perfect period.
class PitchCorrectDSP::PeriodFinder {
public:
    PeriodFinder(int inSampleRate, unsigned inFFTSize)
        : mShortest(static_cast<std::size_t>(inSampleRate / kHighestPitch)),
          mLongest(static_cast<std::size_t>(inSampleRate / kLowestPitch) + 1),
          mWindowSize(std::max<std::size_t>(inFFTSize, 2 * mLongest)),
          mStep(static_cast<std::size_t>(std::max(inSampleRate / kEnoughRate, 1))),
          mShortestPiece(static_cast<std::size_t>(kShortest * inSampleRate) / mStep),
          mCorrelation(mLongest + 2) {
        mTransform.SetSize(static_cast<std::uint32_t>(std::bit_ceil(mWindowSize + mLongest + 1)));
        mPadded.resize(mTransform.GetSize());
        mPairs.resize(mTransform.GetSize() + 2);
    }

    std::size_t GetWindowSize() const { return mWindowSize; }

    float Find(const float* inWindow) {
        Correlate(inWindow);
        if (const float period = FindPeriod(1); period > 0) return period;
        CorrelateNeighbours();
        return FindPeriod(mStep) * static_cast<float>(mStep);
    }

private:
    /// Lags count steps of so many samples, and so does the result; 0 when there is none.
    float FindPeriod(std::size_t inStep) const {
        const std::size_t longest = mLongest / inStep;
        // The peak at lag 0 ends where the correlation first falls below zero.
        std::size_t first = 1;
        while (first <= longest && mCorrelation[first] > 0.0f) ++first;
        first = std::max(first, std::max<std::size_t>(mShortest / inStep, 1));
        float highest = 0.0f;
        for (std::size_t lag = first; lag <= longest; ++lag)
            if (IsPeak(lag)) highest = std::max(highest, mCorrelation[lag]);
        if (highest < kVoiced) return 0.0f;
        for (std::size_t lag = first;; ++lag)
            if (IsPeak(lag) && mCorrelation[lag] >= kFirstPeak * highest) return Refine(lag);
    }

    bool IsPeak(std::size_t inLag) const {
        return mCorrelation[inLag] > mCorrelation[inLag - 1] && mCorrelation[inLag] >= mCorrelation[inLag + 1];
    }

    /// The top of the parabola through the peak and its neighbours.
    float Refine(std::size_t inLag) const {
        const float before = mCorrelation[inLag - 1], peak = mCorrelation[inLag], after = mCorrelation[inLag + 1];
        return static_cast<float>(inLag) + 0.5f * (before - after) / (before - 2.0f * peak + after);
    }

    void Correlate(const float* inWindow) {
        const float offset = std::accumulate(inWindow, inWindow + mWindowSize, 0.0f) / static_cast<float>(mWindowSize);
        mWindow.resize(mWindowSize);
        std::transform(inWindow, inWindow + mWindowSize, mWindow.begin(), [&](float s) { return s - offset; });
        // The zeros behind the window keep the transform's wrap-around out of the lags that count.
        std::fill(std::copy(mWindow.begin(), mWindow.end(), mPadded.begin()), mPadded.end(), 0.0f);
        mTransform.ProcessFwd(mPadded.data(), mPairs.data());
        for (std::size_t i = 0; i < mPairs.size(); i += 2) {
            mPairs[i] = mPairs[i] * mPairs[i] + mPairs[i + 1] * mPairs[i + 1];
            mPairs[i + 1] = 0.0f;
        }
        mTransform.ProcessInv(mPairs.data(), mPadded.data());

        double energy = 0.0;
        for (const float sample : mWindow) energy += 2.0 * Square(sample);
        for (std::size_t lag = 0; lag < mCorrelation.size(); ++lag) {
            mCorrelation[lag] = energy > kSilence ? static_cast<float>(2.0 * double{mPadded[lag]} / energy) : 0.0f;
            energy -= Square(mWindow[lag]) + Square(mWindow[mWindowSize - 1 - lag]);
        }
    }

    /// When the pitch moves fast, the whole window has none, but a period in its middle is still like the next.
    void CorrelateNeighbours() {
        const std::size_t size = mWindowSize / mStep;
        std::vector<float> window(size);
        std::vector<double> energies(size + 1);  // of all before
        for (std::size_t i = 0; i < size; ++i) {
            const float* const samples = &mWindow[i * mStep];
            window[i] = std::accumulate(samples, samples + mStep, 0.0f) / static_cast<float>(mStep);
            energies[i + 1] = energies[i] + Square(window[i]);
        }
        for (std::size_t lag = 0; lag <= mLongest / mStep + 1; ++lag) {
            const std::size_t count = std::min(std::max(lag, mShortestPiece), size - lag);
            const std::size_t first = (size - lag - count) / 2, second = first + lag;
            const double energy =
                energies[first + count] - energies[first] + energies[second + count] - energies[second];
            const double product = vuridevideraz::utility::Dot(count, &window[first], &window[second]);
            mCorrelation[lag] = energy > kSilence ? static_cast<float>(2.0 * product / energy) : 0.0f;
        }
    }

    static double Square(double inValue) { return inValue * inValue; }

    static constexpr double kSilence = 1e-6;  // energy of a window

    const std::size_t mShortest, mLongest, mWindowSize;
    const std::size_t mStep, mShortestPiece;  // samples; steps
    vuridevideraz::transform::FFTImpl<vuridevideraz::FFTState_Float, float> mTransform;
    std::vector<float> mWindow, mPadded, mPairs, mCorrelation;
};

PitchCorrectDSP::PitchCorrectDSP() = default;

PitchCorrectDSP::~PitchCorrectDSP() = default;

void PitchCorrectDSP::SetParameter(int inIndex, float inValue) {
    if (inIndex == 0) mReferenceChannel = static_cast<int>(inValue);
    if (inIndex == 1) mFFTSize = static_cast<unsigned>(std::clamp(inValue, 1024.0f, 4096.0f));
}

void PitchCorrectDSP::Resume() {
    mReceived = 0;
    mProfile.clear();
}

bool PitchCorrectDSP::Initialize(bool, bool) {
    mFinder = std::make_unique<PeriodFinder>(std::clamp(mSampleRate, 8000, 2000000), mFFTSize);
    // Each window lies around the middle of its block.
    mSamples.assign((mFinder->GetWindowSize() - GetBlockSize()) / 2, 0.0f);
    mProfile.reserve(static_cast<std::size_t>(mDuration / GetBlockSize() + 1));
    return true;
}

void PitchCorrectDSP::ProcessProfile(const float* const* inChannels, int inCount, bool) {
    if (!mFinder || mChannelCount < 1) return;
    const bool isThere = mReferenceChannel >= 0 && mReferenceChannel < mChannelCount;
    const float* const samples = inChannels[isThere ? mReferenceChannel : 0];
    mSamples.insert(mSamples.end(), samples, samples + inCount);
    mReceived += inCount;
    AnalyzeBlocks();
}

void PitchCorrectDSP::AnalyzeBlocks() {
    std::size_t start = 0;
    for (; start + mFinder->GetWindowSize() <= mSamples.size(); start += GetBlockSize())
        mProfile.push_back(mFinder->Find(&mSamples[start]));
    mSamples.erase(mSamples.begin(), mSamples.begin() + static_cast<std::ptrdiff_t>(start));
}

/// The last blocks look at silence behind the end.
void PitchCorrectDSP::ProcessFinished() {
    if (!mFinder) return;
    const std::size_t blocks = (static_cast<std::size_t>(mReceived) + GetBlockSize() - 1) / GetBlockSize();
    mSamples.resize(mFinder->GetWindowSize() + (blocks - mProfile.size()) * GetBlockSize());
    AnalyzeBlocks();
    mProfile.resize(blocks);
}

void PitchCorrectDSP::Suspend() {
    mFinder.reset();
    mSamples.clear();
}

}  // namespace dsp
