#include "vtbackend/layers/lumaudiodevice/AudioDevice.h"
#include "vtbackend/layers/vidavad/SpanTree.h"
#include "vtbackend/layers/vuridevideraz/Utility.h"
#include "vtbackend/layers/zedevirav/AudioRecording.h"
#include "vtbackend/layers/zedevirav/StreamReading.h"
#include "vtbackend/layers/zedevirav/Streams.h"

#include <algorithm>
#include <array>
#include <cmath>

namespace zedevirav {

namespace vectors = vuridevideraz::utility;
using zodedezezuriz::AudioFormat;
using zodedezezuriz::kMostChannels;
using Reader = PrefetchReader<AudioFrame*>;

/// What is read from, by number. Sets have in common what is the same in them.
struct AudioPlaybackStream::QueueSet {
    using Entries = vidavad::utility::SpanTree<std::shared_ptr<QueueEntry>>;

    static std::vector<Entries::Span> GetSpans(const Sources& inSources) {
        std::vector<Entries::Span> spans;
        spans.reserve(inSources.size());
        for (const Source& source : inSources) spans.push_back({source.number, source.number + 1, source.entry});
        return spans;
    }
    Reader* GetReader(int inSource) const {
        Reader* found = nullptr;
        entries.ForEachIn(inSource, std::int64_t{inSource} + 1, [&](const std::shared_ptr<QueueEntry>& inEntry) {
            found = inEntry->GetStreamQueue()->GetReader().get();
        });
        return found;
    }

    Entries entries;
};

/// What a block is handed out in.
///
/// Whoever asks may already know of more channels than there were when it was made. He finds silence there.
struct AudioPlaybackStream::Block {
    Block(std::size_t inChannels, std::int64_t inLength)
        : channels(inChannels),
          length(inLength),
          samples(channels + 1, static_cast<std::size_t>(length)),
          silence(samples.GetBuffers()[channels]) {
        vectors::Zero(static_cast<std::size_t>(length), silence);
        pointers.fill(silence);
        std::copy_n(samples.GetBuffers(), channels, pointers.begin());
    }

