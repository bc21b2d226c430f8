#include "vtbackend/PlayerSupport/StretchedClipReader.h"

#include "vtbackend/core/SilenceUtils.h"
#include "vtbackend/multitrack/AudioClip.h"

#include <algorithm>

namespace vtb {

std::unique_ptr<StretchedClipReader> StretchedClipReader::CreateFor(AudioClip& ioClip, std::int64_t inLongestPiece) {
    if (!ioClip.IsRealtimeStretchEnabled() || !ioClip.GetStretchParameters().IsAudioAffected()) return nullptr;
    return std::make_unique<StretchedClipReader>(ioClip, inLongestPiece);
}

StretchedClipReader::StretchedClipReader(AudioClip& ioClip, std::int64_t inLongestPiece)
    : mClip(ioClip),
      mParameters(ioClip.GetStretchParameters()),
      mChannelCount(ioClip.GetAudioFormat().GetChannelCount()),
      mLongestPiece(inLongestPiece),
      mEngine(mParameters, ioClip.GetAudioFormat(), ioClip.GetDuration(), inLongestPiece),
      mPiece(mChannelCount) {}

void StretchedClipReader::JumpTo(std::int64_t inPosition, std::int64_t inCount) {
    const bool wasAtEnd = mExpectedPosition + inCount >= mClip.GetDuration();
    mSourcePosition = static_cast<std::int64_t>(static_cast<double>(inPosition) / mParameters.ratio);
    mExpectedPosition = inPosition;
    if (!wasAtEnd && mIsFirstJump) return;
    mIsFirstJump = false;
    if (mEngine.IsStreaming()) mEngine.StopStreaming();
}

bool StretchedClipReader::Read(std::int64_t inPosition, std::int64_t inCount, float* const* outChannels,
                               std::size_t inChannelCount) {
    const std::int64_t lead = std::clamp<std::int64_t>(-inPosition, 0, inCount);
    std::int64_t end = std::clamp<std::int64_t>(mClip.GetDuration() - inPosition, lead, inCount);
    // The clip has other channels since a moment ago; its next reader will know them.
    if (inChannelCount != mChannelCount) end = lead;
    SilenceUtils::FillBuffersWithNoise(outChannels, inChannelCount, lead, 0, false);
    SilenceUtils::FillBuffersWithNoise(outChannels, inChannelCount, inCount - end, end, false);
    bool isRead = true;
    for (std::int64_t done = lead; done < end;) {
        const std::int64_t count = std::min(end - done, mLongestPiece);
        for (std::size_t c = 0; c < mChannelCount; ++c) mPiece[c] = outChannels[c] + done;
        isRead &= ReadPiece(inPosition + done, count, mPiece.data());
        done += count;
    }
    return isRead;
}

bool StretchedClipReader::ReadPiece(std::int64_t inPosition, std::int64_t inCount, float* const* outChannels) {
    if (inPosition == mExpectedPosition)
        mIsFirstJump = false;
    else
        JumpTo(inPosition, inCount);
    if (!mEngine.IsStreaming()) mEngine.StartStreaming();
    const std::int64_t needed = mEngine.GetNextBufferInputSamples(inCount);
    float** const input = mEngine.GetUtilityBuffers();
    const bool isRead = needed <= 0 || mClip.ReadAudioData(mSourcePosition, needed, input, mChannelCount);
    mEngine.Process(inCount, input, outChannels, needed, 0);
    mSourcePosition += needed;
    mExpectedPosition += inCount;
    return isRead;
}

}  // namespace vtb
