#pragma once

#include "vtbackend/AudioSourceSequence/DocumentFade.h"
#include "vtbackend/AudioSourceSequence/peaks/PeakData.h"
#include "vtbackend/AudioSourceSequence/RunningTake.h"
#include "vtbackend/AudioSourceSequence/SelectedBlocks.h"
#include "vtbackend/layers/zodedezezuriz/Audio.h"

#include <boost/smart_ptr/intrusive_ptr.hpp>

#include <cstdint>
#include <map>
#include <vector>

namespace vtb {

class AudioSourceChannel;

/// The blocks and peaks of one channel over [startTime, startTime + length). Copies share both.
struct AudioSourceChannelSelectionInfo {
    std::int64_t startTime = 0;
    std::int64_t length = 0;
    std::int32_t sampleRate = 0;
    zodedezezuriz::AudioChannelLabel channelLabel = zodedezezuriz::kAudioChannelLabel_Discrete;
    pk::PeakData::Ptr peakData;      // may be null
    SelectedBlocks blocks;           // may be null; consumers go by the blocks' times, not by the keys
    std::vector<RunningTake> takes;  // whose next samples went into the range, or to its end
    DocumentFade fade;               // of the document, when this is all of it
};

/// How audio travels between documents, operations, recording and undo snapshots: by channel index.
using AudioSelection = std::map<std::uint64_t, AudioSourceChannelSelectionInfo>;
/// Some of a document's channels, by channel index. One that was taken out of the document is null.
using AudioSourceChannelGroup = std::map<std::uint64_t, boost::intrusive_ptr<AudioSourceChannel>>;

/// From the earliest start to the latest end.
std::int64_t GetSelectionLength(const AudioSelection& inSelection);
/// Moves all blocks by what the first entry has to move; the keys of the block maps stay. Copies of the selection keep
/// their places. No take goes on in it any more, and no fade belongs to it.
void SetStartOffsetOfSelection(AudioSelection& ioSelection, std::int64_t inStart);
/// Copies blocks and peaks too.
void CopySelection(const AudioSelection& inSource, AudioSelection& outSelection);
void ApplyChannelLayoutToSelection(AudioSelection& ioSelection, const zodedezezuriz::AudioChannelLayout& inLayout);
void GetSelectionChannelLayout(const AudioSelection& inSelection, zodedezezuriz::AudioChannelLayout& outLayout);
zodedezezuriz::AudioChannelLayout GetChannelLayoutFromChannelGroup(const AudioSourceChannelGroup& inGroup);
void ReorderSelectionToNewLayout(AudioSelection& ioSelection, const zodedezezuriz::AudioChannelLayout& inLayout);
/// Puts the entries under the group's channel indices, by label or by position.
void MapSelectionToChannelGroup(const AudioSourceChannelGroup& inGroup, AudioSelection& ioSelection, bool inByLabel);
AudioSourceChannelGroup OmitAbsentChannels(AudioSourceChannelGroup inGroup);
/// The channels as they are now; none is null.
AudioSourceChannelGroup CreateSnapshot(AudioSourceChannelGroup inGroup);
std::vector<std::uint64_t> AudioSourceChannelGroupToChannelIndexVector(const AudioSourceChannelGroup& inGroup);

}  // namespace vtb
