/// The delay line of latency compensation.
#pragma once

#include "vtbackend/core/AudioBuffer.h"

namespace vtb {

/// A ring that takes block after block, and gives back the block that lies a number of frames behind.
///
///   | 0 … ring modulus = buffer size + delay capacity | buffer size more |
///
/// The frames behind the modulus repeat the ring's start, so that a block that wraps can be read in one piece.
class AudioBufferCache : public AudioBuffer {
public:
    AudioBufferCache();  // no delay
    AudioBufferCache(std::int64_t inBufferSize, std::int64_t inDelay, const zodedezezuriz::AudioFormat& inFormat);

    void SetBufferSize(std::int64_t inFrames) override;
    void Reset(bool inClear) override;
    void DeleteAudioBuffer() override;

    // Only a delay above the capacity, or another capacity, takes new memory, and empties the ring. False: no storage.
    bool SetDelay(std::int64_t inFrames);
    bool SetDelayCapacity(std::int64_t inFrames);  // cuts the delay to it
    std::int64_t GetDelay() const { return mDelay; }
    std::int64_t GetDelayCapacity() const { return mDelayCapacity; }

    void SetSumChannels(bool inSum) { mSumChannels = inSum; }  // a ring of one channel then takes the sum of all
    bool GetSumChannels() const { return mSumChannels; }

    /// Ignores blocks that are empty or longer than the buffer size.
    void WriteData(const AudioBuffer* inSource);
    void WriteData(const AudioBuffer* inSource, std::int64_t inCount);

    /// One pointer a channel to inCount frames that end inDelay frames before the newest one. Null without storage, and
    /// for more than the ring was made for.
    float** GetDelayedOutput(std::int64_t inCount, std::int64_t inDelay) const;
    float** GetDelayedOutput(std::int64_t inCount) const { return GetDelayedOutput(inCount, mDelay); }

private:
    bool AllocateRing();
    void CopyIn(const float* const* inChannels, std::uint64_t inChannelCount, std::int64_t inFrom,
                std::int64_t inCount);

    std::int64_t mDelay;
    std::int64_t mDelayCapacity;
    std::int64_t mWritePosition = 0;  // may stand at the modulus; the next write then starts the ring again
    std::int64_t mRingModulus = 0;
    bool mSumChannels = false;
    mutable std::vector<float*> mDelayedOutput;
};

}  // namespace vtb
