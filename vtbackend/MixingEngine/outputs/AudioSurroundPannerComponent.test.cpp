/*
 * Tests the 5.1 panners from outside: a factory-made panner gets its controls set, is started, and
 * renders blocks of four samples whose six output channels are compared with expected gains. Most
 * expectations are in the order left, right, centre, LFE, left surround, right surround. A changed
 * position, spread or speaker switch needs one block to ramp to its new gains, so several tests
 * render and discard a block before they compare. The sources hold constant values, which lets a
 * gain be read straight off the output.
 */
#include "vtbackend/MixingEngine/outputs/AudioSurroundPannerComponent.h"

#include "support/RenderSide.h"
#include "support/TestBlock.h"
#include "vtbackend/MixingEngine/automation/AudioParameterList.h"
#include "vtbackend/MixingEngine/components/AudioComponentFactory.h"
#include "vtbackend/MixingEngine/components/RenderingContext.h"
#include "vtbackend/MixingEngine/outputs/AudioMonoTo51PannerComponent.h"
#include "vtbackend/MixingEngine/outputs/SpeakerLayout.h"

#include <gtest/gtest.h>

#include <cmath>
#include <memory>

namespace vtb {
namespace {

using test::TestBlock;
using namespace zodedezezuriz;
using PannerPtr = AudioSurroundPannerComponent::Ptr;
constexpr std::int64_t kBlock = 4;
constexpr float kPi = 3.1415927f, kHalf = 0.70710677f;
const AudioFormat k51 = AudioFormat::CreateDefaultAudioFormat(6, 48000);

// Makes a panner for one or two source channels through the factory, as a mixer would get it. The
// cast gives access to the surround controls, and the output format is set before any test starts
// the panner.
PannerPtr MakePanner(std::uint64_t inSource) {
    const auto component = AudioComponentFactory::GetInstance().CreatePannerComp(
        inSource, 6, AudioFormat::CreateDefaultAudioFormat(inSource, 48000));
    const auto panner = boost::dynamic_pointer_cast<AudioSurroundPannerComponent>(component);
    panner->SetOutputFormat(k51);
    return panner;
}
void Start(AudioOutputComponent& ioPanner) {
    ioPanner.Start(0, 1 << 20, 0, true, false, nullptr);
}
/// The source channels hold 1 and 2.
std::unique_ptr<TestBlock> Process(AudioOutputComponent& ioPanner) {
    TestBlock in(ioPanner.GetAudioFormat(), kBlock, 1.0f, 1.0f);
    // The output is filled with 99 beforehand, so a channel that the panner fails to write shows
    // up, even where silence is expected.
    auto out = std::make_unique<TestBlock>(k51, kBlock, 99.0f);
    test::RenderSide guard;
    ioPanner.Process(0, &in, out.get(), kBlock, 0);
    return out;
}
// Compares the last sample of the block, where a ramp still under way would have moved furthest
// from its start.
void ExpectFrame(const std::unique_ptr<TestBlock>& inBlock, const std::vector<float>& inExpected, const char* inCase) {
    for (std::uint64_t c = 0; c < 6; ++c) EXPECT_NEAR(inBlock->At(c, 3), inExpected[c], 1e-4f) << inCase << ", " << c;
}

TEST(AudioSurroundPanner, BeginsInFront) {
    const PannerPtr mono = MakePanner(1), stereo = MakePanner(2);
    Start(*mono);
    Start(*stereo);
    ExpectFrame(Process(*mono), {0, 0, 1, 0, 0, 0}, "centre");
    // With the default spread each source channel sits on one front speaker at 0.7071: the left
    // one holds 1 and gives 0.7071, the right one holds 2 and gives 1.4142.
    ExpectFrame(Process(*stereo), {kHalf, 2 * kHalf, 0, 0, 0, 0}, "left and right");
    stereo->SetSumToMono(true);
    ExpectFrame(Process(*stereo), {kHalf / 2, kHalf, 0, 0, 0, 0}, "half of it");
    stereo->SetSumToMono(false);
    stereo->SetSurroundSpread(0.0f, true);
    // Lets the channels travel from the front speakers to the centre; the next block holds the
    // settled gains, (1 + 2) * 0.7071.
    Process(*stereo);
    ExpectFrame(Process(*stereo), {0, 0, 3 * kHalf, 0, 0, 0}, "both in the centre");
}

TEST(AudioSurroundPanner, ASpeakerThatSixOtherChannelsLackIsHeardFromItsNeighbours) {
    const PannerPtr panner = MakePanner(1);
    // Six channels, but neither a centre nor an LFE, and right comes before left. The expected
    // values follow this order, so index 1 is the left speaker.
    panner->SetOutputFormat(AudioFormat::CreateAudioFormat(
        {kAudioChannelLabel_Right, kAudioChannelLabel_Left, kAudioChannelLabel_LeftSurround,
         kAudioChannelLabel_RightSurround, kAudioChannelLabel_SideLeft, kAudioChannelLabel_SideRight},
        48000));
    Start(*panner);
    // The missing centre's power is split between its neighbours: 0.7071 each, and 0.5 + 0.5 = 1.
    ExpectFrame(Process(*panner), {kHalf, kHalf, 0, 0, 0, 0}, "centre");
    panner->SetSurroundRadAngle(kPi / 3.0f, true);
    Process(*panner);
    ExpectFrame(Process(*panner), {0, 1, 0, 0, 0, 0}, "left");
    panner->SetSurroundSpeakerSolo(kAudioChannelLabel_RightSurround);
    // No block is discarded here: a solo is expected to hold in full within the first block after
    // it, unlike a change of angle.
    ExpectFrame(Process(*panner), {0, 0, 0, 1, 0, 0}, "right surround alone");
}

TEST(AudioSurroundPanner, FollowsTheSpeakerLayoutAroundTheCircle) {
    const PannerPtr panner = MakePanner(2);
    // Steps of 15 degrees land on speakers, between them and across the wrap at 0 degrees. Both
    // ends of the range name the same point behind the listener's side.
    for (int degrees = -180; degrees <= 180; degrees += 15) {
        const float angle = static_cast<float>(degrees) * kPi / 180.0f, spread = 0.3f;
        panner->SetSurroundRadAngleAndRadius(angle, 0.8f, false);
        panner->SetSurroundSpread(spread, false);
        panner->SetSurroundLFELevel(0.5f, false);
        // Starting again after the controls are set makes the first block begin at the new gains,
        // so that none has to be discarded.
        Start(*panner);
        float first[6], second[6];
        GetSpeakerVolumesForMono(angle - spread, 0.8f, 1.0f, first);
        GetSpeakerVolumesForMono(angle + spread, 0.8f, 1.0f, second);
        std::vector<float> expected(6);
        // The source channels hold 1 and 2, hence the weight of 2 on the second one, and each is
        // placed at 0.7071.
        for (std::size_t i = 0; i < 6; ++i) expected[i] = kHalf * (first[i] + 2 * second[i]);
        // The LFE does not depend on the angle: its level of 0.5 applies to the plain sum 1 + 2
        // and gives 1.5, without the factor 0.7071.
        expected[3] = 0.5f * 3;
        ExpectFrame(Process(*panner), expected, std::to_string(degrees).c_str());
    }
}

TEST(AudioSurroundPanner, MovesWithinABlock) {
    const PannerPtr panner = MakePanner(1);
    Start(*panner);
    panner->SetSurroundRadAngle(kPi / 3.0f, true);  // the left speaker
    const auto moving = Process(*panner);
    // The gains move in a straight line over the block: the left speaker gets 0, 0.25, 0.5, 0.75
    // and the centre 1, 0.75, 0.5, 0.25. The end value is only reached with the first sample of
    // the next block.
    for (std::int64_t i = 0; i < kBlock; ++i) {
        EXPECT_NEAR(moving->At(0, i), static_cast<float>(i) / 4, 1e-5f);
        EXPECT_NEAR(moving->At(2, i), 1 - static_cast<float>(i) / 4, 1e-5f);
    }
    ExpectFrame(Process(*panner), {1, 0, 0, 0, 0, 0}, "arrived");
    // The source stands exactly on the left speaker, so with that one off there is no other
    // speaker with a share to raise, and silence is right.
    panner->SetSurroundSpeakerEnable(kAudioChannelLabel_Left, false);
    Process(*panner);
    ExpectFrame(Process(*panner), {0, 0, 0, 0, 0, 0}, "nobody else carried it");
    // 75 degrees is midway between left (60) and centre (90). Each would have 0.7071; with the
    // left off, the centre rises to 1.
    panner->SetSurroundRadAngle(kPi * 75 / 180, false);
    Process(*panner);
    ExpectFrame(Process(*panner), {0, 0, 1, 0, 0, 0}, "the centre takes the power of both");
}

TEST(AudioSurroundPanner, SoloLeavesOneSpeaker) {
    const PannerPtr mono = MakePanner(1), stereo = MakePanner(2);
    for (const PannerPtr& panner : {mono, stereo}) {
        panner->SetSurroundLFELevel(0.5f, false);
        panner->SetSurroundCenterLevel(0.25f, false);
        panner->SetSurroundSpeakerSolo(kAudioChannelLabel_Left);
        // The second solo replaces the first; they do not add up.
        panner->SetSurroundSpeakerSolo(kAudioChannelLabel_LFE);
        EXPECT_EQ(panner->GetSurroundSoloSpeaker(), kAudioChannelLabel_LFE);
        Start(*panner);
    }
    ExpectFrame(Process(*mono), {0, 0, 0, 0.5f, 0, 0}, "mono");
    // Under solo the stereo LFE carries 0.5 * (1 + 2) / 2 = 0.75, not the sum it plays otherwise.
    ExpectFrame(Process(*stereo), {0, 0, 0, 0.75f, 0, 0}, "the average of both channels");
    // The displayed volume of the soloed LFE is 1 although its level is 0.5 and the output carries
    // that level.
    EXPECT_EQ(mono->GetSpeakerVolume(kAudioChannelLabel_LFE, false), 1.0f);
    EXPECT_EQ(mono->GetSpeakerVolume(kAudioChannelLabel_Center, false), 0.0f);
    mono->SetSurroundSpeakerSolo(kAudioChannelLabel_Center);
    ExpectFrame(Process(*mono), {0, 0, 0.25f, 0, 0, 0}, "centre level");
    mono->SetSurroundSpeakerSolo(kAudioChannelLabel_Discrete);
    EXPECT_EQ(mono->GetSurroundSoloSpeaker(), 0);
}

TEST(AudioSurroundPanner, ShowsTheVolumeOfEachSpeaker) {
    const PannerPtr panner = MakePanner(2);
    EXPECT_NEAR(panner->GetSpeakerVolume(kAudioChannelLabel_Left, false), kHalf, 1e-5f);
    // 20 * log10(0.7071) is -3.0103 dB. A silent speaker shows -300 instead of minus infinity.
    EXPECT_NEAR(panner->GetSpeakerVolume(kAudioChannelLabel_Left, true), -3.0103f, 1e-3f);
    EXPECT_EQ(panner->GetSpeakerVolume(kAudioChannelLabel_LeftSurround, true), -300.0f);
    // A label outside the 5.1 layout reads as silent and as switched off.
    EXPECT_EQ(panner->GetSpeakerVolume(kAudioChannelLabel_TopCenter, false), 0.0f);
    panner->SetSurroundLFELevel(0.5f, false);
    // The two source channels at 0.5 each show as sqrt(0.25 + 0.25) = 0.7071, their joint power.
    EXPECT_NEAR(panner->GetSpeakerVolume(kAudioChannelLabel_LFE, false), kHalf, 1e-5f);
    EXPECT_FALSE(panner->GetSurroundSpeakerEnable(kAudioChannelLabel_TopCenter));
    panner->SetSurroundRadAngleAndRadius(0.0f, 0.0f, false);
    // At radius 0 the source surrounds the listener, so its field is the whole circle.
    EXPECT_EQ(panner->GetSurroundField(), 360.0f);
    panner->SetSurroundSpeakerEnable(kAudioChannelLabel_Right, false);
    panner->Reset();
    EXPECT_TRUE(panner->GetSurroundSpeakerEnable(kAudioChannelLabel_Right));
    EXPECT_NEAR(panner->GetSurroundSpread(), kPi / 6, 1e-5f);
    EXPECT_NEAR(panner->GetSpeakerVolume(kAudioChannelLabel_Right, false), kHalf, 1e-4f);

    auto keyframes = panner->GetAudioParameterList()->GetKeyframeContainer(AudioMonoTo51PannerComponent::kAngle);
    keyframes->InsertKeyframe(0, 0.25f, false, true);  // behind the listener
    panner->SetAutomationModeOnAllParameters(kAutomationMode_Read);
    Start(*panner);
    Process(*panner);
    // The displayed volume has to come from the automated position once a block has been rendered,
    // not from the front position that Reset left in the controls.
    EXPECT_NEAR(panner->GetSpeakerVolume(kAudioChannelLabel_Right, false), 0.0f, 1e-4f) << "follows automation";
}

TEST(AudioSurroundPanner, AClonePlaysFromItsFirstBlockWhereTheOriginalStands) {
    for (std::uint64_t source : {1, 2}) {
        const PannerPtr panner = MakePanner(source);
        // 270 degrees lies midway between the surround speakers at 200 and 340, far from the
        // default position, so a clone that ramped from the default would differ in its first
        // block.
        panner->SetSurroundRadAngle(-kPi / 2, false);
        Start(*panner);
        const auto original = Process(*panner);
        const auto clone = panner->Clone();
        Start(*clone);
        ExpectFrame(Process(*clone), original->GetFrame(3), "clone");
        EXPECT_GT(original->At(4, 0), 0.5f) << "behind the listener";
    }
}

}  // namespace
}  // namespace vtb
