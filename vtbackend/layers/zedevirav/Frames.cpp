#include "vtbackend/layers/zedevirav/Frames.h"

namespace zedevirav {

void AsyncMediaFrame::Reset() {
    state = 0;
    cancelled = 0;
    renderID = {};
    requestTimeStamp = 0;
    readTime = 0.0;
    frameNumber = -1;
}

void AudioFrame::Reset() {
    AsyncMediaFrame::Reset();
}

}  // namespace zedevirav
