#include "vtbackend/layers/zedevirav/PrefetchReader.h"

#include <algorithm>

namespace zedevirav {

template <class T>
StreamPrefetchQueue<T>::StreamPrefetchQueue(PrefetchSource<T>* inSource)
    : mSource(inSource), mReader(std::make_unique<PrefetchReader<T>>(*this, *mSource)) {}

template <class T>
StreamPrefetchQueue<T>::~StreamPrefetchQueue() = default;

template <class T>
std::int64_t StreamPrefetchQueue<T>::GetSamplesPerFrame() const {
    return mSource->GetSamplesPerFrame();
}
template <class T>
std::int64_t StreamPrefetchQueue<T>::GetNumFrames() const {
    return mReader->GetFrameCount();
}
template <class T>
void StreamPrefetchQueue<T>::RecycleAllBuffers(bool inReset) {
    if (inReset)
        mReader->Restart();
    else
        mReader->Clear();
}
template <class T>
void StreamPrefetchQueue<T>::Flush() {
    mReader->Reread();
}
template <class T>
void StreamPrefetchQueue<T>::Clear() {
    mReader->Clear();
}
template <class T>
bool StreamPrefetchQueue<T>::HasPlayListRegions() const {
    return mSource->HasPlayListRegions();
}
template <class T>
const PlayListData& StreamPrefetchQueue<T>::GetPlayListData() const {
    return mSource->GetPlayListData();
}

template class StreamPrefetchQueue<AudioFrame*>;
template class StreamPrefetchQueue<VideoFrame*>;

namespace {

std::size_t GetChannelCountOf(const PrefetchSource<AudioFrame*>& inSource) {
    const auto* const source = dynamic_cast<const AudioPrefetchSource*>(&inSource);
    return source ? source->GetChannelLayout().size() : 0;
}

}  // namespace

AudioStreamPrefetchQueue::AudioStreamPrefetchQueue(PrefetchSource<AudioFrame*>* inSource,
                                                   const zodedezezuriz::AudioFormat& inFormat, std::int64_t, bool)
    : StreamPrefetchQueue(inSource),
      mChannelCount(std::max<std::size_t>(inFormat.GetChannelCount(), GetChannelCountOf(*inSource))) {}

ScopedAudioBuffer::ScopedAudioBuffer(std::size_t inChannels, std::size_t inSamples)
    : mBuffers(MemoryRecycler::GetMultiChannelAudioBuffer(inChannels, inSamples, mAllocation)) {}

ScopedAudioBuffer::~ScopedAudioBuffer() {
    MemoryRecycler::RecycleMultiChannelAudioBuffer(mBuffers, 0, mAllocation);
}

}  // namespace zedevirav
