#include "vtbackend/queues/EndOfRun.h"

#include "vtbackend/layers/vidavad/Failures.h"

#include <utility>

namespace vtb {

EndOfRun::EndOfRun(std::function<void()> inFunction) : mFunction(std::move(inFunction)) {}

EndOfRun::~EndOfRun() {
    try {
        mFunction();
    } catch (...) {
        vidavad::debug::TraceFailure("The end of a run has thrown an exception");
    }
}

}  // namespace vtb
