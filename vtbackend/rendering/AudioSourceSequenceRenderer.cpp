#include "vtbackend/rendering/AudioSourceSequenceRenderer.h"

#include "vtbackend/AudioSourceSequence/AudioSourceSequence.h"
#include "vtbackend/core/ThreadUtils.h"
#include "vtbackend/layers/lumaudiodevice/AudioDevice.h"
#include "vtbackend/layers/zedevirav/Streams.h"
#include "vtbackend/MixingEngine/components/AudioMergeMonoComponent.h"
#include "vtbackend/MixingEngine/components/AudioSplitToMonoComponent.h"
#include "vtbackend/MixingEngine/effects/AudioFilterComponentRack.h"
#include "vtbackend/MixingEngine/meters/AudioLevelMeterComponent.h"
#include "vtbackend/MixingEngine/meters/AudioPhaseMeterComponent.h"
#include "vtbackend/MixingEngine/meters/FrequencyAnalysisComponent.h"
#include "vtbackend/MixingEngine/meters/PhaseScopeAnalysisComponent.h"
#include "vtbackend/MixingEngine/outputs/AudioOutputComponent.h"
#include "vtbackend/MixingEngine/outputs/ChannelMix.h"
#include "vtbackend/MixingEngine/tracks/AudioRenderMasterTrack.h"
#include "vtbackend/rendering/AudioRenderContentTrack.h"
#include "vtbackend/rendering/AudioSourceReaderImpl.h"
#include "vtbackend/rendering/DocumentComponents.h"

#include <algorithm>
#include <stdexcept>
#include <utility>

