/*
 * Renders pastes into small mono documents made of noise or a tone and checks the samples that
 * come back. The fixture holds the document and the copied audio; Create makes an operation from
 * them and Run carries it out and reads back its first channel. The expected samples come from
 * plain arithmetic on the same arrays, or from properties that the result must have, such as no
 * jumps at the joins or an unchanged rest outside the band. Tests that need other audio put it
 * into the fixture's members before they call Create.
 */
#include "vtbackend/AsyncOperations/processing/MixPasteRenderOperation.h"

#include "support/Documents.h"
#include "support/OddBlocks.h"
#include "vtbackend/Spectral/BitMask.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <numbers>

namespace vtb {
namespace {

using test::Channels;
using test::Samples;

// The regions must lie within the document, since the tests read the noise at kStart + i. The
// longest one, 3 * 2100 + 77 = 6377 frames, ends at 7877.
constexpr std::int64_t kLength = 12000, kStart = 1500;
constexpr int kRate = 48000;  // of test::MakeDocument

class MixPaste : public ::testing::Test {
protected:
    // Picks the channel with index 0, the only one that these documents have.
    static AudioSourceChannelGroup GetChannels(const AudioSourceSequence::Ptr& inDocument) {
        AudioSourceChannelGroup channels;
        inDocument->GetAudioSourceChannelGroup(std::vector<std::uint64_t>{0}, channels);
        return channels;
    }

    // The copied length is taken from mCopied at the time of the call, so mCopied has to be
    // replaced before and not after.
    boost::intrusive_ptr<MixPasteRenderOperation> Create(std::int64_t inStart, std::int64_t inDestination,
                                                         const MixPasteSettings& inSettings) const {
        const boost::intrusive_ptr<MixPasteRenderOperation> operation(new MixPasteRenderOperation(
            u"", u"", mDocument, GetChannels(mDocument), inStart, inDestination, mCopied->GetDuration(), inSettings));
        operation->SetCopiedAudio(mCopied);
        return operation;
    }

    // An operation that wrote nothing gives an empty selection and so an empty result, which then
    // fails the size checks of the callers.
    static Samples Run(MixPasteRenderOperation& ioOperation) {
        ioOperation.ProcessStart(true);
        EXPECT_EQ(ioOperation.GetOperationStatus(), AsyncOperation::Completed);
        AudioSelection selection;
        ioOperation.GetAudioData(selection);
        if (selection.empty()) return {};
        return test::ReadAll(*AudioSourceSequence::Create(u"", selection, zodedezezuriz::kAudioSampleType_Float32))[0];
    }

    // The sizes are compared first, since the loop indexes both arrays. ASSERT leaves only this
    // function; the calling test goes on.
    static void ExpectNear(const Samples& inSamples, const Samples& inExpected) {
        ASSERT_EQ(inSamples.size(), inExpected.size());
        for (std::size_t i = 0; i < inSamples.size(); ++i) ASSERT_NEAR(inSamples[i], inExpected[i], 1e-5f) << i;
    }

