#pragma once

#include "vtbackend/layers/vidavad/Failures.h"

namespace vidavad::utility {

/// For signals that the engine itself listens to: whatever one listener throws, the others are called, and whoever
/// tells it goes on.
struct CallEach {
    using result_type = void;
    template <class Slot>
    void operator()(Slot inFirst, Slot inLast) const {
        for (; inFirst != inLast; ++inFirst) {
            try {
                *inFirst;
            } catch (...) {
                debug::TraceFailure("A listener has thrown an exception");
            }
        }
    }
};

}  // namespace vidavad::utility
