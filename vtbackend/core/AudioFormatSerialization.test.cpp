/*
 * Tests that a format comes back unchanged from a property list that still holds a longer layout,
 * and that reading handles gaps and missing keys.
 */
#include "vtbackend/core/AudioFormatSerialization.h"

#include <gtest/gtest.h>

using namespace zodedezezuriz;
using vidavad::proplist::PropList;

TEST(AudioFormatSerialization, AFormatSurvivesItsList) {
    AudioFormat format = AudioFormat::CreateDefaultAudioFormat(6, 48000);
    format.SetSampleType(kAudioSampleType_Int24);
    PropList list;  // holds the format before
    // The layouts shrink from six channels to two to none in the same list, so the later passes
    // have to remove keys that the pass before wrote.
    for (const AudioChannelLayout& layout :
         {format.GetChannelLayout(), CreateStereoChannelLayout(), AudioChannelLayout()}) {
        format.SetChannelLayout(layout);
        vtb::AudioFormat_SerializeOut(format, list);
        // The 2 stands for the rate and the type; a channel key left behind would raise the count.
        EXPECT_EQ(list.GetKeys().size(), 2 + layout.size());
        AudioFormat read = AudioFormat::CreateDefaultAudioFormat(1, 1);
        ASSERT_TRUE(vtb::AudioFormat_SerializeIn(list, read));
        EXPECT_EQ(read.GetSampleRate(), 48000);
        EXPECT_EQ(read.GetSampleType(), kAudioSampleType_Int24);
        EXPECT_EQ(read.GetChannelLayout(), layout);
    }
}

TEST(AudioFormatSerialization, ChannelsEndAtAGapAndAnIncompleteFormatIsRefused) {
    AudioFormat format = AudioFormat::CreateDefaultAudioFormat(1, 44100);
    PropList list;
    list.SetValue("SampleRate", std::int32_t(96000));
    EXPECT_FALSE(vtb::AudioFormat_SerializeIn(list, format));
    // The list already holds a rate of 96000, but without a type none of it may reach the format.
    EXPECT_EQ(format.GetSampleRate(), 44100);
    list.SetValue("SampleType", std::uint32_t(20));
    for (const char* key : {"Channel_0", "Channel_1", "Channel_3"}) list.SetValue(key, std::uint32_t(100));
    EXPECT_TRUE(vtb::AudioFormat_SerializeIn(list, format));
    // Channel_2 is missing, so Channel_3 is not reached.
    EXPECT_EQ(format.GetChannelCount(), 2u);
}
