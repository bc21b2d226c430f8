#include "vtbackend/PlayerSupport/AudioClipPrefetchSource.h"

#include "vtbackend/AudioSourceSequence/AudioSequence.h"
#include "vtbackend/core/SilenceUtils.h"
#include "vtbackend/multitrack/AudioClip.h"
#include "vtbackend/PlayerSupport/DriveOfMedia.h"
#include "vtbackend/rendering/StretchedClipReader.h"

#include <algorithm>
#include <utility>

namespace vtb {

using zedevirav::AudioFrame;

namespace {

constexpr std::int64_t kFrameLength = zedevirav::kPrefetchFrameLength;

}  // namespace

AudioClipPrefetchSource::AudioClipPrefetchSource(ClipPtr inClip, boost::intrusive_ptr<AudioSequence> inDocument)
    : mDocument(std::move(inDocument)), mClip(std::move(inClip)) {
    mSamplesPerFrame = mFramesPerEntry = kFrameLength;
    if (!mClip) return;
    const zodedezezuriz::AudioFormat& format = mClip->GetAudioFormat();
    mNumPrefetchBuffers = zedevirav::GetNumPrefetchBuffersForSampleRate(format.GetSampleRate());
    mChannelLayout = format.GetChannelLayout();
}

std::int64_t AudioClipPrefetchSource::GetDuration() const {
    return mDocument ? mDocument->GetDuration() : 0;
}

void AudioClipPrefetchSource::SetEndFrame(std::int64_t inFrame) {
    const std::int64_t clipEnd = mClip ? (mClip->GetEndTime() - 1 + kFrameLength) / kFrameLength : inFrame;
    AudioPrefetchSource::SetEndFrame(std::min(inFrame, clipEnd));
}

// ---- Delay

std::int64_t AudioClipPrefetchSource::GetLead() const {
    return mClip->GetInitialDelay() + mClip->GetTrackInitialDelay();
}

std::int64_t AudioClipPrefetchSource::GetNumSamplesAheadOfPlayback() const {
    return mNumPrefetchBuffers * kFrameLength + (mClip ? GetLead() : 0);
}

// ---- One run

void AudioClipPrefetchSource::Start(std::int64_t inFrame, std::int64_t inStep) {
    mStarted = true;
    mStepSize = inStep;
    mLastFrameRead = -1;
    mStretchedReader.reset();
    const std::int64_t delay = mClip ? GetLead() : 0;
    mStartFrame = mNextFrameNumber = mCurrentFrame = mCurrentPlaybackFrame = inFrame + delay / kFrameLength;
}

void AudioClipPrefetchSource::Stop() {
    AudioPrefetchSource::Stop();
    mStretchedReader.reset();
}

std::uint64_t AudioClipPrefetchSource::GetDrive() const {
    return mClip ? GetDriveOf(*mClip) : 0;
}

// ---- Frames

/// A busy clip is silent. The source waits: passed over, it would stay so for as long as frames are read ahead.
std::int64_t AudioClipPrefetchSource::GetNextFrame(AudioFrame** outFrame) {
    if (!mClip) return -1;
    const std::int64_t frameStart = mNextFrameNumber * kFrameLength;
    const std::int64_t start = std::max(mClip->GetStartTime(), frameStart);
    const std::int64_t end = std::min(mClip->GetEndTime(), frameStart + kFrameLength);
    const bool liesInFrame = start < end;
    if (liesInFrame && mClip->IsBusy()) return -1;
    if (!liesInFrame) {
        UpdateFramePosition();
        return -1;
    }
    const std::size_t channels = mClip->GetAudioFormat().GetChannelCount();
    FramePtr frame = TakeFrame(channels);
    const std::int64_t lead = start - frameStart, count = end - start;
    // All of it: a clip that is trimmed just now reads nothing, and the buffers still hold what another one read.
    SilenceUtils::FillBuffersWithNoise(frame->buffers, channels, kFrameLength, 0, false);
    for (std::size_t c = 0; c < channels; ++c) frame->buffers[c] += lead;
    ReadClip(start - mClip->GetStartTime(), count, frame->buffers, channels);
    for (std::size_t c = 0; c < channels; ++c) frame->buffers[c] -= lead;
    return HandOut(std::move(frame), outFrame);
}

/// An engine is made for one setting.
void AudioClipPrefetchSource::FollowStretching() {
    const bool isCurrent = mStretchedReader && mClip->IsRealtimeStretchEnabled() &&
                           mStretchedReader->GetParameters() == mClip->GetStretchParameters();
    if (!isCurrent) mStretchedReader = StretchedClipReader::CreateFor(*mClip, kFrameLength);
}

void AudioClipPrefetchSource::ReadClip(std::int64_t inPosition, std::int64_t inCount, float* const* outChannels,
                                       std::size_t inChannelCount) {
    FollowStretching();
    if (mStretchedReader)
        mStretchedReader->Read(inPosition, inCount, outChannels, inChannelCount);
    else
        mClip->ReadAudioData(inPosition, inCount, outChannels, inChannelCount);
}

}  // namespace vtb
