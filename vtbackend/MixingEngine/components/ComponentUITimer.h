#pragma once

#include <boost/signals2.hpp>

#include <mutex>

namespace vtb {

/// The one timer behind the parameter values that the user interface shows while playing. It ticks on the main thread
/// about every 30 ms while anybody is connected, and stops by itself.
class ComponentUITimer {
public:
    using TickSignal = boost::signals2::signal<void()>;

    static ComponentUITimer& Get();
    /// Any thread. The slots run on the main thread.
    boost::signals2::connection Connect(const TickSignal::slot_type& inSlot);

private:
    void Schedule();
    void Tick();

    std::mutex mMutex;  ///< guards mScheduled, and connecting against the decision to stop; not held while slots run
    TickSignal mTick;
    bool mScheduled = false;
};

}  // namespace vtb
