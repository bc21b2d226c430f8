/*
 * Passes each sync on to the common disk, then holds the caller back if the file lies in the
 * folder, until EndSyncs or the destructor lets it go.
 */
#include "support/SlowDisk.h"

namespace test {

SlowDisk::SlowDisk(const std::filesystem::path& inFolder) : mFolder(inFolder.string() + "/") {
    Set(this);
}

SlowDisk::~SlowDisk() {
    {
        const std::lock_guard lock(mMutex);
        mIsSlow = false;
        mChanged.notify_all();
    }
    Set(nullptr);
}

void SlowDisk::EndSyncs() {
    const std::lock_guard lock(mMutex);
    ++mRound;
    mChanged.notify_all();
}

int SlowDisk::Sync(int inFile) {
    std::error_code error;
    const auto path = std::filesystem::read_symlink("/proc/self/fd/" + std::to_string(inFile), error);
    const int result = Disk::Sync(inFile);
    const bool isOurs = path.string().starts_with(mFolder);
    std::unique_lock lock(mMutex);
    // Each wait keeps the round it began in, so EndSyncs frees only those already waiting.
    mChanged.wait(lock, [&, round = mRound] { return !isOurs || !mIsSlow || mRound > round; });
    return result;
}

}  // namespace test
