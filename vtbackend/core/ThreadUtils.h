/// The engine's three thread roles and the ways to hand work to them: the user-interface thread, which is the one that
/// called Initialize and runs the event loop, and the threads for computing and for waiting on files.
#pragma once

#include "vtbackend/layers/vidavad/Executors.h"

#include <cstdint>
#include <functional>
#include <memory>
#include <new>
#include <tuple>
#include <utility>

namespace vidavad::threads {
class Gate;
}

namespace vtb::ThreadUtils {

using Function = boost::function<void()>;

/// Initialize and Terminate belong to the user-interface thread. Everything else may be called from any thread at any
/// time; before Initialize and after Terminate there are no executors.
void Initialize();
/// On the user-interface thread, runs what is pending on it first. Returns when the functions that were posted to the
/// other threads have ended. What these still need of the user-interface thread is run meanwhile.
void Terminate();

/// These drop the function when there is no executor.
void CallAsynchronously(const Function& inFunction);
void CallIOAsynchronously(const Function& inFunction);

/// Runs the function at once on the user-interface thread, and without executors on any thread; posts it otherwise. It
/// runs also when the shut-down meets it on its way. With inAlwaysPost it only ever runs from the event loop, after the
/// caller has returned there, and without executors not at all.
void CallFunctionOnUIThread(const Function& inFunction, bool inAlwaysPost = false);

/// Takes the pointers over and lets go of the objects on the user-interface thread. For what belongs there, in the
/// destructor of what may end on any thread: without memory for the way there, they end here.
template <class... Pointers>
void ReleaseOnUIThread(Pointers&... ioPointers) noexcept {
    try {
        const auto taken = std::make_shared<std::tuple<Pointers...>>(std::move(ioPointers)...);
        CallFunctionOnUIThread([taken] { *taken = std::tuple<Pointers...>(); });
    } catch (const std::bad_alloc&) {
        ((ioPointers = Pointers()), ...);
    }
}

bool IsCallingThreadUIThread();
bool CurrentThreadIDIsMainThreadID();
std::uint32_t GetMainThreadID();

/// Null when there is none. The object itself lives until the library unloads, so a pointer taken before Terminate
/// stays valid; it then drops what is posted to it.
vidavad::threads::EventLoopAdaptor* GetUIThreadExecutor();
std::uint32_t GetCPUBoundExecutorThreadCount();
std::uint32_t GetIOBoundExecutorThreadCount();

/// On the user-interface thread, runs everything that is pending on it, but maybe not what is posted meanwhile; does
/// nothing elsewhere.
void FlushUIThreadExecutor();

/// Waits for what other threads do. On the user-interface thread it runs what they need of it meanwhile, also after
/// Terminate, when the rest of the library stops.
void WaitUntil(const std::function<bool()>& inIsDone);

/// Runs a function on another thread's event loop and waits for its end. Function and gate are the caller's.
class SynchronousWrapper {
public:
    SynchronousWrapper(const Function& inFunction, vidavad::threads::Gate& ioGate)
        : mFunction(inFunction), mGate(ioGate) {}

    /// Returns when the function has returned or thrown, or when the executor has thrown it away. Runs it at once
    /// on the executor's own thread, and without an executor.
    void Execute(vidavad::threads::EventLoopAdaptor* inExecutor);

private:
    const Function& mFunction;
    vidavad::threads::Gate& mGate;
};

}  // namespace vtb::ThreadUtils
