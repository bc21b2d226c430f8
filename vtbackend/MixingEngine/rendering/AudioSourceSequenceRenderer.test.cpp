/*
 * Checks that an offline renderer returns its document's own samples, whatever the block size,
 * start position, rack effect or spectral selection. Render pulls a range block by block into
 * plain vectors, and FindDifference compares them with what is read directly from the document.
 * One renderer lives through the whole test, so the effect and the selection have to reach a graph
 * that is already built.
 */
#include "vtbackend/MixingEngine/rendering/AudioSourceSequenceRenderer.h"

#include "support/Documents.h"
#include "support/TestFilter.h"
#include "vtbackend/MixingEngine/effects/AudioFilterComponentRack.h"

#include <gtest/gtest.h>

#include <cmath>

namespace vtb {
namespace {

using test::Channels;
using test::TestFilter;

constexpr float kInaudible = 1e-6f;  // what an edit in time and frequency rounds off

AudioSourceSequenceRenderer::Ptr CreateOfflineRenderer(const AudioSourceSequence::Ptr& inDocument) {
    return AudioSourceSequenceRenderer::Create(inDocument, inDocument->GetAudioFormat(), kRenderingContext_Offline);
}

Channels Render(AudioSourceSequenceRenderer& ioRenderer, std::int64_t inStart, std::int64_t inCount,
                std::int64_t inBlock) {
    Channels result(ioRenderer.GetSequence()->GetChannelCount());
    ioRenderer.Start(inStart, inStart + inCount, 0, static_cast<std::int32_t>(inBlock), true, false);
    for (std::int64_t done = 0; done < inCount;) {
        // The last block is cut to what is left: 20000 samples in blocks of 8192 come as 8192,
        // 8192 and 3616.
        const std::int64_t count = std::min(inBlock, inCount - done);
        float** channels = nullptr;
        EXPECT_TRUE(ioRenderer.GetAudioData(inStart + done, count, &channels, -1, false, false, false));
        for (std::size_t c = 0; c < result.size(); ++c)
            result[c].insert(result[c].end(), channels[c], channels[c] + count);
        done += count;
    }
    ioRenderer.Stop();
    return result;
}

/// The first sample that differs, -1 for none.
std::int64_t FindDifference(const Channels& inA, const Channels& inB, float inTolerance = 0.0f) {
    // Channels and lengths are taken from inA, so inB needs at least as many.
    for (std::size_t c = 0; c < inA.size(); ++c)
        for (std::size_t i = 0; i < inA[c].size(); ++i)
            if (!(std::fabs(inA[c][i] - inB[c][i]) <= inTolerance)) return static_cast<std::int64_t>(i);
    return -1;
}

class DocumentRendering : public ::testing::Test {
protected:
    static constexpr std::int64_t kLength = 20000;

    test::DocumentStore mStore;
    // Declared before the document, so the filter is there first and goes last.
    const TestFilter::Installation mInstallation{100};
    const AudioSourceSequence::Ptr mDocument =
        test::MakeDocument({test::MakeNoise(kLength, 1), test::MakeNoise(kLength, 2)});
};

TEST_F(DocumentRendering, GivesTheDocumentInBlocksOfAnySize) {
    const Channels whole = test::ReadAll(*mDocument);
    const auto renderer = CreateOfflineRenderer(mDocument);
    for (const bool hasEffect : {false, true}) {
        if (hasEffect) mDocument->GetAudioFilterComponentRack()->SetSlotEffect(3, TestFilter::kID, true, nullptr);
        for (const std::int64_t block : {1, 64, 1000, 8192})
            EXPECT_EQ(FindDifference(Render(*renderer, 0, kLength, block), whole), -1) << block << hasEffect;
        // A start in the middle, off any block boundary: the blocks begin at 7777, 8777 and 9777.
        EXPECT_EQ(FindDifference(Render(*renderer, 7777, 3000, 1000), test::Read(*mDocument, 7777, 3000)), -1);
    }
    mDocument->SetSpecEditRange(5000, 6000, 1000.0, 4000.0);
    // Here the sum of the selected part and the rest has to restore the whole, which rounding
    // allows only within the tolerance. The comparisons above are exact.
    EXPECT_EQ(FindDifference(Render(*renderer, 0, kLength, 1000), whole, kInaudible), -1);
}

}  // namespace
}  // namespace vtb
