/*
 * Changes audio on its way between a caller and another interface: fades at both ends, a constant
 * gain, the sum of two streams, or a repeated stretch. The readers let the wrapped input fill the
 * caller's buffers and then work on them in place, while the writer scales the buffers before it
 * passes them on. Positions go through unchanged except in the loop, which folds them into one
 * period. Apart from the joiner's scratch buffer, nothing is kept from one call to the next, so
 * the positioned readers can be asked for blocks in any order.
 */
#include "vtbackend/AudioSourceSequence/interfaces/AudioInterfaceWrappers.h"

#include "vtbackend/core/CrossfadeUtils.h"
#include "vtbackend/layers/lumaudiodevice/AudioDevice.h"
#include "vtbackend/layers/vuridevideraz/Utility.h"

#include <algorithm>
#include <utility>

namespace vtb {

namespace {

// A gain of exactly 1 leaves the samples untouched. The length is tested before the cast, which
// would turn a negative one into a huge size.
void ApplyGain(float* const* ioBuffers, std::uint64_t inChannelCount, std::int64_t inLength, float inGain) {
    if (inGain == 1.0f || inLength < 1) return;
    for (std::uint64_t i = 0; i < inChannelCount; ++i) {
        vuridevideraz::utility::MulConstant_InPlace(static_cast<std::size_t>(inLength), ioBuffers[i], inGain);
    }
}

// A length below 1 means there is nothing to clear; SilenceBetweenFades relies on this for blocks
// that miss the middle.
void Silence(float* const* outBuffers, std::uint64_t inChannelCount, std::int64_t inOffset, std::int64_t inLength) {
    if (inLength < 1) return;
    for (std::uint64_t i = 0; i < inChannelCount; ++i) {
        vuridevideraz::utility::Zero(static_cast<std::size_t>(inLength), outBuffers[i] + inOffset);
    }
}

// Moves a copy of the pointers, so the caller's own array still points at the start of its
// buffers.
std::vector<float*> Advance(float* const* inBuffers, std::uint64_t inChannelCount, std::int64_t inFrames) {
    std::vector<float*> advanced(inBuffers, inBuffers + inChannelCount);
    for (float*& channel : advanced) channel += inFrames;
    return advanced;
}

}  // namespace

FadedIAudioInterface::FadedIAudioInterface(boost::intrusive_ptr<BasicIAudioInterface> inInput,
                                           std::int64_t inTotalLength, std::int64_t inHeadFade, std::int64_t inTailFade,
                                           bool inKeepContent)
    : mInput(std::move(inInput)),
      mHeadFade(inHeadFade),
      mTailFade(inTailFade),
      mTailStart(inTotalLength - inTailFade),
      mKeepContent(inKeepContent) {}

// Clears the part of the block that lies between the fades. With a head of 100 and a tail from
// 950, the block from 64 to 128 is cleared from its frame 36 on, 28 frames long. A block wholly
// inside a fade gives a negative length.
void FadedIAudioInterface::SilenceBetweenFades(float** ioBuffers, std::uint64_t inChannelCount, std::int64_t inPosition,
                                               std::int64_t inLength) const {
    const std::int64_t from = std::max(inPosition, mHeadFade);
    const std::int64_t to = std::min(inPosition + inLength, mTailStart);
    Silence(ioBuffers, inChannelCount, from - inPosition, to - from);
}

bool FadedIAudioInterface::GetAudio(float** outBuffers, std::uint64_t inChannelCount, std::int64_t inPosition,
                                    std::int64_t inLength) {
    const std::int64_t end = inPosition + inLength;
    // A block wholly between the fades would be cleared anyway, so the input is not read, and the
    // result is true.
    if (!mKeepContent && inPosition >= mHeadFade && end <= mTailStart) {
        Silence(outBuffers, inChannelCount, 0, inLength);
        return true;
    }
    const bool isRead = mInput->GetAudio(outBuffers, inChannelCount, inPosition, inLength);
    // Done before the result is looked at, so the middle is silent even after a failed read. The
    // fades are skipped in that case.
    if (!mKeepContent) SilenceBetweenFades(outBuffers, inChannelCount, inPosition, inLength);
    if (!isRead) return false;

    const auto channels = static_cast<std::int32_t>(inChannelCount);
    // The last argument picks the direction, true for fading out; head and tail get opposite
    // values. Passing inPosition as the place within the fade lets a block start in the middle of
    // it.
    if (inPosition < mHeadFade) {
        CrossfadeUtils::FadeMultipleChannels(outBuffers, outBuffers, channels,
                                             std::min(mHeadFade - inPosition, inLength), inPosition, mHeadFade,
                                             !mKeepContent);
    }
    if (end > mTailStart) {
        // Frames of this block before the tail. With the tail from 950, a block from 896 to 960
        // skips 54 and fades 10 frames from the fade's start; a block from 960 skips none and
        // starts 10 frames into it.
        const std::int64_t skip = std::max<std::int64_t>(mTailStart - inPosition, 0);
        const auto tail = Advance(outBuffers, inChannelCount, skip);
        CrossfadeUtils::FadeMultipleChannels(tail.data(), tail.data(), channels, inLength - skip,
                                             inPosition + skip - mTailStart, mTailFade, mKeepContent);
    }
    return true;
}

VolumeAdjustedIAudioInterface::VolumeAdjustedIAudioInterface(boost::intrusive_ptr<BasicIAudioInterface> inInput,
                                                             float inGain)
    : mInput(std::move(inInput)), mGain(inGain) {}

bool VolumeAdjustedIAudioInterface::GetAudio(float** outBuffers, std::uint64_t inChannelCount, std::int64_t inPosition,
                                             std::int64_t inLength) {
    if (!mInput->GetAudio(outBuffers, inChannelCount, inPosition, inLength)) return false;
    ApplyGain(outBuffers, inChannelCount, inLength, mGain);
    return true;
}

VolumeAdjustedOAudioInterface::VolumeAdjustedOAudioInterface(boost::intrusive_ptr<BasicOAudioInterface> inOutput,
                                                             float inGain)
    : mOutput(std::move(inOutput)), mGain(inGain) {}

// Scales the buffers it is given, so they do not keep their samples. PutAudio_Safe in the base
// class comes here with a copy.
bool VolumeAdjustedOAudioInterface::PutAudio_Optimized(float** ioBuffers, std::uint64_t inChannelCount,
                                                       std::int64_t inPosition, std::int64_t inLength) {
    ApplyGain(ioBuffers, inChannelCount, inLength, mGain);
    return mOutput->PutAudio_Optimized(ioBuffers, inChannelCount, inPosition, inLength);
}

// The scratch size is asked of mFirst, since inFirst is already moved from. This needs mFirst to
// be declared before mScratch.
IAudioStreamInterfaceJoiner::IAudioStreamInterfaceJoiner(boost::intrusive_ptr<BasicIAudioStreamInterface> inFirst,
                                                         boost::intrusive_ptr<BasicIAudioStreamInterface> inSecond)
    : mFirst(std::move(inFirst)),
      mSecond(std::move(inSecond)),
      mScratch(static_cast<std::uint32_t>(mFirst->GetChannelCount()), lumaudiodevice::kLongestCycle) {}

bool IAudioStreamInterfaceJoiner::GetAudio(float** outBuffers, std::uint64_t inChannelCount, std::int64_t inLength) {
    const bool hasFirst = mFirst->GetAudio(outBuffers, inChannelCount, inLength);
    if (inChannelCount > 0 && inLength > 0)
        mScratch.Init(static_cast<std::uint32_t>(inChannelCount), static_cast<std::uint32_t>(inLength));
    float** const scratch = mScratch.GetBuffersAsFloats();
    // The scratch buffer still holds the previous call's audio, which would be added again if the
    // second stream failed without writing.
    Silence(scratch, inChannelCount, 0, inLength);
    const bool hasSecond = mSecond->GetAudio(scratch, inChannelCount, inLength);
    if (inLength > 0) {
        for (std::uint64_t i = 0; i < inChannelCount; ++i) {
            vuridevideraz::utility::Add_InPlace(static_cast<std::size_t>(inLength), scratch[i], outBuffers[i]);
        }
    }
    return hasFirst && hasSecond;
}

// Splits the request wherever the period ends. A period of 100, a start of 90 and a count of 225
// give reads of 10, 100, 100 and 15 frames, all but the first from position 0. inPeriod must be
// above 0, inStart must not be negative, and inBuffers needs a pointer for each channel of the
// input.
bool GetAudioLooped(const boost::intrusive_ptr<BasicIAudioInterface>& inInput, std::int64_t inPeriod,
                    std::int64_t inStart, std::int64_t inCount, const std::vector<float*>& inBuffers) {
    const std::uint64_t channels = inInput->GetChannelCount();
    bool isRead = true;
    for (std::int64_t done = 0; done < inCount;) {
        const std::int64_t position = (inStart + done) % inPeriod;
        const std::int64_t piece = std::min(inCount - done, inPeriod - position);
        auto buffers = Advance(inBuffers.data(), channels, done);
        // The read stands before the && so that the later pieces are still read after one has
        // failed.
        isRead = inInput->GetAudio(buffers.data(), channels, position, piece) && isRead;
        done += piece;
    }
    return isRead;
}

}  // namespace vtb
