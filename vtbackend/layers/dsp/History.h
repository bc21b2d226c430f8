#pragma once

#include <cstddef>
#include <cstdint>
#include <vector>

namespace dsp {

/// The last frames of some channels, for whoever needs them a little later, for example beside a filter that lags. They
/// lie in a ring, so nothing moves while they wait.
///
/// Not locked. It takes memory with the first frames.
class History {
public:
    History(std::size_t inChannelCount, std::int64_t inCapacity) : mCapacity(inCapacity), mRings(inChannelCount) {}

    /// Frames that do not go on from the last ones take the place of all.
    void Append(const float* const* inChannels, std::int64_t inPosition, std::int64_t inCount);
    /// False, and nothing read, when not all of them are there.
    bool Read(float* const* outChannels, std::int64_t inPosition, std::int64_t inCount) const;

private:
    template <class Function>
    void ForEachPiece(std::int64_t inPosition, std::int64_t inCount, const Function& inFunction) const;

    const std::int64_t mCapacity;  // frames
    std::vector<std::vector<float>> mRings;
    std::int64_t mStart = 0, mEnd = 0;  // of the unbroken run that they hold
};

}  // namespace dsp
