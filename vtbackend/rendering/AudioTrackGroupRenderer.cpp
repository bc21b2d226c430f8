/*
 * Keeps the track list of a group and turns it into the list that rendering uses. Changes come as
 * messages: on post they alter mTracks and build a new RenderList, on the realtime thread they
 * install it, and removed tracks are cleaned up afterwards on the control thread. The new list is
 * sorted by the routes between tracks, so that a source is rendered before the tracks it feeds.
 * Settings of a run, such as loop and punch times, go through ChangeRun, which posts the change
 * and then has the rendered tracks follow it.
 */
#include "vtbackend/rendering/AudioTrackGroupRenderer.h"

#include "vtbackend/layers/vidavad/Debug.h"
#include "vtbackend/MixingEngine/components/RenderingContext.h"
#include "vtbackend/MixingEngine/tracks/AudioTrackOutput.h"
#include "vtbackend/rendering/AudioRenderContentTrack.h"
#include "vtbackend/rendering/AudioTrackGroupRenderer.RenderList.h"

#include <algorithm>
#include <optional>
#include <stdexcept>
#include <unordered_map>
#include <utility>

namespace vtb {

using zedevirav::RealtimeMessage;

namespace {

/// The routes between tracks. Each track is asked for its outputs once, however many ways lead to it.
///
/// Documents refuse a route that closes a loop. Should one get through, the output that closes it does not count.
class Routes {
public:
    using Track = const AudioRenderTrack*;

    void Add(Track inTrack) {
        // The entry is made before the outputs are followed, so a track met again, also through a
        // loop, returns here and the recursion ends.
        if (!mDestinations.try_emplace(inTrack).second) return;
        // Collected apart and stored by key at the end, because the nested calls insert into the
        // map and can invalidate an iterator to this entry.
        std::vector<Track> destinations;
        for (const AudioTrackOutput* output : inTrack->GetDependents()) {
            const Track destination = output->GetDestTrack_Control();
            // An output without a destination, or back into its own track, is no route.
            if (!destination || destination == inTrack) continue;
            destinations.push_back(destination);
            Add(destination);
        }
        mDestinations[inTrack] = std::move(destinations);
        // A track is placed after all it leads to. Only the destination of an output that closes a
        // loop can stand behind it.
        mSinksFirst.push_back(inTrack);
    }

