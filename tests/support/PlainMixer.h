/// What a multitrack document sounds like at its master, added up sample by sample. It knows no blocks, no latency and
/// no graph: effects are test effects, of which only the gain counts.
#pragma once

#include "support/Documents.h"
#include "vtbackend/multitrack/AudioClip.h"
#include "vtbackend/multitrack/AudioTrack.h"
#include "vtbackend/multitrack/MultitrackSequence.h"

#include <cstdint>
#include <map>

namespace test {

class PlainMixer {
public:
    PlainMixer(const vtb::MultitrackSequence& inSession, std::int64_t inStart, std::int64_t inCount);

    Channels Mix();

private:
    Channels MakeSilence() const;
    void Add(Channels& ioTarget, const Channels& inSource, float inGain) const;
    void Add(Channels& ioTarget, const Channels& inSource, const Samples& inGains) const;
    /// Of a parameter, with its envelope, which may count from another place than the session.
    Samples GetValues(const vtb::AudioComponent& inComponent, std::uint32_t inIndex, std::int64_t inShift = 0) const;
    void AddClip(Channels& ioTarget, const vtb::AudioClip& inClip) const;
    float GetFadeGain(const vtb::AudioClip& inClip, std::int64_t inPosition) const;
    /// With what side chains bring.
    void ApplyRack(Channels& ioChannels, const vtb::AudioFilterComponentRack& inRack) const;
    Samples GetFaderGains(const vtb::AudioTrack& inTrack) const;
    void Pan(Channels& ioChannels, const vtb::AudioTrack& inTrack) const;
    /// What its sends and its output deliver, once all that leads to the track has.
    void Deliver(const vtb::AudioTrack& inTrack);

    const vtb::MultitrackSequence& mSession;
    const std::int64_t mStart, mCount;
    std::map<std::int32_t, Channels> mInputs;  // by track id
    std::map<const vtb::AudioComponent*, Channels> mSideChains;
};

}  // namespace test
