#include "vtbackend/PlayerSupport/BasicPrefetchSource.h"

#include "vtbackend/core/SilenceUtils.h"

#include <limits>
#include <utility>

namespace vtb {

BasicPrefetchSource::BasicPrefetchSource(const zodedezezuriz::AudioFormat& inFormat) {
    mChannelLayout = inFormat.GetChannelLayout();
    mDuration = std::numeric_limits<std::int64_t>::max();
    mSamplesPerFrame = mFramesPerEntry = zedevirav::kPrefetchFrameLength;
    SetNumBuffers(zedevirav::GetNumPrefetchBuffersForSampleRate(inFormat.GetSampleRate()));
}

/// The frames are heard when whoever should overwrite them does not, so they hold nothing of anybody else's.
std::int64_t BasicPrefetchSource::GetNextFrame(zedevirav::AudioFrame** outFrame) {
    const std::int64_t frameStart = mNextFrameNumber * mSamplesPerFrame;
    FramePtr frame = TakeFrame(mChannelLayout.size());
    if (frameStart > mDuration - mSamplesPerFrame)
        SilenceUtils::FillBuffersWithNoise(frame->buffers, frame->channelCount, mSamplesPerFrame, 0, false);
    else
        SilenceUtils::FillBuffersWithSilence(frame->buffers, frame->channelCount, mSamplesPerFrame, 0);
    return HandOut(std::move(frame), outFrame);
}

}  // namespace vtb
