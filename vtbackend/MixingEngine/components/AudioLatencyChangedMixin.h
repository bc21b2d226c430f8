#pragma once

#include "vtbackend/layers/vidavad/LazySignal.h"

namespace vtb {

/// Tells whoever aligns delays that the latency of this object has changed. Latency flows upward: groups, racks and
/// renderers listen to their members and raise their own.
class AudioLatencyChangedMixin {
public:
    using LatencyChangedSignal = vidavad::utility::LazySignal<void()>;

    /// Slots run on the thread that changed the latency.
    boost::signals2::connection ConnectLatencyChanged(const LatencyChangedSignal::slot_type& inSlot) {
        return mLatencyChanged.connect(inSlot);
    }

protected:
    AudioLatencyChangedMixin() = default;
    ~AudioLatencyChangedMixin() = default;
    void SendLatencyChanged() { mLatencyChanged(); }

private:
    LatencyChangedSignal mLatencyChanged;
};

}  // namespace vtb
