#include "vtbackend/MixingEngine/components/AudioFadeComponent.h"

#include "support/RenderSide.h"
#include "support/TestBlock.h"
#include "vtbackend/layers/dsp/Samples.h"

#include <gtest/gtest.h>

#include <cmath>

namespace vtb {
namespace {

const auto kStereo = zodedezezuriz::AudioFormat::CreateDefaultAudioFormat(2, 48000);

FadeParameters MakeFade(std::int64_t inStart, std::int64_t inEnd, bool inFadeIn) {
    FadeParameters fade;
    fade.start = inStart;
    fade.end = inEnd;
    fade.fadeIn = inFadeIn;
    return fade;
}

TEST(AudioFadeComponent, LeavesAudioOutsideAFadeInAloneAndSilencesWhatFollowsAFadeOut) {
    const AudioFadeComponent::Ptr fade(new AudioFadeComponent(kStereo));
    fade->SetProcSize(1000);
    const auto curve = [](std::int64_t inPassed) {
        return dsp::CalculateCosineFadeValue(static_cast<float>(inPassed) / 1000.0f, 0.0f);
    };
    const struct {
        bool fadeIn;
        std::int64_t block, sample;
        float gain;
    } cases[] = {{true, 0, 400, 1.0f},          {true, 500, 499, 1.0f},         {true, 500, 750, curve(250)},
                 {true, 1500, 100, curve(600)}, {true, 1500, 999, 1.0f},        {true, 2500, 0, 1.0f},
                 {false, 0, 400, 1.0f},         {false, 1500, 100, curve(399)}, {false, 1500, 600, 0.0f},
                 {false, 2000, 3, 0.0f},        {false, 3000, 3, 0.0f}};
    for (const auto& c : cases) {
        fade->SetFadeParams(MakeFade(1000, 2000, c.fadeIn));
        test::TestBlock block(kStereo, 1000);
        test::RenderSide guard;
        fade->ProcessInplace(c.block, &block, 1000, c.block);
        EXPECT_NEAR(block.At(1, c.sample), c.gain, 1e-5f) << c.fadeIn << " " << c.block << " " << c.sample;
    }
}

TEST(AudioFadeComponent, TheSilenceBehindAFadeOutMayEnd) {
    const AudioFadeComponent::Ptr fade(new AudioFadeComponent(kStereo));
    fade->SetFadeParams({.start = 100, .end = 200, .silenceEnd = 300});
    for (const std::int64_t block : {0, 150, 250, 300}) {
        test::TestBlock buffer(kStereo, 400);
        fade->ProcessInplace(block, &buffer, 400, block);
        EXPECT_NEAR(buffer.At(1, std::max<std::int64_t>(200 - block, 0)), block < 300 ? 0.0f : 1.0f, 1e-5f) << block;
        EXPECT_NEAR(buffer.At(1, 300 - std::min<std::int64_t>(block, 300)), 1.0f, 1e-5f) << block;
    }
}

TEST(AudioFadeComponent, TheGainDependsOnThePositionAlone) {
    for (const bool fadeIn : {true, false})
        for (const std::int64_t start : {-500, 100}) {
            const AudioFadeComponent::Ptr fade(new AudioFadeComponent(kStereo));
            fade->SetFadeParams(MakeFade(start, 500, fadeIn));
            test::TestBlock whole(kStereo, 1024);
            fade->ProcessInplace(0, &whole, 1024, 0);
            for (std::int64_t position = 0; position < 1024; position += 16) {
                test::TestBlock part(kStereo, 16);
                fade->ProcessInplace(position, &part, 16, position);
                for (const std::int64_t i : {0, 15}) EXPECT_NEAR(part.At(0, i), whole.At(0, position + i), 1e-5f);
            }
            EXPECT_NEAR(whole.At(0, 700), fadeIn ? 1.0f : 0.0f, 1e-5f);
        }
}

TEST(AudioFadeComponent, AClearedFadeIsGoneEverywhere) {
    const AudioFadeComponent::Ptr fade(new AudioFadeComponent(kStereo));
    float gain = -1.0f;
    fade->SetFadeParams(MakeFade(-500, 500, true));
    EXPECT_TRUE(fade->ComputeFadeGainAt(0, gain));
    EXPECT_NEAR(gain, 0.5f, 0.01f) << "half of it was cut off";
    fade->ClearFadeParams();
    EXPECT_FALSE(fade->ComputeFadeGainAt(250, gain));
    EXPECT_EQ(gain, 1.0f);
}

TEST(AudioFadeComponent, TheActiveFadeIsTheLastThatHasBegun) {
    std::vector<AudioFadeComponent::Ptr> fades;
    for (std::int64_t start : {100, 200, 300}) {
        fades.emplace_back(new AudioFadeComponent(kStereo));
        fades.back()->SetFadeParams(MakeFade(start, start + 50, true));
    }
    EXPECT_FALSE(GetActiveFadeComponentAtSampleIndex({}, 0));
    EXPECT_FALSE(GetActiveFadeComponentAtSampleIndex(fades, 99));
    EXPECT_EQ(GetActiveFadeComponentAtSampleIndex(fades, 200), fades[1]);
    EXPECT_EQ(GetActiveFadeComponentAtSampleIndex(fades, 5000), fades[2]);
}

}  // namespace
}  // namespace vtb
