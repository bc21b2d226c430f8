/*
 * Builds sounds whose clean form is known, lays clicks over some and checks what Mend reports and
 * what it leaves behind. Sounds without clicks must come back unchanged with nothing found. With
 * clicks, the remaining difference from the clean sound is held against the energy of the clicks.
 * Fixed seeds make runs repeatable.
 */
#include "vtbackend/layers/dsp/ClickRepair.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <functional>
#include <numbers>
#include <random>

namespace {

constexpr std::size_t kRate = 48000;

struct PlacedClick {
    std::size_t position, length;
    float level;
};

/// Chords with strokes of a drum and a voice, which has a pulse every 8 ms, over a little noise.
std::vector<float> MakeRecording(std::size_t inSeconds) {
    std::mt19937 random(7);
    std::normal_distribution<float> noise(0.0f, 1.0f);
    std::vector<float> samples(inSeconds * kRate);
    double resonance[2] = {};
    for (std::size_t i = 0; i < samples.size(); ++i) {
        const double time = static_cast<double>(i) / kRate;
        double sample = 0.002 * noise(random);
        for (const double frequency : {196.0, 247.0, 294.0, 988.0})
            sample += 0.06 * std::sin(2 * std::numbers::pi * frequency * time + 0.3 * std::sin(30 * time));
        const double sinceStroke = std::fmod(time, 0.7);
        sample += 0.2 * noise(random) * std::exp(-sinceStroke / 0.02) * (time > 0.7);
        const double pulse = i % 384 == 0 && std::fmod(time, 2.0) > 1.0 ? 0.1 : 0.0;
        // The weights 1.9 and -0.94 put the poles at a radius of sqrt(0.94), about 0.97, so each
        // pulse rings near 1.5 kHz and has died away before the next one 384 samples later.
        const double voice = pulse + 1.9 * resonance[0] - 0.94 * resonance[1];
        resonance[1] = resonance[0];
        resonance[0] = voice;
        samples[i] = static_cast<float>(sample + 0.3 * voice);
    }
    return samples;
}

}  // namespace

TEST(ClickRepair, FindsEachClickAndNoOtherAndMendsIt) {
    const std::vector<float> clean = MakeRecording(8);
    std::vector<float> samples = clean;
    std::vector<PlacedClick> placed;
    std::mt19937 random(3);
    double clickEnergy = 0;
    // Keeps 10000 samples free at the end, because the position can still move on by up to 8000
    // after this check and a click takes up to 24 more.
    for (std::size_t position = 20000; position + 10000 < samples.size(); position += 17000 + random() % 5000) {
        // In a stroke's noise a click is only more noise.
        if (const std::size_t sinceStroke = position % (kRate * 7 / 10); sinceStroke < 5000) position += 5000;
        // Keeps clear of the next stroke too. Strokes are 33600 samples apart, so a position 33000
        // behind one moves on by 8000 and lands 7400 behind the next, past the 5000 kept free
        // above.
        if (position % (kRate * 7 / 10) > kRate * 7 / 10 - 3000) position += 8000;
        placed.push_back({position, 1 + random() % 24, 0.3f + 0.1f * static_cast<float>(placed.size() % 5)});
        for (std::size_t i = 0; i < placed.back().length; ++i) {
            // Only the sign is random, so the highest deviation is the level itself, whatever the
            // length.
            const float sample = placed.back().level * (random() % 2 ? 1.0f : -1.0f);
            samples[position + i] += sample;
            clickEnergy += double{sample} * sample;
        }
    }

    // In blocks, as a whole recording goes through it.
    dsp::ClickRepair repair(0.01f, kRate);
    std::vector<dsp::Click> found;
    constexpr std::size_t kBlock = 4096;
    const std::size_t context = repair.GetContext();
    for (std::size_t done = 0; done < samples.size(); done += kBlock) {
        // The context reaches back into samples that the call before has already mended, and is
        // cut short at the start of the recording.
        const std::size_t first = done - std::min(done, context);
        const std::size_t end = std::min(done + kBlock + context, samples.size());
        for (dsp::Click click : repair.Mend(&samples[first], end - first, done - first, done + kBlock - first)) {
            // Mend counts from the start of the piece it was given, context included. The ranges
            // adjoin without overlapping, so a click begins in just one of them.
            click.position += static_cast<std::int64_t>(first);
            found.push_back(click);
        }
    }

    // Ends the test on a mismatch, as the loop below pairs both lists by index.
    ASSERT_EQ(found.size(), placed.size());
    for (std::size_t i = 0; i < found.size(); ++i) {
        EXPECT_NEAR(static_cast<double>(found[i].position), static_cast<double>(placed[i].position), 4) << i;
        EXPECT_NEAR(static_cast<double>(found[i].length), static_cast<double>(placed[i].length), 16) << i;
        EXPECT_NEAR(found[i].level, placed[i].level, 0.1f) << i;
    }
    // Taken over the whole recording, so harm done away from the clicks counts too. A hundredth of
    // their energy may remain.
    double difference = 0;
    for (std::size_t i = 0; i < clean.size(); ++i) difference += std::pow(double{samples[i]} - clean[i], 2);
    EXPECT_LT(difference, 0.01 * clickEnergy);
}

