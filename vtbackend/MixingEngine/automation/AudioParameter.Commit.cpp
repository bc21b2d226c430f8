#include "vtbackend/MixingEngine/automation/AudioParameter.h"

#include "vtbackend/core/ThreadUtils.h"
#include "vtbackend/layers/vidavad/Step.h"

#include <algorithm>
#include <limits>
#include <utility>

namespace vtb {

using vtc::KeyframeList;

namespace {

using Point = AutomationRecording::Point;

constexpr double kOnTheLine = 0.01;  // how far a point may lie from a straight line and still be left out
constexpr double kAnySlope = std::numeric_limits<double>::infinity();
constexpr float kUsualHoldSeconds = 0.03f;  // between the end of a value and the next one, without interval thinning

/// Turns recorded values into steps: each value holds until shortly before the next one, or until the control began to
/// glide. Of several points at one position, or behind it, the last value counts.
KeyframeList MakeSteps(const AutomationRecording::Touch& inTouch, float inStartValue, std::int64_t inStart,
                       std::int64_t inHoldGap) {
    KeyframeList steps;
    steps.reserve(2 * inTouch.points.size() + 1);
    const auto add = [&](float inValue, std::int64_t inPosition) {
        if (steps.empty())
            steps.push_back({inValue, std::max(inPosition, inStart)});
        else if (inPosition <= steps.back().position)
            steps.back().value = inValue;
        else
            steps.push_back({inValue, inPosition});
    };
    float value = inStartValue;
    std::int64_t lastChange = inStart;
    const auto holdUntil = [&](std::int64_t inPosition) {
        if (inPosition > lastChange && inPosition >= 0) add(value, inPosition);
    };
    const Point* previous = nullptr;
    for (const Point& point : inTouch.points) {
        const Point* const from = std::exchange(previous, &point);
        if (point.value == value) continue;
        const std::int64_t position = std::max<std::int64_t>(point.position, 0);
        holdUntil(from && !from->hold ? from->position : position - inHoldGap);
        add(point.value, position);
        value = point.value;
        lastChange = position;
    }
    holdUntil(previous->position);
    return steps;
}

/// Leaves out what a straight line between the others passes closely. The corners of level stretches lie on the line
/// too, but are needed.
void ThinByLine(KeyframeList& ioPoints) {
    if (ioPoints.size() < 3) return;
    std::size_t kept = 1;
    // Of the lines from the last kept point that pass every one left out since: a slow ride strays from one little by
    // little.
    double lowestSlope = -kAnySlope, highestSlope = kAnySlope;
    for (std::size_t i = 1; i + 1 < ioPoints.size(); ++i) {
        const Point anchor = ioPoints[kept - 1], point = ioPoints[i], next = ioPoints[i + 1];
        const auto getSlope = [&](const Point& inPoint) {
            return (double{inPoint.value} - anchor.value) / static_cast<double>(inPoint.position - anchor.position);
        };
        const double reach = kOnTheLine / static_cast<double>(point.position - anchor.position);
        lowestSlope = std::max(lowestSlope, getSlope(point) - reach);
        highestSlope = std::min(highestSlope, getSlope(point) + reach);
        const double slope = getSlope(next);
        const bool isCorner = (point.value == anchor.value) != (point.value == next.value);
        if (slope >= lowestSlope && slope <= highestSlope && !isCorner) continue;
        ioPoints[kept++] = point;
        lowestSlope = -kAnySlope;
        highestSlope = kAnySlope;
    }
    ioPoints[kept++] = ioPoints.back();
    ioPoints.resize(kept);
}

/// Leaves out what follows the point before too soon and does not last.
void ThinByInterval(KeyframeList& ioPoints, std::int64_t inMinimumGap) {
    std::size_t kept = 0;
    for (std::size_t i = 0; i < ioPoints.size(); ++i) {
        const std::int64_t position = ioPoints[i].position;
        const bool comesSoon = kept != 0 && position - ioPoints[kept - 1].position <= inMinimumGap;
        const bool lasts = i + 1 == ioPoints.size() || ioPoints[i + 1].position - position > inMinimumGap;
        if (lasts || !comesSoon) ioPoints[kept++] = ioPoints[i];
    }
    ioPoints.resize(kept);
}

}  // namespace

// The start of a pass is not needed: the recording holds nothing from before it.
void AudioParameter::CommitRecordedKeyframes(const std::int64_t&, const std::int64_t&, std::uint32_t inSampleRate) {
    const bool wasStarted = mStarted.exchange(false);
    AutomationRecording* recording = mRecording;
    if (!recording) return;
    if (wasStarted && inSampleRate != 0) recording->EndPass(mStep);
    MergeEndedPasses();
    recording->Reset();
    // Set behind the last block, or while the component was frozen: nobody has recorded it.
    if (IsStateForWrite() && !mRender.IsUntouched() && mKeyframes->IsEmpty())
        mKeyframes->SetDefaultValue(mRender.value);
}

std::unique_ptr<vtc::KeyframeSet> AudioParameter::DetachPreviousKeyframes() {
    if (!mPreviousKeyframes) return nullptr;
    auto keyframes = std::make_unique<vtc::KeyframeSet>();
    if (const auto& curve = mPreviousKeyframes->GetCurve())
        keyframes->insert(curve->GetKeyframes().begin(), curve->GetKeyframes().end());
    mPreviousKeyframes.reset();
    return keyframes;
}

void AudioParameter::MergeEndedPasses() {
    if (!MergeIntoEnvelope()) return;
    vidavad::threads::Step::Behind([keyframes = mKeyframes] {
        ThreadUtils::CallFunctionOnUIThread([keyframes] { keyframes->SendKeyframesChangedSignal(true); });
    });
}

bool AudioParameter::MergeIntoEnvelope() {
    AutomationRecording* recording = mRecording;
    if (!recording) return false;
    const auto lock = recording->LockPasses();
    bool changed = false;
    while (const auto pass = recording->TakeEndedPass(*mKeyframes)) {
        if (!CanBeWritten() || !ChangesAnything(*pass)) continue;
        for (const AutomationRecording::Touch& touch : pass->touches) changed |= MergeTouch(touch, pass->step);
    }
    if (!changed) return false;
    std::int64_t first = 0;
    float firstValue = 0.0f;
    if (mKeyframes->GetFirstKeyframe(&first, &firstValue) && first > 0)
        mKeyframes->InsertKeyframe(0, firstValue, false, false);  // a written envelope begins at 0
    return true;
}

// A control that only ever had its default value leaves an empty envelope empty.
bool AudioParameter::ChangesAnything(const AutomationRecording::Pass& inPass) const {
    if (!mKeyframes->IsEmpty()) return true;
    const float defaultValue = mKeyframes->GetDefaultValue();
    return std::any_of(inPass.touches.begin(), inPass.touches.end(), [&](const auto& touch) {
        return std::any_of(touch.points.begin(), touch.points.end(),
                           [&](const Point& point) { return point.value != defaultValue; });
    });
}

// Cuts the touched stretch out of the envelope, from the update before it to the one behind it, and joins the recorded
// values to the rest.
bool AudioParameter::MergeTouch(const AutomationRecording::Touch& inTouch, std::int64_t inStep) {
    // What ended before the audio began was never heard; its last block reaches up to its end.
    if (inTouch.end < 0 || (inTouch.end == 0 && !inTouch.open)) return false;
    const std::int64_t start = std::max<std::int64_t>(0, inTouch.points.front().position - inStep);
    const std::int64_t end = inTouch.open ? inTouch.end + inStep : inTouch.end;
    if (start == end) return false;  // playback jumped as it began, and nothing of it was heard
    const float startValue = mKeyframes->GetValue(start);
    const float endValue = mKeyframes->GetValue(end);
    vtc::KeyframeBase<float> before;
    const bool isHeld = mKeyframes->GetPrevKeyframe(end + 1, before) && before.hold;

    const float rate = static_cast<float>(mSampleRate);
    const auto minimumGap = static_cast<std::int64_t>(static_cast<float>(mMinimumTimeInterval) * 0.001f * rate);
    KeyframeList keyframes =
        MakeSteps(inTouch, startValue, start,
                  mMinimumTimeIntervalThinning ? minimumGap + 1 : static_cast<std::int64_t>(rate * kUsualHoldSeconds));
    if (mLinearPointThinning) ThinByLine(keyframes);
    if (mMinimumTimeIntervalThinning) ThinByInterval(keyframes, minimumGap);

    if (keyframes.empty() || keyframes.front().position != start)
        keyframes.insert(keyframes.begin(), {startValue, start});
    const bool meetsEnd = endValue == inTouch.points.back().value && !isHeld;
    if (!meetsEnd) keyframes.push_back({endValue, end, isHeld});
    mKeyframes->ReplaceKeyframes(start, meetsEnd ? end : end + 1, std::move(keyframes));
    return true;
}

}  // namespace vtb
