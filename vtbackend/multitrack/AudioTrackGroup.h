#pragma once

#include "vtbackend/layers/zodedezezuriz/Audio.h"
#include "vtbackend/multitrack/TrackGroup.h"

#include <boost/smart_ptr/intrusive_ptr.hpp>

#include <cstddef>
#include <cstdint>
#include <set>
#include <vector>

namespace vtb {

class AudioClipTrack;
class AudioComponent;
class AudioFilterComponent;
class AudioLevelMeterComponent;
class AudioTrack;
class BusTrack;
class Clip;
class MasterTrack;
class MetronomeTrack;

/// All audio tracks of a multitrack document: its clip tracks and buses, its one master and its one metronome, in one
/// order. It owns the rules that span tracks: who feeds whom, and what a solo does to the others.
///
/// Routes stand in the tracks and name others by id; an id that no track has is no route. They must not form a loop:
/// whoever routes a track somewhere asks IsUpStream(destination, track) first, and refuses when it answers true.
///
/// Belongs to the thread that edits the document. What renders in the background works on one of its copies, whose
/// owner is that thread.
///
/// Sources: list and routes in AudioTrackGroup.cpp, solo in .Solo.cpp, copies in .Copies.cpp.
class AudioTrackGroup : public TrackGroup {
public:
    using Ptr = boost::intrusive_ptr<AudioTrackGroup>;
    using AudioTrackPtr = boost::intrusive_ptr<AudioTrack>;
    using AudioClipTrackPtr = boost::intrusive_ptr<AudioClipTrack>;
    using BusTrackPtr = boost::intrusive_ptr<BusTrack>;
    using AudioClipTracks = std::vector<AudioClipTrackPtr>;
    using BusTracks = std::vector<BusTrackPtr>;
    using Clips = std::vector<boost::intrusive_ptr<Clip>>;

    /// Begins with the metronome and the master.
    explicit AudioTrackGroup(const zodedezezuriz::AudioFormat& inFormat);
    AudioTrackGroup(const AudioTrackGroup& inOther);  ///< holds the same tracks
    ~AudioTrackGroup() override;

    // The tracks. What the iterators point to moves with each insertion and removal.
    bool InsertAudioClipTrack(const AudioClipTrackPtr& inTrack, std::int32_t inIndex);
    bool InsertBusTrack(const BusTrackPtr& inTrack, std::int32_t inIndex);
    bool InsertMetronomeTrack(std::int32_t inIndex);  ///< puts back the one that the group has
    /// Leaves the routes to the track as they are.
    bool RemoveTrack(std::int32_t inIndex) override;
    /// Changes nothing but the order. False for an index that no track has.
    bool MoveTrack(std::int32_t inFrom, std::int32_t inTo);
    AudioClipTracks::const_iterator AudioClipTrackBegin() const { return mAudioClipTracks.begin(); }
    AudioClipTracks::const_iterator AudioClipTrackEnd() const { return mAudioClipTracks.end(); }
    std::size_t GetAudioClipTrackCount() const { return mAudioClipTracks.size(); }
    BusTracks::const_iterator BusTrackBegin() const { return mBusTracks.begin(); }  ///< without the master
    BusTracks::const_iterator BusTrackEnd() const { return mBusTracks.end(); }
    boost::intrusive_ptr<MasterTrack> GetMasterTrack() const;
    boost::intrusive_ptr<MetronomeTrack> GetMetronomeTrack() const;
    AudioTrackPtr GetAudioTrackAtIndex(std::int32_t inIndex) const;  ///< null when there is none, as for all of these
    AudioTrackPtr GetAudioTrackAtVisibleIndex(std::int32_t inPosition, bool inCountHidden) const;
    AudioTrackPtr GetAudioTrackFromID(std::int32_t inID) const;
    /// The track whose effects rack holds the component's effect, and the slot, or AudioFilterComponentRack::kNoSlot.
    AudioTrackPtr GetAudioTrackForRackComponent(const boost::intrusive_ptr<AudioFilterComponent>& inComponent,
                                                std::uint32_t* outSlot) const;
    boost::intrusive_ptr<AudioLevelMeterComponent> GetMeterComp(std::int32_t inTrackID) const;

