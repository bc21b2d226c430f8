#include "vtbackend/AsyncOperations/analysis/AnalyzeAudioSourceSequenceOperation.h"
#include "vtbackend/AsyncOperations/analysis/AudioStatisticsAnalyzer.h"
#include "vtbackend/AsyncOperations/analysis/RMSCurveAnalyzer.h"

#include "support/Documents.h"
#include "vtbackend/core/PropertyList.h"

#include <gtest/gtest.h>

#include <cmath>
#include <functional>
#include <string>

using namespace vtb;
using test::Channels;
using test::Samples;

namespace {

/// Writes down how it is called.
class RecordingAnalyzer : public AudioAnalyzer {
public:
    explicit RecordingAnalyzer(int inPasses) : mPasses(inPasses) {}

    void InitIteration(int inPass) override { calls += "init" + std::to_string(inPass) + " "; }
    bool Analyze(std::int64_t inPosition, dsp::AudioBuffer& ioChunk) override {
        calls += std::to_string(inPosition) + "+" + std::to_string(ioChunk.GetFrameCount()) + " ";
        if (onAnalyze) onAnalyze();
        return true;
    }
    void FinalizeIteration(int inPass) override { calls += "end" + std::to_string(inPass) + " "; }
    void Finalize() override { calls += "done"; }
    int GetNumIterations() const override { return mPasses; }

    std::string calls;
    std::function<void()> onAnalyze;

private:
    const int mPasses;
};

using OperationPtr = boost::intrusive_ptr<AnalyzeAudioSourceSequenceOperation>;

Samples MakeSine(float inPeak, float inOffset, std::size_t inFrames) {
    Samples samples(inFrames);
    for (std::size_t i = 0; i < inFrames; ++i)
        samples[i] = inPeak * std::sin(2 * static_cast<float>(M_PI) * static_cast<float>(i % 48) / 48) + inOffset;
    return samples;
}

}  // namespace

TEST(AnalyzeAudioSequence, TakesTheAnalyzerThroughItsPasses) {
    test::DocumentStore store;
    const auto document = test::MakeDocument({test::MakeNoise(30000)});
    const struct {
        int passes;
        std::int64_t length;
        bool cancels;
        const char* calls;
        float progress;
    } kCases[] = {
        {1, 10000, false, "init0 100+8192 8292+1808 end0 done", 100.0f},
        {2, 9000, false, "init0 100+8192 8292+808 end0 init1 100+8192 8292+808 end1 done", 100.0f},
        {1, 0, false, "init0 end0 done", 100.0f},
        {2, 10000, true, "init0 100+8192 end0 init1 end1 done", 40.96f},
    };
    for (const auto& test : kCases) {
        const boost::intrusive_ptr<RecordingAnalyzer> analyzer(new RecordingAnalyzer(test.passes));
        const OperationPtr operation(
            new AnalyzeAudioSourceSequenceOperation(u"", u"", document, {0}, analyzer, 100, test.length));
        if (test.cancels) analyzer->onAnalyze = [&] { operation->Cancel(); };
        operation->ProcessStart(true);
        EXPECT_EQ(analyzer->calls, test.calls);
        EXPECT_NEAR(operation->GetProgress(), test.progress, 0.01f);
    }
}

TEST(AnalyzeAudioSequence, MeasuresTheChannelsThatWereChosen) {
    test::DocumentStore store;
    const auto document = test::MakeDocument({MakeSine(0.1f, 0, 96000), MakeSine(0.5f, 0.25f, 96000)});
    for (const bool removesDC : {false, true}) {
        const boost::intrusive_ptr<AudioStatisticsAnalyzer> analyzer(
            new AudioStatisticsAnalyzer(50, false, removesDC, true, false));
        analyzer->SetChannelLayout(zodedezezuriz::CreateMonoChannelLayout());
        const OperationPtr operation(new AnalyzeAudioSourceSequenceOperation(u"", u"", document, {1}, analyzer));
        operation->ProcessStart(true);
        const auto results = analyzer->GetStatisticResultData();
        ASSERT_EQ(results.channels.size(), 1u);
        const dsp::StatData& data = results.channels.at(1);
        EXPECT_EQ(data.frames, 96000);
        EXPECT_NEAR(data.dcOffset, 0.25, 1e-6);
        EXPECT_NEAR(data.maximum, removesDC ? 0.5 : 0.75, 1e-6);
        EXPECT_NEAR(data.averageRMS, removesDC ? 0.5 : std::sqrt(0.25 + 2 * 0.0625), 1e-6);
        EXPECT_TRUE(results.loudnessValid);
        EXPECT_NEAR(results.loudness, -9.03, 0.1);  // 3.01 below a full-scale square wave's, and 6.02 for the half
    }
}

