#include "vtbackend/MixingEngine/metronome/MetronomeSequencer.h"

#include "vtbackend/core/SilenceUtils.h"

#include <algorithm>
#include <cmath>

namespace vtb {

namespace {

/// Cuts toward zero. Settings may lead far beyond any timeline; two such numbers can still be added.
std::int64_t ToSamples(double inValue) {
    constexpr double kFarthest = 1LL << 60;
    return static_cast<std::int64_t>(std::clamp(inValue, -kFarthest, kFarthest));
}

/// Not a positive number when the pattern has no beats.
double GetSamplesPerBeat(const MetronomePatternData& inPattern) {
    if (inPattern.beatsPerBar == 0 || inPattern.beatUnit == 0 || inPattern.tempo == 0.0 || inPattern.beats.empty())
        return 0.0;
    constexpr double kQuarter = 4.0;
    return inPattern.sampleRate / (inPattern.tempo / 60.0) * (kQuarter / inPattern.beatUnit);
}

}  // namespace

void MetronomeSequencer::FindClickAt(std::int64_t inPosition, const MetronomeSoundClip*& outClip,
                                     std::int64_t& outOffset, std::int64_t& outSamplesToNextBeat) const {
    outClip = nullptr;
    outOffset = 0;
    outSamplesToNextBeat = 1;
    const double beatLength = GetSamplesPerBeat(mPattern), shift = mPattern.sampleRate * mPattern.offset * 0.001;
    if (!(beatLength > 0.0) || !std::isfinite(beatLength) || !std::isfinite(shift)) return;

    std::int64_t position = inPosition + ToSamples(shift);
    if (position < 0) {  // the grid goes on before the start, in whole bars
        const double barLength = mPattern.beatsPerBar * beatLength;
        position += ToSamples((std::ceil(-static_cast<double>(position) / barLength) + 1.0) * barLength);
    }
    const auto startOf = [beatLength](std::int64_t inBeat) {
        return ToSamples(static_cast<double>(inBeat) * beatLength);
    };
    std::int64_t beat = ToSamples(static_cast<double>(position) / beatLength);
    if (position >= startOf(beat + 1)) ++beat;  // where the next beat's start was cut to a whole sample

    const auto entry = static_cast<std::size_t>(beat) % mPattern.beats.size();
    const auto clip = mSoundSet.find(mPattern.beats[entry]);
    if (clip != mSoundSet.end()) outClip = clip->second.get();
    outOffset = position - startOf(beat);
    outSamplesToNextBeat = std::max<std::int64_t>(startOf(beat + 1) - position, 1);
}

void MetronomeSequencer::RenderClicks(float* const* outChannels, std::uint64_t inChannelCount, std::int64_t inPosition,
                                      std::int64_t inCount, std::int64_t inOutputOffset) const {
    for (std::int64_t done = 0; done < inCount;) {
        const MetronomeSoundClip* clip;
        std::int64_t offset, toNextBeat;
        FindClickAt(inPosition + done, clip, offset, toNextBeat);
        const std::int64_t count = std::min(inCount - done, toNextBeat);
        if (clip)
            clip->CopyAudio(outChannels, inChannelCount, offset, count, inOutputOffset + done, 1.0f);
        else
            SilenceUtils::FillBuffersWithSilence(outChannels, inChannelCount, count, inOutputOffset + done);
        done += count;
    }
}

}  // namespace vtb
