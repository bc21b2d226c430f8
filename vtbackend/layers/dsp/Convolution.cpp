#include "vtbackend/layers/dsp/Convolution.h"

#include "vtbackend/layers/dsp/Windowing.h"
#include "vtbackend/layers/vuridevideraz/Utility.h"

#include <algorithm>

namespace dsp {

using vuridevideraz::utility::Add_InPlace;
using vuridevideraz::utility::AddConstantProduct;
using vuridevideraz::utility::AddProductOfPairs;

namespace {

constexpr std::size_t kLongPartition = 1024;

}  // namespace

// Sample t hears tap k of sample t - k. When a block ends, its product with a partition that begins one block into the
// response is due at once, with one that begins two blocks into it a block later.

Convolution::Convolution(const std::vector<float>& inTaps) {
    const std::size_t count = inTaps.size(), shortEnd = std::min(count, 2 * kLongPartition);
    mFirstTaps.assign(inTaps.begin(), inTaps.begin() + static_cast<std::ptrdiff_t>(std::min(count, kStep)));
    if (count > kStep) mStages.emplace_back(kStep, &inTaps[kStep], shortEnd - kStep);
    if (count > shortEnd) mStages.emplace_back(kLongPartition, &inTaps[shortEnd], count - shortEnd);
}

void Convolution::Process(const float* inSamples, float* outSamples, std::size_t inCount) {
    for (std::size_t done = 0; done < inCount;) {
        const std::size_t count = std::min(inCount - done, kStep - mFilled);
        float* const recent = &mRecent[kStep + mFilled];
        float* const output = outSamples + done;
        CopyFinite(count, inSamples + done, recent);
        std::fill_n(output, count, 0.0f);
        for (std::size_t tap = 0; tap < mFirstTaps.size(); ++tap)
            AddConstantProduct(count, recent - tap, mFirstTaps[tap], output);
        for (const Stage& stage : mStages) Add_InPlace(count, stage.GetOutput() + mFilled, output);

        done += count;
        mFilled += count;
        if (mFilled < kStep) return;
        for (Stage& stage : mStages) stage.TakeStep(&mRecent[kStep]);
        std::copy_n(&mRecent[kStep], kStep, mRecent.data());
        mFilled = 0;
    }
}

Convolution::Stage::Stage(std::size_t inSize, const float* inTaps, std::size_t inCount)
    : mSize(inSize),
      mPartitionCount((inCount + inSize - 1) / inSize),
      mTransform(std::make_unique<Transform>()),
      mResponses(mPartitionCount * GetSpectrumSize()),
      mSpectra(mResponses.size()),
      mFrame(2 * inSize),
      mSum(GetSpectrumSize()),
      mFiltered(2 * inSize),
      mOutput(inSize),
      mNextOutput(inSize) {
    mTransform->SetSize(static_cast<std::uint32_t>(2 * inSize));
    for (std::size_t i = 0; i < mPartitionCount; ++i) {
        std::vector<float> taps(2 * inSize);
        std::copy_n(inTaps + i * inSize, std::min(inSize, inCount - i * inSize), taps.begin());
        mTransform->ProcessFwd(taps.data(), &mResponses[i * GetSpectrumSize()]);
    }
}

void Convolution::Stage::TakeStep(const float* inSamples) {
    std::copy_n(inSamples, kStep, &mFrame[mSize + mFilled]);
    mFilled += kStep;
    const std::size_t steps = mSize / kStep, step = mFilled / kStep;
    if (steps == 1) {
        TransformBlock();
        AddProducts(0, mPartitionCount);
        FinishOutput(mOutput);
    } else if (step == steps) {
        mOutput.swap(mNextOutput);
        TransformBlock();
    } else {  // a share of the work for the block after this one
        AddProducts(mPartitionCount * (step - 1) / (steps - 1), mPartitionCount * step / (steps - 1));
        if (step == steps - 1) FinishOutput(mNextOutput);
    }
}

void Convolution::Stage::TransformBlock() {
    mNewest = (mNewest + mPartitionCount - 1) % mPartitionCount;
    mTransform->ProcessFwd(mFrame.data(), &mSpectra[mNewest * GetSpectrumSize()]);
    std::copy_n(&mFrame[mSize], mSize, mFrame.data());
    std::fill(mSum.begin(), mSum.end(), 0.0f);
    mFilled = 0;
}

/// The first partition meets the newest block, the next one the block before.
void Convolution::Stage::AddProducts(std::size_t inFirst, std::size_t inEnd) {
    for (std::size_t i = inFirst; i < inEnd; ++i)
        AddProductOfPairs(mSize + 1, &mSpectra[(mNewest + i) % mPartitionCount * GetSpectrumSize()],
                          &mResponses[i * GetSpectrumSize()], mSum.data());
}

/// A product of spectra convolves in a circle: only the second half is what it should be.
void Convolution::Stage::FinishOutput(std::vector<float>& outSamples) {
    mTransform->ProcessInv(mSum.data(), mFiltered.data());
    std::copy_n(&mFiltered[mSize], mSize, outSamples.data());
}

}  // namespace dsp