    const std::size_t channels;  ///< at most kMostChannels
    const std::int64_t length;
    const ScopedAudioBuffer samples;
    float* const silence;
    std::array<float*, kMostChannels> pointers;
};

AudioPlaybackStream::AudioPlaybackStream(std::int64_t inSampleRate, std::int64_t inBlockSize,
                                         const PrefetchSourceVector<AudioFrame*>& inSources, std::int64_t inDuration,
                                         std::uint64_t inChannelBuffersPerFrame, bool)
    : mFormat(AudioFormat::CreateDefaultAudioFormat(inChannelBuffersPerFrame, static_cast<std::int32_t>(inSampleRate))),
      mLatestQueues(std::make_shared<QueueSet>()) {
    Init(inSampleRate, inBlockSize, inSources, inDuration);
}

AudioPlaybackStream::AudioPlaybackStream(boost::intrusive_ptr<AudioPlaybackStream> inPrefetchStream)
    : mLatestQueues(std::make_shared<QueueSet>()), mQueues(mLatestQueues) {
    if (!inPrefetchStream) return;
    mFormat = inPrefetchStream->GetAudioFormat();
    SetTimeScale(inPrefetchStream->GetTimeScale());
    SetSampleSize(inPrefetchStream->GetSampleSize());
}

AudioPlaybackStream::~AudioPlaybackStream() = default;

void AudioPlaybackStream::Init(std::int64_t inSampleRate, std::int64_t inBlockSize,
                               const PrefetchSourceVector<AudioFrame*>& inSources, std::int64_t inDuration) {
    SetTimeScale(inSampleRate);
    SetSampleSize(inBlockSize);
    SetDuration(inDuration);
    Sources sources;
    for (PrefetchSource<AudioFrame*>* source : inSources)
        sources.push_back(
            {static_cast<int>(sources.size()), std::make_shared<QueueEntry>(std::make_shared<AudioStreamPrefetchQueue>(
                                                   source, mFormat, inDuration, true))});
    std::shared_ptr<QueueSet> set = ExchangeSources(mFixedSources, sources);
    mFixedSources.swap(sources);
    SwapPrefetchQueues(set);
}

// ---- Sources

std::shared_ptr<AudioPlaybackStream::QueueSet> AudioPlaybackStream::ExchangeSources(const Sources& inLeft,
                                                                                    const Sources& inNew) {
    const auto getReaders = [](const Sources& inSources) {
        StreamReading<AudioFrame*>::Readers readers;
        for (const Source& source : inSources) readers.push_back(source.entry->GetStreamQueue()->GetReader());
        return readers;
    };
    GetReading().Exchange(getReaders(inLeft), getReaders(inNew));
    for (const Source& source : inNew)
        mMostChannels = std::max(mMostChannels, source.entry->GetStreamQueue()->GetChannelCount());
    PrepareBlock();
    mLatestQueues = std::make_shared<QueueSet>(*mLatestQueues);
    mLatestQueues->entries.Change(QueueSet::GetSpans(inLeft), QueueSet::GetSpans(inNew));
    return mLatestQueues;
}

void AudioPlaybackStream::MoveSource(const QueueEntry& inEntry, std::int64_t inStart, std::int64_t inEnd) {
    GetReading().Move(inEntry.GetStreamQueue()->GetReader(), inStart, inEnd);
}

void AudioPlaybackStream::FollowOrder(const PlayOrder& inOrder) {
    PlaybackStreamTemplate::FollowOrder(inOrder);
    PrepareBlock();
}

/// Most players of a host are never started: they need none.
void AudioPlaybackStream::PrepareBlock() {
    if (!GetReading().GetPlan().Read()->isRunning) return;
    const std::size_t channels = std::min(std::max<std::size_t>(mMostChannels, GetNumChannels()), kMostChannels);
    const std::int64_t length = std::max<std::int64_t>(GetSampleSize(), lumaudiodevice::kLongestCycle);
    const Block* const block = mBlock;
    if (block && block->channels >= channels && block->length >= length) return;
    mBlock = mBlocks.emplace_back(std::make_unique<Block>(channels, length)).get();
}

int AudioPlaybackStream::GetNumSources() const {
    return static_cast<int>(mQueues->entries.GetCount());
}

void AudioPlaybackStream::ResetPrefetch(int, int inSource) {
    if (Reader* const reader = mQueues->GetReader(inSource)) reader->Renew();
}

void AudioPlaybackStream::SetInitialDelay(int inSource, std::int64_t inDelay) {
    Reader* const reader = mQueues->GetReader(inSource);
    if (!reader || reader->GetInitialDelay() == inDelay) return;
    reader->SetInitialDelay(inDelay);
    GetReading().GetPlan().Touch();
}

std::int64_t AudioPlaybackStream::GetInitialDelay(int inSource) const {
    const Reader* const reader = mQueues->GetReader(inSource);
    return reader ? reader->GetInitialDelay() : 0;
}

bool AudioPlaybackStream::HasMedia(const PlayOrder::Place& inPlace, std::int64_t inCount) const {
    return GetReading().HasMedia(inPlace, inCount);
}

PlayOrder AudioPlaybackStream::MakePlayOrder() const {
    PlayOrder order = PlaybackStreamTemplate::MakePlayOrder();
    if (order.Loops() && HonorLoopOnContentDuration()) order.loopEnd = GetDuration();
    if (!IsScrubbing()) order.SetPlayList(GetPlayList(), IsLooping());
    return order;
}

PlayListData AudioPlaybackStream::GetPlayList() const {
    return mFixedSources.empty() ? PlayListData() : mFixedSources.front().entry->GetStreamQueue()->GetPlayListData();
}

// ---- Blocks

namespace {

/// Copies as many samples of a frame as it has, and returns their number.
std::int64_t CopyFrame(const Reader& inReader, const PlayOrder::Piece& inPiece, std::int64_t inBlockPosition,
                       float* const* outChannels, std::size_t inChannels, bool& ioIsComplete) {
    const std::int64_t length = inReader.GetSamplesPerFrame(), number = ToFrame(inPiece.start, length);
    const std::int64_t inFrame = inPiece.start - number * length;
    const std::int64_t samples = std::min(inPiece.count, length - inFrame);
    const auto count = static_cast<std::size_t>(samples);
    const Reader::Pin pin = inReader.GetFrame(number);
    ioIsComplete &= bool(pin);
    const AudioFrame* const frame = pin ? pin.GetFrame() : nullptr;
    const bool hasSamples = frame && frame->buffers;
    // A source that does not say how many channels its frames have gives as many as the stream.
    const std::size_t filled = !hasSamples ? 0 : frame->channelCount ? frame->channelCount : inChannels;
    for (std::size_t c = 0; c < inChannels; ++c) {
        float* const target = outChannels[c] + inBlockPosition;
        if (c < filled)
            vectors::Copy(count, frame->buffers[c] + inFrame, target);
        else
            vectors::Zero(count, target);
    }
    return samples;
}

}  // namespace

bool AudioPlaybackStream::GetAudioData(int inSource, std::int64_t inPosition, std::int64_t inCount,
                                       float*** outBuffers) {
    return GetAudioDataImpl(inSource, inPosition, inCount, outBuffers);
}

bool AudioPlaybackStream::GetAudioDataImpl(int inSource, std::int64_t inPosition, std::int64_t inCount,
                                           float*** outBuffers) {
    *outBuffers = nullptr;
    Block* const block = mBlock;
    if (!block || inCount < 0 || inCount > block->length) return false;
    float** const channels = block->pointers.data();
    if (mQueues->entries.GetCount() == 0) {
        for (std::size_t c = 0; c < block->channels; ++c) vectors::Zero(static_cast<std::size_t>(inCount), channels[c]);
        *outBuffers = channels;
        return true;
    }
    const Reader* const reader = mQueues->GetReader(inSource);
    if (!reader) return false;
    *outBuffers = channels;
    const auto orders = GetReading().GetPlan().Read();
    const PlayOrder& order = orders->order;
    // Backwards, a block is handed out as it stands in the media.
    const bool turns = order.Loops() && !order.IsReverse();
    bool isComplete = true;
    for (std::int64_t done = 0, position = inPosition; done < inCount;) {
        PlayOrder::Piece piece{position, inCount - done, {}, true};
        if (turns) piece = order.GetPiece({position}, piece.count);
        const std::int64_t copied = CopyFrame(*reader, piece, done, channels, block->channels, isComplete);
        done += copied;
        position = piece.start + copied;
    }
    if (!HasPlayer()) GetReading().MoveTo({order.IsReverse() ? inPosition : inPosition + inCount}, false);
    if (mHandlesReverse && order.IsReverse())
        for (std::size_t c = 0; c < block->channels; ++c) std::reverse(channels[c], channels[c] + inCount);
    return isComplete;
}

// A block joins the next one only while the position moves by what is heard.
void AudioPlaybackStream::GetFadeInOutScrubRequest(std::int64_t inPosition, std::int64_t inCount, bool& outFadeIn,
                                                   bool& outFadeOut, float& ioSpeed) {
    const bool isReverse = ioSpeed < 0.0f;
    const std::int64_t begin = isReverse ? inPosition + inCount : inPosition;
    outFadeIn = begin != mJoinedPosition;
    outFadeOut = false;
    mJoinedPosition = isReverse ? inPosition : inPosition + inCount;
}

}  // namespace zedevirav
