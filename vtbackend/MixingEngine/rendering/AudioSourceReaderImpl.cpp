#include "vtbackend/MixingEngine/rendering/AudioSourceReaderImpl.h"

#include "vtbackend/AudioSourceSequence/AudioSourceSequence.h"
#include "vtbackend/layers/vuridevideraz/Utility.h"

#include <utility>

namespace vtb {

AudioSourceReaderImpl::AudioSourceReaderImpl(boost::intrusive_ptr<AudioSourceSequence> inDocument)
    : mDocument(std::move(inDocument)), mChannelCount(static_cast<std::uint32_t>(mDocument->GetChannelCount())) {}

AudioSourceReaderImpl::~AudioSourceReaderImpl() = default;

std::int64_t AudioSourceReaderImpl::ReadAudioData(float** outChannels, std::int64_t inPosition, std::int64_t inCount,
                                                  bool inReaderFlag, bool) {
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
    if (inCount > 0)
        mDocument->GetSpectralAudioData(inPosition, inCount, mChannelCount, mSelected.samples.GetBuffersAsFloats(),
                                        mRest.samples.GetBuffersAsFloats());
}

}  // namespace vtb
