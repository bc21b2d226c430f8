#include "vtbackend/rendering/StretchedClipReader.h"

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

bool StretchedClipReader::Read(std::int64_t inPosition, std::int64_t inCount, float* const* outChannels,
                               std::size_t inChannelCount) {
    const std::int64_t inPoint = mClip.GetContentInPoint();  // before 0 when the clip begins ahead of its content
    const std::int64_t lead = std::clamp<std::int64_t>(-std::min(inPosition, inPosition + inPoint), 0, inCount);
    std::int64_t end = std::clamp<std::int64_t>(mClip.GetDuration() - inPosition, lead, inCount);
    // The clip has other channels since a moment ago; its next reader will know them.
    if (inChannelCount != mChannelCount) end = lead;
    SilenceUtils::FillBuffersWithNoise(outChannels, inChannelCount, lead, 0, false);
    SilenceUtils::FillBuffersWithNoise(outChannels, inChannelCount, inCount - end, end, false);
    bool isRead = true;
    for (std::int64_t done = lead; done < end;) {
        const std::int64_t count = std::min(end - done, mLongestPiece);
        for (std::size_t c = 0; c < mChannelCount; ++c) mPiece[c] = outChannels[c] + done;
        isRead &= ReadPiece(inPoint + inPosition + done, count, mPiece.data());
        done += count;
    }
    return isRead;
}

bool StretchedClipReader::ReadPiece(std::int64_t inPosition, std::int64_t inCount, float* const* outChannels) {
    const bool goesBackwards = inPosition + inCount == mLastPosition;
    mLastPosition = inPosition;
    return goesBackwards ? ReadBackwards(inPosition, inCount, outChannels) : Stream(inPosition, inCount, outChannels);
}

/// A stream only goes forwards, and takes a while to begin. So it gives several pieces at a time.
bool StretchedClipReader::ReadBackwards(std::int64_t inPosition, std::int64_t inCount, float* const* outChannels) {
    constexpr std::int64_t kPiecesKept = 8;
    bool isRead = true;
    const std::int64_t end = inPosition + inCount;
    const std::int64_t keptEnd = mKept.empty() ? 0 : mKeptStart + static_cast<std::int64_t>(mKept[0].size());
    if (inPosition < mKeptStart || end > keptEnd) {
        mKeptStart = std::clamp<std::int64_t>(end - kPiecesKept * mLongestPiece, 0, inPosition);
        mKept.assign(mChannelCount, std::vector<float>(static_cast<std::size_t>(end - mKeptStart)));
        std::vector<float*> channels(mChannelCount);
        for (std::int64_t done = mKeptStart; done < end;) {
            const std::int64_t count = std::min(end - done, mLongestPiece);
            for (std::size_t c = 0; c < mChannelCount; ++c) channels[c] = mKept[c].data() + (done - mKeptStart);
            isRead &= Stream(done, count, channels.data());
            done += count;
        }
    }
    for (std::size_t c = 0; c < mChannelCount; ++c)
        std::copy_n(mKept[c].data() + (inPosition - mKeptStart), inCount, outChannels[c]);
    return isRead;
}

bool StretchedClipReader::Stream(std::int64_t inPosition, std::int64_t inCount, float* const* outChannels) {
    bool isRead = true;
    if (!mEngine.IsStreaming() || mEngine.GetOutputPosition() != inPosition) mEngine.StartStreaming(inPosition);
    while (mEngine.GetOutputPosition() < inPosition)
        isRead &= ProcessNext(std::min(inPosition - mEngine.GetOutputPosition(), mLongestPiece), nullptr);
    return ProcessNext(inCount, outChannels) && isRead;
}

bool StretchedClipReader::ProcessNext(std::int64_t inCount, float* const* outChannels) {
    const std::int64_t position = mEngine.GetInputPosition(), needed = mEngine.GetNextBufferInputSamples(inCount);
    float** const input = mEngine.GetUtilityBuffers();
    const bool isRead = needed <= 0 || mClip.ReadContent(position, needed, input, mChannelCount);
    mEngine.Process(inCount, input, outChannels, needed, 0);
    return isRead;
}

}  // namespace vtb
