#pragma once

#include "vtbackend/layers/zodedezezuriz/Audio.h"

#include <cstddef>
#include <cstdint>
#include <vector>

namespace vtb {

class AudioBuffer;

/// A gain that moves evenly over a block; the next one begins at its end.
struct GainRamp {
    float start, end;
    bool isExact = false;  ///< else its steps are added up, and their rounding with them
};

enum class Mix { kReplace, kAdd };

/// Brings a channel into one of another block, in place of what is there or added to it. Channels that a buffer lacks
/// are left out: a new format can come before the wider buffers.
void MixChannel(const AudioBuffer& inBuffer, std::size_t inSource, AudioBuffer& outBuffer, std::size_t inTarget,
                std::int64_t inCount, GainRamp inGain, Mix inMix = Mix::kReplace);

/// How the channels of one layout come out of the speakers of another. Made on the control side, run by the render
/// side.
class ChannelMix {
public:
    using Matrix = std::vector<std::vector<double>>;  ///< for each target what it takes of each source

    ChannelMix(const zodedezezuriz::AudioChannelLayout& inSource, const zodedezezuriz::AudioChannelLayout& inTarget);
    explicit ChannelMix(const Matrix& inMatrix);

    bool IsStraight() const { return mIsStraight; }  ///< every channel stays as it is, in its place
    std::size_t GetTargetCount() const { return mTargets.size(); }
    /// The buffers are not the same unless it is straight.
    void Run(const AudioBuffer& inBuffer, AudioBuffer& outBuffer, std::int64_t inCount) const;

private:
    struct Share {
        std::size_t source;
        float gain;
    };

    std::vector<std::vector<Share>> mTargets;
    bool mIsStraight;
};

}  // namespace vtb
