/*
 * Lowers the process's limit on file size and restores it at the end; with the signal ignored, a
 * write beyond it fails instead of ending the program.
 */
#include "support/FullDisk.h"

#include <csignal>

namespace test {

FullDisk::FullDisk(std::uint64_t inLargestFile) {
    std::signal(SIGXFSZ, SIG_IGN);
    getrlimit(RLIMIT_FSIZE, &mLimit);
    // The hard limit stays as it was, since an ordinary process could not raise it again.
    const rlimit limit{inLargestFile, mLimit.rlim_max};
    setrlimit(RLIMIT_FSIZE, &limit);
}

FullDisk::~FullDisk() {
    setrlimit(RLIMIT_FSIZE, &mLimit);
}

}  // namespace test
