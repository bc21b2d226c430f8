#include "vtbackend/MixingEngine/components/AudioChannelMapComponent.h"

#include "support/RenderSide.h"
#include "support/TestBlock.h"
#include "vtbackend/MixingEngine/components/RenderingContext.h"

#include <gtest/gtest.h>

namespace vtb {
namespace {

using zodedezezuriz::AudioFormat;
constexpr float c = 0.70710677f;

// The source's channels hold 1, 2, 3 …
TEST(AudioChannelMapComponent, FitsEveryLayoutIntoTheOutput) {
    const auto surround = AudioFormat::CreateDefaultAudioFormat(6, 48000);
    const auto reversed = AudioFormat::CreateAudioFormat({{zodedezezuriz::kAudioChannelLabel_RightSurround},
                                                          {zodedezezuriz::kAudioChannelLabel_LeftSurround},
                                                          {zodedezezuriz::kAudioChannelLabel_LFE},
                                                          {zodedezezuriz::kAudioChannelLabel_Center},
                                                          {zodedezezuriz::kAudioChannelLabel_Right},
                                                          {zodedezezuriz::kAudioChannelLabel_Left}},
                                                         48000);
    const auto plain = [](std::uint64_t inChannels) {
        return AudioFormat::CreateDefaultAudioFormat(inChannels, 48000);
    };
    const struct {
        AudioFormat in, out;
        std::vector<float> expected;
    } cases[] = {{plain(1), plain(1), {1}},
                 {plain(1), plain(2), {1, 1}},
                 {plain(1), surround, {0, 0, 1, 0, 0, 0}},
                 {plain(2), plain(2), {1, 2}},
                 {plain(2), plain(1), {3 / 1.4142135f}},
                 {plain(2), plain(4), {1, 2, 0, 0}},
                 {plain(4), plain(2), {1, 2}},
                 {surround, plain(1), {3 + c * (1 + 2 + 5 + 6)}},
                 {surround, plain(2), {1 + c * (3 + 5), 2 + c * (3 + 6)}},
                 {surround, reversed, {6, 5, 4, 3, 2, 1}},
                 {surround, plain(3), {1, 2, 3}}};
    for (const auto& test : cases) {
        const AudioChannelMapComponent::Ptr map(new AudioChannelMapComponent(test.in));
        map->SetOutputFormat(test.out);
        map->SetProcSize(64);
        map->Start(0, 1000, 0, true, false, nullptr);
        test::TestBlock in(test.in, 64, 1.0f, 1.0f), out(test.out, 64, 9.0f);
        out.SetDataSize(0);
        {
            test::RenderSide guard;
            map->Process(0, &in, &out, 64, 0);
        }
        EXPECT_EQ(out.GetDataSize(), 64);
        for (std::size_t channel = 0; channel < test.expected.size(); ++channel)
            EXPECT_NEAR(out.At(channel, 63), test.expected[channel], 1e-5f)
                << test.in.GetChannelCount() << " to " << test.out.GetChannelCount() << ", channel " << channel;
    }
}

TEST(AudioChannelMapComponent, APanGlidesOverOneBlock) {
    const auto stereo = AudioFormat::CreateDefaultAudioFormat(2, 48000);
    const AudioChannelMapComponent::Ptr map(new AudioChannelMapComponent(stereo));
    map->SetProcSize(4000);
    map->Start(0, 10000, 0, true, false, nullptr);
    test::TestBlock in(stereo, 4000), out(stereo, 4000);
    map->SetParam(3, -100.0f);
    map->Process(0, &in, &out, 4000, 0);
    for (const int i : {0, 1000, 2000, 3999}) {
        const float way = static_cast<float>(i) / 4000;
        EXPECT_NEAR(out.At(0, i), 1.0f + way * 0.4142135f, 1e-6f);
        EXPECT_NEAR(out.At(1, i), 1.0f - way, 1e-6f);
    }
    map->Process(4000, &in, &out, 4000, 4000);
    EXPECT_NEAR(out.At(1, 0), 0.0f, 1e-5f);
    EXPECT_NEAR(out.At(0, 0), 1.4142135f, 1e-5f);
}

}  // namespace
}  // namespace vtb
