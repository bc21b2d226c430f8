/// Whether a track plays from audio that was rendered before.
#pragma once

#include "vtbackend/layers/vidavad/RefCounting.h"

#include <boost/signals2/signal.hpp>

#include <atomic>

namespace vtb {

/// Who wants another mode requests it; the owner hears the request and decides.
class PreRenderState : public vidavad::utility::RefCountedObject {
public:
    using Signal = boost::signals2::signal<void(bool)>;

    /// Heard on the user-interface thread, with the mode of that moment.
    boost::signals2::connection ConnectModeChanged(const Signal::slot_type& inSlot) {
        return mModeChanged.connect(inSlot);
    }
    /// Heard on the thread that requests.
    boost::signals2::connection ConnectRequestModeChange(const Signal::slot_type& inSlot) {
        return mRequestModeChange.connect(inSlot);
    }

    bool GetMode() const { return mMode; }
    void RequestSetMode(bool inMode) { mRequestModeChange(inMode); }
    void SetMode(bool inMode);

private:
    void SignalModeChanged() { mModeChanged(mMode); }

    Signal mModeChanged;
    Signal mRequestModeChange;
    std::atomic<bool> mMode{false};
};

}  // namespace vtb
