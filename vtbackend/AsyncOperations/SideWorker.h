#pragma once

#include "vtbackend/layers/vidavad/Executors.h"

#include <functional>
#include <future>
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

    /// Only when the piece before has been finished. Where the system has no thread left, the work is done at once.
    void Start(std::function<void()> inWork);
    /// Waits, and throws what the work threw. Nothing happens without a start.
    void Finish();

private:
    const std::shared_ptr<vidavad::threads::AsyncExecutor> mExecutor;
    std::future<void> mWork;
};

}  // namespace vtb
