/*
 * Checks the multitrack analysis against independent references. One test compares its statistics
 * with those of a separately mixed document, run through the waveform analysis. The others cover
 * automation modes, a session that grows before the start, and a factory that yields no renderer.
 * They run the operation directly and read the results from the analyzer they passed in, not from
 * the operation.
 */
#include "vtbackend/AsyncOperations/analysis/AnalyzeMultitrackSequenceOperation.h"
#include "vtbackend/AsyncOperations/analysis/AnalyzeAudioSourceSequenceOperation.h"
#include "vtbackend/AsyncOperations/analysis/AudioStatisticsAnalyzer.h"

#include "support/OddBlocks.h"
#include "support/PlainMixer.h"
#include "support/RandomSession.h"
#include "vtbackend/MixingEngine/automation/AudioParameterList.h"
#include "vtbackend/MixingEngine/components/AudioFaderComponent.h"
#include "vtbackend/multitrack/AudioTrackGroup.h"
#include "vtbackend/multitrack/MasterTrack.h"
#include "vtbackend/rendering/MultitrackSequenceRenderer.h"

#include <gtest/gtest.h>

using namespace vtb;

namespace {

using AnalyzerPtr = boost::intrusive_ptr<AudioStatisticsAnalyzer>;

// The status is checked right after ProcessStart, so the run has to be finished when that call
// returns. The analyzer must be the one given to the operation, since the results are read from
// it.
dsp::StatisticResultData Measure(const AsyncOperation::Ptr& inOperation, const AnalyzerPtr& inAnalyzer) {
    inOperation->ProcessStart(true);
    EXPECT_EQ(inOperation->GetOperationStatus(), AsyncOperation::Completed);
    EXPECT_EQ(inOperation->GetProgress(), 100.0f);
    return inAnalyzer->GetStatisticResultData();
}

}  // namespace

// Effects with latency, and a second pass that must not begin with what the first one left in them.
TEST(AnalyzeSession, FindsWhatIsInItsMixdown) {
    test::DocumentStore store;
    const test::TestFilter::Installation installation{70};
    const test::OddBlocks blocks;  // renderers give less at once than the analyzer wants
    for (unsigned seed = 1; seed <= 12; ++seed) {
        test::RandomSession session(seed);
        constexpr std::int64_t kStart = 500, kLength = test::RandomSession::kLength - kStart;
        // The mixdown covers just the region, so its frame 0 is frame 500 of the session. That is
        // why it can be analysed as a whole document below.
        const auto mixdown = test::MakeDocument(test::PlainMixer(*session.document, kStart, kLength).Mix());
        for (const bool removesDC : {false, true}) {
            // Both analyzers get the same settings, so a difference in the results comes from the
            // audio they were fed.
            const AnalyzerPtr ofSession(new AudioStatisticsAnalyzer(10, true, removesDC, true, false));
            const AnalyzerPtr ofMixdown(new AudioStatisticsAnalyzer(10, true, removesDC, true, false));
            const auto found = Measure(
                new AnalyzeMultitrackSequenceOperation(u"", u"", session.document, {}, ofSession, kStart, kLength),
                ofSession);
            const auto expected =
                Measure(new AnalyzeAudioSourceSequenceOperation(u"", u"", mixdown, {}, ofMixdown), ofMixdown);
            // Stops the test here on a mismatch, before the loop looks up channels by key.
            ASSERT_EQ(found.channels.size(), expected.channels.size());
            for (const auto& [channel, data] : expected.channels) {
                const dsp::StatData& other = found.channels.at(channel);
                // Frame counts must agree exactly, while levels may differ within a small
                // tolerance because the two mixes are computed separately.
                EXPECT_EQ(other.frames, data.frames);
                EXPECT_NEAR(other.peak, data.peak, 1e-4) << "seed " << seed;
                EXPECT_NEAR(other.averageRMS, data.averageRMS, 1e-4) << "seed " << seed;
                EXPECT_NEAR(other.dcOffset, data.dcOffset, 1e-4) << "seed " << seed;
            }
            EXPECT_NEAR(found.loudness, expected.loudness, 0.01f) << "seed " << seed;
        }
    }
}

