#include "vtbackend/PlayerSupport/StretchedClipReader.h"

#include "vtbackend/core/SilenceUtils.h"
#include "vtbackend/multitrack/AudioClip.h"

namespace vtb {

StretchedClipReader::StretchedClipReader(AudioClip& ioClip, std::int64_t inLongestRead)
    : mClip(ioClip),
      mChannelCount(ioClip.GetAudioFormat().GetChannelCount()),
      mEngine(ioClip.GetStretchParameters(), ioClip.GetAudioFormat(), ioClip.GetDuration(), inLongestRead) {}

void StretchedClipReader::JumpTo(std::int64_t inPosition, std::int64_t inCount) {
    const bool wasAtEnd = mExpectedPosition + inCount >= mClip.GetDuration();
    mSourcePosition = static_cast<std::int64_t>(static_cast<double>(inPosition) / mClip.GetStretchRatio());
    mExpectedPosition = inPosition;
    if (!wasAtEnd && mIsFirstJump) return;
    mIsFirstJump = false;
    if (mEngine.IsStreaming()) mEngine.StopStreaming();
}

void StretchedClipReader::Read(std::int64_t inPosition, std::int64_t inCount, float* const* outChannels,
                               std::size_t inChannelCount) {
    // The clip has other channels since a moment ago; its next source will know them.
    if (inChannelCount != mChannelCount)
        return SilenceUtils::FillBuffersWithNoise(outChannels, inChannelCount, inCount, 0, false);
    if (inPosition == mExpectedPosition)
        mIsFirstJump = false;
    else
        JumpTo(inPosition, inCount);
    if (!mEngine.IsStreaming()) mEngine.StartStreaming();
    const std::int64_t needed = mEngine.GetNextBufferInputSamples(inCount);
    float** const input = mEngine.GetUtilityBuffers();
    if (needed > 0) mClip.ReadAudioData(mSourcePosition, needed, input, mChannelCount);
    mEngine.Process(inCount, input, outChannels, needed, 0);
    mSourcePosition += needed;
    mExpectedPosition += inCount;
}

}  // namespace vtb
