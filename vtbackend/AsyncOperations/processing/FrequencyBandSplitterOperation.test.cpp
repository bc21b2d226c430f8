#include "vtbackend/AsyncOperations/processing/FrequencyBandSplitterOperation.h"

#include "support/Documents.h"
#include "support/FullDisk.h"
#include "support/TestFilter.h"
#include "vtbackend/layers/vtc/Components.h"
#include "vtbackend/layers/vtc/OfflineBlockEffect.h"

#include <gtest/gtest.h>

namespace vtb {
namespace {

using test::Samples;

class BandSplitting : public ::testing::Test {
protected:
    using Operation = boost::intrusive_ptr<FrequencyBandSplitterOperation>;

    Operation Create(const boost::intrusive_ptr<lumaudiofilterhost::AudioFilter>& inEffect, std::int64_t inStart,
                     std::int64_t inLength) const {
        AudioSourceChannelGroup channels;
        mDocument->GetAudioSourceChannelGroup(std::vector<std::uint64_t>{0, 1}, channels);
        return new FrequencyBandSplitterOperation(inEffect, u"", u"", mDocument, channels, inStart, inLength, false);
    }

    test::DocumentStore mStore;
    const AudioSourceSequence::Ptr mDocument =
        test::MakeDocument({test::MakeNoise(30000, 1), test::MakeNoise(30000, 2)});
};

TEST_F(BandSplitting, TheBandsAddUpToTheRegion) {
    for (const std::vector<double>& edges : {std::vector<double>{}, {1000.0}, {5000.0, 200.0, 1000.0}}) {
        for (const std::int64_t length : {700, 20000}) {
            SCOPED_TRACE(testing::Message() << edges.size() << " edges, " << length);
            const Operation operation = Create(vtc::components::CreateFrequencyBandSplitter(edges), 3000, length);
            operation->ProcessStart(true);
            ASSERT_EQ(operation->GetOperationStatus(), AsyncOperation::Completed);
            ASSERT_EQ(operation->GetBandNames().size(), edges.size() + 1);
            Samples sum(static_cast<std::size_t>(length));
            AudioSelection selection;
            for (std::size_t band = 0; band <= edges.size(); ++band) {
                operation->GetBandData(static_cast<std::int64_t>(band), selection);
                const auto document =
                    AudioSourceSequence::Create(u"", selection, zodedezezuriz::kAudioSampleType_Float32);
                const Samples samples = test::ReadAll(*document)[1];
                ASSERT_EQ(samples.size(), sum.size());
                EXPECT_TRUE(test::HasPeaksOf(*document->GetAudioSourceChannel(std::uint64_t{1}), samples));
                for (std::size_t i = 0; i < sum.size(); ++i) sum[i] += samples[i];
            }
            selection.clear();
            operation->GetBandData(static_cast<std::int64_t>(edges.size()) + 1, selection);
            EXPECT_TRUE(selection.empty());
            const Samples region = test::Read(*mDocument, 3000, length)[1];
            for (std::size_t i = 0; i < sum.size(); ++i) ASSERT_NEAR(sum[i], region[i], 1e-5f) << i;
        }
    }
}

TEST_F(BandSplitting, ACancelPadsAFullDiskFailsAndOtherEffectsHaveNoBands) {
    const Operation cancelled = Create(vtc::components::CreateFrequencyBandSplitter({1000.0}), 0, 20000);
    cancelled->ConnectToProgressChangedSignal([&](float, bool) { cancelled->Cancel(); });
    cancelled->ProcessStart(true);
    EXPECT_EQ(cancelled->GetOperationStatus(), AsyncOperation::Canceled);
    EXPECT_EQ(cancelled->GetFinalLength(), 2 * 20000);

    const Operation failing = Create(vtc::components::CreateFrequencyBandSplitter({1000.0}), 0, 20000);
    {
        const test::FullDisk disk(0);
        failing->ProcessStart(true);
    }
    EXPECT_EQ(failing->GetOperationStatus(), AsyncOperation::Failed);

    const Operation other = Create(new vtc::OfflineBlockEffect(new test::TestFilter), 0, 20000);
    other->ProcessStart(true);
    EXPECT_EQ(other->GetOperationStatus(), AsyncOperation::Completed);
    EXPECT_TRUE(other->GetBandNames().empty());
}

}  // namespace
}  // namespace vtb
