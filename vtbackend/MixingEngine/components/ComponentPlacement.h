#pragma once

#include "vtbackend/MixingEngine/components/RenderingContext.h"

#include <boost/smart_ptr/intrusive_ptr.hpp>

#include <cstdint>
#include <mutex>

namespace vtb {

class AudioComponent;

/// What the components of a chain are started with.
struct ComponentRun {
    std::int64_t start = 0;
    std::int64_t end = 0;
    std::int64_t loopBackTo = 0;     ///< where it goes on after the end
    std::int64_t blockSize = 0;      ///< the longest
    bool rendersAutomation = false;  ///< all of it, or only what is in read mode
    bool onlyWhenReading = false;
    bool bypassesEffects = false;
    boost::intrusive_ptr<RenderingContext> context;
};

/// Which chain a component stands in, and who ends its run.
///
/// Components wander. An undo puts one back before the change that removed it has gone through, a drag takes an effect
/// from one playing rack to another, a track that is removed and inserted again has a new render track over the old
/// components, and the graphs of an operation and of the player know the same ones. So nobody stops what he once
/// started: queue, start and stop belong to the run that the component is in, and that to the chain that took it last.
/// Everybody else, and above all who is at rest, changes nothing on a busy component.
///
/// For the control side, on any thread. The lock is held while the component starts and stops, so that nobody takes one
/// that is just being stopped; it is the component's own, and no other is taken before it but that of a group.
class ComponentPlacement {
public:
    /// A track, a group or a clip, or a change that has taken the component out of one. Only compared.
    using Chain = const void*;

    explicit ComponentPlacement(AudioComponent& ioComponent) : mComponent(ioComponent) {}
    ComponentPlacement(const ComponentPlacement&) = delete;
    ComponentPlacement& operator=(const ComponentPlacement&) = delete;

    /// The component stands in this chain from now on, whether or not the chain runs.
    void Join(Chain inChain);
    /// To be called before the chain goes; also ends its run.
    void Leave(Chain inChain);
    bool IsIn(Chain inChain) const;

    /// Takes the component into the chain's run, with the queue of its context. One that is busy in the same context
    /// goes on as it runs. False when it is busy elsewhere, where it stays.
    bool Start(Chain inChain, const ComponentRun& inRun);
    /// Ends the run and gives the queue back, unless another chain has taken the component meanwhile.
    void Stop(Chain inChain);
    /// Nobody else starts or stops the component meanwhile. For a group that changes its members: a stop goes through
    /// them.
    [[nodiscard]] std::unique_lock<std::recursive_mutex> HoldRun() const { return std::unique_lock(mLock); }
    /// Busy in the graph of another renderer.
    bool IsBusyElsewhere(const RenderingContext* inContext) const;

private:
    friend class LeavingComponents;

    AudioComponent& mComponent;
    mutable std::recursive_mutex mLock;  // recursive: what a stop records is signalled, and listeners change chains
    Chain mChain = nullptr;              // stands here
    Chain mRunner = nullptr;             // ends the run
};

}  // namespace vtb
