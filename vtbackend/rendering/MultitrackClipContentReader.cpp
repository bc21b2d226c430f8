#include "vtbackend/rendering/MultitrackClipContentReader.h"

#include "vtbackend/core/Rescaling.h"
#include "vtbackend/core/SilenceUtils.h"
#include "vtbackend/layers/zedevirav/Streams.h"
#include "vtbackend/multitrack/AudioClip.h"
#include "vtbackend/rendering/PrefetchedAudio.h"

#include <algorithm>
#include <utility>

namespace vtb {

MultitrackClipContentReader::MultitrackClipContentReader(boost::intrusive_ptr<zedevirav::AudioPlaybackStream> inStream,
                                                         boost::intrusive_ptr<AudioClip> inClip)
    : mStream(std::move(inStream)), mClip(std::move(inClip)) {}

void MultitrackClipContentReader::Invalidate() {
    if (mStream) mStream->ResetPrefetch(0, mClip->GetPrefetchSourceID());
}

std::int64_t MultitrackClipContentReader::ReadAudioData(float** outChannels, std::int64_t inPosition,
                                                        std::int64_t inCount, bool) {
    const std::size_t channels = mClip->GetAudioFormat().GetChannelCount();
    if (!mClip->IsRealtimeStretchEnabled() && !mClip->IsOverlappingRange(inPosition, inCount))
        SilenceUtils::FillBuffersWithNoise(outChannels, channels, inCount, 0, false);
    else if (mStream)
        ReadPrefetchedAudio(*mStream, mClip->GetPrefetchSourceID(), inPosition, inCount, outChannels, channels);
    else
        ReadClip(outChannels, channels, inPosition, inCount);
    return inCount;
}

// Positions in a stretched clip are those of its audio, which can be longer than the clip.
void MultitrackClipContentReader::ReadClip(float** outChannels, std::size_t inChannelCount, std::int64_t inPosition,
                                           std::int64_t inCount) {
    const std::int64_t start = mClip->GetStartTime();
    const double ratio = mClip->GetStretchRatio();
    std::int64_t end = mClip->GetEndTime();
    if (mClip->IsRealtimeStretchEnabled() && ratio < 1.0) end = UpdateValueFromStretchRatioChange(end, ratio, 1.0);

    const std::int64_t before = std::clamp<std::int64_t>(start - inPosition, 0, inCount);
    const std::int64_t length = std::clamp<std::int64_t>(end - inPosition - before, 0, inCount - before);
    SilenceUtils::FillBuffersWithNoise(outChannels, inChannelCount, before, 0, false);
    SilenceUtils::FillBuffersWithNoise(outChannels, inChannelCount, inCount - before - length, before + length, false);
    if (length == 0) return;
    for (std::size_t c = 0; c < inChannelCount; ++c) outChannels[c] += before;
    if (!mClip->ReadAudioData(inPosition + before - start, length, outChannels, inChannelCount)) ReportFailure();
    for (std::size_t c = 0; c < inChannelCount; ++c) outChannels[c] -= before;
}

}  // namespace vtb
