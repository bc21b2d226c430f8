#include "vtbackend/core/ModuleTrial.h"

#include "vtbackend/layers/vidavad/Debug.h"
#include "vtbackend/layers/vidavad/LibraryFiles.h"

#include <fcntl.h>
#include <poll.h>
#include <signal.h>
#include <spawn.h>
#include <sys/wait.h>
#include <unistd.h>
#include <cerrno>
#include <fstream>
#include <limits>
#include <string>

namespace vtb {

namespace {

/// A new program, not a copy of this one: other threads go on meanwhile, and may hold any lock of the loader. Returns
/// the error, or 0.
int StartTrial(const std::string& inProgram, std::string inModule, int inReport, pid_t& outChild) {
    posix_spawn_file_actions_t files;
    ::posix_spawn_file_actions_init(&files);
    ::posix_spawn_file_actions_adddup2(&files, inReport, STDOUT_FILENO);
    posix_spawnattr_t attributes;
    ::posix_spawnattr_init(&attributes);
    sigset_t none, all;
    ::sigemptyset(&none);
    ::sigfillset(&all);
    ::posix_spawnattr_setsigmask(&attributes, &none);
    ::posix_spawnattr_setsigdefault(&attributes, &all);
    ::posix_spawnattr_setflags(&attributes, POSIX_SPAWN_SETSIGMASK | POSIX_SPAWN_SETSIGDEF);
    std::string program = inProgram;
    char* const arguments[] = {program.data(), inModule.data(), nullptr};
    const int error = ::posix_spawn(&outChild, program.c_str(), &files, &attributes, arguments, ::environ);
    ::posix_spawnattr_destroy(&attributes);
    ::posix_spawn_file_actions_destroy(&files);
    return error;
}

/// It waits neither for the processor nor for the disk, which others may keep from it for any time.
bool IsIdle(pid_t inChild) {
    constexpr char kSleeps = 'S';
    std::ifstream status("/proc/" + std::to_string(inChild) + "/stat");  // "4711 (try-module) S …"
    char state = kSleeps;
    status.ignore(std::numeric_limits<std::streamsize>::max(), ')') >> state;
    return state == kSleeps;
}

/// False when the other end is closed, or hangs.
bool AwaitReport(int inReport, pid_t inChild, std::chrono::milliseconds inLongestRest) {
    pollfd wait{inReport, POLLIN, 0};
    int ready = 0;
    do {
        ready = ::poll(&wait, 1, static_cast<int>(inLongestRest.count()));
    } while ((ready < 0 && errno == EINTR) || (ready == 0 && !IsIdle(inChild)));
    char done = 0;
    return ready > 0 && ::read(inReport, &done, 1) == 1;
}

}  // namespace

bool SurvivesLoading(const vidavad::UTF16String& inModulePath, std::chrono::milliseconds inLongestRest) {
    static vidavad::debug::TraceSite trace("VtLog.Plug-in", 5);
    const vidavad::filesupport::File program = vidavad::filesupport::commondirs::ProgramOfLibrary(u"try-module");
    int ends[2];
    if (::pipe2(ends, O_CLOEXEC) != 0) return true;
    pid_t child = 0;
    const int error = StartTrial(vidavad::filesupport::ToNativePath(program.FullPath()),
                                 vidavad::filesupport::ToNativePath(inModulePath), ends[1], child);
    ::close(ends[1]);
    const bool hasSurvived = error != 0 || AwaitReport(ends[0], child, inLongestRest);
    ::close(ends[0]);
    if (error != 0) {
        if (trace.Enabled()) trace.Write("Unable to try plug-ins: error " + std::to_string(error));
        return true;
    }
    if (!hasSurvived) ::kill(child, SIGKILL);
    while (::waitpid(child, nullptr, 0) < 0 && errno == EINTR) continue;
    return hasSurvived;
}

}  // namespace vtb
