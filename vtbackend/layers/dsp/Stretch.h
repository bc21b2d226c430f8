/// Time stretching.
#pragma once

#include "vtbackend/layers/zodedezezuriz/Audio.h"

#include <cstdint>
#include <memory>

namespace dsp::stretch {

struct StretchParameters {
    double ratio = 1.0;      // 2.0: twice as long; fixed order of the two
    std::uint32_t mode = 0;  // 1 realtime, 2 rendered, else none; compares all but this
    bool operator==(const StretchParameters&) const = default;  // gives != too
    bool IsAudioAffected() const { return (mode == 1 || mode == 2) && ratio != 1.0; }
};

class StretchEngine {
public:
    StretchEngine(const StretchParameters&, const zodedezezuriz::AudioFormat&, std::int64_t inClipDuration,
                  std::int64_t inBlockSize);
    ~StretchEngine();
    void StartStreaming();  // from silence
    void StopStreaming();
    bool IsStreaming() const;
    std::int64_t GetNextBufferInputSamples(std::int64_t inOutputSamples);  // may be 0
    float** GetUtilityBuffers();                                           // room for what the call above answered
    void Process(std::int64_t inOutputSamples, const float* const* inChannels, float* const* outChannels,
                 std::int64_t inInputSamples, std::int64_t inOutputOffset);
};

namespace radius {

struct StreamSettings {                                           // names the values
    std::uint32_t channels = 1, sampleRate = 44100, quality = 2;  // 2 or 3
    bool vocoder = false, solo = true;
    float adaptiveWindow = 30.0f;    // milliseconds
    std::uint32_t pieceSize = 1024;  // largest input of one Process
};
class RadiusStream {
public:
    void SetTransientSensitivity(float);
    void AddStretchPoint(std::int64_t inInputPosition, float inRatio);  // rising positions, before the first Process
    bool Process(const float* const* inChannels, float* const* outChannels, std::int32_t inCapacity,
                 std::int32_t inFinalCount, std::int32_t& outProduced);
    bool IsFinished() const;  // everything has been delivered
    void Close();
};
class RadiusEngine {
public:
    static RadiusEngine* Create();
    static void Destroy(RadiusEngine*);
    RadiusStream* Open(const StreamSettings&);  // owned by the engine
};

}  // namespace radius
}  // namespace dsp::stretch
