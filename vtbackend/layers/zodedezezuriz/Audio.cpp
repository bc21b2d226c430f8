/*
 * Builds channel layouts with default labels, describes audio formats, and translates between a
 * device's channels and their labels. One switch on the channel count supplies the labels for the
 * mono, stereo and 5.1 helpers and for the default format. Failed lookups are reported in two
 * ways: AudioFormat answers with the channel count, ChannelMap with a negative number. Label 0
 * means that a channel has no label, so lookups by label have to turn it away before searching.
 */
#include "vtbackend/layers/zodedezezuriz/Audio.h"

#include <algorithm>
#include <iterator>

namespace zodedezezuriz {

AudioChannelLayout CreateMonoChannelLayout() {
    return CreateMultichannelLayoutWithDefaultLabels(1);
}
AudioChannelLayout CreateStereoChannelLayout() {
    return CreateMultichannelLayoutWithDefaultLabels(2);
}
AudioChannelLayout CreateBroadcast51ChannelLayout() {
    return CreateMultichannelLayoutWithDefaultLabels(6);
}

// Four channels are two pairs without a centre, so the third channel is a left surround there but
// a centre for three, five or more.
AudioChannelLayout CreateMultichannelLayoutWithDefaultLabels(std::uint32_t inCount) {
    constexpr auto L = kAudioChannelLabel_Left, R = kAudioChannelLabel_Right, C = kAudioChannelLabel_Center,
                   LFE = kAudioChannelLabel_LFE, Ls = kAudioChannelLabel_LeftSurround,
                   Rs = kAudioChannelLabel_RightSurround;
    AudioChannelLayout layout;
    switch (inCount) {
        // No channels is a valid request and gives an empty layout.
        case 0:
            break;
        case 1:
            layout = {L};
            break;
        case 2:
            layout = {L, R};
            break;
        case 3:
            layout = {L, R, C};
            break;
        case 4:
            layout = {L, R, Ls, Rs};
            break;
        case 5:
            layout = {L, R, C, Ls, Rs};
            break;
        case 6:
            layout = {L, R, C, LFE, Ls, Rs};
            break;
        case 7:
            layout = {L, R, C, LFE, Ls, Rs, kAudioChannelLabel_BackCenter};
            break;
        default:
            layout = {L, R, C, LFE, Ls, Rs, kAudioChannelLabel_SideLeft, kAudioChannelLabel_SideRight};
            // Channels past the eighth get no label: for 9 the layout holds the eight labels and
            // one 0. For exactly 8 this changes nothing.
            layout.resize(inCount);
    }
    return layout;
}

AudioFormat AudioFormat::CreateDefaultAudioFormat(std::uint64_t inChannelCount, std::int32_t inSampleRate) {
    // Only 1, 2 and 6 channels get labels here. Three channels become {0, 0, 0}, although the
    // function for default labels would name them. The test also means that only these small
    // counts are narrowed to 32 bits.
    const bool isCommon = inChannelCount == 1 || inChannelCount == 2 || inChannelCount == 6;
    return CreateAudioFormat(isCommon
                                 ? CreateMultichannelLayoutWithDefaultLabels(static_cast<std::uint32_t>(inChannelCount))
                                 : AudioChannelLayout(inChannelCount),
                             inSampleRate);
}

AudioFormat AudioFormat::CreateAudioFormat(const AudioChannelLayout& inLayout, std::int32_t inSampleRate) {
    AudioFormat format;
    format.SetSampleRate(inSampleRate);
    format.SetChannelLayout(inLayout);
    return format;
}

AudioChannelDescription AudioFormat::GetChannelDescription(std::uint64_t inIndex) const {
    return inIndex < mLayout.size() ? mLayout[inIndex] : AudioChannelDescription();
}

std::uint64_t AudioFormat::GetChannelIndex(AudioChannelDescription inLabel) const {
    // Two channels without a label are not the same channel.
    if (inLabel == AudioChannelDescription()) return mLayout.size();
    // When nothing matches, the distance to the end is the channel count, the same answer as for
    // label 0.
    return static_cast<std::uint64_t>(std::find(mLayout.begin(), mLayout.end(), inLabel) - mLayout.begin());
}

std::uint32_t AudioFormat::GetSampleAlignment() const {
    return GetBytesPerSample(mSampleType) * static_cast<std::uint32_t>(mLayout.size());
}

ChannelMap::ChannelMap(std::vector<int> inEntries, AudioChannelLayout inLayout)
    : mEntries(std::move(inEntries)), mLayout(std::move(inLayout)) {
    // Layouts that are too short are filled with label 0 and longer ones are cut. The label
    // lookups below rely on equal sizes, since they use a position in one vector as an index into
    // the other.
    mLayout.resize(mEntries.size());
}

int ChannelMap::GetNumberOfChannels() const {
    return static_cast<int>(mEntries.size());
}

int ChannelMap::operator[](int inChannel) const {
    return inChannel >= 0 && inChannel < GetNumberOfChannels() ? mEntries[static_cast<std::size_t>(inChannel)] : -1;
}

int ChannelMap::Find(int inEntry) const {
    const auto found = std::find(mEntries.begin(), mEntries.end(), inEntry);
    return found == mEntries.end() ? -1 : static_cast<int>(found - mEntries.begin());
}

int ChannelMap::GetSourceChannelIndexForChannelLabel(AudioChannelLabel inLabel) const {
    // Without this the search would return the first unlabelled channel as if it had been asked
    // for by name.
    if (inLabel == kAudioChannelLabel_Discrete) return -1;
    const auto found = std::find(mLayout.begin(), mLayout.end(), AudioChannelDescription(inLabel));
    return found == mLayout.end() ? -1 : mEntries[static_cast<std::size_t>(found - mLayout.begin())];
}

int ChannelMap::GetSourceChannelIndexForLabelIndex(std::uint32_t inIndex) const {
    constexpr int kNone = -1, kSamePosition = -2;
    if (inIndex >= mEntries.size()) return kNone;
    // A labelled channel answers -2 instead of its entry. With entries {4, 5, 7} and labels {100,
    // 101, 0}, index 2 gives 7, index 0 gives -2 and index 3 gives -1.
    return mLayout[inIndex].label == kAudioChannelLabel_Discrete ? mEntries[inIndex] : kSamePosition;
}

bool HasChannelLabel(const AudioChannelLayout& inLayout, AudioChannelLabel inLabel) {
    return std::find(inLayout.begin(), inLayout.end(), AudioChannelDescription(inLabel)) != inLayout.end();
}

bool HasChannelLabeling(const AudioChannelLayout& inLayout) {
    return std::any_of(inLayout.begin(), inLayout.end(),
                       [](const auto& channel) { return channel.label != kAudioChannelLabel_Discrete; });
}

void ReplaceDiscreteLabelsWithDestinationLayoutLabels(AudioChannelLayout& ioLayout,
                                                      const AudioChannelLayout& inLabels) {
    for (std::size_t i = 0; i < std::min(ioLayout.size(), inLabels.size()); ++i) {
        // The check looks at the layout as changed so far, so a label handed out in an earlier
        // step is not given twice: {0, 0} with {100, 100} becomes {100, 0}.
        if (ioLayout[i].label == kAudioChannelLabel_Discrete && !HasChannelLabel(ioLayout, inLabels[i].label))
            ioLayout[i] = inLabels[i];
    }
}

}  // namespace zodedezezuriz
