/*
 * Turns a source's angle and radius into the volumes of six speakers. The angle is brought into
 * one turn; a source on the circle is placed as a point, any other as an arc whose width comes
 * from the radius. Both end in PanBetweenSpeakerPair, which uses the process-wide pan law, so
 * results follow its current setting. GetSpeakerVolumesForMono then scales the total power to 1
 * and applies the centre level. Separate helpers map speakers to the channels of a format and give
 * the levels for folding 5.1 down to mono or stereo.
 */
#include "vtbackend/MixingEngine/outputs/SpeakerLayout.h"

#include "vtbackend/layers/zodedezezuriz/Speakers.h"
#include "vtbackend/MixingEngine/outputs/PanLaw.h"

#include <algorithm>
#include <cmath>
#include <iterator>
#include <numbers>

namespace vtb {

using zodedezezuriz::AudioChannelLabel;

namespace {

// Degrees in speaker order: left, right, centre, LFE, left surround, right surround. The 0 of the
// LFE is no position: it is absent from kRing and gets no volume from panning. The other angles
// appear again in kRing, so change both together.
constexpr std::array<float, kSpeakerCount> kAngles{60.0f, 120.0f, 90.0f, 0.0f, 340.0f, 200.0f};

constexpr double kTolerance = 0.0001;
constexpr double kFullCircle = 360.0;

struct RingEntry {
    double angle;
    int speaker;
};
/// The circle unrolled, with as much again on both sides as the arc of a source can reach.
constexpr std::array<RingEntry, 12> kRing{{{-240.0, kRightSpeaker},
                                           {-160.0, kRightSurroundSpeaker},
                                           {-20.0, kLeftSurroundSpeaker},
                                           {60.0, kLeftSpeaker},
                                           {90.0, kCenterSpeaker},
                                           {120.0, kRightSpeaker},
                                           {200.0, kRightSurroundSpeaker},
                                           {340.0, kLeftSurroundSpeaker},
                                           {420.0, kLeftSpeaker},
                                           {450.0, kCenterSpeaker},
                                           {480.0, kRightSpeaker},
                                           {560.0, kRightSurroundSpeaker}}};
using RingPosition = decltype(kRing)::const_iterator;
using Volumes = std::array<double, kSpeakerCount>;

double& VolumeOf(Volumes& ioVolumes, const RingEntry& inEntry) {
    return ioVolumes[static_cast<std::size_t>(inEntry.speaker)];
}

// Accepts a fixed or a relative tolerance, whichever is wider: around 340 degrees anything within
// 0.034 counts as equal.
bool IsEqual(double inA, double inB, double inScale) {
    const double difference = std::fabs(inA - inB);
    return difference <= kTolerance || difference < kTolerance * inScale;
}
bool IsSameAngle(double inA, double inB) {
    return IsEqual(inA, inB, std::max(std::fabs(inA), std::fabs(inB)));
}

// Callers step back from the result without a check. That holds because angles lie within 0 to 360
// and an arc reaches at most 180 to either side, so searches stay between -180 and 540, inside the
// ring's ends.
RingPosition FindFirstAtOrBehind(double inAngle) {
    return std::find_if(kRing.begin(), kRing.end(), [=](const RingEntry& inEntry) { return inEntry.angle >= inAngle; });
}

void PanBetweenSpeakerPair(const RingEntry& inFrom, const RingEntry& inTo, double inAngle, double inWeight,
                           Volumes& ioVolumes) {
    constexpr double kFullPan = 100.0;
    // Maps the way between the speakers to a pan from -100 to 100: 75 degrees between 60 and 90
    // gives 0.
    double pan = (inAngle - inFrom.angle) / (inTo.angle - inFrom.angle) * 2.0 * kFullPan - kFullPan;
    // Snapping to the ends keeps rounding from leaving a faint signal on the other speaker.
    for (const double end : {-kFullPan, kFullPan})
        if (IsEqual(pan, end, std::max(kFullPan, std::fabs(pan)))) pan = end;
    double from = 0.0, to = 0.0;
    PanVolToLeftRight(pan, 0.0, &from, &to);
    const double scaling = GetPanLawVolumeScaling() * inWeight;
    // Adds instead of assigning, since neighbouring pairs of an arc share a speaker.
    VolumeOf(ioVolumes, inFrom) += from * scaling;
    VolumeOf(ioVolumes, inTo) += to * scaling;
}

/// A source without width: on a speaker, or between two.
void PlacePoint(double inAngle, Volumes& ioVolumes) {
    // Both neighbours are tested because an angle slightly past a speaker has it behind: 60.001
    // finds 90 as next and 60 as previous.
    const RingPosition next = FindFirstAtOrBehind(inAngle), previous = std::prev(next);
    for (const RingPosition speaker : {next, previous})
        if (IsSameAngle(speaker->angle, inAngle)) {
            VolumeOf(ioVolumes, *speaker) = 1.0;
            return;
        }
    PanBetweenSpeakerPair(*previous, *next, inAngle, 1.0, ioVolumes);
}

/// A source that covers an arc: every pair of neighbours gets the share that lies between them, however small: near the
/// circle the whole arc is.
void PlaceArc(double inAngle, double inWidth, Volumes& ioVolumes) {
    const double low = inAngle - inWidth / 2.0, high = inAngle + inWidth / 2.0;
    const RingPosition first = std::prev(FindFirstAtOrBehind(low)), last = FindFirstAtOrBehind(high);
    // An arc within one pair is panned by its middle. A width of 0 always ends here, so the
    // division by the width below is never reached with it.
    if (std::next(first) == last) return PanBetweenSpeakerPair(*first, *last, inAngle, 1.0, ioVolumes);
    // An arc of 120 degrees around 90 runs from 30 to 150 and is cut at 60, 90 and 120. Each of
    // the four pieces has weight 30 / 120 = 0.25 and is panned by its own middle: 45, 75, 105 and
    // 135.
    for (RingPosition from = first; from != last; ++from) {
        const RingPosition to = std::next(from);
        const double start = std::max(low, from->angle), end = std::min(high, to->angle);
        if (start < end) PanBetweenSpeakerPair(*from, *to, (start + end) / 2.0, (end - start) / inWidth, ioVolumes);
    }
}

void CalculateSpeakerVolumes(float inAngleInRadians, float inRadius, Volumes& outVolumes) {
    double angle = std::fmod(inAngleInRadians * 180.0 / std::numbers::pi_v<float>, kFullCircle);
    // fmod keeps the sign, so -90 degrees becomes 270 only here.
    if (angle < 0.0) angle += kFullCircle;
    outVolumes.fill(0.0);
    // An infinite or NaN angle leaves all volumes at 0, as no place on the ring would match it.
    if (!std::isfinite(angle)) return;
    // A radius above 1 is treated as an arc of width 0, which is panned between its two neighbours
    // like a point.
    if (inRadius == 1.0f)
        PlacePoint(angle, outVolumes);
    else
        PlaceArc(angle, inRadius < 1.0f ? GetSoundField(inRadius) : 0.0, outVolumes);
}

/// Lowers the centre speaker and gives its power to the speakers beside it.
void RedistributeCenterLevel(double inLevel, Volumes& ioVolumes) {
    const double before = ioVolumes[kCenterSpeaker];
    ioVolumes[kCenterSpeaker] = inLevel * before;
    // Works on powers, so the total stays the same. A centre of 1 lowered to 0.25 frees 1 - 0.0625
    // = 0.9375, and a silent neighbour rises to sqrt(0.46875) = 0.685. With a level above 1 the
    // neighbours give up power instead, down to 0 at the least.
    const double removed = before * before - ioVolumes[kCenterSpeaker] * ioVolumes[kCenterSpeaker];
    for (const int neighbour : {kLeftSpeaker, kRightSpeaker}) {
        double& volume = ioVolumes[static_cast<std::size_t>(neighbour)];
        volume = std::sqrt(std::max(0.0, volume * volume + removed / 2.0));
    }
}

}  // namespace

// Gives the channel index of each speaker, in speaker order, or nothing at all if a single one is
// missing.
std::optional<SpeakerChannels> FindSpeakerChannels(const zodedezezuriz::AudioFormat& inFormat) {
    SpeakerChannels channels{};
    for (int speaker = 0; speaker < kSpeakerCount; ++speaker) {
        const auto channel = FindSpeaker(inFormat.GetChannelLayout(), GetSpeakerLabelByIndex(speaker));
        if (!channel) return {};
        channels[static_cast<std::size_t>(speaker)] = *channel;
    }
    return channels;
}

std::optional<std::vector<std::vector<float>>> Fold51(const zodedezezuriz::AudioFormat& inFormat, bool inIntoMono) {
    constexpr float kFront = 0.39129114f, kCenter = 0.26884377f, kLowFrequency = 0.17741894f, kSurround = 0.17218685f;
    using Levels = std::array<float, kSpeakerCount>;
    // The mono row halves the left and right levels, so each of the three rows adds up to the same
    // total.
    constexpr Levels kMono{kFront / 2, kFront / 2, kCenter, kLowFrequency, kSurround / 2, kSurround / 2},
        kLeft{kFront, 0, kCenter, kLowFrequency, kSurround, 0}, kRight{0, kFront, kCenter, kLowFrequency, 0, kSurround};
    const auto speakers = FindSpeakerChannels(inFormat);
    // The rows have exactly six places, so a wider format that contains all the speakers is turned
    // down too.
    if (!speakers || inFormat.GetChannelCount() != kSpeakerCount) return {};
    std::vector<std::vector<float>> rows;
    for (const Levels& levels : inIntoMono ? std::vector{kMono} : std::vector{kLeft, kRight}) {
        std::vector<float>& row = rows.emplace_back(kSpeakerCount);
        // Levels are listed by speaker but a row is indexed by channel; the lookup lets the six
        // channels come in any order.
        for (std::size_t speaker = 0; speaker < kSpeakerCount; ++speaker) row[(*speakers)[speaker]] = levels[speaker];
    }
    return rows;
}

int GetSpeakerCount() {
    return kSpeakerCount;
}

float GetSpeakerAngleByIndex(int inIndex) {
    return inIndex >= 0 && inIndex < kSpeakerCount ? kAngles[static_cast<std::size_t>(inIndex)] : 0.0f;
}

AudioChannelLabel GetSpeakerLabelByIndex(int inIndex) {
    // Relies on the labels following one another from the left speaker on in the same order as the
    // speaker indices.
    return inIndex >= 0 && inIndex < kSpeakerCount
               ? static_cast<AudioChannelLabel>(zodedezezuriz::kAudioChannelLabel_Left + inIndex)
               : zodedezezuriz::kAudioChannelLabel_Discrete;
}

// The width in degrees that a source covers, shrinking from 360 at the listener to 0 at the
// speakers. It falls quickly at first: radius 0.5 leaves 360 * 0.5^e, about 55 degrees.
float GetSoundField(float inRadius) {
    if (inRadius >= 1.0f) return 0.0f;
    if (inRadius <= 0.0f) return static_cast<float>(kFullCircle);
    return static_cast<float>(kFullCircle * std::pow(1.0 - inRadius, std::numbers::e));
}

// Writes six floats in speaker order, whatever the channel order of the output. The LFE entry
// stays 0.
void GetSpeakerVolumesForMono(float inAngleInRadians, float inRadius, float inCenterLevel, float* outVolumes) {
    Volumes volumes;
    CalculateSpeakerVolumes(inAngleInRadians, inRadius, volumes);
    double power = 0.0;
    for (const double volume : volumes) power += volume * volume;
    // Scales the squares to a sum of 1, so the overall level of the pan law drops out: at a power
    // of -6 dB two equal volumes of 0.501 become 0.7071. All zeros, the result of an invalid
    // angle, stay as they are.
    if (power != 0.0)
        for (double& volume : volumes) volume *= std::sqrt(1.0 / power);
    // Comes after the scaling because it preserves total power; the other way round, the result
    // would not change the total either, but the freed power is reckoned from final volumes here.
    if (inCenterLevel != 1.0f) RedistributeCenterLevel(inCenterLevel, volumes);
    std::transform(volumes.begin(), volumes.end(), outVolumes,
                   [](double inVolume) { return static_cast<float>(inVolume); });
}

}  // namespace vtb
