/*
 * Decides which target channel plays a source channel and with what gain. Both layouts are first
 * read in the light of each other by GetSpeakers; FindPlace then looks for one channel that takes
 * the source channel unchanged, and FoldIn spreads what is left over the nearest speakers.
 * FindCounterpart exposes the first two steps, and ComputeChannelConversionMatrix runs all three
 * for each source channel. Reordering is separate and stricter: it succeeds only if every channel
 * finds a partner of its own.
 */
#include "vtbackend/layers/zodedezezuriz/Speakers.h"

#include <algorithm>
#include <utility>

namespace zodedezezuriz {

namespace {

// Its square is about 0.5, so a channel sent to two speakers at this gain keeps its total power.
constexpr double kHalfPower = 0.70710678;

/// Labels may also come from a file.
bool IsSpeaker(AudioChannelLabel inLabel) {
    // Leaves out label 0, the ambisonic marker 134 and unknown numbers; such channels are matched
    // by position only.
    return inLabel >= kAudioChannelLabel_Left && inLabel <= kAudioChannelLabel_TopBackCenter;
}

/// The surround that stands for another one: the back for the side, and the other way round.
AudioChannelLabel OtherSurround(AudioChannelLabel inSpeaker) {
    switch (inSpeaker) {
        case kAudioChannelLabel_LeftSurround:
            return kAudioChannelLabel_SideLeft;
        case kAudioChannelLabel_RightSurround:
            return kAudioChannelLabel_SideRight;
        case kAudioChannelLabel_SideLeft:
            return kAudioChannelLabel_LeftSurround;
        case kAudioChannelLabel_SideRight:
            return kAudioChannelLabel_RightSurround;
        default:
            // Label 0 tells callers that there is no substitute, and they must not search for it.
            return kAudioChannelLabel_Discrete;
    }
}

/// Where a channel is heard from, seen from the listener.
struct Direction {
    bool left, right, behind;
};

// A channel in the middle counts as both left and right and is therefore sent to both sides when
// folded.
Direction DirectionOf(AudioChannelLabel inSpeaker) {
    switch (inSpeaker) {
        case kAudioChannelLabel_Left:
        case kAudioChannelLabel_FrontLeftOfCenter:
        case kAudioChannelLabel_TopFrontLeft:
            return {true, false, false};
        case kAudioChannelLabel_Right:
        case kAudioChannelLabel_FrontRightOfCenter:
        case kAudioChannelLabel_TopFrontRight:
            return {false, true, false};
        case kAudioChannelLabel_Center:
        case kAudioChannelLabel_TopCenter:
        case kAudioChannelLabel_TopFrontCenter:
            return {true, true, false};
        case kAudioChannelLabel_LeftSurround:
        case kAudioChannelLabel_SideLeft:
        case kAudioChannelLabel_TopBackLeft:
            return {true, false, true};
        case kAudioChannelLabel_RightSurround:
        case kAudioChannelLabel_SideRight:
        case kAudioChannelLabel_TopBackRight:
            return {false, true, true};
        case kAudioChannelLabel_BackCenter:
        case kAudioChannelLabel_TopBackCenter:
            return {true, true, true};
        default:
            return {false, false, false};  // low frequencies are left out
    }
}

/// What a layout's labels mean beside those of another one. A single channel is heard in front, whatever its label:
/// mono files call theirs centre, or left, or nothing. Two channels are stereo unless they say otherwise to a wider
/// layout.
AudioChannelLayout GetSpeakers(const AudioChannelLayout& inLayout, const AudioChannelLayout& inOther) {
    // Each return keeps the number of channels, so an index into the original layout stays valid
    // for the result.
    if (inLayout.size() == 1) return {kAudioChannelLabel_Center};
    if (inLayout.size() != 2) return inLayout;
    const bool isNamedStereo =
        HasChannelLabel(inLayout, kAudioChannelLabel_Left) && HasChannelLabel(inLayout, kAudioChannelLabel_Right);
    // Two surrounds facing {L, R} are read as stereo, but facing {L, Rs, Ls} they keep their
    // labels and find their own speakers. A pair already named left and right is kept in its own
    // order, even when that is right first.
    const bool isStereo = !isNamedStereo && (inOther.size() <= 2 || !HasChannelLabeling(inLayout));
    return isStereo ? CreateStereoChannelLayout() : inLayout;
}

// Expects layouts that went through GetSpeakers, and inChannel must lie within the source. Tries
// the speaker itself, then the place it usually has, then the same number.
std::optional<std::size_t> FindPlace(const AudioChannelLayout& inSource, std::size_t inChannel,
                                     const AudioChannelLayout& inTarget) {
    const AudioChannelLabel speaker = inSource[inChannel].label;
    const auto sameNumber = inChannel < inTarget.size() ? std::optional(inChannel) : std::nullopt;
    if (!IsSpeaker(speaker)) return sameNumber;
    const auto found = FindSpeaker(inTarget, speaker);
    // A substitute surround is refused if the source has a channel with exactly that label. From
    // {Sl, Ls, Sr, Rs} to {L, Ls, Rs}, Sl finds Ls at index 1, but that belongs to the source's
    // own Ls, so Sl is folded in instead.
    const bool isTaken =
        found && inTarget[*found].label != speaker && HasChannelLabel(inSource, inTarget[*found].label);
    if (found && !isTaken) return found;
    // A channel that the target doesn't name may be for what so many channels usually have there.
    const AudioChannelLayout usual =
        CreateMultichannelLayoutWithDefaultLabels(static_cast<std::uint32_t>(inTarget.size()));
    // Only a partly labelled target is compared with the usual layout. For a low frequency channel
    // and the target {L, R, C, 0, Ls, Rs} the usual place is 3, which has no label and is taken. A
    // target without labels goes by number alone.
    const auto usualPlace = HasChannelLabeling(inTarget) ? FindSpeaker(usual, speaker) : std::nullopt;
    // A place counts only if its label names no speaker; otherwise the channel would replace one
    // meant for somewhere else.
    for (const auto place : {usualPlace, sameNumber})
        if (place && !IsSpeaker(inTarget[*place].label)) return place;
    return {};
}

/// A channel without a speaker of its own is heard from the nearest ones: surrounds from the other surrounds, else from
/// the front, and a single speaker plays all.
void FoldIn(AudioChannelLabel inSpeaker, std::size_t inChannel, const AudioChannelLayout& inTarget,
            std::vector<std::vector<double>>& ioMatrix) {
    constexpr std::pair<AudioChannelLabel, AudioChannelLabel> kPairs[] = {
        {kAudioChannelLabel_LeftSurround, kAudioChannelLabel_RightSurround},
        {kAudioChannelLabel_Left, kAudioChannelLabel_Right},
        {kAudioChannelLabel_Center, kAudioChannelLabel_Center}};
    const Direction direction = DirectionOf(inSpeaker);
    // The order is the order of preference, and a pair is used only if the target has both of its
    // speakers. If none fits, the channel stays silent.
    for (const auto& pair : kPairs) {
        const auto left = FindSpeaker(inTarget, pair.first), right = FindSpeaker(inTarget, pair.second);
        // The first pair is the surrounds, which take only channels from behind.
        if (!left || !right || (&pair == kPairs && !direction.behind)) continue;
        // The gain is assigned, not added: for the centre pair both sides are the same cell, which
        // ends up at 0.7071 and not at twice that.
        if (direction.left) ioMatrix[*left][inChannel] = kHalfPower;
        if (direction.right) ioMatrix[*right][inChannel] = kHalfPower;
        return;
    }
}

}  // namespace

std::optional<std::size_t> FindSpeaker(const AudioChannelLayout& inLayout, AudioChannelLabel inSpeaker) {
    // The exact label is tried first, so a layout with both surround pairs gives each its own
    // channel.
    for (const AudioChannelLabel label : {inSpeaker, OtherSurround(inSpeaker)}) {
        // Stops before label 0, which would otherwise match an unlabelled channel.
        if (label == kAudioChannelLabel_Discrete) break;
        const auto found = std::find(inLayout.begin(), inLayout.end(), AudioChannelDescription(label));
        if (found != inLayout.end()) return static_cast<std::size_t>(found - inLayout.begin());
    }
    return {};
}

std::optional<std::size_t> FindCounterpart(const AudioChannelLayout& inSource, std::size_t inChannel,
                                           const AudioChannelLayout& inTarget) {
    return FindPlace(GetSpeakers(inSource, inTarget), inChannel, GetSpeakers(inTarget, inSource));
}

bool RemapChannelOrdering(const AudioChannelLayout& inFrom, const AudioChannelLayout& inTo,
                          std::vector<std::uint64_t>& outIndices) {
    std::vector<AudioChannelLabel> from, to;
    for (const auto& channel : inFrom) from.push_back(channel.label);
    for (const auto& channel : inTo) to.push_back(channel.label);
    return RemapChannelLabelOrdering(from, to, outIndices);
}

// On success outIndices[i] is the position in inTo of channel i of inFrom. Sizes are equal and
// each position is used once, so the result is a permutation.
bool RemapChannelLabelOrdering(const std::vector<AudioChannelLabel>& inFrom, const std::vector<AudioChannelLabel>& inTo,
                               std::vector<std::uint64_t>& outIndices) {
    if (inFrom.size() != inTo.size()) return false;
    // Collected apart from the output, so that a failure halfway leaves the caller's vector as it
    // was.
    std::vector<std::uint64_t> indices;
    std::vector<bool> taken(inTo.size());
    // Skips positions already taken, which pairs repeated labels in order; returns the size of
    // inTo when none is left.
    const auto find = [&](AudioChannelLabel inLabel) {
        std::size_t i = 0;
        while (i < inTo.size() && (taken[i] || inTo[i] != inLabel)) ++i;
        return i;
    };
    for (const AudioChannelLabel label : inFrom) {
        const AudioChannelLabel other = OtherSurround(label);
        std::size_t i = find(label);
        // The other surround may stand in only if the source doesn't use it itself, since
        // otherwise two different pairs would be mixed up.
        if (i == inTo.size() && other != kAudioChannelLabel_Discrete &&
            std::find(inFrom.begin(), inFrom.end(), other) == inFrom.end())
            i = find(other);
        if (i == inTo.size()) return false;
        taken[i] = true;
        indices.push_back(i);
    }
    outIndices = std::move(indices);
    return true;
}

// One row per target channel and one column per source channel; each value is the gain from that
// source to that target.
std::vector<std::vector<double>> ComputeChannelConversionMatrix(const AudioChannelLayout& inSource,
                                                                const AudioChannelLayout& inTarget) {
    const AudioChannelLayout source = GetSpeakers(inSource, inTarget), target = GetSpeakers(inTarget, inSource);
    // Starts out as zeros, so a channel that finds neither a place nor a direction, such as low
    // frequencies on two speakers, is left out.
    std::vector<std::vector<double>> matrix(target.size(), std::vector<double>(source.size()));
    for (std::size_t channel = 0; channel < source.size(); ++channel) {
        if (const auto place = FindPlace(source, channel, target))
            matrix[*place][channel] = 1.0;
        else
            FoldIn(source[channel].label, channel, target, matrix);
    }
    return matrix;
}

}  // namespace zodedezezuriz
