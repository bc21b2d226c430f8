#include "vtbackend/AsyncOperations/analysis/FrequencyAnalysisOperation.h"

#include "support/Documents.h"

#include <gtest/gtest.h>

#include <cmath>

using namespace vtb;

namespace {

test::Samples MakeTone(double inFrequency, float inPeak) {
    test::Samples samples(48000);
    for (std::size_t i = 0; i < samples.size(); ++i)
        samples[i] = inPeak * static_cast<float>(std::sin(2 * M_PI * inFrequency * static_cast<double>(i) / 48000));
    return samples;
}

AudioSourceChannelGroup GetChannels(const AudioSourceSequence::Ptr& inDocument,
                                    const std::vector<std::uint64_t>& inIndices) {
    AudioSourceChannelGroup group;
    inDocument->GetAudioSourceChannelGroup(inIndices, group);
    return group;
}

}  // namespace

TEST(FrequencyAnalysisOperation, FindsEachChannelsSpectrumAndTone) {
    test::DocumentStore store;
    constexpr double kBin = 48000.0 / 1024;
    const auto document = test::MakeDocument({MakeTone(20 * kBin, 0.5f), MakeTone(100, 1), MakeTone(60 * kBin, 0.25f)});
    const auto channels = GetChannels(document, {0, 2});
    const boost::intrusive_ptr<FrequencyAnalysisOperation> operation(
        new FrequencyAnalysisOperation(u"", u"", channels, 5000, 30000));
    operation->Initialize(kFFTSize_1024, kWindowType_Hann);
    operation->ProcessStart(true);
    EXPECT_EQ(operation->GetProgress(), 100.0f);

    dsp::FrequencyAnalysisWorker worker(1024, dsp::kFFTWindow_Hann, 48000);
    for (const auto& result : {operation->GetResultData(), DoLiveFrequencyAnalysis(channels, worker, 20000)}) {
        ASSERT_EQ(result->channels.size(), 2u);
        EXPECT_NEAR(result->channels[0]->overallFrequency, 20 * kBin, 0.5);
        EXPECT_NEAR(result->channels[0]->spectrum[20], 0.5f, 0.01f);
        EXPECT_NEAR(result->channels[2]->overallFrequency, 60 * kBin, 1.5);
        EXPECT_NEAR(result->channels[2]->spectrum[60], 0.25f, 0.01f);
        EXPECT_EQ(result->combined->overallFrequency, 0.0f);
        EXPECT_GT(result->combined->spectrum[20], result->combined->spectrum[40]);
    }
    // At the very start half of the window is silence.
    const auto atStart = DoLiveFrequencyAnalysis(channels, worker, 0);
    EXPECT_NEAR(atStart->channels[0]->spectrum[20], 0.25f, 0.02f);
    EXPECT_FALSE(DoLiveFrequencyAnalysis(AudioSourceChannelGroup(), worker, 0));
}

TEST(FrequencyAnalysisOperation, NamesNotes) {
    const struct {
        float frequency;
        const char16_t* text;
    } kCases[] = {{445.0f, u"A4 +19 cents"},
                  {440.0f, u"A4 +0 cents"},
                  {466.16f, u"A\u266F4 -0 cents"},
                  {8.0f, u"C-1 -37 cents"},
                  {1.9f, u"N/A"},
                  {0.0f, u"N/A"},
                  {-5.0f, u"N/A"}};
    for (const auto& [frequency, text] : kCases)
        EXPECT_EQ(ChannelFrequencyData::FreqToNote(frequency), text) << frequency;
}
