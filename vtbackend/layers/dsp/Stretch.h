/// Time stretching.
#pragma once

#include "vtbackend/layers/zodedezezuriz/Audio.h"

#include <cstdint>
#include <memory>
#include <vector>

namespace dsp::stretch {

struct StretchParameters {
    double ratio = 1.0;                                         // 2.0: twice as long; fixed order of the two
    std::uint32_t mode = 0;                                     // 1 realtime, 2 rendered, else none
    bool operator==(const StretchParameters&) const = default;  // gives != too
    bool IsAudioAffected() const { return (mode == 1 || mode == 2) && ratio != 1.0; }
};

/// Stretches as far as its output is asked for, without a delay: the first output frame stands for the first input
/// frame. For the render side: it allocates nothing as long as no more is asked for at once than the block size.
///
/// What is heard at a place of a sound depends on how the stream came there. So a stream that is to begin in the middle
/// begins some way before it, up to half a minute, with what nobody hears, and then is the same as one from the sound's
/// start. That takes a thousandth of the time that it lasts.
class StretchEngine {
public:
    StretchEngine(const StretchParameters&, const zodedezezuriz::AudioFormat&, std::int64_t inClipDuration,
                  std::int64_t inBlockSize);
    ~StretchEngine();
    void StartStreaming(std::int64_t inOutput = 0);  // from silence, for output from this frame on
    std::int64_t GetOutputPosition() const;          // of the next frame, which may lie before what was asked for
    std::int64_t GetInputPosition() const;           // likewise
    void StopStreaming();
    bool IsStreaming() const;
    std::int64_t GetNextBufferInputSamples(std::int64_t inOutputSamples);  // may be 0
    float** GetUtilityBuffers();                                           // room for what the call above answered
    void Process(std::int64_t inOutputSamples, const float* const* inChannels, float* const* outChannels,
                 std::int64_t inInputSamples, std::int64_t inOutputOffset);  // null output: unheard

private:
    struct Impl;
    std::unique_ptr<Impl> mImpl;
};

namespace radius {

struct StreamSettings {
    std::uint32_t channels = 1, sampleRate = 44100;
    std::uint32_t quality = 2;       // 3 looks further for the best joins
    bool vocoder = false;            // without effect: all stretching happens in the time domain
    bool solo = true;                // one voice; else pieces are longer, which suits chords
    float adaptiveWindow = 30.0f;    // milliseconds that are kept in one piece
    std::uint32_t pieceSize = 1024;  // largest input of one Process
};
/// Stretches a whole recording by ratios that change along the way. One thread at a time.
class RadiusStream {
public:
    explicit RadiusStream(const StreamSettings&);
    ~RadiusStream();
    void SetTransientSensitivity(float);  // 1: usual; 0: none. Before the first Process
    /// From here on the output is inRatio times as long as the input. Rising positions, before the first Process.
    void AddStretchPoint(std::int64_t inInputPosition, float inRatio);
    /// Takes a whole piece, or the last frames of the recording when inFinalCount isn't negative; what doesn't fit into
    /// the output waits for the next calls, then with a count of 0. False: called against these rules.
    bool Process(const float* const* inChannels, float* const* outChannels, std::int32_t inCapacity,
                 std::int32_t inFinalCount, std::int32_t& outProduced);
    bool IsFinished() const;  // everything has been delivered
    void Close();

private:
    struct Impl;
    std::unique_ptr<Impl> mImpl;  // null once closed
};
class RadiusEngine {
public:
    static RadiusEngine* Create() { return new RadiusEngine; }
    static void Destroy(RadiusEngine* inEngine) { delete inEngine; }
    /// The stream is the engine's.
    RadiusStream* Open(const StreamSettings& inSettings) {
        return mStreams.emplace_back(std::make_unique<RadiusStream>(inSettings)).get();
    }

private:
    std::vector<std::unique_ptr<RadiusStream>> mStreams;
};

}  // namespace radius
}  // namespace dsp::stretch
