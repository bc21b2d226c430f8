#pragma once

#include "vtbackend/layers/vidavad/RefCounting.h"
#include "vtbackend/MixingEngine/metronome/MetronomeUtils.h"

#include <cstdint>
#include <vector>

namespace vtb {

/// When which beat sounds. Copied in and out as a whole.
struct MetronomePatternData {
    std::vector<MetronomeBeatType> beats;  // repeating
    std::uint32_t hostValue = 16;          // carried along; nothing here uses it
    double tempo = 120.0;                  // beats per minute
    std::uint32_t beatsPerBar = 4;
    std::uint32_t beatUnit = 4;  // 8: each beat is an eighth note
    double offset = 0.0;         // milliseconds by which the grid is shifted
    std::uint32_t sampleRate = 44100;
};

/// Places the clips of a sound set on the beats of the timeline. Its owner guards it.
class MetronomeSequencer : public vidavad::utility::RefCountedObject {
public:
    using Ptr = boost::intrusive_ptr<MetronomeSequencer>;

    MetronomeSequencer() = default;
    MetronomeSequencer(const MetronomeSequencer&) = delete;
    MetronomeSequencer& operator=(const MetronomeSequencer&) = delete;

    MetronomePatternData& Pattern() { return mPattern; }
    MetronomeSoundSet& SoundSet() { return mSoundSet; }

    /// Replaces what the channels hold by the clicks of the timeline from inPosition on. Allocates nothing.
    void RenderClicks(float* const* outChannels, std::uint64_t inChannelCount, std::int64_t inPosition,
                      std::int64_t inCount, std::int64_t inOutputOffset) const;
    /// What sounds at a position: the clip, null for none, and the place in it. At least one sample is left to the next
    /// beat.
    void FindClickAt(std::int64_t inPosition, const MetronomeSoundClip*& outClip, std::int64_t& outOffset,
                     std::int64_t& outSamplesToNextBeat) const;

private:
    MetronomePatternData mPattern;
    MetronomeSoundSet mSoundSet;
};

}  // namespace vtb
