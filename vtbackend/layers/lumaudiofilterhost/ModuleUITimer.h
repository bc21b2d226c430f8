#pragma once

#include <boost/function.hpp>
#include <boost/signals2.hpp>

#include <cstdint>
#include <mutex>

namespace lumaudiofilterhost {

/// Ticks on the main thread every 30 ms while someone listens. Any thread may connect.
class ModuleUITimer {
public:
    static constexpr std::uint32_t kPeriodMilliseconds = 30;
    static ModuleUITimer& GetInstance();
    boost::signals2::connection ConnectTick(boost::function<void()> inSlot);

private:
    ModuleUITimer() = default;
    void ScheduleTick();
    void Tick();

    boost::signals2::signal<void()> mTick;
    std::mutex mMutex;
    bool mScheduled = false;  // a tick is on its way
};

}  // namespace lumaudiofilterhost
