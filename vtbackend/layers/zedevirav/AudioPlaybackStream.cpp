#include "vtbackend/layers/vuridevideraz/Utility.h"
#include "vtbackend/layers/zedevirav/AudioRecording.h"
#include "vtbackend/layers/zedevirav/PrefetchReader.h"
#include "vtbackend/layers/zedevirav/Streams.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <utility>

namespace zedevirav {

namespace vectors = vuridevideraz::utility;
using zodedezezuriz::AudioFormat;
using Reader = PrefetchReader<AudioFrame*>;
using Plan = PrefetchPlan<AudioFrame*>;

namespace {

constexpr std::int64_t kLongestBlock = 8192;
constexpr std::size_t kMostChannels = 64;

}  // namespace

/// The entries that are being read from, with the buffer that their blocks are handed out in.
///
/// Whoever asks may already know of more channels than there were when the set was made. He finds silence there.
class AudioPlaybackStream::QueueSet {
public:
    QueueSet(std::vector<QueueEntry*> inEntries, std::size_t inChannels, std::int64_t inBlockSize)
        : entries(std::move(inEntries)),
          channels(GetMostChannels(entries, inChannels)),
          blockSize(std::max(inBlockSize, kLongestBlock)),
          mBlock(channels, static_cast<std::size_t>(blockSize)),
          mSilence(static_cast<std::size_t>(blockSize)) {
        mPointers.fill(mSilence.data());
        std::copy_n(mBlock.GetBuffers(), channels, mPointers.begin());
    }

    Reader* GetReader(int inSource) const {
        const bool isThere = inSource >= 0 && static_cast<std::size_t>(inSource) < entries.size();
        return isThere ? &entries[static_cast<std::size_t>(inSource)]->GetStreamQueue()->GetReader() : nullptr;
    }

    float** GetBlock() { return mPointers.data(); }

    const std::vector<QueueEntry*> entries;
    const std::size_t channels;  ///< at most kMostChannels
    const std::int64_t blockSize;

private:
    static std::size_t GetMostChannels(const std::vector<QueueEntry*>& inEntries, std::size_t inChannels) {
        for (const QueueEntry* entry : inEntries)
            inChannels = std::max(inChannels, entry->GetStreamQueue()->GetChannelCount());
        return std::min(inChannels, kMostChannels);
    }

