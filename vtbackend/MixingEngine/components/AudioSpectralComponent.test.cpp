#include "vtbackend/MixingEngine/components/AudioSpectralComponent.h"

#include "support/TestBlock.h"
#include "vtbackend/MixingEngine/components/RenderingContext.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <numbers>

namespace vtb {
namespace {

const auto kStereo = zodedezezuriz::AudioFormat::CreateDefaultAudioFormat(2, 48000);

/// A low tone on the left channel and a high one on the right.
std::vector<std::vector<float>> Render(AudioSpectralComponent& ioComponent, std::int64_t inCount,
                                       std::int64_t inBlock) {
    ioComponent.Start(0, inCount, 0, false, false, nullptr);
    std::vector<std::vector<float>> output(2);
    for (std::int64_t position = 0; position < inCount; position += inBlock) {
        test::TestBlock in(kStereo, inBlock), out(kStereo, inBlock, 0.0f);
        for (int c = 0; c < 2; ++c)
            for (std::int64_t i = 0; i < inBlock; ++i)
                in.GetBufferPtr()[c][i] = static_cast<float>(std::sin(2.0 * std::numbers::pi * (c ? 8000.0 : 1000.0) /
                                                                      48000.0 * static_cast<double>(position + i)));
        ioComponent.Process(position, &in, &out, inBlock, position);
        for (std::uint64_t c = 0; c < 2; ++c) {
            const auto samples = out.GetChannel(c);
            output[c].insert(output[c].end(), samples.begin(), samples.end());
        }
    }
    ioComponent.Stop();
    return output;
}

TEST(AudioSpectralComponent, LetsABandPassAfterItsInitialDelay) {
    const AudioSpectralComponent::Ptr component(new AudioSpectralComponent(kStereo));
    constexpr std::int64_t kCount = 96000;
    component->SetRange(0, kCount, 500.0, 2000.0);
    const std::int64_t delay = component->GetInitialDelay();
    ASSERT_GT(delay, 0);
    const auto output = Render(*component, kCount, 1000);
    for (std::int64_t i = kCount / 2; i < kCount / 2 + 100; ++i) {
        const double expected = std::sin(2.0 * std::numbers::pi * 1000.0 / 48000.0 * static_cast<double>(i - delay));
        EXPECT_NEAR(output[0][static_cast<std::size_t>(i)], expected, 0.01) << i;
        EXPECT_NEAR(output[1][static_cast<std::size_t>(i)], 0.0, 0.001) << i;
    }
    EXPECT_EQ(Render(*component, kCount, 1000), output) << "every run begins anew";
}

TEST(AudioSpectralComponent, HasAnEditorForEachChannelOfANewFormat) {
    const AudioSpectralComponent::Ptr component(
        new AudioSpectralComponent(zodedezezuriz::AudioFormat::CreateDefaultAudioFormat(1, 48000)));
    component->SetRange(0, 96000, 500.0, 2000.0);
    component->SetAudioFormat(kStereo);
    const auto output = Render(*component, 96000, 1000);
    EXPECT_GT(*std::max_element(output[0].begin() + 48000, output[0].end()), 0.9f);
    EXPECT_LT(*std::max_element(output[1].begin() + 48000, output[1].end()), 0.01f);
}

TEST(AudioSpectralComponent, TouchesNothingWhileBypassed) {
    const AudioSpectralComponent::Ptr component(new AudioSpectralComponent(kStereo));
    component->SetBypass(true);
    component->Start(0, 1000, 0, false, false, nullptr);
    test::TestBlock in(kStereo, 100), out(kStereo, 100, 9.0f);
    component->Process(0, &in, &out, 100, 0);
    EXPECT_EQ(out.At(0, 99), 9.0f);
}

}  // namespace
}  // namespace vtb
