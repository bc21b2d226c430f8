#include "vtbackend/MixingEngine/outputs/AudioStereoPannerComponent.h"

#include "support/Format.h"
#include "support/RenderSide.h"
#include "support/TestBlock.h"
#include "vtbackend/MixingEngine/automation/AudioParameterList.h"
#include "vtbackend/MixingEngine/components/RenderingContext.h"
#include "vtbackend/MixingEngine/outputs/PanLaw.h"

#include <gtest/gtest.h>

#include <memory>

namespace vtb {
namespace {

using test::TestBlock;
using PannerPtr = boost::intrusive_ptr<AudioStereoPannerComponent>;
using test::MakeFormat;
constexpr std::int64_t kBlock = 4;

PannerPtr MakePanner(std::uint64_t inSource, std::uint64_t inTarget) {
    const PannerPtr panner(new AudioStereoPannerComponent(MakeFormat(inSource)));
    panner->SetOutputFormat(MakeFormat(inTarget));
    return panner;
}
void Start(AudioStereoPannerComponent& ioPanner) {
    ioPanner.Start(0, 1 << 20, 0, true, false, nullptr);
}
/// Channels 1 and 2 of the source hold 1 and 2.
std::unique_ptr<TestBlock> Process(AudioStereoPannerComponent& ioPanner) {
    TestBlock in(ioPanner.GetAudioFormat(), kBlock, 1.0f, 1.0f);
    auto out = std::make_unique<TestBlock>(MakeFormat(6), kBlock, 99.0f);
    test::RenderSide guard;
    ioPanner.Process(0, &in, out.get(), kBlock, 0);
    return out;
}

TEST(AudioStereoPanner, FollowsThePanLaw) {
    const PannerPtr panner = MakePanner(2, 2);
    for (double power : {-3.0, -4.5}) {
        SetPanPower(power);
        for (int pan = -100; pan <= 100; pan += 5)
            for (bool scaled : {false, true}) {
                panner->SetPan(pan);
                panner->SetUseVolScaling(scaled);
                Start(*panner);
                double left = 0.0, right = 0.0;
                PanVolToLeftRight(pan, 0.0, &left, &right);
                const double scaling = scaled ? GetPanLawVolumeScaling() : 1.0;
                const auto out = Process(*panner);
                EXPECT_NEAR(out->At(0, 0), left * scaling, 1e-5) << pan;
                EXPECT_NEAR(out->At(1, 0), 2 * right * scaling, 1e-5) << pan;
            }
    }
    SetPanPower(-3.0);
    EXPECT_EQ(MakePanner(1, 2)->GetPan(), 0.0);
}

TEST(AudioStereoPanner, ReachesANewPositionWithinTheBlock) {
    const PannerPtr panner = MakePanner(1, 2);
    Start(*panner);
    EXPECT_EQ(Process(*panner)->GetChannel(0), std::vector<float>(kBlock, 1.0f));
    panner->SetPan(100.0);
    const auto moving = Process(*panner);
    EXPECT_EQ(moving->GetChannel(0), (std::vector<float>{1.0f, 0.75f, 0.5f, 0.25f}));
    EXPECT_GT(moving->At(1, 3), moving->At(1, 0));
    EXPECT_EQ(Process(*panner)->GetFrame(0)[0], 0.0f);
    EXPECT_NEAR(Process(*panner)->GetFrame(0)[1], 1.41421356f, 1e-6f);
}

TEST(AudioStereoPanner, FoldsAccordingToTheDestination) {
    constexpr float k = 0.70710677f;
    const struct {
        std::uint64_t source, target;
        bool sumDown, sumToMono;
        std::vector<float> frame;
    } cases[] = {{2, 1, false, false, {k, 2 * k, 0, 0, 0, 0}},  // the delay line adds them up
                 {2, 1, true, false, {3 * k, 0, 0, 0, 0, 0}},  {2, 2, false, true, {1.5f, 1.5f, 99, 99, 99, 99}},
                 {2, 4, false, false, {1, 2, 0, 0, 99, 99}},   {2, 4, false, true, {1.5f, 1.5f, 0, 0, 99, 99}},
                 {1, 3, false, false, {1, 0, 0, 99, 99, 99}},  {3, 2, false, false, {1, 2, 99, 99, 99, 99}}};
    for (const auto& c : cases) {
        const PannerPtr panner = MakePanner(c.source, c.target);
        panner->SetSumDown(c.sumDown);
        panner->SetSumToMono(c.sumToMono);
        Start(*panner);
        const auto frame = Process(*panner)->GetFrame(2);
        for (std::size_t i = 0; i < frame.size(); ++i)
            EXPECT_NEAR(frame[i], c.frame[i], 1e-5f) << c.source << " to " << c.target << ", channel " << i;
    }
}

TEST(AudioStereoPanner, ANewDestinationOrScalingCountsWithoutAMoveOfThePan) {
    const PannerPtr panner = MakePanner(2, 2);
    Start(*panner);
    Process(*panner);
    panner->SetOutputFormat(MakeFormat(1));
    Process(*panner);
    EXPECT_NEAR(Process(*panner)->At(0, 0), 0.70710677f, 1e-6f) << "no louder than before in the sum";
    panner->SetOutputFormat(MakeFormat(2));
    panner->SetUseVolScaling(true);
    Process(*panner);
    EXPECT_NEAR(Process(*panner)->At(1, 0), 2 * 0.70710677f, 1e-6f);
}

TEST(AudioStereoPanner, BeginsAtTheRightLevelWhenItsRouteIsSetAfterTheStart) {
    const PannerPtr panner = MakePanner(1, 2);
    Start(*panner);
    panner->SetUseVolScaling(true);
    EXPECT_EQ(Process(*panner)->GetChannel(0), std::vector<float>(kBlock, 0.70710677f));
}

TEST(AudioStereoPanner, LeavesOutChannelsThatTheBufferLacks) {
    const PannerPtr panner = MakePanner(1, 2);
    Start(*panner);
    TestBlock in(MakeFormat(1), kBlock), out(MakeFormat(1), kBlock, 99.0f);
    panner->Process(0, &in, &out, kBlock, 0);
    EXPECT_EQ(out.At(0, 0), 1.0f);
}

TEST(AudioStereoPanner, TheControlShowsTheSide) {
    const PannerPtr panner = MakePanner(2, 2);
    const AudioParameterNormalizer& control = *panner->GetAudioParameterList()->GetAudioParameter(0)->GetNormalizer();
    EXPECT_EQ(control.GetTooltipString(1.0f), u"L100");
    EXPECT_EQ(control.GetTooltipString(0.0f), u"R100");
    EXPECT_EQ(control.GetTooltipString(0.5f), u"0");
    EXPECT_EQ(control.GetNormalizedValueFromTooltipValue(50.0f), 0.75f);
    EXPECT_EQ(control.GetOriginalValue(1.0f), -100.0f);
    const PannerPtr wide = MakePanner(3, 2);
    wide->SetPan(50.0);
    EXPECT_EQ(wide->GetPan(), 0.5);
}

}  // namespace
}  // namespace vtb
