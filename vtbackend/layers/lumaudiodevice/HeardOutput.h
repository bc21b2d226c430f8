#pragma once

#include "vtbackend/layers/dsp/Continuation.h"

#include <cmath>
#include <cstddef>
#include <cstdint>
#include <vector>

namespace lumaudiodevice {

/// The last stage before the device: what the engine plays becomes what is heard.
///
/// At another speed than 1 it takes more or fewer samples than it gives, with all that lies above the device's
/// frequencies filtered out. And when the engine stops in the middle of a sound, that goes on for a few milliseconds
/// and fades, instead of ending with a click.
///
/// For the device's thread: all memory is taken at the start.
class HeardOutput {
public:
    HeardOutput(std::size_t inChannels, std::size_t inLongestCycle);

    void SetSpeed(double inSpeed);  ///< from the next sample on; what is no speed changes nothing
    double GetPhase() const {
        return mPlace - std::floor(mPlace);
    }  ///< of the next sample, between two that were played
    /// How many samples of the engine are missing before so many can be taken.
    std::size_t GetMissing(std::size_t inCount) const;
    /// Where the channel's next samples go, a cycle's at most. There is silence.
    float* GetRoom(std::size_t inChannel) { return mChannels[inChannel].played.data() + mPlayed; }
    void ClearRoom();
    void Forget();                                              ///< what was played and isn't heard yet
    void Add(std::size_t inCount);                              ///< so many have come there in all channels
    void Take(float* const* outChannels, std::size_t inCount);  ///< null for a channel that nobody hears

private:
    struct Channel {
        std::vector<float> played, heard;  ///< the engine's samples, and the device's with the last ones that it got
        std::vector<float> rest;           ///< of a sound that broke off
    };

    double GetCutoff() const;
    std::size_t GetReach() const;
    bool IsPassing() const;
    void Convert();
    void FindWeights(double inPhase, std::size_t inReach);
    void End();
    void BreakOff();

    const std::size_t mLongestCycle;
    std::vector<Channel> mChannels;
    double mSpeed = 1.0;
    double mPlace;        ///< of the next sample that is heard, among those that were played
    std::size_t mPlayed;  ///< samples held
    std::size_t mHeard;   ///< likewise, behind the last ones that the device got
    std::size_t mFaded;   ///< of the rest
    std::vector<float> mWeights;
    std::vector<double> mPast;
    dsp::Continuation mContinuation;
};

}  // namespace lumaudiodevice
