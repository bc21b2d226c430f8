/*
 * Two tones with clicks at known places go through scans and through a repair, and the outcome is
 * compared with those places or with the undamaged tones. The damage is in the second channel,
 * apart from one NaN that the repair test puts into the first. Each test reads the status right
 * after ProcessStart(true), so it relies on the run being over by then.
 */
#include "vtbackend/AsyncOperations/restoration/ClickPopScansOperation.h"

#include "support/Documents.h"
#include "vtbackend/layers/vtc/Components.h"

#include <gtest/gtest.h>

#include <cmath>
#include <limits>

using namespace vtb;
using test::Samples;
using Eliminator = boost::intrusive_ptr<vtc::components::ClickPopEliminator>;

namespace {

constexpr std::int64_t kLength = 100000;
constexpr std::int64_t kClicks[] = {20000, 45055, 81000};  // one across the end of a block

// A sine of amplitude 0.3 over noise scaled down to 0.002. The two channels get different periods,
// so a mix-up of channels would show.
Samples MakeTone(int inPeriod) {
    Samples samples = test::MakeNoise(kLength);
    for (std::int64_t i = 0; i < kLength; ++i) {
        float& sample = samples[static_cast<std::size_t>(i)];
        sample = 0.002f * sample + 0.3f * static_cast<float>(std::sin(2 * M_PI * static_cast<double>(i) / inPeriod));
    }
    return samples;
}

// A click is six samples of alternating sign. The first adds only 0.03 and the others 0.5, so a
// threshold of 0.1 lies between them.
test::Channels MakeDamagedAudio() {
    test::Channels channels{MakeTone(100), MakeTone(77)};
    for (const std::int64_t click : kClicks)
        for (std::int64_t i = 0; i < 6; ++i)
            channels[1][static_cast<std::size_t>(click + i)] +=
                (i % 2 ? -1.0f : 1.0f) * (click == kClicks[0] ? 0.03f : 0.5f);
    return channels;
}

AudioSourceChannelGroup GetAllChannels(const AudioSourceSequence::Ptr& inDocument) {
    AudioSourceChannelGroup group;
    inDocument->GetAudioSourceChannelGroup(std::vector<std::uint64_t>{0, 1}, group);
    return group;
}

}  // namespace

// The scan starts at sample 1000, yet positions are compared with kClicks as they stand: they
// count from the start of the document, not of the region.
TEST(ClickPopScans, FindClicksAndChangeNothing) {
    test::DocumentStore store;
    const auto document = test::MakeDocument(MakeDamagedAudio());
    for (const bool scansAllLevels : {true, false}) {
        const Eliminator eliminator = vtc::components::CreateClickPopEliminator();
        eliminator->SetThresholdLevel(0.1f);
        const boost::intrusive_ptr<ClickPopScansOperation> operation(new ClickPopScansOperation(
            eliminator, u"", u"", document, GetAllChannels(document), 1000, kLength - 1000, scansAllLevels));
        operation->ProcessStart(true);
        ASSERT_EQ(operation->GetOperationStatus(), AsyncOperation::Completed);
        EXPECT_EQ(operation->GetProgress(), 100.0f);
        EXPECT_EQ(operation->GetFinalLength(), 0);
        const auto& clicks = eliminator->GetClicks();
        // The threshold scan misses the faint click at 20000. The two it finds are therefore
        // compared from kClicks[1] on, at 45055 and 81000.
        ASSERT_EQ(clicks.size(), scansAllLevels ? 3u : 2u);
        for (std::size_t i = 0; i < clicks.size(); ++i) {
            EXPECT_EQ(clicks[i].channel, 1u);
            EXPECT_NEAR(static_cast<double>(clicks[i].position),
                        static_cast<double>(kClicks[i + (scansAllLevels ? 0 : 1)]), 3);
        }
    }
}

// The first progress signal already cancels. The limit of 20 percent leaves room for work under
// way, but fails if the scan runs on to its end.
TEST(ClickPopScans, EndSoonAfterTheyAreCancelled) {
    test::DocumentStore store;
    const auto document = test::MakeDocument(MakeDamagedAudio());
    const boost::intrusive_ptr<ClickPopScansOperation> operation(new ClickPopScansOperation(
        vtc::components::CreateClickPopEliminator(), u"", u"", document, GetAllChannels(document), 0, kLength, true));
    operation->ConnectToProgressChangedSignal([&](float, bool) { operation->Cancel(); });
    operation->ProcessStart(true);
    EXPECT_EQ(operation->GetOperationStatus(), AsyncOperation::Canceled);
    EXPECT_LT(operation->GetProgress(), 20.0f);
}

TEST(ClickPopScans, TheSameEffectMendsThem) {
    test::DocumentStore store;
    for (const float gain : {1.0f, 0.01f}) {  // a recording may be quiet
        test::Channels damaged = MakeDamagedAudio();
        // Sample 60025 is a quarter into a period of 100, where the sine peaks at 0.3. Putting 0
        // in place of the NaN would miss by far more than the 0.02 allowed, so the value has to be
        // rebuilt from its surroundings.
        damaged[0][60025] = std::numeric_limits<float>::quiet_NaN();
        for (test::Samples& channel : damaged)
            for (float& sample : channel) sample *= gain;
        const auto document = test::MakeDocument(damaged);
        const Eliminator eliminator = vtc::components::CreateClickPopEliminator();
        const boost::intrusive_ptr<AudioOfflineProcessRenderOperation> operation(new AudioOfflineProcessRenderOperation(
            eliminator, u"", u"", document, GetAllChannels(document), 0, kLength, false, {}));
        operation->ProcessStart(true);
        ASSERT_EQ(operation->GetOperationStatus(), AsyncOperation::Completed);
        ASSERT_EQ(operation->GetFinalLength(), kLength);
        AudioSelection selection;
        operation->GetAudioData(selection);
        document->ReplaceAudio(selection);
        const test::Channels mended = test::ReadAll(*document), clean{MakeTone(100), MakeTone(77)};
        // The tolerance shrinks with the gain, to 0.0002 at 0.01, so quiet audio is held to the
        // same relative accuracy. A NaN left over fails as well, since it is near to nothing.
        for (std::size_t c = 0; c < 2; ++c)
            for (std::size_t i = 0; i < clean[c].size(); ++i)
                ASSERT_NEAR(mended[c][i], gain * clean[c][i], 0.02f * gain) << gain << ": " << c << " " << i;
    }
}
