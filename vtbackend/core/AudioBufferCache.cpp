/*
 * Delays audio with one ring per channel. WriteData appends blocks at mWritePosition, and
 * GetDelayedOutput points to the frames that lie the delay behind it. The ring spans mRingModulus
 * frames, one block plus the largest delay, and is followed by room for one more block. Reading
 * copies the wrapped frames there, so the caller gets each channel in one piece.
 */
#include "vtbackend/core/AudioBufferCache.h"

#include "vtbackend/layers/vuridevideraz/Utility.h"

#include <algorithm>

namespace vtb {

namespace vectors = vuridevideraz::utility;

AudioBufferCache::AudioBufferCache()
    : AudioBufferCache(4, 0, zodedezezuriz::AudioFormat::CreateDefaultAudioFormat(2, 44100)) {}

// The storage of inDelay + 2 * inBufferSize is the ring plus the spare block, the same layout that
// AllocateRing makes.
AudioBufferCache::AudioBufferCache(std::int64_t inBufferSize, std::int64_t inDelay,
                                   const zodedezezuriz::AudioFormat& inFormat)
    : AudioBuffer(inBufferSize, inFormat, inDelay + 2 * inBufferSize),
      mDelay(inDelay),
      mDelayCapacity(inDelay),
      mRingModulus(inBufferSize + inDelay),
      mDelayedOutput(mChannels.size()) {}

bool AudioBufferCache::AllocateRing() {
    // Must come first: AllocateChannels expects a buffer without storage, and the write position
    // has to return to 0.
    DeleteAudioBuffer();
    mRingModulus = mBufferSize + mDelayCapacity;
    AllocateChannels(mRingModulus + mBufferSize);
    mDelayedOutput.resize(mChannels.size());
    return IsAllocated();
}

void AudioBufferCache::SetBufferSize(std::int64_t inFrames) {
    mBufferSize = inFrames;
    AllocateRing();
}

void AudioBufferCache::Reset(bool inClear) {
    AudioBuffer::Reset(inClear);
    mWritePosition = 0;
}

void AudioBufferCache::DeleteAudioBuffer() {
    AudioBuffer::DeleteAudioBuffer();
    mDelayedOutput.clear();
    mWritePosition = 0;
}

bool AudioBufferCache::SetDelay(std::int64_t inFrames) {
    mDelay = inFrames;
    // A delay that fits keeps storage and samples; the result tells whether there is storage at
    // all.
    if (mDelay <= mDelayCapacity) return IsAllocated();
    mDelayCapacity = mDelay;
    return AllocateRing();
}

// Any other capacity, even a smaller one, allocates anew and loses the samples.
bool AudioBufferCache::SetDelayCapacity(std::int64_t inFrames) {
    if (inFrames == mDelayCapacity) return IsAllocated();
    mDelayCapacity = inFrames;
    mDelay = std::min(mDelay, mDelayCapacity);
    return AllocateRing();
}

void AudioBufferCache::WriteData(const AudioBuffer* inSource) {
    WriteData(inSource, inSource->GetDataSize());
}

void AudioBufferCache::WriteData(const AudioBuffer* inSource, std::int64_t inCount) {
    // Null for a source without storage and for another ring, so both are ignored.
    const float* const* source = inSource->GetBufferPtr();
    if (!source || !IsAllocated() || inCount < 1 || inCount > mBufferSize) return;

    // In a ring of 7, a block of 4 written at position 4 puts 3 frames at the end and 1 at the
    // start, leaving position 1. The position may rest at the modulus itself; then the first part
    // is empty.
    const auto beforeWrap = std::min(inCount, mRingModulus - mWritePosition);
    CopyIn(source, inSource->GetChannelCount(), 0, beforeWrap);
    mWritePosition += beforeWrap;
    if (beforeWrap < inCount) {
        mWritePosition = 0;
        CopyIn(source, inSource->GetChannelCount(), beforeWrap, inCount - beforeWrap);
        mWritePosition = inCount - beforeWrap;
    }
    mDataSize = std::min(mDataSize + inCount, mRingModulus);
}

/// Copies a part of the source to the write position.
void AudioBufferCache::CopyIn(const float* const* inChannels, std::uint64_t inChannelCount, std::int64_t inFrom,
                              std::int64_t inCount) {
    const auto count = static_cast<std::size_t>(inCount);
    const auto copied = std::min<std::size_t>(mChannels.size(), inChannelCount);
    for (std::size_t channel = 0; channel < copied; ++channel)
        vectors::Copy(count, inChannels[channel] + inFrom, mChannels[channel] + mWritePosition);
    if (!mSumChannels || mChannels.size() != 1) return;
    // Starts at 1 because channel 0 was just copied; the copy also removed the old samples.
    for (std::size_t channel = 1; channel < inChannelCount; ++channel)
        vectors::Add_InPlace(count, inChannels[channel] + inFrom, mChannels[0] + mWritePosition);
}

float** AudioBufferCache::GetDelayedOutput(std::int64_t inCount, std::int64_t inDelay) const {
    // These limits keep count plus delay within the modulus, so the stretch never reaches back
    // beyond one turn of the ring.
    const bool isHeld = inCount >= 0 && inCount <= mBufferSize && inDelay >= 0 && inDelay <= mDelayCapacity;
    if (!IsAllocated() || !isHeld) return nullptr;

    // With block 4 and delay 3 the position after three blocks is 5: 5 - 4 - 3 = -2, plus 7 gives
    // 5. Frames 5 and 6 are followed by 2 wrapped ones, copied behind the ring. One correction is
    // enough, as the difference is at least minus the modulus.
    auto start = mWritePosition - inCount - inDelay;
    if (start < 0) start += mRingModulus;
    const auto wrapped = std::max<std::int64_t>(start + inCount - mRingModulus, 0);
    for (std::size_t channel = 0; channel < mChannels.size(); ++channel) {
        vectors::Copy(static_cast<std::size_t>(wrapped), mChannels[channel], mChannels[channel] + mRingModulus);
        mDelayedOutput[channel] = mChannels[channel] + start;
    }
    // The pointers lead into the ring, so a later write can change what they show, and another
    // call reuses the array.
    return mDelayedOutput.data();
}

}  // namespace vtb
