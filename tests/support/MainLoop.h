/// The application's part in a test: the calling thread becomes the main thread and its loop turns when the test says.
#pragma once

#include "vtbackend/layers/vidavad/Executors.h"

#include <memory>

namespace test {

class MainLoop {
public:
    MainLoop() : mLoop(vidavad::threads::AdaptCurrentEventLoopAsExecutor(true)) {}

    /// Runs everything that is due, also what is posted meanwhile.
    void Pump() {
        while (mLoop->PeekNext() == vidavad::threads::EventLoopAdaptor::Next::kFunction) mLoop->RunPending();
    }

    /// Turns the loop until the condition holds, whichever thread makes it true.
    template <class Condition>
    void PumpUntil(Condition inCondition) {
        while (!inCondition()) {
            WaitForWork();
            Pump();
        }
    }

    vidavad::threads::EventLoopAdaptor& Executor() { return *mLoop; }

private:
    void WaitForWork();

    const std::shared_ptr<vidavad::threads::EventLoopAdaptor> mLoop;
};

}  // namespace test
