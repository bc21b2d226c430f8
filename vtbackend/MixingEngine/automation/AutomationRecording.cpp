#include "vtbackend/MixingEngine/automation/AutomationRecording.h"

#include <algorithm>
#include <utility>

namespace vtb {

namespace {
constexpr std::size_t kFirstBlockLength = 32;    // enough until the user moves the control
constexpr std::size_t kEventsAroundGlide = 224;  // what changes can add beside the glide that follows them
constexpr std::size_t kLongestGlide = 65536;     // blocks; a longer one is recorded as far as there is room
}  // namespace

AutomationRecording::~AutomationRecording() {
    Release();
}

void AutomationRecording::Start(std::size_t inGlideBlocks) {
    Release();
    mBlockLength = std::min(inGlideBlocks, kLongestGlide) + kEventsAroundGlide;
    mReading = std::make_shared<Block>(kFirstBlockLength);
    mWriting = mReading.get();
    mRead = 0;
    mPass = {};
    mPassHasEvents = mRunOpen = false;
    mStarted = true;
}

void AutomationRecording::Release() {
    mStarted = false;
    delete mSpare.exchange(nullptr);
    while (mReading) mReading.reset(mReading->next.load());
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
    if (std::exchange(mRunOpen, false) && mRunEnd != mRunStart) Append({mRunEnd, mRunValue, Kind::kValue});
}

void AutomationRecording::AddToTouchPattern(std::int64_t inPosition) {
    if (!mStarted) return;
    CloseRun();
    Append({inPosition, 0.0f, Kind::kTouch});
}

void AutomationRecording::AddToWriteCache(float inValue, std::int64_t inPosition) {
    if (!mStarted) return;
    if (mRunOpen && mRunValue == inValue) {
        mRunEnd = inPosition;
        return;
    }
    CloseRun();
    Append({inPosition, inValue, Kind::kValue});
    mRunValue = inValue;
    mRunStart = mRunEnd = inPosition;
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

void AutomationRecording::Touch::AddPoint(const std::shared_ptr<const Block>& inBlock, std::size_t inIndex) {
    if (mParts.empty() || mParts.back().block != inBlock) mParts.push_back({inBlock, inIndex, inIndex});
    mParts.back().end = inIndex + 1;
    ++pointCount;
    lastValue = inBlock->events[inIndex].value;
    end = std::max(end, inBlock->events[inIndex].position);
}

std::vector<AutomationRecording::Pass> AutomationRecording::TakeEndedPasses() {
    std::vector<Pass> passes;
    while (mReading) {
        Block* next = mReading->next.load(std::memory_order_acquire);  // before the count: a block with a next is full
        const std::size_t count = mReading->count.load(std::memory_order_acquire);
        for (; mRead < count; ++mRead) ReadEvent(passes);
        if (!next) break;
        mReading.reset(next);
        mRead = 0;
    }
    if (mReading && 2 * mRead > mReading->events.size())
        EnsureRoom();  // many jumps fill it without a change by the user
    return passes;
}

void AutomationRecording::ReadEvent(std::vector<Pass>& ioPasses) {
    const Event& event = mReading->events[mRead];
    Touch* touch = mPass.touches.empty() || !mPass.touches.back().open ? nullptr : &mPass.touches.back();
    switch (event.kind) {
        case Kind::kTouch:
            if (touch) {
                touch->end = std::max(touch->end, event.position);
                touch->open = false;
            } else {
                mPass.touches.emplace_back(event.position);
            }
            break;
        case Kind::kValue:
            if (touch) touch->AddPoint(mReading, mRead);
            break;
        case Kind::kPassEnd:
            mPass.endValue = event.value;
            ioPasses.push_back(std::exchange(mPass, {}));
            break;
        case Kind::kPassDropped:
            mPass = {};
            break;
    }
}

}  // namespace vtb