    // Routes
    bool AssignAudioOutput(const AudioTrackPtr& inTrack, std::int32_t inOutputTrackID);
    /// A side-chain slot with an effect sends into that effect, anything else (-1) into the track itself.
    /// inKeepSolo changes nothing: solo always follows the routes.
    bool AssignAudioSend(const AudioTrackPtr& inTrack, std::int32_t inSend, std::int32_t inDestTrackID, bool inKeepSolo,
                         std::int32_t inSideChainSlot);
    /// Whether the first feeds the second, through any number of tracks. outSideChain, which may be null, tells whether
    /// the first route found ends in the side chain of an effect.
    bool IsUpStream(const AudioTrackPtr& inFrom, const AudioTrackPtr& inTo, bool* outSideChain) const;

    // Solo
    std::int32_t GetNumSoloTracks() const;
    /// Without those that are soloed along with this one.
    std::int32_t GetNumSoloTracksExcluding(const AudioTrackPtr& inTrack) const;
    void SetTrackSolo(const AudioTrackPtr& inTrack, bool inSolo, bool inExclusive, bool inAllTracks);
    /// To be called after AudioTrack::SetSolo, as when a session is loaded: what the tracks show counts from then on.
    void UpdateForSoloStates();

    // Copies for work in the background. They share no track with this group, and keep the ids. Their clips hold the
    // waveform documents as they are now. A send into the side chain of an effect goes into the copy of that effect,
    // when it is in the copy.
    virtual Ptr Clone() const;
    /// All tracks, with the clips that are heard in the range or that effects need for it.
    Ptr CloneForRangeMixdown(std::int64_t inStart, std::int64_t inLength) const;
    /// The bus, and the buses and clip tracks with clips that feed it.
    virtual Ptr CloneForBusMixdown(const BusTrackPtr& inBus) const;
    /// The clip tracks that hold any of the clips, with these clips only. A clip that is selected counts as given, and
    /// the given ones end deselected.
    virtual Ptr CloneForClipsMixdown(Clips inClips) const;
    virtual Ptr CloneForClipTrackMixdown(const AudioClipTrackPtr& inTrack) const;
    /// For each clip track that holds any of the clips a new one without id, which holds the clips themselves; the last
    /// one is handed back. The clips take on format and muting of the new track, although they are still on their own:
    /// who keeps them there gives them back to it (AudioClipTrack::AdoptClips). Selection: as above.
    virtual Ptr CloneForClipsMerge(Clips inClips, AudioClipTrackPtr& outMergeTrack) const;

private:
    class Copy;

    bool InsertAudioTrack(const AudioTrackPtr& inTrack, std::int32_t inIndex);
    void SetTracks(const std::vector<AudioTrackPtr>& inTracks);
    void CollectTracksByKind();
    std::vector<AudioTrackPtr> GetAudioTracks() const;

    void ResetTrackMeter(std::int32_t inTrackID) const;
    /// Leaves solo states alone.
    void ConnectSend(AudioTrack& ioTrack, std::int32_t inSend, std::int32_t inDestTrackID,
                     std::int32_t inSideChainSlot) const;
    void NameSideChain(const boost::intrusive_ptr<AudioComponent>& inEffect) const;

    std::set<AudioTrackPtr> GetSoloedWith(const std::set<AudioTrackPtr>& inTracks) const;
    /// Has each track show whether it is soloed, and silences the others. Called after each change of tracks, routes or
    /// their own solos.
    void FollowSolo();
    void UnSoloTrack(const AudioTrackPtr& inTrack) const;

    AudioClipTracks mAudioClipTracks;  ///< by index, as the buses
    BusTracks mBusTracks;
    boost::intrusive_ptr<MasterTrack> mMasterTrack;
    boost::intrusive_ptr<MetronomeTrack> mMetronomeTrack;
    std::uint64_t mSoloRuns = 0;  ///< of FollowSolo
};

}  // namespace vtb
