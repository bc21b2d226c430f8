#pragma once

#include "vtbackend/AudioSourceSequence/AudioSequence.h"
#include "vtbackend/layers/vidavad/CallEach.h"
#include "vtbackend/layers/vidavad/Types.h"
#include "vtbackend/layers/zodedezezuriz/Audio.h"
#include "vtbackend/multitrack/ObjectConnectionMap.h"
#include "vtbackend/multitrack/PlacedClip.h"

#include <boost/signals2.hpp>
#include <boost/smart_ptr/intrusive_ptr.hpp>

#include <atomic>
#include <cstdint>
#include <map>
#include <optional>
#include <set>
#include <utility>
#include <vector>

namespace vtb::afs {
class VirtualAudioFile;
}

namespace vtb {

class AudioClip;
class AudioClipTrack;
class AudioComponent;
class AudioFilterComponent;
class AudioSendComponent;
class AudioSourceSequenceClip;
class AudioTrack;
class AudioTrackGroup;
class BusTrack;
class Clip;
class ClipContainer;
class ClipMove;
class Track;
class VideoClip;
class VideoClipTrack;
class VideoTrackGroup;

/// The multitrack document: its tracks with their clips and routes, the ids that it gives to tracks, a length that
/// stays ahead of its content, and the signals by which renderers, players, operations and the application follow each
/// change.
///
/// Belongs to the thread that edits it, in practice the main thread, and raises its signals there before the operation
/// returns. Copies for work in the background may be built, used and let go of on a worker.
///
/// Sources: tracks and length in MultitrackSequence.cpp, clips in .Clips.cpp, routes in .Routes.cpp, copies in
/// .Copies.cpp, connecting to its signals in .Signals.cpp.
class MultitrackSequence : public AudioSequence {
public:
    using Ptr = boost::intrusive_ptr<MultitrackSequence>;
    using TrackPtr = boost::intrusive_ptr<Track>;
    using AudioTrackPtr = boost::intrusive_ptr<AudioTrack>;
    using AudioClipTrackPtr = boost::intrusive_ptr<AudioClipTrack>;
    using BusTrackPtr = boost::intrusive_ptr<BusTrack>;
    using VideoClipTrackPtr = boost::intrusive_ptr<VideoClipTrack>;
    using ClipPtr = boost::intrusive_ptr<Clip>;
    using AudioClipPtr = boost::intrusive_ptr<AudioClip>;
    using AudioSourceSequenceClipPtr = boost::intrusive_ptr<AudioSourceSequenceClip>;
    using VideoClipPtr = boost::intrusive_ptr<VideoClip>;
    using ClipContainerPtr = boost::intrusive_ptr<ClipContainer>;
    using AudioSendComponentPtr = boost::intrusive_ptr<AudioSendComponent>;
    using AudioComponentPtr = boost::intrusive_ptr<AudioComponent>;
    using PreRenderedFilePtr = boost::intrusive_ptr<afs::VirtualAudioFile>;
    using Clips = std::vector<ClipPtr>;
    using ClipMoves = std::vector<boost::intrusive_ptr<ClipMove>>;
    using ContainersByClip = std::map<ClipPtr, ClipContainerPtr>;
    using ClipsByContainer = std::map<ClipContainerPtr, std::set<ClipPtr>>;
    using PlacedClips = std::vector<PlacedClip>;

    /// Players listen too, and hear of each edit whatever a host's listener throws.
    template <class Signature>
    using SessionSignal = boost::signals2::signal<Signature, vidavad::utility::CallEach>;
    using AudioClipTrackSignal = SessionSignal<void(AudioClipTrackPtr)>;
    using AudioSendAssignedSignal = SessionSignal<void(AudioTrackPtr, std::int32_t inSend, AudioSendComponentPtr)>;
    using AudioSendPreFaderChangedSignal = SessionSignal<void(AudioTrackPtr, AudioSendComponentPtr, bool inPreFader)>;
    using AudioSourceSequenceClipSignal = SessionSignal<void(AudioSourceSequenceClipPtr, AudioClipTrackPtr)>;
    using AudioTrackSignal = SessionSignal<void(AudioTrackPtr)>;
    using BusTrackSignal = SessionSignal<void(BusTrackPtr)>;
    using ClipSignal = SessionSignal<void(ClipPtr)>;
    using ClipsMovedSignal = SessionSignal<void(const ClipMoves&)>;
    using ClipZOrderChangedSignal = SessionSignal<void(TrackPtr, Clips)>;
    using DurationSignal = SessionSignal<void(std::int64_t inOld, std::int64_t inNew)>;
    using PlacedClipsSignal = SessionSignal<void(const PlacedClips&)>;
    /// With the id of a track or of a device port.
    using RouteSignal = SessionSignal<void(AudioTrackPtr, std::int32_t)>;
    using TrackSignal = SessionSignal<void(TrackPtr)>;
    using VideoClipSignal = SessionSignal<void(VideoClipPtr, VideoClipTrackPtr)>;
    using VideoClipTrackSignal = SessionSignal<void(VideoClipTrackPtr)>;