    /// Over how many routes, one after the other, audio comes to each track.
    std::unordered_map<Track, int> GetRanks() const {
        std::unordered_map<Track, std::size_t> places;
        for (std::size_t i = 0; i < mSinksFirst.size(); ++i) places[mSinksFirst[i]] = i;
        std::unordered_map<Track, int> ranks;
        // From sources to sinks, so a track's rank is final before it is passed on. With A to B, B
        // to C and A to C, the order is C, B, A: A gets 0, B gets 1, and C first 1, then 2 by way
        // of B.
        for (std::size_t i = mSinksFirst.size(); i-- > 0;) {
            const int next = ranks[mSinksFirst[i]] + 1;
            // A destination placed later closes a loop and is left out. With A to B and B back to
            // A, A stays at 0 and B gets 1.
            for (const Track destination : mDestinations.at(mSinksFirst[i]))
                if (places.at(destination) < i) ranks[destination] = std::max(ranks[destination], next);
        }
        return ranks;
    }

private:
    std::unordered_map<Track, std::vector<Track>> mDestinations;
    std::vector<Track> mSinksFirst;
};

}  // namespace

AudioTrackGroupRenderer::AudioTrackGroupRenderer(boost::intrusive_ptr<RenderingContext> inContext)
    : mContext(std::move(inContext)),
      mBlockingAccessAllowed(GetDebugDatabaseFlag(vidavad::debug::DebugDatabase::Instance(),
                                                  "vtb.EnableBlockingAccessFromIOThread", false)) {
    // An empty list from the start means that the code reading the list needs no check for null.
    mRenderList.Install(new RenderList);
}

AudioTrackGroupRenderer::~AudioTrackGroupRenderer() {
    // Takes each track out of the outputs of all the others, since tracks are shared and some may
    // outlive the group.
    for (const TrackPtr& leaving : mTracks)
        for (const TrackPtr& track : mTracks) track->RemoveTrackFromOutputs(leaving);
}

// ---- The track list

AudioRenderTrack* AudioTrackGroupRenderer::GetTrackByIndex(std::size_t inIndex) const {
    return inIndex < mTracks.size() ? mTracks[inIndex].get() : nullptr;
}

AudioRenderTrack* AudioTrackGroupRenderer::GetTrackByID(std::uint32_t inID) const {
    for (const TrackPtr& track : mTracks)
        if (track->GetTrackID() == inID) return track.get();
    return nullptr;
}

bool AudioTrackGroupRenderer::HasTrack(const TrackPtr& inTrack) const {
    return std::find(mTracks.begin(), mTracks.end(), inTrack) != mTracks.end();
}

// The longest delay among the content tracks, or 0 if there are none.
std::int64_t AudioTrackGroupRenderer::GetInitialClipDelay() const {
    std::int64_t delay = 0;
    for (const TrackPtr& track : mTracks)
        if (const auto* content = dynamic_cast<const AudioRenderContentTrack*>(track.get()))
            delay = std::max(delay, content->GetInitialClipDelay());
    return delay;
}

void AudioTrackGroupRenderer::SetBypassEffectsDelayAndAllRendering(bool inBypass) {
    // The run learns of it through the queue, while the tracks, idle ones included, are told
    // directly.
    ChangeRun([=](RenderRun& ioRun) { ioRun.bypassesEffects = inBypass; });
    for (const TrackPtr& track : mTracks) track->SetBypassEffectsDelayAndAllRendering(inBypass);
}

bool AudioTrackGroupRenderer::IsDownStream(const AudioRenderTrack* inFrom, const AudioRenderTrack* inTo,
                                           int& outDepth) const {
    Routes routes;
    // Only what can be reached from inFrom gets a rank, so being found is the answer. The depth is
    // the longest way: a direct route next to one over a third track gives 2. A track is
    // downstream of itself with depth 0, and outDepth stays as it was when the answer is no.
    routes.Add(inFrom);
    const auto depths = routes.GetRanks();
    const auto found = depths.find(inTo);
    if (found == depths.end()) return false;
    outDepth = found->second;
    return true;
}

AudioTrackGroupRenderer::TrackVector AudioTrackGroupRenderer::SortTracks() const {
    Routes routes;
    // Follows routes to tracks outside the group as well, but only those in mTracks end up in the
    // result.
    for (const TrackPtr& track : mTracks) routes.Add(track.get());
    const auto ranks = routes.GetRanks();
    TrackVector sorted = mTracks;
    // Stable, so tracks of equal rank keep their order in the group. Each track was added to the
    // routes above, so at() finds it.
    std::stable_sort(sorted.begin(), sorted.end(), [&](const TrackPtr& inA, const TrackPtr& inB) {
        return ranks.at(inA.get()) < ranks.at(inB.get());
    });
    return sorted;
}

boost::intrusive_ptr<AudioTrackGroupRenderer::RenderList> AudioTrackGroupRenderer::CreateRenderList() const {
    const boost::intrusive_ptr<RenderList> list(new RenderList);
    list->tracks = SortTracks();
    // Idle tracks go only after sorting, so that a route leading through one still counts for the
    // order of the others.
    std::erase_if(list->tracks, [](const TrackPtr& inTrack) { return inTrack->IsIdle(); });
    // Before a run there is no port buffer size yet; PrepAudioData adds the ports to the tracks of
    // this list.
    if (!mStarted) return list;
    // Shares the current ports with the new list, so that their contents survive the change. A
    // port that no track uses any more stays until the next run.
    list->inputPorts = mRenderList.GetLatest()->inputPorts;
    list->outputPorts = mRenderList.GetLatest()->outputPorts;
    CreateIOPorts(*list);
    return list;
}

void AudioTrackGroupRenderer::ConnectTrackLatencyChanged(const TrackPtr& inTrack) {
    // A second call for the same track replaces its connection, and the scoped connection that
    // goes away disconnects itself. The group owns the connections, so the handler can do with a
    // plain this.
    mLatencyConnections[inTrack.get()] = std::make_shared<boost::signals2::scoped_connection>(
        inTrack->ConnectLatencyChanged([this] { SendLatencyChanged(); }));
}

// ---- Messages

class AudioTrackGroupRenderer::MessageBase : public RealtimeMessage {
protected:
    explicit MessageBase(Ptr inGroup) : mGroup(std::move(inGroup)) {}
    AudioTrackGroupRenderer& Group() const { return *mGroup; }

