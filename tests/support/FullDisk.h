/// A disk that is full, whatever its volume says about its free space.
#pragma once

#include <sys/resource.h>

#include <cstdint>

namespace test {

/// While it lives no file of this process can grow beyond so many bytes; writes that would are cut there, then refused.
class FullDisk {
public:
    explicit FullDisk(std::uint64_t inLargestFile);
    ~FullDisk();
    FullDisk(const FullDisk&) = delete;
    FullDisk& operator=(const FullDisk&) = delete;

private:
    rlimit mLimit;
};

}  // namespace test