    // Members are built in this order: the noise must be there before the documents that are made
    // from it.
    const test::OddBlocks mBlocks;
    test::DocumentStore mStore;
    const Samples mNoise = test::MakeNoise(kLength, 1), mCopiedNoise = test::MakeNoise(2100, 2);
    AudioSourceSequence::Ptr mDocument = test::MakeDocument({mNoise});
    AudioSourceSequence::Ptr mCopied = test::MakeDocument({mCopiedNoise});
};

/// The rising half of a cosine fade.
float GetGain(std::int64_t inPosition, std::int64_t inLength) {
    // Clamped, so that a caller may ask for positions outside the fade: 0 before it and 1 behind
    // it. With a length of 480, position 0 gives 0 and 479 gives 1. The length must be at least 2,
    // or the division is by 0.
    const double part = std::clamp(static_cast<double>(inPosition) / static_cast<double>(inLength - 1), 0.0, 1.0);
    return static_cast<float>(0.5 - 0.5 * std::cos(std::numbers::pi * part));
}

// Covers mixing, replacing and modulating; insertion has its own test. The destinations are 0, the
// length of one copy, less than a copy (1600) and more than three copies (6377).
TEST_F(MixPaste, GivesWhatPlainArraysGive) {
    const auto copied = static_cast<std::int64_t>(mCopiedNoise.size());
    for (const std::int32_t mode : {1, 2, 3}) {
        for (const std::int64_t destination : {std::int64_t{0}, copied, copied - 500, 3 * copied + 77}) {
            for (const int repeats : {1, 3}) {
                for (const double existingVolume : {1.0, 0.5}) {
                    for (const double milliseconds : {0.0, 10.0, 1000.0}) {
                        SCOPED_TRACE(testing::Message() << "mode " << mode << " into " << destination << ", " << repeats
                                                        << " times, " << existingVolume << ", " << milliseconds);
                        // Without repeat the count is set to 5, which shows that it is then
                        // ignored. Mixing is tested with the copied audio inverted, hence the
                        // minus sign below.
                        MixPasteSettings settings{.copiedVolume = 0.75,
                                                  .existingVolume = existingVolume,
                                                  .invertCopied = mode == 1,
                                                  .mode = mode,
                                                  .crossfade = milliseconds > 0.0,
                                                  .crossfadeTime = milliseconds,
                                                  .repeat = repeats > 1,
                                                  .repeatCount = repeats > 1 ? repeats : 5};
                        // A destination of 0 stands for all copies, so three of them give 6300
                        // frames. Into 6377 frames, three copies leave 77 with nothing pasted and
                        // one copy leaves 4277; into 1600, the copy is cut off.
                        const std::int64_t total = destination ? destination : repeats * copied;
                        const std::int64_t pasted = std::min(total, repeats * copied);
                        // One copy mixed over existing audio at full volume changes nothing behind
                        // its end, so the fade may take up to half of the whole region instead of
                        // half of the pasted part. With 1000 ms into 6377 frames that is 3188
                        // instead of 1050.
                        const bool goesOn = mode == 1 && repeats == 1 && existingVolume == 1.0;
                        const auto fade = std::min(static_cast<std::int64_t>(kRate * milliseconds / 1000.0),
                                                   (goesOn ? total : pasted) / 2);
                        Samples expected;
                        for (std::int64_t i = 0; i < total; ++i) {
                            const float existing = mNoise[static_cast<std::size_t>(kStart + i)];
                            // The remainder starts the copied audio again after each copy.
                            const float k = 0.75f * mCopiedNoise[static_cast<std::size_t>(i % copied)];
                            const auto e = static_cast<float>(existingVolume) * existing;
                            float sample = mode == 1 ? e - k : mode == 2 ? k : e * k;
                            // Behind the last copy, mixing leaves the existing audio at its own
                            // level, without existingVolume, while replacing and modulating leave
                            // silence.
                            if (i >= pasted) sample = mode == 1 ? existing : 0.0f;
                            if (fade > 0) {
                                // Rises over the first frames and falls over the last ones of the
                                // whole region, not of the pasted part. At both ends the gain is
                                // 0, so the region begins and ends with exactly the existing
                                // sample.
                                const float gain = std::min(GetGain(i, fade), 1.0f - GetGain(i - (total - fade), fade));
                                sample = gain * sample + (1.0f - gain) * existing;
                            }
                            expected.push_back(sample);
                        }
                        ExpectNear(Run(*Create(kStart, destination, settings)), expected);
                    }
                }
            }
        }
    }
}

// A tone pasted into itself, wherever: the document must go on without a jump.
TEST_F(MixPaste, AnInsertionJoinsWithoutJumps) {
    // Neighbouring samples of this tone differ by at most 0.5 * 2 * pi * 440 / 48000, about 0.029,
    // so a step of 0.1 can only come from a join.
    const auto makeTone = [](std::int64_t inCount, double inPhase) {
        Samples tone;
        for (std::int64_t i = 0; i < inCount; ++i)
            tone.push_back(0.5f * static_cast<float>(std::sin(inPhase + 2.0 * std::numbers::pi * 440.0 *
                                                                            static_cast<double>(i) / kRate)));
        return tone;
    };
    // Starts at about 0.45 where the document's tone starts at 0, so that a bare insertion at the
    // beginning would jump.
    mCopied = test::MakeDocument({makeTone(3000, 2.0)});
    const MixPasteSettings settings{.crossfade = true, .crossfadeTime = 10.0, .repeat = true, .repeatCount = 1};
    // Includes places with less than a fade of 480 frames before or behind them, and both ends of
    // the document, where one side has no audio at all.
    for (const std::int64_t start : {std::int64_t{0}, std::int64_t{100}, kStart, kLength - 100, kLength}) {
        for (const std::int64_t replaced : {0, 50, 2000}) {
            // The replaced part has to lie within the document; this skips three of the fifteen
            // pairs.
            if (start + replaced > kLength) continue;
            SCOPED_TRACE(testing::Message() << "at " << start << " for " << replaced);
            Samples document = makeTone(kLength, 0.0);
            mDocument = test::MakeDocument({document});
            const Samples pasted = Run(*Create(start, replaced, settings));
            // One whole copy comes back, however much it replaces.
            ASSERT_EQ(pasted.size(), 3000u);
            const auto place = document.begin() + start;
            // Puts the result where the replaced frames were, so that the loop below passes over
            // both joins.
            document.insert(document.erase(place, place + replaced), pasted.begin(), pasted.end());
            for (std::size_t i = 1; i < document.size(); ++i)
                ASSERT_LT(std::fabs(document[i] - document[i - 1]), 0.1f) << i;
        }
    }
}

// Clearing the mask after it was handed over must not change the result, so the operation may not
// depend on the caller's later edits. Both runs calculate the same, hence the exact comparison.
TEST_F(MixPaste, GoesByTheMaskAsItWasGiven) {
    Samples pasted[2];
    for (const bool isPaintedOn : {false, true}) {
        const boost::intrusive_ptr<spectral::BitMask> mask(new spectral::BitMask(1, 1));
        *mask->GetMask() = 255;
        const auto operation = Create(kStart, 0, {.mode = 2});
        operation->SetSpectralParams(0.1f, 0.3f, mask);
        if (isPaintedOn) mask->Clear();
        pasted[isPaintedOn] = Run(*operation);
    }
    EXPECT_EQ(pasted[0], pasted[1]);
}

// The band covers a fifth of the spectrum, 0.1 to 0.3 of half the sample rate. Taking it out of
// evenly spread noise leaves about 0.8 of the energy.
TEST_F(MixPaste, LeavesWhatIsNotSelected) {
    const auto run = [&](const MixPasteSettings& inSettings, std::int64_t inDestination) {
        const auto operation = Create(kStart, inDestination, inSettings);
        operation->SetSpectralParams(0.1f, 0.3f, nullptr);
        return Run(*operation);
    };
    constexpr std::int64_t kDestination = 5000;  // longer than what is copied
    // Mixing with both volumes at 0 silences the band. Three copies reach 6300 frames, so they
    // cover the whole destination.
    const MixPasteSettings remove{
        .copiedVolume = 0.0, .existingVolume = 0.0, .mode = 1, .repeat = true, .repeatCount = 3};
    const Samples rest = run(remove, kDestination);
    const Samples existing(mNoise.begin() + kStart, mNoise.begin() + kStart + kDestination);
    const auto getEnergy = [](const Samples& inSamples, std::size_t inFrom) {
        double energy = 0.0;
        for (std::size_t i = inFrom; i < inSamples.size(); ++i) energy += inSamples[i] * inSamples[i];
        return energy;
    };
    EXPECT_NEAR(getEnergy(rest, 0) / getEnergy(existing, 0), 0.8, 0.05);
    EXPECT_NEAR(getEnergy(rest, 3000) / getEnergy(existing, 3000), 0.8, 0.05);  // behind the first copy too

    // Replacing with copied audio at volume 0 silences the band too, so the result must be the
    // same.
    MixPasteSettings replace = remove;
    replace.mode = 2;
    ExpectNear(run(replace, kDestination), rest);
    replace.repeatCount = 1;  // nothing is pasted behind it, and the rest is still there
    ExpectNear(run(replace, kDestination), rest);
    // Multiplying by 1.0 changes nothing, so band and rest must add up to the existing audio. A
    // constant lies at 0 Hz, outside the band; were the copied audio filtered first, the band
    // would vanish.
    mCopied = test::MakeDocument({Samples(2100, 1.0f)});
    const MixPasteSettings modulate{.mode = 3, .repeat = true, .repeatCount = 3};
    ExpectNear(run(modulate, kDestination), existing);
}

TEST_F(MixPaste, RefusesWhatItCannotPaste) {
    const auto getStatus = [&](const MixPasteSettings& inSettings, const AudioSourceSequence::Ptr& inCopied) {
        const auto operation = Create(kStart, 0, inSettings);
        // Takes the place of the audio that Create has set, while the copied length stays that of
        // mCopied.
        operation->SetCopiedAudio(inCopied);
        operation->ProcessStart(true);
        EXPECT_EQ(operation->GetProgress(), 0.0f);
        // Completed is allowed only with a final length of 0, as with the unknown mode below.
        EXPECT_EQ(operation->GetFinalLength() > 0 && operation->GetOperationStatus() == AsyncOperation::Completed,
                  false);
        return operation->GetOperationStatus();
    };
    // Two copied channels do not fit the document's single one.
    const auto stereo = test::MakeDocument({mCopiedNoise, mCopiedNoise});
    EXPECT_EQ(getStatus({}, nullptr), AsyncOperation::Failed);
    EXPECT_EQ(getStatus({}, stereo), AsyncOperation::Failed);
    EXPECT_EQ(getStatus({.mode = 4}, mCopied), AsyncOperation::Completed);  // writes nothing
    // Changes the shared mCopied, so this check comes last.
    mCopied->SetSampleRate(kRate / 2);  // it would be heard an octave higher
    EXPECT_EQ(getStatus({}, mCopied), AsyncOperation::Failed);
}

}  // namespace
}  // namespace vtb
