#include "support/RandomSession.h"

#include "vtbackend/core/DirtyState.h"
#include "vtbackend/core/PreRenderState.h"
#include "vtbackend/layers/vidavad/NoDisk.h"
#include "vtbackend/MixingEngine/automation/AudioParameterList.h"
#include "vtbackend/MixingEngine/components/AudioFaderComponent.h"
#include "vtbackend/MixingEngine/effects/AudioFilterComponentRack.h"
#include "vtbackend/MixingEngine/outputs/AudioSendComponent.h"
#include "vtbackend/MixingEngine/outputs/AudioStereoPannerComponent.h"
#include "vtbackend/multitrack/AudioTrackGroup.h"
#include "vtbackend/multitrack/BusTrack.h"
#include "vtbackend/multitrack/ClipMove.h"
#include "vtbackend/multitrack/MasterTrack.h"
#include "vtbackend/multitrack/MetronomeTrack.h"

#include <gtest/gtest.h>

#include <algorithm>

namespace test {

using namespace vtb;

RandomSession::RandomSession(unsigned inSeed)
    : document(MultitrackSequence::Create(u"Session", zodedezezuriz::CreateStereoChannelLayout(), 48000)),
      mRandom(inSeed) {
    for (unsigned i = 0; i < 3; ++i)
        mAudio.push_back(MakeDocument({MakeNoise(kLength, i + 1), MakeNoise(kLength, i + 9)}));
    for (int i = Pick(3); i > 0; --i) AddBus();
    for (int i = 1 + Pick(4); i > 0; --i) AddTrack();
    for (int i = 0; i < 10; ++i) Edit();
}

std::vector<RandomSession::TrackPtr> RandomSession::GetTracks() const {
    const auto group = document->GetAudioTrackGroup();
    std::vector<TrackPtr> tracks(group->AudioClipTrackBegin(), group->AudioClipTrackEnd());
    tracks.insert(tracks.end(), group->BusTrackBegin(), group->BusTrackEnd());
    return tracks;
}

RandomSession::TrackPtr RandomSession::PickTrack() {
    const auto tracks = GetTracks();
    return tracks[static_cast<std::size_t>(Pick(static_cast<int>(tracks.size())))];
}

RandomSession::ClipTrackPtr RandomSession::PickClipTrack() {
    const auto group = document->GetAudioTrackGroup();
    return *(group->AudioClipTrackBegin() + Pick(static_cast<int>(group->GetAudioClipTrackCount())));
}

RandomSession::ClipPtr RandomSession::PickClip(const ClipTrackPtr& inTrack) {
    std::vector<ClipPtr> clips;
    inTrack->GetAudioSourceSequenceClips(clips);
    std::erase_if(clips, [](const ClipPtr& i) { return i->GetDuration() == 0; });  // its recording puts it in its place
    return clips.empty() ? nullptr : clips[static_cast<std::size_t>(Pick(static_cast<int>(clips.size())))];
}

void RandomSession::Edit() {
    const vidavad::filesupport::NoDisk window(vidavad::filesupport::NoDisk::kMoment);
    const TrackPtr track = PickTrack();
    const ClipTrackPtr clipTrack = PickClipTrack();
    const ClipPtr clip = PickClip(clipTrack);
    switch (Pick(15)) {
        case 0:
            return AddTrack();
        case 1:
            return AddBus();
        case 2:
            return RemoveTrack(track);
        case 3:
        case 4:
            return AddClip(clipTrack);
        case 5:
            if (clip) document->RemoveAudioSourceSequenceClip(clip, clipTrack);
            return;
        case 6:
            return MoveClip();
        case 7:
            return TrimClip();
        case 8:
            if (clip) Fade(clip, clipTrack);
            return;
        case 9:
            return Route(track);
        case 10:
            return Send(track);
        case 11:
            return ChangeEffects(track->GetAudioFilterComponentRack());
        case 12:
            if (clip) ChangeEffects(clip->GetAudioFilterComponentRack());
            return;
        default:
            return ChangeControls(track);
    }
}

void RandomSession::AddTrack() {
    const ClipTrackPtr track = AudioClipTrack::Create(document->GetAudioFormat(), u"Track");
    for (int i = Pick(4); i > 0; --i) {
        const std::int64_t start = Pick(kLength - 1500);
        const ClipPtr clip = AudioSourceSequenceClip::CreateClip(start, start + 100 + Pick(1400), Pick(1000),
                                                                 document->GetAudioFormat(), mAudio[0]);
        clip->SetZOrder(document->GetMaxZOrder() + 1 + i);
        document->AddAudioSourceSequenceClip(clip, track, true, true);
    }
    document->AppendAudioClipTrack(track);
    if (Pick(2) == 0) ChangeEffects(track->GetAudioFilterComponentRack());
}

/// Those that are recorded into are others' to remove. Another one for clips is always left.
void RandomSession::RemoveTrack(const TrackPtr& inTrack) {
    const auto group = document->GetAudioTrackGroup();
    std::vector<TrackPtr> own(group->AudioClipTrackBegin(), group->AudioClipTrackEnd());
    std::erase_if(own, [](const TrackPtr& i) { return static_cast<AudioClipTrack&>(*i).IsArmedForRecord(); });
    const bool isBus = dynamic_cast<const BusTrack*>(inTrack.get()) != nullptr;
    const bool isOwn = std::ranges::find(own, inTrack) != own.end();
    if (GetTracks().size() > 3 && (isBus || (isOwn && own.size() > 1)))
        document->RemoveAudioClipTrack(inTrack->GetIndex());
}

void RandomSession::AddBus() {
    document->InsertBusTrack(new BusTrack(document->GetAudioFormat(), u"Bus"), 0, true);
}

void RandomSession::AddClip(const ClipTrackPtr& inTrack) {
    const std::int64_t start = Pick(kLength - 1500);
    const ClipPtr clip =
        AudioSourceSequenceClip::CreateClip(start, start + 100 + Pick(1400), Pick(1000), document->GetAudioFormat(),
                                            mAudio[static_cast<std::size_t>(Pick(3))]);
    clip->SetZOrder(document->GetMaxZOrder() + 1);
    if (Pick(3) == 0) ChangeEffects(clip->GetAudioFilterComponentRack());
    clip->GetVolumeComponent()->SetParam(AudioFaderComponent::kVolume, PickGain());
    document->AddAudioSourceSequenceClip(clip, inTrack, true, true);
}

void RandomSession::MoveClip() {
    MultitrackSequence::ClipMoves moves;
    for (int i = 1 + Pick(3); i > 0; --i) {
        const ClipTrackPtr track = PickClipTrack();
        const ClipPtr clip = PickClip(track);
        if (!clip || std::any_of(moves.begin(), moves.end(), [&](const auto& inMove) { return inMove->clip == clip; }))
            continue;
        const boost::intrusive_ptr<ClipMove> move(new ClipMove(clip, track));
        if (Pick(2) == 0) move->destTrack = PickClipTrack();
        move->destStart = Pick(kLength - 1500);
        move->destZOrderSameTrack = move->destZOrderOtherTrack = document->GetMaxZOrder() + i;
        moves.push_back(move);
    }
    document->MoveClips(moves);
}

void RandomSession::TrimClip() {
    const ClipTrackPtr track = PickClipTrack();
    const ClipPtr clip = PickClip(track);
    if (!clip || clip->GetDuration() < 100) return;
    const boost::intrusive_ptr<ClipMove> move(new ClipMove(clip, track));
    const std::int64_t amount = Pick(50);
    move->destStart += amount;
    move->destInPoint += amount;
    move->destEnd -= Pick(40);
    document->TrimClips({move});
}

/// Its own fades, one because of a clip in front of it, or a crossfade with the clip that it was put on.
void RandomSession::Fade(const ClipPtr& inClip, const ClipTrackPtr& inTrack) {
    const std::int64_t length = inClip->GetDuration();
    if (length < 2) return;
    const auto pickLength = [&] { return 1 + Pick(static_cast<int>(length / 2)); };
    if (Pick(2) == 0) inClip->SetFadeInParams({.end = pickLength(), .fadeIn = true, .logarithmic = Pick(2) == 0});
    if (Pick(2) == 0) inClip->SetFadeOutParams({.start = length - pickLength(), .end = length, .curve = 0.5f});
    const ClipPtr neighbour = PickClip(inTrack);
    const std::int64_t overlap = neighbour->GetEndTime() - inClip->GetStartTime();
    if (neighbour == inClip || overlap < 1 || overlap > length || neighbour->GetStartTime() >= inClip->GetStartTime())
        return;
    mNeighbours.insert({inClip, neighbour});
    if (neighbour->GetZOrder() > inClip->GetZOrder()) {
        inClip->SetStackFadeInParams(neighbour, {.start = overlap / 3, .end = overlap, .fadeIn = true});
    } else {
        inClip->SetHeadCrossfadeClip(neighbour);
        neighbour->SetTailCrossfadeClip(inClip);
        inClip->SetFadeInParams({.end = overlap, .fadeIn = true});
        neighbour->SetFadeOutParams({.start = neighbour->GetDuration() - overlap, .end = neighbour->GetDuration()});
    }
}

void RandomSession::Route(const TrackPtr& inTrack) {
    const auto group = document->GetAudioTrackGroup();
    const TrackPtr destination = Pick(3) == 0 ? TrackPtr(group->GetMasterTrack()) : PickTrack();
    if (destination == inTrack || dynamic_cast<AudioClipTrack*>(destination.get()) ||
        group->IsUpStream(destination, inTrack, nullptr))
        return;
    document->AssignAudioOutput(inTrack, destination->GetID(), true, true);
}

/// One whose effect has a side chain, or none.
int RandomSession::PickListeningSlot(const TrackPtr& inTrack) {
    const int slot = Pick(3);
    const auto effect = inTrack->GetAudioFilterComponentRack()->GetSlotEffect(static_cast<std::uint32_t>(slot));
    return effect && effect->GetSideChainTargetBusChannelCount() != 0 ? slot : MultitrackSequence::kNoSideChain;
}

void RandomSession::Send(const TrackPtr& inTrack) {
    const auto group = document->GetAudioTrackGroup();
    const TrackPtr destination = PickTrack();
    const int index = Pick(4), slot = PickListeningSlot(destination);
    const bool isPossible =
        slot != MultitrackSequence::kNoSideChain || !boost::dynamic_pointer_cast<AudioClipTrack>(destination);
    if (destination == inTrack || !isPossible || group->IsUpStream(destination, inTrack, nullptr) || Pick(4) == 0) {
        document->AssignAudioSend(inTrack, index, AudioTrack::kNoTrack, MultitrackSequence::kNoSideChain);
        return;
    }
    document->AssignAudioSend(inTrack, index, destination->GetID(), slot);
    const auto send = inTrack->GetAudioSendComponent(index);
    send->SetParam(AudioSendComponent::kPower, 1.0f);
    const float level = PickGain();
    // While it plays, a level that is set counts until the control is let go, whatever its envelope says.
    if (send->GetAudioParameterList()->GetKeyframeContainer(AudioSendComponent::kLevel)->IsEmpty())
        send->SetParam(AudioSendComponent::kLevel, level);
    document->SetAudioSendPreFader(inTrack, index, Pick(2) == 0);
}

void RandomSession::ChangeControls(const TrackPtr& inTrack) {
    const AudioParameterList& fader = *inTrack->GetFaderComp()->GetAudioParameterList();
    const auto envelope = fader.GetKeyframeContainer(AudioFaderComponent::kVolume);
    switch (Pick(6)) {
        case 0:
            if (envelope->IsEmpty()) inTrack->SetFaderGain(PickGain());
            return;
        case 4:
            // Where a ride was recorded soon after it, the volume would rise faster than a fader follows.
            if (vtc::KeyframeBase<float> next; envelope->GetNextKeyframe(0, next) && next.position < kLength / 2)
                return;
            envelope->InsertKeyframe(
                0,
                fader.GetAudioParameter(AudioFaderComponent::kVolume)->GetNormalizer()->GetNormalizedValue(PickGain()),
                false, true);
            return;
        case 1:
            return inTrack->SetMute(Pick(3) == 0);
        case 2:
            return inTrack->SetPhaseInvert(Pick(2) == 0);
        case 3:
            return inTrack->GetAudioFilterComponentRack()->SetPreFader(Pick(2) == 0);
        default:
            return document->GetAudioTrackGroup()->SetTrackSolo(inTrack, Pick(3) == 0, false, false);
    }
}

void RandomSession::Automate() {
    for (const TrackPtr& track : GetTracks()) {
        AutomateGain(*track->GetFaderComp(), AudioFaderComponent::kVolume);
        for (std::int32_t i = 0; i < track->GetMaxSends(); ++i)
            if (track->GetSendDestTrackID(i) != AudioTrack::kNoTrack)  // the others have no level yet
                AutomateGain(*track->GetAudioSendComponent(i), AudioSendComponent::kLevel);
        AutomateEffects(*track->GetAudioFilterComponentRack());
        const auto* const clipTrack = dynamic_cast<AudioClipTrack*>(track.get());
        if (!clipTrack) continue;
        Automate(*track->GetOutputComp(), AudioStereoPannerComponent::kPan, -30.0f, 30.0f);
        std::vector<ClipPtr> clips;
        clipTrack->GetAudioSourceSequenceClips(clips);
        for (const ClipPtr& clip : clips) {
            AutomateGain(*clip->GetVolumeComponent(), AudioFaderComponent::kVolume);
            AutomateEffects(*clip->GetAudioFilterComponentRack());
        }
    }
}

void RandomSession::AutomateEffects(const AudioFilterComponentRack& inRack) {
    for (std::uint32_t slot = 0; slot < AudioFilterComponentRack::kSlotCount; ++slot)
        if (const auto effect = inRack.GetSlotVtComp(slot)) AutomateGain(*effect, 0);
}

void RandomSession::Automate(AudioComponent& ioComponent, std::uint32_t inIndex, float inLowest, float inHighest) {
    const auto parameter = ioComponent.GetAudioParameterList()->GetSharedAudioParameter(inIndex);
    const auto envelope = parameter->GetKeyframeContainer();
    if (Pick(2) == 0 || !envelope->IsEmpty()) return;
    for (std::int64_t position = 0; position <= kLength; position += kLength / 2) {
        const float value = inLowest + (inHighest - inLowest) * static_cast<float>(Pick(5)) / 4.0f;
        envelope->InsertKeyframe(position, parameter->GetNormalizer()->GetNormalizedValue(value), false, true);
    }
}

void RandomSession::AutomateGain(AudioComponent& ioComponent, std::uint32_t inIndex) {
    const float gain = ioComponent.GetParam(inIndex);
    Automate(ioComponent, inIndex, 0.7f * gain, gain);
}

void RandomSession::ChangeEffects(const AudioFilterComponentRack::Ptr& inRack) {
    const auto slot = static_cast<std::uint32_t>(Pick(3));
    if (Pick(3) == 0) {
        inRack->RemoveSlotEffect(slot, nullptr, false);
    } else {
        inRack->SetSlotEffect(slot, TestFilter::kID, true, nullptr);
        inRack->GetSlotVtComp(slot)->SetParam(0, PickGain());
    }
    document->RemoveNonExistingSideChainComponentsFromSends();
}

void RandomSession::ReloadEffects() {
    const auto rack = PickTrack()->GetAudioFilterComponentRack();
    vidavad::proplist::PropList stored, kept;
    lumaudiofilterhost::PresetData settings(stored), keptSettings(kept);
    rack->SaveSettings(settings);
    TestFilter::sReadsSettings = false;
    EXPECT_TRUE(rack->LoadSettings(settings));
    TestFilter::sReadsSettings = true;
    rack->SaveSettings(keptSettings);
    EXPECT_TRUE(kept == stored);
    rack->AwakeFromZombieState();
    document->RemoveNonExistingSideChainComponentsFromSends();
}

bool RandomSession::CanBeFrozen(const AudioClipTrack& inTrack) const {
    bool isPossible = document->GetTrackFromID(inTrack.GetID()) == &inTrack && !inTrack.Empty();
    for (const TrackPtr& track : GetTracks())
        for (std::int32_t i = 0; i < track->GetMaxSends(); ++i) {
            const bool isBeforeFader = track->GetAudioSendComponent(i)->GetPrePost() && !inTrack.GetPreFader();
            isPossible &= track->GetSendDestTrackID(i) != inTrack.GetID() && (track != &inTrack || !isBeforeFader);
        }
    return isPossible;
}

void RandomSession::Freeze(const ClipTrackPtr& inTrack, const FilePtr& inFile) {
    inTrack->GetPreRenderState()->RequestSetMode(true);
    document->SetPreRenderedFile(inTrack, inFile);
    mFrozen[inTrack] = inFile;
    ThawWhatChanged();  // since it was rendered
}

void RandomSession::TakeFreezeBack() {
    for (const auto& [track, file] : mFrozen)
        if (Pick(2) == 0) document->SetPreRenderedFile(track, track->GetPreRenderedFile() ? nullptr : file);
}

bool RandomSession::ThawWhatChanged() {
    return std::erase_if(mFrozen, [this](const auto& inFrozen) {
               const ClipTrackPtr track = inFrozen.first;
               if (!track->GetPreRenderDirtyState()->Get() && CanBeFrozen(*track)) return false;
               document->SetPreRenderedFile(track, nullptr);
               return true;
           }) > 0;
}

}  // namespace test
