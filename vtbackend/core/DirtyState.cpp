#include "vtbackend/core/DirtyState.h"

#include "vtbackend/layers/vidavad/System.h"

namespace vtb {

void DirtyState::MakeDirty() {
    if (!mDirty) Set(true);
}

void DirtyState::Set(bool inDirty) {
    mDirtyTimeStamp = inDirty ? vidavad::utility::HighPrecisionTime::GetCurrentTime() : kClean;
    mDirty = inDirty;
    if (!mSuspendChangedSignal) mChanged(inDirty);
}

}  // namespace vtb
