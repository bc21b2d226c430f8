/*
 * Puts the streaming interface of StretchEngine on top of a TimeStretcher, which does the
 * stretching and keeps the positions. For each block the caller asks how much input is needed,
 * fills the utility buffers with it and calls Process for the same number of output frames.
 * StartStreaming sets the place from which this goes on.
 */
#include "vtbackend/layers/dsp/Samples.h"
#include "vtbackend/layers/dsp/Stretch.h"
#include "vtbackend/layers/dsp/TimeStretcher.h"

#include <algorithm>

namespace dsp::stretch {

namespace {

// The fewer, the less work there is behind them, but the longer it takes to begin in the middle of a sound.
constexpr double kSecondsBetweenAnchors = 25;

}  // namespace

struct StretchEngine::Impl {
    // Takes room for the input of the largest block up front, on which the promise to allocate
    // nothing while rendering rests. Of the parameters the ratio alone matters here; the mode is
    // left to the caller.
    Impl(const StretchParameters& inParameters, const zodedezezuriz::AudioFormat& inFormat, std::int64_t inBlockSize)
        : stretcher({.channels = static_cast<std::uint32_t>(inFormat.GetChannelCount()),
                     .sampleRate = static_cast<std::uint32_t>(std::max(inFormat.GetSampleRate(), 1)),
                     .anchors = kSecondsBetweenAnchors},
                    TimeMap(inParameters.ratio)) {
        const std::int64_t largestInput = stretcher.GetLargestInput(inBlockSize);
        stretcher.Reserve(largestInput);
        utility.Init(static_cast<std::uint32_t>(inFormat.GetChannelCount()), static_cast<std::uint32_t>(largestInput));
    }

    TimeStretcher stretcher;
    AudioBuffer utility;
    bool isStreaming = false;
};

StretchEngine::StretchEngine(const StretchParameters& inParameters, const zodedezezuriz::AudioFormat& inFormat,
                             std::int64_t, std::int64_t inBlockSize)
    : mImpl(std::make_unique<Impl>(inParameters, inFormat, inBlockSize)) {}

StretchEngine::~StretchEngine() = default;

void StretchEngine::StartStreaming(std::int64_t inOutput) {
    mImpl->stretcher.Restart(inOutput);
    mImpl->isStreaming = true;
}

std::int64_t StretchEngine::GetOutputPosition() const {
    return mImpl->stretcher.GetOutput();
}

std::int64_t StretchEngine::GetInputPosition() const {
    return mImpl->stretcher.GetInput();
}

// Only clears the flag. Positions stay until the next start, and Process doesn't look at the flag.
void StretchEngine::StopStreaming() {
    mImpl->isStreaming = false;
}

bool StretchEngine::IsStreaming() const {
    return mImpl->isStreaming;
}

std::int64_t StretchEngine::GetNextBufferInputSamples(std::int64_t inOutputSamples) {
    const TimeStretcher& stretcher = mImpl->stretcher;
    // Counted from the start of the sound, as are the positions, so what has been read already is
    // taken off. With 4800 needed and 5000 read the answer is 0.
    const std::int64_t needed = stretcher.GetNeededInput(stretcher.GetOutput() + inOutputSamples);
    const std::int64_t count = std::max<std::int64_t>(0, needed - stretcher.GetInput());
    // Pointers from an earlier GetUtilityBuffers shouldn't be used after this.
    mImpl->utility.Init(mImpl->utility.GetChannelCount(), static_cast<std::uint32_t>(count));
    return count;
}

float** StretchEngine::GetUtilityBuffers() {
    return mImpl->utility.GetBuffersAsFloats();
}

void StretchEngine::Process(std::int64_t inOutputSamples, const float* const* inChannels, float* const* outChannels,
                            std::int64_t inInputSamples, std::int64_t inOutputOffset) {
    // Input first, as the frames to be rendered may depend on it.
    mImpl->stretcher.Append(inChannels, inInputSamples);
    mImpl->stretcher.Render(outChannels, inOutputOffset, inOutputSamples);
}

}  // namespace dsp::stretch
