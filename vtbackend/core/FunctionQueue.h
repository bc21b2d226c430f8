/// Functions that one thread posts and another runs, singly or in groups that run together.
#pragma once

#include "vtbackend/core/SingleReaderSingleWriterQueue.h"

#include <boost/function.hpp>

#include <vector>

namespace vtb {

/// Posting belongs to the writer's thread, Pop to the reader's.
class FunctionQueue {
public:
    using Function = boost::function<void()>;

    explicit FunctionQueue(std::int32_t inCapacity) : mQueue(inCapacity) {}

    /// False when the queue is full. Inside a group the function only joins it.
    bool Post(const Function& inFunction);

    /// Groups may nest; the outermost end posts all their functions as one, which runs them in order. It is false when
    /// the queue is full, and then none of them will run.
    void BeginGroup() { ++mOpenGroups; }
    bool EndGroup();

    bool Pop(Function& outFunction) { return mQueue.Pop(outFunction); }  // false when there is none

private:
    SingleReaderSingleWriterQueue<Function> mQueue;
    std::int32_t mOpenGroups = 0;
    std::vector<Function> mGroup;
};

}  // namespace vtb
