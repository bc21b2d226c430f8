#include "vtbackend/MixingEngine/automation/AudioParameter.h"
#include "vtbackend/core/ThreadUtils.h"

#include <algorithm>
#include <limits>
#include <optional>

namespace vtb {

using vtc::KeyframeList;

namespace {

constexpr double kOnTheLine = 0.01;  // how far a point may lie from a straight line and still be left out
constexpr double kAnySlope = std::numeric_limits<double>::infinity();
constexpr float kUsualHoldSeconds = 0.03f;  // between the end of a value and the next one, without interval thinning

/// Turns the recorded values of one touch into few keyframes, one after the other, without lists in between: a ride of
/// ten minutes has 50,000 of them.
///
/// Values become steps, each of which holds until shortly before the next one. Points that a straight line between the
/// others passes closely are left out, then those that follow the one before too soon and do not last.
class KeyframeWriter {
public:
    struct Thinning {
        bool linear;
        bool interval;
        std::int64_t minimumGap;
        std::int64_t holdGap;
    };

    KeyframeWriter(const Thinning& inThinning, float inStartValue, std::int64_t inStart, std::int64_t inEnd,
                   std::size_t inPointCount)
        : mThinning(inThinning), mValue(inStartValue), mLastChange(inStart) {
        const auto intervals = static_cast<std::size_t>((inEnd - inStart) / (inThinning.minimumGap + 1));
        mKeyframes.reserve(std::min(2 * inPointCount, intervals) + kEnds);
        mKeyframes.push_back({inStartValue, inStart});
    }

    void AddValue(float inValue, std::int64_t inPosition) {
        if (inValue == mValue) return;
        HoldUntil(inPosition);
        AddPoint(inValue, inPosition);
        mValue = inValue;
        mLastChange = inPosition;
    }

    KeyframeList Finish(std::int64_t inLastPosition) {
        HoldUntil(inLastPosition);
        if (mNewest) ThinByLine(*mNewest);
        if (mCandidate) ThinByInterval(*mCandidate);
        if (mSkipped) Keep(*mSkipped);
        return std::move(mKeyframes);
    }

private:
    using Point = vtc::KeyframeBase<float>;
    static constexpr std::size_t kEnds = 4;  // beside the points that the thinning lets through

    void HoldUntil(std::int64_t inPosition) {
        const std::int64_t position = inPosition - mThinning.holdGap;
        if (position > mLastChange && position >= 0) AddPoint(mValue, position);
    }

    // A later value at the same position, or before it, replaces the earlier one.
    void AddPoint(float inValue, std::int64_t inPosition) {
        if (mNewest && mNewest->position < inPosition) ThinByLine(*mNewest);
        mNewest = Point{inValue, std::max(inPosition, (mNewest ? *mNewest : mKeyframes.front()).position)};
    }

    // The corners of level stretches lie on the line, but are needed.
    void ThinByLine(const Point& inNext) {
        if (!mThinning.linear || !mAnchor) {
            mAnchor = inNext;
            return ThinByInterval(inNext);
        }
        if (mCandidate) {
            NarrowSlopes(*mCandidate);
            const double slope = GetSlope(inNext);
            const bool isCorner = (mCandidate->value == mAnchor->value) != (mCandidate->value == inNext.value);
            if (slope < mLowestSlope || slope > mHighestSlope || isCorner) {
                mAnchor = mCandidate;
                mLowestSlope = -kAnySlope;
                mHighestSlope = kAnySlope;
                ThinByInterval(*mCandidate);
            }
        }
        mCandidate = inNext;
    }

    double GetSlope(const Point& inPoint) const {
        return (double{inPoint.value} - mAnchor->value) / static_cast<double>(inPoint.position - mAnchor->position);
    }
    void NarrowSlopes(const Point& inPoint) {
        const double slope = GetSlope(inPoint);
        const double reach = kOnTheLine / static_cast<double>(inPoint.position - mAnchor->position);
        mLowestSlope = std::max(mLowestSlope, slope - reach);
        mHighestSlope = std::min(mHighestSlope, slope + reach);
    }

