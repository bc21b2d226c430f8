/*
 * Keeps posted functions sorted by due time and number, and calls them one at a time. Taking works
 * out moves map nodes instead of copying them. Runs form a chain per thread, from the innermost
 * outwards, which IsInside follows.
 */
#include "vtbackend/layers/vidavad/WorkQueue.h"

#include "vtbackend/layers/vidavad/Failures.h"

#include <algorithm>
#include <iterator>

namespace vidavad::threads {

void WorkQueue::Push(Function& ioFunction, std::uint32_t inDelay, Owner inOwner) {
    const Place place(Clock::After(inDelay), ++mCount);
    // Memory is taken here, before the swap, so a failure leaves the caller's function untouched.
    Work& work = mWorks.emplace_hint(mWorks.end(), place, Work())->second;
    work.function.swap(ioFunction);
    work.owner = inOwner;
}

bool WorkQueue::HasDue(Owner inOwner) const {
    // The end holds the highest number given so far, so works due at this very moment are
    // included.
    return std::any_of(mWorks.begin(), mWorks.upper_bound(GetEndOfDue()),
                       [&](const auto& inEntry) { return inEntry.second.owner == inOwner; });
}

WorkQueue::Works WorkQueue::TakeLater() {
    Works later = std::exchange(mWorks, {});
    while (!later.empty() && later.begin()->first.first <= Clock::Now()) mWorks.insert(later.extract(later.begin()));
    return later;
}

WorkQueue::Works WorkQueue::TakeOwned(Owner inOwner) {
    Works owned;
    for (auto work = mWorks.begin(); work != mWorks.end();) {
        // Found before extract, which makes the iterator useless for walking this map.
        const auto next = std::next(work);
        if (work->second.owner == inOwner) owned.insert(mWorks.extract(work));
        work = next;
    }
    return owned;
}

thread_local const Run* Run::tInnermost = nullptr;

void Run::Call(Function inFunction, const void* inExecutor) {
    // Made before the function, hence destroyed after it.
    const Run run(inExecutor);
    const Function function = std::move(inFunction);  // destroyed inside the run, on every path
    try {
        function();
    } catch (...) {
        debug::TraceFailure("A posted function threw");
    }
}

bool Run::IsInside(const void* inExecutor) {
    for (const Run* run = tInnermost; run; run = run->mOuter)
        if (run->mExecutor == inExecutor) return true;
    return false;
}

}  // namespace vidavad::threads
