#include "vtbackend/AudioFileSubSystem/DriveMeter.h"

#include "vtbackend/core/PathUtils.h"
#include "vtbackend/layers/vidavad/Clock.h"
#include "vtbackend/layers/vidavad/Executors.h"
#include "vtbackend/layers/vidavad/FileSupport.h"

#include <algorithm>
#include <condition_variable>
#include <mutex>
#include <utility>

namespace vtb::afs {

using vidavad::threads::Clock;

struct DriveMeter::State {
    struct Drive {
        bool isBusy = false;
        bool isAskedAgain = false;  // since it got busy, so what it is about to answer may be old
        std::optional<Answer> answer;
    };

    std::mutex mutex;
    std::condition_variable answered;
    std::array<Drive, kMostDrives> drives;
};

DriveMeter::DriveMeter() : mState(std::make_shared<State>()), mExecutor(vidavad::threads::CreateIOBoundExecutor()) {}

DriveMeter::~DriveMeter() {
    mExecutor->Terminate();
}

void DriveMeter::Ask(std::size_t inDrive, const vidavad::UTF16String& inRootPath,
                     const vidavad::UTF16String& inFolder) {
    {
        const std::lock_guard lock(mState->mutex);
        State::Drive& drive = mState->drives[inDrive];
        if (std::exchange(drive.isBusy, true)) {
            drive.isAskedAgain = true;
            return;
        }
    }
    mExecutor->CallAsynchronously([state = mState, inDrive, inRootPath, inFolder] {
        State::Drive& drive = state->drives[inDrive];
        for (bool isDone = false; !isDone;) {
            const Answer answer{static_cast<std::int64_t>(pathutils::GetFreeSpaceFromPath(inRootPath)),
                                vidavad::filesupport::Dir(inFolder).Exists(), pathutils::CanHaveLongFiles(inRootPath)};
            const std::lock_guard lock(state->mutex);
            drive.answer = answer;
            isDone = !std::exchange(drive.isAskedAgain, false);
            drive.isBusy = !isDone;
        }
        state->answered.notify_all();
    });
}

void DriveMeter::Wait() {
    constexpr std::uint32_t kLongestWaitInMilliseconds = 3000;
    const Clock::Nanoseconds end = Clock::After(kLongestWaitInMilliseconds);
    std::unique_lock lock(mState->mutex);
    const auto isBusy = [](const State::Drive& inDrive) { return inDrive.isBusy; };
    while (std::ranges::any_of(mState->drives, isBusy) && Clock::WaitUntil(mState->answered, lock, end)) continue;
}

std::array<std::optional<DriveMeter::Answer>, DriveMeter::kMostDrives> DriveMeter::TakeAnswers() {
    std::array<std::optional<Answer>, kMostDrives> answers;
    const std::lock_guard lock(mState->mutex);
    for (std::size_t i = 0; i < kMostDrives; ++i) answers[i] = std::exchange(mState->drives[i].answer, std::nullopt);
    return answers;
}

}  // namespace vtb::afs
