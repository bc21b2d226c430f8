#include "vtbackend/MixingEngine/automation/AutomationRecording.h"

#include <algorithm>
#include <utility>

namespace vtb {

namespace {
// In events. A change with its release and the pass's end brings six at most; who goes on moving gets more at a time.
constexpr std::size_t kFirstLength = 16, kLongestLength = 1024;
// The parts of a glide are straight, and short enough to follow an envelope that moves meanwhile.
constexpr std::int64_t kFewestGlideParts = 32, kLongestGlidePart = 1024;

/// Backwards each value was heard from the end of its block down to the next one.
void PutInOrder(AutomationRecording::Touch& ioTouch, std::int64_t inStep) {
    auto& points = ioTouch.points;
    if (points.back().position >= points.front().position) return;
    std::reverse(points.begin(), points.end());
    for (auto& point : points) point = {point.value, point.position + inStep, true};
    ioTouch.end += inStep;
    ioTouch.open = false;
}
}  // namespace

AutomationRecording::AutomationRecording() : mNextLength(kFirstLength), mReading(new Block(0)) {
    mWriting = mReading.get();
}

AutomationRecording::~AutomationRecording() {
    Reset();
}

void AutomationRecording::Reset() {
    const std::lock_guard lock(mPassMutex);
    delete mSpare.exchange(nullptr);
    while (Block* next = mReading->next.load()) mReading.reset(next);
    mReading = std::make_unique<Block>(0);
    mRead = 0;
    mPass = {};
    mNextLength = kFirstLength;
    mWriting = mReading.get();
    mPassHasEvents = mTouchOpen = false;
    mRun.reset();
}

void AutomationRecording::EnsureRoom() {
    if (mSpare.load()) return;
    const std::size_t length = mNextLength;
    mNextLength = std::min(4 * length, kLongestLength);
    auto spare = std::make_unique<Block>(length);
    Block* none = nullptr;
    if (mSpare.compare_exchange_strong(none, spare.get())) spare.release();
}

// ---- Render side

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
    if (mRun && mRunGrew) Append(*mRun);
    mRun.reset();
}

void AutomationRecording::AddValue(float inValue, std::int64_t inPosition) {
    mTouchOpen = true;
    if (mRun && mRun->kind == Kind::kValue && mRun->value == inValue) {
        mRun->position = inPosition;
        mRunGrew = true;
        return;
    }
    CloseRun();
    mRun = Event{inPosition, inValue, Kind::kValue};
    mRunGrew = false;
    Append(*mRun);
}

void AutomationRecording::AddGlide(float inWeight, std::int64_t inPosition) {
    if (!mTouchOpen) return;
    if (!mRun || mRun->kind != Kind::kGlide) CloseRun();
    mRun = Event{inPosition, inWeight, Kind::kGlide};
    mRunGrew = true;
}

void AutomationRecording::EndTouch(std::int64_t inPosition) {
    if (!std::exchange(mTouchOpen, false)) return;
    CloseRun();
    Append({inPosition, 0.0f, Kind::kTouchEnd});
}

bool AutomationRecording::EndPass(std::int64_t inStep) {
    CloseRun();
    mTouchOpen = false;
    if (!mPassHasEvents) return false;
    Append({inStep, 0.0f, Kind::kPassEnd});
    mPassHasEvents = false;
    return true;
}

// ---- Control side

const AutomationRecording::Event* AutomationRecording::ReadEvent() {
    while (true) {
        Block* next = mReading->next.load(std::memory_order_acquire);  // before the count: a block with a next is full
        if (mRead < mReading->count.load(std::memory_order_acquire)) return &mReading->events[mRead++];
        if (!next) return nullptr;
        mReading.reset(next);
        mRead = 0;
    }
}

std::optional<AutomationRecording::Pass> AutomationRecording::TakeEndedPass(const vtc::KeyframeContainer& inEnvelope) {
    while (const Event* event = ReadEvent()) {
        if (event->kind != Kind::kPassEnd) {
            AddToPass(*event, inEnvelope);
            continue;
        }
        EnsureRoom();  // a control that is held through a loop fills it without a change by the user
        mPass.step = event->position;
        for (Touch& touch : mPass.touches) PutInOrder(touch, mPass.step);
        return std::exchange(mPass, {});
    }
    return std::nullopt;
}

void AutomationRecording::AddToPass(const Event& inEvent, const vtc::KeyframeContainer& inEnvelope) {
    Touch* touch = mPass.touches.empty() || !mPass.touches.back().open ? nullptr : &mPass.touches.back();
    if (!touch) {
        if (inEvent.kind != Kind::kValue) return;
        touch = &mPass.touches.emplace_back();
        touch->end = inEvent.position;
    }
    touch->end = std::max(touch->end, inEvent.position);
    if (inEvent.kind == Kind::kValue) {
        touch->points.push_back({inEvent.value, inEvent.position, true});
    } else if (inEvent.kind == Kind::kTouchEnd) {
        touch->open = false;
    } else {
        Point& last = touch->points.back();
        last.hold = false;
        const Point from = last;
        const std::int64_t length = inEvent.position - from.position;
        const std::int64_t step = std::clamp<std::int64_t>(length / kFewestGlideParts, 1, kLongestGlidePart);
        for (std::int64_t position = from.position + step; position <= inEvent.position; position += step) {
            const float passed = static_cast<float>(position - from.position) / static_cast<float>(length);
            const float weight = 1.0f - (1.0f - inEvent.value) * passed;
            touch->points.push_back({weight * from.value + (1.0f - weight) * inEnvelope.GetValue(position), position});
        }
    }
}

}  // namespace vtb
