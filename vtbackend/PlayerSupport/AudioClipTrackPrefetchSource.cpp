#include "vtbackend/PlayerSupport/AudioClipTrackPrefetchSource.h"

#include "vtbackend/AudioFileSubSystem/VirtualAudioFile.h"
#include "vtbackend/AudioSourceSequence/AudioSequence.h"
#include "vtbackend/core/SilenceUtils.h"
#include "vtbackend/multitrack/AudioClipTrack.h"
#include "vtbackend/PlayerSupport/DriveOfMedia.h"

#include <algorithm>
#include <utility>

namespace vtb {

using zedevirav::AudioFrame;

AudioClipTrackPrefetchSource::AudioClipTrackPrefetchSource(boost::intrusive_ptr<AudioSequence> inDocument,
                                                           TrackPtr inTrack)
    : mDocument(std::move(inDocument)), mTrack(std::move(inTrack)) {
    mSamplesPerFrame = mFramesPerEntry = zedevirav::kPrefetchFrameLength;
    if (!mDocument) return;
    const zodedezezuriz::AudioFormat& format = mTrack->GetAudioFormat();
    mNumPrefetchBuffers = zedevirav::GetNumPrefetchBuffersForSampleRate(format.GetSampleRate());
    mChannelLayout = format.GetChannelLayout();
}

std::int64_t AudioClipTrackPrefetchSource::GetDuration() const {
    return mDocument ? mDocument->GetDuration() : 0;
}

std::int64_t AudioClipTrackPrefetchSource::GetNumSamplesAheadOfPlayback() const {
    return AudioPrefetchSource::GetNumSamplesAheadOfPlayback() + (mTrack ? mTrack->GetInitialDelay() : 0);
}

std::uint64_t AudioClipTrackPrefetchSource::GetDrive() const {
    const AudioClipTrack::FilePtr file = mTrack ? mTrack->GetPreRenderedFile() : nullptr;
    return file ? GetDriveOf(*file) : 0;
}

std::int64_t AudioClipTrackPrefetchSource::GetNextFrame(AudioFrame** outFrame) {
    if (!mDocument) return -1;
    const std::size_t channels = mChannelLayout.size();
    FramePtr frame = TakeFrame(channels);
    const std::int64_t start = mNextFrameNumber * mSamplesPerFrame;
    const std::int64_t count = std::clamp<std::int64_t>(GetDuration() - start, 0, mSamplesPerFrame);
    SilenceUtils::FillBuffersWithNoise(frame->buffers, channels, mSamplesPerFrame - count, count, false);
    if (count > 0) mTrack->ReadAudioData(start, count, frame->buffers, channels);
    return HandOut(std::move(frame), outFrame);
}

}  // namespace vtb
