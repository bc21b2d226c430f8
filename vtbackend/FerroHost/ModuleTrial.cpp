#include "vtbackend/FerroHost/ModuleTrial.h"

#include "vtbackend/layers/vidavad/FileSupport.h"

#include <cerrno>
#include <csignal>
#include <string>

#include <dlfcn.h>
#include <fcntl.h>
#include <poll.h>
#include <sys/resource.h>
#include <sys/wait.h>
#include <unistd.h>

namespace vtb {

namespace {

constexpr int kLongestStart = 30'000;  // milliseconds; what takes longer hangs

/// Tells by a byte that loading came to its end. A crash is nobody's business but ours: no core dump, no handler.
[[noreturn]] void TryInChild(const std::string& inPath, int inReport) noexcept {
    for (const int signal : {SIGSEGV, SIGBUS, SIGFPE, SIGILL, SIGABRT}) ::signal(signal, SIG_DFL);
    const rlimit noCore{0, 0};
    ::setrlimit(RLIMIT_CORE, &noCore);
    ::dlopen(inPath.c_str(), RTLD_NOW | RTLD_LOCAL);
    const char done = 1;
    ::_exit(::write(inReport, &done, 1) == 1 ? 0 : 1);
}

/// False when the other end is closed, or silent for too long.
bool AwaitReport(int inReport) {
    pollfd wait{inReport, POLLIN, 0};
    int ready = 0;
    do {
        ready = ::poll(&wait, 1, kLongestStart);
    } while (ready < 0 && errno == EINTR);
    char done = 0;
    return ready > 0 && ::read(inReport, &done, 1) == 1;
}

}  // namespace

bool SurvivesLoading(const vidavad::UTF16String& inModulePath) {
#ifdef __SANITIZE_THREAD__
    return true;  // a process that was forked while others held the sanitizer's locks loads nothing any more
#endif
    const std::string path = vidavad::filesupport::ToNativePath(inModulePath);
    int ends[2];
    if (::pipe2(ends, O_CLOEXEC) != 0) return true;
    const pid_t child = ::fork();
    if (child == 0) TryInChild(path, ends[1]);
    ::close(ends[1]);
    const bool hasSurvived = child < 0 || AwaitReport(ends[0]);
    ::close(ends[0]);
    if (child > 0) {
        ::kill(child, SIGKILL);
        while (::waitpid(child, nullptr, 0) < 0 && errno == EINTR) continue;
    }
    return hasSurvived;
}

}  // namespace vtb
