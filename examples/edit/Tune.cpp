/*
 * Synthesizes about a minute of plucked strings in memory and saves it as a 16-bit stereo wave
 * file. Play lays out chords bar by bar and calls Pluck for each note, which adds its sound to the
 * shared Stereo buffers. WriteTune then moves the finished channels into the engine's temporary
 * audio, wraps them in a document and saves that.
 */
#include "Tune.h"

#include "Media.h"
#include "vtbackend/AudioFileSubSystem/AudioFileSystem.h"
#include "vtbackend/AudioFileSubSystem/VirtualAudioFile.h"

#include <cmath>
#include <numeric>
#include <random>
#include <stdexcept>

namespace {

constexpr int kRate = 48000;
constexpr double kBeat = 0.3;    // seconds
constexpr int kBeatsPerBar = 8;  // one chord
constexpr int kBars = 24;

struct Stereo {
    std::vector<float> left, right;
};

double GetFrequency(int inNote) {  // semitones from the A of 220 Hz
    return 220.0 * std::exp2(inNote / 12.0);
}

/// A burst of noise runs round in a line as long as one period, and gets softer and duller on the way.
void Pluck(Stereo& ioTune, int inBeat, int inNote, float inGain, float inRight) {
    // It is never seeded from outside, so each run of the program draws the same noise, while
    // successive notes differ.
    static std::minstd_rand random;
    std::vector<float> string(static_cast<std::size_t>(kRate / GetFrequency(inNote)));
    for (float& sample : string) sample = std::uniform_real_distribution(-inGain, inGain)(random);
    const float middle = std::accumulate(string.begin(), string.end(), 0.0f) / static_cast<float>(string.size());
    // The averaging below leaves a constant offset almost untouched, so it would linger as a
    // slowly fading shift of the whole wave.
    for (float& sample : string) sample -= middle;

    const auto start = static_cast<std::size_t>(inBeat * kBeat * kRate);
    // A note has no end of its own: it rings on under the later ones until the buffer is full.
    for (std::size_t i = 0; start + i < ioTune.left.size(); ++i) {
        float& sample = string[i % string.size()];
        ioTune.left[start + i] += (1 - inRight) * sample;
        ioTune.right[start + i] += inRight * sample;
        // The mean with the next sample dulls the sound, and twice 0.4985 leaves at most 0.997 of
        // the level after each round.
        sample = 0.4985f * (sample + string[(i + 1) % string.size()]);
    }
}

Stereo Play() {
    constexpr int kChords[][4] = {{-12, 0, 3, 7}, {-16, -4, 0, 3}, {-9, -5, 3, 7}, {-14, -2, 2, 5}};
    constexpr int kPattern[kBeatsPerBar] = {1, 2, 3, 2, 1, 3, 2, 3};
    // One bar more than is played lets the last notes fade: 25 bars of 8 beats at 0.3 s make 60 s,
    // or 2,880,000 samples.
    const std::size_t length = static_cast<std::size_t>((kBars + 1) * kBeatsPerBar * kBeat * kRate);
    Stereo tune{std::vector<float>(length), std::vector<float>(length)};
    for (int bar = 0; bar < kBars; ++bar) {
        const int(&chord)[4] = kChords[bar % 4];
        const float loudness = 0.2f + 0.35f * std::fabs(std::sin(0.35f * static_cast<float>(bar + 1)));
        // The pattern only picks chord notes 1 to 3, so the bass note 0 sounds just here, once a
        // bar.
        Pluck(tune, bar * kBeatsPerBar, chord[0], 1.5f * loudness, 0.4f);
        for (int beat = 0; beat < kBeatsPerBar; ++beat)
            Pluck(tune, bar * kBeatsPerBar + beat, chord[kPattern[beat]], loudness, beat % 2 ? 0.75f : 0.3f);
    }
    return tune;
}

}  // namespace

void WriteTune(const std::filesystem::path& inPath) {
    using namespace vtb;
    Stereo tune = Play();
    const auto file = afs::AudioFileSystem::AudioFileCreateNormal(kRate, zodedezezuriz::CreateStereoChannelLayout());
    const auto length = static_cast<std::int64_t>(tune.left.size());
    if (!file || !file->WriteChannels(0, length, {tune.left.data(), tune.right.data()}, 0, 0))
        throw std::runtime_error("There is no room for temporary audio.");
    file->EndWrite(true);
    const auto document = AudioSourceSequence::Create(u"Tune", file, u"Tune");
    document->SetSampleType(zodedezezuriz::kAudioSampleType_Int16);
    Recording recording{document, new vtb::FerroAudioFileSettings, new vtb::XmpMetadata};
    recording.settings->SetAudioFormat(document->GetAudioFormat());
    SaveWave(recording, inPath);
}
