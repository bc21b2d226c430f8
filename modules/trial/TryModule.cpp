/// Loads a module and says whether that went well, in a process that nobody misses when it doesn't.
///
///     try-module MODULE
///
/// Prints one byte once the module's start-up code has come to its end. Nothing else gets there: what the module prints
/// goes where errors go.
#include <dlfcn.h>
#include <fcntl.h>
#include <sys/resource.h>
#include <unistd.h>

int main(int inCount, char** inArguments) {
    constexpr int kWrongUse = 2;
    if (inCount != 2) return kWrongUse;
    const int report = ::fcntl(STDOUT_FILENO, F_DUPFD_CLOEXEC, STDERR_FILENO + 1);
    ::dup2(STDERR_FILENO, STDOUT_FILENO);
    const rlimit noCore{0, 0};  // a crash is expected
    ::setrlimit(RLIMIT_CORE, &noCore);
    const rlimit secondsOfWork{30, 30};  // who needs more never ends
    ::setrlimit(RLIMIT_CPU, &secondsOfWork);
    ::dlopen(inArguments[1], RTLD_NOW | RTLD_LOCAL);
    const char done = 1;
    ::_exit(::write(report, &done, 1) == 1 ? 0 : 1);  // the module's objects may crash at their end: nobody asks for it
}
