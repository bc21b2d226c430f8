#pragma once

#include "vtbackend/core/DirtyState.h"

namespace vtb {

/// The clip that a rack belongs to. It is told before the rack's signals are raised, also of the rack's pre-render
/// state, and takes no connections for it.
class RackOwner : public DirtyStateOwner {
public:
    virtual void OnRackComponentsChanged() = 0;

protected:
    ~RackOwner() = default;
};

}  // namespace vtb