TEST(AnalyzeSession, HearsTheAutomationWhateverTheModeIsAndWritesNone) {
    test::DocumentStore store;
    const test::RandomSession session(1);
    const AudioTrack::Ptr master = session.document->GetAudioTrackGroup()->GetMasterTrack();
    const auto volume = master->GetFaderComp()->GetAudioParameterList()->GetKeyframeContainer(0);
    // A ramp from 0.3 to 0.6 over the session, which makes the level depend on the automation
    // being followed. Halfway it is 0.3 + 0.3 / 2 = 0.45, the value checked below.
    volume->InsertKeyframe(0, 0.3f, false, true);
    volume->InsertKeyframe(test::RandomSession::kLength, 0.6f, false, true);
    const auto measure = [&](AutomationMode inMode) {
        // Set before the operation is built, because its constructor already makes the renderer.
        master->SetAutomationMode(inMode);
        const AnalyzerPtr analyzer(new AudioStatisticsAnalyzer(10, true, false, false, false));
        return Measure(new AnalyzeMultitrackSequenceOperation(u"", u"", session.document, {}, analyzer), analyzer)
            .channels.at(0)
            .averageRMS;
    };
    const auto read = measure(kAutomationMode_Read);
    for (const AutomationMode mode : {kAutomationMode_Write, kAutomationMode_Latch, kAutomationMode_Touch}) {
        // Exact equality is intended: the same document is rendered again and just the mode
        // differs.
        EXPECT_EQ(measure(mode), read) << mode;
        // Checked after each run, since a recording pass over the curve could move its midpoint.
        EXPECT_NEAR(volume->GetValue(test::RandomSession::kLength / 2), 0.45f, 1e-6f) << mode;
    }
}

// The session grows while the operation waits in its queue.
TEST(AnalyzeSession, AllOfASessionIsWhatItHoldsAtTheStart) {
    test::DocumentStore store;
    const test::TestFilter::Installation installation{70};
    test::RandomSession session(1);
    const AnalyzerPtr analyzer(new AudioStatisticsAnalyzer(10, true, false, false, false));
    // Built before the session grows, so the duration it read at construction is 1000 frames
    // short.
    const boost::intrusive_ptr<AnalyzeMultitrackSequenceOperation> operation(
        new AnalyzeMultitrackSequenceOperation(u"", u"", session.document, {}, analyzer));
    const std::int64_t length = session.document->GetDuration() + 1000;
    session.document->SetDuration(length, true);
    // Passes because TakeSnapshot asks the document for its length again.
    EXPECT_EQ(Measure(operation, analyzer).channels.at(0).frames, length);
}

TEST(AnalyzeSession, EndsAtOnceWithoutARendererAndLetsGoOfWhoShouldMakeIt) {
    // Its lifetime shows whether the factory still exists: after the move below, the lambda's
    // capture is the sole owner.
    auto document = std::make_shared<int>();
    const std::weak_ptr<int> life = document;
    const AnalyzerPtr analyzer(new AudioStatisticsAnalyzer(10, true, false, false, false));
    const AsyncOperation::Ptr operation(new AnalyzeMultitrackSequenceOperation(
        u"", u"", [document = std::move(document)] { return AnalyzeMultitrackSequenceOperation::RendererPtr(); }, {},
        {}, analyzer, 0, 1000));
    operation->ProcessStart(true);
    EXPECT_EQ(operation->GetOperationStatus(), AsyncOperation::Completed);
    // Process returned before the base class did any work, so the progress never moved although
    // the status is Completed.
    EXPECT_EQ(operation->GetProgress(), 0.0f);
    // The operation itself is still alive here, so it was the end of the run that released the
    // factory, not the destructor.
    EXPECT_TRUE(life.expired());
}
