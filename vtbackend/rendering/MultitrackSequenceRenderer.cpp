#include "vtbackend/rendering/MultitrackSequenceRenderer.h"

#include "vtbackend/layers/lumaudiofilterhost/ModuleUITimer.h"
#include "vtbackend/layers/vidavad/Step.h"
#include "vtbackend/layers/zedevirav/Streams.h"
#include "vtbackend/MixingEngine/automation/AutomationPass.h"
#include "vtbackend/MixingEngine/components/AudioFaderComponent.h"
#include "vtbackend/MixingEngine/components/AudioMuteComponent.h"
#include "vtbackend/MixingEngine/effects/AudioEQComponent.h"
#include "vtbackend/MixingEngine/effects/AudioFilterComponentRack.h"
#include "vtbackend/MixingEngine/meters/AudioLevelMeterComponent.h"
#include "vtbackend/MixingEngine/meters/AudioPhaseMeterComponent.h"
#include "vtbackend/MixingEngine/outputs/AudioOutputComponent.h"
#include "vtbackend/MixingEngine/outputs/AudioSendComponent.h"
#include "vtbackend/MixingEngine/tracks/AudioRenderMasterTrack.h"
#include "vtbackend/multitrack/AudioClipTrack.h"
#include "vtbackend/multitrack/AudioSourceSequenceClip.h"
#include "vtbackend/multitrack/AudioTrackGroup.h"
#include "vtbackend/multitrack/BusTrack.h"
#include "vtbackend/multitrack/MasterTrack.h"
#include "vtbackend/multitrack/MetronomeTrack.h"
#include "vtbackend/multitrack/MultitrackSequence.h"
#include "vtbackend/rendering/AudioRenderContentTrack.h"
#include "vtbackend/rendering/RecordingStream.h"

#include <algorithm>
#include <utility>

