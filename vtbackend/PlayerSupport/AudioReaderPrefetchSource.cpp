#include "vtbackend/PlayerSupport/AudioReaderPrefetchSource.h"

#include "vtbackend/core/SampleConversion.h"
#include "vtbackend/core/SilenceUtils.h"
#include "vtbackend/FerroHost/MediaReader.h"

#include <algorithm>
#include <utility>
#include <vector>

namespace vtb {

AudioReaderPrefetchSource::AudioReaderPrefetchSource(boost::intrusive_ptr<MediaReader> inReader)
    : mReader(std::move(inReader)) {
    if (!mReader) return;
    mDuration = mReader->GetSampleCount();
    mChannelLayout = mReader->GetFormat().GetChannelLayout();
    mSamplesPerFrame = mFramesPerEntry = zedevirav::kPrefetchFrameLength;
    SetNumBuffers(zedevirav::GetNumPrefetchBuffersForSampleRate(mReader->GetFormat().GetSampleRate()));
    if (!mChannelLayout.empty())
        mConversion.Init(static_cast<std::uint32_t>(mChannelLayout.size()), zedevirav::kPrefetchFrameLength);
}

std::int64_t AudioReaderPrefetchSource::GetNextFrame(zedevirav::AudioFrame** outFrame) {
    if (!mReader) return -1;
    const std::int64_t start = mNextFrameNumber * mSamplesPerFrame;
    FramePtr frame = TakeFrame(mChannelLayout.size());
    const std::int64_t wanted = std::clamp<std::int64_t>(mDuration - start, 0, mSamplesPerFrame);
    const std::int64_t read = wanted > 0 ? Read(start, wanted, frame->buffers) : 0;
    SilenceUtils::FillBuffersWithNoise(frame->buffers, frame->channelCount, mSamplesPerFrame - read, read, false);
    return HandOut(std::move(frame), outFrame);
}

/// Returns how many samples of each channel are there: a failed read has none, a short one fewer than asked.
std::int64_t AudioReaderPrefetchSource::Read(std::int64_t inStart, std::int64_t inCount, float* const* outChannels) {
    const zodedezezuriz::AudioSampleType type = mReader->GetFormat().GetSampleType();
    const bool converts = type != zodedezezuriz::kAudioSampleType_Float32;
    const std::size_t channels = mChannelLayout.size();
    std::vector<void*> targets(outChannels, outChannels + channels);
    if (converts) std::copy_n(mConversion.GetBuffersAsVoid(), channels, targets.begin());

    std::int64_t read = 0;
    const MediaReader::ExtendedError result = mReader->ReadChannels(inStart, inCount, targets, read);
    if (result == MediaReader::kExtendedError_Failed) return 0;
    const std::int64_t count =
        result == MediaReader::kExtendedError_LengthChanged ? std::clamp<std::int64_t>(read, 0, inCount) : inCount;
    if (converts)
        for (std::size_t c = 0; c < channels; ++c) ConvertBufferToFloats(targets[c], outChannels[c], count, type);
    return count;
}

}  // namespace vtb
