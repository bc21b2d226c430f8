#include "vtbackend/AudioSourceSequence/ChannelSelection.h"

#include "vtbackend/AudioSourceSequence/AudioSourceChannel.h"

#include <algorithm>
#include <iterator>
#include <limits>

namespace vtb {

using zodedezezuriz::AudioChannelLabel;
using zodedezezuriz::AudioChannelLayout;

namespace {

AudioSourceChannelSelectionInfo CopyEntry(const AudioSourceChannelSelectionInfo& inEntry) {
    AudioSourceChannelSelectionInfo copy = inEntry;
    copy.peakData = inEntry.peakData ? new pk::PeakData(*inEntry.peakData) : new pk::PeakData;
    copy.blocks = inEntry.blocks.Copy(0);
    if (!copy.blocks) copy.blocks.reset(new AudioSourceBlockMap);
    return copy;
}

void MapByPosition(const AudioSourceChannelGroup& inGroup, AudioSelection& ioSelection) {
    if (inGroup.size() != ioSelection.size()) return;
    AudioSelection mapped;
    auto entry = ioSelection.begin();
    for (const auto& [index, channel] : inGroup) {
        entry->second.channelLabel = channel->GetChannelLabel();
        mapped.emplace(index, std::move((entry++)->second));
    }
    ioSelection = std::move(mapped);
}

void MapByLabel(const AudioSourceChannelGroup& inGroup, AudioSelection& ioSelection) {
    std::vector<AudioChannelLabel> from, to;
    for (const auto& [index, entry] : ioSelection) from.push_back(entry.channelLabel);
    for (const auto& [index, channel] : inGroup) to.push_back(channel->GetChannelLabel());
    std::vector<std::uint64_t> positions;
    if (!zodedezezuriz::RemapChannelLabelOrdering(from, to, positions)) return;

    const std::vector<std::uint64_t> channels = AudioSourceChannelGroupToChannelIndexVector(inGroup);
    AudioSelection mapped;
    auto position = positions.begin();
    for (auto& [index, entry] : ioSelection) mapped[channels[*position++]] = std::move(entry);
    ioSelection = std::move(mapped);
}

}  // namespace

std::int64_t GetSelectionLength(const AudioSelection& inSelection) {
    if (inSelection.empty()) return 0;
    std::int64_t start = std::numeric_limits<std::int64_t>::max(), end = std::numeric_limits<std::int64_t>::min();
    for (const auto& [index, entry] : inSelection) {
        start = std::min(start, entry.startTime);
        end = std::max(end, entry.startTime + entry.length);
    }
    return end - start;
}

void SetStartOffsetOfSelection(AudioSelection& ioSelection, std::int64_t inStart) {
    if (ioSelection.empty()) return;
    const std::int64_t delta = inStart - ioSelection.begin()->second.startTime;
    for (auto& [index, entry] : ioSelection) {
        entry.startTime = inStart;
        entry.blocks = entry.blocks.Copy(delta);
        entry.takes.clear();
        entry.fade = {};
        if (!entry.peakData) continue;
        entry.peakData = new pk::PeakData(*entry.peakData);
        entry.peakData->SetStartOffset(inStart);
    }
}

void CopySelection(const AudioSelection& inSource, AudioSelection& outSelection) {
    AudioSelection copy;
    for (const auto& [index, entry] : inSource) copy.emplace_hint(copy.end(), index, CopyEntry(entry));
    outSelection = std::move(copy);
}

void ApplyChannelLayoutToSelection(AudioSelection& ioSelection, const AudioChannelLayout& inLayout) {
    auto entry = ioSelection.begin();
    for (auto channel = inLayout.begin(); channel != inLayout.end() && entry != ioSelection.end(); ++channel, ++entry)
        entry->second.channelLabel = channel->label;
}

void GetSelectionChannelLayout(const AudioSelection& inSelection, AudioChannelLayout& outLayout) {
    outLayout.clear();
    for (const auto& [index, entry] : inSelection) outLayout.emplace_back(entry.channelLabel);
}

AudioChannelLayout GetChannelLayoutFromChannelGroup(const AudioSourceChannelGroup& inGroup) {
    AudioChannelLayout layout;
    for (const auto& [index, channel] : inGroup) layout.emplace_back(channel->GetChannelLabel());
    return layout;
}

void ReorderSelectionToNewLayout(AudioSelection& ioSelection, const AudioChannelLayout& inLayout) {
    if (inLayout.size() != ioSelection.size()) return;
    AudioSelection reordered;
    for (const auto& channel : inLayout) {
        // Of several entries with the label the last is taken, and without any the first that is left.
        const auto match = std::find_if(ioSelection.rbegin(), ioSelection.rend(), [&](const auto& inEntry) {
            return inEntry.second.channelLabel == channel.label;
        });
        const auto source = match == ioSelection.rend() ? ioSelection.begin() : std::prev(match.base());
        reordered.emplace(reordered.size(), std::move(source->second));
        ioSelection.erase(source);
    }
    ioSelection = std::move(reordered);
}

void MapSelectionToChannelGroup(const AudioSourceChannelGroup& inGroup, AudioSelection& ioSelection, bool inByLabel) {
    if (inGroup.empty()) return;
    inByLabel ? MapByLabel(inGroup, ioSelection) : MapByPosition(inGroup, ioSelection);
}

AudioSourceChannelGroup OmitAbsentChannels(AudioSourceChannelGroup inGroup) {
    std::erase_if(inGroup, [](const auto& inMember) { return !inMember.second; });
    return inGroup;
}

AudioSourceChannelGroup CreateSnapshot(AudioSourceChannelGroup inGroup) {
    for (auto& [index, channel] : inGroup) channel = AudioSourceChannel::CreateSnapshot(channel);
    return inGroup;
}

std::vector<std::uint64_t> AudioSourceChannelGroupToChannelIndexVector(const AudioSourceChannelGroup& inGroup) {
    std::vector<std::uint64_t> indices;
    for (const auto& [index, channel] : inGroup) indices.push_back(index);
    return indices;
}

}  // namespace vtb
