#pragma once

#include "vtbackend/layers/vidavad/Types.h"

#include <array>
#include <cstdint>
#include <memory>
#include <optional>

namespace vidavad::threads {
class AsyncExecutor;
}

namespace vtb::afs {

/// Finds out what is free on the temp drives, each on a thread of its own: one that sleeps or hangs keeps nobody
/// waiting who needs another. Any thread may call it.
class DriveMeter {
public:
    static constexpr std::size_t kMostDrives = 4;
    struct Answer {
        std::int64_t freeSpace = 0;  // bytes
        bool isThere = false;        // the folder
        bool hasLongFiles = false;
    };

    DriveMeter();
    ~DriveMeter();  // doesn't wait for a drive that hangs

    void Ask(std::size_t inDrive, const vidavad::UTF16String& inRootPath, const vidavad::UTF16String& inFolder);
    /// Returns when all have answered what they were asked before, or after a few seconds.
    void Wait();
    /// The answers since the last call.
    std::array<std::optional<Answer>, kMostDrives> TakeAnswers();

private:
    struct State;

    const std::shared_ptr<State> mState;  // shared with those who still wait for a drive
    const std::shared_ptr<vidavad::threads::AsyncExecutor> mExecutor;
};

}  // namespace vtb::afs
