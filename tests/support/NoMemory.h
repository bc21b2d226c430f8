/// Refuses memory to some threads, as a limit of the machine would, while the others go on.
///
///     const test::NoMemory here(test::NoMemory::kThisThread, 3);  // three more blocks, then std::bad_alloc
///
/// What a thread is refused is what C++ asks for with new; one at a time lives.
#pragma once

namespace test {

class NoMemory {
public:
    enum Threads { kThisThread, kOtherThreads };

    /// They get so many more blocks together.
    explicit NoMemory(Threads inThreads, int inBlocks = 0);
    ~NoMemory();
    NoMemory(const NoMemory&) = delete;
    NoMemory& operator=(const NoMemory&) = delete;

    bool HasRefused() const;
};

}  // namespace test
