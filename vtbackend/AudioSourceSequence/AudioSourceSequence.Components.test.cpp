#include "support/Documents.h"
#include "vtbackend/layers/lumaudiofilterhost/AudioFilterFactory.h"
#include "vtbackend/layers/lumaudiofilters/AudioFilters.h"
#include "vtbackend/MixingEngine/automation/AudioParameterList.h"
#include "vtbackend/MixingEngine/components/AudioFadeComponent.h"
#include "vtbackend/MixingEngine/components/AudioMuteComponent.h"
#include "vtbackend/MixingEngine/effects/AudioFilterComponent.h"

#include <gmock/gmock.h>

#include <array>
#include <functional>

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

// ---- Fades

constexpr std::int64_t kLength = 1000, kIntro = 300;
const FadeParameters kFadeOut{.start = 800, .end = 1000, .silenceEnd = kLength};
const FadeParameters kEarlyFadeOut{.start = 600, .end = 700, .silenceEnd = kLength};
const FadeParameters kFadeIn{.start = 0, .end = 100, .fadeIn = true};

AudioSelection MakeIntro(std::int64_t inStart) {
    return test::MakeSelection({test::MakeNoise(kIntro)}, inStart);
}

TEST(DocumentFades, BelongToTheirSound) {
    test::DocumentStore store;
    struct Case {
        const char* name;
        FadeParameters fade;
        std::function<bool(AudioSourceSequence&)> edit;
        std::array<std::int64_t, 3> places;  // the last is where the silence behind a fade-out ends
    };
    const auto cut = [](std::int64_t inStart, std::int64_t inEnd) {
        return [=](AudioSourceSequence& d) { return d.RemoveAudio(inStart, inEnd, true); };
    };
    const auto replace = [](std::int64_t inStart, std::int64_t inEnd) {
        return [=](AudioSourceSequence& d) { return d.ReplaceAudio(inStart, inEnd, MakeIntro(inStart)); };
    };
    const Case cases[] = {
        {"an intro", kFadeOut, replace(0, 0), {1100, 1300, 1300}},
        {"silence before it", kFadeOut, [](auto& d) { return d.AddSilence(800, 900, false); }, {900, 1100, 1100}},
        {"a cut before it", kFadeOut, cut(100, 300), {600, 800, 800}},
        {"a cut into it", kFadeOut, cut(700, 900), {700, 800, 800}},
        {"a cut of its end", kFadeOut, [](auto& d) { return d.Trim(50); }, {800, 950, 950}},
        {"a cut of all of it", kFadeOut, cut(700, 1000), {0, 0, 0}},
        {"something within", kFadeOut, replace(900, 900), {800, 1300, 1300}},
        {"something behind it", kFadeOut, replace(1000, 1000), {800, 1000, 1000}},
        {"something over its end", kFadeOut, replace(950, 1000), {800, 950, 950}},
        {"processed", kFadeOut, replace(650, 950), {800, 1000, 1000}},
        {"an intro before silence", kEarlyFadeOut, replace(0, 0), {900, 1000, 1300}},
        {"something behind silence", kEarlyFadeOut, replace(1000, 1000), {600, 700, 1000}},
        {"something into silence", kEarlyFadeOut, replace(800, 800), {600, 700, 800}},
        {"a cut up to silence", kEarlyFadeOut, cut(500, 750), {500, 501, 750}},
        {"an intro before a fade-in", kFadeIn, replace(0, 0), {300, 400, 0}},
        {"a cut of the start", kFadeIn, cut(0, 50), {0, 50, 0}},
    };
    for (const Case& c : cases) {
        SCOPED_TRACE(c.name);
        const auto document = test::MakeDocument({test::MakeNoise(kLength)});
        document->SetFadeParams(c.fade);
        EXPECT_EQ(document->GetFadeParams(), c.fade);
        AudioSelection before, after;
        document->CopyAllBlocksInTimeRange(before, 0, kLength);
        ASSERT_TRUE(c.edit(*document));
        const FadeParameters fade = document->GetFadeParams();
        EXPECT_EQ((std::array{fade.start, fade.end, fade.silenceEnd}), c.places);

        // An undo and a redo that know nothing of it.
        document->CopyAllBlocksInTimeRange(after, 0, document->GetDuration());
        EXPECT_TRUE(document->ReplaceAudio(0, document->GetDuration(), before));
        EXPECT_EQ(document->GetFadeParams(), c.fade);
        EXPECT_TRUE(document->ReplaceAudio(0, document->GetDuration(), after));
        EXPECT_EQ(document->GetFadeParams(), fade);
    }
}

