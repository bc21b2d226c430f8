#pragma once

#include "vtbackend/layers/vidavad/Executors.h"
#include "vtbackend/layers/vidavad/Locks.h"

#include <exception>
#include <functional>
#include <memory>

namespace vtb {

/// A thread that does one piece of an operation's work while the operation does another.
///
/// Belongs to the thread that made it. What the work uses must outlive the worker, so declare the worker after it.
class SideWorker {
public:
    SideWorker();
    ~SideWorker();  // waits for the work, and drops what it threw
    SideWorker(const SideWorker&) = delete;
    SideWorker& operator=(const SideWorker&) = delete;

    /// Only when the piece before has been finished. Where the system has no thread or memory left for it, the work is
    /// done at once.
    void Start(std::function<void()> inWork);
    /// Waits, and throws what the work threw. Nothing happens without a start.
    void Finish();

private:
    void Work();

    const std::shared_ptr<vidavad::threads::AsyncExecutor> mExecutor;
    vidavad::threads::Gate mIsDone{true};
    std::function<void()> mWork;
    std::exception_ptr mError;  // of the last piece; the worker has let go of it when it is done
};

}  // namespace vtb
