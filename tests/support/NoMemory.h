/// Refuses memory to some threads, as a limit of the machine would, while the others go on.
///
///     const test::NoMemory here(test::NoMemory::kThisThread, 3);  // three more blocks, then std::bad_alloc
///
/// What a thread is refused is what C++ asks for with new; one at a time lives.
#pragma once

#include <limits>

namespace test {

class NoMemory {
public:
    enum Threads { kThisThread, kOtherThreads };

    /// They get so many more blocks together, then so many refusals, then all again.
    explicit NoMemory(Threads inThreads, int inBlocks = 0, int inRefusals = std::numeric_limits<int>::max());
    ~NoMemory();
    NoMemory(const NoMemory&) = delete;
    NoMemory& operator=(const NoMemory&) = delete;

    bool HasRefused() const;
};

}  // namespace test
