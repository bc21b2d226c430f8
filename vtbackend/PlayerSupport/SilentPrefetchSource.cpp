#include "vtbackend/PlayerSupport/SilentPrefetchSource.h"

#include "vtbackend/core/SilenceUtils.h"

#include <utility>

namespace vtb {

SilentPrefetchSource::SilentPrefetchSource(std::uint32_t inSampleRate, std::int64_t inDuration,
                                           const zodedezezuriz::AudioChannelLayout& inChannelLayout) {
    mChannelLayout = inChannelLayout;
    mDuration = inDuration;
    mSamplesPerFrame = mFramesPerEntry = zedevirav::kPrefetchFrameLength;
    SetNumBuffers(zedevirav::GetNumPrefetchBuffersForSampleRate(inSampleRate));
}

std::int64_t SilentPrefetchSource::GetNextFrame(zedevirav::AudioFrame** outFrame) {
    FramePtr frame = TakeFrame(mChannelLayout.size());
    SilenceUtils::FillBuffersWithSilence(frame->buffers, frame->channelCount, mSamplesPerFrame, 0);
    return HandOut(std::move(frame), outFrame);
}

}  // namespace vtb
