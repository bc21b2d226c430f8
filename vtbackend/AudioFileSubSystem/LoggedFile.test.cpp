#include "vtbackend/AudioFileSubSystem/LoggedFile.h"

#include "support/TempFolder.h"
#include "support/WaveFile.h"

#include <gtest/gtest.h>

using test::Bytes;
using vidavad::filesupport::File;
using vtb::afs::LoggedFile;

namespace {

constexpr std::int64_t kNumberPosition = 4;

/// A change by a version that gave files no numbers: "new" at position 20.
Bytes MakeEarlierLog() {
    Bytes change;
    for (const std::uint64_t word :
         {std::uint64_t{1}, std::uint64_t{19}, std::uint64_t{0}, std::uint64_t{20}, std::uint64_t{3}})
        test::Append(change, word, 8);
    change.insert(change.end(), {'n', 'e', 'w'});
    std::uint64_t sum = 0xCBF29CE484222325;
    const auto add = [&](std::uint64_t inWord) {
        sum = (sum ^ inWord) * 0x100000001B3;
        sum ^= sum >> 32;
    };
    for (const std::uint64_t word : {1, 19, 20, 3, int{'n'}, int{'e'}, int{'w'}}) add(word);
    std::memcpy(change.data() + 16, &sum, sizeof sum);
    return change;
}

}  // namespace

TEST(LoggedFile, FinishesOnlyItsOwnChanges) {
    const test::TempFolder folder;
    const std::u16string first = folder / "first", second = folder / "second", log = folder / "log";
    const auto write = [&](const std::u16string& inPath, const char* inText) {
        LoggedFile file(File(inPath), File(log), kNumberPosition);
        file.Clear();
        file.Write(20, inText, 3);
        file.Commit();
    };
    write(first, "one");
    Bytes firstLog = test::ReadFile(log);
    write(second, "two");

    const auto open = [&](const std::u16string& inPath, const Bytes& inLog) {
        Bytes bytes = test::ReadFile(inPath);
        bytes.resize(20);  // the change did not arrive
        test::WriteFile(inPath, bytes);
        test::WriteFile(log, inLog);
        LoggedFile(File(inPath), File(log), kNumberPosition);
        bytes = test::ReadFile(inPath);
        return std::string(bytes.begin() + 20, bytes.end());
    };
    EXPECT_EQ(open(first, firstLog), "one");
    EXPECT_EQ(open(second, firstLog), "");
    test::WriteFile(first, Bytes(20));
    EXPECT_EQ(open(first, MakeEarlierLog()), "new");
    EXPECT_EQ(open(second, MakeEarlierLog()), "");
}
