#include "MixingEngine/AudioParameter.h"
#include "core/ThreadUtils.h"

#include <algorithm>
#include <cmath>

namespace vtb {

using vtc::KeyframeList;

namespace {

constexpr float kOnTheLine = 0.01f;         // how far a point may lie from a straight line and still be left out
constexpr float kUsualHoldSeconds = 0.03f;  // between the end of a value and the next one, without interval thinning

std::int64_t GetMinimumGap(std::uint32_t inMilliseconds, std::uint32_t inSampleRate) {
    return static_cast<std::int64_t>(static_cast<float>(inMilliseconds) * 0.001f * static_cast<float>(inSampleRate));
}

/// Appends in ascending order; a later value at the same position replaces the earlier one.
void AddPoint(KeyframeList& ioPoints, float inValue, std::int64_t inPosition) {
    if (!ioPoints.empty() && ioPoints.back().position >= inPosition)
        ioPoints.back().value = inValue;
    else
        ioPoints.push_back({inValue, inPosition});
}

/// Turns recorded values into steps: each value holds until shortly before the next one.
KeyframeList BuildSteps(const std::vector<AutomationRecording::Point>& inRecorded, float inStartValue,
                        std::int64_t inStart, std::int64_t inHoldGap) {
    KeyframeList points;
    float value = inStartValue;
    std::int64_t last = inStart;
    const auto holdUntil = [&](std::int64_t inPosition) {
        const std::int64_t position = inPosition - inHoldGap;
        if (position > last && position >= 0) AddPoint(points, value, position);
    };
    for (const AutomationRecording::Point& point : inRecorded) {
        if (point.value == value) continue;
        holdUntil(point.position);
        AddPoint(points, point.value, point.position);
        value = point.value;
        last = point.position;
    }
    if (!inRecorded.empty()) holdUntil(inRecorded.back().position);
    return points;
}

/// Drops points near the straight line between the last kept one and the next; corners of level stretches stay.
KeyframeList ThinLinearPoints(const KeyframeList& inPoints) {
    if (inPoints.size() <= 2) return inPoints;
    KeyframeList kept = {inPoints.front()};
    for (std::size_t i = 1; i + 1 < inPoints.size(); ++i) {
        const auto &anchor = kept.back(), &point = inPoints[i], &next = inPoints[i + 1];
        const float part =
            static_cast<float>(point.position - anchor.position) / static_cast<float>(next.position - anchor.position);
        const float line = anchor.value + (next.value - anchor.value) * part;
        const bool isCorner = (point.value == anchor.value) != (point.value == next.value);
        if (std::fabs(line - point.value) > kOnTheLine || isCorner) kept.push_back(point);
    }
    kept.push_back(inPoints.back());
    return kept;
}

KeyframeList ThinByInterval(const KeyframeList& inPoints, std::int64_t inMinimumGap) {
    if (inPoints.size() <= 1) return inPoints;
    KeyframeList kept = {inPoints.front()};
    for (std::size_t i = 1; i < inPoints.size(); ++i)
        if (i + 1 == inPoints.size() || inPoints[i].position - kept.back().position > inMinimumGap)
            kept.push_back(inPoints[i]);
    return kept;
}

}  // namespace

// The start of a pass is not needed: the recording holds nothing from before it.
void AudioParameter::CommitRecordedKeyframes(const std::int64_t&, const std::int64_t&, std::uint32_t inSampleRate) {
    const bool wasStarted = mStarted.exchange(false);
    if (wasStarted && inSampleRate != 0 && IsWriteMode() && CanBeWritten() && IsRecordedState())
        mRecording.EndPass(mRender.value);
    MergeEndedPasses();
    mRecording.Release();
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
    std::lock_guard lock(mMergeMutex);
    bool changed = false;
    for (const AutomationRecording::Pass& pass : mRecording.TakeEndedPasses()) {
        if (!ChangesAnything(pass)) continue;
        for (const AutomationRecording::Touch& touch : pass.touches) MergeTouch(touch, pass.endValue);
        changed = true;
    }
    if (!changed) return;
    std::int64_t first = 0;
    float firstValue = 0.0f;
    if (mKeyframes->GetFirstKeyframe(&first, &firstValue) && first > 0)
        mKeyframes->InsertKeyframe(0, firstValue, false, false);  // a written envelope begins at 0
    ThreadUtils::CallFunctionOnUIThread([keyframes = mKeyframes] { keyframes->SendKeyframesChangedSignal(true); });
}

// A control that only ever had its default value leaves an empty envelope empty.
bool AudioParameter::ChangesAnything(const AutomationRecording::Pass& inPass) const {
    if (!mKeyframes->IsEmpty()) return true;
    const float defaultValue = mKeyframes->GetDefaultValue();
    for (const AutomationRecording::Touch& touch : inPass.touches)
        for (const AutomationRecording::Point& point : touch.points)
            if (point.value != defaultValue) return true;
    return false;
}

// Cuts the touched stretch out of the envelope, with a block on either side, and joins the recorded values to the rest.
void AudioParameter::MergeTouch(const AutomationRecording::Touch& inTouch, float inValueAtPassEnd) {
    if (inTouch.points.empty()) return;
    const std::int64_t start = std::max<std::int64_t>(0, inTouch.start - mBlockSize);
    const std::int64_t end = inTouch.end + mBlockSize;
    const float startValue = mKeyframes->GetValue(start);
    std::int64_t lastKeyframe = 0;
    const bool goesOn = mKeyframes->GetLastKeyframe(&lastKeyframe, nullptr) && lastKeyframe >= end;
    const float endValue = inTouch.open && !goesOn ? inValueAtPassEnd : mKeyframes->GetValue(end);

    const std::int64_t minimumGap = GetMinimumGap(mMinimumTimeInterval, mSampleRate);
    const std::int64_t holdGap = mMinimumTimeIntervalThinning
                                     ? minimumGap + 1
                                     : static_cast<std::int64_t>(static_cast<float>(mSampleRate) * kUsualHoldSeconds);
    KeyframeList points = BuildSteps(inTouch.points, startValue, start, holdGap);
    if (mLinearPointThinning) points = ThinLinearPoints(points);
    if (mMinimumTimeIntervalThinning) points = ThinByInterval(points, minimumGap);

    KeyframeList keyframes = {{startValue, start}};
    for (const auto& point : points) AddPoint(keyframes, point.value, point.position);
    const bool meetsEnd = endValue == inTouch.points.back().value;
    if (!meetsEnd) AddPoint(keyframes, endValue, end);
    mKeyframes->ReplaceKeyframes(start, meetsEnd ? end : end + 1, keyframes);
}

}  // namespace vtb
