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

/// Reads one clip, or one frozen track and its file. Ends on the control side.
struct MultitrackSequencePrefetchStream::Queue {
    bool IsUpToDate() const { return clip ? !hasOldFormat : track->GetPreRenderedFile() == file; }
    std::int32_t GetNumber() const { return clip ? clip->GetPrefetchSourceID() : track->GetPrefetchSourceID(); }
    void SetNumber(std::int32_t inNumber) const {
        if (clip)
            clip->SetPrefetchSourceID(inNumber);
        else
            track->SetPrefetchSourceID(inNumber);
    }
    /// The clip has changed.
    void ReadAnew() const {
        entry->GetStreamQueue()->SetSpan(clip->GetStartTime(), clip->GetEndTime());
        entry->GetStreamQueue()->Flush();
    }

    AudioClipPtr clip;
    AudioClipTrackPtr track;
    AudioClipTrack::FilePtr file;
    std::unique_ptr<QueueEntry> entry;
    bool hasOldFormat = false;
    Place place{};
    boost::signals2::scoped_connection formatChanged, clipChanged, busyChanged;
};

/// What the render side is to know after an edit.
struct MultitrackSequencePrefetchStream::Update {
    std::uint32_t revision = 0;
    std::vector<QueuePtr> queues;  ///< by number
    std::vector<std::int32_t> numbers;
    std::shared_ptr<QueueSet> set;
    std::vector<QueuePtr> left;
};

/// Another thread may be using the installed set just when it is to be exchanged; then the message comes round again.
class MultitrackSequencePrefetchStream::UpdateMessage : public RealtimeMessage {
public:
    UpdateMessage(boost::intrusive_ptr<MultitrackSequencePrefetchStream> inStream, std::unique_ptr<Update> inUpdate)
        : mStream(std::move(inStream)), mUpdate(std::move(inUpdate)) {}

    Result ExecuteOnRealtimeThread() override {
        mIsInstalled = mStream->Install(*mUpdate);
        return kGoOn;
    }
    Result ExecuteOnControlThread() override { return mIsInstalled ? kFinished : kGoOn; }

private:
    const boost::intrusive_ptr<MultitrackSequencePrefetchStream> mStream;
    const std::unique_ptr<Update> mUpdate;
    bool mIsInstalled = false;
};

MultitrackSequencePrefetchStream::MultitrackSequencePrefetchStream(DocumentPtr inDocument, std::int64_t inBlockSize)
    : AudioPlaybackStream(inDocument->GetSampleRate(), inBlockSize, {}, inDocument->GetDuration(),
                          inDocument->GetChannelCount(), true),
      mDocument(std::move(inDocument)) {
    SetMessageQueueProcessingThread(zedevirav::QueuePump::kDeviceThread);
    GetMessageQueue()->Clear();  // until it plays for the first time, edits take effect at once
    ConnectDocument();
    if (const auto update = CreateUpdate()) Install(*update);
}

/// The base would delete the queues of its set.
MultitrackSequencePrefetchStream::~MultitrackSequencePrefetchStream() {
    std::shared_ptr<QueueSet> set = CreateQueueSet({});
    SwapPrefetchQueues(set);
}

// ---- Following the document

void MultitrackSequencePrefetchStream::ConnectDocument() {
    MultitrackSequence& document = *mDocument;
    const auto follow = [this](boost::signals2::connection inConnection) { mConnections.emplace_back(inConnection); };
    const auto update = [this](const auto&) { UpdateQueues(); };
    follow(document.ConnectAudioClipTrackAdded(update));
    follow(document.ConnectAudioTrackRemoved(
        [this](const auto& inTrack) { OnTrackRemoved(dynamic_cast<const AudioClipTrack*>(inTrack.get())); }));
    follow(document.ConnectAudioSourceSequenceClipsAdded([this](const auto& inClips) { OnClipsAdded(inClips); }));
    follow(document.ConnectAudioSourceSequenceClipsRemoved([this](const auto& inClips) { OnClipsRemoved(inClips); }));
    follow(document.ConnectClipsMoved([this](const auto& inMoves) { OnClipsMoved(inMoves); }));
    follow(document.ConnectPreRenderedFileAdded(update));
    follow(document.ConnectDurationChanged([this](std::int64_t, std::int64_t inDuration) { SetDuration(inDuration); }));
}

