#include "vtbackend/layers/vidavad/Executors.h"

#include "vtbackend/layers/vidavad/ProcessWide.h"
#include "vtbackend/layers/vidavad/ReleasedExecutors.h"
#include "vtbackend/layers/vidavad/WorkQueue.h"

#include <algorithm>
#include <exception>
#include <utility>

namespace vidavad::threads {

namespace {

/// Runs of one task, shared out between the caller and the threads that come to help.
class SharedRuns {
public:
    SharedRuns(const Function& inTask, std::uint32_t inRuns) : mTask(inTask), mLeft(inRuns), mUnfinished(inRuns) {}

    void Help() {
        // A late helper finds no run left and so never touches the task, which is gone by then.
        std::unique_lock lock(mLock);
        while (mLeft > 0) {
            --mLeft;
            lock.unlock();
            Run::Call([this] { CallTask(); }, this);
            lock.lock();
            if (--mUnfinished == 0) mFinished.notify_all();
        }
    }

    void WaitForAll() {
        std::unique_lock lock(mLock);
        mFinished.wait(lock, [&] { return mUnfinished == 0; });
        if (mFailure) std::rethrow_exception(std::exchange(mFailure, nullptr));
    }

private:
    void CallTask() {
        try {
            mTask();
        } catch (...) {
            const std::lock_guard lock(mLock);
            mFailure = std::current_exception();
        }
    }

    const Function& mTask;
    std::mutex mLock;
    std::condition_variable mFinished;
    std::uint32_t mLeft, mUnfinished;
    std::exception_ptr mFailure;
};

/// The threads behind ExecuteCPUBoundTaskOnAllProcessors, made on first use and again after a shut-down.
class Helpers {
public:
    std::shared_ptr<AsyncThreadedExecutor> Get() {
        const std::lock_guard lock(mLock);
        if (!mExecutor) mExecutor = CreateCPUBoundExecutor();
        return mExecutor;
    }

    void Release() {
        std::shared_ptr<AsyncThreadedExecutor> released;
        const std::lock_guard lock(mLock);
        released.swap(mExecutor);
    }

private:
    std::mutex mLock;
    std::shared_ptr<AsyncThreadedExecutor> mExecutor;
};

}  // namespace

void ExecuteCPUBoundTaskOnAllProcessors(const Function& inTask, std::uint32_t inRuns) {
    const auto runs = std::make_shared<SharedRuns>(inTask, inRuns);
    if (inRuns > 1) {
        const auto helpers = utility::TheOne<Helpers>().Get();
        try {
            for (std::uint32_t i = std::min(inRuns - 1, helpers->GetThreadCount()); i > 0; --i)
                helpers->CallAsynchronously([runs] { runs->Help(); });
        } catch (const std::exception&) {
            // No more thread can be started: the caller does what is left.
        }
    }
    runs->Help();
    runs->WaitForAll();
}

void WaitForReleasedExecutors() {
    utility::TheOne<Helpers>().Release();
    utility::TheOne<ReleasedExecutors>().WaitForAll();
}

}  // namespace vidavad::threads
