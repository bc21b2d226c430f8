/*
 * Reads the region's audio for an effect and, in spectral mode, keeps what lies outside the
 * selection so that it can be added back later. GetAudio stores that rest in a limited history,
 * from which GetRest takes it, or reads it from the channels again if it is no longer there. A
 * mutex guards the history, which both methods use.
 */
#include "vtbackend/AsyncOperations/processing/OfflineReader.h"

#include <algorithm>
#include <utility>

namespace vtb {

namespace {

constexpr std::int64_t kHistoryLength = 1 << 17;  // frames; effects rarely lag further behind

}  // namespace

OfflineReader::OfflineReader(const AudioSourceChannelGroup& inChannels, std::int64_t inStart, std::int64_t inLength,
                             bool inIsSpectral, std::function<void(float)> inReportProgress)
    : mChannels(inChannels),
      mStart(inStart),
      mLength(inLength),
      mIsSpectral(inIsSpectral),
      mReportProgress(std::move(inReportProgress)),
      mRest(inChannels.size(), kHistoryLength) {}

bool OfflineReader::GetAudio(float* const* outChannels, std::uint64_t inChannels, std::int64_t inPosition,
                             int inCount) {
    if (inCount < 1) return true;
    if (mIsSpectral)
        mRestBuffer.Init(static_cast<std::uint32_t>(mChannels.size()), static_cast<std::uint32_t>(inCount));
    float* const* const rest = mRestBuffer.GetBuffersAsFloats();
    std::uint64_t i = 0;
    for (const auto& [index, channel] : mChannels) {
        if (i == inChannels) break;
        // A failed read is only noted in mHasFailed; the other channels are still read and the
        // call returns true.
        const bool isRead = mIsSpectral ? channel->GetSpectralAudioData(inPosition, inCount, outChannels[i], rest[i])
                                        : channel->GetAudioData(inPosition, inCount, outChannels[i], false);
        if (!isRead) mHasFailed = true;
        ++i;
    }
    // With fewer channels asked for, some rest buffers were not filled, so nothing is stored and
    // GetRest reads again.
    if (mIsSpectral && i == mChannels.size()) {
        const std::lock_guard lock(mRestMutex);
        mRest.Append(rest, inPosition, inCount);
    }
    for (; i < inChannels; ++i) std::fill_n(outChannels[i], inCount, 0.0f);
    if (mReportProgress) {
        // For a start of 1000 and a length of 4000, position 3000 gives 50.
        const float done = static_cast<float>(inPosition - mStart) * 100.0f;
        mReportProgress(mLength > 0 ? std::clamp(done / static_cast<float>(mLength), 0.0f, 100.0f) : 0.0f);
    }
    return true;
}

bool OfflineReader::GetRest(float* const* outChannels, std::int64_t inPosition, std::int64_t inCount) const {
    {
        // The lock ends with this scope, so reading again below does not hold up GetAudio.
        const std::lock_guard lock(mRestMutex);
        if (mRest.Read(outChannels, inPosition, inCount)) return true;
    }
    bool isRead = true;
    for (const auto& [index, channel] : mChannels)
        isRead = channel->GetSpectralAudioData(inPosition, inCount, nullptr, *outChannels++) && isRead;
    return isRead;
}

}  // namespace vtb