void MultitrackSequencePrefetchStream::OnClipsAdded(const std::vector<PlacedClip>& inClips) {
    for (const auto& [clip, track] : inClips) {
        if (!clip->IsArmedForRecord()) continue;
        clip->SetPrefetchSourceID(kNoNumber);
        mClipsWithoutQueue.insert(clip);
    }
    UpdateQueues();
}

void MultitrackSequencePrefetchStream::OnClipsRemoved(const std::vector<PlacedClip>& inClips) {
    for (const auto& [clip, track] : inClips) mClipsWithoutQueue.erase(clip);
    UpdateQueues();
}

void MultitrackSequencePrefetchStream::OnTrackRemoved(const AudioClipTrack* inTrack) {
    if (!inTrack) return;
    std::vector<AudioClipPtr> clips;
    inTrack->GetAudioClips(clips);
    for (const AudioClipPtr& clip : clips) mClipsWithoutQueue.erase(clip);
    UpdateQueues();
}

/// Moved, trimmed or slipped. On another track alone a clip goes on with what has been read. All clips are looked at
/// only when one comes from a frozen track or goes to one.
void MultitrackSequencePrefetchStream::OnClipsMoved(const std::vector<ClipMove::Ptr>& inMoves) {
    bool isOtherSet = false;
    for (const ClipMove::Ptr& move : inMoves) {
        const auto* const clip = dynamic_cast<const AudioClip*>(move->clip.get());
        const auto* const track = dynamic_cast<const AudioClipTrack*>(move->destTrack.get());
        const auto found = mQueues.find(clip);
        isOtherSet |= found == mQueues.end() || (track && track->GetPreRenderedFile());
        if (found == mQueues.end()) continue;
        const Place place = GetPlace(*clip);
        if (std::exchange(found->second->place, place) != place) found->second->ReadAnew();
    }
    if (isOtherSet) UpdateQueues();
}

void MultitrackSequencePrefetchStream::ReadAllClipsBut(const std::set<AudioClipPtr>& inClips) {
    if (std::erase_if(mClipsWithoutQueue, [&](const AudioClipPtr& inClip) { return !inClips.contains(inClip); }) > 0)
        UpdateQueues();
}

void MultitrackSequencePrefetchStream::ResetPrefetch(int, int) {}

void MultitrackSequencePrefetchStream::OnClipFormatChanged(const AudioClipPtr& inClip) {
    const auto found = mQueues.find(inClip.get());
    if (found == mQueues.end()) return;
    found->second->hasOldFormat = true;
    UpdateQueues();
}

// ---- The set of queues

void MultitrackSequencePrefetchStream::UpdateQueues() {
    if (auto update = CreateUpdate()) GetMessageQueue()->Post(new UpdateMessage(this, std::move(update)));
}

/// Null when there is the same to read as before.
auto MultitrackSequencePrefetchStream::CreateUpdate() -> std::unique_ptr<Update> {
    auto update = std::make_unique<Update>();
    std::map<const void*, QueuePtr> before;
    before.swap(mQueues);
    std::vector<QueuePtr> added;
    const auto add = [&](const auto& inOwner) {
        QueuePtr& queue = mQueues[inOwner.get()];
        if (queue) return;  // a clip may be on its track twice
        const auto old = before.find(inOwner.get());
        if (old != before.end() && old->second->IsUpToDate()) {
            queue = old->second;
            before.erase(old);
            update->queues.push_back(queue);
        } else {
            queue = CreateQueue(inOwner);
            added.push_back(queue);
        }
    };
    const auto group = mDocument->GetAudioTrackGroup();
    for (auto track = group->AudioClipTrackBegin(); track != group->AudioClipTrackEnd(); ++track) {
        if ((*track)->GetPreRenderedFile()) {
            add(*track);
            continue;
        }
        std::vector<AudioClipPtr> clips;
        (*track)->GetAudioClips(clips);
        for (const AudioClipPtr& clip : clips)
            if (mClipsWithoutQueue.count(clip) == 0) add(clip);
    }
    if (added.empty() && before.empty()) return nullptr;

    GiveNumbers(added, update->queues);
    update->queues.insert(update->queues.end(), added.begin(), added.end());
    std::sort(update->queues.begin(), update->queues.end(),
              [](const QueuePtr& inA, const QueuePtr& inB) { return inA->GetNumber() < inB->GetNumber(); });
    std::vector<QueueEntry*> entries;
    for (const QueuePtr& queue : update->queues) {
        update->numbers.push_back(queue->GetNumber());
        entries.push_back(queue->entry.get());
    }
    update->set = CreateQueueSet(std::move(entries));
    ReadFrom(*update->set);
    for (const auto& [owner, queue] : before) update->left.push_back(queue);
    update->revision = ++mLatestRevision;
    return update;
}

