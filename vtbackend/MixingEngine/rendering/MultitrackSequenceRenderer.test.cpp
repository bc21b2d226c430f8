/*
 * Compares the renderer with a plain mixer on 100 random sessions. The seed decides the session,
 * the start and the block size, so a failure can be repeated from the seed in its message. Render
 * drives a run from Start to Stop around Pull, which collects stereo output block by block, and
 * ExpectSame compares that with the mixer's result.
 */
#include "vtbackend/MixingEngine/rendering/MultitrackSequenceRenderer.h"

#include "support/PlainMixer.h"
#include "support/RandomSession.h"

#include <gtest/gtest.h>

#include <cmath>

namespace vtb {
namespace {

using test::Channels;
using test::RandomSession;

constexpr float kTolerance = 1e-5f;

Channels Pull(MultitrackSequenceRenderer& ioRenderer, std::int64_t inStart, std::int64_t inCount,
              std::int64_t inBlock) {
    Channels result(2);
    for (std::int64_t done = 0; done < inCount; done += inBlock) {
        // The last block may be shorter: 2500 samples in blocks of 1000 end with one of 500.
        const std::int64_t count = std::min(inBlock, inCount - done);
        float** channels = nullptr;
        ioRenderer.GetAudioData(inStart + done, count, &channels, 1, false, false, false);
        // Copied at once, before the next call is made for the channel pointers.
        for (std::size_t c = 0; c < 2; ++c) result[c].insert(result[c].end(), channels[c], channels[c] + count);
    }
    return result;
}

Channels Render(MultitrackSequenceRenderer& ioRenderer, std::int64_t inStart, std::int64_t inCount,
                std::int64_t inBlock) {
    ioRenderer.Start(inStart, inStart + inCount, 0, static_cast<std::int32_t>(inBlock), true, false);
    const Channels result = Pull(ioRenderer, inStart, inCount, inBlock);
    ioRenderer.Stop();
    return result;
}

void ExpectSame(const Channels& inRendered, const Channels& inExpected, const std::string& inWhere) {
    for (std::size_t c = 0; c < inExpected.size(); ++c)
        for (std::size_t i = 0; i < inExpected[c].size(); ++i)
            ASSERT_NEAR(inRendered[c][i], inExpected[c][i], kTolerance * (1.0f + std::fabs(inExpected[c][i])))
                << inWhere << ", channel " << c << ", sample " << i;
}

class SessionRendering : public ::testing::Test {
protected:
    test::DocumentStore mStore;
    const test::TestFilter::Installation mInstallation{70};
};

TEST_F(SessionRendering, SoundsLikeAPlainMixer) {
    // HasFatalFailure ends the loop after the first bad seed, as the assertion in ExpectSame
    // cannot.
    for (unsigned seed = 1; seed <= 100 && !HasFatalFailure(); ++seed) {
        RandomSession session(seed);
        const auto renderer = MultitrackSequenceRenderer::Create(session.document, kRenderingContext_Offline);
        // Every third seed starts inside the session, the others at 0.
        const std::int64_t start = seed % 3 == 0 ? session.Pick(2000) : 0, count = RandomSession::kLength - start;
        // Even seeds take small blocks, odd ones larger. The added 1 rules out 0, with which Pull
        // would not advance.
        const std::int64_t block = 1 + session.Pick(seed % 2 == 0 ? 100 : 3000);
        ExpectSame(Render(*renderer, start, count, block), test::PlainMixer(*session.document, start, count).Mix(),
                   "seed " + std::to_string(seed) + ", block " + std::to_string(block));
    }
}

}  // namespace
}  // namespace vtb
