#include "vtbackend/AsyncOperations/SideWorker.h"

#include <system_error>
#include <utility>

namespace vtb {

SideWorker::SideWorker() : mExecutor(vidavad::threads::CreateIOBoundExecutor()) {}

SideWorker::~SideWorker() {
    mIsDone.PassThrough(-1);
}

void SideWorker::Start(std::function<void()> inWork) {
    mIsDone.Close();
    const auto run = [this, work = std::move(inWork)] {
        try {
            work();
        } catch (...) {
            mError = std::current_exception();
        }
        mIsDone.Open();
    };
    try {
        mExecutor->CallAsynchronously(run);
    } catch (const std::system_error&) {
        run();
    }
}

void SideWorker::Finish() {
    mIsDone.PassThrough(-1);
    if (mError) std::rethrow_exception(std::exchange(mError, nullptr));
}

}  // namespace vtb
