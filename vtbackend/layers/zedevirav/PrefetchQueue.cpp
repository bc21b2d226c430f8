/*
 * Forwards what a stream asks of its queue to a shared PrefetchReader, which owns the source and
 * the frames. The audio queue adds a channel count fixed at construction, and a scoped buffer
 * borrows sample memory from the recycler.
 */
#include "vtbackend/layers/zedevirav/PrefetchReader.h"

#include <algorithm>

namespace zedevirav {

// The source must not be null: the reader asks it for its frame size and buffer count at once.
template <class T>
StreamPrefetchQueue<T>::StreamPrefetchQueue(PrefetchSource<T>* inSource)
    : mReader(std::make_shared<PrefetchReader<T>>(std::unique_ptr<PrefetchSource<T>>(inSource))) {}

template <class T>
StreamPrefetchQueue<T>::~StreamPrefetchQueue() {
    // Retiring takes the reader off the reading threads; a thread that still holds it keeps the
    // object alive.
    mReader->Retire();
}

template <class T>
std::int64_t StreamPrefetchQueue<T>::GetSamplesPerFrame() const {
    return mReader->GetSamplesPerFrame();
}
template <class T>
std::int64_t StreamPrefetchQueue<T>::GetNumFrames() const {
    return mReader->GetFrameCount();
}
template <class T>
PrefetchSource<T>* StreamPrefetchQueue<T>::GetSource() const {
    return mReader->GetSource();
}
template <class T>
void StreamPrefetchQueue<T>::SetSpan(std::int64_t inStart, std::int64_t inEnd) {
    mReader->SetSpan(inStart, inEnd);
}
template <class T>
void StreamPrefetchQueue<T>::Flush() {
    // Raises the revision without releasing frames, so old ones stay playable until replaced.
    mReader->Renew();
}
template <class T>
bool StreamPrefetchQueue<T>::HasPlayListRegions() const {
    return GetSource()->HasPlayListRegions();
}
template <class T>
const PlayListData& StreamPrefetchQueue<T>::GetPlayListData() const {
    return GetSource()->GetPlayListData();
}

template class StreamPrefetchQueue<AudioFrame*>;
template class StreamPrefetchQueue<VideoFrame*>;

namespace {

std::size_t GetChannelCountOf(const PrefetchSource<AudioFrame*>& inSource) {
    const auto* const source = dynamic_cast<const AudioPrefetchSource*>(&inSource);
    return source ? source->GetChannelLayout().size() : 0;
}

}  // namespace

// The larger count wins: format 2 and layout 6 give 6, an empty layout leaves 2.
AudioStreamPrefetchQueue::AudioStreamPrefetchQueue(PrefetchSource<AudioFrame*>* inSource,
                                                   const zodedezezuriz::AudioFormat& inFormat, std::int64_t, bool)
    : StreamPrefetchQueue(inSource),
      mChannelCount(std::max<std::size_t>(inFormat.GetChannelCount(), GetChannelCountOf(*inSource))) {}

// mAllocation is declared before mBuffers, so it is initialised before this call uses it.
ScopedAudioBuffer::ScopedAudioBuffer(std::size_t inChannels, std::size_t inSamples)
    : mBuffers(MemoryRecycler::GetMultiChannelAudioBuffer(inChannels, inSamples, mAllocation)) {}

ScopedAudioBuffer::~ScopedAudioBuffer() {
    MemoryRecycler::RecycleMultiChannelAudioBuffer(mBuffers, 0, mAllocation);
}

}  // namespace zedevirav
