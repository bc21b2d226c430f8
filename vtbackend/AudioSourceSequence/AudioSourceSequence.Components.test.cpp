#include "support/Documents.h"
#include "vtbackend/layers/lumaudiofilterhost/AudioFilterFactory.h"
#include "vtbackend/layers/lumaudiofilters/AudioFilters.h"
#include "vtbackend/MixingEngine/automation/AudioParameterList.h"
#include "vtbackend/MixingEngine/components/AudioFadeComponent.h"
#include "vtbackend/MixingEngine/components/AudioMuteComponent.h"
#include "vtbackend/MixingEngine/effects/AudioFilterComponent.h"

#include <gmock/gmock.h>

using namespace vtb;
using zodedezezuriz::AudioFormat;

namespace {

AudioSourceSequence::Ptr MakeEmpty(std::uint64_t inChannels) {
    return AudioSourceSequence::CreateEmpty(u"", AudioFormat::CreateDefaultAudioFormat(inChannels, 48000));
}

TEST(DocumentComponents, HoldTheMasterGain) {
    test::DocumentStore store;
    const auto document = MakeEmpty(6);
    const auto amplify = document->GetAmplifyComponent();
    EXPECT_EQ(document->GetAmplifyComponent(), amplify);
    EXPECT_NEAR(document->GetMasterGain(), 0.0, 1e-4);
    for (const auto& [decibels, stored, gain] :
         {std::tuple{-120.0, 0.0, -96.0}, {60.0, 1.0, 48.0}, {0.0, 2.0 / 3.0, 0.0}, {-6.0, 0.625, -6.0}}) {
        document->SetMasterGain(decibels);
        EXPECT_NEAR(document->GetMasterGain(), gain, 1e-4);
        const auto rendering = document->GetAmplifyRenderingComponent();
        for (std::uint32_t i = 2; i < 8; ++i) {
            EXPECT_NEAR(amplify->GetParam(i), stored, 1e-6) << decibels << " dB, parameter " << i;
            EXPECT_NEAR(rendering->GetParameter(i), stored, 1e-6);
        }
    }
    EXPECT_NE(document->GetAmplifyRenderingComponent(), document->GetAmplifyRenderingComponent());
}

TEST(DocumentComponents, TellOfANewMainComponent) {
    test::DocumentStore store;
    const auto document = MakeEmpty(1);
    std::vector<AudioComponent::Ptr> heard;
    document->ConnectAudioComponentChanged([&](AudioComponent::Ptr inNew, AudioComponent::Ptr inOld) {
        heard = {inNew, inOld};
    });
    const AudioComponent::Ptr component = new AudioFadeComponent(document->GetAudioFormat());
    document->SetAudioComponent(component);
    EXPECT_THAT(heard, testing::ElementsAre(component, nullptr));
    document->SetAudioComponent(nullptr);
    EXPECT_THAT(heard, testing::ElementsAre(nullptr, component));
}

TEST(DocumentComponents, AreMissingOffline) {
    test::DocumentStore store;
    const auto document = AudioSourceSequence::CreateForOffline(u"", AudioFormat::CreateDefaultAudioFormat(2, 48000));
    EXPECT_EQ(document->GetAudioFadeComponent(), nullptr);
    FadeParameters fade;
    fade.end = 100;
    document->SetFadeParams(fade);
    document->ClearFadeParams();
    EXPECT_EQ(document->GetFadeParams(), FadeParameters());
    document->SetSpecEditRange(0, 100, 100.0, 200.0);
    document->SetPlayOnlySelectedFrequencies(true);
    document->ClearSpecEditRange();
    EXPECT_TRUE(document->GetPlayOnlySelectedFrequencies());
}

TEST(DocumentComponents, ANewFormatPlaysAllFrequenciesAndSaysSo) {
    test::DocumentStore store;
    const auto document = MakeEmpty(2);
    for (int i = 0; i < 2; ++i) {
        document->SetPlayOnlySelectedFrequencies(true);
        EXPECT_EQ(document->GetSpectralMuteComponent()->GetParam(AudioMuteComponent::kMute), 1.0f);
        document->SetChannelLayout(document->GetChannelLayout());
        EXPECT_EQ(document->GetSpectralMuteComponent()->GetParam(AudioMuteComponent::kMute), 0.0f);
        EXPECT_FALSE(document->GetPlayOnlySelectedFrequencies());
    }
}

TEST(DocumentComponents, AnEffectIsCopiedWithItsSettings) {
    test::DocumentStore store;
    const auto source = MakeEmpty(2);
    const AudioFilterComponent::Ptr component = new AudioFilterComponent(source->GetAudioFormat());
    const auto effect =
        lumaudiofilterhost::AudioFilterFactory::GetInstance().CreateAudioFilter(lumaudiofilters::kAmplifyID);
    component->SetVtComponent(effect);
    component->SetParam(2, 0.25f);
    component->SetBypass(true);
    effect->SetUseChannelMap(true);
    component->GetAudioParameterList()->SetAutomationMode(kAutomationMode_Read, AudioParameterList::kAllParameters);
    component->GetAudioParameterList()->GetKeyframeContainer(2)->InsertKeyframe(100, 0.75f, false, true);
    source->SetAudioComponent(component);

    const auto copy = AudioSourceSequence::CreateByCopy(source, u"", false, true);
    const auto copied = boost::dynamic_pointer_cast<AudioFilterComponent>(copy->GetAudioComponent());
    ASSERT_NE(copied, nullptr);
    EXPECT_NE(copied, component);
    EXPECT_NE(copied->GetAudioFilter(), effect);
    EXPECT_EQ(copied->GetAudioFilter()->GetParameter(2), 0.25f);
    EXPECT_TRUE(copied->GetAudioFilter()->GetUseChannelMap());
    EXPECT_TRUE(copied->GetBypass());
    EXPECT_EQ(copied->GetAudioParameterList()->GetAutomationMode(), kAutomationMode_Read);
    EXPECT_TRUE(copied->GetAudioParameterList()->GetKeyframeContainer(2)->HasKeyframeAt(100));

    const AudioComponent::Ptr plain = new AudioFadeComponent(source->GetAudioFormat());
    source->SetAudioComponent(plain);
    EXPECT_EQ(AudioSourceSequence::CreateByCopy(source, u"", false, true)->GetAudioComponent(), plain);
    EXPECT_EQ(AudioSourceSequence::CreateByCopy(source, u"", false, false)->GetAudioComponent(), nullptr);
}

}  // namespace
