#include "vtbackend/layers/vidavad/Failures.h"

#include "vtbackend/layers/vidavad/Debug.h"

#include <exception>
#include <string>

namespace vidavad::debug {

namespace {

std::string DescribeCaughtException() {
    try {
        throw;
    } catch (const std::exception& error) {
        return error.what();
    } catch (...) {  // whatever a plug-in throws
        return "no exception of ours";
    }
}

}  // namespace

void TraceFailure(const char* inWhat) noexcept {
    static TraceSite trace("VtLog.Error", 5);
    try {
        if (trace.Enabled()) trace.Write(std::string(inWhat) + ": " + DescribeCaughtException());
    } catch (const std::exception&) {
    }
}

}  // namespace vidavad::debug
