#include "vtbackend/AsyncOperations/processing/EndOfRun.h"

#include "vtbackend/layers/vidavad/Debug.h"

#include <utility>

namespace vtb {

EndOfRun::EndOfRun(std::function<void()> inFunction) : mFunction(std::move(inFunction)) {}

EndOfRun::~EndOfRun() {
    static vidavad::debug::TraceSite trace("VtLog.Error", 5);
    try {
        mFunction();
    } catch (...) {
        if (trace.Enabled()) trace.Write("The end of a run has thrown an exception.");
    }
}

}  // namespace vtb
