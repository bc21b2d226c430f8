/// The running test once more, in a process of its own that the test may kill.
///
///     if (test::ChildProcess::IsInside()) return Work(test::ChildProcess::Argument());
///     test::ChildProcess child(folder);
///     while (child.HearStep()) ...
///     child.Kill();
#pragma once

#include <string>

#include <sys/types.h>

namespace test {

/// Recovery deletes and writes by names that it finds in files. Tests that damage these begin with this, so that the
/// administrator runs them as nobody in particular:
///
///     if (test::RunAsOrdinaryUser()) return;  // it ran
bool RunAsOrdinaryUser();

class ChildProcess {
public:
    explicit ChildProcess(const std::string& inArgument);
    ~ChildProcess();
    ChildProcess(const ChildProcess&) = delete;
    ChildProcess& operator=(const ChildProcess&) = delete;

    /// Waits until the child tells of a step; false when it has ended.
    bool HearStep();
    /// Until it ends by itself. False when its test failed.
    bool Succeeds();
    /// At once and without any clean-up of its own. Returns when it is gone.
    void Kill();

    // In the child:
    static bool IsInside();
    static std::string Argument();
    static void TellStep();  // never waits for the parent to listen

private:
    pid_t mProcess = -1;
    int mSteps = -1;  // the reading end of the pipe
};

}  // namespace test