TEST(AnalyzeAudioSequence, AllOfADocumentIsWhatItHoldsAtTheStart) {
    test::DocumentStore store;
    const auto document = test::MakeDocument({MakeSine(0.5f, 0, 20000)});
    const boost::intrusive_ptr<AudioStatisticsAnalyzer> analyzer(
        new AudioStatisticsAnalyzer(50, false, false, false, false));
    const OperationPtr whole(new AnalyzeAudioSourceSequenceOperation(u"", u"", document, {}, analyzer));
    const OperationPtr end(new AnalyzeAudioSourceSequenceOperation(u"", u"", document, {}, analyzer, 1000, 19000));
    ASSERT_TRUE(document->RemoveAudio(0, 15000, true));  // while they wait in their queue
    for (const auto& [operation, frames] : {std::pair(whole, 5000), std::pair(end, 4000)}) {
        operation->ProcessStart(true);
        EXPECT_EQ(analyzer->GetStatisticResultData().channels.at(0).frames, frames);
        EXPECT_EQ(operation->GetLength(), frames);
    }
}

TEST(AnalyzeAudioSequence, AChannelThatWasTakenOutIsSilent) {
    test::DocumentStore store;
    const auto document = test::MakeDocument(Channels(3, MakeSine(0.5f, 0, 48000)));
    ASSERT_TRUE(document->RemoveAudioSourceChannel(1));
    const boost::intrusive_ptr<AudioStatisticsAnalyzer> analyzer(
        new AudioStatisticsAnalyzer(50, false, false, true, false));
    const OperationPtr operation(new AnalyzeAudioSourceSequenceOperation(u"", u"", document, {}, analyzer));
    operation->ProcessStart(true);
    const auto results = analyzer->GetStatisticResultData();
    ASSERT_EQ(results.channels.size(), 3u);
    for (const std::uint64_t channel : {0, 1, 2})
        EXPECT_NEAR(results.channels.at(channel).maximum, channel == 1 ? 0.0 : 0.5, 1e-6) << channel;
}

TEST(AnalyzeAudioSequence, CollectsACurveThatCanBeStored) {
    test::DocumentStore store;
    const auto document = test::MakeDocument({MakeSine(0.2f, 0, 100000), MakeSine(0.4f, 0, 100000)});
    const boost::intrusive_ptr<RMSCurveAnalyzer> analyzer(new RMSCurveAnalyzer);
    const OperationPtr operation(
        new AnalyzeAudioSourceSequenceOperation(u"", u"", document, {0, 1}, analyzer, 96000, 1160));
    operation->ProcessStart(true);

    class Properties : public PropertyList {
        void NotifyPropertyChanged(const Key&, const Paths&) override {}
    };
    const boost::intrusive_ptr<PropertyList> properties(new Properties);
    const auto key = vidavad::utility::ImmutableString::CreateStatic("Curve");
    const RMSCurve curve = analyzer->GetRMSCurve();
    curve.Serialize(key, properties);
    bool isThere = false;
    vidavad::proplist::PropList list = properties->GetProperty(key, isThere);
    std::vector<float> values;
    ASSERT_TRUE(list.GetValue("RMS.Data", values));
    ASSERT_EQ(values.size(), 3u);
    for (std::size_t i = 0; i < 3; ++i)  // sums of the channels' mean; the last step holds no whole periods
        EXPECT_NEAR(values[i], 0.3 / std::sqrt(2.0) * static_cast<double>(i + 1), i < 2 ? 1e-5 : 5e-3);
    boost::rational<std::int64_t> ratio;
    EXPECT_TRUE(vidavad::proplist::utils::ReadRatio64(list, "RMS.StartTime", ratio));
    EXPECT_EQ(ratio, 2);
    EXPECT_TRUE(vidavad::proplist::utils::ReadRatio64(list, "RMS.Duration", ratio));
    EXPECT_EQ(ratio, boost::rational<std::int64_t>(29, 1200));

    RMSCurve read;
    EXPECT_TRUE(read.Deserialize(key, properties));
    EXPECT_EQ(read.Back(), curve.Back());
    list.SetValue("RMS.Duration::denominator", std::int64_t{0});
    properties->SetProperty(key, list);
    EXPECT_FALSE(read.Deserialize(key, properties));
    EXPECT_EQ(read.Back(), curve.Back());
    RMSCurve::RemoveRMSCurveProperties(key, properties);
    EXPECT_FALSE(read.Deserialize(key, properties));
}
