#include "vtbackend/multitrack/AudioTrackGroup.h"

#include "vtbackend/layers/vidavad/Config.h"
#include "vtbackend/MixingEngine/effects/AudioFilterComponent.h"
#include "vtbackend/MixingEngine/effects/AudioFilterComponentRack.h"
#include "vtbackend/MixingEngine/meters/AudioLevelMeterComponent.h"
#include "vtbackend/MixingEngine/outputs/AudioSendComponent.h"
#include "vtbackend/multitrack/AudioClipTrack.h"
#include "vtbackend/multitrack/AudioTrackRoutes.h"
#include "vtbackend/multitrack/BusTrack.h"
#include "vtbackend/multitrack/MasterTrack.h"
#include "vtbackend/multitrack/MetronomeTrack.h"

#include <algorithm>

using zodedezezuriz::AudioFormat;

namespace vtb {

AudioTrackGroup::AudioTrackGroup(const AudioFormat& inFormat)
    : mMasterTrack(new MasterTrack(inFormat)),
      mMetronomeTrack(new MetronomeTrack(AudioFormat::CreateDefaultAudioFormat(1, inFormat.GetSampleRate()),
                                         vidavad::ZString("$$$/VtBackEnd/AudioTrackGroup/Metronome=Metronome"))) {
    InsertTrack(mMetronomeTrack, 0);
    InsertTrack(mMasterTrack, 1);
}

AudioTrackGroup::AudioTrackGroup(const AudioTrackGroup& inOther) = default;

AudioTrackGroup::~AudioTrackGroup() = default;

// ---- Tracks

bool AudioTrackGroup::InsertAudioClipTrack(const AudioClipTrackPtr& inTrack, std::int32_t inIndex) {
    if (inTrack && inTrack->IsSolo()) inTrack->SetOwnSolo(true);  // a host can solo it before it comes
    return InsertAudioTrack(inTrack, inIndex);
}

bool AudioTrackGroup::InsertBusTrack(const BusTrackPtr& inTrack, std::int32_t inIndex) {
    return InsertAudioTrack(inTrack, inIndex);
}

bool AudioTrackGroup::InsertMetronomeTrack(std::int32_t inIndex) {
    return InsertAudioTrack(mMetronomeTrack, inIndex);
}

bool AudioTrackGroup::InsertAudioTrack(const AudioTrackPtr& inTrack, std::int32_t inIndex) {
    if (!InsertTrack(inTrack, inIndex)) return false;
    CollectTracksByKind();
    FollowSolo();
    return true;
}

bool AudioTrackGroup::RemoveTrack(std::int32_t inIndex) {
    const auto track = GetAudioTrackAtIndex(inIndex);
    if (!TrackGroup::RemoveTrack(inIndex)) return false;
    // Should it come back, none of the others may be soloed any more.
    if (track && track->IsSolo() && !track->HasOwnSolo()) track->SetSolo(false);
    CollectTracksByKind();
    FollowSolo();
    return true;
}

bool AudioTrackGroup::MoveTrack(std::int32_t inFrom, std::int32_t inTo) {
    const Track::Ptr track = GetTrackAtIndex(inFrom);
    if (!track || inTo < 0 || inTo >= GetNumTracks()) return false;
    TrackGroup::RemoveTrack(inFrom);
    InsertTrack(track, inTo);
    CollectTracksByKind();
    return true;
}

void AudioTrackGroup::CollectTracksByKind() {
    mAudioClipTracks.clear();
    mBusTracks.clear();
    for (const auto& [index, track] : mTracks) {
        if (const auto clipTrack = boost::dynamic_pointer_cast<AudioClipTrack>(track)) {
            mAudioClipTracks.push_back(clipTrack);
        } else if (const auto bus = boost::dynamic_pointer_cast<BusTrack>(track); bus && bus != mMasterTrack) {
            mBusTracks.push_back(bus);
        }
    }
}

std::vector<AudioTrack::Ptr> AudioTrackGroup::GetAudioTracks() const {
    std::vector<AudioTrackPtr> tracks;
    for (const auto& [index, track] : mTracks) {
        if (auto audioTrack = boost::dynamic_pointer_cast<AudioTrack>(track)) tracks.push_back(std::move(audioTrack));
    }
    return tracks;
}

MasterTrack::Ptr AudioTrackGroup::GetMasterTrack() const {
    return mMasterTrack;
}

MetronomeTrack::Ptr AudioTrackGroup::GetMetronomeTrack() const {
    return mMetronomeTrack;
}

AudioTrack::Ptr AudioTrackGroup::GetAudioTrackAtIndex(std::int32_t inIndex) const {
    return boost::dynamic_pointer_cast<AudioTrack>(GetTrackAtIndex(inIndex));
}

AudioTrack::Ptr AudioTrackGroup::GetAudioTrackAtVisibleIndex(std::int32_t inPosition, bool inCountHidden) const {
    return boost::dynamic_pointer_cast<AudioTrack>(GetTrackAtVisibleIndex(inPosition, inCountHidden));
}

AudioTrack::Ptr AudioTrackGroup::GetAudioTrackFromID(std::int32_t inID) const {
    return boost::dynamic_pointer_cast<AudioTrack>(GetTrackFromID(inID));
}

AudioTrack::Ptr AudioTrackGroup::GetAudioTrackForRackComponent(const AudioFilterComponent::Ptr& inComponent,
                                                               std::uint32_t* outSlot) const {
    std::uint32_t slot = AudioFilterComponentRack::kNoSlot;
    AudioTrackPtr holder;
    if (const auto effect = inComponent ? inComponent->GetAudioFilter() : nullptr) {
        for (const auto& track : GetAudioTracks()) {
            slot = track->GetAudioFilterComponentRack()->GetSlotOfEffect(effect);
            if (slot == AudioFilterComponentRack::kNoSlot) continue;
            holder = track;
            break;
        }
    }
    if (outSlot) *outSlot = slot;
    return holder;
}

AudioLevelMeterComponent::Ptr AudioTrackGroup::GetMeterComp(std::int32_t inTrackID) const {
    const auto track = GetAudioTrackFromID(inTrackID);
    return track ? track->GetMeterComp() : nullptr;
}

// ---- Routes

bool AudioTrackGroup::AssignAudioOutput(const AudioTrackPtr& inTrack, std::int32_t inOutputTrackID) {
    if (!inTrack) return false;
    const std::int32_t oldOutput = inTrack->GetOutputTrackID();
    if (inOutputTrackID == oldOutput) return true;
    inTrack->SetOutputTrackID(inOutputTrackID);
    FollowSolo();
    if (oldOutput != AudioTrack::kNoTrack) ResetTrackMeter(oldOutput);
    if (inOutputTrackID == AudioTrack::kNoTrack && inTrack->GetMeterComp()) inTrack->GetMeterComp()->Reset();
    return true;
}

/// A bus that has lost its last input shows silence at once.
void AudioTrackGroup::ResetTrackMeter(std::int32_t inTrackID) const {
    const auto tracks = GetAudioTracks();
    const bool isFed = std::any_of(tracks.begin(), tracks.end(), [inTrackID](const AudioTrackPtr& inTrack) {
        return inTrack->GetOutputTrackID() == inTrackID;
    });
    if (isFed) return;
    if (const auto meter = GetMeterComp(inTrackID)) meter->Reset();
}

bool AudioTrackGroup::AssignAudioSend(const AudioTrackPtr& inTrack, std::int32_t inSend, std::int32_t inDestTrackID,
                                      bool /*inKeepSolo*/, std::int32_t inSideChainSlot) {
    if (!inTrack || inSend < 0 || inSend >= inTrack->GetMaxSends()) return false;
    if (inTrack == GetMasterTrack() && inDestTrackID != AudioTrack::kNoTrack) return false;  // nothing lies behind it
    ConnectSend(*inTrack, inSend, inDestTrackID, inSideChainSlot);
    FollowSolo();
    return true;
}

void AudioTrackGroup::ConnectSend(AudioTrack& ioTrack, std::int32_t inSend, std::int32_t inDestTrackID,
                                  std::int32_t inSideChainSlot) const {
    AudioFilterComponent::Ptr effect;
    AudioFormat format;
    if (const auto destination = GetAudioTrackFromID(inDestTrackID)) {
        format = destination->GetAudioFormat();
        if (inSideChainSlot >= 0) {
            effect =
                destination->GetAudioFilterComponentRack()->GetSlotVtComp(static_cast<std::uint32_t>(inSideChainSlot));
        }
    }
    if (const auto filter = effect ? effect->GetAudioFilter() : nullptr) {
        format = AudioFormat::CreateAudioFormat(filter->GetSideChainTargetBus().GetLayout(),
                                                ioTrack.GetAudioFormat().GetSampleRate());
    } else {
        effect.reset();
    }
    const auto oldSideChain = ioTrack.GetAudioSendComponent(inSend)->GetSideChainComponent();
    ioTrack.AssignAudioSend(inSend, inDestTrackID, format, effect);
    if (oldSideChain && oldSideChain != effect) NameSideChain(oldSideChain);
}

/// An effect that has lost a send to its side chain shows the name of another that still feeds it.
void AudioTrackGroup::NameSideChain(const boost::intrusive_ptr<AudioComponent>& inEffect) const {
    for (const auto& track : GetAudioTracks())
        for (std::int32_t i = 0; i < track->GetMaxSends(); ++i)
            if (track->GetAudioSendComponent(i)->GetSideChainComponent() == inEffect) return track->NameSideChain(i);
}

bool AudioTrackGroup::IsUpStream(const AudioTrackPtr& inFrom, const AudioTrackPtr& inTo, bool* outSideChain) const {
    if (outSideChain) *outSideChain = false;
    return inFrom && inTo && AudioTrackRoutes(GetAudioTracks()).IsUpStream(*inFrom, *inTo, outSideChain);
}

}  // namespace vtb
