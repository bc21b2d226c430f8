/// What every application does with the engine: it starts and stops it, turns its main loop, and lets long work run
/// beside that loop.
#pragma once

#include "vtbackend/queues/AsyncOperation.h"

#include <functional>
#include <stdexcept>

namespace host {

/// Thrown where somebody has ended the wait: with Ctrl+C, by closing the terminal, or by cancelling an operation.
struct Cancelled : std::runtime_error {
    using std::runtime_error::runtime_error;
};

/// The engine's life, on the main thread: starts it, runs the program, and stops it. Documents, players and operations
/// are gone when the program returns. What it throws is printed. The result is that of main.
int RunWithEngine(const std::function<void()>& inProgram);

/// The main loop: sleeps until the engine has something for this thread, or a moment has passed, and looks whether it
/// is done. Throws Cancelled once for each Ctrl+C.
void RunMainLoopUntil(const std::function<bool()>& inIsDone);

/// Runs an operation on a thread of the engine. Prints what it is called, and a dot for each tenth of its way. Ctrl+C
/// cancels it. Returns when it has ended, and throws as CheckEnd does.
void Run(const vtb::AsyncOperation::Ptr& inOperation);

/// For an operation that has ended: throws Cancelled, or std::runtime_error with the reason, unless it has done its
/// work.
void CheckEnd(const vtb::AsyncOperation::Ptr& inOperation);

}  // namespace host