    // Builds the list on post, which keeps sorting and allocation away from the realtime thread.
    void PostRenderList() { mExchange.emplace(mGroup->mRenderList, nullptr, mGroup->CreateRenderList()); }
    // Needs PostRenderList first: before that the optional is empty.
    void InstallRenderList() { mExchange->Run(); }

private:
    // Keeps the group alive for as long as the message exists.
    const Ptr mGroup;
    std::optional<RenderSlot<RenderList>::Exchange> mExchange;
};

class AudioTrackGroupRenderer::AddTracksMessage : public MessageBase {
public:
    AddTracksMessage(Ptr inGroup, TrackVector inTracks, bool inUpdateRenderList)
        : MessageBase(std::move(inGroup)), mTracks(std::move(inTracks)), mUpdateRenderList(inUpdateRenderList) {}

    Result ExecuteOnPost() override {
        // Null entries are passed over.
        for (const TrackPtr& track : mTracks)
            if (track) Join(track);
        // Without an update the tracks are in the group but not rendered until a later message
        // builds a list.
        if (!mUpdateRenderList) return kFinished;
        PostRenderList();
        return kGoOn;
    }
    Result ExecuteOnRealtimeThread() override {
        InstallRenderList();
        return kFinished;
    }

private:
    void Join(const TrackPtr& inTrack) {
        // Tracks of the same message that joined before the duplicate stay in the group.
        if (Group().HasTrack(inTrack)) throw std::runtime_error("Track already in list");
        Group().mTracks.push_back(inTrack);
        // During a run, a track has to be prepared before the list that contains it is posted, or
        // the render side could meet it unprepared.
        if (Group().mStarted && !inTrack->IsRendering()) inTrack->PrepAudioData(Group().mRenderPosition);
        Group().ConnectTrackLatencyChanged(inTrack);
    }

    const TrackVector mTracks;
    const bool mUpdateRenderList;
};

class AudioTrackGroupRenderer::RemoveTracksMessage : public MessageBase {
public:
    RemoveTracksMessage(Ptr inGroup, TrackVector inTracks)
        : MessageBase(std::move(inGroup)), mTracks(std::move(inTracks)) {
        std::erase(mTracks, nullptr);
    }

