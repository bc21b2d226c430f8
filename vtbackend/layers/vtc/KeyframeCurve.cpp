#include "vtbackend/layers/vtc/Keyframes.h"

#include <algorithm>

namespace vtc {

namespace {

/// From a position to a later one. They may come from a file, and lie further apart than a signed number tells.
double GetDistance(std::int64_t inFrom, std::int64_t inTo) {
    return static_cast<double>(static_cast<std::uint64_t>(inTo) - static_cast<std::uint64_t>(inFrom));
}

}  // namespace

KeyframeCurve::KeyframeCurve(KeyframeList inKeyframes, bool inSmooth) : mKeyframes(std::move(inKeyframes)) {
    if (inSmooth) ComputeSlopes();
}

// Slopes of a cubic that never leaves the range between two neighbours: their harmonic mean where the line goes on in
// the same direction, level at a turning point, at the ends and at a step.
void KeyframeCurve::ComputeSlopes() {
    mSlopes.assign(mKeyframes.size(), 0.0);
    for (std::size_t i = 1; i + 1 < mKeyframes.size(); ++i) {
        const auto &before = mKeyframes[i - 1], &here = mKeyframes[i], &after = mKeyframes[i + 1];
        if (before.hold || here.hold) continue;
        const double left = (double{here.value} - before.value) / GetDistance(before.position, here.position);
        const double right = (double{after.value} - here.value) / GetDistance(here.position, after.position);
        if (left * right > 0.0) mSlopes[i] = 2.0 * left * right / (left + right);
    }
}

float KeyframeCurve::GetValue(std::int64_t inPosition) const {
    const auto right = std::upper_bound(mKeyframes.begin(), mKeyframes.end(), KeyframeBase<float>{0.0f, inPosition});
    if (right == mKeyframes.begin()) return mKeyframes.front().value;
    if (right == mKeyframes.end()) return mKeyframes.back().value;
    return Interpolate(static_cast<std::size_t>(right - mKeyframes.begin()) - 1, inPosition);
}

float KeyframeCurve::Interpolate(std::size_t inLeft, std::int64_t inPosition) const {
    const auto &left = mKeyframes[inLeft], &right = mKeyframes[inLeft + 1];
    if (left.hold) return left.value;
    const double length = GetDistance(left.position, right.position);
    const double t = GetDistance(left.position, inPosition) / length;
    const double difference = double{right.value} - left.value;
    if (mSlopes.empty()) return static_cast<float>(left.value + difference * t);

    const double rise = t * t * (3.0 - 2.0 * t);
    const double bend = length * t * (1.0 - t) * (mSlopes[inLeft] * (1.0 - t) - mSlopes[inLeft + 1] * t);
    return static_cast<float>(left.value + difference * rise + bend);
}

}  // namespace vtc
