#include "vtbackend/rendering/AudioSourceReaderImpl.h"

#include "vtbackend/AudioSourceSequence/AudioSourceSequence.h"
#include "vtbackend/layers/vuridevideraz/Utility.h"
#include "vtbackend/layers/zedevirav/Streams.h"
#include "vtbackend/rendering/PrefetchedAudio.h"

#include <utility>

namespace vtb {

AudioSourceReaderImpl::AudioSourceReaderImpl(boost::intrusive_ptr<AudioSourceSequence> inDocument)
    : mDocument(std::move(inDocument)), mChannelCount(static_cast<std::uint32_t>(mDocument->GetChannelCount())) {}

void AudioSourceReaderImpl::SetPrefetchStream(std::int32_t inSourceIndex, zedevirav::AudioPlaybackStream* inStream) {
    mSourceIndex = inSourceIndex;
    mPrefetchStream = inStream;
}

void AudioSourceReaderImpl::SetInitialDelay(std::int64_t inSamples) {
    if (mPrefetchStream) mPrefetchStream->SetInitialDelay(mSourceIndex, inSamples);
}

std::int64_t AudioSourceReaderImpl::ReadAudioData(float** outChannels, std::int64_t inPosition, std::int64_t inCount,
                                                  bool inReaderFlag) {
    if (mPrefetchStream) {  // its channels come twice: first those of the selected signal
        ReadPrefetchedAudio(*mPrefetchStream, mSourceIndex, inPosition, inCount, outChannels, mChannelCount,
                            inReaderFlag ? 0 : mChannelCount);
        return inCount;
    }
    if (mReadsWhole) {
        if (!mDocument->GetAudioData(inPosition, inCount, mChannelCount, outChannels, false)) ReportFailure();
        return inCount;
    }
    Signal& signal = inReaderFlag ? mSelected : mRest;
    if (signal.isTaken || inPosition != mCachedPosition || inCount != mCachedCount) ReadDocument(inPosition, inCount);
    signal.isTaken = true;
    for (std::uint32_t c = 0; c < mChannelCount && inCount > 0; ++c)
        vuridevideraz::utility::Copy(static_cast<std::size_t>(inCount), signal.samples.GetBuffersAsFloats()[c],
                                     outChannels[c]);
    return inCount;
}

void AudioSourceReaderImpl::ReadDocument(std::int64_t inPosition, std::int64_t inCount) {
    mCachedPosition = inPosition;
    mCachedCount = inCount;
    for (Signal* signal : {&mSelected, &mRest}) {
        signal->isTaken = false;
        if (signal->samples.GetCapacity() < inCount)
            signal->samples.Init(mChannelCount, static_cast<std::uint32_t>(inCount));
    }
    if (inCount > 0 &&
        !mDocument->GetSpectralAudioData(inPosition, inCount, mChannelCount, mSelected.samples.GetBuffersAsFloats(),
                                         mRest.samples.GetBuffersAsFloats()))
        ReportFailure();
}

}  // namespace vtb
