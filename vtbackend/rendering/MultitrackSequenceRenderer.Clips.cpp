// Clips, and tracks that play their pre-rendered audio instead.
#include "vtbackend/rendering/MultitrackSequenceRenderer.h"
#include "vtbackend/AudioFileSubSystem/VirtualAudioFile.h"
#include "vtbackend/core/ThreadUtils.h"
#include "vtbackend/layers/zedevirav/Streams.h"
#include "vtbackend/MixingEngine/effects/AudioFilterComponentRack.h"
#include "vtbackend/multitrack/AudioClipTrack.h"
#include "vtbackend/multitrack/AudioSourceSequenceClip.h"
#include "vtbackend/multitrack/ClipMove.h"
#include "vtbackend/multitrack/MultitrackSequence.h"
#include "vtbackend/rendering/AudioRenderContentTrack.h"
#include "vtbackend/rendering/MultitrackClipContentReader.h"
#include "vtbackend/rendering/MultitrackTrackContentReader.h"

#include <set>

namespace vtb {

namespace {

const AudioClipTrack* AsClipTrack(const Track* inTrack) {
    return dynamic_cast<const AudioClipTrack*>(inTrack);
}

bool IsFrozen(const AudioClipTrack& inTrack) {
    return inTrack.GetPreRenderedFile() != nullptr;
}

}  // namespace

MultitrackSequenceRenderer::ContentTrackPtr MultitrackSequenceRenderer::FindContentNode(const Track* inTrack) const {
    return dynamic_cast<AudioRenderContentTrack*>(FindNode(AsClipTrack(inTrack)));
}

AudioClipRenderer::Ptr MultitrackSequenceRenderer::FollowClip(const AudioClipPtr& inClip,
                                                              const ContentTrackPtr& inTrack) {
    AudioClip& clip = *inClip;
    ClipNode& entry = mClips[&clip];
    const AudioContentReader::Ptr reader(new MultitrackClipContentReader(GetPrefetchStream(), inClip));
    entry.renderer = new AudioClipRenderer(GetRenderingContext(), reader, inClip);
    entry.track = inTrack;
    const auto update = Hold([this](const AudioClipPtr& inChanged) { UpdateClips({inChanged}); });
    entry.format = clip.GetFormatChangedSignal().connect(update);
    entry.fades = clip.GetFadeParametersChangedSignal().connect(Hold([this](const AudioClipPtr& inChanged) {
        const auto found = mClips.find(inChanged.get());
        if (found != mClips.end()) PostMessage(found->second.renderer->CreateUpdateFadesMessage());
    }));
    entry.outputFormat = clip.ConnectOutputFormatChanged(
        [update](const AudioClipPtr& inChanged, const zodedezezuriz::AudioFormat&) { update(inChanged); });
    const auto followRack = [this, &clip, update] {
        ClipNode& node = mClips.at(&clip);
        const auto rack = clip.GetAudioFilterComponentRack();
        node.effects = rack->ConnectRequestAudioComponentsChange(
            Hold([this, &clip](const GroupPtr&, const GroupPtr& inGroup, const MessagePtr& inMessage) {
                OnRequestClipAudioComponentsChange(clip, inGroup, inMessage);
            }));
        node.latency = rack->GetAudioComponentGroup()->ConnectLatencyChanged([&clip, update] {
            if (ThreadUtils::CurrentThreadIDIsMainThreadID()) update(&clip);
        });
    };
    if (clip.HasRack())
        followRack();
    else
        entry.rackMade = clip.ConnectRackMade(Hold(followRack));
    return entry.renderer;
}

std::vector<AudioClipRenderer::Ptr> MultitrackSequenceRenderer::FollowClips(const AudioClipTrack& inTrack,
                                                                            const ContentTrackPtr& inNode) {
    std::vector<AudioClipPtr> clips;
    inTrack.GetAudioClips(clips);
    std::vector<AudioClipRenderer::Ptr> renderers;
    for (const AudioClipPtr& clip : clips) renderers.push_back(FollowClip(clip, inNode));
    return renderers;
}

/// What the track plays: its clips, or its pre-rendered audio.
void MultitrackSequenceRenderer::AddContent(Change& ioChange, const AudioClipTrackPtr& inTrack,
                                            AudioRenderContentTrack& ioNode) {
    const bool isFrozen = IsFrozen(*inTrack);
    const AudioContentReader::Ptr reader(isFrozen ? new MultitrackTrackContentReader(GetPrefetchStream(), inTrack)
                                                  : nullptr);
    ioChange.AddMessage(ioNode.CreateClearAudioClipRenderersMessage());
    if (!isFrozen)
        ioChange.AddMessage(ioNode.CreateChangeAudioClipRenderersMessage({}, FollowClips(*inTrack, &ioNode), false));
    ioChange.AddMessage(ioNode.CreateSetTrackFreezeMessage(isFrozen, inTrack->GetPreFader()));
    ioChange.AddMessage(ioNode.CreateSetContentReaderMessage(reader));
    ioChange.AddMessage(ioNode.CreateSetInputPortMessage(static_cast<std::uint32_t>(inTrack->GetInputPortID())));
    ioChange.AddMessage(ioNode.CreateArmForRecordMessage(inTrack->IsArmedForRecord()));
}

/// Everything but effects and place.
void MultitrackSequenceRenderer::UpdateClips(const std::vector<AudioClipPtr>& inClips) {
    const ChangePtr change(new Change);
    std::map<ContentTrackPtr, AudioRenderContentTrack::ClipRenderers> renderers;
    for (const AudioClipPtr& clip : inClips) {
        const auto found = mClips.find(clip.get());
        if (found == mClips.end()) continue;
        change->AddMessage(found->second.renderer->CreateUpdateClipInfoMessage(false));
        renderers[found->second.track].push_back(found->second.renderer);
    }
    for (const auto& [track, changed] : renderers)
        change->AddMessage(track->CreateUpdateAudioClipRenderersMessage(changed));
    PostMessage(change);
}

/// Clips that were trimmed by themselves. Moves are followed at once.
void MultitrackSequenceRenderer::FollowPlaces() {
    if (mPlacesRevision == mSequence->GetClipPlacesRevision()) return;
    mPlacesRevision = mSequence->GetClipPlacesRevision();
    std::vector<AudioClipPtr> moved;
    for (const auto& [clip, entry] : mClips)
        if (entry.renderer->GetStart() != clip->GetStartTime() || entry.renderer->GetEnd() != clip->GetEndTime())
            moved.push_back(entry.renderer->GetClip());
    UpdateClips(moved);
}

/// On the tracks that they have come to; without a track they play no more.
void MultitrackSequenceRenderer::PlayClips(const PlacedClips& inClips) {
    struct Exchange {
        AudioRenderContentTrack::ClipRenderers left, come;
    };
    std::map<ContentTrackPtr, Exchange> exchanges;
    for (const auto& [clip, track] : inClips) {
        if (const auto found = mClips.find(clip.get()); found != mClips.end()) {
            exchanges[found->second.track].left.push_back(found->second.renderer);
            mClips.erase(found);
        }
        const ContentTrackPtr node = FindContentNode(track.get());
        if (node && !clip->IsArmedForRecord() && !IsFrozen(*track))
            exchanges[node].come.push_back(FollowClip(clip, node));
    }
    const ChangePtr change(new Change);
    for (const auto& [node, exchange] : exchanges)
        change->AddMessage(node->CreateChangeAudioClipRenderersMessage(exchange.left, exchange.come, true));
    PostMessage(change);
}

void MultitrackSequenceRenderer::PlayAllClipsBut(const std::set<AudioClipPtr>& inClips) {
    const ChangePtr change(new Change);
    for (const auto& [track, entry] : mTracks) {
        const ContentTrackPtr node = FindContentNode(track);
        const auto* const clipTrack = dynamic_cast<const AudioClipTrack*>(track);
        if (!node || !clipTrack || IsFrozen(*clipTrack)) continue;
        std::vector<AudioClipPtr> clips;
        clipTrack->GetAudioClips(clips);
        AudioRenderContentTrack::ClipRenderers added;
        for (const AudioClipPtr& clip : clips)
            if (!mClips.contains(clip.get()) && !inClips.contains(clip)) added.push_back(FollowClip(clip, node));
        if (!added.empty()) change->AddMessage(node->CreateChangeAudioClipRenderersMessage({}, added, false));
    }
    PostMessage(change);
}

/// Clips take their renderers along, with what has been read ahead for them.
void MultitrackSequenceRenderer::OnAudioClipsMoved(const ClipMoves& inMoves) {
    struct Exchange {
        AudioRenderContentTrack::ClipRenderers left, come;
    };
    std::map<ContentTrackPtr, Exchange> exchanges;  // a clip that only lies elsewhere leaves its track and comes back
    PlacedClips others;
    const ChangePtr change(new Change);
    for (const auto& move : inMoves) {
        const auto clip = boost::dynamic_pointer_cast<AudioClip>(move->clip);
        if (!clip) continue;
        const auto track = boost::dynamic_pointer_cast<AudioClipTrack>(mSequence->TrackForClip(clip));
        const ContentTrackPtr destination = FindContentNode(track.get());
        const auto found = mClips.find(clip.get());
        if (found == mClips.end() || !destination || IsFrozen(*track)) {
            others.push_back({clip, track});
            continue;
        }
        ClipNode& entry = found->second;
        change->AddMessage(entry.renderer->CreateUpdateClipInfoMessage(entry.track == destination));
        exchanges[entry.track].left.push_back(entry.renderer);
        exchanges[destination].come.push_back(entry.renderer);
        entry.track = destination;
    }
    for (const auto& [track, exchange] : exchanges)
        change->AddMessage(track->CreateChangeAudioClipRenderersMessage(exchange.left, exchange.come, false));
    PostMessage(change);
    PlayClips(others);
}

/// A clip that is faded because of others hears only those in front of it.
void MultitrackSequenceRenderer::OnAudioClipZOrderChanged(const Track::Ptr& inTrack) {
    const ContentTrackPtr node = FindContentNode(inTrack.get());
    if (!node) return;
    std::vector<AudioClipPtr> clips;
    AsClipTrack(inTrack.get())->GetAudioClips(clips);
    std::erase_if(clips, [](const AudioClipPtr& inClip) { return inClip->GetStackFadeNeighbours().empty(); });
    UpdateClips(clips);
    PostMessage(node->CreateUpdateAudioClipRenderersMessage(node->GetAudioClipRenderers()));
}

void MultitrackSequenceRenderer::OnRequestClipAudioComponentsChange(const AudioClip& inClip, const GroupPtr& inGroup,
                                                                    const MessagePtr& inMessage) {
    const AudioClipRenderer::Ptr renderer = mClips.at(&inClip).renderer;  // listeners may remove the clip
    const ContentTrackPtr track = mClips.at(&inClip).track;
    const ChangePtr change(new Change);
    AddEffectsMessage(*change, *inGroup, inMessage);
    change->AddMessage(renderer->CreateUpdateAudioComponentGroupMessage());
    change->AddMessage(track->CreateUpdateAudioClipRenderersMessage({renderer}));
    AddLatencyCompensationMessage(*change);
    PostMessage(change);
}

void MultitrackSequenceRenderer::OnPreRenderedFileAdded(const AudioClipTrackPtr& inTrack) {
    const ContentTrackPtr node = FindContentNode(inTrack.get());
    if (!node) return;
    std::vector<AudioClipPtr> clips;
    inTrack->GetAudioClips(clips);
    PlacedClips arrived;  // by a move that is told of later
    for (const AudioClipPtr& clip : clips)
        if (const auto found = mClips.find(clip.get()); found != mClips.end() && found->second.track != node)
            arrived.push_back({clip, nullptr});
    PlayClips(arrived);
    std::erase_if(mClips, [&](const auto& inEntry) { return inEntry.second.track == node; });
    const ChangePtr change(new Change);
    AddContent(*change, inTrack, *node);
    AddLatencyCompensationMessage(*change);
    PostMessage(change);
}

}  // namespace vtb
