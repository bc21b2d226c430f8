/*
 * Builds channels from peaks of known height and width, edits or draws them, and compares widths,
 * ranges and pixels with numbers worked out by hand. MakeChannel and Widths turn values into peaks
 * and peaks into widths; Draw returns the maxima of the pixels and checks the minima along the
 * way.
 */
#include "vtbackend/AudioSourceSequence/peaks/PeakChannel.h"

#include <gmock/gmock.h>

#include <cmath>

using namespace vtb::pk;
using testing::ElementsAre;
using testing::IsEmpty;
using Range = vidavad::value_range<std::int64_t>;

namespace {

/// A peak of 128 samples for each value, from -value to value.
PeakChannel::Ptr MakeChannel(const std::vector<float>& inValues, std::int64_t inStart = 0) {
    const auto channel = CreatePeakChannels(1, inStart)[0];
    std::vector<float> samples;
    // Both signs in each block make the minimum the mirror of the maximum, on which Draw relies.
    for (const float value : inValues) {
        samples.insert(samples.end(), 64, value);
        samples.insert(samples.end(), 64, -value);
    }
    channel->AddAudioData(inStart, std::ssize(samples), samples.data());
    return channel;
}

/// The maxima.
std::vector<float> Draw(const PeakChannel& inChannel, double inStart, double inSamplesPerPixel, unsigned inCount,
                        std::int64_t inLoopLength = 0) {
    // A pixel left unwritten would keep -7 twice and fail the comparison of its pair.
    std::vector<float> pairs(2 * inCount, -7.0f), maxima;
    EXPECT_TRUE(
        inChannel.GetPeakData(inStart, inSamplesPerPixel, inCount, pairs.data(), 1.0f, inLoopLength > 0, inLoopLength));
    for (unsigned i = 0; i < inCount; ++i) {
        EXPECT_EQ(pairs[2 * i + 1], -pairs[2 * i]) << i;
        maxima.push_back(pairs[2 * i]);
    }
    return maxima;
}

std::vector<std::int64_t> Widths(const PeakChannel& inChannel) {
    std::vector<std::int64_t> widths;
    // The duration is an end offset, so as a length it is too long when the channel starts later
    // than 0; GetRange cuts it.
    const auto data = inChannel.GetRange(inChannel.GetStartOffset(), inChannel.GetDuration());
    for (auto peak = data->begin(); peak != data->end(); ++peak)
        widths.push_back(peak.GetEndOffset() - peak.GetStartOffset());
    return widths;
}

}  // namespace

TEST(PeakChannel, MeasuresAudioInBlocks) {
    PeakChannel channel;
    std::vector<float> samples(300, 0.5f);
    samples[10] = NAN;
    std::fill_n(samples.begin() + 128, 128, NAN);
    channel.AddAudioData(0, 300, samples.data());
    // Now the channel ends at 428. The next block starts one sample later, and the one from 400
    // would end at 528, so both are dropped.
    channel.AddAudioData(300, 128, samples.data());
    channel.AddAudioData(429, 128, samples.data());  // would leave a hole
    channel.AddAudioData(400, 128, samples.data());  // sticks out
    EXPECT_THAT(Widths(channel), ElementsAre(128, 128, 44, 128));
    const auto data = channel.GetRange(0, 256);
    EXPECT_EQ(*data->begin(), (PeakDatum{0.5f, 0.5f}));
    EXPECT_EQ(*(data->begin() + 1), PeakDatum());
}

TEST(PeakChannel, EditsTellWhichPeaksTheyCut) {
    const auto channel = MakeChannel({1, 2, 3, 4});
    EXPECT_THAT(channel->DeletePeak(150, 200), ElementsAre(Range(128, 184)));
    EXPECT_THAT(Widths(*channel), ElementsAre(128, 22, 34, 128));
    // Only 312 of the 512 samples are left, so position 312 already is the end.
    EXPECT_THAT(channel->DeletePeak(312, 1), IsEmpty());
    EXPECT_THAT(channel->DeletePeak(-1, 1), IsEmpty());

    const auto other = MakeChannel({8, 9}, 10);
    // The first peak is cut after 10 samples. The seams lie at 10 and 266, and the peaks beside
    // them make up the two ranges, which touch but do not overlap.
    EXPECT_THAT(channel->InsertPeak(other->GetRange(10, 256)), ElementsAre(Range(0, 138), Range(138, 384)));
    EXPECT_THAT(channel->InsertPeak({}), IsEmpty());
    EXPECT_THAT(Widths(*channel), ElementsAre(10, 128, 128, 118, 22, 34, 128));

    EXPECT_THAT(channel->ZeroPeak(-100, 110), ElementsAre(Range(0, 138)));
    EXPECT_THAT(channel->ZeroPeak(-100, 100), IsEmpty());
    EXPECT_THAT(Draw(*channel, 0, 1, 1), ElementsAre(0));

    // Silence stays exact wherever it is cut.
    PeakChannel silence;
    silence.AddSilentAudioData(0, 1'000'000);
    // The silence is cut at 5000, yet only the 100 samples put in are reported.
    EXPECT_THAT(silence.InsertPeak(MakeChannel({8}, 5000)->GetRange(5000, 100)), ElementsAre(Range(5000, 5100)));
}