    static constexpr std::int32_t kNoSideChain = -1;

    static Ptr Create(const vidavad::UTF16String& inName, const zodedezezuriz::AudioChannelLayout& inChannelLayout,
                      std::uint32_t inSampleRate);
    /// Without track groups: good for its ids, its format and its signals only.
    MultitrackSequence();
    MultitrackSequence(const vidavad::UTF16String& inName, const zodedezezuriz::AudioChannelLayout& inChannelLayout,
                       std::uint32_t inSampleRate);
    ~MultitrackSequence() override;

    boost::intrusive_ptr<AudioTrackGroup> GetAudioTrackGroup() const;
    boost::intrusive_ptr<VideoTrackGroup> GetVideoTrackGroup() const;

    // Length, in samples. It grows ahead of the content and never shrinks by itself.
    void SetDuration(std::int64_t inDuration, bool inForce);
    std::int64_t GetContentDuration() const { return mContentDuration; }
    /// Another number whenever a clip lies elsewhere than before, or is longer or shorter.
    std::uint64_t GetClipPlacesRevision() const { return mClipPlacesRevision; }
    std::int64_t GetValidContentDuration() const;  ///< without what is muted
    /// For many edits in a row. Does not nest, and resuming always updates once.
    void SuspendUpdateDurationCalls(bool inSuspend);

    // Ids of tracks
    static std::int32_t GetMetronomeTrackID() { return kMetronomeTrackID; }
    std::int32_t GetNextAudioTrackID() const { return mNextAudioTrackID; }
    std::int32_t GetNextAudioTrackIDAndIncrement();
    void SetNextAudioTrackID(std::int32_t inID);
    /// For sessions that come from elsewhere: of buses and clip tracks that share an id the first one keeps it.
    void FixDuplicateTrackIDs();

    // Tracks. One with a negative id gets a fresh one; whoever inserts a copy sets -1 first.
    bool InsertAudioClipTrack(const AudioClipTrackPtr& inTrack, std::int32_t inIndex, bool inRouteToMaster);
    /// Before the master, and feeding it. The index, or -1.
    std::int32_t AppendAudioClipTrack(const AudioClipTrackPtr& inTrack);
    bool InsertBusTrack(const BusTrackPtr& inTrack, std::int32_t inIndex, bool inRouteToMaster);
    bool InsertVideoClipTrack(const VideoClipTrackPtr& inTrack, std::int32_t inIndex);
    /// Does nothing for a track that is not here, and for an index that no track has.
    void MoveAudioTrack(const AudioTrackPtr& inTrack, std::int32_t inNewIndex);
    /// What fed the track feeds the master now, except where that closed a loop. The master itself stays.
    bool RemoveAudioTrack(std::int32_t inIndex);
    bool RemoveAudioClipTrack(std::int32_t inIndex);
    bool RemoveVideoClipTrack(std::int32_t inIndex);
    std::vector<TrackPtr> GetTracks(bool inClipTracks, bool inBusTracks, bool inMaster, bool inMetronome,
                                    bool inVideoTracks) const;
    TrackPtr GetTrackFromID(std::int32_t inID) const;  ///< audio tracks only
    std::int32_t GetVisibleTrackIndex(const TrackPtr& inTrack) const;

    // The whole document
    void SetProcessBypass(bool inBypass);
    bool IsInputMonitoringWhileStopped() const;
    void ClosePreRenderedFiles();

