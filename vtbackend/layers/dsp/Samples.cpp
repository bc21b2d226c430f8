/*
 * Converts 24-bit samples, computes fade curves and applies gains to planar audio block by block.
 * GainTransition queues ramps by offset and cuts each block where they start and end, so
 * ApplyGainWithRamping gets stretches with one straight ramp each and passes constant ones on to
 * ApplyGain. AudioBuffer lays its channels one after another and hands out pointers into them.
 * MultiChannelDelayBuffer publishes a total frame count, from which readers work out where the
 * oldest frame lies in the rings.
 */
#include "vtbackend/layers/dsp/Samples.h"

#include "vtbackend/layers/vuridevideraz/Utility.h"

#include <algorithm>
#include <cmath>
#include <numbers>

namespace dsp {

namespace {
constexpr float kFullScale24Bit = 8388608.0f;
}

float Type_24Bit::ConvertToNormalizedFloat(const void* inBytes) {
    const auto* bytes = static_cast<const std::uint8_t*>(inBytes);
    const std::uint32_t value = bytes[0] | bytes[1] << 8 | bytes[2] << 16;
    // The shift up by 8 puts bit 23 in the sign bit and the shift back copies it down: the bytes
    // FF FF FF become -1, which gives -1 / 8388608.
    return static_cast<float>(static_cast<std::int32_t>(value << 8) >> 8) / kFullScale24Bit;
}

void Type_24Bit::ConvertFromNormalizedFloat(float inValue, void* outBytes) {
    // NaN is turned to 0 first, because clamp would let it through and converting it to an integer
    // is undefined.
    const float scaled = std::isnan(inValue) ? 0.0f : inValue * kFullScale24Bit;
    const auto value = static_cast<std::int32_t>(std::clamp(scaled, -kFullScale24Bit, kFullScale24Bit - 1));
    auto* bytes = static_cast<std::uint8_t*>(outBytes);
    for (int i = 0; i < 3; ++i) bytes[i] = static_cast<std::uint8_t>(value >> (8 * i));
}

void Type_24Bit::ConvertToNormalizedFloatAverageAdd(const void* inBytes, float& ioSum) {
    ioSum += ConvertToNormalizedFloat(inBytes);
}

double WhiteNoise::fRandom() {
    return static_cast<double>(mRandom()) / static_cast<double>(std::mt19937::max());
}

float GetCosineVerticalModifier(float inCurve) {
    return inCurve;
}

float CalculateCosineFadeValue(float inPosition, float inModifier) {
    if (!(inPosition > 0.0f)) return 0.0f;
    if (inPosition >= 1.0f) return 1.0f;
    const double gain = (1.0 - std::cos(std::numbers::pi * inPosition)) / 2.0;
    // The exponent is 2 to the power of minus the modifier: half way, where the plain cosine gives
    // 0.5, a modifier of 1 gives about 0.71 and one of -1 gives 0.25.
    return static_cast<float>(inModifier == 0.0f ? gain : std::pow(gain, std::exp2(-inModifier)));
}

float CalculateLogFadeValue(float inPosition, float inCurve) {
    if (!(inPosition > 0.0f)) return 0.0f;
    if (inPosition >= 1.0f || inCurve == 0.0f) return std::min(inPosition, 1.0f);
    // The curve counts double here: at 0.5 the exponent is 0.5, and position 0.25 gives 0.5.
    return static_cast<float>(std::pow(double{inPosition}, std::exp2(-2.0 * inCurve)));
}

void AudioBuffer::Init(std::uint32_t inChannels, std::uint32_t inFrames) {
    const auto needed = std::size_t{inChannels} * inFrames;
    // Init never shrinks the vector, so going from 2 x 100 to 4 x 50 keeps the same memory while
    // the borders between channels move.
    if (needed > mSamples.size()) mSamples.assign(needed, 0.0f);
    mFloatPointers.resize(inChannels);
    mVoidPointers.resize(inChannels);
    mChannelCount = inChannels;
    mCapacity = mFrameCount = inFrames;
}

float** AudioBuffer::GetBuffersAsFloats(std::int64_t inOffset) {
    for (std::size_t channel = 0; channel < mChannelCount; ++channel)
        mFloatPointers[channel] = mSamples.data() + channel * mCapacity + inOffset;
    return mFloatPointers.data();
}

void** AudioBuffer::GetBuffersAsVoid(std::int64_t inOffset) {
    std::copy_n(GetBuffersAsFloats(inOffset), mChannelCount, mVoidPointers.begin());
    return mVoidPointers.data();
}

void ApplyGain(float* const* ioChannels, std::int32_t inChannels, std::int64_t inOffset, std::int64_t inFrames,
               float inGain) {
    if (inGain == 1.0f || inFrames <= 0) return;
    const auto frames = static_cast<std::size_t>(inFrames);
    for (std::int32_t channel = 0; channel < inChannels; ++channel) {
        float* samples = ioChannels[channel] + inOffset;
        if (inGain == 0.0f) {
            vuridevideraz::utility::Zero(frames, samples);
        } else {
            vuridevideraz::utility::MulConstant_InPlace(frames, samples, inGain);
        }
    }
}

void ApplyGainWithRamping(float* const* ioChannels, std::int32_t inChannels, std::int64_t inFrames, float inStart,
                          float inEnd) {
    ApplyGainWithRamping(ioChannels, inChannels, 0, inFrames, inStart, inEnd);
}

void ApplyGainWithRamping(float* const* ioChannels, std::int32_t inChannels, std::int64_t inOffset,
                          std::int64_t inFrames, float inStart, float inEnd) {
    if (inStart == inEnd) return ApplyGain(ioChannels, inChannels, inOffset, inFrames, inStart);
    const double step = (double{inEnd} - inStart) / static_cast<double>(inFrames);
    for (std::int32_t channel = 0; channel < inChannels; ++channel) {
        float* samples = ioChannels[channel] + inOffset;
        for (std::int64_t i = 0; i < inFrames; ++i) {
            const auto gain = static_cast<float>(inStart + static_cast<double>(i) * step);
            samples[i] = gain == 0.0f ? 0.0f : samples[i] * gain;
        }
    }
}

GainTransition::GainTransition(int inMaxRamps) {
    mWaiting.reserve(static_cast<std::size_t>(std::max(inMaxRamps, 0)) + 1);
}

void GainTransition::SetCurrentGain(float inGain) {
    mWaiting.clear();
    mRemaining = 0;
    mGain = mTarget = inGain;
}

void GainTransition::RampTo(std::int64_t inOffset, std::int64_t inDuration, float inTarget) {
    // Looks through all waiting ramps, not just the last: a repeated close at 10 must not be
    // queued again behind an opening at 20.
    const bool isKnown = std::any_of(mWaiting.begin(), mWaiting.end(), [&](const Ramp& inRamp) {
        return inRamp.offset == inOffset && inRamp.target == inTarget;
    });
    if (isKnown || inTarget == (mWaiting.empty() ? mTarget : mWaiting.back().target)) return;
    if (mWaiting.size() == mWaiting.capacity()) mWaiting.pop_back();  // where the gain ends counts most
    mWaiting.push_back({inOffset, inDuration, inTarget});
}

void GainTransition::StartDueRamps(std::int64_t inPosition) {
    // Ramps that are due together are taken in turn and the last one wins; it starts from the gain
    // in force at that moment.
    while (!mWaiting.empty() && mWaiting.front().offset <= inPosition) {
        mTarget = mWaiting.front().target;
        mRemaining = std::max<std::int64_t>(mWaiting.front().duration, 0);
        if (mRemaining == 0) mGain = mTarget;
        mWaiting.erase(mWaiting.begin());
    }
}

void GainTransition::Process(float* const* ioChannels, std::int32_t inChannels, std::int64_t inFrames) {
    for (std::int64_t position = 0; position < inFrames;) {
        StartDueRamps(position);
        // StartDueRamps has taken everything up to this position, so the next offset lies beyond
        // it and count is at least 1.
        std::int64_t count = (mWaiting.empty() ? inFrames : std::min(inFrames, mWaiting.front().offset)) - position;
        float next = mGain;
        if (mRemaining > 0) {
            count = std::min(count, mRemaining);
            const double part = static_cast<double>(count) / static_cast<double>(mRemaining);
            // Each part covers its share of the way still left: towards 1 over 128 frames, 48
            // frames lead from 0 to 0.375 and the next 48 of 80 to 0.75. The last part takes the
            // target itself, so no rounding error stays behind.
            next = count == mRemaining ? mTarget : static_cast<float>(mGain + (double{mTarget} - mGain) * part);
            mRemaining -= count;
        }
        ApplyGainWithRamping(ioChannels, inChannels, position, count, mGain, next);
        mGain = next;
        position += count;
    }
    // Makes the offsets count from the start of the next block: a ramp at 35 stands at 3 after a
    // block of 32.
    for (auto& ramp : mWaiting) ramp.offset -= inFrames;
}

void MultiChannelDelayBuffer::Init(std::uint32_t inChannels, std::uint32_t inCapacity) {
    mSamples = std::vector<std::atomic<float>>(std::size_t{inChannels} * inCapacity);
    mChannelCount = inChannels;
    mCapacity = inCapacity;
    Reset();
}

void MultiChannelDelayBuffer::Reset() {
    mWritten.store(0, std::memory_order_release);
}

void MultiChannelDelayBuffer::Write(const float* const* inChannels, std::uint32_t inFrames) {
    if (mCapacity == 0) return;
    const auto written = mWritten.load(std::memory_order_relaxed);
    // Of a block longer than the ring only the newest frames are stored: 13 frames for a ring of
    // 10 skip the first 3.
    const auto skipped = inFrames - std::min(inFrames, mCapacity);
    for (std::size_t channel = 0; channel < mChannelCount; ++channel) {
        auto* ring = mSamples.data() + channel * mCapacity;
        auto index = static_cast<std::uint32_t>((written + skipped) % mCapacity);
        for (auto frame = skipped; frame < inFrames; ++frame) {
            ring[index].store(inChannels[channel][frame], std::memory_order_relaxed);
            if (++index == mCapacity) index = 0;
        }
    }
    // Stored with release after the samples, so a reader that acquires this count also sees the
    // samples it covers.
    mWritten.store(written + inFrames, std::memory_order_release);
}

std::uint32_t MultiChannelDelayBuffer::GetValidFrames() const {
    return static_cast<std::uint32_t>(std::min<std::uint64_t>(mWritten.load(std::memory_order_acquire), mCapacity));
}

std::uint32_t MultiChannelDelayBuffer::Read(float* const* outChannels, std::uint32_t inOffset,
                                            std::uint32_t inFrames) const {
    const auto written = mWritten.load(std::memory_order_acquire);
    const auto valid = std::min<std::uint64_t>(written, mCapacity);
    if (inOffset >= valid) return 0;
    const auto frames = static_cast<std::uint32_t>(std::min<std::uint64_t>(inFrames, valid - inOffset));
    for (std::size_t channel = 0; channel < mChannelCount; ++channel) {
        const auto* ring = mSamples.data() + channel * mCapacity;
        // Written minus valid is the number of the oldest frame held: after 12 frames in a ring of
        // 10 it is frame 2, at index 2.
        auto index = static_cast<std::uint32_t>((written - valid + inOffset) % mCapacity);
        for (std::uint32_t frame = 0; frame < frames; ++frame) {
            outChannels[channel][frame] = ring[index].load(std::memory_order_relaxed);
            if (++index == mCapacity) index = 0;
        }
    }
    return frames;
}

}  // namespace dsp
