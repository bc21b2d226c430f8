#include "support/Documents.h"

#include <gmock/gmock.h>

#include <cmath>

using namespace vtb;
using test::Channels;
using test::Samples;

namespace {

struct Recording {
    AudioSourceSequence::Ptr document;
    AudioSource::Ptr source;  // longer than what is recorded yet
    Channels audio;
};

Recording StartRecording(std::int64_t inStart) {
    Recording recording{test::MakeDocument({Samples(1000, 0.5f), Samples(1000, 0.5f)}),
                        nullptr,
                        {test::MakeNoise(5000, 1), test::MakeNoise(5000, 2)}};
    recording.source = AudioSource::Create(test::MakeAudioFile(recording.audio), 0);
    for (std::uint64_t i = 0; i < 2; ++i) {
        recording.document->GetAudioSourceChannel(i)->AddAudioSourceBlock(
            AudioSourceBlock::Create(inStart, inStart + 100, 0, AudioSource::Create(recording.source, i)), true);
    }
    return recording;
}

boost::shared_array<int> MakeMask(int inFirst, int inSecond) {
    const boost::shared_array<int> mask(new int[2]);
    mask[0] = inFirst;
    mask[1] = inSecond;
    return mask;
}

TEST(DocumentRecording, GrowsWithWhatArrives) {
    test::DocumentStore store;
    const Recording recording = StartRecording(800);
    std::vector<std::int64_t> heard;
    recording.document->ConnectAudioChanged([&](auto, auto inPosition, auto inRemoved, auto inInserted) {
        heard = {inPosition, inRemoved, inInserted};
    });
    recording.document->ConnectRecordingDataAdded([&](auto, auto inPosition, auto inCount) {
        heard.insert(heard.end(), {inPosition, inCount});
    });
    const auto extend = [&](std::int64_t inDone, std::int64_t inCount, std::int64_t inNewEnd) {
        const float* samples[] = {&recording.audio[0][static_cast<std::size_t>(inDone)], nullptr};
        return recording.document->ExtendBlocks(MakeMask(0, -1), 800, 800 + inDone, inCount, inNewEnd, samples);
    };

    EXPECT_TRUE(extend(100, 50, 0));  // over what was there
    EXPECT_THAT(heard, testing::ElementsAre(900, 50, 50, 900, 50));
    EXPECT_TRUE(extend(150, 480, 0));  // past the end, which nobody foresaw
    EXPECT_THAT(heard, testing::ElementsAre(0, 1000, 1430, 950, 480));
    EXPECT_TRUE(extend(630, 480, 3000));
    EXPECT_THAT(heard, testing::ElementsAre(0, 1430, 3000, 1430, 480));

    Samples expected(3000);
    std::fill_n(expected.begin(), 800, 0.5f);
    std::copy_n(recording.audio[0].begin(), 1110, expected.begin() + 800);
    EXPECT_EQ(test::ReadAll(*recording.document)[0], expected);
    const auto first = recording.document->GetAudioSourceChannel(std::uint64_t{0});
    const auto second = recording.document->GetAudioSourceChannel(std::uint64_t{1});
    EXPECT_EQ(first->GetPeakChannel()->GetDuration(), 3000);
    EXPECT_EQ(second->GetDuration(), 3000);
    EXPECT_TRUE(recording.document->Trim(1000));
}

TEST(DocumentRecording, PadsTheOtherChannelsWithOneSilence) {
    test::DocumentStore store;
    const Recording recording = StartRecording(1000);
    const auto other = recording.document->GetAudioSourceChannel(std::uint64_t{1});
    other->Trim(100);
    for (std::int64_t done = 100; done < 4900; done += 480) {
        const float* samples[] = {&recording.audio[0][static_cast<std::size_t>(done)], nullptr};
        ASSERT_TRUE(recording.document->ExtendBlocks(MakeMask(0, -1), 1000, 1000 + done, 480, 0, samples));
    }
    EXPECT_EQ(other->GetNumBlocks(), 2);
    Samples expected(1000, 0.5f);
    expected.resize(5900);
    EXPECT_EQ(test::ReadAll(*recording.document)[1], expected);
    EXPECT_TRUE(test::HasPeaksOf(*other, expected));
}

TEST(DocumentRecording, GrowsInAllChannelsOrInNone) {
    test::DocumentStore store;
    const Recording recording = StartRecording(800);
    ASSERT_TRUE(recording.document->GetAudioSourceChannel(std::uint64_t{1})->RemoveAudio(799, 801, false));
    const Channels before = test::ReadAll(*recording.document);
    const float* samples[] = {recording.audio[0].data(), recording.audio[1].data()};
    EXPECT_FALSE(recording.document->ExtendBlocks(MakeMask(0, 1), 800, 900, 480, 0, samples));  // none in the second
    EXPECT_EQ(test::ReadAll(*recording.document), before);
}

TEST(DocumentRecording, GoesOnWhenTheLayoutNamesFewerChannels) {
    test::DocumentStore store;
    const Recording recording = StartRecording(1000);
    recording.document->SetChannelLayout({zodedezezuriz::kAudioChannelLabel_Center});
    const float* const samples[] = {recording.audio[0].data() + 100};
    boost::shared_array<int> mask(new int[1]{0});
    EXPECT_TRUE(recording.document->ExtendBlocks(mask, 1000, 1100, 480, 0, samples));
    EXPECT_EQ(recording.document->GetAudioSourceChannel(std::uint64_t{1})->GetDuration(), 1580);
}

/// Crosses zero between inCrossing - 1 and inCrossing, and every 100 samples from there.
Samples MakeSquare(std::int64_t inCrossing) {
    Samples samples(2000);
    for (std::size_t i = 0; i < samples.size(); ++i)
        samples[i] = (static_cast<std::int64_t>(i) + 10000 - inCrossing) / 100 % 2 == 0 ? 0.5f : -0.5f;
    return samples;
}

TEST(DocumentZeroCrossings, MoveTheEdgesOfASelection) {
    test::DocumentStore store;
    struct Case {
        std::int64_t secondCrossing;  // the first channel's is at 500; 0: only one channel
        bool forward;
        int mode;
        std::int64_t start, end;
    };
    // Each starts from [460, 1040].
    for (const Case& c : {Case{502, true, 1, 501, 1040},
                          {502, true, 2, 460, 1101},
                          {502, true, 3, 501, 500},
                          {502, false, 2, 460, 1000},
                          {502, true, 7, 460, 1040}}) {
        SCOPED_TRACE(testing::Message() << "mode " << c.mode << (c.forward ? " forward" : " back"));
        const auto document = test::MakeDocument({MakeSquare(500), MakeSquare(c.secondCrossing)});
        AudioSourceChannelGroup group;
        document->GetAudioSourceChannelGroup(std::vector<std::uint64_t>{0, 1}, group);
        std::int64_t start = 460, end = 1040;
        EXPECT_TRUE(document->FindZeroCrossingAdjust(c.forward, c.mode, start, end, group));
        EXPECT_EQ(start, c.start);
        EXPECT_EQ(end, c.end);
    }
}

TEST(DocumentZeroCrossings, AreFoundWhereTonesOfDifferentPitchMeet) {
    test::DocumentStore store;
    Channels tones(2);
    for (int i = 0; i < 48000; ++i) {
        tones[0].push_back(std::sin(static_cast<float>(2 * M_PI * 200 / 48000 * (i + 0.5))));  // crosses every 120
        tones[1].push_back(std::sin(static_cast<float>(2 * M_PI * 400 / 48000 * (i + 0.5))));  // and every 60
    }
    const auto document = test::MakeDocument(tones);
    const AudioSourceChannelGroup channels(document->ChannelBegin(), document->ChannelEnd());
    for (const auto& [forward, found] : {std::pair{true, 1080}, {false, 960}}) {
        std::int64_t start = 1010, end = 2000;
        document->FindZeroCrossingAdjust(forward, 1, start, end, channels);
        EXPECT_NEAR(static_cast<double>(start), found, 1.0);
    }
}

TEST(DocumentZeroCrossings, LeaveAnEdgeWhereOneChannelNeverCrosses) {
    test::DocumentStore store;
    Samples wave;
    for (int i = 0; i < 10; ++i) wave.insert(wave.end(), 1000, i % 2 ? 0.5f : -0.5f);
    const auto document = test::MakeDocument({Samples(wave.size(), 0.01f), wave});  // an input with an offset
    const AudioSourceChannelGroup channels(document->ChannelBegin(), document->ChannelEnd());
    for (const bool forward : {true, false}) {
        for (const int mode : {1, 2}) {
            std::int64_t start = 4500, end = 5500;
            document->FindZeroCrossingAdjust(forward, mode, start, end, channels);
            EXPECT_EQ(start, 4500) << mode;
            EXPECT_EQ(end, 5500) << mode;
        }
    }
}

TEST(DocumentZeroCrossings, LeaveAnEdgeWhoseChannelsMeetFarAway) {
    test::DocumentStore store;
    Channels waves(2);
    for (int i = 0; i < 1'200'000; ++i) {
        waves[0].push_back(i / 100 % 2 ? 0.5f : -0.5f);
        waves[1].push_back((i < 1'000'000 ? i + 50 : i) / 100 % 2 ? 0.5f : -0.5f);
    }
    const auto document = test::MakeDocument(waves);
    const AudioSourceChannelGroup channels(document->ChannelBegin(), document->ChannelEnd());
    std::int64_t start = 4500, end = 5500;
    document->FindZeroCrossingAdjust(true, 1, start, end, channels);
    EXPECT_EQ(start, 4500);
}

}  // namespace
