/// What is heard, beside the ideal result. All run with the filter "Sound".
#include "vtbackend/AsyncOperations/conversion/ConvertSampleTypeRenderOperation.h"
#include "vtbackend/AsyncOperations/restoration/DynamicSoundRemovalOperation.h"
#include "vtbackend/AsyncOperations/restoration/RepairRenderOperation.h"
#include "vtbackend/AudioFileSubSystem/VirtualAudioFile.h"
#include "vtbackend/AudioSourceSequence/AudioSourceSequence.h"
#include "vtbackend/layers/dsp/Analysis.h"
#include "vtbackend/layers/dsp/ClickRepair.h"
#include "vtbackend/layers/dsp/Filtering.h"
#include "vtbackend/layers/dsp/Stretch.h"
#include "vtbackend/layers/lumaudiodevice/HeardOutput.h"
#include "vtbackend/Spectral/BitMask.h"

#include "AudioStore.h"
#include "Harness.h"
#include "Sounds.h"

#include <algorithm>
#include <cmath>
#include <numbers>
#include <numeric>
#include <random>

namespace {

using benchmarks::Comparison;
using benchmarks::Figures;
using benchmarks::Samples;

// The root of the mean square. The sum starts with 0.0 so that it is kept in double precision over
// hundreds of thousands of samples. The sound must not be empty, as its length is the divisor.
double GetLevel(const Samples& inSamples) {
    return std::sqrt(std::inner_product(inSamples.begin(), inSamples.end(), inSamples.begin(), 0.0) /
                     static_cast<double>(inSamples.size()));
}

/// What a sound differs by from the ideal one, in percent of that.
Figures CompareToIdeal(const Samples& inSound, const Samples& inIdeal) {
    // Dividing the baseline by 100 turns the ratio into percent: a difference of level 0.01 from
    // an ideal of level 0.5 gives 0.01 / 0.005 = 2.
    return {.subject = GetLevel(benchmarks::Mix(inSound, inIdeal, -1)), .baseline = GetLevel(inIdeal) / 100};
}

// ---- Filling gaps

boost::intrusive_ptr<vtb::AudioSourceSequence> MakeDocument(Samples inSound) {
    // One channel at 48,000 samples a second. Callers create an AudioStore before they come here
    // and keep it for as long as they use the document.
    const auto format = zodedezezuriz::AudioFormat::CreateDefaultAudioFormat(1, 48'000);
    const auto file = vtb::afs::AudioFileSystem::AudioFileCreateNormal(48'000, format.GetChannelLayout());
    file->WriteChannels(0, std::ssize(inSound), {inSound.data()}, 0, 0);
    const auto document = vtb::AudioSourceSequence::CreateEmpty(u"", format);
    document->ReplaceAudio(vtb::AudioSource::Create(file, 0), 0);
    return document;
}

// Call it only after the operation has run. The result is put into an empty document and read from
// there as plain samples; inStart is the place in the document that the operation worked on.
Samples GetResult(vtb::AsyncSequenceRenderOperation& inOperation, std::int64_t inStart, std::int64_t inLength) {
    vtb::AudioSelection selection;
    inOperation.GetAudioData(selection);
    const auto copy =
        vtb::AudioSourceSequence::CreateEmpty(u"", zodedezezuriz::AudioFormat::CreateDefaultAudioFormat(1, 48'000));
    copy->ReplaceAudio(selection);
    Samples result(static_cast<std::size_t>(inLength));
    float* const buffer = result.data();
    copy->GetAudioData(inStart, inLength, 1, &buffer, false);
    return result;
}

// The gaps one after another, in the same order and of the same length in both, so that they can
// be compared sample by sample.
struct HealedPlaces {
    Samples healed, ideal;
};

/// Heals places all over a sound that was whole.
HealedPlaces Heal(const Samples& inSound, std::int64_t inGap) {
    // Declared first and therefore destroyed last, after the document and the operations that use
    // it.
    const benchmarks::AudioStore store;
    const std::int64_t length = std::ssize(inSound);
    const auto document = MakeDocument(inSound);
    vtb::AudioSourceChannelGroup channels;
    document->GetAudioSourceChannelGroup(std::vector<std::uint64_t>{0}, channels);

    HealedPlaces places;
    // The odd step lets the gaps begin at ever different points of a wave. A sound of 480,000
    // samples gets 46 of them. inGap must be below 10,007, so that a gap ends before the next one
    // and within the sound.
    for (std::int64_t start = 10'007; start + 10'007 < length; start += 10'007) {
        const boost::intrusive_ptr<vtb::RepairRenderOperation> operation(
            new vtb::RepairRenderOperation(u"", u"", document, channels, start, inGap, 0, 0, 0, nullptr));
        // The result is read right after this call, so the work has to be finished when it
        // returns.
        operation->ProcessStart(false);
        const Samples gap = GetResult(*operation, start, inGap);
        places.healed.insert(places.healed.end(), gap.begin(), gap.end());
        // Taken from the samples handed in and not from the document, so that the ideal does not
        // depend on what the operation does there.
        places.ideal.insert(places.ideal.end(), inSound.begin() + start, inSound.begin() + start + inGap);
    }
    return places;
}

Figures MeasureHealing(const Samples& inSound, std::int64_t inGap) {
    const HealedPlaces places = Heal(inSound, inGap);
    return CompareToIdeal(places.healed, places.ideal);
}

// At 48,000 samples a second, 2400 samples are 50 ms.
const Comparison kHealedChord("Sound: error of 50 ms healed in a chord, in %", 4,
                              [] { return MeasureHealing(benchmarks::MakeChord(480'000), 2400); });
// 200 samples are 4.2 ms, less than a fifth of one wave at 41.2 Hz, so little of the bass is
// missing and the limit can be strict.
const Comparison kHealedBass("Sound: error of 4 ms healed in a bass, in %", 0.1,
                             [] { return MeasureHealing(benchmarks::MakeBass(480'000), 200); });
const Comparison kHealedVoice("Sound: error of 4 ms healed in a voice, in %", 50,
                              [] { return MeasureHealing(benchmarks::MakeVoice(480'000), 200); });
const Comparison kHealedMusic("Sound: error of 10 ms healed in music, in %", 75,
                              [] { return MeasureHealing(benchmarks::MakeMusic(480'000), 500); });

// No place of a noise is like another, but it must be as loud.
const Comparison kHealedHiss("Sound: level of hiss to that of 40 ms healed in it", 1.2, [] {
    // Two unrelated noises of equal level differ by about 141 percent, so a sample by sample error
    // would say nothing here. The levels are compared instead, and the ratio rises when the healed
    // places are too quiet.
    const HealedPlaces places = Heal(benchmarks::MakeHiss(480'000), 1920);
    return Figures{.subject = GetLevel(places.ideal), .baseline = GetLevel(places.healed)};
});

// ---- Stretching

Samples Stretch(const Samples& inSound, double inRatio) {
    constexpr std::int64_t kBlock = 4096;
    // Rounded down to whole blocks, since the loop below always asks for a full one: 480,000
    // samples at a ratio of 1.25 give 600,000, of which 146 blocks or 598,016 samples remain.
    Samples output(static_cast<std::size_t>(static_cast<double>(inSound.size()) * inRatio) / kBlock * kBlock);
    dsp::stretch::StretchEngine engine({.ratio = inRatio, .mode = 1},
                                       zodedezezuriz::AudioFormat::CreateDefaultAudioFormat(1, 48'000),
                                       static_cast<std::int64_t>(output.size()), kBlock);
    engine.StartStreaming();
    float* const channel = output.data();
    for (std::size_t done = 0; done < output.size(); done += kBlock) {
        // The engine decides where it reads and how much it needs, so both are asked anew before
        // each block.
        const auto position = static_cast<std::size_t>(engine.GetInputPosition());
        const auto wanted = static_cast<std::size_t>(engine.GetNextBufferInputSamples(kBlock));
        float* const input = engine.GetUtilityBuffers()[0];
        // Silence first, so that whatever is wanted beyond the end of the sound is not left over
        // from an earlier block.
        std::fill_n(input, wanted, 0.0f);
        const std::size_t end = std::min(position + wanted, inSound.size());
        if (position < end) std::copy(inSound.begin() + position, inSound.begin() + end, input);
        engine.Process(kBlock, &input, &channel, static_cast<std::int64_t>(wanted), static_cast<std::int64_t>(done));
    }
    return output;
}

/// The part of the sound that is a tone of this frequency.
Samples FindTone(const Samples& inSound, double inFrequency) {
    // Multiplies the sound by a sine and a cosine of the frequency, which together catch the tone
    // whatever its phase.
    const double step = 2 * std::numbers::pi * inFrequency / benchmarks::kSoundRate;
    double sine = 0, cosine = 0;
    for (std::size_t i = 0; i < inSound.size(); ++i) {
        sine += inSound[i] * std::sin(step * static_cast<double>(i));
        cosine += inSound[i] * std::cos(step * static_cast<double>(i));
    }
    Samples tone(inSound.size());
    for (std::size_t i = 0; i < tone.size(); ++i) {
        const double phase = step * static_cast<double>(i);
        // A sine of amplitude 0.5 over 48,000 samples sums to 0.5 * 24,000 = 12,000, and 2 *
        // 12,000 / 48,000 is 0.5 again. This is exact for whole periods only; otherwise other
        // tones leak into the result.
        tone[i] = static_cast<float>(2 * (sine * std::sin(phase) + cosine * std::cos(phase)) /
                                     static_cast<double>(tone.size()));
    }
    return tone;
}

const Comparison kStretchedBass("Sound: noise beside the partials of a stretched bass, in %", 2, [] {
    constexpr double kPitch = 41.2;
    // Five seconds, in which 41.2 Hz makes 206 periods and each partial a multiple of that. The
    // tones found are then independent of one another and can simply be added up.
    constexpr std::size_t kWholePeriods = 240'000;  // of all partials
    const Samples stretched = Stretch(benchmarks::MakeBass(480'000), 1.25);
    // Keeps away from both ends of the stretched sound, where it starts and runs out.
    const Samples middle(stretched.begin() + 100'000, stretched.begin() + 100'000 + kWholePeriods);
    Samples partials(kWholePeriods);
    for (int i = 1; i <= 8; ++i) partials = benchmarks::Mix(partials, FindTone(middle, i * kPitch), 1);
    // The partials are compared to the whole, so the difference is everything in the sound that
    // belongs to none of the eight.
    return CompareToIdeal(partials, middle);
});

const Comparison kStretchedDrums("Sound: bass drums under hiss off their places when stretched, in ms", 3, [] {
    constexpr double kRatio = 1.25;
    // One wave of 55 Hz is 872 samples, and 960 samples are 20 ms, the furthest that a drum is
    // looked for.
    constexpr std::int64_t kWave = 48'000 / 55, kFurthest = 960;
    const Samples hiss = benchmarks::MakeHiss(480'000);
    // The beginning of a drum without hiss and not stretched, used as the pattern to search for.
    const Samples drum = benchmarks::MakeDrums(kWave);
    const Samples stretched = Stretch(benchmarks::Mix(benchmarks::MakeDrums(hiss.size()), hiss, 1), kRatio);
    std::int64_t worst = 0;
    const auto distance = static_cast<std::int64_t>(benchmarks::kBeat * kRatio);
    // Begins with the second beat and stops before the last stretch of a beat's length, so that
    // the offsets to either side, with the drum's own length, stay within the sound.
    for (auto beat = distance; beat + distance < static_cast<std::int64_t>(stretched.size()); beat += distance) {
        std::pair<double, std::int64_t> best{0, 0};  // how well the drum fits, and how far off
        for (std::int64_t offset = -kFurthest; offset <= kFurthest; ++offset)
            best = std::max(best, {std::inner_product(drum.begin(), drum.end(), stretched.begin() + beat + offset, 0.0),
                                   std::abs(offset)});
        worst = std::max(worst, best.second);
    }
    // A thousandth of the rate is the number of samples in a millisecond, so the worst offset
    // comes out in ms.
    return Figures{.subject = static_cast<double>(worst), .baseline = benchmarks::kSoundRate / 1000};
});

// ---- Clicks

/// What is left of clicks, and taken of the sound, in percent of the clicks.
Figures MeasureClicks(const Samples& inSound, double inRate = benchmarks::kSoundRate) {
    Samples clicks(inSound.size());
    // The inner loop moves i on by the five samples of a click, so clicks begin 7,006 apart: at
    // 5,000, then 12,006. The sound must be longer than 10,000 samples, or there is no click to
    // compare with.
    for (std::size_t i = 5000; i + 5000 < clicks.size(); i += 7001)
        for (const float level : {0.1f, 0.3f, 0.3f, 0.2f, 0.1f}) clicks[i++] = level;
    Samples mended = benchmarks::Mix(inSound, clicks, 1);
    dsp::ClickRepair repair(0, inRate);
    constexpr std::size_t kBlock = 4096;
    const std::size_t context = repair.GetContext();
    for (std::size_t done = 0; done < mended.size(); done += kBlock) {
        // The same as done minus context, but never below 0, which an unsigned number could not
        // hold.
        const std::size_t first = done - std::min(done, context);
        const std::size_t end = std::min(done + kBlock + context, mended.size());
        // Hands over the block with its context on both sides and says which part to mend, counted
        // from the start of that window. With a context of 1,000, the second block would begin at
        // 3,096 and mend 1,000 to 5,096. The work is done in place, so the context on the left is
        // already mended.
        repair.Mend(&mended[first], end - first, done - first, std::min(done + kBlock, end) - first);
    }
    // Without any repair this would be 100, as the difference would be the clicks themselves.
    // Damage to the sound adds to it just as clicks that remain do.
    return {.subject = GetLevel(benchmarks::Mix(mended, inSound, -1)), .baseline = GetLevel(clicks) / 100};
}

const Comparison kClicksInChord("Sound: clicks left in a chord, in %", 1,
                                [] { return MeasureClicks(benchmarks::MakeChord(480'000)); });
const Comparison kClicksInVoice("Sound: clicks left in a voice, in %", 30,
                                [] { return MeasureClicks(benchmarks::MakeVoice(480'000)); });
const Comparison kClicksInQuietVoice("Sound: clicks left in a voice that is 40 dB quieter, in %", 2, [] {
    // Mixing into silence with a factor of 0.01 lowers the voice by 40 dB, while the clicks keep
    // their level.
    return MeasureClicks(benchmarks::Mix(Samples(480'000), benchmarks::MakeVoice(480'000), 0.01f));
});
const Comparison kClicksOnTelephone("Sound: clicks left in a voice on the telephone, in %", 30, [] {
    constexpr double kRate = 8000;
    dsp::Resample resample;
    resample.SetSampleRates(benchmarks::kSoundRate, kRate);
    resample.Initialize();
    // Forty seconds, so that about 320,000 samples remain at 8,000 a second.
    const Samples voice = benchmarks::MakeVoice(1'920'000);
    // Sized for the most that can come out, then cut to the number that Process returns.
    Samples sound(resample.GetOutputBufferSize(static_cast<std::uint32_t>(voice.size())));
    sound.resize(static_cast<std::size_t>(
        resample.Process(voice.data(), sound.data(), static_cast<std::int32_t>(voice.size()))));
    // The repair has to know the lower rate. A click still has five samples, which now last 0.6 ms
    // instead of 0.1.
    return MeasureClicks(sound, kRate);
});
const Comparison kClicksInDrums("Sound: clicks left in drums, in %", 90,
                                [] { return MeasureClicks(benchmarks::MakeDrums(480'000)); });

// ---- Hum

const Comparison kHum("Sound: error of music that hum was taken out of, in %", 25, [] {
    constexpr std::int64_t kLength = 480'000;
    const benchmarks::AudioStore store;
    Samples hum(kLength);
    // Adds 50, 100, 150, 250 and 350 Hz, each weaker the higher it is: 0.1 for the first, 0.02 for
    // 250 Hz.
    for (std::size_t i = 0; i < hum.size(); ++i)
        for (const int partial : {1, 2, 3, 5, 7})
            hum[i] += static_cast<float>(0.1 / partial * std::sin(2 * std::numbers::pi * 50 * partial * i / 48'000.0));
    const Samples music = benchmarks::MakeMusic(kLength);
    const auto document = MakeDocument(benchmarks::Mix(music, hum, 1));
    vtb::AudioSourceChannelGroup channels;
    document->GetAudioSourceChannelGroup(std::vector<std::uint64_t>{0}, channels);
    // The example is the hum alone, of which the operation is given the first 48,000 samples, one
    // second.
    const float* const example = hum.data();
    const boost::intrusive_ptr<vtb::DynamicSoundRemovalOperation> operation(
        new vtb::DynamicSoundRemovalOperation(u"", u"", document, channels, 0, kLength, &example, 48'000, {}));
    operation->ProcessStart(false);
    // Measured against the music before the hum was added, so hum that remains and music that is
    // lost both count.
    return CompareToIdeal(GetResult(*operation, 0, kLength), music);
});

// ---- Other sample rates

const Comparison kConversion("Sound: a conversion with the filter against aliases to one without", 1.5, [] {
    const auto store = std::make_shared<benchmarks::AudioStore>();
    const auto document = MakeDocument(benchmarks::MakeMusic(2'400'000));
    const auto convert = [=](bool antiAlias) {
        // Names the store in its body so that the copying capture takes it along. Otherwise the
        // store would be gone once the outer function has returned, while the conversions still
        // need it.
        return [=] {
            vtb::ConvertSampleTypeParameters parameters;
            parameters.sampleRate = 44'100;
            parameters.bitDepth = 32;
            parameters.channelLayout = document->GetAudioFormat().GetChannelLayout();
            parameters.antiAlias = antiAlias;
            const boost::intrusive_ptr<vtb::ConvertSampleTypeRenderOperation> operation(
                new vtb::ConvertSampleTypeRenderOperation(u"", u"", u"", document, parameters, false));
            operation->ProcessStart(false);
            (void)store;
        };
    };
    // The document is made beforehand and shared by both sides, so the timed work is the
    // conversion alone.
    return benchmarks::Pair{.subject = convert(true), .baseline = convert(false)};
});

// ---- The rest

const Comparison kDither("Sound: shaped dither to plain dither, 2 to 6 kHz, in %", 16, [] {
    // Each call has a dither of its own, so nothing is carried over from one shaping to the other.
    const auto measure = [](dsp::DitherShaping shaping) {
        dsp::Dither dither;
        dither.SetSampleRate(48'000);
        dither.SetDitheringType(dsp::DitherPDF(1), shaping, dsp::DitherAdaptive(0));
        dither.Initialize();
        // Silence goes in and is overwritten, so what comes out is the dither alone.
        Samples noise(48'000);
        float* const channel = noise.data();
        dither.Process(&channel, &channel, static_cast<std::int32_t>(noise.size()));
        double power = 0;
        // 81 tones, each with whole periods in the one second of noise, so that their powers can
        // be added.
        for (double frequency = 2000; frequency <= 6000; frequency += 50)
            power += std::pow(GetLevel(FindTone(noise, frequency)), 2);
        return std::sqrt(power);
    };
    // A limit of 16 percent means that shaping has to take about 16 dB out of this range.
    return Figures{.subject = measure(dsp::DitherShaping(1)), .baseline = measure(dsp::DitherShaping(0)) / 100};
});

const Comparison kPitch("Sound: parts of a gliding tone without a pitch, in %", 5, [] {
    Samples tone(480'000);
    double phase = 0;
    for (std::size_t i = 0; i < tone.size(); ++i) {
        const double time = static_cast<double>(i) / benchmarks::kSoundRate;
        // Counts periods, not radians. The pitch swings twice a second between about 91 and 158
        // Hz, and adding up small steps keeps the wave free of jumps while it changes.
        phase += 120 * std::exp2(0.4 * std::sin(4 * std::numbers::pi * time)) / benchmarks::kSoundRate;
        // Twelve partials of 0.05 each stay below 0.6 together, so the tone cannot clip.
        for (int partial = 1; partial <= 12; ++partial)
            tone[i] += static_cast<float>(0.05 * std::sin(2 * std::numbers::pi * partial * phase));
    }
    dsp::PitchCorrectDSP finder;
    // Channels and rate are set before the finder is initialized, and the profile is fetched only
    // after ProcessFinished.
    finder.SetChannels(1);
    finder.SetSampleRate(48'000);
    finder.Resume();
    finder.Initialize(true, false);
    const float* const channel = tone.data();
    finder.ProcessProfile(&channel, static_cast<int>(tone.size()), false);
    finder.ProcessFinished();
    std::vector<float> profile;
    finder.GetPitchProfile(profile);
    // An entry of exactly 0 stands for a part in which no pitch was found. The tone never pauses,
    // so each of them is a miss.
    return Figures{.subject = static_cast<double>(std::count(profile.begin(), profile.end(), 0.0f)),
                   .baseline = static_cast<double>(profile.size()) / 100};
});

const Comparison kSpeed("Sound: noise beside a tone that is played at speed 1.5, in %", 0.1, [] {
    constexpr double kSpeed = 1.5, kPitch = 1000;
    constexpr std::size_t kCycle = 480, kStart = 4800, kLength = 48'000;
    lumaudiodevice::HeardOutput output(1, kCycle);
    output.SetSpeed(kSpeed);
    Samples heard(kStart + kLength);
    std::size_t played = 0;
    for (std::size_t done = 0; done < heard.size(); done += kCycle) {
        // Feeds the output until it has enough for one cycle. At speed 1.5 a cycle of 480 takes
        // about 720 samples of input, so more than one round may be needed.
        while (const std::size_t missing = std::min(output.GetMissing(kCycle), kCycle)) {
            // The count of played samples runs on through all cycles, so that the tone has no
            // break where one piece of input meets the next.
            for (std::size_t i = 0; i < missing; ++i)
                output.GetRoom(0)[i] = static_cast<float>(
                    0.5 * std::sin(2 * std::numbers::pi * kPitch * static_cast<double>(played++) / 48'000));
            output.Add(missing);
        }
        float* const channel = heard.data() + done;
        output.Take(&channel, kCycle);
    }
    // Leaves out the first 0.1 seconds, until the output has settled, and keeps exactly one
    // second.
    const Samples settled(heard.begin() + kStart, heard.end());
    // At speed 1.5 the tone of 1,000 Hz is heard at 1,500 Hz. The ideal is found in the sound
    // itself, so its level and delay do not count as errors, only what lies beside the tone.
    return CompareToIdeal(settled, FindTone(settled, kSpeed * kPitch));
});

}  // namespace
