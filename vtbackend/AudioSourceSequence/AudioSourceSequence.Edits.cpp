#include "vtbackend/AudioSourceSequence/AudioSourceSequence.h"

#include "vtbackend/AudioFileSubSystem/VirtualAudioFile.h"
#include "vtbackend/core/ThreadUtils.h"

#include <algorithm>
#include <vector>

namespace vtb {

namespace {

/// What of the range lies in the document; empty when it runs backwards.
vidavad::value_range<std::int64_t> CutRange(std::int64_t inStart, std::int64_t inEnd, std::int64_t inDuration) {
    const std::int64_t start = std::clamp<std::int64_t>(inStart, 0, inDuration);
    return {start, std::clamp(inEnd, start, inDuration)};
}

/// At another rate than its own it would sound too high or too low. 0: nobody has told it.
bool FitsRate(int inAudio, int inDocument) {
    return inAudio == 0 || inAudio == inDocument;
}

bool FitsRate(const AudioSelection& inSelection, int inDocument) {
    return std::all_of(inSelection.begin(), inSelection.end(), [=](const auto& inEntry) {
        return inEntry.second.blocks.IsEmpty() || FitsRate(inEntry.second.sampleRate, inDocument);
    });
}

}  // namespace

bool AudioSourceSequence::Edit(const std::function<bool(Change&)>& inEdit) {
    bool isFadeMoved = false;
    {
        const EditLock lock(mChannelMapLock);
        const FadeParameters fade = mFade.GetParameters();
        const std::int64_t shown = GetDuration();
        Change change;
        const bool isEdited = inEdit(change);
        MeasureEditedAudio();
        if (!isEdited) return false;
        // The room ahead of a take goes with that, and what is put in behind it fills some.
        if (mRoomEnd > 0) change.removed = change.inserted - (GetDuration() - shown);
        mAudioChanges.Note(change);
        isFadeMoved = mFade.GetParameters() != fade;
    }
    if (isFadeMoved) ThreadUtils::CallFunctionOnUIThread([document = Ptr(this)] { document->UpdateFadeComponent(); });
    TellAudioChanges();
    return true;
}

/// Ends an edit, with the lock held: what was scanned meanwhile is of no use.
void AudioSourceSequence::MeasureEditedAudio() {
    ForgetPitchProfile();
    ScanEditedPeaks();
}

bool AudioSourceSequence::AddAudio(const AudioSelection& inSelection, bool inReplaceRange) {
    return Edit([&](Change& outChange) {
        if (inSelection.empty() || mChannels.empty() || !FitsRate(inSelection, mSampleRate)) return false;
        if (inSelection.size() != mChannels.size())
            return inReplaceRange && ReplaceAudioPrivate(inSelection, outChange);
        const AudioSourceChannelSelectionInfo& first = inSelection.begin()->second;
        const Range replaced = inReplaceRange ? Range(first.startTime, first.startTime + first.length) : Range();
        return ReplaceAudioPrivate(replaced.start, replaced.end, inSelection, outChange);
    });
}

bool AudioSourceSequence::ReplaceAudio(const AudioSelection& inSelection) {
    return Edit([&](Change& outChange) {
        return FitsRate(inSelection, mSampleRate) && ReplaceAudioPrivate(inSelection, outChange);
    });
}

bool AudioSourceSequence::ReplaceAudio(std::int64_t inStart, std::int64_t inEnd, const AudioSelection& inSelection) {
    return Edit([&](Change& outChange) {
        return FitsRate(inSelection, mSampleRate) && ReplaceAudioPrivate(inStart, inEnd, inSelection, outChange);
    });
}

/// All entries name a channel, and their blocks cover the same range, from 0 on, or none has blocks.
bool AudioSourceSequence::IsInsertable(const AudioSelection& inSelection, const ChannelMap& inChannels) {
    return std::all_of(inSelection.begin(), inSelection.end(), [&](const auto& inEntry) {
        const SelectedBlocks &blocks = inEntry.second.blocks, &first = inSelection.begin()->second.blocks;
        if (!inChannels.contains(inEntry.first) || blocks.IsEmpty() != first.IsEmpty()) return false;
        return blocks.IsEmpty() || (blocks.GetRange().start >= 0 && blocks.GetRange() == first.GetRange());
    });
}

/// Only a part of it would be as the new audio is: that was made of what had come until then, and the rest is on its
/// way.
bool AudioSourceSequence::WouldSplitTake(const Range& inReplaced, const AudioSelection& inSelection) const {
    const auto isNew = [](const auto& inEntry) { return inEntry.second.blocks.AreNew(); };
    const auto beginsThere = [&](const RunningTake& inTake) {
        return inTake.start >= inReplaced.start && inTake.start <= inReplaced.end;
    };
    return inReplaced.start < inReplaced.end && std::ranges::any_of(inSelection, isNew) &&
           std::ranges::any_of(mChannels, [&](const auto& inEntry) {
               return std::ranges::any_of(inEntry.second->GetTakes(), beginsThere);
           });
}

bool AudioSourceSequence::ReplaceAudioPrivate(std::int64_t inStart, std::int64_t inEnd,
                                              const AudioSelection& inSelection, Change& outChange) {
    if (inStart < 0 || inStart > GetDuration() || !IsInsertable(inSelection, mChannels)) return false;
    if (inSelection.empty()) return true;
    const std::int64_t duration = mDuration;
    const Range replaced = CutRange(inStart, inEnd, duration);
    if (WouldSplitTake(replaced, inSelection)) return false;
    const std::int64_t removed = replaced.end - replaced.start;
    const bool isWhole = inSelection.size() == mChannels.size();
    Range inserted(replaced.start, replaced.start);
    if (const SelectedBlocks& blocks = inSelection.begin()->second.blocks; !blocks.IsEmpty()) {
        inserted = blocks.GetRange();
        inserted.start = std::min(inserted.start, isWhole ? duration - removed : duration);  // with the gap before it
    }
    TakeGrowth since;
    for (const auto& [index, info] : inSelection) since.Join(mChannels.at(index)->ReplaceAudio(replaced, info));
    PadSilence();
    const bool isAsLong = inserted.end - inserted.start == removed;
    if (isWhole && removed == duration) {
        mFade.ReplaceAll(duration, mDuration, inSelection.begin()->second.fade, since);
    } else if (isWhole && !isAsLong) {  // else the same sound has been processed
        mFade.Remove(replaced.start, replaced.end);
        mFade.Insert(inserted.start, inserted.end - inserted.start);
    }
    outChange = DescribeChange(std::min(replaced.start, inserted.start), removed, duration, isAsLong || isWhole);
    RefreshSpectralCache(outChange.position, isAsLong && mDuration == duration ? inserted.end : mDuration.load());
    return true;
}

/// After an edit at the position that took out so many samples; the document was inDuration long. When some channels
/// kept their length and others did not, what follows no longer stands beside what it stood beside: all of it has
/// changed.
AudioSourceSequence::Change AudioSourceSequence::DescribeChange(std::int64_t inPosition, std::int64_t inRemoved,
                                                                std::int64_t inDuration, bool inMovesTogether) const {
    const std::int64_t removed = inMovesTogether ? inRemoved : inDuration - inPosition;
    return {inPosition, removed, removed + mDuration - inDuration};
}

bool AudioSourceSequence::ReplaceAudioPrivate(const AudioSelection& inSelection, Change& outChange) {
    if (inSelection.empty()) return true;
    Range range = {};
    for (const auto& [index, info] : inSelection) {
        if (!mChannels.contains(index) || info.blocks.IsEmpty()) return false;
        const Range blocks = info.blocks.GetRange();
        if (blocks.start < 0) return false;
        const bool isFirst = &info == &inSelection.begin()->second;
        range = isFirst ? blocks : Range(std::min(range.start, blocks.start), std::max(range.end, blocks.end));
    }
    ExtendSilence(range.end);  // first: entries may leave gaps behind the end, and no channel may have a hole
    for (const auto& [index, info] : inSelection) mChannels.at(index)->AddAudioSourceBlocks(info, true);
    PadSilence();
    RefreshSpectralCache(range.start, range.end);
    outChange = {range.start, range.end - range.start, range.end - range.start};
    return true;
}

bool AudioSourceSequence::ReplaceAudio(const AudioSource::Ptr& inSource, std::int64_t inStart) {
    return Edit([&](Change& outChange) {
        const std::int64_t start = std::clamp<std::int64_t>(inStart, 0, mDuration);
        const std::int64_t count = inSource ? inSource->GetSampleCount() : 0;
        if (!inSource || count > kLastPosition - start) return false;  // silence has no end
        if (inSource->GetFile() && !FitsRate(inSource->GetFile()->GetFormat().GetSampleRate(), mSampleRate))
            return false;
        outChange = {start, mDuration - start, count};
        for (std::uint64_t i = 0; i < inSource->GetNumAvailableChannels(); ++i) {
            const AudioSourceChannel::Ptr channel = FindChannel(i);
            if (!channel) continue;
            const AudioSource::Ptr source = AudioSource::Create(inSource, i);
            channel->AddAudioSourceBlock(AudioSourceBlock::Create(start, start + count, 0, source), true);
        }
        PadSilence();
        RefreshSpectralCache(start, start + count);
        return true;
    });
}

bool AudioSourceSequence::RemoveAudio(const AudioSourceChannelGroup& inChannels, std::int64_t inStart,
                                      std::int64_t inEnd, bool inRipple) {
    return Edit([&](Change& outChange) { return RemoveAudioPrivate(inChannels, inStart, inEnd, inRipple, outChange); });
}

bool AudioSourceSequence::RemoveAudio(std::int64_t inStart, std::int64_t inEnd, bool inRipple) {
    return Edit([&](Change& outChange) { return RemoveAudioPrivate(mChannels, inStart, inEnd, inRipple, outChange); });
}

/// Channels that are not in the group keep their length, and so does then the document: the others are padded. What
/// reaches behind the end is cut; a range that doesn't begin in the document is somebody's mistake.
bool AudioSourceSequence::RemoveAudioPrivate(const AudioSourceChannelGroup& inChannels, std::int64_t inStart,
                                             std::int64_t inEnd, bool inRipple, Change& outChange) {
    const std::int64_t duration = mDuration, shown = GetDuration();
    if (inStart < 0 || inEnd < inStart || inStart > shown || (inStart == shown && inEnd > shown)) return false;
    const Range range = CutRange(inStart, inEnd, duration);
    const std::int64_t removed = range.end - range.start;
    outChange = {range.start, 0, 0};
    if (removed == 0) return true;

    if (mOffline) {
        if (inRipple) mDuration -= removed;
    } else {
        for (const auto& [index, channel] : inChannels)
            if (channel) channel->RemoveAudio(range.start, range.end, inRipple);
        PadSilence();
    }
    RefreshSpectralCache(range.start, inRipple ? duration : range.end);
    const bool isWholeDocument = std::all_of(mChannels.begin(), mChannels.end(), [&](const auto& inEntry) {
        const auto member = inChannels.find(inEntry.first);
        return member != inChannels.end() && member->second;
    });
    if (inRipple && isWholeDocument) mFade.Remove(range.start, range.end);
    outChange = DescribeChange(range.start, removed, duration, !inRipple || isWholeDocument);
    return true;
}

bool AudioSourceSequence::AddSilence(std::int64_t inStart, std::int64_t inEnd, bool inOverwrite) {
    return Edit([&](Change& outChange) {
        const std::int64_t duration = mDuration, start = mOffline ? inStart : std::min(inStart, duration);
        if (!AddSilencePrivate(inStart, inEnd, inOverwrite)) return false;
        const std::int64_t inserted = inEnd - start;
        outChange = {start, inserted + duration - mDuration, inserted};
        return true;
    });
}

/// An offline document has nothing but its length.
bool AudioSourceSequence::AddSilencePrivate(std::int64_t inStart, std::int64_t inEnd, bool inOverwrite) {
    if (inStart < 0 || inEnd < inStart || inEnd > kLastPosition - mDuration) return false;
    if (mOffline) {
        mDuration = inEnd - inStart + (inOverwrite ? 0 : mDuration.load());
        return true;
    }
    ExtendSilence(inStart);  // what begins behind the end is joined to it
    if (!inOverwrite && inStart < mDuration) mFade.Insert(inStart, inEnd - inStart);
    for (const auto& [index, channel] : mChannels) channel->AddSilence(inStart, inEnd, inOverwrite);
    UpdateDuration();
    RefreshSpectralCache(inStart, inOverwrite ? inEnd : mDuration.load());
    return true;
}

void AudioSourceSequence::ExtendSilence(std::int64_t inEnd) {
    for (const auto& [index, channel] : mChannels) channel->ExtendSilence(inEnd);
}

/// Ends an edit: makes all channels as long as the longest. The duration, which players read at any time, changes only
/// here.
void AudioSourceSequence::PadSilence() {
    ExtendSilence(GetLongestChannel());
    UpdateDuration();
}

bool AudioSourceSequence::Trim(std::int64_t inAmount) {
    if (inAmount < 1) return false;
    return Edit([&](Change& outChange) {
        const std::int64_t duration = mDuration, end = GetDuration() - inAmount;
        const bool areEqual = std::all_of(mChannels.begin(), mChannels.end(), [&](const auto& inEntry) {
            return inEntry.second->GetDuration() == duration;
        });
        if (end < 0 || !areEqual) return false;
        for (const auto& [index, channel] : mChannels) channel->Trim(duration - end);
        UpdateDuration();
        mFade.Remove(end, duration);
        RefreshSpectralCache(end, duration);
        outChange = {end, inAmount, 0};
        return true;
    });
}

bool AudioSourceSequence::CopyAllBlocksInTimeRange(AudioSelection& outSelection, std::int64_t inStart,
                                                   std::int64_t inEnd) const {
    outSelection.clear();
    const ReadLock lock(mChannelMapLock);
    const std::int64_t end = mRoomEnd > mDuration ? std::max(std::min(inEnd, mDuration.load()), inStart) : inEnd;
    for (const auto& [index, channel] : mChannels) {
        AudioSourceChannel::Ptr whole = channel;
        if (channel->GetDuration() < mDuration) {  // it has been put in without audio, or with less than the others
            whole = AudioSourceChannel::CreateSnapshot(channel);
            whole->ExtendSilence(mDuration);
        }
        AudioSourceChannelSelectionInfo& info = outSelection[index];
        info = whole->CopyAllBlocksInTimeRangeExact(inStart, end);
        info.sampleRate = mSampleRate;
        if (inStart == 0 && inEnd >= mDuration) info.fade = mFade;
    }
    return true;
}

AudioSelection AudioSourceSequence::CreateAudioSelectionFromBlocksAndPeaks(
    const boost::shared_ptr<MultiChannelBlockMap>& inBlocks, const std::vector<pk::PeakChannel::Ptr>& inPeaks,
    const zodedezezuriz::AudioFormat& inFormat) {
    AudioSelection selection;
    if (!inBlocks || inBlocks->size() != inPeaks.size()) return selection;
    auto peaks = inPeaks.begin();
    for (const auto& [index, blocks] : *inBlocks) {
        const auto channel = static_cast<std::uint64_t>(index);
        AudioSourceChannelSelectionInfo& info = selection[channel];
        info.blocks = blocks;
        const Range range = info.blocks.IsEmpty() ? Range() : info.blocks.GetRange();
        info.startTime = range.start;
        info.length = range.end - range.start;
        info.sampleRate = inFormat.GetSampleRate();
        info.channelLabel = inFormat.GetChannelDescription(channel).label;
        info.peakData = (*peaks++)->GetRange(info.startTime, info.length);
    }
    return selection;
}

}  // namespace vtb
