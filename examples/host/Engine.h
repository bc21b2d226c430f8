/// What every application does with the engine: it starts and stops it, turns its main loop, and lets long work run
/// beside that loop.
#pragma once

#include "vtbackend/AsyncOperations/AsyncOperation.h"

#include <functional>

namespace host {

/// The engine's life, on the main thread: starts it, runs the program, and stops it. Documents, players and operations
/// are gone when the program returns. What it throws is printed. The result is that of main.
int RunWithEngine(const std::function<void()>& inProgram);

/// The main loop: sleeps until the engine has something for this thread, or a moment has passed, and looks whether it
/// is done.
void RunMainLoopUntil(const std::function<bool()>& inIsDone);

/// Runs an operation on a thread of the engine. Prints what it is called, and a dot for each tenth of its way. Throws
/// std::runtime_error with the reason where it fails.
void Run(const vtb::AsyncOperation::Ptr& inOperation);

}  // namespace host
