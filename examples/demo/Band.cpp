/*
 * Computes four instruments and hands each back as a stereo document. Each Play function lays out
 * an empty Tape, adds its sounds at sample positions derived from kBeat and kBar, and turns the
 * sum into a document at the end. Guitar, bells and bass share one timing, and guitar and bass
 * read the same chords, so the parts fit together. All noise comes from one generator, so it also
 * depends on the order in which the functions are called.
 */
#include "Band.h"

#include "vtbackend/AudioFileSubSystem/AudioFileSystem.h"
#include "vtbackend/AudioFileSubSystem/VirtualAudioFile.h"

#include <algorithm>
#include <cmath>
#include <numbers>
#include <random>
#include <stdexcept>
#include <vector>

namespace band {

namespace {

constexpr int kBars = 4;
constexpr int kChords[kBars][3] = {{0, 3, 7}, {-4, 0, 3}, {0, 3, 7}, {-2, 2, 5}};  // semitones from A

// Twelve semitones double the frequency: 0 gives 220 Hz, 12 gives 440 and -24 gives 55.
double GetFrequency(int inNote) {
    return 220.0 * std::exp2(inNote / 12.0);
}

/// A stereo recording to which sounds are added.
class Tape {
public:
    explicit Tape(std::int64_t inLength)
        : mLeft(static_cast<std::size_t>(inLength)), mRight(static_cast<std::size_t>(inLength)) {}

    /// Adds up to so many seconds of a sound, a function of the sample's number. inRight: from 0, left, to 1.
    template <class Sound>
    void Add(std::int64_t inStart, double inSeconds, float inRight, Sound inSound) {
        // The end is cut to the tape, so a sound may run past it, and one that starts behind it
        // adds nothing. The start must not be negative.
        const auto start = static_cast<std::size_t>(inStart);
        const std::size_t end = std::min(mLeft.size(), start + static_cast<std::size_t>(inSeconds * kRate));
        // Calls the sound once for each sample, in order from 0. Sounds that carry state from
        // sample to sample, such as the string, the cough and the bass drum, rely on this.
        for (std::size_t i = start; i < end; ++i) {
            const auto sample = static_cast<float>(inSound(i - start));
            mLeft[i] += (1 - inRight) * sample;
            mRight[i] += inRight * sample;
        }
    }

