/*
 * Functions of an open group wait in a plain list, which reaches the queue as a single entry.
 */
#include "vtbackend/core/FunctionQueue.h"

#include <utility>

namespace vtb {

bool FunctionQueue::Post(const Function& inFunction) {
    if (mOpenGroups == 0) return mQueue.Push(inFunction);
    mGroup.push_back(inFunction);
    return true;
}

bool FunctionQueue::EndGroup() {
    if (mOpenGroups == 0 || --mOpenGroups > 0 || mGroup.empty()) return true;
    // The exchange empties the list even when the push fails.
    return mQueue.Push([group = std::exchange(mGroup, {})] {
        for (const Function& function : group) function();
    });
}

}  // namespace vtb
