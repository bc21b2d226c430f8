/// The planar block of floats that render components pass to one another.
#pragma once

#include "vtbackend/layers/zodedezezuriz/Audio.h"

#include <cstdint>
#include <memory>
#include <vector>

namespace vtb {

/// Belongs to one thread at a time. Memory is taken only at construction and when the size changes; that may throw
/// std::bad_alloc and leaves a buffer without storage, which ignores all that is written to it.
class AudioBuffer {
public:
    AudioBuffer();  // 4 frames, stereo, 44100 Hz
    AudioBuffer(std::int64_t inBufferSize, const zodedezezuriz::AudioFormat& inFormat);
    virtual ~AudioBuffer();
    AudioBuffer(const AudioBuffer&) = delete;
    AudioBuffer& operator=(const AudioBuffer&) = delete;

    virtual void SetBufferSize(std::int64_t inFrames);  // makes the buffer empty
    virtual void Reset(bool inClear);                   // with inClear the samples become zeros too
    virtual void DeleteAudioBuffer();
    /// Copies into an empty buffer, adds to one that holds data, whose length then stays as it is. More frames than the
    /// buffer takes are ignored as a whole.
    virtual void MixInData(const float* const* inChannels, std::int64_t inCount, std::int64_t inOffset);
    virtual void MixInDataLimitedChannels(const float* const* inChannels, std::int64_t inCount,
                                          std::uint32_t inChannelLimit, std::int64_t inOffset);

    /// One pointer a channel, at the offset; set anew by every call, so the caller may move them. Null without storage.
    float** GetBufferPtr() const;

    std::int64_t GetBufferSize() const { return mBufferSize; }  // frames that a channel takes
    std::int64_t GetDataSize() const { return mDataSize; }      // frames held; 0: no data in this block
    void SetDataSize(std::int64_t inFrames) { mDataSize = inFrames; }
    std::int64_t GetOffset() const { return mOffset; }  // where reading starts in each channel
    void SetOffset(std::int64_t inFrames) { mOffset = inFrames; }
    std::uint64_t GetChannelCount() const { return mFormat.GetChannelCount(); }
    const zodedezezuriz::AudioFormat& GetWaveFormat() const { return mFormat; }

    void FillZero();
    // The noise that stands for silence, over the frames held; with inAdd it is mixed in.
    void FillNoise(bool inAdd);
    void FillNoiseToChannel(std::uint64_t inChannel, bool inAdd);  // all channels when there is no such one
    void FlipData();                                               // the last frame held comes first

protected:
    /// For a derived buffer that keeps more frames of a channel than it takes at once, and hands out none by itself.
    AudioBuffer(std::int64_t inBufferSize, const zodedezezuriz::AudioFormat& inFormat, std::int64_t inFramesPerChannel);
    std::uint64_t GetAudioFormatChannelCount() const { return mFormat.GetChannelCount(); }
    /// Gives a buffer without storage that many zeros a channel, or none.
    void AllocateChannels(std::int64_t inFramesPerChannel);
    bool IsAllocated() const { return mSamples != nullptr; }

    std::int64_t mBufferSize;
    std::int64_t mDataSize = 0;
    std::vector<float*> mChannels;  // into mSamples

private:
    struct FreeSamples {
        void operator()(float* inSamples) const;
    };

    std::int64_t mOffset = 0;
    zodedezezuriz::AudioFormat mFormat;
    std::unique_ptr<float[], FreeSamples> mSamples;
    std::size_t mSampleCount = 0;
    mutable std::vector<float*> mOutputPointers;  // what GetBufferPtr hands out
};

}  // namespace vtb
