/// Executors, which run posted functions on threads of their own, and the main loop.
#pragma once

#include <boost/function.hpp>

#include <cstdint>
#include <memory>

namespace vidavad::threads {

using Function = boost::function<void()>;

/// Runs posted functions in the order in which they are due, those due together in the order of posting. Any thread may
/// call it.
///
/// A function that will not run is destroyed at once and outside all locks, so a guard inside it can tell a waiter,
/// whichever way it ends. What a function throws is traced and goes no further.
///
/// The last reference may be released anywhere, its own functions included: that never waits, and what was posted
/// still runs.
class AsyncExecutor {
public:
    virtual ~AsyncExecutor() = default;
    virtual void CallAsynchronously(Function inFunction, std::uint32_t inDelay = 0) = 0;  // milliseconds; never waits
    virtual std::uint32_t GetThreadCount() const = 0;
    virtual bool IsCallingThread() const = 0;  // whether the caller runs on this executor
    virtual bool IsTerminated() const = 0;
    /// Drops what has not started and what is posted from now on. Never waits: what runs goes on.
    virtual void Terminate() = 0;
    /// Returns when nothing runs or is due, and at once on the executor's own thread.
    virtual void WaitUntilDrained() = 0;
};
class AsyncThreadedExecutor : public AsyncExecutor {};
class AsyncThreadedSubExecutor : public AsyncExecutor {};

/// Each executor has threads of its own, started as work comes, so a function may keep its thread for good.
std::shared_ptr<AsyncThreadedExecutor> CreateCPUBoundExecutor();  // a thread for each processor
std::shared_ptr<AsyncThreadedExecutor> CreateIOBoundExecutor();   // many, for work that mostly waits
/// Runs at most so many functions at a time on the threads of its parent, which it keeps alive. With one thread, they
/// run strictly one after another.
std::shared_ptr<AsyncThreadedSubExecutor> CreateSubExecutor(std::shared_ptr<AsyncExecutor> inParent,
                                                            std::uint32_t inThreadCount);

/// Runs the task so many times, shared out between the caller and the other processors, and returns when all have
/// ended, or throws what one has thrown. The caller takes part, so it works from an executor whose threads are busy.
void ExecuteCPUBoundTaskOnAllProcessors(const Function& inTask, std::uint32_t inRuns);

/// The last step of a shut-down and of test programs: waits for what released executors still have to run, and drops
/// what is due later only.
void WaitForReleasedExecutors();

/// An executor over the loop of one thread, which the host turns. The main thread's loop belongs to the process and
/// outlives its adaptors: Terminate closes one adaptor and drops only what was posted through it.
class EventLoopAdaptor : public AsyncExecutor {
public:
    enum class Next { kNone, kFunction, kQuit };

    // These belong to the loop's own thread. The two that run functions throw on any other.
    virtual void RunPending() = 0;  // what is due when it begins; what is posted meanwhile may wait for the next call
    virtual Next PeekNext() const = 0;  // the quit mark comes after all functions that are due
    virtual void RunNext() = 0;         // one function, or takes the quit mark

    virtual void PostQuit() = 0;                // asks whoever turns the loop to end
    virtual int GetWakeDescriptor() const = 0;  // for poll: readable while something is due; not the caller's to close
};
/// The main thread is the one that loaded the library, until another calls this with true.
std::shared_ptr<EventLoopAdaptor> AdaptCurrentEventLoopAsExecutor(bool inIsMainThread);

bool CurrentThreadIsMainThread();
bool HasMainLoop();  // an adaptor of the main thread's loop is open, so somebody runs it
/// Always posts, also from the main thread, and whether or not there is an adaptor. Milliseconds.
void AsyncCallFromMainThread(Function inFunction, std::uint32_t inDelay = 0);

}  // namespace vidavad::threads