// Each stroke begins with a step, a tone or a burst of noise, which behind silence all stand out as a click does.
TEST(ClickRepair, LeavesTheFirstStrokeOfADrumAlone) {
    std::mt19937 random(1);
    std::normal_distribution<double> noise;
    const std::function<double(double)> kStrokes[] = {
        [](double time) { return 0.8 * std::exp(-time / 0.07) * std::cos(2 * std::numbers::pi * 55 * time); },
        [](double time) { return 0.7 * std::exp(-time / 0.004) * std::sin(2 * std::numbers::pi * 2500 * time); },
        [&](double time) {
            return 0.6 * std::exp(-time / 0.15) * std::sin(2 * std::numbers::pi * 110 * time) +
                   0.3 * std::exp(-time / 0.002) * noise(random);
        },
    };
    for (const auto& stroke : kStrokes) {
        std::vector<float> samples(8192);
        for (std::size_t i = 3000; i < samples.size(); ++i)
            samples[i] = static_cast<float>(stroke(static_cast<double>(i - 3000) / kRate));
        const std::vector<float> before = samples;
        dsp::ClickRepair repair(0.01f, kRate);
        EXPECT_TRUE(repair.Mend(samples.data(), samples.size(), 0, samples.size()).empty());
        EXPECT_EQ(samples, before);
    }
}

// In a voice every pulse and the breath behind it stand out, so a click must not be taken for one that lasts as long.
TEST(ClickRepair, TakesNoMoreOfAVoiceThanTheClick) {
    std::mt19937 random(1);
    std::normal_distribution<double> noise;
    std::vector<float> clean(16384);
    double last = 0, beforeLast = 0;
    for (std::size_t i = 0; i < clean.size(); ++i) {
        const std::size_t sincePulse = i % 384;
        // The breath is strongest at the pulse, 0.0505, and still about 0.019 after 60 samples, so
        // what stands out fades instead of ending with the pulse.
        const double breath = 0.0005 + 0.05 * std::exp(-static_cast<double>(sincePulse) / 60);
        const double excitation = (sincePulse == 0 ? 1.0 : 0.0) + breath * noise(random);
        const double next = 0.03 * excitation + 1.9 * last - 0.94 * beforeLast;
        beforeLast = last;
        last = next;
        clean[i] = static_cast<float>(next);
    }
    constexpr float kLevel = 0.3f;
    constexpr std::size_t kLength = 5;
    double clicks = 0, difference = 0, mended = 0;
    // Steps of 32 meet the period of 384 in twelve places, from 8 to 360 samples behind a pulse.
    for (std::size_t click = 5000; click < 9000; click += 32) {
        std::vector<float> samples = clean;
        for (std::size_t i = 0; i < kLength; ++i) samples[click + i] += kLevel;
        dsp::ClickRepair repair(0.01f, kRate);
        for (const dsp::Click& found : repair.Mend(samples.data(), samples.size(), 0, samples.size()))
            mended += static_cast<double>(found.length);
        for (std::size_t i = 0; i < clean.size(); ++i) difference += std::pow(double{samples[i]} - clean[i], 2);
        clicks += 1;
    }
    // Wrong finds count here as well. Missing every click would pass this check but not the next:
    // each leaves 5 * 0.3 * 0.3 = 0.45 of energy, and 0.09 is allowed on average.
    EXPECT_LT(mended / clicks, 50);
    EXPECT_LT(difference / clicks, 0.2 * kLength * kLevel * kLevel);
}

TEST(ClickRepair, LeavesSilenceAndTonesAlone) {
    std::vector<float> samples(8192);
    dsp::ClickRepair repair(0.001f, kRate);
    EXPECT_TRUE(repair.Mend(samples.data(), samples.size(), 0, samples.size()).empty());
    // A tone of about 382 Hz goes through the object that has just heard silence, so nothing kept
    // from that call may matter.
    for (std::size_t i = 0; i < samples.size(); ++i) samples[i] = 0.9f * std::sin(0.05f * static_cast<float>(i));
    const std::vector<float> before = samples;
    EXPECT_TRUE(repair.Mend(samples.data(), samples.size(), 0, samples.size()).empty());
    EXPECT_EQ(samples, before);
    EXPECT_TRUE(repair.Mend(samples.data(), 10, 0, 10).empty());
}
