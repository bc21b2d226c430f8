/*
 * Starts the test program again with a filter for the current test, and tells the child from the
 * parent by an environment variable. Steps travel as single bytes through a pipe, whose closing
 * tells the parent that the child is gone. The process is waited for exactly once, by Succeeds or
 * by Kill, and mProcess is -1 from then on.
 */
#include "support/ChildProcess.h"

#include <gtest/gtest.h>

#include "support/FormatFolder.h"
#include "support/OrdinaryUser.h"
#include "support/TempFolder.h"

#include <cerrno>
#include <cstdlib>
#include <stdexcept>
#include <utility>
#include <vector>

#include <fcntl.h>
#include <signal.h>
#include <spawn.h>
#include <sys/wait.h>
#include <unistd.h>

namespace test {

namespace {

constexpr char kArgument[] = "TEST_CHILD_ARGUMENT";
constexpr int kStepPipe = 3;  // in the child

}  // namespace

bool RunAsOrdinaryUser() {
    if (geteuid() != 0) return false;
    // The child comes here as root too: it takes its folder and the formats along first, then
    // gives up its rights and runs the test body.
    if (ChildProcess::IsInside()) {
        setenv("TMPDIR", ChildProcess::Argument().c_str(), 1);
        FormatFolder::TakeFormatsAlong(ChildProcess::Argument());
        if (!BecomeOrdinaryUser()) throw std::runtime_error("still the administrator");
        return false;
    }
    const TempFolder folder;
    if (!GiveToOrdinaryUser(folder.Path())) throw std::runtime_error("no folder for an ordinary user");
    EXPECT_TRUE(ChildProcess(folder.Path()).Succeeds());
    return true;
}

ChildProcess::ChildProcess(const std::string& inArgument) {
    int ends[2];
    // Close-on-exec keeps both ends out of the child; the copy that dup2 makes at kStepPipe does
    // not inherit the flag and stays open there.
    if (pipe2(ends, O_CLOEXEC) != 0) throw std::runtime_error("no pipe for the child process");
    mSteps = ends[0];

    const testing::TestInfo& test = *testing::UnitTest::GetInstance()->current_test_info();
    std::string program = "/proc/self/exe";
    std::string filter = std::string("--gtest_filter=") + test.test_suite_name() + "." + test.name();
    std::string argument = std::string(kArgument) + "=" + inArgument;
    char* arguments[] = {program.data(), filter.data(), nullptr};
    // Stands before the inherited entries, so getenv in a child finds this one first.
    std::vector<char*> environment{argument.data()};
    for (char** entry = environ; *entry; ++entry) environment.push_back(*entry);
    environment.push_back(nullptr);

    posix_spawn_file_actions_t actions;
    posix_spawn_file_actions_init(&actions);
    posix_spawn_file_actions_adddup2(&actions, ends[1], kStepPipe);
    const int error = posix_spawn(&mProcess, program.c_str(), &actions, nullptr, arguments, environment.data());
    posix_spawn_file_actions_destroy(&actions);
    // The parent must give up its writing end, or read would never report the end of the pipe
    // after the child has gone.
    close(ends[1]);
    if (error != 0) throw std::runtime_error("the child process could not be started");
}

ChildProcess::~ChildProcess() {
    Kill();
    close(mSteps);
}

bool ChildProcess::HearStep() {
    char step;
    return read(mSteps, &step, 1) == 1;
}

bool ChildProcess::Succeeds() {
    int status = -1;
    // Forgets the process while waiting for it, so that the destructor's Kill does not signal a
    // number that may belong to another process by then.
    waitpid(std::exchange(mProcess, -1), &status, 0);
    return WIFEXITED(status) && WEXITSTATUS(status) == 0;
}

void ChildProcess::Kill() {
    if (mProcess < 0) return;
    kill(mProcess, SIGKILL);
    waitpid(mProcess, nullptr, 0);
    mProcess = -1;
}

bool ChildProcess::IsInside() {
    return std::getenv(kArgument) != nullptr;
}

std::string ChildProcess::Argument() {
    return std::getenv(kArgument);
}

void ChildProcess::TellStep() {
    // With a full pipe the write fails with EAGAIN, and the step is dropped instead of holding up
    // the child.
    fcntl(kStepPipe, F_SETFL, O_NONBLOCK);
    if (write(kStepPipe, "s", 1) < 0 && errno == EPIPE) std::_Exit(EXIT_FAILURE);  // its test was killed
}

}  // namespace test