/// A clip or track that has a number keeps it, for another player of the session may be reading under it. Only copies,
/// and clips that come back after their number was given away, get a new one.
void MultitrackSequencePrefetchStream::GiveNumbers(const std::vector<QueuePtr>& inAdded,
                                                   const std::vector<QueuePtr>& inOthers) {
    std::set<std::int32_t> taken{kNoNumber};
    for (const QueuePtr& queue : inOthers) taken.insert(queue->GetNumber());
    for (const AudioClipPtr& clip : mClipsWithoutQueue) taken.insert(clip->GetPrefetchSourceID());
    std::vector<QueuePtr> withoutNumber;
    for (const QueuePtr& queue : inAdded)
        if (!taken.insert(queue->GetNumber()).second) withoutNumber.push_back(queue);
    mLastNumber = std::max(mLastNumber, *taken.rbegin());
    for (const QueuePtr& queue : withoutNumber) queue->SetNumber(++mLastNumber);
}

auto MultitrackSequencePrefetchStream::CreateQueue(const AudioClipPtr& inClip) -> QueuePtr {
    const auto queue = std::make_shared<Queue>();
    queue->clip = inClip;
    queue->place = GetPlace(*inClip);
    queue->entry = std::make_unique<QueueEntry>(std::make_shared<AudioStreamPrefetchQueue>(
        new AudioClipPrefetchSource(inClip, mDocument), inClip->GetAudioFormat(), inClip->GetDuration(), true));
    queue->formatChanged = inClip->GetFormatChangedSignal().connect(
        [this](const AudioClipPtr& inChanged) { OnClipFormatChanged(inChanged); });
    queue->ReadAnew();
    const auto readAnew = [queue = queue.get()](const auto&, bool) { queue->ReadAnew(); };
    queue->clipChanged = inClip->GetClipContentChangedSignal().connect(readAnew);
    queue->busyChanged = inClip->GetClipBusyStateChangedSignal().connect(readAnew);
    return queue;
}

auto MultitrackSequencePrefetchStream::CreateQueue(const AudioClipTrackPtr& inTrack) const -> QueuePtr {
    const auto queue = std::make_shared<Queue>();
    queue->track = inTrack;
    queue->file = inTrack->GetPreRenderedFile();
    queue->entry = std::make_unique<QueueEntry>(std::make_shared<AudioStreamPrefetchQueue>(
        new AudioClipTrackPrefetchSource(mDocument, inTrack), inTrack->GetAudioFormat(),
        inTrack->ClipContainer::GetDuration(), true));
    return queue;
}

/// Between two blocks. False: somebody is using the set at this moment.
bool MultitrackSequencePrefetchStream::Install(Update& ioUpdate) {
    std::unique_lock lock(mSetLock, std::try_to_lock);
    if (!lock && GetMessageQueue()->GetProcessing()) return false;
    if (!lock) lock.lock();  // no device waits while nothing plays
    if (mInstalledRevision > ioUpdate.revision) return true;
    mInstalledRevision = ioUpdate.revision;
    mNumbers.swap(ioUpdate.numbers);
    SwapPrefetchQueues(ioUpdate.set);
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
    if (lock) {
        const auto found = std::lower_bound(mNumbers.begin(), mNumbers.end(), inNumber);
        const bool isThere = found != mNumbers.end() && *found == inNumber;
        const int place = isThere ? static_cast<int>(found - mNumbers.begin()) : kNoNumber;
        return AudioPlaybackStream::GetAudioDataImpl(place, inPosition, inCount, outBuffers);
    }
    if (const auto& logger = LockFreeLogger::Get()) logger->LogEvent("AudioRenderChain", "Prefetch", "Dropout");
    *outBuffers = nullptr;
    return false;
}

}  // namespace vtb
