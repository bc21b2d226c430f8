#include "vtbackend/layers/vidavad/WorkQueue.h"

#include "vtbackend/layers/vidavad/Debug.h"

#include <algorithm>

namespace vidavad::threads {

void WorkQueue::Push(Function inFunction, std::uint32_t inDelay, Owner inOwner) {
    const Place place(Clock::After(inDelay), ++mCount);
    if (inDelay == 0)
        mPrompt.emplace_back(place, Work{std::move(inFunction), inOwner});
    else
        mDelayed.emplace(place, Work{std::move(inFunction), inOwner});
}

WorkQueue::Place WorkQueue::Front() const {
    constexpr Place kNone(Clock::kNever, 0);
    return std::min(mPrompt.empty() ? kNone : mPrompt.front().first,
                    mDelayed.empty() ? kNone : mDelayed.begin()->first);
}

bool WorkQueue::HasDue(Owner inOwner) const {
    const auto isOwned = [&](const auto& inEntry) { return inEntry.second.owner == inOwner; };
    return std::ranges::any_of(mPrompt, isOwned) ||
           std::any_of(mDelayed.begin(), mDelayed.upper_bound(Place(Clock::Now(), mCount)), isOwned);
}

WorkQueue::Work WorkQueue::TakeNext() {
    if (mPrompt.empty() || (!mDelayed.empty() && mDelayed.begin()->first < mPrompt.front().first))
        return std::move(mDelayed.extract(mDelayed.begin()).mapped());
    Work next = std::move(mPrompt.front().second);
    mPrompt.pop_front();
    return next;
}

std::vector<WorkQueue::Work> WorkQueue::TakeAll() {
    return TakeIf([](Clock::Nanoseconds, const Work&) { return true; });
}

std::vector<WorkQueue::Work> WorkQueue::TakeLater() {
    return TakeIf([now = Clock::Now()](Clock::Nanoseconds inDue, const Work&) { return inDue > now; });
}

std::vector<WorkQueue::Work> WorkQueue::TakeOwned(Owner inOwner) {
    return TakeIf([&](Clock::Nanoseconds, const Work& inWork) { return inWork.owner == inOwner; });
}

template <class Condition>
std::vector<WorkQueue::Work> WorkQueue::TakeIf(Condition inCondition) {
    std::vector<Work> taken;
    const auto take = [&](auto& ioEntry) {
        if (!inCondition(ioEntry.first.first, ioEntry.second)) return false;
        taken.push_back(std::move(ioEntry.second));
        return true;
    };
    std::erase_if(mPrompt, take);
    std::erase_if(mDelayed, take);
    return taken;
}

thread_local const Run* Run::tInnermost = nullptr;

void Run::Call(Function inFunction, const void* inExecutor) {
    static debug::TraceSite trace("VtLog.Error", 5);
    const Run run(inExecutor);
    const Function function = std::move(inFunction);  // destroyed inside the run, on every path
    try {
        function();
    } catch (const std::exception& error) {
        if (trace.Enabled()) trace.Write(std::string("A posted function threw: ") + error.what());
    } catch (...) {
        if (trace.Enabled()) trace.Write("A posted function threw something that is no exception");
    }
}

bool Run::IsInside(const void* inExecutor) {
    for (const Run* run = tInnermost; run; run = run->mOuter)
        if (run->mExecutor == inExecutor) return true;
    return false;
}

}  // namespace vidavad::threads
