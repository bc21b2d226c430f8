/*
 * Keeps a countdown in samples that Change or Follow sets and Judge runs down block by block.
 * While it is above zero, Judge answers for the opposite of the current bypass, so the former
 * state stays audible.
 */
#include "vtbackend/MixingEngine/effects/DryWetSwitch.h"

#include <algorithm>

namespace vtb {

void DryWetSwitch::Start() {
    mHasBegun = false;
    mCountdown = 0;
    mFollowed = kNone;
}

void DryWetSwitch::Change(std::int64_t inLatency) {
    // A countdown still running means that this change takes back one not yet heard.
    mCountdown = mHasBegun && mCountdown == 0 ? inLatency : 0;
}

void DryWetSwitch::Follow(bool inBypassed, std::int64_t inLatency) {
    const Followed now = inBypassed ? kOn : kOff;
    const Followed before = mFollowed.exchange(now);
    if (before != kNone && before != now) mCountdown = inBypassed ? 0 : inLatency;
}

DryWetSwitch::Verdict DryWetSwitch::Judge(bool inBypassed, bool inOutsideRegion, std::int64_t inLatency,
                                          std::int64_t inCount) {
    mHasBegun = true;
    std::int64_t left = mCountdown;
    const bool isSwitching = left > 0;
    // A change on the control side in between counts, not this block.
    if (isSwitching) mCountdown.compare_exchange_strong(left, std::max<std::int64_t>(left - inCount, 0));
    // Switched off with 512 left, two blocks of 256 stay dry and the third is wet.
    return {.isDry = inOutsideRegion || inBypassed != isSwitching,
            .needsEffect = isSwitching || (!inBypassed && (!inOutsideRegion || inLatency != 0))};
}

}  // namespace vtb
