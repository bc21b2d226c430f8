#pragma once

#include "vtbackend/layers/vidavad/Failures.h"

#include <chrono>
#include <exception>
#include <new>
#include <thread>

namespace vidavad::threads {

/// Takes a step that must not be left out, such as the last one of an operation or of a recording: when there is no
/// memory for it, waits until others have given some back, and tries again. The step can be taken again after it has
/// failed on its way. Throws std::bad_alloc when the patience ends.
template <class Step>
auto Insist(const Step& inStep, std::chrono::milliseconds inPatience = std::chrono::milliseconds::max()) {
    constexpr std::chrono::milliseconds kPause{10};
    for (std::chrono::milliseconds waited{0};; waited += kPause) {
        try {
            return inStep();
        } catch (const std::bad_alloc&) {
            if (waited >= inPatience) throw;
        }
        std::this_thread::sleep_for(kPause);
    }
}

/// The same for what leads to an end, such as that of a player or of the program, which must be reached: after a second
/// it goes on without the step.
template <class Step>
void InsistForAWhile(const char* inFailure, const Step& inStep) noexcept {
    try {
        Insist(inStep, std::chrono::seconds(1));
    } catch (...) {  // whatever a listener or a plug-in throws
        debug::TraceFailure(inFailure);
    }
}

}  // namespace vidavad::threads
