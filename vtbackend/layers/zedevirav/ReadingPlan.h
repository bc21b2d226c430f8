#pragma once

#include "vtbackend/layers/vidavad/Published.h"
#include "vtbackend/layers/zedevirav/PlayOrder.h"
#include "vtbackend/layers/zedevirav/ServiceThread.h"

#include <atomic>
#include <cstdint>

namespace zedevirav {

/// What all who read ahead for a stream go by: where playback stands, and what follows. Nobody tells them what has
/// happened; they look at what is wanted now.
class ReadingPlan {
public:
    struct Orders {
        PlayOrder order;
        std::int64_t startTime = 0;
        bool isRunning = false, isScrubbing = false;
    };

    // ---- Any thread but the render side
    /// What has been read for an earlier run may no longer be so.
    void BeginRun() { ++mRun; }
    template <class Function>
    void Change(Function inFunction) {
        mOrders.Change(inFunction);
        Touch();
    }

    /// Where playback stood, and after how many changes, when the readers were last asked to look, which is what they
    /// look at. Who went by either as it is now could see a moment that nobody else has seen, and wait for ever to be
    /// asked about the next one.
    struct Planned {
        PlayOrder::Place place;
        std::uint64_t changes = 0;
    };
    void SetPlanned(const Planned& inPlanned) {
        mPlanned.Change([&](Planned& outPlanned) { outPlanned = inPlanned; });
    }
    Planned GetPlanned() const { return *mPlanned.Read(); }

    // ---- The render side too
    vidavad::threads::Published<Orders>::Reading Read() const { return mOrders.Read(); }
    /// The two parts may belong to different moments, when a play list turns just then: whoever has looked looks again.
    PlayOrder::Place GetPlace() const { return {mPosition, mTurn}; }
    void SetPlace(const PlayOrder::Place& inPlace) {
        mTurn = inPlace.turn;
        mPosition = inPlace.position;
    }
    /// So many samples are still to be rendered before the place is heard: audio that is needed early is not needed as
    /// early yet.
    void SetLeadIn(std::int64_t inSamples) {
        if (mLeadIn.exchange(inSamples) != inSamples) Touch();
    }
    std::int64_t GetLeadIn() const { return mLeadIn; }
    /// Lets everybody look again.
    void Touch() {
        ++mChanges;
        ServiceThread::ForReading().Wake();
    }
    std::uint64_t GetChanges() const { return mChanges; }
    /// The media has changed: what was read before must be read again.
    void Renew() {
        ++mRevision;
        Touch();
    }
    std::uint64_t GetRevision() const { return mRevision; }
    /// What was missing when it was read may be there by now.
    void TryAgain() {
        ++mAttempt;
        Touch();
    }
    std::uint64_t GetAttempt() const { return mAttempt; }
    std::uint64_t GetRun() const { return mRun; }

private:
    vidavad::threads::Published<Orders> mOrders;
    vidavad::threads::Published<Planned> mPlanned;
    std::atomic<std::int64_t> mPosition{0}, mTurn{0}, mLeadIn{0};
    std::atomic<std::uint64_t> mChanges{1}, mRevision{1}, mAttempt{1}, mRun{1};
};

}  // namespace zedevirav
