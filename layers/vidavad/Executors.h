/// Executors and the main loop.
#pragma once

#include <boost/function.hpp>

#include <cstdint>
#include <memory>

namespace vidavad::threads {

using Function = boost::function<void()>;

class AsyncExecutor {
public:
    virtual ~AsyncExecutor() = default;
    virtual void CallAsynchronously(Function inFunction, std::uint32_t inDelay = 0) = 0;  // ms; returns at once
    virtual std::uint32_t GetThreadCount() const = 0;
    virtual bool IsCallingThread() const = 0;  // caller runs on this executor
    virtual bool IsTerminated() const = 0;
    virtual void Terminate() = 0;  // never waits
    virtual void WaitUntilDrained() = 0;
};
class AsyncThreadedExecutor : public AsyncExecutor {};
class AsyncThreadedSubExecutor : public AsyncExecutor {};

std::shared_ptr<AsyncThreadedExecutor> CreateCPUBoundExecutor();
std::shared_ptr<AsyncThreadedExecutor> CreateIOBoundExecutor();
std::shared_ptr<AsyncThreadedSubExecutor> CreateSubExecutor(std::shared_ptr<AsyncExecutor> inParent,
                                                            std::uint32_t inThreadCount);
void ExecuteCPUBoundTaskOnAllProcessors(const Function& inTask, std::uint32_t inRuns);  // returns when all runs ended
void WaitForReleasedExecutors();  // last step of shut-down and of test programs

class EventLoopAdaptor : public AsyncExecutor {
public:
    virtual void RunPending() = 0;  // on its own thread: until nothing is due
    enum class Next { kNone, kFunction, kQuit };
    virtual Next PeekNext() const = 0;          // for vtb::EventLoopSleep
    virtual void RunNext() = 0;                 // one function
    virtual void PostQuit() = 0;                // stands for the quit message
    virtual int GetWakeDescriptor() const = 0;  // readable (eventfd) while work is due
};
std::shared_ptr<EventLoopAdaptor> AdaptCurrentEventLoopAsExecutor(bool inIsMainThread);

bool CurrentThreadIsMainThread();
bool HasMainLoop();  // an adaptor of the main thread's loop is open, so somebody runs it
void AsyncCallFromMainThread(Function inFunction, std::uint32_t inDelay = 0);  // always posts; ms

}  // namespace vidavad::threads
