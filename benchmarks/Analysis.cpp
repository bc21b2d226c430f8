/*
 * Compares the cost of loudness statistics, time stretching and the alignment of two recordings
 * with that of simpler work. Each Comparison gets a name, a number and a lambda that prepares the
 * data and returns either a Pair of callables, which share the data through captured pointers, or
 * Figures that are measured already. For the alignment, FindPath and FindPathPlainly search the
 * same Recordings, and MeasureMemory runs FindPath in a child process. The random values made here
 * come from generators with their default seed, so they are the same in each run.
 */
#include "vtbackend/AsyncOperations/analysis/AnalyzeAudioSourceSequenceOperation.h"
#include "vtbackend/AsyncOperations/analysis/AudioStatisticsAnalyzer.h"
#include "vtbackend/AsyncOperations/analysis/speech/WarpPath.h"
#include "vtbackend/layers/dsp/Filtering.h"
#include "vtbackend/layers/dsp/Stretch.h"
#include "vtbackend/layers/vuridevideraz/Utility.h"

#include "Harness.h"
#include "HourOfStereo.h"

#include <sys/resource.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <cmath>
#include <fstream>
#include <iostream>
#include <limits>
#include <memory>
#include <random>
#include <vector>

namespace {

using benchmarks::Comparison;
using benchmarks::Pair;

std::vector<float> MakeSound(std::size_t inFrames) {
    std::vector<float> samples(inFrames);
    std::minstd_rand random;
    // The remainder keeps the phase below 3,000 radians. Without it, the 2.9 million frames for
    // the stretching would bring it to some 88,000, where floats are almost 0.008 apart and the
    // sine turns coarse.
    for (std::size_t i = 0; i < inFrames; ++i)
        samples[i] = 0.3f * std::sin(0.03f * static_cast<float>(i % 100000)) + 1e-10f * static_cast<float>(random());
    return samples;
}

const Comparison kStatistics("Analysis: statistics and loudness to reading, loudness and extremes", 1.5, [] {
    const auto hour = std::make_shared<benchmarks::HourOfStereo>();
    return Pair{
        .subject =
            [=] {
                const vtb::AudioAnalyzer::Ptr analyzer(new vtb::AudioStatisticsAnalyzer(50, false, false, true, false));
                const vtb::AsyncOperation::Ptr operation(
                    new vtb::AnalyzeAudioSourceSequenceOperation(u"", u"", hour->sequence, {0, 1}, analyzer));
                operation->ProcessStart(false);
            },
        .baseline =
            [=] {
                constexpr std::int64_t kBlock = 4096;
                hour->Read(kBlock);
                std::vector<float> samples = MakeSound(kBlock);
                const float* const channels[] = {samples.data(), samples.data()};
                dsp::Itu1770 meter;
                meter.Init(kBlock, 48'000, {1, 2});
                for (std::int64_t done = 0; done < hour->kLength; done += kBlock) {
                    meter.Process(channels, kBlock);
                    for (const float* const channel : channels) {
                        float minimum = 0, maximum = 0;
                        vuridevideraz::utility::MinMax(kBlock, channel, minimum, maximum);
                        benchmarks::Keep(maximum);
                    }
                }
            }};
});

const Comparison kStretching("Stretching by 1.25 to resampling in the best quality", 6.0, [] {
    constexpr std::int64_t kFrames = 60 * 48'000, kBlock = 4096;
    // One second more than kFrames, because both sides read past it. The resampler takes 704 whole
    // blocks, which end at frame 2,883,584 instead of 2,880,000, and the stretcher takes as much
    // as it asks for.
    const auto sound = std::make_shared<std::vector<float>>(MakeSound(kFrames + 48'000));
    return Pair{.subject =
                    [=] {
                        const auto format = zodedezezuriz::AudioFormat::CreateDefaultAudioFormat(2, 48'000);
                        dsp::stretch::StretchEngine engine({.ratio = 1.25, .mode = 1}, format, kFrames, kBlock);
                        engine.StartStreaming();
                        std::vector<float> left(kBlock), right(kBlock);
                        float* const output[] = {left.data(), right.data()};
                        std::int64_t read = 0;
                        // Counts output, not input: 2,880,000 frames times 5/4 are 3,600,000,
                        // which takes 879 blocks. The engine decides how much input a block needs,
                        // so the read position advances by that count and not by kBlock.
                        for (std::int64_t done = 0; done < kFrames * 5 / 4; done += kBlock) {
                            const std::int64_t count = engine.GetNextBufferInputSamples(kBlock);
                            const float* const input[] = {sound->data() + read, sound->data() + read};
                            engine.Process(kBlock, input, output, count, 0);
                            read += count;
                        }
                    },
                .baseline =
                    [=] {
                        for (int channel = 0; channel < 2; ++channel) {
                            dsp::Resample resample;
                            resample.SetSampleRates(48'000, 60'000);
                            resample.Initialize();
                            std::vector<float> output(resample.GetOutputBufferSize(kBlock));
                            for (std::int64_t done = 0; done < kFrames; done += kBlock)
                                resample.Process(sound->data() + done, output.data(), kBlock);
                        }
                    }};
});

struct Recordings {
    Recordings(std::uint64_t inFrames) {
        std::minstd_rand random;
        for (vtb::array* const features : {&reference, &studio}) {
            features->resize(8, inFrames);
            std::generate_n(features->data(), features->size(),
                            [&] { return static_cast<float>(random()) / 2147483648.0f - 0.5f; });
        }
        energies.resize(inFrames, 1);
        energies.fill(0.0f);
        // Frames 81 to 99 of every hundred are a pause, far below the -25 that appears in both
        // searches.
        for (std::uint64_t i = 0; i < inFrames; ++i)
            if (i % 100 > 80) energies.data()[i] = -60.0f;  // pauses
        // Both ends are loud; the last of 8,000 frames would otherwise lie in a pause. There must
        // be at least one frame, since the unsigned inFrames - 1 wraps around at zero.
        energies.data()[0] = energies.data()[inFrames - 1] = 0.0f;
    }
    vtb::array reference, studio, energies;
};

void FindPath(const Recordings& inRecordings) {
    const std::atomic<bool> cancel{false};
    volatile float progress = 0;
    vtb::array warp;
    std::int32_t offset = 0;
    // A stream without a buffer drops its output and goes into a failed state. Setting the buffer
    // again below also clears that state, so that later output appears.
    std::streambuf* const output = std::cout.rdbuf(nullptr);  // which the search tells what it does
    vtb::FindWarpPath(inRecordings.reference, inRecordings.energies, inRecordings.studio, inRecordings.energies, -25.0f,
                      false, 5, warp, offset, {0, 100, &cancel, &progress});
    std::cout.rdbuf(output);
}

/// The search as one would write it down: cell by cell, and for each the steps that lead there.
void FindPathPlainly(const Recordings& inRecordings) {
    struct Step {
        std::size_t reference, studio;
        float weight;
    };
    // The weight is the larger of the two distances. The order matters: the loop below tries the
    // first three anywhere, and the last four only in silence.
    static constexpr Step kSteps[] = {{1, 1, 1}, {2, 1, 2}, {1, 2, 2}, {3, 1, 3}, {1, 3, 3}, {4, 1, 4}, {1, 4, 4}};
    const std::size_t frames = inRecordings.reference.cols(), values = inRecordings.reference.rows();
    const auto multiply = [&](const float* a, const float* b) {
        float sum = 0;
        for (std::size_t i = 0; i < values; ++i) sum += a[i] * b[i];
        return sum;
    };
    std::vector<float> lengths(frames);
    for (std::size_t i = 0; i < frames; ++i)
        lengths[i] = std::sqrt(multiply(inRecordings.reference.column(i), inRecordings.reference.column(i)));
    // No step goes back more than four studio frames, so five rows used in turn are enough.
    // Infinity marks cells that no path reaches; the zero set below is the only start.
    std::vector<std::vector<float>> costs(5, std::vector<float>(frames + 1, std::numeric_limits<float>::infinity()));
    std::vector<unsigned char> steps((frames + 1) * (frames + 1));
    costs[0][0] = 0;
    for (std::size_t studio = 1; studio <= frames; ++studio) {
        const float* const features = inRecordings.studio.column(studio - 1);
        const float length = std::sqrt(multiply(features, features));
        const float* const energies = inRecordings.energies.data();
        // As studio counts from 1, these are the frames before, at and after the current one, and
        // the bounds keep the indexes inside. Of a pause at frames 81 to 99, frames 82 to 98 count
        // as silent.
        const bool isSilent = studio > 1 && studio < frames && energies[studio - 2] < -25 &&
                              energies[studio - 1] < -25 && energies[studio] < -25;
        for (std::size_t reference = 1; reference <= frames; ++reference) {
            const float product = multiply(inRecordings.reference.column(reference - 1), features);
            // One minus the cosine between the two columns: 0 for the same direction, 2 for
            // opposite ones. Rounding can lift the cosine just above 1, and the floor keeps costs
            // from sinking along a path.
            const float difference = std::max(0.0f, 1 - product / (lengths[reference - 1] * length));
            float best = std::numeric_limits<float>::infinity();
            unsigned char chosen = 0;
            for (unsigned char i = 0; i < (isSilent ? 7 : 3); ++i) {
                const Step& step = kSteps[i];
                if (reference < step.reference || studio < step.studio) continue;
                const float cost =
                    costs[(studio - step.studio) % 5][reference - step.reference] + step.weight * difference;
                if (cost >= best) continue;
                best = cost;
                chosen = i;
            }
            costs[studio % 5][reference] = best;
            steps[studio * (frames + 1) + reference] = chosen;
        }
        // Row 5 reuses row 0, where the zero of the start would otherwise remain and let a path
        // begin at studio frame 5.
        costs[studio % 5][0] = std::numeric_limits<float>::infinity();
    }
    benchmarks::Keep(steps);
}

const Comparison kPath("Speech alignment: the path to a plain search", 0.2, [] {
    const auto recordings = std::make_shared<Recordings>(8000);
    return Pair{.subject = [=] { FindPath(*recordings); }, .baseline = [=] { FindPathPlainly(*recordings); }};
});

/// The most memory that a search takes beyond what there is now, in bytes; measured in a process of its own.
double MeasureMemory(std::uint64_t inFrames) {
    const auto getResidentBytes = [] {
        std::ifstream file("/proc/self/statm");
        double total = 0, resident = 0;
        file >> total >> resident;
        return resident * static_cast<double>(::sysconf(_SC_PAGESIZE));
    };
    const double before = getResidentBytes();
    const pid_t child = ::fork();
    if (child == 0) {
        // The recordings are made in the child too, so their memory counts. Leaving through _exit
        // skips exit handlers and static destructors, and does not flush stdio buffers copied from
        // the parent.
        FindPath(Recordings(inFrames));
        ::_exit(0);
    }
    rusage usage{};
    ::wait4(child, nullptr, 0, &usage);
    // Linux gives ru_maxrss in kilobytes. It includes the pages inherited from the parent, hence
    // the subtraction.
    return static_cast<double>(usage.ru_maxrss) * 1024 - before;
}

const Comparison kMemory("Speech alignment: memory for two recordings of 10 minutes to 512 MB", 1.0, [] {
    // That makes 112,500 frames. A table of steps like that of FindPathPlainly would take 112,501
    // squared bytes, more than 12 GB.
    constexpr std::uint64_t kFrames = 600ull * 48'000 / 256;
    return benchmarks::Figures{MeasureMemory(kFrames), 512.0 * 1024 * 1024};
});

}  // namespace
