/*
 * Runs a time stretcher piece by piece: each Process call appends input, then renders what is
 * ready and fits the caller's capacity. Stretch points gather in a map until the first piece,
 * which builds the stretcher from the settings and that map. A final count of 0 or more ends the
 * input and fixes the total output; further calls with 0 fetch the rest until IsFinished is true.
 */
#include "vtbackend/layers/dsp/Stretch.h"
#include "vtbackend/layers/dsp/TimeStretcher.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <optional>

namespace dsp::stretch::radius {

struct RadiusStream::Impl {
    TimeStretcher::Settings settings;
    std::int64_t pieceSize;
    TimeMap map;
    std::optional<TimeStretcher> stretcher;   // from the first piece on
    std::optional<std::int64_t> totalOutput;  // known with the last piece
};

RadiusStream::RadiusStream(const StreamSettings& inSettings) : mImpl(std::make_unique<Impl>()) {
    constexpr double kChords = 1.5;  // how much longer pieces of several voices are
    // A window of 25 gives 0.025 for a solo voice and 0.0375 otherwise; the clamp comes before the
    // factor, so the longer grain spans 0.015 to 0.15.
    const double grain = std::clamp(inSettings.adaptiveWindow / 1000.0, 0.01, 0.1);
    mImpl->settings = {.channels = inSettings.channels,
                       .sampleRate = inSettings.sampleRate,
                       .grain = inSettings.solo ? grain : kChords * grain,
                       .search = inSettings.quality > 2 ? 0.010 : 0.007};
    mImpl->pieceSize = inSettings.pieceSize;
}

RadiusStream::~RadiusStream() = default;

void RadiusStream::SetTransientSensitivity(float inSensitivity) {
    constexpr float kUsualRise = 2.0f, kSmallestRise = 1.2f;
    if (mImpl)
        mImpl->settings.onsetRise = inSensitivity > 0 ? std::max(kSmallestRise, kUsualRise / inSensitivity)
                                                      : std::numeric_limits<float>::infinity();
}

void RadiusStream::AddStretchPoint(std::int64_t inInputPosition, float inRatio) {
    if (mImpl && !mImpl->stretcher) mImpl->map.AddPoint(inInputPosition, inRatio);
}

bool RadiusStream::Process(const float* const* inChannels, float* const* outChannels, std::int32_t inCapacity,
                           std::int32_t inFinalCount, std::int32_t& outProduced) {
    outProduced = 0;
    if (!mImpl || inCapacity < 0 || inFinalCount > mImpl->pieceSize) return false;
    // Once the last piece is in, only calls with a count of 0 go on, to fetch what remains.
    if (mImpl->totalOutput && inFinalCount != 0) return false;
    if (!mImpl->stretcher) {
        mImpl->stretcher.emplace(mImpl->settings, mImpl->map);
        mImpl->stretcher->Reserve(mImpl->pieceSize);
    }
    TimeStretcher& stretcher = *mImpl->stretcher;
    stretcher.Append(inChannels, inFinalCount < 0 ? mImpl->pieceSize : inFinalCount);
    if (inFinalCount >= 0 && !mImpl->totalOutput)
        mImpl->totalOutput = std::llround(mImpl->map.ToOutput(static_cast<double>(stretcher.GetInput())));
    // Until the end is known only ready output goes out; afterwards everything up to the total is
    // due, so with 1000 in total and 900 rendered, 100 remain.
    const std::int64_t ready =
        mImpl->totalOutput ? *mImpl->totalOutput - stretcher.GetOutput() : stretcher.GetReadyOutput();
    outProduced = static_cast<std::int32_t>(std::min<std::int64_t>(ready, inCapacity));
    stretcher.Render(outChannels, 0, outProduced);
    return true;
}

bool RadiusStream::IsFinished() const {
    return !mImpl || (mImpl->totalOutput && mImpl->stretcher->GetOutput() >= *mImpl->totalOutput);
}

void RadiusStream::Close() {
    mImpl.reset();
}

}  // namespace dsp::stretch::radius
