/*
 * Checks the in-place components that scale, invert or silence a block: the fader, the input
 * stage, the inverter and the two mutes. A test sets up a component, runs blocks of known samples
 * through Process and compares single samples, because a gain change shows as a slope within the
 * block and not as a step. Tests of the gain stages send several blocks through one component, for
 * the gain reached in one block is where the next begins.
 */
#include "vtbackend/MixingEngine/components/AudioFaderComponent.h"

#include "support/RenderSide.h"
#include "support/TestBlock.h"
#include "vtbackend/MixingEngine/automation/AudioParameterList.h"
#include "vtbackend/MixingEngine/components/AudioInputComponent.h"
#include "vtbackend/MixingEngine/components/AudioInvertComponent.h"
#include "vtbackend/MixingEngine/components/AudioMuteComponent.h"
#include "vtbackend/MixingEngine/components/RenderingContext.h"

#include <gtest/gtest.h>

#include <cmath>

namespace vtb {
namespace {

const auto kStereo = zodedezezuriz::AudioFormat::CreateDefaultAudioFormat(2, 48000);

// Runs one block with the same number as position and sequence position. The guard lives only for
// this call, so the tests' own SetParam and Start calls stay outside it. The block is handed back
// so that an expectation can read it in the same expression.
test::TestBlock& Process(AudioComponent& ioComponent, test::TestBlock& ioBlock, std::int64_t inPosition = 0) {
    test::RenderSide guard;
    ioComponent.ProcessInplace(inPosition, &ioBlock, ioBlock.GetDataSize(), inPosition);
    return ioBlock;
}

TEST(AudioFaderComponent, GlidesToANewVolumeOverOneBlock) {
    const AudioFaderComponent::Ptr fader(new AudioFaderComponent(kStereo));
    fader->SetProcSize(100);
    fader->Start(0, 1000, 0, true, false, nullptr);
    test::TestBlock unchanged(kStereo, 100, 0.3f), ramp(kStereo, 100), after(kStereo, 100);
    EXPECT_EQ(Process(*fader, unchanged).GetChannel(1), std::vector<float>(100, 0.3f));
    // Only the values that stand when the block is processed count: the target is 0.25 * 2.0 =
    // 0.5, and the volume of 0.5 set first must leave no trace.
    fader->SetParam(AudioFaderComponent::kVolume, 0.5f);
    fader->SetParam(AudioFaderComponent::kStaticGain, 2.0f);
    fader->SetParam(AudioFaderComponent::kVolume, 0.25f);
    Process(*fader, ramp);
    EXPECT_NEAR(ramp.At(1, 0), 1.0f, 1e-4f);
    // Half way from 1.0 to 0.5. The slope reaches 0.5 only with the first sample of the next
    // block.
    EXPECT_NEAR(ramp.At(1, 50), 0.75f, 1e-4f);
    EXPECT_NEAR(Process(*fader, after).At(0, 50), 0.5f, 1e-4f);
}

TEST(AudioFaderComponent, RampsFromKeyframeToKeyframeInSteps) {
    const AudioFaderComponent::Ptr fader(new AudioFaderComponent(kStereo));
    // Keyframes hold normalized values, so the linear gains go through the volume's own normalizer
    // first.
    const auto normalize = [&](float inGain) {
        return fader->GetAudioParameterList()->GetAudioParameter(0)->GetNormalizer()->GetNormalizedValue(inGain);
    };
    fader->SetAutomationModeOnAllParameters(kAutomationMode_Read);
    fader->GetAudioParameterList()->GetKeyframeContainer(0)->ReplaceKeyframes(
        0, 1, {{normalize(1.0f), 0}, {normalize(0.5f), 64}, {normalize(0.5f), 128}, {normalize(0.25f), 150}});
    // Steps of 64 cut the 150 samples into 0 to 64, 64 to 128 and a remainder of 22. Sample 139
    // lies 11 into the remainder, half way from 0.5 to 0.25, hence 0.375.
    fader->SetAutomationBlockSize(64);
    fader->SetProcSize(150);
    fader->Start(0, 1000, 0, true, false, nullptr);
    test::TestBlock block(kStereo, 150);
    Process(*fader, block);
    const std::pair<std::int64_t, float> expected[] = {{0, 1.0f}, {32, 0.75f}, {64, 0.5f}, {128, 0.5f}, {139, 0.375f}};
    for (const auto& [sample, gain] : expected) EXPECT_NEAR(block.At(0, sample), gain, 1e-4f) << sample;
}

TEST(AudioFaderComponent, GoesBackToItsFirstVolumeWhereTheAutomationNoLongerPlays) {
    for (const AutomationMode mode : {kAutomationMode_Off, kAutomationMode_Touch}) {
        const AudioFaderComponent::Ptr fader(new AudioFaderComponent(kStereo));
        fader->SetProcSize(100);
        fader->GetAudioParameterList()->GetKeyframeContainer(0)->InsertKeyframe(0, 0.5f, false, true);
        // The first pass plays the keyframe; the second starts again in the mode under test with
        // no volume set in between, and must still be heard below 0.9.
        for (const AutomationMode current : {kAutomationMode_Read, mode}) {
            fader->SetAutomationModeOnAllParameters(current);
            fader->Start(0, 1000, 0, current == kAutomationMode_Read, false, nullptr);
            test::TestBlock block(kStereo, 100, 1.0f);
            EXPECT_LT(Process(*fader, block).At(0, 99), 0.9f);
            if (current == kAutomationMode_Read) fader->Stop();
        }
        fader->SetParam(AudioFaderComponent::kVolume, 1.0f);  // as it was before there were keyframes
        // The first block may still glide upwards, so the return to 1.0 is checked on the first
        // sample of the second.
        test::TestBlock ramp(kStereo, 100, 1.0f), after(kStereo, 100, 1.0f);
        Process(*fader, ramp);
        EXPECT_NEAR(Process(*fader, after).At(0, 0), 1.0f, 1e-4f) << mode;
    }
}

TEST(AudioInputComponent, AppliesGainAndPolarity) {
    const AudioInputComponent::Ptr input(new AudioInputComponent(kStereo));
    input->SetProcSize(4);
    input->Start(0, 1000, 0, true, false, nullptr);
    test::TestBlock ramp(kStereo, 4), silent(kStereo, 4), inverted(kStereo, 4);
    input->SetParam(AudioInputComponent::kGain, 0.0f);
    // The run started at gain 1, so sample i of the first block has 1 - i / 4, and the second
    // block is at 0 from its beginning.
    EXPECT_EQ(Process(*input, ramp).GetChannel(1), (std::vector<float>{1.0f, 0.75f, 0.5f, 0.25f}));
    EXPECT_LT(Process(*input, silent).At(0, 3), 1e-6f);
    input->SetParam(AudioInputComponent::kGain, 1.0f);
    input->SetParam(AudioInputComponent::kPolarity, 1.0f);
    // Starting again takes over the gain of 1 at once. Without it the block would slide from 0
    // towards -1 instead of holding -1 throughout.
    input->Start(0, 1000, 0, true, false, nullptr);
    EXPECT_EQ(Process(*input, inverted).GetChannel(0), std::vector<float>(4, -1.0f));
}

TEST(AudioInvertComponent, FlipsTheSignOfEverySample) {
    const AudioInvertComponent::Ptr invert(new AudioInvertComponent(kStereo));
    test::TestBlock block(kStereo, 4, 0.0f, 0.5f);
    Process(*invert, block);
    // Zero must turn into -0.0, which compares equal to 0.0, so only the sign bit can show the
    // flip.
    EXPECT_TRUE(std::signbit(block.At(0, 3)));
    EXPECT_EQ(block.At(1, 3), -0.5f);
}

TEST(AudioMuteComponent, SilencesWhatItsOwnerAsksFor) {
    // Solo muting needs exactly 1, so 0.999 leaves the block audible. Channel 5 does not exist in
    // stereo and therefore mutes both channels, as -1 does.
    const struct {
        float muting, mute;
        std::int32_t channel;
        bool left, right;
    } cases[] = {{0.0f, 0.0f, -1, false, false}, {0.999f, 0.0f, -1, false, false}, {1.0f, 0.0f, -1, true, true},
                 {0.0f, 1.0f, -1, true, true},   {0.0f, 1.0f, 1, false, true},     {0.0f, 1.0f, 5, true, true}};
    for (const auto& c : cases) {
        const AudioMuteComponent::Ptr mute(new AudioMuteComponent(kStereo));
        mute->SetParam(AudioMuteComponent::kMuting, c.muting);
        mute->SetParam(AudioMuteComponent::kMute, c.mute);
        mute->SetChannelIndex(c.channel);
        test::TestBlock block(kStereo, 100);
        Process(*mute, block);
        // Muted channels are filled with noise rather than zeros, so silence means below 1e-15
        // here.
        EXPECT_EQ(std::fabs(block.At(0, 99)) < 1e-15f, c.left) << c.muting << c.mute << c.channel;
        EXPECT_EQ(std::fabs(block.At(1, 99)) < 1e-15f, c.right) << c.muting << c.mute << c.channel;
    }
}

// The expected range is the selection moved by the block's position and cut to its 512 samples:
// 1000 to 1500 in a block at 900 would be 100 to 600 and ends at 512. An empty selection, or one
// that ends where the block begins, changes nothing.
TEST(AudioSpectralMuteComponent, SilencesOnlyTheRangeOfTheEdit) {
    const struct {
        std::int64_t start, end, block, from, to;
    } cases[] = {{1000, 1300, 900, 100, 400}, {1000, 1500, 900, 100, 512}, {1000, 1500, 1412, 0, 88},
                 {0, 5000, 900, 0, 512},      {1000, 1000, 900, 0, 0},     {1000, 1300, 1300, 0, 0}};
    for (const auto& c : cases) {
        boost::intrusive_ptr<AudioSpectralMuteComponent> mute(new AudioSpectralMuteComponent(kStereo));
        mute->SetParam(AudioMuteComponent::kMute, 1.0f);
        mute->SetSelectionStart(c.start);
        mute->SetSelectionEnd(c.end);
        test::TestBlock block(kStereo, 512);
        Process(*mute, block, c.block);
        for (std::int64_t i = 0; i < 512; ++i)
            ASSERT_EQ(block.At(1, i) != 1.0f, i >= c.from && i < c.to) << c.start << " " << c.block << " " << i;
    }
}

}  // namespace
}  // namespace vtb
