#include "vtbackend/Spectral/FFTUtils.h"

#include "vtbackend/layers/vuridevideraz/Utility.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <numbers>

namespace vtb::spectral {

namespace {

constexpr std::uint32_t kSmallestColumn = 2, kLargestColumn = 65536;
const double kReferenceLevel = std::log10(13000.0);

/// One half of a window with the length 2 x inHalf, at inIndex samples from its start.
double GetWindowValue(FFTWindowType inType, double inIndex, double inHalf) {
    const double wide = std::numbers::pi / inHalf * inIndex, narrow = std::numbers::pi / (inHalf - 1.0) * inIndex;
    switch (inType) {
        case kFFTWindowType_Bartlett:
            return 1.0 - std::abs(1.0 - inIndex / inHalf);
        case kFFTWindowType_Hann:
            return (1.0 - std::cos(wide)) * 0.5;
        case kFFTWindowType_Hamming:
            return 0.54 - 0.46 * std::cos(narrow);
        case kFFTWindowType_Blackman:
            return 0.42 - 0.5 * std::cos(wide) + 0.08 * std::cos(2.0 * wide);
        case kFFTWindowType_Welch: {
            const double distance = (inIndex - (inHalf - 1.0)) / inHalf;
            return 1.0 - distance * distance;
        }
        case kFFTWindowType_BlackmanHarris:
            break;  // so do numbers that no window has
    }
    return 0.35875 - 0.48829 * std::cos(narrow) + 0.14128 * std::cos(2.0 * narrow) - 0.01168 * std::cos(3.0 * narrow);
}

bool StartsAtZero(FFTWindowType inType) {
    return inType != kFFTWindowType_Bartlett && inType != kFFTWindowType_Hann;  // these do by themselves
}

}  // namespace

bool FFTUtils::Init(FFTWindowType inWindow, std::uint32_t inValuesPerColumn, double inFactor) {
    Release();
    if (!std::has_single_bit(inValuesPerColumn) || inValuesPerColumn < kSmallestColumn ||
        inValuesPerColumn > kLargestColumn)
        return false;
    mValuesPerColumn = inValuesPerColumn;
    SetWindow(inWindow, inFactor);
    mTransform.SetSize(2 * inValuesPerColumn);
    mSpectrum.resize(2 * inValuesPerColumn + 2);
    return true;
}

void FFTUtils::SetWindow(FFTWindowType inWindow, double inFactor) {
    const std::uint32_t length = 2 * mValuesPerColumn;
    const auto half = static_cast<std::uint32_t>(length * inFactor * 0.5);
    const std::uint32_t offset = mValuesPerColumn - half;
    mWindow.reset(new float[length]());
    for (std::uint32_t i = StartsAtZero(inWindow) ? 1 : 0; i <= half; ++i) {
        const auto value = static_cast<float>(GetWindowValue(inWindow, i, half) / inFactor);
        mWindow[offset + i] = value;
        if (offset + i > 0) mWindow[length - offset - i] = value;
    }
}

void FFTUtils::ApplyWindow(float* ioSamples) const {
    vuridevideraz::utility::Mul_InPlace(2 * mValuesPerColumn, mWindow.get(), ioSamples);
}

void FFTUtils::ComputeMagnitudes(float* ioSamples, float inRange, std::int32_t inLevels) {
    using namespace vuridevideraz::utility;
    constexpr std::uint32_t kDefaultColumn = 512;
    if (!IsInitialized()) Init(kFFTWindowType_BlackmanHarris, kDefaultColumn, 1.0);
    ApplyWindow(ioSamples);
    mTransform.ProcessFwd(ioSamples, mSpectrum.data());
    Magnitude(mValuesPerColumn, mSpectrum.data(), ioSamples);
    // Scaled only now: the squares of scaled silence would fall among the denormals.
    MulConstant_InPlace(mValuesPerColumn, ioSamples, 0.5f / static_cast<float>(mValuesPerColumn));
    MapMagnitudes(ioSamples, inRange, inLevels);
}

void FFTUtils::MapMagnitudes(float* ioMagnitudes, float inRange, std::int32_t inLevels) const {
    if (inRange <= 0.0f) {
        constexpr double kLinearReference = 5.4, kLinearDepth = 22.755556;
        const double zero = kReferenceLevel - kLinearReference;
        const auto floor = static_cast<float>(std::pow(10.0, zero - kLinearDepth));
        const auto gain = static_cast<float>(2.0 * std::pow(10.0, -zero));
        for (std::uint32_t i = 0; i < mValuesPerColumn; ++i)
            ioMagnitudes[i] = (ioMagnitudes[i] > floor ? ioMagnitudes[i] : floor) * gain;
        return;
    }
    constexpr double kLogarithmicReference = 4.56086408;
    const double bottom = kReferenceLevel - kLogarithmicReference - inRange / 20.0;  // of doubled magnitudes, log10
    const double decibelsPerOctave = 20.0 * std::log10(2.0), top = inLevels - 1.0;
    const auto floor = static_cast<float>(std::pow(10.0, bottom));
    const auto zero = static_cast<float>(bottom * std::log2(10.0) - 1.0);
    const auto stepsPerOctave = static_cast<float>(decibelsPerOctave * top / inRange);
    for (std::uint32_t i = 0; i < mValuesPerColumn; ++i) {
        const float audible = ioMagnitudes[i] > floor ? ioMagnitudes[i] : floor;  // the floor for NaN too
        ioMagnitudes[i] = std::clamp((std::log2(audible) - zero) * stepsPerOctave, 0.0f, static_cast<float>(top));
    }
}

}  // namespace vtb::spectral
