/*
 * Pins down labels, lookups and reordering with small layouts written as plain label numbers. The
 * cases concentrate on the edges: channels without labels, indices out of range, an unknown sample
 * type and layouts that cannot be paired. Expected values such as a returned channel count or -1
 * are what callers have to test for.
 */
#include "vtbackend/layers/zodedezezuriz/Audio.h"

#include <gtest/gtest.h>

using namespace zodedezezuriz;

namespace {

AudioChannelLayout Layout(std::initializer_list<std::uint32_t> inLabels) {
    AudioChannelLayout layout;
    // The cast lets a test write any number as a label, whether or not the enumeration names it.
    for (const std::uint32_t label : inLabels) layout.push_back(static_cast<AudioChannelLabel>(label));
    return layout;
}

}  // namespace

TEST(AudioFormat, CommonLayoutsAreLabelled) {
    EXPECT_EQ(AudioFormat::CreateDefaultAudioFormat(1, 48000).GetChannelLayout(), Layout({100}));
    EXPECT_EQ(AudioFormat::CreateDefaultAudioFormat(6, 48000).GetChannelLayout(), CreateBroadcast51ChannelLayout());
    EXPECT_EQ(AudioFormat::CreateDefaultAudioFormat(3, 48000).GetChannelLayout(), Layout({0, 0, 0}));
    EXPECT_EQ(CreateMultichannelLayoutWithDefaultLabels(9), Layout({100, 101, 102, 103, 104, 105, 109, 110, 0}));
}

TEST(AudioFormat, UnlabelledChannelsAreNeverFoundByLabel) {
    const AudioFormat format = AudioFormat::CreateAudioFormat(Layout({0, 101}), 44100);
    // The layout does hold a channel with label 0 at index 0, yet the answer is 2, the channel
    // count, meaning not found.
    EXPECT_EQ(format.GetChannelIndex(kAudioChannelLabel_Discrete), 2u);
    EXPECT_EQ(format.GetChannelIndex(kAudioChannelLabel_Right), 1u);
    EXPECT_EQ(format.GetChannelDescription(7).label, kAudioChannelLabel_Discrete);
}

TEST(AudioFormat, ATypeThatIsNoneTakesNoBytes) {
    AudioFormat format = AudioFormat::CreateDefaultAudioFormat(2, 44100);
    format.SetSampleType(kAudioSampleType_Int24);
    // Three bytes per sample times two channels.
    EXPECT_EQ(format.GetSampleAlignment(), 6u);
    format.SetSampleType(static_cast<AudioSampleType>(99));
    EXPECT_EQ(format.GetSampleAlignment(), 0u);
}

TEST(ChannelMap, FindsDeviceChannelsByLabelAndPosition) {
    const ChannelMap port({4, 5, 7}, Layout({100, 101, 0}));
    EXPECT_EQ(port.GetSourceChannelIndexForChannelLabel(kAudioChannelLabel_Right), 5);
    EXPECT_EQ(port.GetSourceChannelIndexForChannelLabel(kAudioChannelLabel_Center), -1);
    EXPECT_EQ(port.GetSourceChannelIndexForChannelLabel(kAudioChannelLabel_Discrete), -1);
    EXPECT_EQ(port.GetSourceChannelIndexForLabelIndex(2), 7);
    EXPECT_EQ(port.GetSourceChannelIndexForLabelIndex(0), -2);
    EXPECT_EQ(port.GetSourceChannelIndexForLabelIndex(3), -1);
    EXPECT_EQ(port.Find(7), 2);
    EXPECT_EQ(port.Find(1), -1);
    EXPECT_EQ(port[3], -1);
}

TEST(ChannelLayouts, ReorderingPairsEqualLabelsInOrder) {
    // The 77 is a marker: it must survive both failed calls, which shows that failure leaves the
    // output alone.
    std::vector<std::uint64_t> indices{77};
    EXPECT_FALSE(RemapChannelOrdering(Layout({100, 101}), Layout({100, 102}), indices));
    EXPECT_FALSE(RemapChannelOrdering(Layout({100}), Layout({100, 101}), indices));
    EXPECT_EQ(indices, std::vector<std::uint64_t>{77});
    // The first 0 takes index 1, and the second has to go on to index 3 because 1 is taken.
    ASSERT_TRUE(RemapChannelOrdering(Layout({0, 101, 0, 100}), Layout({100, 0, 101, 0}), indices));
    EXPECT_EQ(indices, (std::vector<std::uint64_t>{1, 2, 3, 0}));
    // The target has no side pair and the source no other surrounds, so 109 and 110 may take the
    // places of 104 and 105.
    ASSERT_TRUE(RemapChannelOrdering(Layout({109, 110, 102}), Layout({102, 104, 105}), indices)) << "one pair";
    EXPECT_EQ(indices, (std::vector<std::uint64_t>{1, 2, 0}));
    // Here 109 may not stand in for 104, because the source has a 104 of its own.
    EXPECT_FALSE(RemapChannelOrdering(Layout({109, 104}), Layout({104, 105}), indices)) << "of two pairs";
}

TEST(ChannelLayouts, MissingLabelsComeFromTheDestinationUnlessTaken) {
    AudioChannelLayout layout = Layout({0, 100, 0, 0});
    // The first channel stays 0 because 100 is already in the layout, the third gets 102, and the
    // fourth has no counterpart in the shorter list.
    ReplaceDiscreteLabelsWithDestinationLayoutLabels(layout, Layout({100, 101, 102}));
    EXPECT_EQ(layout, Layout({0, 100, 102, 0}));
    EXPECT_TRUE(HasChannelLabeling(layout));
    EXPECT_FALSE(HasChannelLabeling(Layout({0, 0})));
}