    const ScopedAudioBuffer mBlock;
    std::vector<float> mSilence;
    std::array<float*, kMostChannels> mPointers;
};

AudioPlaybackStream::AudioPlaybackStream(std::int64_t inSampleRate, std::int64_t inBlockSize,
                                         const PrefetchSourceVector<AudioFrame*>& inSources, std::int64_t inDuration,
                                         std::uint64_t inChannelBuffersPerFrame, bool)
    : mFormat(
          AudioFormat::CreateDefaultAudioFormat(inChannelBuffersPerFrame, static_cast<std::int32_t>(inSampleRate))) {
    Init(inSampleRate, inBlockSize, inSources, inDuration);
}

AudioPlaybackStream::AudioPlaybackStream(boost::intrusive_ptr<AudioPlaybackStream> inPrefetchStream)
    : mQueues(CreateQueueSet({})) {
    if (!inPrefetchStream) return;
    mFormat = inPrefetchStream->GetAudioFormat();
    SetTimeScale(inPrefetchStream->GetTimeScale());
    SetSampleSize(inPrefetchStream->GetSampleSize());
}

AudioPlaybackStream::~AudioPlaybackStream() {
    for (QueueEntry* entry : GetPrefetchQueues()) delete entry;
}

void AudioPlaybackStream::Init(std::int64_t inSampleRate, std::int64_t inBlockSize,
                               const PrefetchSourceVector<AudioFrame*>& inSources, std::int64_t inDuration) {
    SetTimeScale(inSampleRate);
    SetSampleSize(inBlockSize);
    SetDuration(inDuration);
    std::vector<QueueEntry*> entries;
    for (PrefetchSource<AudioFrame*>* source : inSources)
        entries.push_back(
            new QueueEntry(std::make_shared<AudioStreamPrefetchQueue>(source, mFormat, inDuration, true)));
    std::shared_ptr<QueueSet> set = CreateQueueSet(std::move(entries));
    SwapPrefetchQueues(set);
    for (QueueEntry* entry : set ? set->entries : std::vector<QueueEntry*>()) delete entry;
}

// ---- Sources

std::vector<AudioPlaybackStream::QueueEntry*> AudioPlaybackStream::GetPrefetchQueues() const {
    return mQueues ? mQueues->entries : std::vector<QueueEntry*>();
}

std::shared_ptr<AudioPlaybackStream::QueueSet> AudioPlaybackStream::CreateQueueSet(
    std::vector<QueueEntry*> inEntries) const {
    return std::make_shared<QueueSet>(std::move(inEntries), GetNumChannels(), GetSampleSize());
}

void AudioPlaybackStream::SwapPrefetchQueues(std::shared_ptr<QueueSet>& ioSet) {
    for (const QueueEntry* entry : ioSet->entries) entry->GetStreamQueue()->GetReader().SetPlan(&GetPlan());
    mQueues.swap(ioSet);
}

int AudioPlaybackStream::GetNumSources() const {
    return static_cast<int>(mQueues->entries.size());
}

void AudioPlaybackStream::ResetPrefetch(int, int inSource) {
    if (Reader* const reader = mQueues->GetReader(inSource)) reader->Restart();
}

void AudioPlaybackStream::SetInitialDelay(int inSource, std::int64_t inDelay) {
    Reader* const reader = mQueues->GetReader(inSource);
    if (!reader || reader->GetInitialDelay() == inDelay) return;
    reader->SetInitialDelay(inDelay);
    reader->Restart();
}

std::int64_t AudioPlaybackStream::GetInitialDelay(int inSource) const {
    const Reader* const reader = mQueues->GetReader(inSource);
    return reader ? reader->GetInitialDelay() : 0;
}

bool AudioPlaybackStream::AreSourcesReady() const {
    return std::all_of(mQueues->entries.begin(), mQueues->entries.end(),
                       [](const QueueEntry* inEntry) { return inEntry->GetStreamQueue()->GetReader().IsReady(); });
}

namespace {

/// A block in pieces that neither cross the end of a frame nor that of the loop.
class Pieces {
public:
    struct Piece {
        std::int64_t frame, inFrame, inBlock, count;
    };

