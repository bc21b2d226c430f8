#include "vtbackend/PlayerSupport/MultitrackSequencePrefetchStream.h"

#include "vtbackend/AudioFileSubSystem/VirtualAudioFile.h"
#include "vtbackend/core/LockFreeLogger.h"
#include "vtbackend/layers/zedevirav/StreamMessageQueue.h"
#include "vtbackend/multitrack/AudioClip.h"
#include "vtbackend/multitrack/AudioClipTrack.h"
#include "vtbackend/multitrack/AudioSourceSequenceClip.h"
#include "vtbackend/multitrack/AudioTrackGroup.h"
#include "vtbackend/multitrack/ClipMove.h"
#include "vtbackend/multitrack/MultitrackSequence.h"
#include "vtbackend/PlayerSupport/AudioClipPrefetchSource.h"
#include "vtbackend/PlayerSupport/AudioClipTrackPrefetchSource.h"

#include <algorithm>
#include <array>
#include <mutex>
#include <utility>

namespace vtb {

using zedevirav::AudioFrame;
using zedevirav::AudioStreamPrefetchQueue;
using zedevirav::RealtimeMessage;

namespace {

constexpr std::int32_t kNoNumber = -1;

using Place = std::array<std::int64_t, 3>;  // decides which audio belongs to which time
Place GetPlace(const AudioClip& inClip) {
    return {inClip.GetStartTime(), inClip.GetEndTime(), inClip.GetContentInPoint()};
}

}  // namespace

/// Reads one clip, or one frozen track and its file.
struct MultitrackSequencePrefetchStream::Queue {
    bool IsUpToDate() const { return clip ? !hasOldFormat : track->GetPreRenderedFile() == file; }
    std::int32_t GetNumber() const { return clip ? clip->GetPrefetchSourceID() : track->GetPrefetchSourceID(); }
    void SetNumber(std::int32_t inNumber) const {
        if (clip)
            clip->SetPrefetchSourceID(inNumber);
        else
            track->SetPrefetchSourceID(inNumber);
    }

    AudioClipPtr clip;
    AudioClipTrackPtr track;
    AudioClipTrack::FilePtr file;
    std::shared_ptr<QueueEntry> entry;
    std::int32_t number = kNoNumber;  ///< under which it is read
    bool hasOldFormat = false;
    Place place{};
    boost::signals2::scoped_connection formatChanged, clipChanged, busyChanged;
};

/// Another thread may be using the installed set just when it is to be exchanged; then the message comes round again.
class MultitrackSequencePrefetchStream::UpdateMessage : public RealtimeMessage {
public:
    UpdateMessage(boost::intrusive_ptr<MultitrackSequencePrefetchStream> inStream, std::shared_ptr<QueueSet> inSet)
        : mStream(std::move(inStream)), mSet(std::move(inSet)), mRevision(mStream->mLatestRevision) {}

