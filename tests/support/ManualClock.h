/// Stands still until the test moves it. Time stamps, delayed posts and timed waits follow it while it lives.
#pragma once

#include "vtbackend/layers/vidavad/Clock.h"

#include <chrono>

namespace test {

class ManualClock {
public:
    ManualClock() { vidavad::threads::Clock::SetManual(true); }
    ~ManualClock() { vidavad::threads::Clock::SetManual(false); }
    ManualClock(const ManualClock&) = delete;
    ManualClock& operator=(const ManualClock&) = delete;

    void Advance(std::chrono::nanoseconds inStep) {
        vidavad::threads::Clock::Advance(vidavad::threads::Clock::Nanoseconds(inStep.count()));
    }
};

}  // namespace test
