/// A sleep for the user-interface thread that keeps its event loop going.
#pragma once

#include <cstdint>

namespace vtb {

struct EventLoopSleep {
    /// Runs at most one queued function in each slice of 5 ms, so it can last somewhat longer than asked.
    /// A quit mark ends it at once and stays in the queue.
    static void Sleep(std::uint32_t inMilliseconds);
};

}  // namespace vtb
