#include "vtbackend/MixingEngine/components/ComponentUITimer.h"

#include "vtbackend/layers/vidavad/Executors.h"

namespace vtb {

namespace {
constexpr std::uint32_t kTickMilliseconds = 30;
}

// Never destroyed: a tick may still be pending on the main thread when the library's static objects go.
ComponentUITimer& ComponentUITimer::Get() {
    static ComponentUITimer& timer = *new ComponentUITimer;
    return timer;
}

boost::signals2::connection ComponentUITimer::Connect(const TickSignal::slot_type& inSlot) {
    std::lock_guard lock(mMutex);
    const boost::signals2::connection connection = mTick.connect(inSlot);
    if (!mScheduled) Schedule();
    return connection;
}

void ComponentUITimer::Schedule() {
    mScheduled = true;
    vidavad::threads::AsyncCallFromMainThread([this] { Tick(); }, kTickMilliseconds);
}

void ComponentUITimer::Tick() {
    {
        std::lock_guard lock(mMutex);
        if (mTick.empty()) {
            mScheduled = false;
            return;
        }
        Schedule();  // before the slots run, for one of them may throw
    }
    mTick();
}

}  // namespace vtb
