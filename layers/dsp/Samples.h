/// Sample conversion, fade curves, planar buffers and gain ramps.
#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <vector>

namespace dsp {

struct Type_24Bit {                                                         // three bytes, least significant first
    static float ConvertToNormalizedFloat(const void* inBytes);             // x / 8388608
    static void ConvertFromNormalizedFloat(float inValue, void* outBytes);  // x 8388608, clipped, cut toward zero
    static void ConvertToNormalizedFloatAverageAdd(const void* inBytes, float& ioSum);
};
struct Tuning_Helper_Type_32BitFloat_32768 {
    static constexpr float kConvertFromNormalizedFloatMultiplier = 32768.0f;
};

class WhiteNoise {
public:
    explicit WhiteNoise(std::uint32_t inSeed = 1);
    double fRandom();  // uniform, 0 to 1; same seed, same values
};

float GetCosineVerticalModifier(float inCurve);
float CalculateCosineFadeValue(float inPosition, float inModifier);
float CalculateLogFadeValue(float inPosition, float inCurve);

class AudioBuffer {  // planar, copyable
public:
    AudioBuffer();
    AudioBuffer(std::uint32_t inChannels, std::uint32_t inFrames);
    AudioBuffer(const AudioBuffer&);
    AudioBuffer& operator=(const AudioBuffer&);
    void Init(std::uint32_t inChannels, std::uint32_t inFrames);
    std::uint32_t GetChannelCount() const;
    std::uint32_t GetCapacity() const;
    std::uint32_t GetFrameCount() const;  // frames held; the capacity after Init
    void SetFrameCount(std::uint32_t);
    float** GetBuffersAsFloats(std::int64_t inOffset = 0);
    void** GetBuffersAsVoid(std::int64_t inOffset = 0);
};

void ApplyGain(float* const* ioChannels, std::int32_t inChannels, std::int64_t inOffset, std::int64_t inFrames,
               float inGain);
void ApplyGainWithRamping(float* const* ioChannels, std::int32_t inChannels, std::int64_t inFrames, float inStart,
                          float inEnd);
void ApplyGainWithRamping(float* const* ioChannels, std::int32_t inChannels, std::int64_t inOffset,
                          std::int64_t inFrames, float inStart, float inEnd);

class GainTransition {
public:
    explicit GainTransition(int inMaxRamps);  // ramps that may wait in one block
    void SetCurrentGain(float);               // drops waiting ramps
    void RampTo(std::int64_t inOffset, std::int64_t inDuration, float inTarget);
    float GetCurrentGain() const;
    void Process(float* const* ioChannels, std::int32_t inChannels, std::int64_t inFrames);
};

class MultiChannelDelayBuffer {
public:
    void Init(std::uint32_t inChannels, std::uint32_t inCapacity);
    void Reset();
    void Write(const float* const* inChannels, std::uint32_t inFrames);
    std::uint32_t GetValidFrames() const;
    std::uint32_t Read(float* const* outChannels, std::uint32_t inOffset, std::uint32_t inFrames) const;
};

}  // namespace dsp
