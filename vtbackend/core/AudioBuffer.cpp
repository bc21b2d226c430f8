/*
 * Keeps all channels in one allocation, with mChannels pointing into it at equal distances. The
 * frames held, mDataSize, decide what mixing does: at 0 the input is copied, otherwise it is
 * added. Writing starts at the first frame of a channel, and the offset only shifts the pointers
 * that GetBufferPtr hands out. Without storage mChannels is empty and the sample count is 0, so
 * loops and fills have nothing to do.
 */
#include "vtbackend/core/AudioBuffer.h"

#include "vtbackend/core/SilenceUtils.h"
#include "vtbackend/layers/vuridevideraz/Utility.h"

#include <algorithm>
#include <limits>
#include <new>

namespace vtb {

namespace vectors = vuridevideraz::utility;

// The samples come from Malloc_Float, so they must go back through the same library's Free.
void AudioBuffer::FreeSamples::operator()(float* inSamples) const {
    vectors::Free(inSamples);
}

AudioBuffer::AudioBuffer() : AudioBuffer(4, zodedezezuriz::AudioFormat::CreateDefaultAudioFormat(2, 44100)) {}

AudioBuffer::AudioBuffer(std::int64_t inBufferSize, const zodedezezuriz::AudioFormat& inFormat)
    : AudioBuffer(inBufferSize, inFormat, inBufferSize) {
    // Done only here and in SetBufferSize: the protected constructor leaves the array empty, which
    // makes GetBufferPtr give null for a derived buffer.
    mOutputPointers.resize(mChannels.size());
}

AudioBuffer::AudioBuffer(std::int64_t inBufferSize, const zodedezezuriz::AudioFormat& inFormat,
                         std::int64_t inFramesPerChannel)
    : mBufferSize(inBufferSize), mFormat(inFormat) {
    AllocateChannels(inFramesPerChannel);
}

AudioBuffer::~AudioBuffer() = default;

void AudioBuffer::AllocateChannels(std::int64_t inFramesPerChannel) {
    const auto channelCount = mFormat.GetChannelCount();
    if (inFramesPerChannel <= 0 || channelCount == 0) return;
    const auto stride = static_cast<std::uint64_t>(inFramesPerChannel);
    // Compared by division because the product itself could wrap around and pass as a small size.
    if (stride > std::numeric_limits<std::size_t>::max() / channelCount) throw std::bad_alloc();

    // Taken before the samples and swapped in last, so a throw on the way leaves mChannels empty
    // and no storage behind.
    std::vector<float*> channels(channelCount);
    mSamples.reset(vectors::Malloc_Float(stride * channelCount));
    if (!mSamples) throw std::bad_alloc();
    mSampleCount = stride * channelCount;
    FillZero();
    for (std::size_t channel = 0; channel < channelCount; ++channel)
        channels[channel] = mSamples.get() + channel * stride;
    mChannels.swap(channels);
}

void AudioBuffer::SetBufferSize(std::int64_t inFrames) {
    mBufferSize = inFrames;
    // The old storage goes before the new is requested, so a failed request leaves none.
    DeleteAudioBuffer();
    AllocateChannels(inFrames);
    mOutputPointers.resize(mChannels.size());
}

void AudioBuffer::Reset(bool inClear) {
    mDataSize = 0;
    if (inClear) FillZero();
}

void AudioBuffer::DeleteAudioBuffer() {
    mDataSize = 0;
    mChannels.clear();
    mOutputPointers.clear();
    mSampleCount = 0;
    mSamples.reset();
}

void AudioBuffer::MixInData(const float* const* inChannels, std::int64_t inCount, std::int64_t inOffset) {
    MixInDataLimitedChannels(inChannels, inCount, std::numeric_limits<std::uint32_t>::max(), inOffset);
}

void AudioBuffer::MixInDataLimitedChannels(const float* const* inChannels, std::int64_t inCount,
                                           std::uint32_t inChannelLimit, std::int64_t inOffset) {
    if (!inChannels || !IsAllocated() || inCount < 0 || inCount > mBufferSize) return;
    // Set only once the block is accepted; a rejected one changes neither offset nor length.
    mOffset = inOffset;
    // Chosen once for all channels, while mDataSize still tells whether this is the first block.
    const auto mix = mDataSize == 0 ? vectors::Copy<float> : vectors::Add_InPlace;
    for (std::size_t channel = 0; channel < std::min<std::size_t>(mChannels.size(), inChannelLimit); ++channel)
        mix(static_cast<std::size_t>(inCount), inChannels[channel], mChannels[channel]);
    // After 3 copied frames, adding 4 also changes the fourth sample, but the length stays 3.
    if (mDataSize == 0) mDataSize = inCount;
}

float** AudioBuffer::GetBufferPtr() const {
    if (mOutputPointers.empty()) return nullptr;
    // The array belongs to the buffer, so another call overwrites the pointers an earlier one
    // gave.
    std::transform(mChannels.begin(), mChannels.end(), mOutputPointers.begin(),
                   [this](float* inSamples) { return inSamples + mOffset; });
    return mOutputPointers.data();
}

void AudioBuffer::FillZero() {
    vectors::Zero(mSampleCount, mSamples.get());
}

void AudioBuffer::FillNoise(bool inAdd) {
    for (float* samples : mChannels) SilenceUtils::FillBufferWithNoise(samples, mDataSize, inAdd);
}

void AudioBuffer::FillNoiseToChannel(std::uint64_t inChannel, bool inAdd) {
    if (inChannel < mChannels.size()) {
        SilenceUtils::FillBufferWithNoise(mChannels[inChannel], mDataSize, inAdd);
    } else {
        FillNoise(inAdd);
    }
}

// Reverses from the start of the channel, whatever the offset is.
void AudioBuffer::FlipData() {
    for (float* samples : mChannels) vectors::Reverse_InPlace(static_cast<std::size_t>(mDataSize), samples);
}

}  // namespace vtb
