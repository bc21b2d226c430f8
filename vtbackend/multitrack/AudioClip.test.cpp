#include "vtbackend/multitrack/AudioClip.h"

#include "support/TestFilter.h"
#include "vtbackend/layers/lumaudiofilters/AudioFilters.h"
#include "vtbackend/layers/zedevirav/RealtimeMessage.h"
#include "vtbackend/MixingEngine/components/AudioFadeComponent.h"
#include "vtbackend/MixingEngine/components/AudioFaderComponent.h"
#include "vtbackend/MixingEngine/components/AudioMuteComponent.h"
#include "vtbackend/MixingEngine/effects/AudioFilterComponentRack.h"
#include "vtbackend/MixingEngine/outputs/AudioOutputComponent.h"
#include "vtbackend/multitrack/EditParameters.h"

#include <gmock/gmock.h>

#include <functional>
#include <limits>

using namespace vtb;
using namespace zodedezezuriz;
using testing::ElementsAre;
using testing::IsEmpty;

namespace {

/// A clip of 200 samples.
AudioClip::Ptr MakeClip(std::uint64_t inChannels = 2, std::int64_t inStart = 0) {
    const AudioClip::Ptr clip(new AudioClip);
    clip->SetStartTime(inStart);
    clip->SetEndTime(inStart + 200);
    clip->SetAudioFormat(AudioFormat::CreateDefaultAudioFormat(inChannels, 48000));
    return clip;
}

constexpr std::int64_t kLatest = std::numeric_limits<std::int64_t>::max();
using Range = std::pair<std::int64_t, std::int64_t>;
Range GetRange(const FadeParameters& inFade) {
    return {inFade.start, inFade.end};
}
FadeParameters MakeFade(const Range& inRange, bool inFadeIn) {
    return {.start = inRange.first, .end = inRange.second, .fadeIn = inFadeIn};
}

TEST(ClipFades, FollowTheTrimmedEdge) {
    enum Edge { kStart, kEnd };
    struct Case {
        Edge edge;
        std::int64_t amount;
        Range fadeIn, fadeOut, expectedFadeIn, expectedFadeOut;
    } const cases[] = {
        {kEnd, -50, {0, 180}, {150, 200}, {0, 150}, {150, 150}}, {kEnd, 100, {0, 0}, {200, 200}, {0, 0}, {300, 300}},
        {kEnd, 100, {0, 0}, {150, 200}, {0, 0}, {150, 300}},     {kStart, 30, {0, 20}, {150, 200}, {0, 0}, {120, 170}},
        {kStart, -50, {0, 20}, {150, 200}, {0, 70}, {200, 250}}, {kStart, -50, {0, 0}, {200, 200}, {0, 0}, {250, 250}},
    };
    for (const Case& c : cases) {
        const AudioClip::Ptr clip = MakeClip();
        clip->SetFadeInParams(MakeFade(c.fadeIn, true));
        clip->SetFadeOutParams(MakeFade(c.fadeOut, false));
        if (c.edge == kStart)
            clip->TrimStart(c.amount);
        else
            clip->TrimEnd(c.amount);
        EXPECT_EQ(GetRange(clip->GetFadeInParams()), c.expectedFadeIn) << c.edge << c.amount;
        EXPECT_EQ(GetRange(clip->GetFadeOutParams()), c.expectedFadeOut) << c.edge << c.amount;
    }
}

TEST(ClipFades, GoOnBehindACut) {
    for (const std::int64_t cut : {40, 100, 150}) {
        const AudioClip::Ptr whole = MakeClip(), half = MakeClip();
        for (const AudioClip::Ptr& clip : {whole, half}) {
            clip->SetFadeInParams(MakeFade({0, 80}, true));
            clip->SetFadeOutParams(MakeFade({120, 200}, false));
        }
        half->TrimStart(cut);
        const auto getGains = [](const AudioClip& inClip, std::int64_t inPosition) {
            std::vector<AudioClip::FadePtr> fades;
            inClip.GetFadeComponents(fades, -1);
            float in = 1.0f, out = 1.0f;
            if (inClip.HasFadeIn()) fades.front()->ComputeFadeGainAt(inPosition, in);
            fades.back()->ComputeFadeGainAt(inPosition, out);
            return std::pair(in, out);
        };
        for (std::int64_t position = cut; position < 200; ++position)
            ASSERT_EQ(getGains(*half, position - cut), getGains(*whole, position)) << cut << " " << position;
    }
}

TEST(ClipPlace, NeverEndsBeforeItStarts) {
    struct Case {
        std::function<void(AudioClip&)> edit;
        Range expected;
    } const cases[] = {
        {[](AudioClip& c) { c.TrimStart(300); }, {1300, 1300}},
        {[](AudioClip& c) { c.TrimEnd(-201); }, {1000, 1000}},
        {[](AudioClip& c) { c.SetEndTime(5); }, {1000, 1000}},
        {[](AudioClip& c) { c.SetStartTime(5000); }, {5000, 5000}},
        {[](AudioClip& c) { c.MoveTo(kLatest - 100); }, {kLatest - 100, kLatest}},
        {[](AudioClip& c) { c.SetEndTime(500), c.SetStartTime(0); }, {0, 500}},
        {[](AudioClip& c) { c.SetStartTime(5000), c.SetEndTime(6000); }, {5000, 6000}},
        {[](AudioClip& c) { c.TrimEnd(-900), c.TrimEnd(50); }, {1000, 1050}},
    };
    for (const Case& c : cases) {
        const AudioClip::Ptr clip = MakeClip(2, 1000);
        c.edit(*clip);
        EXPECT_EQ(Range(clip->GetStartTime(), clip->GetEndTime()), c.expected);
        EXPECT_GE(clip->GetDuration(), 0);
    }
}

TEST(ClipFades, OfNeighboursKeepTheirPlaceOnTheTimeline) {
    const AudioClip::Ptr clip = MakeClip(2, 1000), left = MakeClip(), right = MakeClip();
    clip->SetStackFadeOutParams(left, MakeFade({0, 60}, false));
    clip->SetStackFadeInParams(right, MakeFade({150, 250}, true));
    const auto getFades = [&] {
        FadeParameters ofLeft, ofRight;
        EXPECT_TRUE(clip->GetStackFadeOutParams(left, ofLeft) && clip->GetStackFadeInParams(right, ofRight));
        return std::pair(GetRange(ofLeft), GetRange(ofRight));
    };
    clip->MoveTo(990);
    EXPECT_EQ(getFades(), std::pair(Range(10, 70), Range(160, 260)));
    // Also when a listener takes fades away meanwhile.
    const boost::signals2::scoped_connection connection =
        clip->GetClipInPointChangedSignal().connect([&](const auto&) { clip->RemoveStackFadeOutParams(clip); });
    clip->SetStackFadeOutParams(clip, {});
    clip->TrimStart(30, false);
    EXPECT_EQ(getFades(), std::pair(Range(-20, 40), Range(130, 230)));
}

TEST(ClipFades, AreCollectedForTheNeighboursAbove) {
    const AudioClip::Ptr clip = MakeClip(), low = MakeClip(), high = MakeClip(), away = MakeClip();
    low->SetZOrder(3);
    high->SetZOrder(4);
    away->SetZOrder(5);
    clip->SetStackFadeInParams(low, MakeFade({0, 10}, true));
    clip->SetStackFadeOutParams(high, MakeFade({100, 200}, false));
    clip->SetStackFadeOutParams(away, MakeFade({200, 300}, false));  // behind the clip's end
    const auto count = [&](std::int32_t inLimit) {
        std::vector<AudioClip::FadePtr> fades;
        clip->GetFadeComponents(fades, inLimit);
        return fades.size();
    };
    EXPECT_EQ(count(-1), 4u);
    EXPECT_EQ(count(3), 3u);
    EXPECT_EQ(count(4), 2u);
}

TEST(ClipFades, EndWithTheNeighbour) {
    const AudioClip::Ptr clip = MakeClip();
    AudioClip::Ptr neighbour = MakeClip();
    clip->SetStackFadeInParams(neighbour, MakeFade({0, 10}, true));
    clip->SetStackFadeOutParams(neighbour, MakeFade({0, 10}, false));
    clip->SetHeadCrossfadeClip(neighbour);
    clip->SetTailCrossfadeClip(neighbour);
    clip->SetTailCrossfadeClip(nullptr);
    neighbour.reset();
    EXPECT_THAT(clip->GetStackFadeNeighbours(), IsEmpty());
    EXPECT_FALSE(clip->GetHeadCrossfadeClip());

    neighbour = MakeClip();
    {
        const AudioClip::Ptr holder = MakeClip();
        holder->SetStackFadeInParams(neighbour, MakeFade({0, 10}, true));
        holder->SetTailCrossfadeClip(neighbour);
    }
    neighbour.reset();  // knows no clip that is gone
}

TEST(ClipMute, OfTheUserOutlivesAnOperation) {
    for (const bool before : {false, true})
        for (const bool meanwhile : {false, true}) {
            const AudioClip::Ptr clip = MakeClip();
            clip->SetMuted(before);
            std::vector<bool> byUser;
            const boost::signals2::scoped_connection muted =
                clip->GetMuteChangedSignal().connect([&](const auto&, bool inByUser) { byUser.push_back(inByUser); });
            const boost::signals2::scoped_connection busy = clip->GetClipBusyStateChangedSignal().connect(
                [&](const auto&, bool inBusy) { EXPECT_EQ(clip->IsMuted(true), inBusy ? before : meanwhile); });
            clip->SetBusy(true);
            EXPECT_TRUE(clip->IsMuted(false));
            clip->SetMuted(meanwhile);
            EXPECT_TRUE(clip->IsMuted(false));
            EXPECT_EQ(clip->IsMuted(true), meanwhile);
            clip->SetBusy(false);
            EXPECT_EQ(clip->IsMuted(false), meanwhile);
            EXPECT_EQ(std::count(byUser.begin(), byUser.end(), true), before != meanwhile);
        }
}

TEST(ClipComponents, HaveSlots) {
    const AudioClip::Ptr clip = MakeClip();
    clip->GetEditParameters().AddParameter({kComponentSlot_Pan, 0});
    clip->SetOutputAudioFormat(AudioFormat::CreateDefaultAudioFormat(2, 48000));
    clip->GetAudioFilterComponentRack()->SetSlotEffect(3, lumaudiofilters::kAmplifyID, true, nullptr);
    EXPECT_THAT(clip->GetComponentSlots(), ElementsAre(-16, -15, -5, -4, -3, -2, 3));
    for (const int slot : {-16, -15, -5, -4, -3, 3}) {
        const auto component = clip->GetComponentForSlot(static_cast<ComponentSlot>(slot));
        ASSERT_TRUE(component) << slot;
        EXPECT_EQ(clip->GetSlotForComponent(component), slot);
    }
    EXPECT_EQ(clip->GetSlotForComponent(MakeClip()->GetVolumeComponent()), kComponentSlot_None);
    EXPECT_EQ(clip->GetSlotForComponent(nullptr), kComponentSlot_None);

    clip->SetOutputAudioFormat(AudioFormat::CreateDefaultAudioFormat(6, 48000));
    EXPECT_FALSE(clip->GetComponentForSlot(kComponentSlot_Pan));
    EXPECT_FALSE(clip->GetEditParameters().HasParameter({kComponentSlot_Pan, 0}));
}

TEST(ClipComponents, SayHowLateTheyAre) {
    const test::TestFilter::Installation effect(100);
    const AudioClip::Ptr clip = MakeClip();
    const auto rack = clip->GetAudioFilterComponentRack();
    rack->SetSlotEffect(0, test::TestFilter::kID, true, nullptr);
    EXPECT_EQ(clip->GetInitialDelay(), 100);
    rack->SetSlotEffect(1, test::TestFilter::kID, true, nullptr);
    EXPECT_EQ(clip->GetInitialDelay(), 200);
    rack->SetSlotPower(0, false);
    EXPECT_EQ(clip->GetInitialDelay(), rack->GetInitialDelay());
    rack->ClearRack();
    EXPECT_EQ(clip->GetInitialDelay(), 0);
}

TEST(ClipComponents, TellOfEachChangeThatMakesRenderedAudioOld) {
    const AudioClip::Ptr clip = MakeClip();
    const auto rack = clip->GetAudioFilterComponentRack();
    rack->SetSlotEffect(0, lumaudiofilters::kAmplifyID, true, nullptr);
    for (const float gain : {0.5f, 0.25f}) {  // the rack itself stays out of date
        clip->SetPreRenderDirty(false);
        rack->SetEffectGroupInputGain(gain, true);
        EXPECT_TRUE(clip->IsPreRenderDirty()) << gain;
    }
}

TEST(ClipComponents, TellOfEffectsThatComeIntoARunningRackAsLongAsThereIsAClip) {
    AudioClip::Ptr clip = MakeClip();
    const auto rack = clip->GetAudioFilterComponentRack();
    rack->ConnectRequestAudioComponentsChange([](auto, auto, const auto& inMessage) {
        zedevirav::RealtimeMessageQueue::PostOrExecuteIfNull(nullptr, inMessage, true);
    });
    int changes = 0;
    clip->GetClipChangedSignal().connect([&](auto, bool) { ++changes; });
    rack->SetSlotEffect(0, lumaudiofilters::kAmplifyID, true, nullptr);
    EXPECT_EQ(changes, 1);
    clip = nullptr;
    rack->ClearRack();  // a renderer or the undo history may hold it longer
    EXPECT_EQ(changes, 1);
    EXPECT_TRUE(rack->GetPreRenderDirtyState()->Get());
}

}  // namespace
