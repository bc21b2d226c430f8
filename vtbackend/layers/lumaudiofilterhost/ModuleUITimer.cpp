#include "vtbackend/layers/lumaudiofilterhost/ModuleUITimer.h"

#include "vtbackend/layers/vidavad/WorkQueue.h"

#include <utility>

namespace lumaudiofilterhost {

/// Never destroyed: a tick may be on its way until the very end of the process.
ModuleUITimer& ModuleUITimer::GetInstance() {
    static auto* const instance = new ModuleUITimer;
    return *instance;
}

boost::signals2::connection ModuleUITimer::ConnectTick(boost::function<void()> inSlot) {
    // What one slot throws must not keep the tick from the others.
    boost::signals2::connection connection =
        mTick.connect([this, slot = std::move(inSlot)] { vidavad::threads::Run::Call(slot, this); });
    const std::lock_guard lock(mMutex);
    if (!mScheduled) ScheduleTick();
    return connection;
}

void ModuleUITimer::ScheduleTick() {
    mScheduled = true;
    vidavad::threads::AsyncCallFromMainThread([this] { Tick(); }, kPeriodMilliseconds);
}

void ModuleUITimer::Tick() {
    {
        const std::lock_guard lock(mMutex);
        mScheduled = false;
        if (mTick.empty()) return;
        ScheduleTick();  // before the slots: one that turns the main loop still gets ticks
    }
    mTick();
}

}  // namespace lumaudiofilterhost
