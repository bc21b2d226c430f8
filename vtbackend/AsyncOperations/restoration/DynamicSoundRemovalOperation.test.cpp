#include "vtbackend/AsyncOperations/restoration/DynamicSoundRemovalOperation.h"

#include "support/Documents.h"
#include "vtbackend/layers/vidavad/System.h"

#include <gtest/gtest.h>

#include <cmath>
#include <limits>

using namespace vtb;
using test::Samples;

namespace {

constexpr std::int64_t kLength = 60000;

Samples MakeTone(double inFrequency, float inPeak, bool inPulses) {
    Samples samples(kLength);
    for (std::size_t i = 0; i < samples.size(); ++i) {
        const double time = static_cast<double>(i) / 48000;
        const double level = inPulses ? 0.5 - 0.5 * std::cos(2 * M_PI * 3 * time) : 1.0;
        samples[i] = inPeak * static_cast<float>(level * std::sin(2 * M_PI * inFrequency * time));
    }
    return samples;
}

/// The level of a tone in the middle of some audio, in decibels.
double GetLevel(const Samples& inSamples, double inFrequency) {
    double real = 0, imaginary = 0;
    for (std::size_t i = 8000; i < 56000; ++i) {
        const double angle = 2 * M_PI * inFrequency * static_cast<double>(i) / 48000;
        real += inSamples[i] * std::cos(angle);
        imaginary += inSamples[i] * std::sin(angle);
    }
    return 10 * std::log10(real * real + imaginary * imaginary + 1e-12);
}

Samples Remove(const Samples& inMixture, const Samples& inSound, const DynamicSoundRemovalSettings& inSettings,
               std::int64_t inLength = kLength,
               AsyncOperation::AsyncOperationStatus inStatus = AsyncOperation::Completed) {
    vidavad::utility::SeedRand(1);
    const auto document = test::MakeDocument({inMixture});
    AudioSourceChannelGroup channels;
    document->GetAudioSourceChannelGroup(std::vector<std::uint64_t>{0}, channels);
    const float* const example = inSound.data();
    const boost::intrusive_ptr<DynamicSoundRemovalOperation> operation(
        new DynamicSoundRemovalOperation(u"", u"", document, channels, 0, inLength, &example, 20000, inSettings));
    operation->ProcessStart(true);
    EXPECT_EQ(operation->GetOperationStatus(), inStatus);
    if (inStatus != AsyncOperation::Completed) return {};
    EXPECT_EQ(operation->GetFinalLength(), inLength);
    AudioSelection selection;
    operation->GetAudioData(selection);
    document->ReplaceAudio(selection);
    return test::ReadAll(*document)[0];
}

}  // namespace

TEST(DynamicSoundRemoval, TakesOutTheLearnedToneAndLeavesTheOther) {
    test::DocumentStore store;
    const Samples sound = MakeTone(1500, 0.3f, true), other = MakeTone(400, 0.3f, false);
    Samples mixture = sound;
    for (std::size_t i = 0; i < mixture.size(); ++i) mixture[i] += other[i];
    Samples damaged = mixture;
    damaged[30000] = std::numeric_limits<float>::quiet_NaN();
    const DynamicSoundRemovalSettings base{
        .learnIterations = 50, .separationIterations = 100, .soundComponents = 3, .otherComponents = 3};
    DynamicSoundRemovalSettings closer = base, emphasized = base;
    closer.hopSize = 512;
    emphasized.magnitudeExponent = 1.5f;
    emphasized.spectralTilt = 2.0f;
    for (const auto& settings : {base, closer, emphasized}) {
        const Samples result = Remove(damaged, sound, settings);
        EXPECT_LT(GetLevel(result, 1500), GetLevel(mixture, 1500) - 6);
        EXPECT_NEAR(GetLevel(result, 400), GetLevel(mixture, 400), 1);
    }
}

// Without anything like the example in it the region comes back as it was, from its first sample to its last.
TEST(DynamicSoundRemoval, ChangesNothingWhereThereIsNothingToRemove) {
    test::DocumentStore store;
    const Samples mixture = MakeTone(400, 0.3f, false), silence(kLength);
    for (const int hop : {1024, 512, 300}) {
        const Samples result = Remove(mixture, silence,
                                      {.learnIterations = 5,
                                       .separationIterations = 50,
                                       .soundComponents = 1,
                                       .otherComponents = 4,
                                       .hopSize = hop});
        double difference = 0, total = 0;
        for (std::size_t i = 0; i < mixture.size(); ++i) {
            difference += std::pow(double{result[i]} - mixture[i], 2);
            total += std::pow(double{mixture[i]}, 2);
        }
        EXPECT_LT(difference, 0.01 * total) << hop;
    }
}

TEST(DynamicSoundRemoval, LeavesADocumentAloneWhenNothingIsSelected) {
    test::DocumentStore store;
    const Samples mixture = MakeTone(400, 0.3f, false);
    EXPECT_EQ(Remove(mixture, mixture, {}, 0), mixture);
}

TEST(DynamicSoundRemoval, RefusesSpectraThatLeaveGaps) {
    test::DocumentStore store;
    const Samples mixture(kLength);
    Remove(mixture, mixture, {.fftSize = 4, .hopSize = 10000}, kLength, AsyncOperation::Failed);
}
