#include "vtbackend/layers/zedevirav/StreamReading.h"

#include <algorithm>
#include <cstdlib>
#include <iterator>
#include <type_traits>
#include <utility>

namespace zedevirav {

template <class T>
StreamReading<T>::StreamReading() {
    ServiceThread::ForReading().Add(*this);
}

template <class T>
StreamReading<T>::~StreamReading() {
    ServiceThread::ForReading().Remove(*this);
}

// ---- The control side

template <class T>
void StreamReading<T>::Exchange(const Readers& inLeft, const Readers& inNew) {
    for (const ReaderPtr& reader : inNew) {
        reader->SetPlan(mPlan);
        const std::int64_t length = reader->GetSamplesPerFrame();
        mFrameLength = std::min<std::int64_t>(mFrameLength, length);
        mWindow = std::max<std::int64_t>(mWindow, reader->GetFrameCount() * length);
    }
    {
        const std::lock_guard lock(mLock);
        mTree.Change(GetSpans(inLeft), GetSpans(inNew));
    }
    mPlan->Touch();
}

template <class T>
void StreamReading<T>::Move(const ReaderPtr& inReader, std::int64_t inStart, std::int64_t inEnd) {
    if (inReader->GetSpanStart() == inStart && inReader->GetSpanEnd() == inEnd) return;
    {
        const std::lock_guard lock(mLock);
        const auto before = GetSpans({inReader});
        inReader->SetSpan(inStart, inEnd);
        mTree.Change(before, GetSpans({inReader}));
    }
    mPlan->Touch();
}

template <class T>
auto StreamReading<T>::GetSpans(const Readers& inReaders) -> std::vector<typename Tree::Span> {
    std::vector<typename Tree::Span> spans;
    spans.reserve(inReaders.size());
    for (const ReaderPtr& reader : inReaders) spans.push_back({reader->GetSpanStart(), reader->GetSpanEnd(), reader});
    return spans;
}

// ---- The render side

template <class T>
void StreamReading<T>::MoveTo(const PlayOrder::Place& inPlace, bool inIsJump) {
    const bool isElsewhere = mPlan->GetPlace().position != inPlace.position;
    mPlan->SetPlace(inPlace);
    if (inIsJump && isElsewhere)
        mPlan->Touch();  // what follows may be other frames, even from the same one on
    else if (HasWork())
        ServiceThread::ForReading().Wake();
}

/// Nobody waits for the planning thread at each new frame: it looks further ahead than that, and readers know what they
/// hold.
template <class T>
bool StreamReading<T>::HasMedia(const PlayOrder::Place& inPlace, std::int64_t inCount) const {
    const auto orders = mPlan->Read();
    if (!orders->isRunning) return true;
    const bool isNextFrame = std::abs(GetPlaybackFrame() - mSeenFrame) <= 1;
    if (mPlan->GetChanges() != mSeenChanges || !isNextFrame) return false;
    const auto near = mNear.Read();
    return std::all_of(near->begin(), near->end(),
                       [&](const ReaderPtr& r) { return r->HasMedia(orders->order, inPlace, inCount); });
}

template <class T>
bool StreamReading<T>::IsReady() const {
    if (HasWork()) return false;
    const auto near = mNear.Read();
    return std::all_of(near->begin(), near->end(), [](const ReaderPtr& inReader) { return inReader->IsReady(); });
}

template <class T>
bool StreamReading<T>::IsAtRest() const {
    if (HasWork()) return false;
    const auto near = mNear.Read();
    return std::none_of(near->begin(), near->end(),
                        [](const ReaderPtr& inReader) { return inReader->HasNews() && !inReader->IsLate(); });
}

// ---- The planning thread

template <class T>
bool StreamReading<T>::HasWork() const {
    return mPlan->GetChanges() != mSeenChanges || GetPlaybackFrame() != mSeenFrame;
}

template <class T>
auto StreamReading<T>::Serve() -> Result {
    const std::uint64_t changes = mPlan->GetChanges();  // first: what changes meanwhile is work again
    const PlayOrder::Place place = mPlan->GetPlace();
    const ReadingPlan::Orders orders = *mPlan->Read();
    const Readers before = *mNear.Read(), near = orders.isRunning ? FindNear(orders.order, place) : Readers();
    Readers all;
    std::set_union(near.begin(), near.end(), before.begin(), before.end(), std::back_inserter(all));
    if (!all.empty()) mNear.Change([&](Readers& outReaders) { outReaders = near; });
    mPlan->SetPlanned({place, changes});
    mSeenFrame = ToFrame(place.position, mFrameLength);
    mSeenChanges = changes;
    for (const ReaderPtr& reader : all) ReadingThreads::Instance().Request(reader);
    if (all.empty()) ReadingThreads::Instance().Notify();
    return kDone;
}

/// Sorted by their addresses.
template <class T>
auto StreamReading<T>::FindNear(const PlayOrder& inOrder, const PlayOrder::Place& inPlace) -> Readers {
    std::unique_lock lock(mLock);
    const Tree tree = mTree;
    lock.unlock();
    // Twice as far as they look ahead: some need their audio earlier than it is heard.
    const std::int64_t length = mFrameLength;
    const auto count = static_cast<std::size_t>(2 * mWindow / length);
    Readers near;
    for (const std::int64_t number : std::is_same_v<T, VideoFrame*> ? inOrder.GetSeenFrames(inPlace, length, count)
                                                                    : inOrder.GetFrames(inPlace, length, count))
        tree.ForEachIn(number * length, (number + 1) * length, [&](const ReaderPtr& r) { near.push_back(r); });
    std::sort(near.begin(), near.end());
    near.erase(std::unique(near.begin(), near.end()), near.end());
    return near;
}

template class StreamReading<AudioFrame*>;
template class StreamReading<VideoFrame*>;

}  // namespace zedevirav
