/*
 * Checks that a reader that releases the lock and takes it again at once gets it only after the
 * writer that was waiting.
 */
#include "vtbackend/core/FairSharedMutex.h"

#include <gtest/gtest.h>

#include <thread>

TEST(FairSharedMutexThreads, AReaderThatComesAgainLetsTheWriterGoFirst) {
    vtb::FairSharedMutex mutex;
    // Fails once the writer is queued. It may only try: a blocking read would wait for the writer,
    // which waits for the read lock this thread holds.
    const auto canAnotherRead = [&] {
        if (!mutex.try_lock_shared()) return false;
        mutex.unlock_shared();
        return true;
    };
    for (int i = 0; i < 100; ++i) {
        bool isWritten = false;  // guarded by the mutex
        mutex.lock_shared();
        std::thread writer([&] {
            const std::lock_guard lock(mutex);
            isWritten = true;
        });
        while (canAnotherRead()) continue;  // until the writer waits
        mutex.unlock_shared();
        mutex.lock_shared();
        EXPECT_TRUE(isWritten);
        mutex.unlock_shared();
        writer.join();
    }
}
