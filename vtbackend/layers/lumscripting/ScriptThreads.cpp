/*
 * Keeps one record, shared by the process, of which thread runs scripts and which calls wait for
 * it. Engines enter and leave, and the first and last of them set and clear the thread. Calls for
 * scripts are queued under the lock and run later by RunScriptingThreadCalls; calls for the main
 * thread go to its loop while the caller waits at a gate.
 */
#include "vtbackend/layers/lumscripting/ScriptThreads.h"

#include "vtbackend/layers/lumscripting/ScriptValues.h"
#include "vtbackend/layers/vidavad/Executors.h"
#include "vtbackend/layers/vidavad/Failures.h"
#include "vtbackend/layers/vidavad/Locks.h"

#include <exception>
#include <memory>
#include <mutex>
#include <utility>
#include <vector>

namespace lumscripting::threads {

namespace {

struct ScriptingThread {
    std::mutex lock;
    std::uint32_t id = 0;  // 0: no engine lives
    int engines = 0;
    bool isMainThread = false;
    std::vector<Function> calls;
};

ScriptingThread& GetThread() {
    static ScriptingThread sThread;
    return sThread;
}

/// A call to the main thread. Its end is told when it has run, and when it is thrown away unrun.
struct Call {
    explicit Call(const Function& inFunction) : function(inFunction) {}
    // Without this, a caller would wait out its whole time limit for a call that was dropped
    // unrun.
    ~Call() { gate->Open(); }

    void Run() {
        // The exception must not escape into the main loop. It is stored before the gate opens, so
        // the waiting thread finds it there.
        try {
            function();
        } catch (...) {
            *error = std::current_exception();
        }
        gate->Open();
    }

    const Function function;
    // Gate and error are shared because either side may finish first: the caller can time out, or
    // the Call can die before the caller looks.
    const std::shared_ptr<vidavad::threads::Gate> gate = std::make_shared<vidavad::threads::Gate>(false);
    const std::shared_ptr<std::exception_ptr> error = std::make_shared<std::exception_ptr>();
};

}  // namespace

bool IsCurrentThreadExecutorScriptingThread() {
    ScriptingThread& thread = GetThread();
    const std::lock_guard lock(thread.lock);
    return thread.id == vidavad::threads::GetCurrentThreadID();
}

bool CallFunctionOnScriptingThread(const Function& inFunction, int) {
    ScriptingThread& thread = GetThread();
    const std::lock_guard lock(thread.lock);
    if (!thread.id) return false;
    thread.calls.push_back(inFunction);
    // Each call posts a run, but the first run takes the whole queue and later ones may find it
    // empty. On another thread nothing is posted, and the calls wait until that thread runs them.
    if (thread.isMainThread) vidavad::threads::AsyncCallFromMainThread(&RunScriptingThreadCalls);
    return true;
}

void DirectVoidCallOnUIThread(const Function& inFunction, int inTimeLimit) {
    if (vidavad::threads::CurrentThreadIsMainThread()) {
        inFunction();
        return;
    }
    auto call = std::make_shared<Call>(inFunction);
    // Copied before call is moved away. The caller must not hold the Call itself, or its
    // destructor could not open the gate during the wait.
    const auto gate = call->gate;
    const auto error = call->error;
    vidavad::threads::AsyncCallFromMainThread([call = std::move(call)] { call->Run(); });
    // The error is read only once the gate has let us through; after a timeout the main thread may
    // still be writing it.
    if (gate->PassThrough(inTimeLimit) && *error) std::rethrow_exception(*error);
}

void EnterScriptingThread() {
    ScriptingThread& thread = GetThread();
    const std::lock_guard lock(thread.lock);
    const std::uint32_t id = vidavad::threads::GetCurrentThreadID();
    // Thrown before anything changes, so a refused engine must not call LeaveScriptingThread. More
    // engines on the same thread are just counted.
    if (thread.engines && thread.id != id) throw ScriptException("Scripts already run on another thread");
    thread.id = id;
    thread.isMainThread = vidavad::threads::CurrentThreadIsMainThread();
    ++thread.engines;
}

void LeaveScriptingThread() {
    // Declared before the guard and so destroyed after it: destructors of the functions may call
    // back into here, and the mutex is not recursive.
    std::vector<Function> calls;  // dropped without the lock
    ScriptingThread& thread = GetThread();
    const std::lock_guard lock(thread.lock);
    if (--thread.engines) return;
    thread.id = 0;
    calls.swap(thread.calls);
}

void RunScriptingThreadCalls() {
    std::vector<Function> calls;
    {
        ScriptingThread& thread = GetThread();
        const std::lock_guard lock(thread.lock);
        // A posted run can arrive after the last engine has left, or when scripts live on another
        // thread.
        if (thread.id != vidavad::threads::GetCurrentThreadID()) return;
        // Swapping lets the calls run without the lock, so they may queue more; those wait for the
        // next run.
        calls.swap(thread.calls);
    }
    for (const Function& call : calls) {
        try {
            call();
        } catch (...) {
            vidavad::debug::TraceFailure("A call for the scripts' thread threw");
        }
    }
}

}  // namespace lumscripting::threads
