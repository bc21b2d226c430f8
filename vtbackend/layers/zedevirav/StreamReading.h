#pragma once

#include "vtbackend/layers/vidavad/SpanTree.h"
#include "vtbackend/layers/zedevirav/PrefetchReader.h"
#include "vtbackend/layers/zedevirav/ReadingPlan.h"

#include <atomic>
#include <cstdint>
#include <limits>
#include <memory>
#include <mutex>
#include <vector>

namespace zedevirav {

/// All that one stream reads ahead. Of its readers only those have work whose media is heard soon, however many there
/// are.
template <class T>
class StreamReading final : public ServiceThread::Client {
public:
    using ReaderPtr = std::shared_ptr<PrefetchReader<T>>;
    using Readers = std::vector<ReaderPtr>;

    StreamReading();
    ~StreamReading();
    StreamReading(const StreamReading&) = delete;
    StreamReading& operator=(const StreamReading&) = delete;

    ReadingPlan& GetPlan() const { return *mPlan; }
    const std::shared_ptr<ReadingPlan>& SharePlan() const { return mPlan; }

    // ---- Control side
    /// What some of them read is heard no more, and that of others from now on.
    void Exchange(const Readers& inLeft, const Readers& inNew);
    void Move(const ReaderPtr& inReader, std::int64_t inStart, std::int64_t inEnd);  ///< its media lies here now

    // ---- The render side too
    void MoveTo(const PlayOrder::Place& inPlace, bool inIsJump);
    bool HasMedia(const PlayOrder::Place& inPlace, std::int64_t inCount) const;
    bool IsReady() const;  ///< whether all sources count as ready to play
    bool IsAtRest() const;

    // ---- The thread that plans
    bool HasWork() const override;
    Result Serve() override;

private:
    using Tree = vidavad::utility::SpanTree<ReaderPtr>;

    std::int64_t GetPlaybackFrame() const { return ToFrame(mPlan->GetPlace().position, mFrameLength); }
    static std::vector<typename Tree::Span> GetSpans(const Readers& inReaders);
    Readers FindNear(const PlayOrder& inOrder, const PlayOrder::Place& inPlace);

    const std::shared_ptr<ReadingPlan> mPlan = std::make_shared<ReadingPlan>();
    std::mutex mLock;  ///< guards the tree
    Tree mTree;        ///< of the readers
    /// The shortest frame of all readers that there were, and how far they look ahead. A stream without any has one
    /// endless frame, so its place is no news.
    std::atomic<std::int64_t> mFrameLength{std::numeric_limits<std::int64_t>::max()}, mWindow{0};

    // The planning thread's
    std::atomic<std::uint64_t> mSeenChanges{0};
    std::atomic<std::int64_t> mSeenFrame{-1};
    vidavad::threads::Published<Readers> mNear;  ///< whose media is heard soon
};

extern template class StreamReading<AudioFrame*>;
extern template class StreamReading<VideoFrame*>;

}  // namespace zedevirav
