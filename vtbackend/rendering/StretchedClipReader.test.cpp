#include "vtbackend/rendering/StretchedClipReader.h"

#include "support/Documents.h"
#include "vtbackend/multitrack/AudioSourceSequenceClip.h"

#include <gtest/gtest.h>

#include <cmath>

namespace vtb {
namespace {

constexpr std::int64_t kPiece = 4096;

test::Samples Read(StretchedClipReader& ioReader, std::int64_t inPosition, std::int64_t inCount) {
    test::Samples samples(static_cast<std::size_t>(inCount));
    float* const channel = samples.data();
    EXPECT_TRUE(ioReader.Read(inPosition, inCount, &channel, 1));
    return samples;
}

/// The pitch glides, so that no place is like another.
TEST(StretchedClipReader, HalvesAndPiecesReadBackwardsJoin) {
    test::DocumentStore store;
    test::Samples tone;
    for (int i = 0; i < 200000; ++i) tone.push_back(0.5f * static_cast<float>(std::sin(0.02 * i + 2e-8 * i * i)));
    const auto document = test::MakeDocument({tone});
    for (const double ratio : {0.9, 1.01, 1.5}) {
        SCOPED_TRACE(ratio);
        const auto length = static_cast<std::int64_t>(180000 * ratio), middle = length / 2 + 333;
        const auto makeClip = [&](std::int64_t inStart, std::int64_t inEnd) {
            const auto clip =
                AudioSourceSequenceClip::CreateClip(inStart, inEnd, inStart, document->GetAudioFormat(), document);
            clip->SetStretchParameters({.ratio = ratio, .mode = 1});
            return clip;
        };
        const auto whole = makeClip(0, length), half = makeClip(middle, length);
        StretchedClipReader forwards(*whole, kPiece), second(*half, kPiece), backwards(*whole, kPiece);
        const test::Samples expected = Read(forwards, 0, length);
        EXPECT_EQ(Read(second, 0, length - middle), test::Samples(expected.begin() + middle, expected.end()));
        for (std::int64_t end = length; end > kPiece; end -= kPiece)
            ASSERT_EQ(Read(backwards, end - kPiece, kPiece),
                      test::Samples(expected.begin() + end - kPiece, expected.begin() + end))
                << end;
    }
}

}  // namespace
}  // namespace vtb