    Pieces(const Reader& inReader, const Plan& inPlan, std::int64_t inPosition, std::int64_t inCount)
        : mReader(inReader), mBack(inPlan.loopBack), mEnd(inPlan.loopEnd), mPosition(inPosition), mCount(inCount) {
        // Beyond the loop's end it is the loop that goes on there, as far as it is not a matter of reading ahead.
        if (mEnd != Plan::kNoLoop && mPosition >= mEnd) mPosition = mBack + (mPosition - mEnd) % (mEnd - mBack);
    }
    bool IsAtEnd() const { return mDone == mCount; }
    Piece TakeNext() {
        if (mPosition == mEnd) mPosition = mBack;
        const std::int64_t length = mReader.GetSamplesPerFrame(), frame = mReader.ToFrame(mPosition);
        const std::int64_t inFrame = mPosition - frame * length;
        std::int64_t count = std::min(mCount - mDone, length - inFrame);
        if (mPosition < mEnd) count = std::min(count, mEnd - mPosition);
        const Piece piece{frame, inFrame, mDone, count};
        mPosition += count;
        mDone += count;
        return piece;
    }

private:
    const Reader& mReader;
    const std::int64_t mBack, mEnd;
    std::int64_t mPosition;
    const std::int64_t mCount;
    std::int64_t mDone = 0;
};

void CopyPiece(const AudioFrame* inFrame, const Pieces::Piece& inPiece, float* const* outChannels,
               std::size_t inChannels) {
    const auto count = static_cast<std::size_t>(inPiece.count);
    const bool hasSamples = inFrame && inFrame->buffers;
    // A source that does not say how many channels its frames have gives as many as the stream.
    const std::size_t filled = !hasSamples ? 0 : inFrame->channelCount ? inFrame->channelCount : inChannels;
    for (std::size_t c = 0; c < inChannels; ++c) {
        float* const target = outChannels[c] + inPiece.inBlock;
        if (c < filled)
            vectors::Copy(count, inFrame->buffers[c] + inPiece.inFrame, target);
        else
            vectors::Zero(count, target);
    }
}

}  // namespace

bool AudioPlaybackStream::HasMedia(std::int64_t inPosition, std::int64_t inCount) {
    if (!IsReading()) return true;
    bool isThere = true;
    for (const QueueEntry* entry : mQueues->entries) {
        Reader& reader = entry->GetStreamQueue()->GetReader();
        for (Pieces pieces(reader, GetPlan(), inPosition + reader.GetLead(), inCount); isThere && !pieces.IsAtEnd();)
            isThere = reader.HasFrame(pieces.TakeNext().frame);
    }
    return isThere;
}

bool AudioPlaybackStream::GetAudioData(int inSource, std::int64_t inPosition, std::int64_t inCount,
                                       float*** outBuffers) {
    return GetAudioDataImpl(inSource, inPosition, inCount, outBuffers);
}

bool AudioPlaybackStream::GetAudioDataImpl(int inSource, std::int64_t inPosition, std::int64_t inCount,
                                           float*** outBuffers) {
    QueueSet& queues = *mQueues;
    *outBuffers = nullptr;
    if (inCount < 0 || inCount > queues.blockSize) return false;
    float** const block = queues.GetBlock();
    if (queues.entries.empty()) {
        for (std::size_t c = 0; c < queues.channels; ++c) vectors::Zero(static_cast<std::size_t>(inCount), block[c]);
        *outBuffers = block;
        return true;
    }
    Reader* const reader = queues.GetReader(inSource);
    if (!reader) return false;
    *outBuffers = block;
    const Plan& plan = GetPlan();
    std::int64_t first = 0, last = 0, missing = -1;
    bool isComplete = true;
    for (Pieces pieces(*reader, plan, inPosition, inCount); !pieces.IsAtEnd();) {
        const Pieces::Piece piece = pieces.TakeNext();
        if (piece.inBlock == 0) first = piece.frame;
        last = piece.frame;
        const Reader::Pin frame = reader->GetFrame(piece.frame);
        CopyPiece(frame ? frame.GetFrame() : nullptr, piece, block, queues.channels);
        if (!frame && (isComplete || plan.isReverse)) missing = piece.frame;
        isComplete &= bool(frame);
    }
    reader->SetReadingFrame(plan.isReverse ? last : first);
    if (!isComplete) {
        if (mResetsOnMiss) reader->ReportMiss(missing);
        return false;
    }
    if (mHandlesReverse && plan.isReverse)
        for (std::size_t c = 0; c < queues.channels; ++c) std::reverse(block[c], block[c] + inCount);
    return true;
}

bool AudioPlaybackStream::HonorLoopOnContentDuration() const {
    return false;
}

// A block joins the next one only while the position moves by what is heard.
void AudioPlaybackStream::GetFadeInOutScrubRequest(std::int64_t inPosition, std::int64_t inCount, bool& outFadeIn,
                                                   bool& outFadeOut, float& ioSpeed) {
    const bool isReverse = ioSpeed < 0.0f;
    const std::int64_t begin = isReverse ? inPosition + inCount : inPosition;
    outFadeIn = begin != mJoinedPosition;
    outFadeOut = std::abs(ioSpeed) != 1.0f;
    mJoinedPosition = outFadeOut ? kInvalidPunchTime : isReverse ? inPosition : inPosition + inCount;
}

void AudioPlaybackStream::SetExtraDeviceChannelOutput(const std::set<int>& inChannels, bool) {
    mExtraDeviceChannels = inChannels;
}

}  // namespace zedevirav