    // Clips. Each one is watched, also when it came in with its track, so the length follows its changes.
    bool AddAudioClip(const AudioClipPtr& inClip, const AudioClipTrackPtr& inTrack);
    bool AddAudioSourceSequenceClip(const AudioSourceSequenceClipPtr& inClip, const AudioClipTrackPtr& inTrack,
                                    bool inNotify, bool inUpdateDuration);
    bool AddVideoClip(const VideoClipPtr& inClip, const VideoClipTrackPtr& inTrack);
    bool AddClips(const ContainersByClip& inClips);
    bool RemoveAudioClip(const AudioClipPtr& inClip, const AudioClipTrackPtr& inTrack);
    bool RemoveAudioSourceSequenceClip(const AudioSourceSequenceClipPtr& inClip, const AudioClipTrackPtr& inTrack);
    bool RemoveVideoClip(const VideoClipPtr& inClip, const VideoClipTrackPtr& inTrack);
    bool RemoveClips(const ContainersByClip& inClips);

    // Batches. Each record names the track that the clip is on as its source; one without a clip does nothing.
    bool MoveClips(const ClipMoves& inMoves);
    /// Fades stay at the edges, see AudioClip::TrimTo. Who splits a clip gives the first part its fade-out again as it
    /// was, with SetFadeOutParams: it goes on in the other part.
    bool TrimClips(const ClipMoves& inMoves);
    /// Changes only which part of its content a clip shows.
    bool SlipClips(const ClipMoves& inMoves);

    TrackPtr TrackForClip(const ClipPtr& inClip) const;
    ClipContainerPtr ClipContainerForClip(const ClipPtr& inClip) const;
    /// Clips that no track holds stand under null.
    void ClipContainersForClips(const Clips& inClips, ClipsByContainer& outClips) const;
    /// inOverlapping: only clips that overlap them in time can hide them.
    bool AreClipsAtFront(const Clips& inClips, bool inOverlapping) const;
    std::int32_t GetMaxZOrder() const;  ///< of the clip tracks; -1 when there is no clip
    void SignalClipZOrderChanged(const TrackPtr& inTrack, const Clips& inClips);
    void SetPreRenderedFile(const AudioClipTrackPtr& inTrack, const PreRenderedFilePtr& inFile);

    // Routes. A track feeds another track or a device port, never both.
    bool AssignAudioOutput(const AudioTrackPtr& inTrack, std::int32_t inOutputTrackID, bool inSignal, bool inClearPort);
    bool AssignAudioOutputPort(const AudioTrackPtr& inTrack, std::int32_t inPortID, bool inSignal);
    /// Silent until the power and the level of its AudioSendComponent are set.
    bool AssignAudioSend(const AudioTrackPtr& inTrack, std::int32_t inSend, std::int32_t inDestTrackID,
                         std::int32_t inSideChainSlot);
    /// Only announces it: the renderer switches the send.
    void SetAudioSendPreFader(const AudioTrackPtr& inTrack, std::int32_t inSend, bool inPreFader);
    AudioSendComponentPtr GetSendForSideChainComponent(const AudioComponentPtr& inComponent) const;
    /// The first such send of each track.
    void RemoveSideChainComponentFromSend(const AudioComponentPtr& inComponent);
    /// Ends the sends into effects that are in no rack any more.
    void RemoveNonExistingSideChainComponentsFromSends();
    /// Of the track's level meter. False while there is nothing to show.
    bool GetTrackMeterValues(std::int32_t inTrackID, std::int64_t inPosition, float* outValues, std::int32_t inCount);
    void SetVideoClipUpdated(const VideoClipPtr& inClip, const VideoClipTrackPtr& inTrack);

    // Copies for mixdowns and the like, over the documents as they are now, so that whoever renders one sees no later
    // edit. What is to be rendered plays to device port 1.
    Ptr Clone(bool inWithPreRenderedFiles) const;
    /// Holds only the clips that a mixdown of the range needs: a short one of a large session is ready at once.
    Ptr CloneForRangeMixdown(std::int64_t inStart, std::int64_t inLength) const;
    Ptr CloneForBusMixdown(const BusTrackPtr& inBus) const;
    Ptr CloneForClipTrackMixdown(const AudioClipTrackPtr& inTrack) const;
    /// Holds the clips themselves, which go on playing in this session: GetDocumentToRender gives copies.
    Ptr CloneForClipsMerge(Clips inClips) const;
    Ptr CloneForClipsMixdown(Clips inClips) const;
    /// What a worker renders in place of this document: itself, unless it holds clips of a session.
    Ptr GetDocumentToRender() { return mCopyToRender ? mCopyToRender : Ptr(this); }

