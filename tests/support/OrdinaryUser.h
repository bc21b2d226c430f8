/// Whatever deletes or writes by names out of a damaged file works as a user who may do little harm.
#pragma once

#include <filesystem>

#include <grp.h>
#include <unistd.h>

namespace test {

inline constexpr uid_t kOrdinaryUser = 65534;

// Both are for the administrator, and say whether it worked.
inline bool GiveToOrdinaryUser(const std::filesystem::path& inFolder) {
    return ::chown(inFolder.c_str(), kOrdinaryUser, kOrdinaryUser) == 0;
}
inline bool BecomeOrdinaryUser() {
    return ::setgroups(0, nullptr) == 0 && ::setgid(kOrdinaryUser) == 0 && ::setuid(kOrdinaryUser) == 0;
}

}  // namespace test
