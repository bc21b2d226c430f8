#include "vtbackend/core/DirtyState.h"

#include "vtbackend/layers/vidavad/System.h"

namespace vtb {

void DirtyState::MakeDirty() {
    if (!mDirty) Set(true);
}

void DirtyState::Set(bool inDirty) {
    mDirtyTimeStamp = inDirty ? vidavad::utility::HighPrecisionTime::GetCurrentTime() : kClean;
    mDirty = inDirty;
    if (mSuspendChangedSignal) return;
    boost::intrusive_ptr<DirtyState> self;
    if (DirtyStateOwner* const owner = mOwner) {
        self = this;  // whoever hears of it through the owner may let go of both
        owner->OnDirtyChanged(inDirty);
    }
    mChanged(inDirty);
}

}  // namespace vtb