    using Connection = boost::signals2::connection;
    Connection ConnectAudioClipTrackAdded(const AudioClipTrackSignal::slot_type& inSlot);
    Connection ConnectAudioOutputAssigned(const RouteSignal::slot_type& inSlot);
    Connection ConnectAudioOutputPortAssigned(const RouteSignal::slot_type& inSlot);
    Connection ConnectAudioSendAssigned(const AudioSendAssignedSignal::slot_type& inSlot);
    Connection ConnectAudioSendPreFaderChanged(const AudioSendPreFaderChangedSignal::slot_type& inSlot);
    Connection ConnectAudioSourceSequenceClipAdded(const AudioSourceSequenceClipSignal::slot_type& inSlot);
    Connection ConnectAudioSourceSequenceClipRemoved(const AudioSourceSequenceClipSignal::slot_type& inSlot);
    // Once for each edit, however many clips it adds or removes: for whoever looks at the whole session then. The clips
    // are those that the signals above have named one by one just before. Moves and trims are told by ClipsMoved.
    Connection ConnectAudioSourceSequenceClipsAdded(const PlacedClipsSignal::slot_type& inSlot);
    Connection ConnectAudioSourceSequenceClipsRemoved(const PlacedClipsSignal::slot_type& inSlot);
    Connection ConnectAudioTrackMoved(const AudioTrackSignal::slot_type& inSlot);
    Connection ConnectAudioTrackRemoved(const AudioTrackSignal::slot_type& inSlot);
    Connection ConnectBusTrackAdded(const BusTrackSignal::slot_type& inSlot);
    Connection ConnectClipAdded(const ClipSignal::slot_type& inSlot);
    Connection ConnectClipRemoved(const ClipSignal::slot_type& inSlot);
    /// With all clips of the batch, whatever track they are on.
    Connection ConnectClipZOrderChanged(const ClipZOrderChangedSignal::slot_type& inSlot);
    Connection ConnectClipsMoved(const ClipsMovedSignal::slot_type& inSlot);
    Connection ConnectContentDurationChanged(const DurationSignal::slot_type& inSlot);
    Connection ConnectCreateVideoPlaybackStream(const VideoClipSignal::slot_type& inSlot);
    Connection ConnectDurationChanged(const DurationSignal::slot_type& inSlot);
    Connection ConnectPreRenderedFileAdded(const AudioClipTrackSignal::slot_type& inSlot);
    Connection ConnectRecordedClipExtended(const ClipSignal::slot_type& inSlot);
    Connection ConnectRemoveVideoPlaybackStream(const VideoClipSignal::slot_type& inSlot);
    Connection ConnectTrackVisibleStateChanged(const TrackSignal::slot_type& inSlot);
    Connection ConnectVideoClipAdded(const VideoClipSignal::slot_type& inSlot);
    Connection ConnectVideoClipRemoved(const VideoClipSignal::slot_type& inSlot);
    Connection ConnectVideoClipTrackAdded(const VideoClipTrackSignal::slot_type& inSlot);
    Connection ConnectVideoClipTrackRemoved(const VideoClipTrackSignal::slot_type& inSlot);
    Connection ConnectVideoClipUpdated(const VideoClipSignal::slot_type& inSlot);

private:
    static constexpr std::int32_t kFirstAudioTrackID = 10000;
    static constexpr std::int32_t kMetronomeTrackID = 40000;

    /// A batch of edits updates the length once, at its end.
    enum class DurationUpdate { kNow, kLater };

    void UpdateDuration(bool inNotify);
    std::int64_t GetVideoDuration() const;
    std::int32_t GetUnusedAudioTrackID();
    std::vector<AudioTrackPtr> GetAudioTracks() const;
    std::vector<AudioClipTrackPtr> GetAudioClipTracks() const;
    void AdoptAudioTrack(const AudioTrackPtr& inTrack, bool inRouteToMaster);
    void WatchVisibleState(const TrackPtr& inTrack);
    void OnTrackVisibleStateChanged(const TrackPtr& inTrack);
    void RouteAwayFrom(const AudioTrackPtr& inRemoved);
    void FollowSideChain(const AudioComponentPtr& inEffect);
    void OnSideChainChanged(const boost::intrusive_ptr<AudioFilterComponent>& inEffect);

