/// Ticks on the main thread while someone listens.
#pragma once

#include <boost/function.hpp>
#include <boost/signals2.hpp>

namespace lumaudiofilterhost {

class ModuleUITimer {
public:
    static ModuleUITimer& GetInstance();
    boost::signals2::connection ConnectTick(boost::function<void()>);
};

}  // namespace lumaudiofilterhost
