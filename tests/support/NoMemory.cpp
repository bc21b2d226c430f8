#include "support/NoMemory.h"

#include <dlfcn.h>

#include <atomic>
#include <cstddef>
#include <new>

namespace {

constinit std::atomic<bool> sIsActive{false}, sIsForOwner{false};
constinit std::atomic<int> sBlocksLeft{0}, sRefusalsLeft{0};
constinit thread_local bool tIsOwner = false;

/// Asks the library, whose function of this name the program's own has replaced.
template <class... Arguments>
void* Allocate(const char* inName, std::atomic<void*>& ioFunction, Arguments... inArguments) {
    const bool isConcerned = sIsActive && tIsOwner == sIsForOwner;
    if (isConcerned && sBlocksLeft.fetch_sub(1) <= 0 && sRefusalsLeft.fetch_sub(1) > 0) throw std::bad_alloc();
    if (!ioFunction) ioFunction = ::dlsym(RTLD_NEXT, inName);
    return reinterpret_cast<void* (*)(Arguments...)>(ioFunction.load())(inArguments...);
}

constinit std::atomic<void*> sNew{nullptr}, sNewArray{nullptr}, sNewAligned{nullptr};

}  // namespace

void* operator new(std::size_t inSize) {
    return Allocate("_Znwm", sNew, inSize);
}
void* operator new[](std::size_t inSize) {
    return Allocate("_Znam", sNewArray, inSize);
}
void* operator new(std::size_t inSize, std::align_val_t inAlignment) {
    return Allocate("_ZnwmSt11align_val_t", sNewAligned, inSize, inAlignment);
}

namespace test {

NoMemory::NoMemory(Threads inThreads, int inBlocks, int inRefusals) {
    tIsOwner = true;
    sIsForOwner = inThreads == kThisThread;
    sBlocksLeft = inBlocks;
    sRefusalsLeft = inRefusals;
    sIsActive = true;
}

NoMemory::~NoMemory() {
    sIsActive = false;
    tIsOwner = false;
}

bool NoMemory::HasRefused() const {
    return sBlocksLeft < 0;
}

}  // namespace test
