#include "vtbackend/PlayerSupport/AudioSourceSequencePrefetchSpectralSource.h"

#include "vtbackend/AudioSourceSequence/AudioSourceSequence.h"
#include "vtbackend/core/SilenceUtils.h"
#include "vtbackend/layers/zedevirav/Streams.h"

#include <algorithm>
#include <utility>

namespace vtb {

using zedevirav::AudioFrame;

AudioSourceSequencePrefetchSpectralSource::AudioSourceSequencePrefetchSpectralSource(
    boost::intrusive_ptr<AudioSourceSequence> inDocument)
    : mDocument(std::move(inDocument)) {
    if (!mDocument) return;
    mSamplesPerFrame = mFramesPerEntry = zedevirav::kPrefetchFrameLength;
    mNumPrefetchBuffers = zedevirav::GetNumPrefetchBuffersForSampleRate(mDocument->GetSampleRate());
}

std::int64_t AudioSourceSequencePrefetchSpectralSource::GetDuration() const {
    return mDocument ? mDocument->GetDuration() : 0;
}

void AudioSourceSequencePrefetchSpectralSource::SetSource(zedevirav::AudioPlaybackStream& ioStream,
                                                          const boost::intrusive_ptr<AudioSourceSequence>& inDocument) {
    ioStream.SetAudioFormat(zodedezezuriz::AudioFormat::CreateDefaultAudioFormat(2 * inDocument->GetChannelCount(),
                                                                                 inDocument->GetSampleRate()));
    ioStream.Init(inDocument->GetSampleRate(), ioStream.GetSampleSize(),
                  {new AudioSourceSequencePrefetchSpectralSource(inDocument)}, inDocument->GetDuration());
}

std::int64_t AudioSourceSequencePrefetchSpectralSource::GetNextFrame(AudioFrame** outFrame) {
    if (!mDocument) return -1;
    const std::int64_t start = mNextFrameNumber * mSamplesPerFrame;
    // The document may get other channels before it is read; the frame keeps to these.
    const std::uint64_t channels = mDocument->GetChannelCount();
    FramePtr frame = TakeFrame(2 * channels);
    const std::int64_t count = std::clamp<std::int64_t>(GetDuration() - start, 0, mSamplesPerFrame);
    if (count < mSamplesPerFrame)
        SilenceUtils::FillBuffersWithNoise(frame->buffers, 2 * channels, mSamplesPerFrame, 0, false);
    if (count > 0) Read(start, count, channels, frame->buffers);
    return HandOut(std::move(frame), outFrame);
}

void AudioSourceSequencePrefetchSpectralSource::Read(std::int64_t inStart, std::int64_t inCount,
                                                     std::uint64_t inChannels, float* const* outBuffers) const {
    float* const* const rest = outBuffers + inChannels;
    if (IsPlaying() || IsScrubbing()) {
        mDocument->GetSpectralAudioData(inStart, inCount, inChannels, outBuffers, rest);
        return;
    }
    mDocument->GetAudioData(inStart, inCount, inChannels, outBuffers, false);
    SilenceUtils::FillBuffersWithNoise(rest, inChannels, inCount, 0, false);
}

}  // namespace vtb
