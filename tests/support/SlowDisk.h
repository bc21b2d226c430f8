/// A disk that takes all writes at once, as systems do, but has none of them for good before the test says so: a card,
/// a stick, a hard disk beside other work.
///
///     test::SlowDisk disk(folder);
///     ... nothing is lost when the program is killed now ...
///     disk.EndSyncs();
#pragma once

#include "support/Disk.h"

#include <condition_variable>
#include <cstdint>
#include <filesystem>
#include <mutex>
#include <string>

namespace test {

class SlowDisk final : public Disk {
public:
    explicit SlowDisk(const std::filesystem::path& inFolder);
    ~SlowDisk() override;  // a common disk again

    void EndSyncs();  // that have begun
    int Sync(int inFile) override;

private:
    const std::string mFolder;
    std::mutex mMutex;
    std::condition_variable mChanged;
    std::uint64_t mRound = 0;
    bool mIsSlow = true;
};

}  // namespace test