    Result ExecuteOnPost() override {
        for (const TrackPtr& track : mTracks) {
            std::erase(Group().mTracks, track);
            Group().mLatencyConnections.erase(track.get());
        }
        // A copy of the group as it is now, since mTracks can change before the control thread
        // cleans up.
        mRemaining = Group().mTracks;
        PostRenderList();
        return kGoOn;
    }
    Result ExecuteOnRealtimeThread() override {
        InstallRenderList();
        return kGoOn;
    }
    Result ExecuteOnControlThread() override {
        // Waits until the new list is installed, because up to then the old one can still render
        // these tracks.
        for (const TrackPtr& track : mTracks) {
            if (Group().HasTrack(track)) continue;  // it has come back meanwhile
            track->Reset();
            track->RemoveDestinationTracks();
            // Also cuts the routes that lead from the remaining tracks into the one that left.
            for (const TrackPtr& remaining : mRemaining) remaining->RemoveTrackFromOutputs(track);
        }
        return kFinished;
    }

private:
    TrackVector mTracks, mRemaining;
};

AudioTrackGroupRenderer::MessagePtr AudioTrackGroupRenderer::CreateAddTrackMessage(TrackPtr inTrack,
                                                                                   bool inUpdateRenderList) {
    return CreateAddTracksMessage({std::move(inTrack)}, inUpdateRenderList);
}
AudioTrackGroupRenderer::MessagePtr AudioTrackGroupRenderer::CreateAddTracksMessage(const TrackVector& inTracks,
                                                                                    bool inUpdateRenderList) {
    return new AddTracksMessage(this, inTracks, inUpdateRenderList);
}
AudioTrackGroupRenderer::MessagePtr AudioTrackGroupRenderer::CreateRemoveTrackMessage(TrackPtr inTrack) {
    return CreateRemoveTracksMessage({std::move(inTrack)});
}
AudioTrackGroupRenderer::MessagePtr AudioTrackGroupRenderer::CreateRemoveTracksMessage(const TrackVector& inTracks) {
    return new RemoveTracksMessage(this, inTracks);
}
AudioTrackGroupRenderer::MessagePtr AudioTrackGroupRenderer::CreateUpdateRenderListMessage() {
    // Adding no tracks leaves the group as it is but still sorts it and posts a new list, for
    // example after a route or an idle state has changed.
    return CreateAddTracksMessage({}, true);
}

// ---- Render side: the whole group

const AudioTrackGroupRenderer::TrackVector& AudioTrackGroupRenderer::GetRenderTracks() const {
    // What is rendered now: it lacks idle tracks and changes not yet installed, unlike mTracks.
    return mRenderList.Get()->tracks;
}

void AudioTrackGroupRenderer::UpdateAutomation(std::int64_t inPosition) {
    for (const TrackPtr& track : GetRenderTracks()) track->UpdateAutomation(inPosition);
}
void AudioTrackGroupRenderer::ResetMeter(float inSpeed) {
    for (const TrackPtr& track : GetRenderTracks()) track->ResetMeter(inSpeed);
}
void AudioTrackGroupRenderer::SetRecordOnArmedTracks(bool inRecording) {
    for (const TrackPtr& track : GetRenderTracks())
        if (track->IsArmedForRecord()) track->SetRecord_Render(inRecording);
}

// ---- The run

void AudioTrackGroupRenderer::StartClips(std::int64_t inPosition) {
    for (const TrackPtr& track : mTracks)
        if (auto* const content = dynamic_cast<AudioRenderContentTrack*>(track.get())) content->StartClips(inPosition);
}

void AudioTrackGroupRenderer::ChangeRun(RenderingContext::ChangeRun inChange) {
    // The callback holds a reference to the group, so the group cannot go away while the message
    // waits. Only tracks on the render list follow the run.
    mContext->GetMessageQueue()->Post(mContext->CreateChangeRunMessage(std::move(inChange), [group = Ptr(this)] {
        for (const TrackPtr& track : group->GetRenderTracks()) track->FollowRun();
    }));
}

zedevirav::PlayOrder AudioTrackGroupRenderer::MakeOrder(RenderingContextID inContext, std::int64_t inLoopBackTo,
                                                        std::int64_t inEnd) {
    const bool isPlayback = inContext == kRenderingContext_Playback;
    // Only playback loops. With an end of 48000 and a loop back to 12000, playback gets a loop
    // from 12000 to 48000; elsewhere the loop starts and ends at 12000 and is empty.
    return {.end = inEnd, .loopBack = inLoopBackTo, .loopEnd = isPlayback ? inEnd : inLoopBackTo};
}

void AudioTrackGroupRenderer::SetPlayOrder(const zedevirav::PlayOrder& inOrder) {
    ChangeRun([=](RenderRun& ioRun) { ioRun.SetOrder(inOrder); });
}
void AudioTrackGroupRenderer::SetEndOffset(std::int64_t inEnd) {
    // Keeps the loop start of the current run but makes the whole order anew, since in playback
    // the loop end has to move along with the end.
    SetPlayOrder(MakeOrder(mContext->GetID(), mContext->GetRun()->GetLoopBackTo(), inEnd));
}
void AudioTrackGroupRenderer::SetLoopBackTo(std::int64_t inPosition) {
    SetPlayOrder(MakeOrder(mContext->GetID(), inPosition, mContext->GetRun()->GetEnd()));
}
void AudioTrackGroupRenderer::SetPunchInTime(std::int64_t inTime) {
    ChangeRun([=](RenderRun& ioRun) { ioRun.punch.start = inTime; });
}
void AudioTrackGroupRenderer::SetPunchOutTime(std::int64_t inTime) {
    ChangeRun([=](RenderRun& ioRun) { ioRun.punch.end = inTime; });
}
void AudioTrackGroupRenderer::SetComponentsProcessingRegion(std::int64_t inInTime, std::int64_t inOutTime) {
    ChangeRun([=](RenderRun& ioRun) { ioRun.processing = {inInTime, inOutTime}; });
}
void AudioTrackGroupRenderer::MonitorInputOnly(bool inOn) {
    // Kept for the next run as well, because PrepAudioData sets the flag of the run from it and
    // would otherwise undo a request made before the start.
    mMonitorsNextRun = inOn;
    // Turning it on also turns on the record monitor; turning it off leaves that on.
    if (inOn) mRecordMonitor = true;
    ChangeRun([=](RenderRun& ioRun) { ioRun.monitorsInputOnly = inOn; });
}

}  // namespace vtb