    vtb::AudioSourceSequence::Ptr MakeDocument(const char16_t* inName) {
        const auto file =
            vtb::afs::AudioFileSystem::AudioFileCreateNormal(kRate, zodedezezuriz::CreateStereoChannelLayout());
        if (!file || !file->WriteChannels(0, std::ssize(mLeft), {mLeft.data(), mRight.data()}, 0, 0))
            throw std::runtime_error("There is no room for temporary audio.");
        // Writing is ended before a document is made of the file.
        file->EndWrite(true);
        return vtb::AudioSourceSequence::Create(inName, file, inName);
    }

private:
    std::vector<float> mLeft, mRight;
};

/// The same noise in every run.
float MakeNoise() {
    static std::minstd_rand random;
    return std::uniform_real_distribution(-1.0f, 1.0f)(random);
}

double MakeSine(double inFrequency, std::size_t inSample) {
    return std::sin(2 * std::numbers::pi * inFrequency * static_cast<double>(inSample) / kRate);
}

double Fade(std::size_t inSample, double inSeconds) {  // to a third in this time
    return std::exp(-static_cast<double>(inSample) / (inSeconds * kRate));
}

/// A string: a burst of noise runs round in a line as long as one period, and gets softer and duller on the way.
void Pluck(Tape& ioTape, std::int64_t inStart, int inNote, float inGain, float inRight) {
    // The length is cut to whole samples: 220 Hz gives 218.
    std::vector<float> line(static_cast<std::size_t>(kRate / GetFrequency(inNote)));
    float mean = 0;
    // The mean is taken out because the loop below dampens a constant by only 0.4 percent per
    // round, so it would outlast the tone.
    for (float& sample : line) mean += (sample = inGain * MakeNoise()) / static_cast<float>(line.size());
    for (float& sample : line) sample -= mean;
    ioTape.Add(inStart, 2.5, inRight, [&](std::size_t i) {
        float& sample = line[i % line.size()];
        const float played = sample;
        // Averaging two neighbours wears down high frequencies fastest. As 2 * 0.498 is 0.996,
        // even the lowest lose a little each round: at 220 Hz they are down to about 0.41 after a
        // second.
        sample = 0.498f * (sample + line[(i + 1) % line.size()]);
        return played;
    });
}

}  // namespace

vtb::AudioSourceSequence::Ptr PlayGuitar() {
    // One bar more than there are chords, for the false start; the chords therefore begin at bar
    // 1.
    Tape tape((1 + kBars) * kBar);
    for (const int beat : {0, 1, 2}) Pluck(tape, beat * kBeat / 2, 3 * beat - 1, 0.8f, 0.4f);  // goes wrong
    for (int bar = 0; bar < kBars; ++bar) {
        const auto& [root, third, fifth] = kChords[bar];
        const int notes[] = {root, fifth, root + 12, third + 12, fifth, root + 12, third, fifth};
        const std::int64_t start = (1 + bar) * kBar;
        Pluck(tape, start, root - 12, 0.85f, 0.45f);
        // Eight notes, half a beat apart, alternately left and right of the middle.
        for (int i = 0; i < 8; ++i) Pluck(tape, start + i * kBeat / 2, notes[i], 0.8f, i % 2 ? 0.6f : 0.35f);
    }
    float cough = 0;
    // Starts at 6.75 s, in the third bar after the false start. The running mean in cough takes
    // the sharpness out of the noise.
    tape.Add(3 * kBar + kBeat * 3 / 2, 0.6, 0.8f,
             [&](std::size_t i) { return (cough += 0.2f * (MakeNoise() - cough)) * 2.5 * Fade(i, 0.12); });
    return tape.MakeDocument(u"Guitar");
}

vtb::AudioSourceSequence::Ptr PlayBells() {
    constexpr int kMelody[] = {12, 15, 19, 15, 20, 19, 15, 12, 12, 15, 19, 24, 22, 21, 17, 14};  // one each beat
    Tape tape(kBars * kBar);
    for (std::int64_t beat = 0; beat < std::ssize(kMelody); ++beat) {
        const double frequency = 2 * GetFrequency(kMelody[beat]);
        tape.Add(beat * kBeat, 1.6, beat % 2 ? 0.25f : 0.75f, [=](std::size_t i) {
            // The second tone is no whole multiple of the first and fades faster, which gives a
            // metallic stroke. Each bell rings over the next three beats.
            return 0.45 * (MakeSine(frequency, i) * Fade(i, 0.45) + 0.4 * MakeSine(2.76 * frequency, i) * Fade(i, 0.1));
        });
    }
    return tape.MakeDocument(u"Bells");
}

vtb::AudioSourceSequence::Ptr PlayBass() {
    Tape tape(kBars * kBar);
    for (int bar = 0; bar < kBars; ++bar)
        for (const int eighth : {0, 3, 4, 7}) {
            const double frequency = GetFrequency(kChords[bar][0] - 24);
            // Eighths 0 and 4 last 0.7 s and the others 0.24 s. Each ends before the next starts,
            // so only one note sounds at a time.
            tape.Add(bar * kBar + eighth * kBeat / 2, eighth % 4 ? 0.24 : 0.7, 0.5f, [=](std::size_t i) {
                return (MakeSine(frequency, i) + 0.4 * MakeSine(2 * frequency, i)) * 0.7 * Fade(i, 0.3);
            });
        }
    return tape.MakeDocument(u"Bass");
}

vtb::AudioSourceSequence::Ptr PlayDrums() {
    Tape tape(kBar);
    for (const int eighth : {0, 3, 4}) {  // the bass drum falls from 170 to 50 Hz
        // Counts turns from 0 for every stroke. Adding up the falling frequency keeps the wave
        // free of jumps.
        double turn = 0;
        tape.Add(eighth * kBeat / 2, 0.3, 0.5f, [&](std::size_t i) {
            turn += (50 + 120 * Fade(i, 0.03)) / kRate;
            return 1.3 * std::sin(2 * std::numbers::pi * turn) * Fade(i, 0.12);
        });
    }
    for (const int beat : {1, 3})
        tape.Add(beat * kBeat, 0.25, 0.45f,
                 [](std::size_t i) { return (0.6 * MakeNoise() + 0.4 * MakeSine(190, i)) * Fade(i, 0.06); });
    // The last stroke ends at sample 87,840 of 96,000, so no sound is cut off where the loop
    // starts again.
    for (int eighth = 0; eighth < 8; ++eighth)
        tape.Add(eighth * kBeat / 2, 0.08, 0.65f,
                 [=](std::size_t i) { return (eighth % 2 ? 0.3 : 0.15) * MakeNoise() * Fade(i, 0.015); });
    return tape.MakeDocument(u"Drums");
}

}  // namespace band
