#pragma once

#include "vtbackend/layers/zedevirav/ServiceThreads.h"

#include <boost/function.hpp>

#include <atomic>
#include <cstdint>
#include <limits>
#include <memory>
#include <mutex>

namespace zedevirav {

template <class T>
class StreamPrefetchQueue;

/// What a stream wants to have read ahead: the control side changes it, all queues of the stream follow.
template <class T>
class PrefetchPlan {
public:
    struct Orders {
        std::int64_t startTime = 0, endTime = 0, loopBackTime = 0;
        float speed = 1.0f;
        bool isRunning = false;
        bool isLooping = false;  ///< only with an end behind the loop's start, which a host sets one after the other
        bool isScrubbing = false;
        std::uint32_t run = 0;       ///< changes with each start, which reads anew from the position
        std::uint32_t revision = 0;  ///< changes with the media: what has been read must be read again
    };
    using Recycle = boost::function<void(const std::shared_ptr<StreamPrefetchQueue<T>>&)>;

    template <class Function>
    void Change(Function inFunction) {
        {
            const std::lock_guard lock(mLock);
            inFunction(mOrders);
            loopBack = mOrders.loopBackTime;
            loopEnd = mOrders.isLooping ? mOrders.endTime : kNoLoop;
            isReverse = mOrders.speed < 0.0f;
            run = mOrders.run;
            ++mVersion;
        }
        ServiceThreads::ForReading().Wake();
    }
    Orders GetOrders(std::uint32_t& outVersion) const {
        const std::lock_guard lock(mLock);
        outVersion = mVersion;
        return mOrders;
    }
    std::uint32_t GetVersion() const { return mVersion; }

    /// Called on a reading thread when playback has moved on by a frame. Returns when the old one no longer runs.
    void SetRecycle(Recycle inRecycle) {
        const std::lock_guard lock(mRecycleLock);
        mRecycle.swap(inRecycle);
    }
    void CallRecycle(const std::shared_ptr<StreamPrefetchQueue<T>>& inQueue) {
        const std::lock_guard lock(mRecycleLock);
        if (mRecycle) mRecycle(inQueue);
    }

    static constexpr std::int64_t kNoLoop = std::numeric_limits<std::int64_t>::max();

    // For the render side
    std::atomic<std::int64_t> position{0};  ///< where playback stands
    std::atomic<std::int64_t> loopBack{0}, loopEnd{kNoLoop};
    std::atomic<bool> isReverse{false};
    std::atomic<std::uint32_t> run{0};  ///< what was read for an earlier one may have changed since

private:
    mutable std::mutex mLock;  ///< guards the orders
    Orders mOrders;
    std::atomic<std::uint32_t> mVersion{1};
    std::mutex mRecycleLock;
    Recycle mRecycle;
};

}  // namespace zedevirav
