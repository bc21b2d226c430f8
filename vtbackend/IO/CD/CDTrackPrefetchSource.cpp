/*
 * Turns disc sectors into stereo frames for playback, 20 sectors or 11,760 samples each.
 * GetNextFrame() fills a frame with silence, reads its sectors over that and hands it out even
 * when reads fail, so a damaged disc keeps its timing.
 */
#include "vtbackend/IO/CD/CDTrackPrefetchSource.h"

#include "vtbackend/AudioFileSubSystem/InterleaveUtils.h"
#include "vtbackend/core/SilenceUtils.h"
#include "vtbackend/IO/CD/CDTrack.h"
#include "vtbackend/layers/zodedezezuriz/Audio.h"

#include <algorithm>
#include <utility>

namespace vtb {

namespace {

constexpr std::int64_t kSectorsPerFrame = 20;

}  // namespace

CDTrackPrefetchSource::CDTrackPrefetchSource(boost::intrusive_ptr<CDDevice> inDevice, std::int64_t inSampleCount)
    : mDevice(std::move(inDevice)) {
    // Without a device nothing is set up, and GetNextFrame() returns -1.
    if (!mDevice) return;
    mDuration = inSampleCount;
    mChannelLayout = zodedezezuriz::CreateStereoChannelLayout();
    mSamplesPerFrame = mFramesPerEntry = kSectorsPerFrame * cd::kFramesPerSector;
    SetNumBuffers(zedevirav::GetNumPrefetchBuffersForSampleRate(cd::kSampleRate));
    mSectors.resize(kSectorsPerFrame * cd::kBytesPerSector);
}

std::int64_t CDTrackPrefetchSource::GetNextFrame(zedevirav::AudioFrame** outFrame) {
    if (!mDevice) return -1;
    const std::int64_t start = mNextFrameNumber * mSamplesPerFrame;
    FramePtr frame = TakeFrame(mChannelLayout.size());
    SilenceUtils::FillBuffersWithNoise(frame->buffers, frame->channelCount, mSamplesPerFrame, 0, false);
    // Whole sectors only, and none past the end: of 30,000 samples, frame 2 starts at 23,520, and
    // 6,480 / 588 gives 11 sectors. The last 12 samples stay silent.
    const std::int64_t sectors =
        std::clamp<std::int64_t>(mDuration - start, 0, mSamplesPerFrame) / cd::kFramesPerSector;
    // mSectors is filled from its start each time; inFirst moves both the sector on the disc and
    // the place in the frame.
    const auto read = [&](std::int64_t inFirst, std::int64_t inCount) {
        const std::int64_t sector = start / cd::kFramesPerSector + inFirst;
        if (!mDevice->Read(static_cast<std::uint32_t>(sector), static_cast<std::uint32_t>(inCount), mSectors.data()))
            return false;
        afs::DeInterleave16Bit(mSectors.data(), {frame->buffers[0], frame->buffers[1]},
                               static_cast<std::uint64_t>(inCount * cd::kFramesPerSector),
                               static_cast<std::uint64_t>(inFirst * cd::kFramesPerSector), cd::kChannels, 0, false);
        return true;
    };
    // One bad sector fails the whole read.
    if (sectors > 0 && !read(0, sectors)) {
        // Read singly, a bad sector silences 588 samples and not the whole frame.
        for (std::int64_t sector = 0; sector < sectors; ++sector) read(sector, 1);
    }
    return HandOut(std::move(frame), outFrame);
}

}  // namespace vtb
