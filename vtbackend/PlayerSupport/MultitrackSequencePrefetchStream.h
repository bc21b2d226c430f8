#pragma once

#include "vtbackend/layers/zedevirav/Streams.h"

#include <boost/signals2.hpp>
#include <boost/smart_ptr/intrusive_ptr.hpp>

#include <cstdint>
#include <map>
#include <memory>
#include <set>
#include <shared_mutex>
#include <vector>

namespace vtb {

class AudioClip;
class AudioClipTrack;
class Clip;
class ClipMove;
class MultitrackSequence;
class Track;
struct PlacedClip;

/// Reads ahead for a session: one queue for each audio clip, and one for a frozen track in place of its clips. The
/// renderer asks for a queue by the number that stands in the clip or track, and stays there whatever is edited, so
/// nobody finds another's audio under his own.
///
/// The control side follows the document. Each edit that changes what is to be read makes a new set of queues, and
/// looks only at the clips that it concerns. One message installs the set between two blocks, and brings back the old
/// one.
///
/// A clip that arrives armed for recording has no queue before the next start.
class MultitrackSequencePrefetchStream final : public zedevirav::AudioPlaybackStream {
public:
    using DocumentPtr = boost::intrusive_ptr<MultitrackSequence>;

    MultitrackSequencePrefetchStream(DocumentPtr inDocument, std::int64_t inBlockSize);

    /// Nothing: what has moved was read anew before the render side heard of it.
    void ResetPrefetch(int inReserved, int inSource) override;
    void StopSynchronous() override;
    /// Clips that were armed when they came to the session are read from now on, but for these.
    void ReadAllClipsBut(const std::set<boost::intrusive_ptr<AudioClip>>& inClips);

protected:
    bool GetAudioDataImpl(int inNumber, std::int64_t inPosition, std::int64_t inCount, float*** outBuffers) override;

private:
    using AudioClipPtr = boost::intrusive_ptr<AudioClip>;
    using AudioClipTrackPtr = boost::intrusive_ptr<AudioClipTrack>;
    struct Queue;
    using QueuePtr = std::shared_ptr<Queue>;
    using Clips = std::set<boost::intrusive_ptr<Clip>>;
    using Tracks = std::set<AudioClipTrackPtr>;
    class UpdateMessage;

    void ConnectDocument();
    void OnClipsAdded(const std::vector<PlacedClip>& inClips);
    void OnClipsRemoved(const std::vector<PlacedClip>& inClips);
    void OnTrackRemoved(const AudioClipTrackPtr& inTrack);
    void OnClipsMoved(const std::vector<boost::intrusive_ptr<ClipMove>>& inMoves);
    void OnClipFormatChanged(const AudioClipPtr& inClip);

    void UpdateQueues(Clips inClips, Tracks inTracks = {});
    std::shared_ptr<QueueSet> CreateSet(Clips inClips, Tracks inTracks);
    void GiveNumbers(const std::vector<QueuePtr>& inAdded);
    QueuePtr CreateQueue(const AudioClipPtr& inClip);
    QueuePtr CreateQueue(const AudioClipTrackPtr& inTrack) const;
    void ReadAnew(const Track* inTrack);
    void ReadAnew(Queue& ioQueue);
    bool Install(std::shared_ptr<QueueSet>& ioSet, std::uint32_t inRevision);

    const DocumentPtr mDocument;
    std::vector<boost::signals2::scoped_connection> mConnections;

    // The control side's
    std::map<const void*, QueuePtr> mQueues;  ///< by clip or track
    std::set<AudioClipPtr> mClipsWithoutQueue;
    std::set<std::int32_t> mNumbers;  ///< of the queues
    std::int32_t mLastNumber = -1;    ///< the highest that it has come across
    std::uint32_t mLatestRevision = 0;

    /// Shared by those who use the installed set, exclusive while it is exchanged. The device only tries it.
    mutable std::shared_mutex mSetLock;
    std::uint32_t mInstalledRevision = 0;
};

}  // namespace vtb
