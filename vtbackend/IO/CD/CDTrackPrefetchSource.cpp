#include "vtbackend/IO/CD/CDTrackPrefetchSource.h"

#include "vtbackend/AudioFileSubSystem/InterleaveUtils.h"
#include "vtbackend/core/SilenceUtils.h"
#include "vtbackend/IO/CD/CDDevice.h"
#include "vtbackend/IO/CD/CDTrack.h"
#include "vtbackend/layers/zodedezezuriz/Audio.h"

#include <algorithm>
#include <memory>
#include <utility>

namespace vtb {

namespace {

constexpr std::int64_t kSectorsPerFrame = 20;

}  // namespace

CDTrackPrefetchSource::CDTrackPrefetchSource(boost::intrusive_ptr<CDDevice> inDevice, std::int64_t inSampleCount)
    : mDevice(std::move(inDevice)) {
    if (!mDevice) return;
    mDuration = inSampleCount;
    mChannelLayout = zodedezezuriz::CreateStereoChannelLayout();
    mSamplesPerFrame = mFramesPerEntry = kSectorsPerFrame * cd::kFramesPerSector;
    SetNumBuffers(zedevirav::GetNumPrefetchBuffersForSampleRate(cd::kSampleRate));
    mFrames = std::make_unique<zedevirav::AudioFrame[]>(static_cast<std::size_t>(mNumPrefetchBuffers));
    mSectors.resize(kSectorsPerFrame * cd::kBytesPerSector);
}

CDTrackPrefetchSource::~CDTrackPrefetchSource() = default;

void CDTrackPrefetchSource::RecycleBuffer(zedevirav::AudioFrame* inFrame) {
    GiveBackBuffers(inFrame);
}

std::int64_t CDTrackPrefetchSource::GetNextFrame(zedevirav::AudioFrame** outFrame) {
    if (!mDevice) return -1;
    const std::int64_t start = mNextFrameNumber * mSamplesPerFrame;
    zedevirav::AudioFrame& frame = TakeFrame();
    SilenceUtils::FillBuffersWithNoise(frame.buffers, frame.channelCount, mSamplesPerFrame, 0, false);
    const std::int64_t sectors =
        std::clamp<std::int64_t>(mDuration - start, 0, mSamplesPerFrame) / cd::kFramesPerSector;
    if (sectors > 0 && mDevice->Read(static_cast<std::uint32_t>(start / cd::kFramesPerSector),
                                     static_cast<std::uint32_t>(sectors), mSectors.data()))
        afs::DeInterleave16Bit(mSectors.data(), {frame.buffers[0], frame.buffers[1]},
                               static_cast<std::uint64_t>(sectors * cd::kFramesPerSector), 0, cd::kChannels, 0, false);
    return HandOut(frame, outFrame);
}

}  // namespace vtb
