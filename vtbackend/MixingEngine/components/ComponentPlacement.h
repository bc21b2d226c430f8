#pragma once

#include "vtbackend/MixingEngine/components/RenderingContext.h"

#include <boost/smart_ptr/intrusive_ptr.hpp>

#include <atomic>
#include <cstdint>
#include <memory>
#include <mutex>

namespace vtb {

class AudioComponent;

/// A component that runs in a graph: it has started, and stops when the last chain lets go of it. The render side runs
/// only what its chain holds in this way, and writes to nothing else.
template <class Component = AudioComponent>
using RunningComponent = std::shared_ptr<Component>;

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

/// Which chain a component stands in, and the run that it is in.
///
/// Components wander. An undo puts one back before the change that removed it has gone through, a drag takes an effect
/// from one playing rack to another, a track that is removed and inserted again has a new render track over the old
/// components: the chains of a graph share the run. The graphs of an operation and of the player know the same
/// components, too, but only one of them runs a component.
///
/// For the control side, on any thread. The lock is held while the component starts and stops; it is the component's
/// own, and no other is taken before it but that of a group.
class ComponentPlacement {
public:
    /// A track, a group or a clip, or a change that has taken the component out of one. Only compared.
    using Chain = const void*;

    explicit ComponentPlacement(AudioComponent& ioComponent) : mComponent(ioComponent) {}
    ComponentPlacement(const ComponentPlacement&) = delete;
    ComponentPlacement& operator=(const ComponentPlacement&) = delete;

    /// The component stands in this chain from now on, whether or not the chain runs.
    void Join(Chain inChain);
    /// To be called before the chain goes. False when the component stands elsewhere by now.
    bool Leave(Chain inChain);
    bool IsIn(Chain inChain) const;

    /// Starts the component, or joins the run that it is in. Null when another graph runs it. One that throws is at
    /// rest again.
    RunningComponent<> JoinRun(const ComponentRun& inRun);
    /// Nobody else starts or stops the component meanwhile. For a group that changes its members.
    [[nodiscard]] std::unique_lock<std::recursive_mutex> HoldRun() const { return std::unique_lock(mLock); }
    /// Another graph runs it. Either side.
    bool IsBusyElsewhere(const RenderingContext* inContext) const;

private:
    struct RunEnd;
    void EndRun();

    AudioComponent& mComponent;
    mutable std::recursive_mutex mLock;  // recursive: an effect may ask for other effects while it starts
    Chain mChain = nullptr;              // stands here
    std::weak_ptr<AudioComponent> mRun;
    std::atomic<const RenderingContext*> mGraph{nullptr};  // of the run
};

/// See ComponentPlacement::JoinRun. Null for null.
template <class Component>
RunningComponent<Component> JoinRun(const boost::intrusive_ptr<Component>& inComponent, const ComponentRun& inRun) {
    return inComponent ? std::static_pointer_cast<Component>(inComponent->GetPlacement().JoinRun(inRun)) : nullptr;
}

}  // namespace vtb
