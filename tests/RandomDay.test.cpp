// The process is killed on its way through a day, again and again, and the next one goes on with what is left. A
// failure tells what was done until then. Other days come with another GTEST_RANDOM_SEED.
#include "RandomDay.h"
#include "support/ChildProcess.h"
#include "support/TempFolder.h"

#include <gtest/gtest.h>

#include <sstream>

namespace fs = std::filesystem;

class RandomDayThreads : public testing::TestWithParam<unsigned> {
protected:
    static unsigned GetSeed() { return GetParam() + 1000 * static_cast<unsigned>(GTEST_FLAG_GET(random_seed)); }
    /// The argument of the process is the number of the morning and the folder. Only the last one ends by itself: the
    /// others would take their audio along before they are killed.
    static void Work(const std::string& inArgument) {
        std::size_t length = 0;
        const int morning = std::stoi(inArgument, &length);
        test::RandomDay day(inArgument.substr(length), GetSeed(), morning);
        for (int i = 0; (morning < kCrashes || i < kDeedsInAWholeDay) && !HasFailure(); ++i) {
            day.DoSomething();
            test::ChildProcess::TellStep();
        }
    }
    static constexpr int kCrashes = 3, kDeedsInAWholeDay = 150;
};

TEST_P(RandomDayThreads, LosesNothingWhateverHappens) {
    if (test::ChildProcess::IsInside()) return Work(test::ChildProcess::Argument());
    const test::TempFolder folder;
    std::minstd_rand random(GetSeed());
    int morning = 0;
    for (; morning < kCrashes && !HasFailure(); ++morning) {
        test::ChildProcess child(std::to_string(morning) + folder.Path().string());
        for (auto deeds = 1 + random() % kDeedsInAWholeDay; deeds > 0 && !HasFailure(); --deeds)
            EXPECT_TRUE(child.HearStep()) << "the process ended by itself";
    }
    if (!HasFailure()) {
        EXPECT_TRUE(test::ChildProcess(std::to_string(morning) + folder.Path().string()).Succeeds());
        for (const char* const name : {"temp", "recovery"})
            for (const auto& left : fs::directory_iterator(folder.Path() / name)) ADD_FAILURE() << left << " is left";
    }
    if (!HasFailure()) return;
    std::stringstream diary;
    diary << std::ifstream(folder.Path() / "diary").rdbuf();
    ADD_FAILURE() << "GTEST_RANDOM_SEED=" << GTEST_FLAG_GET(random_seed) << "\n" << diary.str();
}

INSTANTIATE_TEST_SUITE_P(Seeds, RandomDayThreads, testing::Range(1u, 4u));
