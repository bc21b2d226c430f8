#include "vtbackend/AudioSourceSequence/AudioSourceBlock.h"

#include "vtbackend/AudioFileSubSystem/VirtualAudioFile.h"

#include <boost/make_shared.hpp>

namespace vtb {

using vidavad::proplist::PropList;

AudioSourceBlock::AudioSourceBlock(std::int64_t inStart, std::int64_t inEnd, std::int64_t inOffset,
                                   AudioSource::Ptr inSource)
    : mStart(inStart), mEnd(inEnd), mSourceSampleOffset(inOffset), mSource(std::move(inSource)) {}

AudioSourceBlock::Ptr AudioSourceBlock::Create(std::int64_t inStart, std::int64_t inEnd,
                                               std::int64_t inSourceSampleOffset, AudioSource::Ptr inSource) {
    return new AudioSourceBlock(inStart, inEnd, inSourceSampleOffset, std::move(inSource));
}

AudioSourceBlock::Ptr AudioSourceBlock::CreateByCopy(const Ptr& inOther) {
    return new AudioSourceBlock(*inOther);
}

void AudioSourceBlock::Copy(const Ptr& inOther) {
    *this = *inOther;
}

void AudioSourceBlock::AdjustStartTime(std::int64_t inDelta) {
    mStart += inDelta;
    mEnd += inDelta;
}

bool AudioSourceBlock::Contains(std::int64_t inPosition, std::int64_t inCount) const {
    return inPosition >= mStart && inCount <= mEnd - inPosition;
}

bool AudioSourceBlock::GetAudioData(std::int64_t inPosition, std::int64_t inCount, float* outSamples) const {
    return Contains(inPosition, inCount) &&
           mSource->GetAudioData(mSourceSampleOffset - mStart + inPosition, inCount, outSamples);
}

bool AudioSourceBlock::GetAudioData_Native(std::int64_t inPosition, std::int64_t inCount, void* outSamples,
                                           zodedezezuriz::AudioSampleType inType) const {
    return Contains(inPosition, inCount) &&
           mSource->GetAudioData_Native(mSourceSampleOffset - mStart + inPosition, inCount, outSamples, inType);
}

void AudioSourceBlock::SerializeOut(PropList& outList) const {
    outList.Clear();
    outList.SetValue("Start", mStart);
    outList.SetValue("End", mEnd);
    outList.SetValue("SourceSampleOffset", mSourceSampleOffset);
    mSource->SerializeOut(*outList.NewSubList("AudioSource"));
}

AudioSourceBlock::Ptr AudioSourceBlock::CreateFromSerialized(const PropList& inList) {
    std::int64_t start = 0, end = 0, offset = 0;
    const PropList* sourceList = inList.GetSubList("AudioSource");
    if (!sourceList || !inList.GetValue("Start", start) || !inList.GetValue("End", end) ||
        !inList.GetValue("SourceSampleOffset", offset)) {
        return {};
    }
    for (const std::int64_t number : {start, end, offset})
        if (number < -kLastPosition || number > kLastPosition) return {};
    const AudioSource::Ptr source = AudioSource::CreateFromSerialized(*sourceList);
    return source ? Create(start, end, offset, source) : Ptr();
}

boost::shared_ptr<MultiChannelBlockMap> AudioSourceBlock::CreateBlocksFromMultiChannelSource(
    std::int64_t inStart, std::int64_t inEnd, std::int64_t inSourceSampleOffset, const AudioSource::Ptr& inSource) {
    auto channels = boost::make_shared<MultiChannelBlockMap>();
    for (std::uint64_t i = 0; i < inSource->GetNumAvailableChannels(); ++i) {
        auto blocks = boost::make_shared<AudioSourceBlockMap>();
        blocks->emplace(inStart, Create(inStart, inEnd, inSourceSampleOffset, AudioSource::Create(inSource, i)));
        channels->emplace(static_cast<int>(i), blocks);
    }
    return channels;
}

boost::shared_ptr<MultiChannelBlockMap> AudioSourceBlock::CreateBlocksFromMultiChannelSource(
    std::int64_t inStart, std::int64_t inEnd, std::int64_t inSourceSampleOffset,
    const boost::intrusive_ptr<afs::VirtualAudioFile>& inFile) {
    return CreateBlocksFromMultiChannelSource(inStart, inEnd, inSourceSampleOffset, AudioSource::Create(inFile, 0));
}

}  // namespace vtb
