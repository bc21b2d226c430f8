/// A drive that sleeps, is full, or is pulled out. It stands in for the system's own calls, so whatever the engine does
/// with the files below the folder waits, or fails, as on a real one.
///
///     test::TestDrive drive;
///     const auto take = Record(drive / "take.wav");
///     drive.Sleep();
///     ... nobody else may wait ...
///     drive.Wake();
///
/// In every test program the same calls see to it that nobody waits for a disk while he holds what others need who use
/// another one: a call under a NoDisk fails the test that runs, with a stack trace.
#pragma once

#include <filesystem>
#include <string>

namespace test {

class TestDrive {
public:
    TestDrive();                                                // with a folder of its own, on another volume than /tmp
    explicit TestDrive(const std::filesystem::path& inFolder);  // that exists
    ~TestDrive();                                               // awake
    TestDrive(const TestDrive&) = delete;
    TestDrive& operator=(const TestDrive&) = delete;

    std::u16string operator/(const std::string& inName) const { return (mFolder / inName).u16string(); }
    const std::filesystem::path& GetFolder() const { return mFolder; }

    void Sleep();
    void WaitUntilAsked() const;  // for anything, since it sleeps
    bool IsAsked() const;
    void Wake();
    /// Others have filled it, whatever its volume says about free space, or deleted something again.
    void SetFull(bool inIsFull);
    /// Until it is back nothing is found there. What was open stays dead for good.
    void PullOut();
    void PlugIn();

private:
    const std::filesystem::path mFolder;
    const bool mIsOwnFolder;
};

void WatchDisks();  // for the main function of the test programs

}  // namespace test