namespace vtb {

using zodedezezuriz::AudioFormat;

MultitrackSequenceRenderer::Ptr MultitrackSequenceRenderer::Create(DocumentPtr inDocument, StreamPtr inPrefetchStream,
                                                                   RenderingContextID inID) {
    return new MultitrackSequenceRenderer(std::move(inDocument), std::move(inPrefetchStream), inID, std::nullopt);
}
MultitrackSequenceRenderer::Ptr MultitrackSequenceRenderer::Create(DocumentPtr inDocument, RenderingContextID inID) {
    return new MultitrackSequenceRenderer(std::move(inDocument), nullptr, inID, std::nullopt);
}
MultitrackSequenceRenderer::Ptr MultitrackSequenceRenderer::Create(DocumentPtr inDocument, RenderingContextID inID,
                                                                   const AudioFormat& inOutputFormat) {
    return new MultitrackSequenceRenderer(std::move(inDocument), nullptr, inID, inOutputFormat);
}

MultitrackSequenceRenderer::MultitrackSequenceRenderer(DocumentPtr inDocument, StreamPtr inPrefetchStream,
                                                       RenderingContextID inID,
                                                       std::optional<AudioFormat> inOutputFormat)
    : AudioSequenceRenderer(inID, std::move(inPrefetchStream)),
      mLink(std::make_shared<WeakLink<MultitrackSequenceRenderer>>(*this)),
      mSequence(std::move(inDocument)),
      mOutputFormat(std::move(inOutputFormat)) {
    Reset(!IsPlayback());
    ConnectDocument();
}

MultitrackSequenceRenderer::~MultitrackSequenceRenderer() {
    mLink->Cut();
    if (IsRunning()) Stop();  // or the document's components stay busy
}

boost::intrusive_ptr<AudioSequence> MultitrackSequenceRenderer::GetSequence() const {
    return mSequence;
}

// ---- The graph

void MultitrackSequenceRenderer::Reset(bool inOffline) {
    mClips.clear();
    mTracks.clear();
    mPlacesRevision = mSequence->GetClipPlacesRevision();
    const auto group = mSequence->GetAudioTrackGroup();
    const MasterTrack::Ptr master = group->GetMasterTrack();
    const AudioFormat& format = mOutputFormat ? *mOutputFormat : master->GetAudioFormat();
    CreateOutputBuffer(format.GetChannelCount(), format.GetSampleRate());
    SetTrackGroupRenderer(new AudioTrackGroupRenderer(GetRenderingContext()));
    SetMeters(
        inOffline ? nullptr : master->GetMeterComp(),
        inOffline ? nullptr : AudioPhaseMeterComponent::Ptr(new AudioPhaseMeterComponent(master->GetAudioFormat())));

    // First all render tracks, for any may lead to any other.
    const ChangePtr change(new Change);
    std::vector<AudioTrackPtr> tracks(group->BusTrackBegin(), group->BusTrackEnd());
    tracks.insert(tracks.end(), group->AudioClipTrackBegin(), group->AudioClipTrackEnd());
    if (!inOffline) tracks.emplace_back(group->GetMetronomeTrack());
    AddMaster(*change);
    AudioTrackGroupRenderer::TrackVector nodes;
    for (const AudioTrackPtr& track : tracks) nodes.push_back(CreateNode(*change, track));
    if (const auto found = mTracks.find(master.get()); found != mTracks.end()) nodes.push_back(found->second.node);
    for (const AudioTrackPtr& track : tracks) AddRoutes(*change, *track);
    change->AddMessage(GetTrackGroupRenderer()->CreateAddTracksMessage(nodes, false));
    PostChange(change);
    PumpMessages();
}

bool MultitrackSequenceRenderer::IsMasterFed() const {
    const auto group = mSequence->GetAudioTrackGroup();
    const std::int32_t masterID = group->GetMasterTrack()->GetID();
    const auto leadsToMaster = [&](const AudioTrackPtr& inTrack) {
        bool leads = inTrack->GetOutputTrackID() == masterID;
        for (std::int32_t i = 0; i < inTrack->GetMaxSends(); ++i) leads |= inTrack->GetSendDestTrackID(i) == masterID;
        return leads;
    };
    return std::any_of(group->BusTrackBegin(), group->BusTrackEnd(), leadsToMaster) ||
           std::any_of(group->AudioClipTrackBegin(), group->AudioClipTrackEnd(), leadsToMaster);
}

/// In a format of the caller's the master takes part only when something leads to it: a track that plays to the port
/// itself is all that is heard then.
void MultitrackSequenceRenderer::AddMaster(Change& ioChange) {
    const MasterTrack::Ptr master = mSequence->GetAudioTrackGroup()->GetMasterTrack();
    const AudioFormat& format = master->GetAudioFormat();
    CreateAnalysisComponents(format);
    if (mOutputFormat && !IsMasterFed()) return;

    const AudioFormat outputFormat = mOutputFormat ? *mOutputFormat : AudioFormat(master->GetOutputFormat());
    if (mOutputFormat) CreateOutputComponentForTrack(*master, outputFormat);
    SetOutputCompFormatForTrack(*master, outputFormat);
    const AudioRenderTrack::Ptr node(new AudioRenderMasterTrack(format, GetRenderingContext()));
    node->SetTrackID(static_cast<std::uint32_t>(master->GetID()));
    node->SetOutputFormat(outputFormat);
    AudioRenderTrack::ComponentList chain = {master->GetEQComp(), master->GetMuteComp(), master->GetFaderComp(),
                                             master->GetOutputComp()};
    chain.remove(nullptr);
    chain.splice(chain.end(), GetMeters());
    ioChange.AddMessage(node->CreateChangeAudioComponentsMessage({}, chain, nullptr, false));
    ioChange.AddMessage(node->CreateSetOutputPortMessage(static_cast<std::uint32_t>(master->GetOutputPortID())));
    TrackNode& entry = mTracks[master.get()];
    entry.track = master;
    entry.node = node;
    entry.output = master->GetOutputComp();
    FollowTrack(entry);
    AddRack(ioChange, *master);
}

void MultitrackSequenceRenderer::PostChange(const ChangePtr& inChange) {
    AddLatencyCompensationMessage(*inChange);
    inChange->AddMessage(GetTrackGroupRenderer()->CreateUpdateRenderListMessage());
    PostMessage(inChange);
}

void MultitrackSequenceRenderer::ConnectDocument() {
    MultitrackSequence& document = *mSequence;
    const auto follow = [this](boost::signals2::connection inConnection) { mConnections.emplace_back(inConnection); };
    const auto onTrackAdded = Hold([this](const AudioTrackPtr& inTrack) { OnAudioTrackAdded(inTrack); });
    const auto onOutputAssigned =
        Hold([this](const AudioTrackPtr& inTrack, std::int32_t) { OnAudioOutputAssigned(inTrack); });
    follow(document.ConnectAudioClipTrackAdded(onTrackAdded));
    follow(document.ConnectBusTrackAdded(onTrackAdded));
    follow(document.ConnectAudioTrackRemoved(
        Hold([this](const AudioTrackPtr& inTrack) { OnAudioTrackRemoved(inTrack); })));
    follow(document.ConnectAudioOutputAssigned(onOutputAssigned));
    follow(document.ConnectAudioOutputPortAssigned(onOutputAssigned));
    follow(document.ConnectAudioSendAssigned(
        Hold([this](const auto& inTrack, std::int32_t, const auto& inSend) { OnAudioSendAssigned(inTrack, inSend); })));
    follow(
        document.ConnectAudioSendPreFaderChanged(Hold([this](const auto& inTrack, const auto& inSend, bool inPreFader) {
            OnAudioSendPreFaderChanged(inTrack, inSend, inPreFader);
        })));
    follow(document.ConnectAudioSourceSequenceClipsAdded(
        Hold([this](const PlacedClips& inClips) { PlayClips(inClips); })));
    follow(document.ConnectAudioSourceSequenceClipsRemoved(Hold([this](PlacedClips inClips) {
        for (PlacedClip& placed : inClips) placed.track = nullptr;
        PlayClips(inClips);
    })));
    follow(document.ConnectClipsMoved(Hold([this](const ClipMoves& inMoves) { OnAudioClipsMoved(inMoves); })));
    follow(document.ConnectClipZOrderChanged(
        Hold([this](const auto& inTrack, const auto&) { OnAudioClipZOrderChanged(inTrack); })));
    follow(document.ConnectPreRenderedFileAdded(
        Hold([this](const AudioClipTrackPtr& inTrack) { OnPreRenderedFileAdded(inTrack); })));
}

void MultitrackSequenceRenderer::FollowPlayback() {
    if (!IsPlayback() || mTick.connected()) return;
    mTick = lumaudiofilterhost::ModuleUITimer::GetInstance().ConnectTick(Hold([this] {
        if (!IsRunning()) return mTick.disconnect();
        FollowPass();
        PrepareJump(GetTrackGroupRenderer()->GetRenderPosition());  // to where playback is now
    }));
}

/// To clips that may have been trimmed a moment ago.
void MultitrackSequenceRenderer::PrepareJump(std::int64_t inPosition) {
    if (IsRunning() && !IsRecording()) FollowPlaces();  // a take changes its place all the time
    AudioSequenceRenderer::PrepareJump(inPosition);
}

// ---- One run

void MultitrackSequenceRenderer::InitializeRendering(std::int64_t inStart, const zedevirav::PlayOrder& inOrder,
                                                     std::int32_t inBlockSize, bool inRenderAutomation,
                                                     bool inOnlyWhenReading) {
    AudioTrackGroupRenderer& group = *GetTrackGroupRenderer();
    FollowPlayback();
    FollowPlaces();
    TakeDestinations();
    UpdateArmStatesAndPorts();
    group.PrepAudioData(inStart, inOrder, inBlockSize, inBlockSize, false, inRenderAutomation, inOnlyWhenReading);
    UpdateLatencyCompensation();
    ReinitMeters();
    PumpMessages();
    FillInitialDelay();
}

/// What the user chooses from now on is for the next run.
void MultitrackSequenceRenderer::TerminateRendering() {
    vidavad::threads::Step::Behind(Hold([this] { FollowPass(); }));
}

void MultitrackSequenceRenderer::UpdateTrackInitialDelayForClips() {
    const std::int64_t delay = GetTrackGroupRenderer()->CalculateOverallDelay();
    for (const auto& [track, entry] : mTracks)
        if (auto* const node = dynamic_cast<AudioRenderContentTrack*>(entry.node.get()))
            node->UpdateTrackInitialDelayForClips(delay);
}

// ---- Meters and automation

/// Before the first block. What another player of the session measures with is left to it.
void MultitrackSequenceRenderer::ReinitMeters() {
    const std::int64_t historyLength = 2 * GetTrackGroupRenderer()->GetOverallTrackGroupDelay();
    const auto isOurs = [this](AudioComponent& ioComponent) {
        return !ioComponent.GetPlacement().IsBusyElsewhere(GetRenderingContext().get());
    };
    for (const auto& [track, entry] : mTracks) {
        if (dynamic_cast<const MetronomeTrack*>(track)) continue;
        AudioLevelMeterComponent& meter = *track->GetMeterComp();
        if (IsPlayback() && isOurs(meter)) meter.InitMeter(track->GetAudioFormat(), historyLength);
        AudioComponentGroup& effects = *track->GetAudioFilterComponentRack()->GetAudioComponentGroup();
        if (isOurs(effects)) effects.InitMeters(static_cast<std::int32_t>(historyLength));
    }
    if (GetPhaseMeter())
        GetPhaseMeter()->InitMeter(mSequence->GetAudioTrackGroup()->GetMasterTrack()->GetAudioFormat(), 0);
}

void MultitrackSequenceRenderer::ResetMeter(float inSpeed) {
    AudioSequenceRenderer::ResetMeter(inSpeed);
    GetTrackGroupRenderer()->ResetMeter(inSpeed);
}

void MultitrackSequenceRenderer::FollowPass() {
    const std::uint32_t ended = GetRenderingContext()->GetAutomationPass()->GetEndedCount();
    if (std::exchange(mEndedPasses, ended) == ended) return;
    const auto group = mSequence->GetAudioTrackGroup();
    for (std::int32_t i = 0; i < group->GetNumTracks(); ++i)
        if (const AudioTrackPtr track = group->GetAudioTrackAtIndex(i);
            track && track->GetAutomationMode() == kAutomationMode_Write)
            track->SetAutomationMode(kAutomationMode_Touch);
}

}  // namespace vtb
