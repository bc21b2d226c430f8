#include "vtbackend/PlayerSupport/SilentPrefetchSource.h"

#include "vtbackend/core/SilenceUtils.h"

#include <cstddef>
#include <memory>

namespace vtb {

SilentPrefetchSource::SilentPrefetchSource(std::uint32_t inSampleRate, std::int64_t inDuration,
                                           const zodedezezuriz::AudioChannelLayout& inChannelLayout) {
    mChannelLayout = inChannelLayout;
    mDuration = inDuration;
    mSamplesPerFrame = mFramesPerEntry = zedevirav::kPrefetchFrameLength;
    SetNumBuffers(zedevirav::GetNumPrefetchBuffersForSampleRate(inSampleRate));
    mFrames = std::make_unique<zedevirav::AudioFrame[]>(static_cast<std::size_t>(mNumPrefetchBuffers));
}

void SilentPrefetchSource::RecycleBuffer(zedevirav::AudioFrame* inFrame) {
    GiveBackBuffers(inFrame);
}

std::int64_t SilentPrefetchSource::GetNextFrame(zedevirav::AudioFrame** outFrame) {
    zedevirav::AudioFrame& frame = TakeFrame();
    SilenceUtils::FillBuffersWithSilence(frame.buffers, frame.channelCount, mSamplesPerFrame, 0);
    return HandOut(frame, outFrame);
}

}  // namespace vtb
