/// Drives that can't do everything: network shares, sticks, folders that another program provides.
#pragma once

#include <linux/filter.h>
#include <linux/seccomp.h>
#include <sys/prctl.h>

#include <cstddef>
#include <thread>
#include <utility>
#include <vector>

namespace test {

/// Runs the function on a thread of its own, to which the system answers some calls with an error. Each pair has the
/// number of a call and that of its error. False when the system has no means for it.
template <class Function>
bool RunOnPoorDrive(const std::vector<std::pair<unsigned, unsigned>>& inRefusals, const Function& inFunction) {
    std::vector<sock_filter> filter{BPF_STMT(BPF_LD | BPF_W | BPF_ABS, offsetof(seccomp_data, nr))};
    for (const auto& [call, error] : inRefusals) {
        filter.push_back(BPF_JUMP(BPF_JMP | BPF_JEQ | BPF_K, call, 0, 1));
        filter.push_back(BPF_STMT(BPF_RET | BPF_K, SECCOMP_RET_ERRNO | error));
    }
    filter.push_back(BPF_STMT(BPF_RET | BPF_K, SECCOMP_RET_ALLOW));
    const sock_fprog program{static_cast<unsigned short>(filter.size()), filter.data()};
    bool isReady = false;
    std::thread([&] {
        isReady = ::prctl(PR_SET_NO_NEW_PRIVS, 1, 0, 0, 0) == 0 &&
                  ::prctl(PR_SET_SECCOMP, SECCOMP_MODE_FILTER, &program) == 0;
        if (isReady) inFunction();
    }).join();
    return isReady;
}

}  // namespace test
