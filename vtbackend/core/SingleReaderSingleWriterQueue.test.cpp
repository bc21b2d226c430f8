/*
 * Runs the queue under two real threads, then on one thread through clears and changes of
 * capacity, checking order, the full state and the empty state.
 */
#include "vtbackend/core/SingleReaderSingleWriterQueue.h"

#include <gtest/gtest.h>

#include <thread>
#include <vector>

using vtb::SingleReaderSingleWriterQueue;

TEST(SingleReaderSingleWriterQueueThreads, EveryValueArrivesOnceAndInOrder) {
    constexpr int kValues = 20000;
    // Seven slots for 20000 values make the indices wrap around again and again.
    SingleReaderSingleWriterQueue<int> queue(7);
    std::thread writer([&] {
        for (int i = 0; i < kValues; ++i) {
            while (!queue.Push(i)) std::this_thread::yield();
        }
    });
    for (int expected = 0, value = -1; expected < kValues; ++expected) {
        while (!queue.Pop(value)) std::this_thread::yield();
        ASSERT_EQ(value, expected);
    }
    writer.join();
    EXPECT_EQ(queue.GetCount(), 0);
}

TEST(SingleReaderSingleWriterQueue, StartsOverAfterAClearAndWithAnotherCapacity) {
    SingleReaderSingleWriterQueue<int> queue(3);
    int value = 0;
    for (const int capacity : {3, 1, 5, 0}) {
        // Moves the indices off zero, and at capacity 3 also leaves 71 unread, so the checks below
        // fail if a reset keeps an old value or position.
        queue.Push(70);
        queue.Push(71);
        queue.Pop(value);
        if (capacity == 3) {
            queue.Clear();
        } else {
            queue.SetCapacity(capacity);
        }
        for (int i = 0; i < capacity; ++i) EXPECT_TRUE(queue.Push(i));
        EXPECT_FALSE(queue.Push(99));
        for (int i = 0; i < capacity; ++i) {
            EXPECT_TRUE(queue.Pop(value));
            EXPECT_EQ(value, i);
        }
        EXPECT_FALSE(queue.Pop(value));
    }
}
