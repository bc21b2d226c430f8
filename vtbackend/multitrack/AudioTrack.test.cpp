#include "vtbackend/multitrack/AudioTrack.h"

#include "support/Format.h"
#include "vtbackend/core/DirtyState.h"
#include "vtbackend/layers/lumaudiofilterhost/AudioFilterFactory.h"
#include "vtbackend/layers/lumaudiofilters/AudioFilters.h"
#include "vtbackend/MixingEngine/automation/AudioParameterList.h"
#include "vtbackend/MixingEngine/components/AudioFaderComponent.h"
#include "vtbackend/MixingEngine/components/AudioInvertComponent.h"
#include "vtbackend/MixingEngine/components/AudioMuteComponent.h"
#include "vtbackend/MixingEngine/effects/AudioEQComponent.h"
#include "vtbackend/MixingEngine/effects/AudioFilterComponentRack.h"
#include "vtbackend/MixingEngine/meters/AudioLevelMeterComponent.h"
#include "vtbackend/MixingEngine/outputs/AudioSendComponent.h"
#include "vtbackend/multitrack/AudioClipTrack.h"

#include <gmock/gmock.h>

using namespace vtb;
using namespace zodedezezuriz;
using test::MakeFormat;

namespace {

AudioTrack::Ptr MakeTrack(std::uint64_t inChannels = 2) {
    return new AudioTrack(MakeFormat(inChannels));
}

class MuteListener : public AudioTrack {
public:
    MuteListener() : AudioTrack(MakeFormat(2)) {}
    void UpdateContentMuteState(bool inMuted) override { isSilent = inMuted; }
    bool isSilent = false;
};

TEST(AudioTrack, IsSilentForTheUserOrForASolo) {
    const boost::intrusive_ptr<MuteListener> track(new MuteListener);
    for (const bool mute : {false, true, false})
        for (const bool muting : {false, true, false}) {
            track->SetMute(mute);
            track->SetMuting(muting);
            EXPECT_EQ(track->isSilent, mute || muting);
            EXPECT_EQ(track->IsMute(), mute);
            EXPECT_EQ(track->IsMuting(), muting);
            track->SetMute(mute);
            EXPECT_EQ(track->isSilent, mute || muting);
        }
}

TEST(AudioTrack, KeepsPanParametersOnlyForTheSamePanner) {
    struct Case {
        std::uint64_t trackChannels;
        std::uint32_t before, after;
        bool stays;
    } const cases[] = {{2, 2, 2, true}, {2, 2, 6, false}, {6, 2, 2, false}, {2, 1, 1, false}, {2, 0, 2, true}};
    for (const Case& c : cases) {
        const AudioTrack::Ptr track = MakeTrack(c.trackChannels);
        const EditParameters::Parameter pan{kComponentSlot_Pan, 0};
        track->GetEditParameters().AddParameter(pan);
        track->UpdateFromOutputCompFormat(MakeFormat(2), 2, 6);
        EXPECT_TRUE(track->GetEditParameters().HasParameter(pan)) << "the first format is no change";
        track->UpdateFromOutputCompFormat(MakeFormat(c.after), c.before, c.after);
        EXPECT_EQ(track->GetEditParameters().HasParameter(pan), c.stays) << c.before << c.after;
    }
}

// As when a bus is removed, and comes back by undo.
TEST(AudioTrack, ASendHasItsPanBackWithTheNextRouteThatNeedsIt) {
    const AudioTrack::Ptr track = MakeTrack();
    const auto send = track->GetAudioSendComponent(3);
    const auto lead = [&](std::int32_t inBus, std::uint64_t inChannels) {
        track->AssignAudioSend(3, inBus, inBus == AudioTrack::kNoTrack ? AudioFormat() : MakeFormat(inChannels),
                               nullptr);
        return send->GetOutputComponent();
    };
    lead(12, 2)->SetPan(-50.0);
    const auto envelope = send->GetOutputComponent()->GetAudioParameterList()->GetKeyframeContainer(0);
    envelope->InsertKeyframe(1000, 0.25f, false, true);
    for (const std::uint64_t channels : {0, 1, 6}) {
        lead(channels == 0 ? AudioTrack::kNoTrack : 13, channels);
        EXPECT_NEAR(lead(12, 2)->GetPan(), -50.0, 1e-4) << channels;
        EXPECT_EQ(send->GetOutputComponent()->GetAudioParameterList()->GetKeyframeContainer(0), envelope) << channels;
    }
}

TEST(AudioTrack, NamesTheSideChainThatItFeeds) {
    const AudioTrack::Ptr track = MakeTrack();
    track->SetName(u"Voice");
    const auto makeEffect = [] {
        const AudioFilterComponent::Ptr effect(new AudioFilterComponent(MakeFormat(2)));
        effect->SetVtComponent(lumaudiofilterhost::utility::CreateAudioFilter(lumaudiofilters::kAmplifyID));
        return effect;
    };
    const auto getName = [](const AudioFilterComponent::Ptr& inEffect) {
        return inEffect->GetAudioFilter()->GetSideChainTargetBus().GetName();
    };
    const AudioFilterComponent::Ptr first = makeEffect(), second = makeEffect();
    track->AssignAudioSend(3, 12, MakeFormat(2), first);
    EXPECT_EQ(getName(first), u"Voice - Slot 4");
    track->AssignAudioSend(3, 13, MakeFormat(2), second);
    EXPECT_EQ(getName(first), u"");
    EXPECT_EQ(getName(second), u"Voice - Slot 4");
    EXPECT_EQ(track->GetSendDestTrackID(3), 13);
    EXPECT_TRUE(track->GetAudioSendComponent(3)->GetOutputComponent());
    track->AssignAudioSend(3, 0, AudioFormat(), nullptr);
    EXPECT_EQ(getName(second), u"");
    EXPECT_FALSE(track->GetAudioSendComponent(3)->GetOutputComponent());
    for (const int index : {-1, 16}) {
        track->AssignAudioSend(index, 13, MakeFormat(2), nullptr);
        EXPECT_EQ(track->GetSendDestTrackID(index), 0);
        EXPECT_FALSE(track->GetAudioSendComponent(index));
    }
}

TEST(AudioTrack, CopiesItsRoutesButNotIntoForeignEffects) {
    const AudioTrack::Ptr track = MakeTrack();
    const AudioFilterComponent::Ptr effect(new AudioFilterComponent(MakeFormat(2)));
    track->SetOutputTrackID(7);
    track->SetFaderGain(0.5f);
    track->SetPhaseInvert(true);
    track->SetAutomationMode(kAutomationMode_Touch);
    track->GetAudioFilterComponentRack()->SetSlotEffect(2, lumaudiofilters::kAmplifyID, true, nullptr);
    track->AssignAudioSend(0, 12, MakeFormat(2), nullptr);
    track->GetAudioSendComponent(0)->SetParam(AudioSendComponent::kLevel, 0.5f);
    track->GetAudioSendComponent(0)->GetOutputComponent()->SetPan(-50.0);
    track->AssignAudioSend(1, 12, MakeFormat(2), effect);

    const AudioTrack::Ptr copy = track->Clone();
    EXPECT_EQ(copy->GetOutputTrackID(), 7);
    EXPECT_FLOAT_EQ(copy->GetFaderGain(), 0.5f);
    EXPECT_TRUE(copy->GetPhaseInvert());
    EXPECT_EQ(copy->GetAutomationMode(), kAutomationMode_Touch);
    EXPECT_EQ(copy->GetComponentSlots(), track->GetComponentSlots());
    EXPECT_EQ(copy->GetSendDestTrackID(0), 12);
    EXPECT_FLOAT_EQ(copy->GetAudioSendComponent(0)->GetParam(AudioSendComponent::kLevel), 0.5f);
    EXPECT_NEAR(copy->GetAudioSendComponent(0)->GetOutputComponent()->GetPan(), -50.0, 1e-4);
    EXPECT_EQ(copy->GetSendDestTrackID(1), 0);
}

TEST(AudioTrack, FindsEachComponentInItsSlot) {
    const AudioTrack::Ptr track = MakeTrack();
    track->GetAudioFilterComponentRack()->SetSlotEffect(15, lumaudiofilters::kAmplifyID, true, nullptr);
    track->AssignAudioSend(15, 12, MakeFormat(2), nullptr);
    const std::vector<ComponentSlot> slots = track->GetComponentSlots();
    EXPECT_EQ(slots.size(), 32u + 5 + 4 + 1);
    for (const ComponentSlot slot : slots) {
        const auto component = track->GetComponentForSlot(slot);
        const bool isUnused = !component;  // the outputs of the other sends
        const ComponentSlot found = slot == kComponentSlot_EffectsAlias ? kComponentSlot_Effects : slot;
        EXPECT_EQ(track->GetSlotForComponent(component), isUnused ? kComponentSlot_None : found);
    }
    EXPECT_TRUE(track->GetComponentForSlot(static_cast<ComponentSlot>(kComponentSlot_FirstSendOutput + 15)));
    for (const int none : {-4097, -4080, -3824, -17, -11, -6, -1, 0, 16})
        EXPECT_FALSE(track->GetComponentForSlot(static_cast<ComponentSlot>(none))) << none;
}

TEST(AudioTrack, KnowsWhatIsInItsRenderedAudio) {
    const AudioTrack::Ptr track = AudioClipTrack::Create(MakeFormat(2), u"");
    const auto rack = track->GetAudioFilterComponentRack();
    rack->SetSlotEffect(0, lumaudiofilters::kAmplifyID, true, nullptr);
    const auto makesOld = [&](const std::function<void()>& inChange) {
        track->SetPreRenderDirty(false);
        inChange();
        return track->GetPreRenderDirtyState()->Get();
    };
    rack->SetPreFader(true);
    EXPECT_FALSE(makesOld([&] { track->SetFaderGain(0.5f); }));
    rack->SetPreFader(false);
    EXPECT_TRUE(makesOld([&] { track->SetFaderGain(0.25f); }));
    EXPECT_TRUE(makesOld([&] { rack->SetEffectGroupInputGain(0.5f, true); }));
    const AudioComponent::Ptr effect = rack->GetSlotVtComp(0);
    EXPECT_TRUE(makesOld([&] { effect->SetParam(0, 0.5f); }));
    for (const AudioComponent::Ptr& component : {effect, AudioComponent::Ptr(track->GetFaderComp())})
        EXPECT_TRUE(makesOld([&] {
            component->GetAudioParameterList()->GetKeyframeContainer(0)->InsertKeyframe(0, 0.3f, false, true);
        }));
    EXPECT_TRUE(makesOld([&] { track->SetPhaseInvert(true); }));
    EXPECT_FALSE(makesOld([&] { track->SetPhaseInvert(true); }));
    EXPECT_FALSE(makesOld([&] { track->SetAutomationMode(kAutomationMode_Latch); }));
    EXPECT_TRUE(makesOld([&] { track->SetAutomationMode(kAutomationMode_Write); }));
    EXPECT_FALSE(makesOld([&] { track->SetAutomationMode(kAutomationMode_Off); }));
}

}  // namespace
