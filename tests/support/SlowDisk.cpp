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
    std::unique_lock lock(mMutex);
    ++mSyncs;  // first: from here on the destructor waits
    lock.unlock();
    std::error_code error;
    const auto path = std::filesystem::read_symlink("/proc/self/fd/" + std::to_string(inFile), error);
    const int result = Disk::Sync(inFile);
    const bool isOurs = path.string().starts_with(mFolder);
    lock.lock();
    mChanged.wait(lock, [&, round = mRound] { return !isOurs || !mIsSlow || mRound > round; });
    --mSyncs;
    mChanged.notify_all();
    return result;
}

}  // namespace test
