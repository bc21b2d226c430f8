#include "vtbackend/core/PreRenderState.h"

#include "vtbackend/core/ThreadUtils.h"

namespace vtb {

void PreRenderState::SetMode(bool inMode) {
    if (mMode.exchange(inMode) == inMode) return;
    const boost::intrusive_ptr<PreRenderState> self(this);  // lives until the call has run
    ThreadUtils::CallFunctionOnUIThread([self] { self->SignalModeChanged(); });
}

}  // namespace vtb
