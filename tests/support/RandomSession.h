/// A session as nobody would make it: clips that overlap, crossfade and hide each other, buses that feed buses, sends,
/// effects that take time, all by chance. It can be edited the same way.
#pragma once

#include "support/Documents.h"
#include "support/TestFilter.h"
#include "vtbackend/multitrack/AudioClipTrack.h"
#include "vtbackend/multitrack/AudioSourceSequenceClip.h"
#include "vtbackend/multitrack/MultitrackSequence.h"

#include <cstdint>
#include <map>
#include <random>
#include <set>
#include <vector>

namespace test {

class RandomSession {
public:
    using TrackPtr = vtb::MultitrackSequence::AudioTrackPtr;
    using ClipTrackPtr = vtb::AudioClipTrack::Ptr;
    using FilePtr = vtb::MultitrackSequence::PreRenderedFilePtr;
    static constexpr std::int64_t kLength = 6000;

    explicit RandomSession(unsigned inSeed);
    const vtb::MultitrackSequence::Ptr document;

    /// One edit, as a user would make it.
    void Edit();
    /// Volumes, pans, sends and effects begin to move, slowly.
    void Automate();
    /// Those of a track are stored, and opened again by a version that can't read their settings, and by one that can.
    void ReloadEffects();

    /// A frozen track has one sound, and hears no other.
    bool CanBeFrozen(const vtb::AudioClipTrack& inTrack) const;
    void Freeze(const ClipTrackPtr& inTrack, const FilePtr& inFile);
    void TakeFreezeBack();   // or does it again, if nothing has changed
    bool ThawWhatChanged();  // whether there was any

    TrackPtr PickTrack();
    ClipTrackPtr PickClipTrack();
    int Pick(int inCount) { return static_cast<int>(mRandom() % static_cast<unsigned>(inCount)); }

private:
    using ClipPtr = vtb::AudioSourceSequenceClip::Ptr;

    std::vector<TrackPtr> GetTracks() const;
    ClipPtr PickClip(const ClipTrackPtr& inTrack);
    float PickGain() { return static_cast<float>(1 + Pick(4)) / 4.0f; }

    void AddTrack();
    void AddBus();
    void RemoveTrack(const TrackPtr& inTrack);
    void AddClip(const ClipTrackPtr& inTrack);
    void MoveClip();
    void TrimClip();
    void Fade(const ClipPtr& inClip, const ClipTrackPtr& inTrack);
    void Route(const TrackPtr& inTrack);
    void Send(const TrackPtr& inTrack);
    int PickListeningSlot(const TrackPtr& inTrack);
    void ChangeControls(const TrackPtr& inTrack);
    void Automate(vtb::AudioComponent& ioComponent, std::uint32_t inIndex, float inLowest, float inHighest);
    void AutomateGain(vtb::AudioComponent& ioComponent, std::uint32_t inIndex);
    void AutomateEffects(const vtb::AudioFilterComponentRack& inRack);
    void ChangeEffects(const boost::intrusive_ptr<vtb::AudioFilterComponentRack>& inRack);

    std::minstd_rand mRandom;
    std::vector<vtb::AudioSourceSequence::Ptr> mAudio;
    /// Also those that were removed, as an undo history has them. Players hear a moment later that one has ended.
    std::set<ClipPtr> mNeighbours;
    std::map<ClipTrackPtr, FilePtr> mFrozen;
};

}  // namespace test
