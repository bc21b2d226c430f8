/// The thread that runs scripts, and calls from it to the main thread.
#pragma once

#include <boost/function.hpp>

namespace lumscripting::threads {

using Function = boost::function<void()>;

/// The thread of the engine that lives; false everywhere while there is none.
bool IsCurrentThreadExecutorScriptingThread();

/// Runs the function there at the next opportunity: when a script begins, ends or uses an object, and from the main
/// loop where scripts run on the main thread. False, and the function is dropped, when there is no engine. The second
/// argument has no effect.
bool CallFunctionOnScriptingThread(const Function& inFunction, int inUnused);

/// Returns when the function has run on the main thread, or after so many milliseconds; it then may still run later.
/// Runs it at once on that thread. What the function throws in time comes out here.
void DirectVoidCallOnUIThread(const Function& inFunction, int inTimeLimit);

/// For engines: the first makes its thread the scripting thread. Throws ScriptException on any other thread.
void EnterScriptingThread();
void LeaveScriptingThread();
void RunScriptingThreadCalls();

}  // namespace lumscripting::threads