/// One that was set since an undo step stays where it stands: at the end.
TEST(DocumentFades, StayWhenAnEarlierStepComesBack) {
    test::DocumentStore store;
    const auto document = test::MakeDocument({test::MakeNoise(kLength)});
    AudioSelection before;
    document->CopyAllBlocksInTimeRange(before, 0, kLength);
    EXPECT_TRUE(document->AddAudio(MakeIntro(0), false));
    document->SetFadeParams({.start = 1100, .end = 1300});
    EXPECT_TRUE(document->ReplaceAudio(0, document->GetDuration(), before));
    EXPECT_EQ(document->GetFadeParams(), kFadeOut);
}

TEST(DocumentFades, AreNotMeantForWhatIsRecordedOverThem) {
    test::DocumentStore store;
    for (const auto& [start, places] : {std::pair{900, std::array{800, 900}}, {1000, {800, 1000}}, {700, {0, 0}}}) {
        const auto document = test::MakeDocument({test::MakeNoise(kLength)});
        document->SetFadeParams(kFadeOut);
        const AudioSourceSequence::TakeSources sources{
            {0, AudioSource::Create(test::MakeAudioFile({test::MakeNoise(2000)}), 0)}};
        document->BeginTake(sources, start);
        for (int i = 0; i < 4; ++i) {
            const pk::PeakData::Ptr peaks(new pk::PeakData);
            peaks->Append(0, 128, {{-0.5f, 0.5f}});
            EXPECT_TRUE(document->GrowTake(sources, {peaks}));
        }
        document->EndTake(sources);
        const FadeParameters fade = document->GetFadeParams();
        EXPECT_EQ((std::array<std::int64_t, 2>{fade.start, fade.end}),
                  (std::array<std::int64_t, 2>{places[0], places[1]}));
        EXPECT_EQ(fade.silenceEnd, fade.end) << start;
    }
}

TEST(DocumentFades, StayWhereTheyAreSetWhileTheRecordingGoesOn) {
    test::DocumentStore store;
    const auto document = test::MakeDocument({test::MakeNoise(0)});
    const AudioSourceSequence::TakeSources sources{
        {0, AudioSource::Create(test::MakeAudioFile({test::MakeNoise(2000)}), 0)}};
    const auto grow = [&] {
        const pk::PeakData::Ptr peaks(new pk::PeakData);
        peaks->Append(0, kLength, {{-0.5f, 0.5f}});
        EXPECT_TRUE(document->GrowTake(sources, {peaks}));
    };
    document->BeginTake(sources, 0);
    grow();
    for (const FadeParameters& fade : {kFadeIn, kFadeOut}) {
        document->SetFadeParams(fade);
        grow();
        const FadeParameters now = document->GetFadeParams();
        EXPECT_EQ((std::pair{now.start, now.end}), (std::pair{fade.start, fade.end}));
    }
    FadeParameters moved = document->GetFadeParams();  // by a host that changes no more than its place
    moved.start = 2200;
    moved.end = 2500;
    document->SetFadeParams(moved);
    EXPECT_EQ(document->GetFadeParams().silenceEnd, document->GetDuration());
}

/// He has recorded over the end of a fade-out by then.
TEST(DocumentFades, StayOffWhatWasRecordedWhenAnEditFromMeanwhileIsUndone) {
    constexpr std::int64_t kStart = 900, kPart = 50;
    test::DocumentStore store;
    const auto document = test::MakeDocument({test::MakeNoise(kLength)});
    document->SetFadeParams(kFadeOut);
    const AudioSourceSequence::TakeSources sources{
        {0, AudioSource::Create(test::MakeAudioFile({test::MakeNoise(2000)}), 0)}};
    const auto grow = [&](std::int64_t inCount) {
        const pk::PeakData::Ptr peaks(new pk::PeakData);
        peaks->Append(0, inCount, {{-0.5f, 0.5f}});
        EXPECT_TRUE(document->GrowTake(sources, {peaks}));
    };
    document->BeginTake(sources, kStart);
    grow(kPart);
    AudioSelection before;
    document->CopyAllBlocksInTimeRange(before, 0, document->GetDuration());
    EXPECT_TRUE(document->RemoveAudio(0, 100, true));
    grow(kLength);
    document->EndTake(sources);
    EXPECT_TRUE(document->ReplaceAudio(0, document->GetDuration(), before));
    EXPECT_EQ(document->GetDuration(), kStart + kPart + kLength);
    EXPECT_EQ(document->GetFadeParams().end, kStart);
    EXPECT_EQ(document->GetFadeParams().silenceEnd, kStart);
}

}  // namespace
