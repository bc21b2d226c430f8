#include "MixingEngine/AutomationRecording.h"

#include <algorithm>
#include <utility>

namespace vtb {

namespace {
constexpr std::size_t kFirstBlockLength = 32;   // enough until the user moves the control
constexpr std::size_t kEventsAroundGlide = 32;  // what a change can add beside the glide that follows it
constexpr std::size_t kLongestGlide = 65536;    // blocks; a longer one is recorded as far as there is room
}  // namespace

AutomationRecording::~AutomationRecording() {
    Release();
}

void AutomationRecording::Start(std::size_t inGlideBlocks) {
    Release();
    mBlockLength = std::min(inGlideBlocks, kLongestGlide) + kEventsAroundGlide;
    mReading = mWriting = new Block(kFirstBlockLength);
    mRead = 0;
    mPass = {};
    mPassHasEvents = mRunOpen = false;
    mStarted = true;
}

void AutomationRecording::Release() {
    mStarted = false;
    delete mSpare.exchange(nullptr);
    while (mReading) {
        Block* next = mReading->next;
        delete std::exchange(mReading, next);
    }
    mWriting = nullptr;
}

void AutomationRecording::EnsureRoom() {
    if (!mStarted || mSpare.load()) return;
    Block* spare = new Block(mBlockLength);
    Block* none = nullptr;
    if (!mSpare.compare_exchange_strong(none, spare)) delete spare;
}

void AutomationRecording::Append(const Event& inEvent) {
    std::size_t count = mWriting->count.load(std::memory_order_relaxed);
    if (count == mWriting->events.size()) {
        Block* next = mSpare.exchange(nullptr);
        if (!next) return;
        mWriting->next.store(next, std::memory_order_release);
        mWriting = next;
        count = 0;
    }
    mWriting->events[count] = inEvent;
    mWriting->count.store(count + 1, std::memory_order_release);
    mPassHasEvents = true;
}

void AutomationRecording::CloseRun() {
    if (std::exchange(mRunOpen, false) && mRun.position != mRunStart) Append({mRun.position, mRun.value, Kind::kValue});
}

void AutomationRecording::AddToTouchPattern(std::int64_t inPosition) {
    if (!mStarted) return;
    CloseRun();
    Append({inPosition, 0.0f, Kind::kTouch});
}

void AutomationRecording::AddToWriteCache(float inValue, std::int64_t inPosition) {
    if (!mStarted) return;
    if (mRunOpen && mRun.value == inValue) {
        mRun.position = inPosition;
        return;
    }
    CloseRun();
    Append({inPosition, inValue, Kind::kValue});
    mRun = {inValue, inPosition};
    mRunStart = inPosition;
    mRunOpen = true;
}

bool AutomationRecording::EndPass(float inEndValue) {
    if (!mStarted || !mPassHasEvents) return false;
    CloseRun();
    Append({0, inEndValue, Kind::kPassEnd});
    mPassHasEvents = false;
    return true;
}

void AutomationRecording::DropPass() {
    if (!mStarted || !mPassHasEvents) return;
    mRunOpen = false;
    Append({0, 0.0f, Kind::kPassDropped});
    mPassHasEvents = false;
}

std::vector<AutomationRecording::Pass> AutomationRecording::TakeEndedPasses() {
    std::vector<Pass> passes;
    while (mReading) {
        Block* next = mReading->next.load(std::memory_order_acquire);  // before the count: a block with a next is full
        const std::size_t count = mReading->count.load(std::memory_order_acquire);
        for (; mRead < count; ++mRead) Read(mReading->events[mRead], passes);
        if (!next) break;
        delete std::exchange(mReading, next);
        mRead = 0;
    }
    if (mReading && 2 * mRead > mReading->events.size())
        EnsureRoom();  // many jumps fill it without a change by the user
    return passes;
}

void AutomationRecording::Read(const Event& inEvent, std::vector<Pass>& ioPasses) {
    const bool touching = !mPass.touches.empty() && mPass.touches.back().open;
    switch (inEvent.kind) {
        case Kind::kTouch:
            if (touching) {
                mPass.touches.back().end = inEvent.position;
                mPass.touches.back().open = false;
            } else {
                mPass.touches.push_back({inEvent.position, inEvent.position, true, {}});
            }
            break;
        case Kind::kValue:
            if (!touching) break;
            mPass.touches.back().points.push_back({inEvent.value, inEvent.position});
            mPass.touches.back().end = inEvent.position;
            break;
        case Kind::kPassEnd:
            mPass.endValue = inEvent.value;
            ioPasses.push_back(std::exchange(mPass, {}));
            break;
        case Kind::kPassDropped:
            mPass = {};
            break;
    }
}

}  // namespace vtb
