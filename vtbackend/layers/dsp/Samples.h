/// Sample conversion, fade curves, planar buffers and gain ramps.
#pragma once

#include <atomic>
#include <cstdint>
#include <random>
#include <vector>

namespace dsp {

struct Type_24Bit {                                              // three bytes, least significant first
    static float ConvertToNormalizedFloat(const void* inBytes);  // x / 8388608
    static void ConvertFromNormalizedFloat(float inValue,
                                           void* outBytes);  // x 8388608, clipped, cut toward zero; NaN: 0
    static void ConvertToNormalizedFloatAverageAdd(const void* inBytes, float& ioSum);
};
struct Tuning_Helper_Type_32BitFloat_32768 {
    static constexpr float kConvertFromNormalizedFloatMultiplier = 32768.0f;
};

class WhiteNoise {
public:
    explicit WhiteNoise(std::uint32_t inSeed = 1) : mRandom(inSeed) {}
    double fRandom();  // uniform, 0 to 1; same seed, same values

private:
    std::mt19937 mRandom;
};

// Fades rise from exactly 0 at position 0 to exactly 1 at position 1; positions beyond are cut to these. At a curve of
// 0 the cosine fade is the plain cosine and the logarithmic one a straight line; greater values rise earlier.
float GetCosineVerticalModifier(float inCurve);
float CalculateCosineFadeValue(float inPosition, float inModifier);
float CalculateLogFadeValue(float inPosition, float inCurve);

/// Planar samples. Pointers into it stay good until the next Init.
class AudioBuffer {
public:
    AudioBuffer() = default;
    AudioBuffer(std::uint32_t inChannels, std::uint32_t inFrames) { Init(inChannels, inFrames); }
    AudioBuffer(const AudioBuffer&) = default;
    AudioBuffer& operator=(const AudioBuffer&) = default;

    /// Keeps the memory, and what lies in it, when it is large enough; new memory is zeroed.
    void Init(std::uint32_t inChannels, std::uint32_t inFrames);
    std::uint32_t GetChannelCount() const { return mChannelCount; }
    std::uint32_t GetCapacity() const { return mCapacity; }
    std::uint32_t GetFrameCount() const { return mFrameCount; }  // frames held; the capacity after Init
    void SetFrameCount(std::uint32_t inFrames) { mFrameCount = inFrames; }

    // One pointer a channel; the array is the buffer's, set anew by every call.
    float** GetBuffersAsFloats(std::int64_t inOffset = 0);
    void** GetBuffersAsVoid(std::int64_t inOffset = 0);

private:
    std::uint32_t mChannelCount = 0, mCapacity = 0, mFrameCount = 0;
    std::vector<float> mSamples;
    std::vector<float*> mFloatPointers;
    std::vector<void*> mVoidPointers;
};

// A gain of 1 leaves samples as they are, one of 0 clears them, whatever they were. Ramps give frame i the gain
// start + i x (end - start) / frames, so the next block starts at the end gain.
void ApplyGain(float* const* ioChannels, std::int32_t inChannels, std::int64_t inOffset, std::int64_t inFrames,
               float inGain);
void ApplyGainWithRamping(float* const* ioChannels, std::int32_t inChannels, std::int64_t inFrames, float inStart,
                          float inEnd);
void ApplyGainWithRamping(float* const* ioChannels, std::int32_t inChannels, std::int64_t inOffset,
                          std::int64_t inFrames, float inStart, float inEnd);

/// A gain that moves in ramps, which may go on over several blocks. For the render side: no allocation after
/// construction.
class GainTransition {
public:
    explicit GainTransition(int inMaxRamps);  // ramps that may wait in one block, one more is spare
    void SetCurrentGain(float inGain);        // drops waiting ramps
    /// inOffset counts from the start of the next block. Callers say before every block where the gain should be: a
    /// target that is already reached or approached changes nothing.
    void RampTo(std::int64_t inOffset, std::int64_t inDuration, float inTarget);
    float GetCurrentGain() const { return mGain; }
    /// Moves on also without channels.
    void Process(float* const* ioChannels, std::int32_t inChannels, std::int64_t inFrames);

private:
    struct Ramp {
        std::int64_t offset, duration;
        float target;
    };
    void StartDueRamps(std::int64_t inPosition);

    float mGain = 1.0f;
    float mTarget = 1.0f;         // of the ramp that runs
    std::int64_t mRemaining = 0;  // frames of it
    std::vector<Ramp> mWaiting;   // at rising offsets; never grows beyond what it reserved
};

/// Keeps the newest frames written. One thread writes; others may read meanwhile, and then may get a mixture of old and
/// new samples. Init only while nobody else uses it.
class MultiChannelDelayBuffer {
public:
    void Init(std::uint32_t inChannels, std::uint32_t inCapacity);
    void Reset();
    void Write(const float* const* inChannels, std::uint32_t inFrames);
    std::uint32_t GetValidFrames() const;
    /// The offset counts from the oldest frame held. Returns the frames read.
    std::uint32_t Read(float* const* outChannels, std::uint32_t inOffset, std::uint32_t inFrames) const;

private:
    std::uint32_t mChannelCount = 0, mCapacity = 0;
    std::vector<std::atomic<float>> mSamples;  // one ring a channel
    std::atomic<std::uint64_t> mWritten{0};    // frames since the last Reset
};

}  // namespace dsp
