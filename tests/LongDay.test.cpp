// Days on which the process is killed in the morning and the next one works on until the evening. Then everything that
// the day has taken is given back: memory, open files, threads and temporary storage.
#include "support/ChildProcess.h"
#include "support/TempFolder.h"
#include "support/Workday.h"

#include <gtest/gtest.h>

#include <cstddef>
#include <filesystem>
#include <iterator>

#include <malloc.h>

#if defined(__SANITIZE_ADDRESS__) || defined(__SANITIZE_THREAD__)
extern "C" std::size_t __sanitizer_get_current_allocated_bytes();
#endif

namespace {

#if defined(__SANITIZE_ADDRESS__) || defined(__SANITIZE_THREAD__)
constexpr int kDays = 2, kHours = 2;
std::size_t GetMemoryInUse() {
    return __sanitizer_get_current_allocated_bytes();
}
#else
constexpr int kDays = 3, kHours = 8;
std::size_t GetMemoryInUse() {
    const struct mallinfo2 info = mallinfo2();
    return info.uordblks + info.hblkhd;
}
#endif

std::ptrdiff_t CountFiles(const std::filesystem::path& inFolder) {
    return std::distance(std::filesystem::directory_iterator(inFolder), {});
}

struct Resources {
    std::ptrdiff_t openFiles = CountFiles("/proc/self/fd"), threads = CountFiles("/proc/self/task");
    std::size_t memory = GetMemoryInUse();
};

void WorkUntilKilled(const std::filesystem::path& inFolder) {
    test::Workday morning(inFolder, 1);
    while (!testing::Test::HasFailure()) {
        morning.WorkAnHour();
        morning.Note();
        test::ChildProcess::TellStep();
    }
}

void LiveThroughDay(int inHoursBeforeCrash) {
    const test::TempFolder folder;
    {
        test::ChildProcess morning(folder.Path());
        for (int hour = 0; hour < inHoursBeforeCrash; ++hour)
            ASSERT_TRUE(morning.HearStep()) << "the process ended by itself";
    }
    {
        test::Workday afternoon(folder.Path(), 2);
        EXPECT_GT(afternoon.GetTakeCount(), 0u);
        afternoon.CheckTakes();
        for (int hour = 0; hour < kHours; ++hour) afternoon.WorkAnHour();
    }
    EXPECT_EQ(CountFiles(folder.Path() / "temp"), 0);
    EXPECT_EQ(CountFiles(folder.Path() / "recovery"), 0);
}

}  // namespace

TEST(LongDayThreads, LosesNothingInACrashAndLeavesNothingBehind) {
    if (test::ChildProcess::IsInside()) return WorkUntilKilled(test::ChildProcess::Argument());
    LiveThroughDay(1);
    const Resources before;  // with the tables that stay until the process ends
    for (int day = 1; day < kDays; ++day) {
        SCOPED_TRACE(day);
        ASSERT_NO_FATAL_FAILURE(LiveThroughDay(2 * day));
    }
    const Resources after;
    EXPECT_EQ(after.openFiles, before.openFiles);
    EXPECT_EQ(after.threads, before.threads);
    EXPECT_LT(after.memory, before.memory + 200'000);  // less than one document an hour
}
