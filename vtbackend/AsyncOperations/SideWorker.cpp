#include "vtbackend/AsyncOperations/SideWorker.h"

#include <utility>

namespace vtb {

SideWorker::SideWorker() : mExecutor(vidavad::threads::CreateIOBoundExecutor()) {}

SideWorker::~SideWorker() {
    mIsDone.PassThrough(-1);
}

void SideWorker::Start(std::function<void()> inWork) {
    mWork = std::move(inWork);
    mIsDone.Close();
    try {
        mExecutor->CallAsynchronously([this] { Work(); });
    } catch (const std::exception&) {
        Work();
    }
}

void SideWorker::Work() {
    try {
        std::exchange(mWork, nullptr)();
    } catch (...) {
        mError = std::current_exception();
    }
    mIsDone.Open();
}

void SideWorker::Finish() {
    mIsDone.PassThrough(-1);
    if (mError) std::rethrow_exception(std::exchange(mError, nullptr));
}

}  // namespace vtb
