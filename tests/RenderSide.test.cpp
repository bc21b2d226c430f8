/*
 * Does small things one at a time under a guard and compares whether it counted breaches with what
 * the table allows: allocating, freeing, throwing and locking count, trying a lock and reading the
 * clock do not. Builds with the address or thread sanitizer leave the test out.
 */
#include "support/RenderSide.h"

#include "vtbackend/layers/vidavad/Locks.h"

#include <gtest/gtest.h>

#include <functional>
#include <memory>
#include <mutex>

#if !defined(__SANITIZE_ADDRESS__) && !defined(__SANITIZE_THREAD__)

TEST(RenderSideGuard, SeesWhatTheRenderSideMayNotDo) {
    std::mutex lock;
    vidavad::threads::Gate gate(true);
    // Allocated before there is a guard, so that its case does nothing but free.
    auto block = std::make_unique<int>();
    const struct {
        const char* name;
        std::function<void()> act;
        bool allowed;
    } cases[] = {
        {"allocate", [&] { ::operator delete(::operator new(100)); }, false},
        {"free", [&] { block.reset(); }, false},
        {"throw",
         [&] {
             try {
                 throw 1;
             } catch (int) {
             }
         },
         false},
        {"lock", [&] { lock.lock(), lock.unlock(); }, false},
        {"lock in the library", [&] { gate.PassThrough(0); }, false},
        {"try a lock",
         [&] {
             if (lock.try_lock()) lock.unlock();
         },
         true},
        {"read the clock", [&] { vidavad::threads::GetCurrentThreadID(); }, true},
    };
    for (const auto& test : cases) {
        // Outlives the guard, so that the check, which may itself allocate, comes after it.
        int breaches;
        {
            test::RenderSide guard;
            test.act();
            breaches = guard.TakeBreaches();
        }
        EXPECT_EQ(breaches == 0, test.allowed) << test.name;
    }
}

#endif