    void ThinByInterval(const Point& inPoint) {
        // A value that lasts is needed, however soon it came: without it a long line would lead past it.
        if (mSkipped && inPoint.position - mSkipped->position > mThinning.minimumGap) Keep(*mSkipped);
        mSkipped.reset();
        if (!mThinning.interval || !mHasPoints || inPoint.position - mKeyframes.back().position > mThinning.minimumGap)
            Keep(inPoint);
        else
            mSkipped = inPoint;
    }

    void Keep(const Point& inPoint) {
        mHasPoints = true;
        if (mKeyframes.back().position == inPoint.position)
            mKeyframes.back().value = inPoint.value;
        else
            mKeyframes.push_back(inPoint);
    }

    const Thinning mThinning;
    float mValue;
    std::int64_t mLastChange;
    std::optional<Point> mNewest;  // its value may still be replaced
    std::optional<Point> mAnchor;  // the last point that stayed on the line's account
    // Of the lines from there that pass every point left out since: a slow ride strays from one little by little.
    double mLowestSlope = -kAnySlope, mHighestSlope = kAnySlope;
    std::optional<Point> mCandidate;  // stays or goes when the next one is known
    std::optional<Point> mSkipped;    // stays if it lasts, or is the last
    bool mHasPoints = false;          // beside the start
    KeyframeList mKeyframes;
};

KeyframeWriter::Thinning MakeThinning(bool inLinear, bool inInterval, std::uint32_t inMilliseconds,
                                      std::uint32_t inSampleRate) {
    const float rate = static_cast<float>(inSampleRate);
    const auto minimumGap = static_cast<std::int64_t>(static_cast<float>(inMilliseconds) * 0.001f * rate);
    return {inLinear, inInterval, minimumGap,
            inInterval ? minimumGap + 1 : static_cast<std::int64_t>(rate * kUsualHoldSeconds)};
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
    if (!MergeIntoEnvelope()) return;
    ThreadUtils::CallFunctionOnUIThread([keyframes = mKeyframes] { keyframes->SendKeyframesChangedSignal(true); });
}

bool AudioParameter::MergeIntoEnvelope() {
    std::lock_guard lock(mMergeMutex);
    bool changed = false;
    for (const AutomationRecording::Pass& pass : mRecording.TakeEndedPasses()) {
        if (!ChangesAnything(pass)) continue;
        for (const AutomationRecording::Touch& touch : pass.touches) MergeTouch(touch, pass.endValue);
        changed = true;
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
    bool changes = false;
    for (const AutomationRecording::Touch& touch : inPass.touches)
        touch.ForEachPoint([&](float inValue, std::int64_t) { changes |= inValue != defaultValue; });
    return changes;
}

// Cuts the touched stretch out of the envelope, with a block on either side, and joins the recorded values to the rest.
void AudioParameter::MergeTouch(const AutomationRecording::Touch& inTouch, float inValueAtPassEnd) {
    if (inTouch.pointCount == 0) return;
    const std::int64_t start = std::max<std::int64_t>(0, inTouch.start - mBlockSize);
    const std::int64_t end = inTouch.end + mBlockSize;
    const float startValue = mKeyframes->GetValue(start);
    std::int64_t lastKeyframe = 0;
    const bool goesOn = mKeyframes->GetLastKeyframe(&lastKeyframe, nullptr) && lastKeyframe >= end;
    const float endValue = inTouch.open && !goesOn ? inValueAtPassEnd : mKeyframes->GetValue(end);
    vtc::KeyframeBase<float> before;
    const bool isHeld = goesOn && mKeyframes->GetPrevKeyframe(end + 1, before) && before.hold;

    KeyframeWriter writer(
        MakeThinning(mLinearPointThinning, mMinimumTimeIntervalThinning, mMinimumTimeInterval, mSampleRate), startValue,
        start, end, inTouch.pointCount);
    std::int64_t lastPosition = start;
    inTouch.ForEachPoint([&](float inValue, std::int64_t inPosition) {
        writer.AddValue(inValue, inPosition);
        lastPosition = inPosition;
    });
    KeyframeList keyframes = writer.Finish(lastPosition);
    const bool meetsEnd = endValue == inTouch.lastValue && !isHeld;
    if (!meetsEnd) keyframes.push_back({endValue, end, isHeld});
    mKeyframes->ReplaceKeyframes(start, meetsEnd ? end : end + 1, std::move(keyframes));
}

}  // namespace vtb