    enum class Edit { kAdd, kRemove };
    using PlacedOnes = std::vector<std::pair<ClipPtr, ClipContainerPtr>>;
    bool EditClip(Edit inEdit, const ClipPtr& inClip, const ClipContainerPtr& inContainer, bool inNotify,
                  DurationUpdate inUpdate);
    bool EditClipOfKind(Edit inEdit, const ClipPtr& inClip, const ClipContainerPtr& inContainer, bool inNotify,
                        DurationUpdate inUpdate);
    bool EditClips(Edit inEdit, const ContainersByClip& inClips);
    void TellOfClips(Edit inEdit, const PlacedOnes& inClips);
    void TellOfKinds(Edit inEdit, const ClipPtr& inClip, const ClipContainerPtr& inContainer, PlacedClips& ioPlaced);
    void TellOfPlaced(Edit inEdit, const PlacedClips& inClips);
    void WatchClip(const ClipPtr& inClip);
    void UnwatchClip(const ClipPtr& inClip);
    void OnClipChanged(bool inTimeChanged);
    void OnClipTrimmed(const ClipPtr& inClip);
    static void Trim(const ClipMove& inMove);
    static bool Restack(const ClipMove& inMove);
    void FinishBatch(const ClipMoves& inMoves, const Clips& inClips, const std::vector<TrackPtr>& inRestackedTracks);

    Ptr ShallowClone() const;
    Ptr CloneWith(boost::intrusive_ptr<AudioTrackGroup> inTracks) const;
    void PlayOnly(const std::vector<AudioTrackPtr>& inTracks);
    void PlayOnlyInItsFormat(const AudioTrack& inTrack);

    std::int32_t mNextAudioTrackID = kFirstAudioTrackID;
    boost::intrusive_ptr<AudioTrackGroup> mAudioTrackGroup;
    boost::intrusive_ptr<VideoTrackGroup> mVideoTrackGroup;
    Ptr mCopyToRender;                              ///< of a merge; else null
    std::atomic<std::int64_t> mContentDuration{0};  ///< the clock of a player asks for it
    struct Lengths {
        std::int64_t duration, content;
    };
    std::optional<Lengths> mToldLengths;  ///< when nobody has heard of the present ones
    bool mDurationUpdatesSuspended = false;
    bool mDurationUpdatePendingNotify = false;

    AudioClipTrackSignal mAudioClipTrackAdded;
    RouteSignal mAudioOutputAssigned;
    RouteSignal mAudioOutputPortAssigned;
    AudioSendAssignedSignal mAudioSendAssigned;
    AudioSendPreFaderChangedSignal mAudioSendPreFaderChanged;
    AudioSourceSequenceClipSignal mAudioSourceSequenceClipAdded;
    AudioSourceSequenceClipSignal mAudioSourceSequenceClipRemoved;
    PlacedClipsSignal mAudioSourceSequenceClipsAdded;
    PlacedClipsSignal mAudioSourceSequenceClipsRemoved;
    AudioTrackSignal mAudioTrackMoved;
    AudioTrackSignal mAudioTrackRemoved;
    BusTrackSignal mBusTrackAdded;
    ClipSignal mClipAdded;
    ClipSignal mClipRemoved;
    ClipZOrderChangedSignal mClipZOrderChanged;
    ClipsMovedSignal mClipsMoved;
    DurationSignal mContentDurationChanged;
    VideoClipSignal mCreateVideoPlaybackStream;
    DurationSignal mDurationChanged;
    AudioClipTrackSignal mPreRenderedFileAdded;
    ClipSignal mRecordedClipExtended;
    VideoClipSignal mRemoveVideoPlaybackStream;
    TrackSignal mTrackVisibleStateChanged;
    VideoClipSignal mVideoClipAdded;
    VideoClipSignal mVideoClipRemoved;
    VideoClipTrackSignal mVideoClipTrackAdded;
    VideoClipTrackSignal mVideoClipTrackRemoved;
    VideoClipSignal mVideoClipUpdated;

    ObjectConnectionMap<Track> mTrackVisibleStateConnections;
    std::map<const AudioFilterComponent*, boost::signals2::scoped_connection> mSideChainConnections;
    ObjectConnectionMap<Clip> mClipTrimmedConnections;
    std::uint64_t mClipPlacesRevision = 0;
    ObjectConnectionMap<Clip> mClipChangedConnections;
};

}  // namespace vtb
