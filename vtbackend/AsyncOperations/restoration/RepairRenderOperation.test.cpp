#include "vtbackend/AsyncOperations/restoration/RepairRenderOperation.h"
#include "vtbackend/Spectral/BitMask.h"

#include "support/ExpectSame.h"
#include "support/OddBlocks.h"

#include <gtest/gtest.h>

#include <cmath>
#include <numbers>
#include <utility>

namespace vtb {
namespace {

using test::ExpectSame;
using test::Samples;

constexpr std::int64_t kLength = 48000;

Samples MakeChord() {
    Samples chord;
    for (std::int64_t i = 0; i < kLength; ++i) {
        const double time = 2.0 * std::numbers::pi * static_cast<double>(i) / 48000.0;
        chord.push_back(static_cast<float>(0.3 * std::sin(440.0 * time) + 0.2 * std::sin(3000.0 * time)));
    }
    return chord;
}

boost::intrusive_ptr<RepairRenderOperation> Create(const AudioSourceSequence::Ptr& inDocument, std::int64_t inStart,
                                                   std::int64_t inLength, double inLow = 0.0, double inHigh = 0.0) {
    AudioSourceChannelGroup channels;
    for (std::uint64_t i = 0; i < inDocument->GetChannelCount(); ++i)
        channels[i] = inDocument->GetAudioSourceChannel(i);
    return new RepairRenderOperation(u"", u"", inDocument, channels, inStart, inLength, 0, inLow, inHigh, nullptr);
}

void Repair(const AudioSourceSequence::Ptr& inDocument, RepairRenderOperation& ioOperation) {
    ioOperation.ProcessStart(true);
    ASSERT_EQ(ioOperation.GetOperationStatus(), AsyncOperation::Completed);
    AudioSelection selection;
    ioOperation.GetAudioData(selection);
    ASSERT_TRUE(inDocument->ReplaceAudio(selection));
}

TEST(Repair, AClickIsGoneWhereverItWas) {
    const test::OddBlocks blocks;
    test::DocumentStore store;
    const Samples chord = MakeChord();
    const struct {
        std::int64_t start, length, before, behind;  // half a transform, as far as there is audio
    } kRows[] = {{20000, 100, 32, 32}, {20000, 2000, 256, 256}, {1000, 20, 32, 32}, {kLength - 150, 140, 32, 10}};
    for (const auto& row : kRows) {
        SCOPED_TRACE(row.start);
        Samples clicked = chord;
        for (std::int64_t i = 0; i < row.length; ++i)
            clicked[static_cast<std::size_t>(row.start + i)] = i % 2 ? 1.0f : -1.0f;
        const auto document = test::MakeDocument({clicked, clicked});
        const auto operation = Create(document, row.start, row.length);
        Repair(document, *operation);
        EXPECT_EQ(operation->GetStart(), row.start - row.before);
        EXPECT_EQ(operation->GetLength(), row.length + row.before + row.behind);
        const bool hasAudioBehind = row.behind >= 32;
        ExpectSame(test::ReadAll(*document)[1], chord, hasAudioBehind ? 1e-4f : 0.2f);
    }
}

TEST(Repair, OnlyTheSelectedFrequenciesAreRepaired) {
    test::DocumentStore store;
    const Samples chord = MakeChord();
    for (const auto& [isInverse, rate] : {std::pair(false, 48000), {true, 48000}, {false, 24000}}) {
        SCOPED_TRACE(testing::Message() << isInverse << " at " << rate);
        const auto document = test::MakeDocument({chord});
        document->SetSampleRate(rate);  // with the tones
        const double low = 2000.0 * rate / 48000, high = 2 * low;
        document->SetSpecEditRange(20000, 2000, low, high);
        document->SetInverseFrequencies(isInverse);
        Repair(document, *Create(document, 20000, 2000, low, high));
        ExpectSame(test::ReadAll(*document)[0], chord, 0.02f);  // the tones go on, each once
    }
}

TEST(Repair, GoesByTheMaskAsItWasGiven) {
    test::DocumentStore store;
    test::Channels repaired[2];
    for (const bool isPaintedOn : {false, true}) {
        const auto document = test::MakeDocument({test::MakeNoise(kLength)});
        document->SetSpecEditRange(20000, 2000, 2000, 4000);
        const boost::intrusive_ptr<spectral::BitMask> mask(new spectral::BitMask(1, 1));
        *mask->GetMask() = 255;
        RepairRenderOperation* const operation =
            new RepairRenderOperation(u"", u"", document, {{0, document->GetAudioSourceChannel(std::uint64_t{0})}},
                                      20000, 2000, 0, 2000, 4000, mask);
        const AsyncOperation::Ptr keeps(operation);
        if (isPaintedOn) mask->Clear();
        Repair(document, *operation);
        repaired[isPaintedOn] = test::ReadAll(*document);
    }
    EXPECT_EQ(repaired[0], repaired[1]);
}

TEST(Repair, RefusesWhatIsTooLong) {
    test::DocumentStore store;
    const auto document = test::MakeDocument({MakeChord()});
    for (const std::int64_t length : {std::int64_t{0}, RepairRenderOperation::GetMaximumLength() + 1}) {
        const auto operation = Create(document, 0, length);
        operation->ProcessStart(true);
        EXPECT_EQ(operation->GetOperationStatus(), AsyncOperation::Failed);
        EXPECT_EQ(operation->GetOperationError().GetErrorCode(), 1);
        EXPECT_NE(operation->GetOperationError().GetErrorText().find(u"approximately 0.68 seconds (32768 samples)"),
                  vidavad::UTF16String::npos);
    }
}

}  // namespace
}  // namespace vtb
