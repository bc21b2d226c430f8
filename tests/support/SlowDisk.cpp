#include "support/SlowDisk.h"

namespace test {

SlowDisk::SlowDisk(const std::filesystem::path& inFolder) : mFolder(inFolder.string() + "/") {
    Set(this);
}

SlowDisk::~SlowDisk() {
    Set(nullptr);
    std::unique_lock lock(mMutex);
    mIsSlow = false;
    mChanged.notify_all();
    mChanged.wait(lock, [this] { return mSyncs == 0; });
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
    if (!path.string().starts_with(mFolder)) return result;
    std::unique_lock lock(mMutex);
    ++mSyncs;
    mChanged.wait(lock, [this, round = mRound] { return !mIsSlow || mRound > round; });
    --mSyncs;
    mChanged.notify_all();
    return result;
}

}  // namespace test