TEST(PeakChannel, DrawsWhatAPixelShowsOfTheBeginning) {
    const auto channel = MakeChannel({1, 2, 3});
    // The third pixel, from -44 to 84, reaches into the first peak; the two before it end ahead of
    // the audio.
    EXPECT_THAT(Draw(*channel, -300, 128, 4), ElementsAre(0, 0, 1, 2));
    // The third pixel ends at 128, where the peak of 2 begins, and already shows it.
    EXPECT_THAT(Draw(*channel, -256, 128, 3), ElementsAre(0, 0, 2));
}

TEST(PeakChannel, GivesARangeWhereItLies) {
    const auto channel = MakeChannel({1, 2, 3}, 100);
    const auto range = channel->GetRange(150, 100);
    EXPECT_EQ(range->GetStartOffset(), 150);
    EXPECT_EQ(range->GetEndOffset(), 250);
    EXPECT_EQ(channel->GetRange(400, 1000)->GetEndOffset(), 484);
    EXPECT_TRUE(channel->GetRange(50, 100)->empty());
    EXPECT_EQ(channel->GetRange(50, 100)->GetStartOffset(), 50);
}

TEST(PeakChannel, DrawsPixelsAtAnyZoom) {
    const auto channel = MakeChannel({1, 2, 3, 4});
    // The first pixel uses up peak 1, and the next three show 2 as the peak that waits. The fourth
    // ends at 128, where that peak begins, and uses it up, so the fifth shows 3.
    EXPECT_THAT(Draw(*channel, 0, 32, 5), ElementsAre(1, 2, 2, 2, 3));
    EXPECT_THAT(Draw(*channel, 0, 200, 4), ElementsAre(2, 4, 0, 0));
    EXPECT_THAT(Draw(*channel, -200, 200, 3), ElementsAre(0, 2, 4));
    EXPECT_THAT(Draw(*channel, 10'000, 200, 2), ElementsAre(0, 0));
    EXPECT_THAT(Draw(*channel, 0, 1e30, 2), ElementsAre(4, 0));

    // 1024 is the start of a round. The fifth pixel, 400 to 500 within it, ends before the next
    // round, but peak 4 has been shown, so it gets 1.
    EXPECT_THAT(Draw(*channel, 1024, 100, 6, 512), ElementsAre(1, 2, 3, 4, 1, 1));
    EXPECT_THAT(Draw(*channel, -128, 100, 2, 512), ElementsAre(4, 1));
    EXPECT_THAT(Draw(*channel, 500, 1e12, 2, 512), ElementsAre(4, 4));
    std::vector<float> pairs(4, -7.0f);
    EXPECT_FALSE(channel->GetPeakData(0, 128, 2, pairs.data(), 1.0f, true, 0));
    EXPECT_THAT(pairs, testing::Each(0.0f));
}

/// Who moves a cursor draws the columns anew over which it went.
TEST(PeakChannel, DrawsAStripAsInTheWholePicture) {
    const auto channel = MakeChannel({9, 2, 7, 1, 5, 3, 8, 1, 6, 4});
    channel->ZeroPeak(300, 500);
    // No width below 128, for only from there on does drawing read the pixel before the strip
    // first.
    for (const double width : {128.0, 150.5, 256.0, 600.0, 2000.0})
        for (const std::int64_t loop : {0, 1280}) {
            for (const double start : {0.0, 128.0, 200.0, -500.0}) {
                const auto whole = Draw(*channel, start, width, 40, loop);
                for (unsigned i = 1; i < whole.size(); ++i)
                    EXPECT_THAT(Draw(*channel, start + i * width, width, 1, loop), ElementsAre(whole[i]))
                        << start << " + " << i << " * " << width << ", " << loop;
            }
        }
}

TEST(PeakChannel, DrawsSilenceAsLongAsItIs) {
    PeakChannel channel;
    const std::vector<float> loud(1280, 1.0f);
    channel.AddAudioData(0, 1280, loud.data());
    channel.AddSilentAudioData(1280, 48'000);
    channel.AddAudioData(49'280, 1280, loud.data());
    std::vector<float> pairs(2 * 110);
    channel.GetPeakData(0, 480, 105, pairs.data(), 1.0f, false, 0);
    for (int i = 0; i < 105; ++i) {
        // Pixel 2 ends at 1440 and still holds sound, 3 to 101 lie in the silence, and 102, from
        // 48960 to 49440, meets sound again.
        const bool isSilent = i * 480 >= 1280 && (i + 1) * 480 <= 49'280;
        EXPECT_EQ(pairs[2 * i], isSilent ? 0 : 1) << i;
    }
}
