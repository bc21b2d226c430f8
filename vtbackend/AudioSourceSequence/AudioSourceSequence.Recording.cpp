#include "vtbackend/AudioSourceSequence/AudioSourceSequence.h"

#include "vtbackend/AudioFileSubSystem/Drive.h"
#include "vtbackend/core/ThreadUtils.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>

namespace vtb {

namespace {

constexpr int kNotRecorded = -1;

/// A channel with the block that grows.
struct GrowingChannel {
    AudioSourceChannel::Ptr channel;
    const float* samples = nullptr;
    std::int64_t blockEnd = 0;
};

/// Mask and samples are those of the first inCount channels; the document may hold more than its layout says. False
/// when one of them has no block at the position.
bool FindGrowingChannels(const AudioSourceSequence::ChannelMap& inChannels, std::uint64_t inCount,
                         const boost::shared_array<int>& inMask, std::int64_t inBlockStart,
                         const float* const* inSamples, std::vector<GrowingChannel>& outRecorded) {
    std::uint64_t i = 0;
    for (const auto& [index, channel] : inChannels) {
        if (i == inCount) break;
        if (inMask[static_cast<std::ptrdiff_t>(i)] != kNotRecorded) {
            const Piece block = channel->GetPieces().GetPiece(inBlockStart);
            if (!block.source) return false;
            outRecorded.push_back({channel, inSamples[i], inBlockStart + block.length});
        }
        ++i;
    }
    return true;
}

}  // namespace

bool AudioSourceSequence::ExtendBlocks(const boost::shared_array<int>& inChannelMask, std::int64_t inBlockStart,
                                       std::int64_t inPosition, std::int64_t inCount, std::int64_t inNewEnd,
                                       const float* const* inSamples) {
    const bool isExtended = Edit([&](Change& outChange) {
        std::vector<GrowingChannel> recorded;
        if (inCount < 0 ||
            !FindGrowingChannels(mChannels, GetChannelCount(), inChannelMask, inBlockStart, inSamples, recorded))
            return false;
        const std::int64_t duration = mDuration;
        std::int64_t end = inNewEnd;
        for (const auto& [channel, samples, blockEnd] : recorded) {
            channel->ExtendBlock(inBlockStart, inCount, samples);
            end = std::max(end, blockEnd + inCount);
        }
        if (end > duration) ExtendSilence(end);
        UpdateDuration();
        RefreshSpectralCache(inPosition, inPosition + inCount);
        outChange = end > duration ? Change{0, duration, mDuration} : Change{inPosition, inCount, inCount};
        return true;
    });
    if (isExtended) NotifyRecordingDataAdded(inPosition, inCount);
    return isExtended;
}

void AudioSourceSequence::NotifyRecordingDataAdded(std::int64_t inPosition, std::int64_t inCount) {
    ThreadUtils::CallFunctionOnUIThread(
        [document = Ptr(this), inPosition, inCount] { document->mRecordingDataAdded(document, inPosition, inCount); });
}

void AudioSourceSequence::BeginTake(const TakeSources& inSources, std::int64_t inStart, const Range& inLoop,
                                    std::int64_t inRecorded) {
    const EditLock lock(mChannelMapLock);
    for (const auto& [index, source] : inSources)
        if (const AudioSourceChannel::Ptr channel = FindChannel(index))
            channel->BeginTake(
                {.source = source, .count = inRecorded, .start = inStart, .end = inStart, .loop = inLoop});
}

bool AudioSourceSequence::GrowTake(const TakeSources& inSources, const std::vector<pk::PeakData::Ptr>& inPeaks) {
    TakeGrowth growth;
    const bool isGrown = Edit([&](Change& outChange) {
        const std::int64_t duration = GetDuration();
        for (const auto& [index, source] : inSources)
            if (const AudioSourceChannel::Ptr channel = FindChannel(index))
                growth.Join(channel->GrowTake(source, inPeaks[index]));
        if (growth.IsEmpty()) return false;
        PadSilence();
        mFade.Record(growth);
        const auto [start, end] = growth.added;
        RefreshSpectralCache(start, end);
        outChange =
            GetDuration() > duration ? Change{0, duration, GetDuration()} : Change{start, end - start, end - start};
        return true;
    });
    if (isGrown) NotifyRecordingDataAdded(growth.added.start, growth.added.end - growth.added.start);
    return isGrown;
}

auto AudioSourceSequence::GetPlaceOfTake(const TakeSources& inSources) const -> Range {
    const ReadLock lock(mChannelMapLock);
    for (const auto& [index, source] : inSources)
        if (const AudioSourceChannel::Ptr channel = FindChannel(index))
            for (const RunningTake& take : channel->GetTakes())
                if (take.source == source) return take.GetPlace();
    return {};
}

void AudioSourceSequence::ChangeTake(const TakeSources& inSources, const std::function<void(RunningTake&)>& inChange) {
    for (const auto& [index, source] : inSources)
        if (const AudioSourceChannel::Ptr channel = FindChannel(index)) channel->ChangeTake(source, inChange);
}

void AudioSourceSequence::SetLoopOfTake(const TakeSources& inSources, const Range& inLoop) {
    const EditLock lock(mChannelMapLock);
    ChangeTake(inSources, [&](RunningTake& ioTake) { ioTake.loop = inLoop; });
}

void AudioSourceSequence::EndTake(const TakeSources& inSources) {
    {
        const EditLock lock(mChannelMapLock);
        for (const auto& [index, source] : inSources)
            if (const AudioSourceChannel::Ptr channel = FindChannel(index)) channel->EndTake(source);
        const std::int64_t shown = GetDuration();
        UpdateDuration();
        const std::int64_t left = GetDuration();
        if (shown == left) return;
        RefreshSpectralCache(left, shown);
        mAudioChanges.Note({left, shown - left, 0});
    }
    TellAudioChanges();
}

void AudioSourceSequence::ReserveRoom(const TakeSources& inSources, std::int64_t inEnd) {
    {
        const EditLock lock(mChannelMapLock);
        const std::int64_t shown = GetDuration();
        if (inEnd <= shown) return;
        ChangeTake(inSources, [=](RunningTake& ioTake) { ioTake.room = inEnd - ioTake.end; });
        UpdateDuration();
        if (GetDuration() == shown) return;  // the take has ended
        RefreshSpectralCache(shown, inEnd);
        mAudioChanges.Note({shown, 0, inEnd - shown});
    }
    TellAudioChanges();
}

namespace {

enum Mode { kMode_Start = 1, kMode_End = 2, kMode_Collapse = 3 };

constexpr double kQuiet = 0.0001;  // sum of the extremes around a crossing
constexpr std::int64_t kQuietReach = 3;
constexpr std::int64_t kLongestSearch = 500'000;  // two like tones with a shift never cross together

bool IsQuietAt(const AudioSourceChannel& inChannel, std::int64_t inPosition) {
    float minimum = 0.0f, maximum = 0.0f;
    inChannel.GetMinMaxInRange(inPosition - kQuietReach, inPosition + kQuietReach, minimum, maximum);
    return std::fabs(minimum) + std::fabs(maximum) < kQuiet;
}

/// A place where two channels cross zero together, and the crossings that were seen last.
struct CommonCrossing {
    std::int64_t position = 0;
    std::int64_t first = 0, second = 0;
};

/// The channel that lags goes on to its next crossing until both lie close enough together, or one channel is quiet at
/// its crossing and the other's decides. Without such a place the position stays.
CommonCrossing FindCommonCrossing(const AudioSourceChannel& inFirst, const AudioSourceChannel& inSecond,
                                  std::int64_t inPosition, std::int64_t inDuration, bool inForward,
                                  std::int64_t inLargestDistance) {
    const std::int64_t step = inForward ? 1 : -1;
    std::int64_t first = inFirst.FindZeroCrossing(inPosition + step, inForward);
    std::int64_t second = inSecond.FindZeroCrossing(inPosition + step, inForward);
    for (;;) {
        if (IsQuietAt(inFirst, first)) return {second, first, second};
        if (IsQuietAt(inSecond, second)) return {first, first, second};
        if (std::abs(first - second) <= inLargestDistance) return {(first + second) / 2, first, second};
        const bool isFirstBehind = (first < second) == inForward;
        std::int64_t& behind = isFirstBehind ? first : second;
        const std::int64_t next = behind + step;
        behind = (isFirstBehind ? inFirst : inSecond).FindZeroCrossing(next, inForward);
        if (!inForward && behind <= 0) return {0, first, second};
        const bool isNearby = std::abs(behind - inPosition) <= kLongestSearch;
        // One may also stay on its side of zero for long.
        if (behind == next || behind >= inDuration || !isNearby) return {inPosition, first, second};
    }
}

void AdjustToChannel(const AudioSourceChannel& inChannel, bool inForward, int inMode, std::int64_t& ioStart,
                     std::int64_t& ioEnd) {
    const auto find = [&](std::int64_t inPosition) {
        return inChannel.FindZeroCrossing(inPosition, inForward) + (inForward ? 0 : 1);
    };
    if (inMode == kMode_End) {
        ioEnd = find(inForward ? ioEnd : ioEnd - 1);
        return;
    }
    ioStart = find(inForward ? ioStart + 1 : ioStart);
    if (inMode == kMode_Start) return;
    ioStart = std::max<std::int64_t>(ioStart, 0);
    ioEnd = ioStart - 1;
}

void AdjustToChannels(const AudioSourceChannel& inFirst, const AudioSourceChannel& inSecond, std::int64_t inDuration,
                      bool inForward, int inMode, std::int64_t& ioStart, std::int64_t& ioEnd) {
    if (inMode == kMode_End) {
        const CommonCrossing found =
            FindCommonCrossing(inFirst, inSecond, ioEnd, inDuration, inForward, inForward ? 3 : 2);
        const bool isBehindStart = found.position > ioStart && found.first >= ioStart && found.second > ioStart;
        ioEnd = isBehindStart ? found.position : ioStart - 1;
    } else if (inMode == kMode_Start || inMode == kMode_Collapse) {
        const CommonCrossing found = FindCommonCrossing(inFirst, inSecond, ioStart, inDuration, inForward, 3);
        ioStart = std::max<std::int64_t>(found.position, 0);
        if (inMode == kMode_Collapse) ioEnd = ioStart - 1;
    }
}

}  // namespace

bool AudioSourceSequence::FindZeroCrossingAdjust(bool inForward, int inMode, std::int64_t& ioStart, std::int64_t& ioEnd,
                                                 const AudioSourceChannelGroup& inChannels) const {
    std::vector<const AudioSourceChannel*> channels;
    for (const auto& [index, channel] : inChannels)
        if (channel) channels.push_back(channel.get());
    if (channels.empty()) return false;
    const afs::Patience patience;
    std::int64_t start = ioStart, end = ioEnd;
    if (channels.size() == 1)
        AdjustToChannel(*channels[0], inForward, inMode, start, end);
    else
        AdjustToChannels(*channels[0], *channels[1], mDuration, inForward, inMode, start, end);
    if (patience.GetSleeper()) return false;
    ioStart = start;
    ioEnd = end;
    return true;
}

}  // namespace vtb
