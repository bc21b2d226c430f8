/*
 * Makes artificial speech and checks that the words of a studio recording come out when the
 * reference has them, and that input which cannot be aligned is refused. Speak builds recordings
 * with the same words at chosen times. Align takes two of them through a whole
 * MarliskAnalyzeOperation and returns its status and first output channel, in which FindWords
 * looks for the beginnings of words.
 */
#include "vtbackend/AsyncOperations/analysis/speech/MarliskAnalyzeOperation.h"

#include "support/Documents.h"
#include "support/MemoryAudio.h"
#include "support/OddBlocks.h"

#include <gtest/gtest.h>

#include <cmath>
#include <limits>
#include <numbers>
#include <random>

using namespace vtb;
using test::MemoryAudio;

namespace {

constexpr int kRate = 48000;  // of MemoryAudio
using MemoryAudioPtr = boost::intrusive_ptr<MemoryAudio>;

/// Words, each of two vowels with resonances of their own, that begin at these times.
std::vector<float> Speak(const std::vector<double>& inStarts, double inLength, unsigned inSeed,
                         float inNoise = 0.0006f) {
    // Every start needs 0.3 seconds before inLength, as words are added without a check of the
    // end. The last word of a recording that begins at 1.3 ends at 1.6.
    std::vector<float> samples(static_cast<std::size_t>(inLength * kRate));
    std::minstd_rand noise(inSeed);
    // The generator gives positive numbers only, so the noise lies between 0 and inNoise. With
    // inNoise at zero the pauses hold exact zeros.
    for (float& sample : samples) sample = static_cast<float>(noise()) / 2147483648.0f * inNoise;
    std::mt19937 voice(5);  // the same words every time
    for (const double start : inStarts) {
        const auto first = static_cast<std::size_t>(start * kRate);
        for (int vowel = 0; vowel < 2; ++vowel) {
            const double resonances[] = {300.0 + voice() % 500, 900.0 + voice() % 1400, 2500.0 + voice() % 1000};
            const int period = kRate / (100 + static_cast<int>(voice() % 60));
            constexpr std::size_t kFrames = kRate * 15 / 100;
            for (std::size_t i = 0; i < kFrames; ++i) {
                // Each period starts the resonances anew, like a pulse of the voice. The longest
                // period has 480 samples, or 10 milliseconds, by whose end exp(-4), about 2%, is
                // left.
                const double since = static_cast<double>(i % static_cast<std::size_t>(period)) / kRate;
                double sample = 0;
                for (const double frequency : resonances)
                    sample += std::exp(-since * 400) * std::sin(2 * std::numbers::pi * frequency * since);
                samples[first + static_cast<std::size_t>(vowel) * kFrames + i] += static_cast<float>(0.2 * sample);
            }
        }
    }
    return samples;
}

/// In seconds, after at least a twentieth of one without sound.
std::vector<double> FindWords(const std::vector<float>& inSamples) {
    std::vector<double> starts;
    std::size_t lastLoud = 0;
    for (std::size_t i = 0; i < inSamples.size(); ++i) {
        // The threshold is fifty times the usual noise of 0.0006. A NaN fails the comparison and
        // so counts as sound.
        if (std::abs(inSamples[i]) < 0.03f) continue;
        // A voice period has at most 480 samples, so quiet moments within a word stay well below
        // the 2400 that part two words.
        if (starts.empty() || i - lastLoud > kRate / 20) starts.push_back(static_cast<double>(i) / kRate);
        lastLoud = i;
    }
    return starts;
}

struct Alignment {
    AsyncOperation::AsyncOperationStatus status;
    std::vector<float> samples;
    bool hasReason = false;
};

Alignment Align(const MemoryAudioPtr& inReference, const MemoryAudioPtr& inStudio, std::size_t inOutputChannels = 1,
                int inStudioChannel = 0, bool inUseLearnedBases = false) {
    const MemoryAudioPtr output(new MemoryAudio(inOutputChannels, 5 * kRate));
    const auto getLength = [](const MemoryAudioPtr& audio) {
        return static_cast<std::int64_t>(audio->channels[0].size());
    };
    const boost::intrusive_ptr<MarliskAnalyzeOperation> operation(
        new MarliskAnalyzeOperation(inReference, inStudio, output, getLength(inReference), getLength(inStudio), 0,
                                    inStudioChannel, 0, inUseLearnedBases));
    operation->ProcessStart(true);
    return {operation->GetOperationStatus(), output->channels[0],
            !operation->GetOperationError().GetErrorText().empty()};
}

}  // namespace

