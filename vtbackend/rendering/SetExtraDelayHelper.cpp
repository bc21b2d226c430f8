#include "vtbackend/rendering/SetExtraDelayHelper.h"

#include "vtbackend/layers/vidavad/Debug.h"

namespace vtb {

namespace {
constinit vidavad::debug::TraceSite sTrace("SetExtraDelayHelper::UpdateExtraDelay", 6);
}

bool SetExtraDelayHelper::UpdateExtraDelay() {
    if (sTrace.Enabled()) sTrace.Write("entry");
    const std::int64_t extraDelay = mMaximumDelay - mTrack->CalculateTotalDelay();
    if (extraDelay < 0 || extraDelay == mTrack->GetExtraDelay()) return false;

    if (sTrace.Enabled()) sTrace.Write("allocating new delay line");
    mMessage = mTrack->CreateSetExtraDelayMessage(extraDelay);
    mMessage->ExecuteOnPost();
    mTrack->SetNeedsInitialDelayFilled(true);
    return true;
}

void SetExtraDelayHelper::Apply() {
    mMessage->ExecuteOnRealtimeThread();
}

}  // namespace vtb