    Result ExecuteOnRealtimeThread() override {
        mIsInstalled = mStream->Install(mSet, mRevision);
        return kGoOn;
    }
    Result ExecuteOnControlThread() override { return mIsInstalled ? kFinished : kGoOn; }

private:
    const boost::intrusive_ptr<MultitrackSequencePrefetchStream> mStream;
    std::shared_ptr<QueueSet> mSet;  ///< afterwards the one before
    const std::uint32_t mRevision;
    bool mIsInstalled = false;
};

MultitrackSequencePrefetchStream::MultitrackSequencePrefetchStream(DocumentPtr inDocument, std::int64_t inBlockSize)
    : AudioPlaybackStream(inDocument->GetSampleRate(), inBlockSize, {}, inDocument->GetDuration(),
                          inDocument->GetChannelCount(), true),
      mDocument(std::move(inDocument)) {
    SetMessageQueueProcessingThread(zedevirav::QueuePump::kDeviceThread);
    GetMessageQueue()->Clear();  // until it plays for the first time, edits take effect at once
    ConnectDocument();
    const auto group = mDocument->GetAudioTrackGroup();
    const Tracks tracks(group->AudioClipTrackBegin(), group->AudioClipTrackEnd());
    if (auto set = CreateSet({}, tracks)) Install(set, mLatestRevision);
}

// ---- Following the document

void MultitrackSequencePrefetchStream::ConnectDocument() {
    MultitrackSequence& document = *mDocument;
    const auto follow = [this](boost::signals2::connection inConnection) { mConnections.emplace_back(inConnection); };
    const auto update = [this](const AudioClipTrackPtr& inTrack) { UpdateQueues({}, {inTrack}); };
    follow(document.ConnectAudioClipTrackAdded(update));
    follow(document.ConnectAudioTrackRemoved(
        [this](const auto& inTrack) { OnTrackRemoved(boost::dynamic_pointer_cast<AudioClipTrack>(inTrack)); }));
    follow(document.ConnectAudioSourceSequenceClipsAdded([this](const auto& inClips) { OnClipsAdded(inClips); }));
    follow(document.ConnectAudioSourceSequenceClipsRemoved([this](const auto& inClips) { OnClipsRemoved(inClips); }));
    follow(document.ConnectClipsMoved([this](const auto& inMoves) { OnClipsMoved(inMoves); }));
    follow(document.ConnectPreRenderedFileAdded(update));
    follow(document.ConnectDurationChanged([this](std::int64_t, std::int64_t inDuration) { SetDuration(inDuration); }));
}

void MultitrackSequencePrefetchStream::OnClipsAdded(const std::vector<PlacedClip>& inClips) {
    Clips clips;
    for (const auto& [clip, track] : inClips) {
        clips.insert(clip);
        ReadAnew(track.get());
        if (!clip->IsArmedForRecord()) continue;
        clip->SetPrefetchSourceID(kNoNumber);
        mClipsWithoutQueue.insert(clip);
    }
    UpdateQueues(std::move(clips));
}

void MultitrackSequencePrefetchStream::OnClipsRemoved(const std::vector<PlacedClip>& inClips) {
    Clips clips;
    for (const auto& [clip, track] : inClips) {
        clips.insert(clip);
        ReadAnew(track.get());
        mClipsWithoutQueue.erase(clip);
    }
    UpdateQueues(std::move(clips));
}

void MultitrackSequencePrefetchStream::OnTrackRemoved(const AudioClipTrackPtr& inTrack) {
    if (!inTrack) return;
    std::vector<AudioClipPtr> clips;
    inTrack->GetAudioClips(clips);
    for (const AudioClipPtr& clip : clips) mClipsWithoutQueue.erase(clip);
    UpdateQueues({}, {inTrack});
}

/// Moved, trimmed or slipped. On another track alone a clip goes on with what has been read, unless one of the two is
/// frozen.
void MultitrackSequencePrefetchStream::OnClipsMoved(const std::vector<ClipMove::Ptr>& inMoves) {
    Clips others;
    for (const ClipMove::Ptr& move : inMoves) {
        for (const boost::intrusive_ptr<Track>& track : {move->sourceTrack, move->destTrack}) ReadAnew(track.get());
        const auto* const clip = dynamic_cast<const AudioClip*>(move->clip.get());
        const auto* const track = dynamic_cast<const AudioClipTrack*>(move->destTrack.get());
        const auto found = mQueues.find(clip);
        if (found == mQueues.end() || (track && track->GetPreRenderedFile())) others.insert(move->clip);
        if (found == mQueues.end()) continue;
        if (found->second->place != GetPlace(*clip)) ReadAnew(*found->second);
    }
    UpdateQueues(std::move(others));
}

void MultitrackSequencePrefetchStream::ReadAllClipsBut(const std::set<AudioClipPtr>& inClips) {
    Clips clips;
    std::erase_if(mClipsWithoutQueue,
                  [&](const AudioClipPtr& inClip) { return !inClips.contains(inClip) && clips.insert(inClip).second; });
    UpdateQueues(std::move(clips));
}

void MultitrackSequencePrefetchStream::ResetPrefetch(int, int) {}

void MultitrackSequencePrefetchStream::OnClipFormatChanged(const AudioClipPtr& inClip) {
    const auto found = mQueues.find(inClip.get());
    if (found == mQueues.end()) return;
    found->second->hasOldFormat = true;
    UpdateQueues({inClip});
}

// ---- The set of queues

/// Of the clips, and the tracks with all that lies on them.
void MultitrackSequencePrefetchStream::UpdateQueues(Clips inClips, Tracks inTracks) {
    if (auto set = CreateSet(std::move(inClips), std::move(inTracks)))
        GetMessageQueue()->Post(new UpdateMessage(this, std::move(set)));
}

/// Null when there is the same to read of them as before.
auto MultitrackSequencePrefetchStream::CreateSet(Clips inClips, Tracks inTracks) -> std::shared_ptr<QueueSet> {
    std::vector<QueuePtr> added;
    Sources left, entered;
    const auto look = [&](const auto& inOwner, bool inIsRead) {
        const auto found = mQueues.find(inOwner.get());
        if (found != mQueues.end()) {
            const Queue& queue = *found->second;
            if (inIsRead && queue.IsUpToDate()) return;
            left.push_back({queue.number, queue.entry});
            mNumbers.erase(queue.number);
            mQueues.erase(found);
        }
        if (inIsRead) mQueues[inOwner.get()] = added.emplace_back(CreateQueue(inOwner));
    };
    const auto lookAtClips = [&](const Clips& inFound, bool inAreRead) {
        for (const auto& found : inFound) {
            const auto clip = boost::dynamic_pointer_cast<AudioClip>(found);
            if (clip) look(clip, inAreRead && !mClipsWithoutQueue.contains(clip));
        }
    };

    for (const AudioClipTrackPtr& track : inTracks) {
        std::vector<AudioClipPtr> clips;
        track->GetAudioClips(clips);
        inClips.insert(clips.begin(), clips.end());
    }
    const auto group = mDocument->GetAudioTrackGroup();
    for (auto track = group->AudioClipTrackBegin(); track != group->AudioClipTrackEnd(); ++track) {
        const bool isFrozen = (*track)->GetPreRenderedFile() != nullptr;
        if (inTracks.erase(*track) > 0) look(*track, isFrozen);
        if (!isFrozen) lookAtClips((*track)->ExtractClips(inClips), true);
    }
    lookAtClips(inClips, false);
    for (const AudioClipTrackPtr& track : inTracks) look(track, false);
    if (left.empty() && added.empty()) return nullptr;

    GiveNumbers(added);
    for (const QueuePtr& queue : added) entered.push_back({queue->number, queue->entry});
    ++mLatestRevision;
    return ExchangeSources(left, entered);
}

/// A clip or track that has a number keeps it, for another player of the session may be reading under it. Only copies,
/// and clips that come back after their number was given away, get a new one.
void MultitrackSequencePrefetchStream::GiveNumbers(const std::vector<QueuePtr>& inAdded) {
    std::set<std::int32_t> others{kNoNumber};
    for (const AudioClipPtr& clip : mClipsWithoutQueue) others.insert(clip->GetPrefetchSourceID());
    std::vector<QueuePtr> withoutNumber;
    for (const QueuePtr& queue : inAdded) {
        queue->number = queue->GetNumber();
        if (others.contains(queue->number) || !mNumbers.insert(queue->number).second) withoutNumber.push_back(queue);
    }
    mLastNumber = std::max({mLastNumber, *others.rbegin(), mNumbers.empty() ? kNoNumber : *mNumbers.rbegin()});
    for (const QueuePtr& queue : withoutNumber) {
        queue->number = ++mLastNumber;
        queue->SetNumber(queue->number);
        mNumbers.insert(queue->number);
    }
}

auto MultitrackSequencePrefetchStream::CreateQueue(const AudioClipPtr& inClip) -> QueuePtr {
    const auto queue = std::make_shared<Queue>();
    queue->clip = inClip;
    queue->place = GetPlace(*inClip);
    queue->entry = std::make_shared<QueueEntry>(std::make_shared<AudioStreamPrefetchQueue>(
        new AudioClipPrefetchSource(inClip, mDocument), inClip->GetAudioFormat(), inClip->GetDuration(), true));
    queue->formatChanged = inClip->GetFormatChangedSignal().connect(
        [this](const AudioClipPtr& inChanged) { OnClipFormatChanged(inChanged); });
    queue->entry->GetStreamQueue()->SetSpan(inClip->GetStartTime(), inClip->GetEndTime());
    const auto readAnew = [this, queue = queue.get()](const auto&, bool) { ReadAnew(*queue); };
    queue->clipChanged = inClip->GetClipContentChangedSignal().connect(readAnew);
    queue->busyChanged = inClip->GetClipBusyStateChangedSignal().connect(readAnew);
    return queue;
}

auto MultitrackSequencePrefetchStream::CreateQueue(const AudioClipTrackPtr& inTrack) const -> QueuePtr {
    const auto queue = std::make_shared<Queue>();
    queue->track = inTrack;
    queue->file = inTrack->GetPreRenderedFile();
    queue->entry = std::make_shared<QueueEntry>(std::make_shared<AudioStreamPrefetchQueue>(
        new AudioClipTrackPrefetchSource(mDocument, inTrack), inTrack->GetAudioFormat(),
        inTrack->ClipContainer::GetDuration(), true));
    return queue;
}

/// The file of a frozen track begins with its first clip, wherever that lies by now.
void MultitrackSequencePrefetchStream::ReadAnew(const Track* inTrack) {
    const auto found = mQueues.find(dynamic_cast<const AudioClipTrack*>(inTrack));
    if (found != mQueues.end()) found->second->entry->GetStreamQueue()->Flush();
}

/// The clip has changed.
void MultitrackSequencePrefetchStream::ReadAnew(Queue& ioQueue) {
    ioQueue.place = GetPlace(*ioQueue.clip);
    MoveSource(*ioQueue.entry, ioQueue.clip->GetStartTime(), ioQueue.clip->GetEndTime());
    ioQueue.entry->GetStreamQueue()->Flush();
}

/// Between two blocks. False: somebody is using the set at this moment.
bool MultitrackSequencePrefetchStream::Install(std::shared_ptr<QueueSet>& ioSet, std::uint32_t inRevision) {
    std::unique_lock lock(mSetLock, std::try_to_lock);
    if (!lock && GetMessageQueue()->GetProcessing()) return false;
    if (!lock) lock.lock();  // no device waits while nothing plays
    if (mInstalledRevision > inRevision) return true;
    mInstalledRevision = inRevision;
    SwapPrefetchQueues(ioSet);
    return true;
}

/// What was edited in the last block still takes effect, and from now on every edit does at once.
void MultitrackSequencePrefetchStream::StopSynchronous() {
    AudioPlaybackStream::StopSynchronous();
    RunWaitingMessages();
}

// ---- Reading

bool MultitrackSequencePrefetchStream::GetAudioDataImpl(int inNumber, std::int64_t inPosition, std::int64_t inCount,
                                                        float*** outBuffers) {
    const std::shared_lock lock(mSetLock, std::try_to_lock);
    if (lock) return AudioPlaybackStream::GetAudioDataImpl(inNumber, inPosition, inCount, outBuffers);
    if (const auto& logger = LockFreeLogger::Get()) logger->LogEvent("AudioRenderChain", "Prefetch", "Dropout");
    *outBuffers = nullptr;
    return false;
}

}  // namespace vtb
