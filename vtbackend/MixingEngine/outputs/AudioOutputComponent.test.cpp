#include "vtbackend/MixingEngine/outputs/AudioOutputComponent.h"

#include "support/Format.h"
#include "support/RenderSide.h"
#include "support/TestBlock.h"
#include "vtbackend/MixingEngine/components/AudioComponentFactory.h"
#include "vtbackend/MixingEngine/components/RenderingContext.h"
#include "vtbackend/MixingEngine/outputs/AudioStereoPannerComponent.h"

#include <gtest/gtest.h>

namespace vtb {
namespace {

using test::MakeFormat;
using test::TestBlock;
using zodedezezuriz::AudioFormat;
constexpr float kStale = 99.0f;

AudioFormat Make51(std::initializer_list<int> inLabels) {
    zodedezezuriz::AudioChannelLayout layout;
    for (int label : inLabels) layout.emplace_back(static_cast<zodedezezuriz::AudioChannelLabel>(label));
    return AudioFormat::CreateAudioFormat(layout, 48000);
}
AudioOutputComponent::Ptr MakeStage(std::uint64_t inSource, std::uint64_t inTarget) {
    const AudioFormat source = MakeFormat(inSource);
    const auto component = AudioComponentFactory::GetInstance().CreatePannerComp(inSource, inTarget, source);
    const auto stage = boost::dynamic_pointer_cast<AudioOutputComponent>(component);
    stage->SetOutputFormat(MakeFormat(inTarget));
    return stage;
}

/// The first frame that a stage makes of channels 1, 2, 3 ...; the output buffer is as wide as the wider side.
std::vector<float> Process(AudioOutputComponent& ioStage, std::uint64_t inTarget, std::int64_t* outDataSize = nullptr) {
    const AudioFormat source = ioStage.GetAudioFormat();
    TestBlock in(source, 8, 1.0f, 1.0f), out(MakeFormat(std::max(source.GetChannelCount(), inTarget)), 8, kStale);
    {
        test::RenderSide guard;
        ioStage.Process(0, &in, &out, 8, 0);
    }
    if (outDataSize) *outDataSize = out.GetDataSize();
    return out.GetFrame(7);
}

TEST(AudioComponentFactory, ChoosesTheOutputStageByChannelCounts) {
    const struct {
        std::uint64_t source, target;
        const char16_t* id;
    } cases[] = {{0, 2, u"Velto.StereoPanner"},     {1, 2, u"Velto.StereoPanner"},   {2, 2, u"Velto.StereoPanner"},
                 {2, 1, u"Velto.StereoPanner"},     {1, 6, u"Velto.MonoTo51Panner"}, {0, 1, u"Velto.Output"},
                 {2, 6, u"Velto.StereoTo51Panner"}, {1, 1, u"Velto.Output"},         {6, 2, u"Velto.Output"},
                 {6, 6, u"Velto.Output"},           {2, 4, u"Velto.Output"},         {0, 6, u"Velto.Output"}};
    for (const auto& c : cases) {
        const vidavad::UTF16String id = MakeStage(c.source, c.target)->GetCompID();
        EXPECT_EQ(id, c.id) << c.source << " to " << c.target;
        EXPECT_EQ(AudioComponentFactory::GetInstance().CreateAudioComp(id, MakeFormat(2))->GetCompID(), id);
    }
}

TEST(AudioOutputComponent, EveryChannelThatItHasNowReachesAMonoDestination) {
    const AudioOutputComponent::Ptr stage(new AudioOutputComponent(MakeFormat(1)));
    stage->SetAudioFormat(MakeFormat(2));
    EXPECT_TRUE(stage->HasTrackOutput()->CreateDelayLineForCurrentSettings()->GetSumChannels());
}

TEST(AudioOutputComponent, AdaptsItsChannelsToTheDestination) {
    constexpr float k = 0.70710677f;
    const struct {
        std::uint64_t source, target;
        std::vector<float> frame;
    } cases[] = {{1, 1, {1.0f}},
                 {1, 2, {1.0f, 1.0f}},
                 {6, 1, {k * 1, k * 2, 3, 0, k * 5, k * 6}},  // added up by the delay line
                 {6, 2, {k * 5 + 1 + k * 3, k * 6 + 2 + k * 3, kStale, kStale, kStale, kStale}},
                 {6, 6, {1, 2, 3, 4, 5, 6}},
                 {6, 4, {1, 2, 3, 4, kStale, kStale}},
                 {4, 2, {1, 2, kStale, kStale}},
                 {4, 6, {1, 2, 3, 4, 0, 0}},
                 {6, 8, {1, 2, 3, 4, 5, 6, 0, 0}}};
    for (const auto& c : cases) {
        const auto stage = MakeStage(c.source, c.target);
        EXPECT_EQ(Process(*stage, c.target), c.frame) << c.source << " to " << c.target;
        stage->SetBypass(true);
        const auto bypassed = Process(*stage, c.target);
        EXPECT_EQ(bypassed[0], 1.0f);
        EXPECT_EQ(bypassed[c.source - 1], static_cast<float>(c.source)) << "straight through";
        for (std::size_t i = c.source; i < c.target; ++i) EXPECT_EQ(bypassed[i], 0.0f) << "nobody wrote there";
    }
}

TEST(AudioOutputComponent, FindsSpeakersByTheirLabels) {
    const AudioOutputComponent::Ptr stage(new AudioOutputComponent(MakeFormat(6)));
    stage->SetOutputFormat(Make51({100, 102, 101, 104, 105, 103}));
    EXPECT_EQ(Process(*stage, 6), (std::vector<float>{1, 3, 2, 5, 6, 4}));
    stage->SetSumToMono(true);
    const auto folded = Process(*stage, 6);
    EXPECT_NEAR(folded[0], 1 + 0.70710677f * 8, 1e-5f) << "left";
    EXPECT_NEAR(folded[2], 2 + 0.70710677f * 9, 1e-5f) << "right";
    EXPECT_EQ(folded[1] + folded[3] + folded[4] + folded[5], 0.0f);
    stage->SetSumToMono(false);
    stage->SetOutputFormat(Make51({100, 101, 0, 0, 0, 0}));
    EXPECT_EQ(Process(*stage, 6), (std::vector<float>{1, 2, 3, 4, 5, 6})) << "by position without labels";
}

TEST(AudioOutputComponent, WithNothingToWriteLeavesTheSamplesAndMarksTheBufferEmpty) {
    const AudioOutputComponent::Ptr stage(new AudioOutputComponent(MakeFormat(1)));
    stage->SetOutputFormat(MakeFormat(2));
    std::int64_t dataSize = -1;
    EXPECT_EQ(Process(*stage, 2, &dataSize), (std::vector<float>{kStale, kStale}));
    EXPECT_EQ(dataSize, 0);
    for (std::uint64_t source : {1, 2}) {
        const auto panner = MakeStage(source, 6);
        panner->SetBypass(true);
        EXPECT_EQ(Process(*panner, 6, &dataSize), std::vector<float>(6, kStale));
        EXPECT_EQ(dataSize, 0);
    }
}

TEST(AudioOutputComponent, TheMonoDelayLineGetsNothingThatWasLeftInTheBuffer) {
    for (std::uint64_t source : {2, 6}) {
        const auto stage = MakeStage(source, 1);
        stage->Start(0, 100, 0, true, false, nullptr);
        TestBlock in(stage->GetAudioFormat(), 4, 1.0f), out(MakeFormat(8), 4, kStale);
        stage->Process(0, &in, &out, 4, 0);
        stage->HasTrackOutput()->WriteDataToDelayLine(&out);
        const float sum = source == 2 ? 2 * 0.70710677f : 4 * 0.70710677f + 1;
        EXPECT_NEAR(stage->HasTrackOutput()->GetDelayedOutput(4)[0][3], sum, 1e-5f) << source;
    }
}

TEST(AudioOutputComponent, TheRenderSideGetsANewFormatWithItsDelayLine) {
    const boost::intrusive_ptr<RenderingContext> context(new RenderingContext(kRenderingContext_Offline));
    const auto queue = context->GetMessageQueue();
    queue->SetProcessing(true);
    const auto stage = MakeStage(6, 6);
    stage->SetMessageQueue(queue);
    stage->Start(0, 100, 0, true, false, context);
    for (const bool byMessage : {true, false}) {
        const AudioFormat format = MakeFormat(byMessage ? 2 : 6);
        if (byMessage)
            queue->Post(stage->CreateSetOutputFormatMessage(format));
        else
            stage->SetOutputFormat(format);
        EXPECT_EQ(stage->GetOutputFormat(), format);
        const std::size_t before = byMessage ? 6 : 2;
        AudioBufferCache* line = nullptr;
        stage->HasTrackOutput()->AssignDelayLine(&line);
        EXPECT_EQ(line->GetChannelCount(), before);
        EXPECT_EQ(Process(*stage, 6)[5], byMessage ? 6.0f : kStale) << "still the old one";
        {
            test::RenderSide guard;
            queue->PumpFromRealtimeThread();
        }
        stage->HasTrackOutput()->AssignDelayLine(&line);
        EXPECT_EQ(line->GetChannelCount(), format.GetChannelCount());
        EXPECT_EQ(Process(*stage, 6)[5], byMessage ? kStale : 6.0f);
        queue->PumpFromControlThread();
    }
    queue->Post(stage->CreateSetOutputFormatMessage(MakeFormat(6)));
    EXPECT_EQ(queue->GetSize(), 0u) << "nothing changes, and what is in the delay line stays";
    stage->Stop();
}

TEST(AudioOutputComponent, ClonesTakeOverSettingsAndRouting) {
    for (const auto& [source, target] : {std::pair{6, 2}, {2, 2}, {1, 6}, {2, 6}}) {
        const auto stage = MakeStage(static_cast<std::uint64_t>(source), static_cast<std::uint64_t>(target));
        auto* track = reinterpret_cast<AudioRenderTrack*>(stage.get());
        stage->SetDestTrack(track);
        stage->SetBusID(10007);
        stage->SetUseVolScaling(true);
        stage->SetSumToMono(true);
        stage->HasTrackOutput()->SetOutputPrePost(true);
        stage->SetParam(0, 0.25f);
        const auto clone = stage->Clone();
        EXPECT_EQ(clone->GetCompID(), stage->GetCompID());
        EXPECT_EQ(clone->GetBusID(), 10007);
        EXPECT_EQ(clone->GetOutputFormat(), stage->GetOutputFormat());
        EXPECT_EQ(clone->HasTrackOutput()->GetDestTrack_Control(), track);
        EXPECT_TRUE(clone->HasTrackOutput()->GetOutputPrePost());
        EXPECT_EQ(clone->GetUseVolScaling(), source != 6) << "only panners read it";
        EXPECT_EQ(clone->GetSumToMono(), source != 1);
        EXPECT_NEAR(clone->GetParam(0), 0.25f, 1e-5f);
    }
}

}  // namespace
}  // namespace vtb
