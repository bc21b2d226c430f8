#include "vtbackend/layers/vidavad/Step.h"

#include "vtbackend/layers/vidavad/Failures.h"

#include <utility>

namespace vidavad::threads {

namespace {

thread_local Step* tOutermost = nullptr;

}  // namespace

Step::Step() : mIsOutermost(!tOutermost) {
    if (mIsOutermost) tOutermost = this;
}

Step::~Step() {
    if (!mIsOutermost) return;
    tOutermost = nullptr;  // who is told may take steps of his own
    for (auto& function : mWaiting) {
        try {
            std::exchange(function, {})();
        } catch (...) {  // whatever a listener throws
            debug::TraceFailure("What waited for the end of a step failed");
        }
    }
}

bool Step::IsUnderWay() {
    return tOutermost;
}

void Step::Behind(boost::function<void()> inFunction) {
    if (!tOutermost) return inFunction();
    tOutermost->mWaiting.push_back(std::move(inFunction));
}

}  // namespace vidavad::threads
