#include "vtbackend/AudioSourceSequence/AudioSourceChannel.h"

#include "vtbackend/AudioFileSubSystem/Drive.h"
#include "vtbackend/AudioSourceSequence/ScratchSamples.h"
#include "vtbackend/AudioSourceSequence/SpecReader.h"
#include "vtbackend/core/ThreadUtils.h"
#include "vtbackend/MixingEngine/components/AudioMuteComponent.h"
#include "vtbackend/MixingEngine/effects/AudioFilterComponent.h"
#include "vtbackend/Spectral/BitMask.h"

#include <algorithm>
#include <cstdlib>
#include <iterator>
#include <limits>
#include <mutex>
#include <string>
#include <utility>

namespace vtb {

using vidavad::proplist::PropList;
using zodedezezuriz::AudioFormat;
using Range = vidavad::value_range<std::int64_t>;
using ScLocker = vidavad::threads::RecursiveMutex::ScLocker;

namespace {

constexpr std::int64_t kFarthest = std::numeric_limits<std::int64_t>::max() / 4;  // positions stay below it

// Each piece of audio whose peaks are calculated anew begins on a peak.
constexpr std::int64_t kPeakPiece = 384 * pk::PeakChannel::GetPeakBlockSize();

std::string BlockKey(std::size_t inIndex) {
    return "SourceBlocks_" + std::to_string(inIndex);
}

bool IsUsable(std::int64_t inStart, std::int64_t inEnd) {
    return inStart >= 0 && inStart < inEnd && inEnd < kFarthest;
}

bool IsUsable(const AudioSourceBlock::Ptr& inBlock) {
    return inBlock && inBlock->GetAudioSource() && IsUsable(inBlock->GetStartTime(), inBlock->GetEndTime());
}

Piece ToPiece(const AudioSourceBlock& inBlock) {
    return {inBlock.GetLength(), inBlock.GetSourceSampleOffset(), inBlock.GetAudioSource()};
}

const AudioSource::Ptr& GetSilence() {
    static const AudioSource::Ptr sSilence = CreateSilentAudioSource(zodedezezuriz::kAudioSampleType_Float32, 1, 0);
    return sSilence;
}

/// One peak: silence, or, when it is outdated, audio that nobody has measured.
pk::PeakData::Ptr CreateWidePeak(std::int64_t inStart, std::int64_t inLength, pk::PeakState inState) {
    const pk::PeakData::Ptr peaks = new pk::PeakData(inStart);
    peaks->Append(inStart, inLength, {pk::PeakDatum()}, inState);
    return peaks;
}

/// How much of a take that is over is known from what is left of it behind a position.
std::int64_t CountRecorded(const PieceTable& inPieces, std::int64_t inStart, const AudioSource::Ptr& inSource) {
    std::int64_t count = 0;
    inPieces.ForEach(inStart, inPieces.GetLength(), [&](std::int64_t, const Piece& inPiece) {
        if (inPiece.source == inSource) count = std::max(count, inPiece.sourceOffset + inPiece.length);
    });
    return count;
}

bool HasRange(const pk::PeakData::Ptr& inPeaks, std::int64_t inStart, std::int64_t inEnd) {
    return inPeaks && inPeaks->GetStartOffset() == inStart && inPeaks->GetEndOffset() == inEnd;
}

}  // namespace

AudioSourceChannel::AudioSourceChannel(std::uint64_t inIndex, zodedezezuriz::AudioChannelLabel inLabel,
                                       int inSampleRate)
    : mIndex(inIndex),
      mEffectComponent(new AudioFilterComponent(AudioFormat::CreateAudioFormat({inLabel}, inSampleRate))),
      mMuteComponent(new AudioMuteComponent(AudioFormat::CreateAudioFormat({inLabel}, inSampleRate))),
      mSpecReader(std::make_unique<SpecReader>()),
      mLabel(inLabel),
      mSampleRate(inSampleRate),
      mPeaks(new pk::PeakChannel) {
    mSpecReader->SetSampleRate(inSampleRate);
}

AudioSourceChannel::~AudioSourceChannel() {
    ThreadUtils::ReleaseOnUIThread(mEffectComponent, mMuteComponent);
}

AudioSourceChannel::Ptr AudioSourceChannel::Create(std::uint64_t inIndex, zodedezezuriz::AudioChannelLabel inLabel,
                                                   int inSampleRate) {
    return new AudioSourceChannel(inIndex, inLabel, inSampleRate);
}

AudioSourceChannel::Ptr AudioSourceChannel::CreateByCopy(const Ptr& inOther) {
    const Ptr copy = Create(inOther->mIndex, inOther->GetChannelLabel(), inOther->GetSampleRate());
    copy->Copy(inOther);
    return copy;
}

AudioSourceChannel::Ptr AudioSourceChannel::CreateSnapshot(const Ptr& inOther) {
    const Ptr copy = CreateByCopy(inOther);
    copy->mSpecReader->TakeSettingsOf(*inOther->mSpecReader);
    std::vector<RunningTake> takes = inOther->GetTakes();  // after a crash a stored snapshot has all of them
    for (RunningTake& take : takes) take.room = 0;
    const ScLocker lock(copy->mMutex, "vtb::AudioSourceChannel::CreateSnapshot");
    copy->mTakes = std::move(takes);
    return copy;
}

void AudioSourceChannel::Copy(const Ptr& inSource) {
    if (inSource == this) return;
    // Never both locks at once: two channels may be copied onto each other.
    PieceTable pieces;
    pk::PeakChannel::Ptr peaks;
    {
        const ScLocker lock(inSource->mMutex, "vtb::AudioSourceChannel::Copy");
        pieces = inSource->mPieces;
        peaks = new pk::PeakChannel(*inSource->mPeaks);
    }
    {
        const ScLocker lock(mMutex, "vtb::AudioSourceChannel::Copy");
        mPieces = std::move(pieces);
        mPeaks = std::move(peaks);
        mSpecReader->Restart();
    }
    mSampleRate = inSource->GetSampleRate();
    SetSpecEditSampleRate(inSource->mSpecReader->GetSampleRate());
    mInverseFrequency = inSource->IsInverseFrequency();
    static std::mutex sComponents;  // they do not guard their copies
    const std::lock_guard componentLock(sComponents);
    mMuteComponent->Copy(inSource->mMuteComponent);
}

void AudioSourceChannel::SerializeOut(PropList& outList) const {
    const ScLocker lock(mMutex, "vtb::AudioSourceChannel::SerializeOut");
    outList.Clear();
    outList.SetValue("ChannelIndex", static_cast<std::int32_t>(mIndex));
    outList.SetValue("ChannelLabel", static_cast<std::uint32_t>(GetChannelLabel()));
    outList.SetValue("SampleRate", static_cast<std::int32_t>(GetSampleRate()));
    const auto blocks = CopyAllBlocksInTimeRange(0, GetDuration());
    std::size_t index = 0;
    for (const auto& [start, block] : *blocks) block->SerializeOut(*outList.NewSubList(BlockKey(index++)));
}

AudioSourceChannel::Ptr AudioSourceChannel::CreateWithoutAudio(const PropList& inSerialized) {
    std::int32_t index = 0, sampleRate = 0;
    std::uint32_t label = 0;
    if (!inSerialized.GetValue("ChannelIndex", index) || !inSerialized.GetValue("ChannelLabel", label) ||
        !inSerialized.GetValue("SampleRate", sampleRate) || index < 0) {
        return {};
    }
    return Create(static_cast<std::uint64_t>(index), zodedezezuriz::AudioChannelLabel(label), sampleRate);
}

AudioSourceChannel::Ptr AudioSourceChannel::CreateFromSerialized(const PropList& inList) {
    const Ptr channel = CreateWithoutAudio(inList);
    if (!channel) return {};
    for (std::size_t i = 0; const PropList* list = inList.GetSubList(BlockKey(i)); ++i)
        if (!channel->AddAudioSourceBlock(AudioSourceBlock::CreateFromSerialized(*list), true)) return {};
    return channel;
}

std::int64_t AudioSourceChannel::GetDuration() const {
    const ScLocker lock(mMutex, "vtb::AudioSourceChannel::GetDuration");
    return mPieces.GetLength();
}

int AudioSourceChannel::GetNumBlocks() const {
    const ScLocker lock(mMutex, "vtb::AudioSourceChannel::GetNumBlocks");
    return static_cast<int>(mPieces.GetPieceCount());
}

bool AudioSourceChannel::PutPieces(std::int64_t inStart, const PieceTable& inPieces, bool inOverwrite) {
    if (std::max(inStart, GetDuration()) + inPieces.GetLength() >= kFarthest) return false;
    inOverwrite ? mPieces.Overwrite(inStart, inPieces) : mPieces.Insert(inStart, inPieces);
    if (!inOverwrite) MoveTakes(inStart, inStart, inPieces.GetLength());
    mSpecReader->Restart();
    return true;
}

bool AudioSourceChannel::AddAudioSourceBlock(const AudioSourceBlock::Ptr& inBlock, bool inOverwrite) {
    const ScLocker lock(mMutex, "vtb::AudioSourceChannel::AddAudioSourceBlock");
    return IsUsable(inBlock) &&
           PutAudio(inBlock->GetStartTime(), PieceTable({ToPiece(*inBlock)}), nullptr, inOverwrite);
}

bool AudioSourceChannel::AddAudioSourceBlocks(AudioSourceChannelSelectionInfo inInfo, bool inOverwrite) {
    const ScLocker lock(mMutex, "vtb::AudioSourceChannel::AddAudioSourceBlocks");
    if (!inInfo.blocks) return true;
    if (const PieceTable* const pieces = inInfo.blocks.GetPieces(); pieces && inInfo.blocks.GetRange().start >= 0) {
        PutAudio(inInfo.blocks.GetRange().start, *pieces, inInfo.peakData, inOverwrite);
        return true;
    }
    // Blocks that follow each other go in together. So do all that are inserted, with silence for the gaps between
    // them: what follows moves as far as in a channel without gaps. The keys of the map may be out of date.
    for (auto next = inInfo.blocks->begin(); next != inInfo.blocks->end();) {
        const AudioSourceBlock::Ptr first = (next++)->second;
        if (!IsUsable(first)) continue;
        std::vector<Piece> pieces{ToPiece(*first)};
        pk::PeakData::Ptr peaks = inInfo.peakData;
        std::int64_t end = first->GetEndTime();
        for (; next != inInfo.blocks->end() && IsUsable(next->second); ++next) {
            const std::int64_t gap = next->second->GetStartTime() - end;
            if (gap < 0 || (gap > 0 && inOverwrite)) break;
            if (gap > 0) pieces.push_back({gap, 0, GetSilence()});
            if (gap > 0) peaks = nullptr;  // they may show a block that somebody has taken out there
            pieces.push_back(ToPiece(*next->second));
            end = next->second->GetEndTime();
        }
        PutAudio(first->GetStartTime(), PieceTable(pieces), peaks, inOverwrite);
    }
    return true;
}

bool AudioSourceChannel::AddSilence(std::int64_t inStart, std::int64_t inEnd, bool inOverwrite) {
    const ScLocker lock(mMutex, "vtb::AudioSourceChannel::AddSilence");
    const std::int64_t length = inEnd - inStart;
    return IsUsable(inStart, inEnd) && PutAudio(inStart, PieceTable({Piece{length, 0, GetSilence()}}),
                                                CreateWidePeak(inStart, length, pk::PeakState::Current), inOverwrite);
}

void AudioSourceChannel::ExtendSilence(std::int64_t inEnd) {
    const ScLocker lock(mMutex, "vtb::AudioSourceChannel::ExtendSilence");
    const std::int64_t end = GetDuration();
    if (inEnd <= end) return;
    std::int64_t start = end;
    mPieces.ForEach(end - 1, end, [&](std::int64_t inPieceStart, const Piece& inPiece) {
        if (IsEndlessSilence(*inPiece.source)) start = inPieceStart;
    });
    AddSilence(start, inEnd, true);
}

/// Puts audio in with its peaks. Without any that fit, a scan is to measure them: the caller may be the main thread,
/// and the audio lie on a slow disk.
bool AudioSourceChannel::PutAudio(std::int64_t inStart, const PieceTable& inPieces, const pk::PeakData::Ptr& inPeaks,
                                  bool inOverwrite) {
    FitPeaks();
    const std::int64_t duration = GetDuration(), length = inPieces.GetLength();
    if (!PutPieces(inStart, inPieces, inOverwrite)) return false;
    mPeaks->AddSilentAudioData(duration, inStart - duration);  // the gap, when there is one
    if (inOverwrite) mPeaks->DeletePeak(inStart, length);
    const pk::PeakData::Ptr peaks = HasRange(inPeaks, inStart, inStart + length)
                                        ? inPeaks
                                        : CreateWidePeak(inStart, length, pk::PeakState::Outdated);
    const pk::PeakChannel::Ranges cut = mPeaks->InsertPeak(peaks);
    if (peaks->CountOutdated() == 0) {
        UpdatePeakDataRanges(cut);
    } else {
        for (const auto& range : cut) mPeaks->Outdate(range.start, range.end);
    }
    return true;
}

bool AudioSourceChannel::RemoveAudio(std::int64_t inStart, std::int64_t inEnd, bool inRipple) {
    if (!inRipple) return AddSilence(inStart, inEnd, true);
    const ScLocker lock(mMutex, "vtb::AudioSourceChannel::RemoveAudio");
    const std::int64_t start = std::max<std::int64_t>(inStart, 0);
    if (start >= inEnd) return true;
    mPieces.Remove(start, inEnd);
    MoveTakes(start, inEnd, 0);
    mSpecReader->Restart();
    UpdatePeakDataRanges(mPeaks->DeletePeak(start, inEnd - start));
    mPeaks->DeletePeak(GetDuration(), kFarthest);  // a gap that was left at the end has gone too
    return true;
}

TakeGrowth AudioSourceChannel::ReplaceAudio(const Range& inRange, const AudioSourceChannelSelectionInfo& inInfo) {
    const ScLocker lock(mMutex, "vtb::AudioSourceChannel::ReplaceAudio");
    const PieceTable pieces = mPieces;
    const std::vector<RunningTake> takes = mTakes;
    RemoveAudio(inRange.start, inRange.end, true);
    if (!inInfo.blocks.IsEmpty()) {
        const Range added = inInfo.blocks.GetRange();
        ExtendSilence(added.start);
        AddAudioSourceBlocks(inInfo, false);
        if (added.start == inRange.start) {
            mTakes = takes;  // moved in one step, a take that goes on inside the range stays there
            MoveTakes(inRange.start, inRange.end, added.end - added.start);
        }
    }
    TakeGrowth growth;
    for (const RunningTake& copy : inInfo.takes) {
        const auto take = std::ranges::find(takes, copy.source, &RunningTake::source);
        const bool isRunning = take != takes.end(), reachesEnd = inRange.end == pieces.GetLength();
        if (isRunning && take->end < inRange.start) continue;
        if (!reachesEnd && (!isRunning || take->end > inRange.end)) continue;
        const std::int64_t count = isRunning ? take->count : CountRecorded(pieces, inRange.start, copy.source);
        const std::int64_t since = std::max<std::int64_t>(count - copy.count, 0);
        if (since > 0) {
            ExtendSilence(copy.end);
            PutAudio(copy.end, PieceTable({Piece{since, copy.count, copy.source}}), nullptr, true);
            growth.Join({{copy.end, copy.end + since}, {copy.start, copy.end + since}});
        }
        if (!isRunning) continue;
        RunningTake& running = mTakes[static_cast<std::size_t>(take - takes.begin())];
        running.start = copy.start;
        running.end = copy.end + since;
        running.passes = copy.passes;
    }
    for (const RunningTake& copy : inInfo.takes) KeepLaterPasses(copy, inRange, pieces, takes, growth);
    return growth;
}

/// In a loop they lie over the one that was copied, and where they were heard.
void AudioSourceChannel::KeepLaterPasses(const RunningTake& inCopy, const Range& inRange, const PieceTable& inPieces,
                                         const std::vector<RunningTake>& inTakes, TakeGrowth& ioSince) {
    const auto isLater = [&](const AudioSource::Ptr& inSource, std::int64_t inOffset) {
        return inSource && inSource != inCopy.source && inSource->GetFile() == inCopy.source->GetFile() &&
               inOffset >= inCopy.count;
    };
    if (inRange.start >= inRange.end) return;
    for (std::size_t i = 0; i < inTakes.size(); ++i)
        if (isLater(inTakes[i].source, inTakes[i].count) && inTakes[i].end <= inRange.end) mTakes[i] = inTakes[i];
    std::int64_t start = inRange.start;
    for (const Piece& piece : inPieces.GetPieces(inRange.start, inRange.end)) {
        const Range place(start, start + piece.length);
        start = place.end;
        if (!isLater(piece.source, piece.sourceOffset)) continue;
        PutAudio(place.start, PieceTable({piece}), nullptr, true);
        ioSince.Join({place, place});
    }
}

bool AudioSourceChannel::Trim(std::int64_t inAmount) {
    const ScLocker lock(mMutex, "vtb::AudioSourceChannel::Trim");
    return inAmount < 1 || RemoveAudio(GetDuration() - std::min(inAmount, GetDuration()), GetDuration(), true);
}

bool AudioSourceChannel::ExtendBlock(std::int64_t inBlockStart, std::int64_t inCount, const float* inSamples) {
    const ScLocker lock(mMutex, "vtb::AudioSourceChannel::ExtendBlock");
    const Piece block = mPieces.GetPiece(inBlockStart);
    if (!block.source || inCount < 0) return false;
    const std::int64_t end = GrowBlock(inBlockStart, block, inCount);
    if (end < 0) return false;
    UpdatePeakDataRanges(mPeaks->AddAudioData(end, inCount, inSamples));
    return true;
}

/// Over what follows. Returns where the block ended before, and the peaks are to go; -1 when that is too far away.
std::int64_t AudioSourceChannel::GrowBlock(std::int64_t inStart, Piece inBlock, std::int64_t inCount) {
    FitPeaks();
    const std::int64_t end = inStart + inBlock.length, duration = GetDuration();
    inBlock.length += inCount;
    if (!PutPieces(inStart, PieceTable({inBlock}), true)) return -1;
    if (end < duration) mPeaks->AddSilentAudioData(duration, end + inCount - duration);  // room for them all
    return end;
}

void AudioSourceChannel::BeginTake(RunningTake inTake) {
    const ScLocker lock(mMutex, "vtb::AudioSourceChannel::BeginTake");
    if (inTake.count == 0) return mTakes.push_back(inTake);
    const auto before = std::ranges::find_if(
        mTakes, [&](const RunningTake& inPass) { return inPass.source->GetFile() == inTake.source->GetFile(); });
    if (before == mTakes.end()) return;  // it has ended
    inTake.passes = before->GetPlace();
    inTake.room = std::max<std::int64_t>(before->end + before->room - inTake.end, 0);
    *before = inTake;
}

/// What joins the samples before it makes their block longer: a take is one, however often it grows.
TakeGrowth AudioSourceChannel::GrowTake(const AudioSource::Ptr& inSource, const pk::PeakData::Ptr& inPeaks) {
    const ScLocker lock(mMutex, "vtb::AudioSourceChannel::GrowTake");
    const auto take = std::ranges::find(mTakes, inSource, &RunningTake::source);
    if (take == mTakes.end()) return {};
    const Range added(take->end, take->end + inPeaks->GetEndOffset() - inPeaks->GetStartOffset());
    const std::int64_t count = added.end - added.start;
    inPeaks->SetStartOffset(added.start);
    ExtendSilence(added.start);
    Piece before;
    std::int64_t start = 0;
    mPieces.ForEach(added.start - 1, added.start, [&](std::int64_t inPieceStart, const Piece& inPiece) {
        start = inPieceStart;
        before = inPiece;
    });
    const bool joins = before.source == inSource && start + before.length == added.start &&
                       before.sourceOffset + before.length == take->count;
    if (!joins)
        PutAudio(added.start, PieceTable({Piece{count, take->count, inSource}}), inPeaks, true);
    else if (GrowBlock(start, before, count) >= 0)
        UpdatePeakDataRanges(mPeaks->AddPeaks(inPeaks));
    take->count += count;
    take->end = added.end;
    take->room = std::max<std::int64_t>(take->room - count, 0);
    return {added, {take->start, take->end}};
}

void AudioSourceChannel::ChangeTake(const AudioSource::Ptr& inSource,
                                    const std::function<void(RunningTake&)>& inChange) {
    const ScLocker lock(mMutex, "vtb::AudioSourceChannel::ChangeTake");
    const auto take = std::ranges::find(mTakes, inSource, &RunningTake::source);
    if (take != mTakes.end()) inChange(*take);
}

void AudioSourceChannel::EndTake(const AudioSource::Ptr& inSource) {
    const ScLocker lock(mMutex, "vtb::AudioSourceChannel::EndTake");
    std::erase_if(mTakes, [&](const RunningTake& inTake) { return inTake.source == inSource; });
}

std::vector<RunningTake> AudioSourceChannel::GetTakes() const {
    const ScLocker lock(mMutex, "vtb::AudioSourceChannel::GetTakes");
    return mTakes;
}

/// The range has got another length. What is put in right where a take goes on comes before that.
void AudioSourceChannel::MoveTakes(std::int64_t inStart, std::int64_t inEnd, std::int64_t inCount) {
    const std::int64_t end = inStart + inCount;
    for (RunningTake& take : mTakes)
        for (std::int64_t* const place : {&take.start, &take.end, &take.passes.start, &take.passes.end})
            *place = *place >= inEnd ? *place + end - inEnd : std::min(*place, end);
}

PieceTable AudioSourceChannel::GetPieces() const {
    const ScLocker lock(mMutex, "vtb::AudioSourceChannel::GetPieces");
    return mPieces;
}

boost::shared_ptr<AudioSourceBlockMap> AudioSourceChannel::CopyAllBlocksInTimeRange(std::int64_t inStart,
                                                                                    std::int64_t inEnd) const {
    const ScLocker lock(mMutex, "vtb::AudioSourceChannel::CopyAllBlocksInTimeRange");
    return MakeBlocks(mPieces, inStart, inEnd, 0);
}

AudioSourceChannelSelectionInfo AudioSourceChannel::CopyAllBlocksInTimeRangeExact(std::int64_t inStart,
                                                                                  std::int64_t inEnd) const {
    const ScLocker lock(mMutex, "vtb::AudioSourceChannel::CopyAllBlocksInTimeRangeExact");
    AudioSourceChannelSelectionInfo info;
    info.sampleRate = GetSampleRate();
    info.channelLabel = GetChannelLabel();
    const std::int64_t duration = GetDuration();
    std::ranges::copy_if(mTakes, std::back_inserter(info.takes), [=](const RunningTake& inTake) {
        return inTake.end >= inStart && (inTake.end <= inEnd || inEnd >= duration);  // it may begin behind the end
    });
    if (duration == 0) return info;
    info.startTime = inStart;
    info.length = inEnd - inStart;
    info.peakData = mPeaks->GetRange(inStart, inEnd - inStart);
    info.blocks = SelectedBlocks(std::max<std::int64_t>(inStart, 0), mPieces.Copy(inStart, inEnd));
    return info;
}

pk::PeakChannel::Ptr AudioSourceChannel::GetPeakChannel() const {
    const ScLocker lock(mMutex, "vtb::AudioSourceChannel::GetPeakChannel");
    return mPeaks;
}

void AudioSourceChannel::SetPeakChannel(const pk::PeakChannel::Ptr& inPeaks) {
    const ScLocker lock(mMutex, "vtb::AudioSourceChannel::SetPeakChannel");
    if (!inPeaks || inPeaks == mPeaks) return;
    FitPeaks();
    const bool isNothingKnown = mPeaks->CountOutdated() == GetDuration();
    if (!isNothingKnown && inPeaks->GetDuration() != GetDuration()) return;
    mPeaks = inPeaks;
    FitPeaks();
}

void AudioSourceChannel::RecalcPeakData(const pk::PeakChannel::Ptr& inTarget, std::int64_t inStart,
                                        std::int64_t inCount, float* ioBuffer) {
    const ScLocker lock(mMutex, "vtb::AudioSourceChannel::RecalcPeakData");
    const pk::PeakChannel::Ptr peaks = inTarget ? inTarget : mPeaks;
    const std::int64_t piece = ioBuffer ? inCount : std::min(inCount, kPeakPiece);
    float* const samples = ioBuffer ? ioBuffer : GetScratchSamples(piece);
    for (std::int64_t done = 0; done < inCount; done += piece) {
        const std::int64_t count = std::min(piece, inCount - done);
        const bool isRead = GetAudioData(inStart + done, count, samples, false);
        peaks->AddAudioData(inStart + done, count, samples);
        if (!isRead) peaks->Outdate(inStart + done, inStart + done + count);
    }
}

void AudioSourceChannel::OutdatePeakData(std::int64_t inStart, std::int64_t inEnd) {
    const ScLocker lock(mMutex, "vtb::AudioSourceChannel::OutdatePeakData");
    FitPeaks();
    mPeaks->Outdate(inStart, inEnd);
    ++mPeakRequests;
}

std::int64_t AudioSourceChannel::CountOutdatedPeakData() const {
    const ScLocker lock(mMutex, "vtb::AudioSourceChannel::CountOutdatedPeakData");
    return mPeaks->CountOutdated() + std::abs(GetDuration() - mPeaks->GetDuration());
}

std::int64_t AudioSourceChannel::ScanPeakData(std::int64_t inCount, PeakScan& ioScan, float* ioBuffer) {
    pk::PeakSpan span;
    std::vector<Piece> pieces;
    std::uint64_t requests = 0;
    {
        const ScLocker lock(mMutex, "vtb::AudioSourceChannel::ScanPeakData");
        FitPeaks();
        if (!IsThereMoreToScan(ioScan)) return 0;
        span = mPeaks->FindOutdated(ioScan.position, inCount);
        if (span.start == span.end) span = mPeaks->FindOutdated(0, inCount);
        pieces = mPieces.GetPieces(span.start, span.end);
        requests = mPeakRequests;
    }
    const std::int64_t count = span.end - span.start;
    const bool isRead = AudioExcerpt(PieceTable(pieces), 0, count, 0, GetSampleRate()).Read(ioBuffer);

    const ScLocker lock(mMutex, "vtb::AudioSourceChannel::ScanPeakData");
    const bool isAsRead = mPieces.GetPieces(span.start, span.end) == pieces;
    if (isAsRead && isRead) mPeaks->AddAudioData(span.start, count, ioBuffer);
    if (requests != mPeakRequests) mPeaks->Outdate(span.start, span.end);  // shown, but to be measured again
    ioScan = {span.end, isRead ? 0 : ioScan.unread + count};
    return count;
}

/// What a drive that sleeps doesn't give is left to a scan.
void AudioSourceChannel::UpdatePeakDataRanges(const pk::PeakChannel::Ranges& inRanges) {
    const afs::Patience patience;
    for (const auto& range : inRanges) RecalcPeakData(nullptr, range.start, range.end - range.start, nullptr);
}

/// Others write into the peaks too, for example when they load them from a file.
void AudioSourceChannel::FitPeaks() {
    const std::int64_t end = GetDuration(), covered = mPeaks->GetDuration();
    if (covered < end) mPeaks->InsertPeak(CreateWidePeak(covered, end - covered, pk::PeakState::Outdated));
    if (covered > end) mPeaks->DeletePeak(end, covered - end);
}

void AudioSourceChannel::SetSpecEditSampleRate(int inRate) {
    mSpecReader->SetSampleRate(inRate);
}

void AudioSourceChannel::SetSpecEditRange(std::int64_t inStart, std::int64_t inLength, double inLowFrequency,
                                          double inHighFrequency) {
    mSpecReader->SetRange(inStart, inLength, inLowFrequency, inHighFrequency);
}

bool AudioSourceChannel::ClearSpecEditRange() {
    return mSpecReader->ClearRange();
}

void AudioSourceChannel::SetSpecEditBitMask(const boost::intrusive_ptr<spectral::BitMask>& inMask) {
    mSpecReader->SetBitMask(spectral::BitMask::CreateByCopy(inMask));  // the caller goes on painting it
}

bool AudioSourceChannel::HasValidSpectralSelection() const {
    return mSpecReader->HasRange();
}

boost::intrusive_ptr<AudioComponent> AudioSourceChannel::GetVtComp() const {
    return mEffectComponent;
}

void AudioSourceChannel::SetVtComponent(const boost::intrusive_ptr<lumaudiofilterhost::AudioFilter>& inEffect) {
    mEffectComponent->SetVtComponent(inEffect);
}

boost::intrusive_ptr<AudioComponent> AudioSourceChannel::GetMuteComp() const {
    return mMuteComponent;
}

void AudioSourceChannel::SetMute(bool inMute) {
    mMuteComponent->SetParam(AudioMuteComponent::kMute, inMute ? 1.0f : 0.0f);
}

bool AudioSourceChannel::IsMuted() const {
    return mMuteComponent->GetParam(AudioMuteComponent::kMute) == 1.0f;
}

}  // namespace vtb