namespace vtb {

using zodedezezuriz::AudioFormat;

namespace {

enum TrackID : std::uint32_t {
    kTrackID_Master = 10000,
    kTrackID_Input = 10001,
    kTrackID_Rest = 10002,
    kTrackID_Sum = 10003,
    kTrackID_FirstChannel = 10004,
};

/// A mono document is heard on both sides.
AudioFormat GetPlaybackFormat(const AudioSourceSequence* inDocument) {
    if (!inDocument) return {};
    return inDocument->GetChannelCount() == 1 ? AudioFormat::CreateDefaultAudioFormat(2, inDocument->GetSampleRate())
                                              : inDocument->GetAudioFormat();
}

}  // namespace

AudioSourceSequenceRenderer::Ptr AudioSourceSequenceRenderer::Create(DocumentPtr inDocument,
                                                                     const AudioFormat& inOutputFormat,
                                                                     RenderingContextID inID) {
    return new AudioSourceSequenceRenderer(std::move(inDocument), nullptr, nullptr, inOutputFormat, inID);
}

AudioSourceSequenceRenderer::Ptr AudioSourceSequenceRenderer::CreateForSnapshot(
    DocumentPtr inSnapshot, const AudioFormat& inOutputFormat, boost::intrusive_ptr<AudioComponent> inMainComponent) {
    const Ptr renderer(new AudioSourceSequenceRenderer(std::move(inSnapshot), nullptr, nullptr, inOutputFormat,
                                                       kRenderingContext_Offline, std::move(inMainComponent)));
    renderer->mRackConnection.disconnect();
    renderer->mComponentConnection.disconnect();
    return renderer;
}

AudioSourceSequenceRenderer::Ptr AudioSourceSequenceRenderer::Create(DocumentPtr inDocument, StreamPtr inPrefetchStream,
                                                                     AudioContentWriter* inWriter,
                                                                     RenderingContextID inID, const Ptr& inBefore) {
    const AudioFormat format = GetPlaybackFormat(inDocument.get());
    return new AudioSourceSequenceRenderer(std::move(inDocument), std::move(inPrefetchStream), inWriter, format, inID,
                                           nullptr, inBefore);
}

AudioSourceSequenceRenderer::AudioSourceSequenceRenderer(DocumentPtr inDocument, StreamPtr inPrefetchStream,
                                                         AudioContentWriter* inWriter,
                                                         const AudioFormat& inOutputFormat, RenderingContextID inID,
                                                         ComponentPtr inMainComponent, const Ptr& inBefore)
    : AudioSequenceRenderer(inID, std::move(inPrefetchStream)),
      mLink(std::make_shared<WeakLink<AudioSourceSequenceRenderer>>(*this)),
      mDocument(std::move(inDocument)),
      mOutputFormat(inOutputFormat),
      mMainComponent(std::move(inMainComponent)) {
    if (!mDocument) return;
    CreateOutputBuffer(std::max(mDocument->GetChannelCount(), mOutputFormat.GetChannelCount()),
                       mDocument->GetSampleRate());
    if (inBefore) {
        TakeMetersOf(*inBefore, mOutputFormat);
    } else {
        if (IsPlayback()) CreateMeterComp(mOutputFormat);
        CreateAnalysisComponents(mOutputFormat);
    }
    BuildGraph(inWriter);
    ConnectDocument();
}

AudioSourceSequenceRenderer::~AudioSourceSequenceRenderer() {
    mLink->Cut();
    if (IsRunning()) Stop();  // or the document's components stay busy
}

boost::intrusive_ptr<AudioSequence> AudioSourceSequenceRenderer::GetSequence() const {
    return mDocument;
}

// ---- The graph

void AudioSourceSequenceRenderer::BuildGraph(AudioContentWriter* inWriter) {
    const AudioFormat format = mDocument->GetAudioFormat();
    CreateTracks(format, inWriter);
    BuildMasterChain();

    ComponentList splitters;
    mChannelTracks = CreateChannelTracks(format, splitters);
    AudioTrackGroupRenderer::TrackVector tracks = {mMasterTrack, mInputTrack, mRestTrack, mSumTrack};
    tracks.insert(tracks.end(), mChannelTracks.begin(), mChannelTracks.end());
    PostMessage(GetTrackGroupRenderer()->CreateAddTracksMessage(tracks, false));
    PostMessage(mSumTrack->CreateChangeAudioComponentsMessage({}, splitters, nullptr, false));
    PostMessage(GetTrackGroupRenderer()->CreateUpdateRenderListMessage());
    FollowDocument(new zedevirav::RealtimeMultiMessage);
    PumpMessages();
}

/// What is read, and what comes in, meet in the sum.
void AudioSourceSequenceRenderer::CreateTracks(const AudioFormat& inFormat, AudioContentWriter* inWriter) {
    mReader = new AudioSourceReaderImpl(mDocument);
    mReader->SetPrefetchStream(0, GetPrefetchStream().get());

    mMasterTrack = new AudioRenderMasterTrack(mOutputFormat, GetRenderingContext());
    mMasterTrack->SetTrackID(kTrackID_Master);
    mMasterTrack->SetOutputFormat(mOutputFormat);
    mInputTrack = new AudioRenderContentTrack(inFormat, GetRenderingContext(), mReader, true);
    mInputTrack->SetTrackID(kTrackID_Input);
    mInputTrack->SetContentWriter(inWriter);
    mRestTrack = new AudioRenderContentTrack(inFormat, GetRenderingContext(), mReader, false);
    mRestTrack->SetTrackID(kTrackID_Rest);
    mSumTrack = new AudioRenderTrack(inFormat, GetRenderingContext());
    mSumTrack->SetTrackID(kTrackID_Sum);

    const auto createOutput = [&] {
        const AudioOutputComponent::Ptr output(new AudioOutputComponent(inFormat));
        PostMessage(output->CreateSetDestTrackMessage(mSumTrack.get()));
        return output;
    };
    mInputTrackOutput = createOutput();
    SetChain(mInputTrack, {mInputTrackOutput});
    SetChain(mRestTrack, {createOutput()});
    SetPorts(*mInputTrack, lumaudiodevice::kDefaultPort, AudioRenderTrack::kNoPort);  // until another is chosen
}

void AudioSourceSequenceRenderer::BuildMasterChain() {
    const AudioOutputComponent::Ptr masterOutput(new AudioOutputComponent(mOutputFormat));
    masterOutput->SetOutputFormat(mOutputFormat);
    ComponentList masterChain = GetMeters();
    masterChain.push_back(masterOutput);
    SetChain(mMasterTrack, masterChain);
    SetPorts(*mMasterTrack, AudioRenderTrack::kNoPort, lumaudiodevice::kDefaultPort);
}

/// Each channel goes through its own mute, and on to its place in the master track.
AudioTrackGroupRenderer::TrackVector AudioSourceSequenceRenderer::CreateChannelTracks(const AudioFormat& inFormat,
                                                                                      ComponentList& outSplitters) {
    AudioTrackGroupRenderer::TrackVector tracks;
    for (std::uint32_t c = 0; c < inFormat.GetChannelCount(); ++c) {
        const AudioFormat mono =
            AudioFormat::CreateAudioFormat({inFormat.GetChannelDescription(c)}, inFormat.GetSampleRate());
        const AudioRenderTrack::Ptr track(new AudioRenderTrack(mono, GetRenderingContext()));
        track->SetTrackID(kTrackID_FirstChannel + c);

        const AudioMergeMonoComponent::Ptr merger(new AudioMergeMonoComponent(mono, inFormat, mOutputFormat, c));
        merger->SetDestTrack(mMasterTrack.get());
        const AudioSplitToMonoComponent::Ptr splitter(new AudioSplitToMonoComponent(inFormat, mono, c));
        splitter->SetDestTrack(track.get());
        outSplitters.push_back(splitter);

        SetChain(track, {merger});
        tracks.push_back(track);
    }
    return tracks;
}

void AudioSourceSequenceRenderer::SetChain(const AudioRenderTrack::Ptr& inTrack, const ComponentList& inComponents) {
    PostMessage(inTrack->CreateChangeAudioComponentsMessage({}, inComponents, nullptr, false));
    mInsertions.push_back({inTrack, inComponents.front(), {}});
}

void AudioSourceSequenceRenderer::SetPorts(AudioRenderTrack& ioTrack, std::uint32_t inInput, std::uint32_t inOutput) {
    PostMessage(ioTrack.CreateSetInputPortMessage(inInput));
    PostMessage(ioTrack.CreateSetOutputPortMessage(inOutput));
}

// ---- One run

void AudioSourceSequenceRenderer::InitializeRendering(std::int64_t inStart, const zedevirav::PlayOrder& inOrder,
                                                      std::int32_t inBlockSize, bool, bool inOnlyWhenReading) {
    if (!mDocument) return;
    AudioTrackGroupRenderer* const group = GetTrackGroupRenderer();
    UseComponents();
    group->PrepAudioData(inStart, inOrder, inBlockSize, inBlockSize, GetSilenceArmedTracks(), true, inOnlyWhenReading);
    UpdateLatencyCompensation();
    if (IsInputOnly()) return;

    const std::int64_t historyLength = 2 * group->GetOverallTrackGroupDelay();
    if (GetLevelMeter()) GetLevelMeter()->InitMeter(mOutputFormat, historyLength);
    if (GetPhaseMeter()) GetPhaseMeter()->InitMeter(mOutputFormat, historyLength);
    if (IsPlayback())
        mDocument->GetAudioFilterComponentRack()->GetAudioComponentGroup()->InitMeters(
            static_cast<std::int32_t>(historyLength));
    PumpMessages();
    FillInitialDelay();
}

void AudioSourceSequenceRenderer::RenderBlock(std::int64_t inPosition, std::int64_t inCount, AudioBuffer* outBuffer,
                                              std::int32_t inOutputPort, bool inReverse, bool inDeviceFadeIn,
                                              bool inDeviceFadeOut) {
    const bool isTapped =
        GetFrequencyAnalysisComponent()->IsCollecting() || GetPhaseScopeAnalysisComponent()->IsCollecting();
    if (!mChangesNothing || !outBuffer || inReverse || isTapped)
        return AudioSequenceRenderer::RenderBlock(inPosition, inCount, outBuffer, inOutputPort, inReverse,
                                                  inDeviceFadeIn, inDeviceFadeOut);
    if (!mDocument->GetAudioData(inPosition, inCount, mOutputFormat.GetChannelCount(), outBuffer->GetBufferPtr(),
                                 false))
        GetRenderingContext()->ReportReadFailure();
}

void AudioSourceSequenceRenderer::TerminateRendering() {
    const std::lock_guard lock(mComponentsLock);
    mIsOfflineRun = false;
}

// ---- What changes in the document

// An operation may let go of its renderer meanwhile.
void AudioSourceSequenceRenderer::ConnectDocument() {
    mRackConnection = mDocument->GetAudioFilterComponentRack()->ConnectRequestAudioComponentsChange(
        [link = mLink](const GroupPtr&, const GroupPtr& inGroup, const MessagePtr& inMessage) {
            if (const Ptr self = link->Get()) self->OnRequestAudioComponentsChange(inGroup, inMessage);
        });
    mComponentConnection =
        mDocument->ConnectAudioComponentChanged([link = mLink](const ComponentPtr&, const ComponentPtr&) {
            if (const Ptr self = link->Get()) self->OnSingleAudioComponentChanged();
        });
}

void AudioSourceSequenceRenderer::OnRequestAudioComponentsChange(const GroupPtr& inGroup, const MessagePtr& inMessage) {
    const boost::intrusive_ptr<zedevirav::RealtimeMultiMessage> message(new zedevirav::RealtimeMultiMessage);
    AddEffectsMessage(*message, *inGroup, inMessage);
    FollowDocument(message);
}

void AudioSourceSequenceRenderer::OnSingleAudioComponentChanged() {
    const std::int64_t delayBefore = GetTrackGroupRenderer()->GetOverallTrackGroupDelay();
    FollowDocument(new zedevirav::RealtimeMultiMessage);
    if (GetTrackGroupRenderer()->GetOverallTrackGroupDelay() != delayBefore) SendLatencyChanged();
}

void AudioSourceSequenceRenderer::FollowDocument(
    const boost::intrusive_ptr<zedevirav::RealtimeMultiMessage>& inMessage) {
    const std::lock_guard lock(mComponentsLock);
    if (!mIsOfflineRun) {
        mComponents = new DocumentComponents(*mDocument, *GetRenderingContext(), mMainComponent);
        AddComponentChanges(*inMessage);
        AddLatencyCompensationMessage(*inMessage);
    }
    PostMessage(inMessage);
}

void AudioSourceSequenceRenderer::UseComponents() {
    const std::lock_guard lock(mComponentsLock);
    const bool isFollowing = mRackConnection.connected();
    if (isFollowing && (IsPlayback() || ThreadUtils::CurrentThreadIDIsMainThreadID()))
        mComponents = new DocumentComponents(*mDocument, *GetRenderingContext(), mMainComponent);
    if (!IsPlayback() && !mComponents->isComplete)
        throw std::runtime_error("An effect of the document is in use and cannot be copied");
    const boost::intrusive_ptr<zedevirav::RealtimeMultiMessage> message(new zedevirav::RealtimeMultiMessage);
    AddComponentChanges(*message);
    PostMessage(message);
    ChooseRoute();
    PumpMessages();
    mIsOfflineRun = !IsPlayback();
    mChangesNothing = mIsOfflineRun && mComponents->IsEmpty() && KeepsChannels();
}

bool AudioSourceSequenceRenderer::KeepsChannels() const {
    return ChannelMix(mDocument->GetAudioFormat().GetChannelLayout(), mOutputFormat.GetChannelLayout()).IsStraight();
}

void AudioSourceSequenceRenderer::ChooseRoute() {
    const bool isDirect = !IsPlayback() && KeepsChannels() &&
                          mDocument->GetChannelCount() == mInputTrack->GetTrackFormat().GetChannelCount() &&
                          !mDocument->HasValidSpectralSelection();
    if (std::exchange(mIsDirect, isDirect) == isDirect) return;
    mReader->SetReadsWhole(isDirect);
    mRestTrack->SetIdle(isDirect);
    mSumTrack->SetIdle(isDirect);
    for (const AudioRenderTrack::Ptr& track : mChannelTracks) track->SetIdle(isDirect);
    PostMessage(mInputTrackOutput->CreateSetDestTrackMessage(isDirect ? mMasterTrack.get() : mSumTrack.get()));
    PostMessage(GetTrackGroupRenderer()->CreateUpdateRenderListMessage());
}

void AudioSourceSequenceRenderer::AddComponentChanges(zedevirav::RealtimeMultiMessage& ioMessage) {
    std::vector<ComponentList> wanted = {mComponents->input, {mComponents->spectralMute}, {mComponents->fade}};
    for (const ComponentPtr& mute : mComponents->channelMutes) wanted.push_back({mute});
    wanted.resize(mInsertions.size());  // the document may have more or fewer channels by now
    for (std::size_t i = 0; i < mInsertions.size(); ++i) {
        Insertion& insertion = mInsertions[i];
        wanted[i].remove(nullptr);
        if (wanted[i] == insertion.components) continue;
        ioMessage.AddMessage(insertion.track->CreateChangeAudioComponentsMessage(insertion.components, wanted[i],
                                                                                 insertion.behind, true));
        insertion.components = wanted[i];
    }
}

// ---- Recording

void AudioSourceSequenceRenderer::SetRecording(bool inRecording) {
    const auto set = [&](AudioRenderTrack& ioTrack, InputMonitoringMode inMode) {
        PostMessage(ioTrack.CreateArmForRecordMessage(inRecording));
        PostMessage(ioTrack.CreateSetRecordMessage(inRecording));
        PostMessage(ioTrack.CreateSetInputMonitoringModeMessage(inMode, false));
    };
    if (mInputTrack) {
        set(*mInputTrack, kInputMonitoringMode_Smart);
        set(*mMasterTrack, kInputMonitoringMode_Default);
    }
    AudioSequenceRenderer::SetRecording(inRecording);
}

std::int32_t AudioSourceSequenceRenderer::GetMasterInputPortID() const {
    return mInputTrack ? static_cast<std::int32_t>(mInputTrack->GetInputPortID()) : -1;
}
void AudioSourceSequenceRenderer::SetMasterInputPortID(std::int32_t inPortID) {
    if (mInputTrack) PostInputPort(*mInputTrack, inPortID);
}

}  // namespace vtb