// Pauses that are shorter, longer and at other places than the reference's; the words end up where they are there.
TEST(SpeechAlignment, PutsEveryWordWhereTheReferenceHasIt) {
    test::DocumentStore store;
    const test::OddBlocks blocks;  // shorter than an analysis window
    const std::vector<double> reference{0.2, 0.65, 1.3}, studio{0.1, 0.7, 1.15};
    std::vector<float> damaged = Speak(reference, 1.8, 1);
    // Sample 48000 is at one second, in the reference's pause between 0.95 and 1.3. One bad sample
    // there must not stop the alignment.
    damaged[kRate] = std::numeric_limits<float>::quiet_NaN();
    for (const bool usesLearnedBases : {false, true}) {
        const Alignment result =
            Align(new MemoryAudio(MemoryAudio::Channels{damaged}),
                  new MemoryAudio(MemoryAudio::Channels{Speak(studio, 1.8, 2)}), 1, 0, usesLearnedBases);
        ASSERT_EQ(result.status, AsyncOperation::Completed);
        const std::vector<double> words = FindWords(result.samples);
        ASSERT_EQ(words.size(), reference.size());
        // Three steps allow an error of 16 milliseconds, while the studio's words are off by 50 to
        // 150 before the alignment.
        constexpr double kStep = 256.0 / kRate;
        for (std::size_t i = 0; i < words.size(); ++i) EXPECT_NEAR(words[i], reference[i], 3 * kStep) << "word " << i;
    }
}

// Gated, edited and synthesized speech has nothing at all between its words.
TEST(SpeechAlignment, KnowsAWordBetweenDigitalSilence) {
    test::DocumentStore store;
    // The middle word has to move by 0.7 seconds, between pauses that hold exact zeros in both
    // recordings.
    const std::vector<double> reference{0.3, 1.4, 2.2}, studio{0.1, 0.7, 2.4};
    const Alignment result = Align(new MemoryAudio(MemoryAudio::Channels{Speak(reference, 3, 1, 0)}),
                                   new MemoryAudio(MemoryAudio::Channels{Speak(studio, 3, 2, 0)}));
    ASSERT_EQ(result.status, AsyncOperation::Completed);
    const std::vector<double> words = FindWords(result.samples);
    ASSERT_EQ(words.size(), reference.size());
    for (std::size_t i = 0; i < words.size(); ++i) EXPECT_NEAR(words[i], reference[i], 0.016) << "word " << i;
}

TEST(SpeechAlignment, RefusesWhatItCannotDo) {
    test::DocumentStore store;
    const std::vector<double> words{0.1, 0.6};
    const MemoryAudioPtr good(new MemoryAudio(MemoryAudio::Channels{Speak(words, 1, 1)}));
    const MemoryAudioPtr damaged(new MemoryAudio(good->channels)), unreadable(new MemoryAudio(good->channels));
    const MemoryAudioPtr otherRate(new MemoryAudio(good->channels));
    const MemoryAudioPtr tooShort(new MemoryAudio(1, 500));
    damaged->channels[0][40000] = std::numeric_limits<float>::quiet_NaN();
    unreadable->failsFrom = 20000;
    otherRate->sampleRate = 44100;
    // In order: two output channels, a second studio channel that a recording of one channel
    // lacks, too few frames, a read error and unequal sample rates.
    for (const Alignment& result : {Align(good, good, 2), Align(good, good, 1, 1), Align(good, tooShort),
                                    Align(good, unreadable), Align(good, otherRate)}) {
        EXPECT_EQ(result.status, AsyncOperation::Failed);
        EXPECT_TRUE(result.hasReason);
        // Compares with as many zeros: nothing audible may be written before the refusal.
        EXPECT_EQ(result.samples, std::vector<float>(result.samples.size()));
    }
    // Sample 40000 lies within the second word, at 0.83 seconds. Unlike a damaged reference, a
    // damaged studio recording has to make the operation fail.
    EXPECT_EQ(Align(good, damaged).status, AsyncOperation::Failed);
}
