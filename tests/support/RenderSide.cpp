/*
 * Records calls that may block or use the heap while a thread is inside a RenderSide scope, and
 * turns them into test failures. The program defines its own versions of these C functions; each
 * one reports to Check and then forwards to the real function, so a breach is noted but not
 * prevented. Check writes to a record of the calling thread, which the scope's constructor
 * switches on and its destructor reads out. With a sanitizer the whole mechanism is replaced by
 * empty functions.
 */
#include "support/RenderSide.h"

#include <gtest/gtest.h>

#if defined(__SANITIZE_ADDRESS__) || defined(__SANITIZE_THREAD__)

namespace test {
RenderSide::RenderSide() {}
RenderSide::~RenderSide() {}
int RenderSide::TakeBreaches() {
    return 0;
}
}  // namespace test

#else

#include <boost/core/demangle.hpp>

#include <dlfcn.h>
#include <execinfo.h>
#include <poll.h>
#include <pthread.h>
#include <semaphore.h>

#include <array>
#include <cstdlib>
#include <string>
#include <utility>

namespace {

struct Breach {
    // Points to the string literal made from the wrapper's name, so no copy is needed.
    const char* call;
    std::array<void*, 16> stack;
    int depth;
};

/// Breaches of one thread, kept in place: recording one must not allocate.
struct Record {
    bool active = false;
    // Goes on counting when first is full: after 10 breaches it is 10, with details for the first
    // 8.
    int count = 0;
    std::array<Breach, 8> first;
};
// One for each thread, so others may allocate and wait freely while this one renders.
thread_local Record tRecord;

// Does nothing outside a scope. Inside one, it switches itself off while it takes the stack trace,
// as a watched call made by backtrace would otherwise lead back here.
void Check(const char* inCall) {
    if (!tRecord.active) return;
    tRecord.active = false;  // for the calls below
    if (const int index = tRecord.count++; index < int(tRecord.first.size())) {
        Breach& breach = tRecord.first[index];
        breach.call = inCall;
        breach.depth = ::backtrace(breach.stack.data(), int(breach.stack.size()));
    }
    tRecord.active = true;
}

std::string Describe(const Breach& inBreach) {
    std::string text = std::string(inBreach.call) + " on the render side";
    // Frame 0 is Check and frame 1 the wrapper that called it, so the trace starts with the code
    // that made the call.
    for (int i = 2; i < inBreach.depth; ++i) {  // below the guard's own frames
        Dl_info info{};
        ::dladdr(inBreach.stack[i], &info);
        // Frames without an exported symbol appear as a question mark.
        text += "\n    " + (info.dli_sname ? boost::core::demangle(info.dli_sname) : std::string("?"));
    }
    return text;
}

/// The function that would be called if this program did not define its own.
template <class Function>
Function* Next(const char* inName) {
    return reinterpret_cast<Function*>(::dlsym(RTLD_NEXT, inName));
}

}  // namespace

// The program's own versions of the calls that the render side may not make. They come before those of the C library
// for the engine too.
#define WATCH(result, name, parameters, arguments)                \
    extern "C" result name parameters {                           \
        static auto* const next = Next<result parameters>(#name); \
        Check(#name);                                             \
        return next arguments;                                    \
    }

// The real function is looked up on the first call and kept in a static, so later calls only check
// and forward.
WATCH(int, pthread_mutex_lock, (pthread_mutex_t * inLock), (inLock))
WATCH(int, pthread_rwlock_rdlock, (pthread_rwlock_t * inLock), (inLock))
WATCH(int, pthread_rwlock_wrlock, (pthread_rwlock_t * inLock), (inLock))
WATCH(int, pthread_cond_wait, (pthread_cond_t * inCondition, pthread_mutex_t* inLock), (inCondition, inLock))
WATCH(int, pthread_cond_timedwait, (pthread_cond_t * inCondition, pthread_mutex_t* inLock, const timespec* inEnd),
      (inCondition, inLock, inEnd))
WATCH(int, pthread_cond_clockwait,
      (pthread_cond_t * inCondition, pthread_mutex_t* inLock, clockid_t inClock, const timespec* inEnd),
      (inCondition, inLock, inClock, inEnd))
WATCH(int, pthread_join, (pthread_t inThread, void** outResult), (inThread, outResult))
WATCH(int, sem_wait, (sem_t * inSemaphore), (inSemaphore))
WATCH(int, nanosleep, (const timespec* inTime, timespec* outLeft), (inTime, outLeft))
WATCH(int, clock_nanosleep, (clockid_t inClock, int inFlags, const timespec* inTime, timespec* outLeft),
      (inClock, inFlags, inTime, outLeft))
WATCH(int, poll, (pollfd * ioFiles, nfds_t inCount, int inLimit), (ioFiles, inCount, inLimit))

// Looking up a function can allocate, so the allocator's go to the C library's inner names.
#define WATCH_MEMORY(result, name, inner, parameters, arguments) \
    extern "C" result inner parameters;                          \
    extern "C" result name parameters {                          \
        Check(#name);                                            \
        return inner arguments;                                  \
    }

WATCH_MEMORY(void*, malloc, __libc_malloc, (std::size_t inSize), (inSize))
WATCH_MEMORY(void*, calloc, __libc_calloc, (std::size_t inCount, std::size_t inSize), (inCount, inSize))
WATCH_MEMORY(void*, realloc, __libc_realloc, (void* inBlock, std::size_t inSize), (inBlock, inSize))
WATCH_MEMORY(void*, memalign, __libc_memalign, (std::size_t inAlignment, std::size_t inSize), (inAlignment, inSize))
WATCH_MEMORY(void*, aligned_alloc, __libc_memalign, (std::size_t inAlignment, std::size_t inSize),
             (inAlignment, inSize))

extern "C" void __libc_free(void*);
// Freeing null does nothing, so it isn't a breach.
extern "C" void free(void* inBlock) {
    if (inBlock) Check("free");
    __libc_free(inBlock);
}

// Reports failure through its return value, ENOMEM, as callers of this function expect, and not by
// a null result alone.
extern "C" int posix_memalign(void** outBlock, std::size_t inAlignment, std::size_t inSize) {
    Check("posix_memalign");
    *outBlock = __libc_memalign(inAlignment, inSize);
    return *outBlock ? 0 : ENOMEM;
}

namespace test {

// There is one record per thread, so a second scope inside the first would reset its count and, on
// ending, stop the checks for it.
RenderSide::RenderSide() {
    void* frame;
    ::backtrace(&frame, 1);  // its first call loads a library
    tRecord.count = 0;
    // Comes last, so that the constructor's own call to backtrace isn't counted.
    tRecord.active = true;
}

RenderSide::~RenderSide() {
    // Has to come first: describing the breaches and adding failures allocates, which would be
    // recorded too.
    tRecord.active = false;
    const int count = std::exchange(tRecord.count, 0);
    // Count may exceed the stored details, so the loop stops at 8 failures.
    for (int i = 0; i < std::min(count, int(tRecord.first.size())); ++i) ADD_FAILURE() << Describe(tRecord.first[i]);
}

// Leaves the checks on. Later breaches are stored from index 0 again, and only these are reported
// when the scope ends.
int RenderSide::TakeBreaches() {
    return std::exchange(tRecord.count, 0);
}

}  // namespace test

#endif
