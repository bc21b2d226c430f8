#include "vtbackend/PlayerSupport/AudioSourceSequenceClipPlaybackStream.h"

#include "vtbackend/AudioSourceSequence/AudioSourceSequence.h"
#include "vtbackend/multitrack/AudioSourceSequenceClip.h"

#include <utility>

namespace vtb {

AudioSourceSequenceClipPlaybackStream::AudioSourceSequenceClipPlaybackStream(ClipPtr inClip, StreamPtr inPrefetchStream,
                                                                             std::int64_t inSampleRate,
                                                                             std::int64_t inBlockSize,
                                                                             int inChannelCount)
    : AudioSourceSequencePlaybackStream(inClip->GetTrueAudioSourceSequence(), std::move(inPrefetchStream), inSampleRate,
                                        inBlockSize, inChannelCount),
      mClip(std::move(inClip)) {}

AudioSourceSequenceClipPlaybackStream::~AudioSourceSequenceClipPlaybackStream() = default;

auto AudioSourceSequenceClipPlaybackStream::GetClip() const -> ClipPtr {
    return mClip;
}

void AudioSourceSequenceClipPlaybackStream::SetPunchInTime(std::int64_t inTime) {
    AudioSourceSequencePlaybackStream::SetPunchInTime(inTime);
    SetAudioInputSourceOffset(inTime == kInvalidPunchTime ? 0 : inTime);
}

void AudioSourceSequenceClipPlaybackStream::SetInputLayout(const zodedezezuriz::AudioChannelLayout& inLayout) {
    RemapChannelOrdering(GetAudioFormat().GetChannelLayout(), inLayout, mInputOrder);
    mOrderedInput.resize(mInputOrder.size());
}

/// The session holds the input back until what was played to the first block comes in.
void AudioSourceSequenceClipPlaybackStream::WriteAudioData(float** inChannels, std::int64_t, std::int64_t inCount) {
    for (std::size_t c = 0; c < mOrderedInput.size(); ++c) mOrderedInput[c] = inChannels[mInputOrder[c]];
    AudioSourceSequencePlaybackStream::WriteAudioData(mOrderedInput.empty() ? inChannels : mOrderedInput.data(),
                                                      GetCurrentRenderPosition(), inCount);
}

/// What comes from now on is counted, but no longer recorded.
void AudioSourceSequenceClipPlaybackStream::PunchOut() {
    mIsPunchedOut = true;
    StopRecord();
    Stop(true);
}

void AudioSourceSequenceClipPlaybackStream::MarkDroppedSamplesDuringRecording() {
    mClip->MarkDroppedSamplesDuringRecording();
}

}  // namespace vtb
