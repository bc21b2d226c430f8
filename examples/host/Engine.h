/// What every application does with the engine: it starts and stops it, turns its main loop, and lets long work run
/// beside that loop.
#pragma once

#include "vtbackend/queues/AsyncOperation.h"
#include "vtbackend/queues/AsyncQueueManager.h"

#include <filesystem>
#include <functional>
#include <future>
#include <stdexcept>

namespace host {

/// Thrown where somebody has ended the wait: with Ctrl+C, by closing the terminal, or by cancelling an operation.
struct Cancelled : std::runtime_error {
    using std::runtime_error::runtime_error;
};

/// The engine's life, on the main thread: starts it, runs the program, and stops it. Documents and players are gone
/// when the program returns. What it throws is printed. The result is that of main.
int RunWithEngine(const std::function<void()>& inProgram);
/// What this run leaves the next one there comes back, should it be killed.
const std::filesystem::path& GetRecoveryFolder();

/// The main loop: sleeps until the engine has something for this thread, or a moment has passed, and looks whether it
/// is done. Throws Cancelled once for each Ctrl+C. A second one before that ends the program at once.
void RunMainLoopUntil(const std::function<bool()>& inIsDone);

// The steps of Work, for operations without a result to put in place
using Queue = vtb::AsyncQueueManager::QueueType;
void Run(const vtb::AsyncOperation::Ptr& inOperation, Queue inQueue = Queue::General);  // throws as CheckEnd
void Start(const vtb::AsyncOperation::Ptr& inOperation, Queue inQueue, const std::function<void()>& inThen);
void CheckEnd(const vtb::AsyncOperation::Ptr& inOperation);  // throws, unless it has done its work

/// An operation on a thread of the engine, and what the main thread does with its result. One of the two calls has it
/// done: `host::Open(path).Wait()`.
template <class Result = void>
struct [[nodiscard]] Work {
    /// For programs without a window: turns the main loop meanwhile. Ctrl+C cancels it. Prints warnings, and throws
    /// Cancelled, or std::runtime_error with the reason, when there is no result.
    Result Wait() && {
        Run(operation, queue);
        return finish();
    }
    /// For applications with a loop of their own, which calls RunPending whenever GetWakeDescriptor can be read.
    /// Returns at once, and calls inThen from that loop, where get() gives the result or throws as Wait does. The
    /// operation tells how far it is, and of warnings; AsyncQueueManager::Cancel ends it.
    vtb::AsyncOperation::Ptr Start(const std::function<void(std::future<Result>)>& inThen) && {
        host::Start(operation, queue, [operation = operation, finish = finish, inThen] {
            std::packaged_task<Result()> end([&] {
                CheckEnd(operation);
                return finish();
            });
            end();
            inThen(end.get_future());
        });
        return operation;
    }

    vtb::AsyncOperation::Ptr operation;
    std::function<Result()> finish;
    Queue queue = Queue::General;  // IOBound: in the order in which it was started
};

}  // namespace host
