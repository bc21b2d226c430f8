/*
 * Sleeps in slices until the end time and, on the user-interface thread, runs queued functions in
 * between; other threads only wait.
 */
#include "vtbackend/core/EventLoopSleep.h"

#include "vtbackend/core/ThreadUtils.h"
#include "vtbackend/layers/vidavad/Clock.h"
#include "vtbackend/layers/vidavad/Locks.h"

namespace vtb {

using vidavad::threads::Clock;
using vidavad::threads::EventLoopAdaptor;

static constexpr std::int32_t kSliceMilliseconds = 5;

void EventLoopSleep::Sleep(std::uint32_t inMilliseconds) {
    const Clock::Nanoseconds end = Clock::After(inMilliseconds);
    EventLoopAdaptor* const loop =
        ThreadUtils::IsCallingThreadUIThread() ? ThreadUtils::GetUIThreadExecutor() : nullptr;
    // The end is tested after a slice, so even a sleep of 0 takes one, and 12 ms take at least
    // three.
    do {
        const auto next = loop ? loop->PeekNext() : EventLoopAdaptor::Next::kNone;
        if (next == EventLoopAdaptor::Next::kQuit) return;
        if (next == EventLoopAdaptor::Next::kFunction) loop->RunNext();
        vidavad::threads::Gate(false).PassThrough(kSliceMilliseconds);
    } while (Clock::Now() < end);
}

}  // namespace vtb
