#include "vtbackend/AsyncOperations/SideWorker.h"

#include <system_error>
#include <utility>

namespace vtb {

SideWorker::SideWorker() : mExecutor(vidavad::threads::CreateIOBoundExecutor()) {}

SideWorker::~SideWorker() {
    if (mWork.valid()) mWork.wait();
}

void SideWorker::Start(std::function<void()> inWork) {
    const auto work = std::make_shared<std::packaged_task<void()>>(std::move(inWork));
    mWork = work->get_future();
    try {
        mExecutor->CallAsynchronously([work] { (*work)(); });
    } catch (const std::system_error&) {
        (*work)();
    }
}

void SideWorker::Finish() {
    if (mWork.valid()) mWork.get();
}

}  // namespace vtb
