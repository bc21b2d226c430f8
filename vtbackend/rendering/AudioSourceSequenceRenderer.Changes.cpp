#include "vtbackend/rendering/AudioSourceSequenceRenderer.h"
#include "vtbackend/AudioSourceSequence/AudioSourceSequence.h"
#include "vtbackend/core/ThreadUtils.h"
#include "vtbackend/MixingEngine/effects/AudioFilterComponentRack.h"
#include "vtbackend/MixingEngine/outputs/AudioOutputComponent.h"
#include "vtbackend/MixingEngine/outputs/ChannelMix.h"
#include "vtbackend/rendering/AudioRenderContentTrack.h"
#include "vtbackend/rendering/AudioSourceReaderImpl.h"
#include "vtbackend/rendering/DocumentComponents.h"

#include <stdexcept>
#include <utility>

namespace vtb {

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
    if (!inMessage->Empty()) PostMessage(inMessage);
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
