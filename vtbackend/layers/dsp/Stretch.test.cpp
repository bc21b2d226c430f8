/*
 * Checks both stretchers by what can be heard or counted in their output: where onsets fall,
 * pitch, level, and equality to the last bit where block sizes or starting points must not matter.
 * Stretch drives a StretchEngine, which says how much input it wants for a given output;
 * StretchStream drives a RadiusStream, which takes pieces of a fixed size and says how much came
 * out. Signals are mostly functions of the frame, so that a test can have them from any place on.
 */
#include "vtbackend/layers/dsp/Stretch.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <functional>
#include <numbers>
#include <numeric>
#include <random>
#include <vector>

using namespace dsp::stretch;

namespace {

using Signal = std::function<float(std::size_t channel, std::int64_t frame)>;

constexpr std::int32_t kRate = 48000;

zodedezezuriz::AudioFormat MakeFormat(std::uint64_t inChannels, std::int32_t inRate = kRate) {
    return zodedezezuriz::AudioFormat::CreateDefaultAudioFormat(inChannels, inRate);
}

/// Stretches a signal as a clip is: it asks for input, block by block, and takes the blocks' lengths in turn. What lies
/// before the start is unheard.
std::vector<std::vector<float>> Stretch(double inRatio, const zodedezezuriz::AudioFormat& inFormat,
                                        std::int64_t inFrames, const Signal& inSignal,
                                        const std::vector<std::int64_t>& inBlocks = {1000}, std::int64_t inStart = 0) {
    // No block in inBlocks may be longer than the 8192 frames given here, the most that the engine
    // is prepared for at once.
    StretchEngine engine({.ratio = inRatio, .mode = 1}, inFormat, inFrames, 8192);
    std::vector<std::vector<float>> output(inFormat.GetChannelCount(),
                                           std::vector<float>(static_cast<std::size_t>(inFrames)));
    std::vector<float*> channels;
    for (auto& channel : output) channels.push_back(channel.data());
    engine.StartStreaming(inStart);
    // The engine may begin before inStart, so the input is read from where it says and not from
    // inStart divided by the ratio.
    std::int64_t read = engine.GetInputPosition();
    // Negative as long as the output lies before the start. A start at 8000 for which the engine
    // begins at 5000 gives -3000.
    for (std::int64_t done = engine.GetOutputPosition() - inStart, turn = 0; done < inFrames; ++turn) {
        // The unheard part is cut so that a block ends exactly at 0; otherwise one block would be
        // partly heard, and the output is either null or not for a whole block.
        const std::int64_t count =
            std::min(inBlocks[static_cast<std::size_t>(turn) % inBlocks.size()], done < 0 ? -done : inFrames - done);
        const std::int64_t wanted = engine.GetNextBufferInputSamples(count);
        // Fetched anew for each block, since the call above sets the buffers up for the count it
        // answers.
        float** const input = engine.GetUtilityBuffers();
        for (std::size_t channel = 0; channel < output.size(); ++channel)
            for (std::int64_t i = 0; i < wanted; ++i) input[channel][i] = inSignal(channel, read + i);
        engine.Process(count, input, done < 0 ? nullptr : channels.data(), wanted, std::max<std::int64_t>(done, 0));
        read += wanted;
        done += count;
    }
    // Twice as long a sound uses half the input: 48000 frames at a ratio of 2 need about 24000.
    // The engine may read somewhat ahead, hence the tolerance, which grows for ratios below 1 as
    // more input goes into the same output.
    const double expected = static_cast<double>(inStart + inFrames) / inRatio;
    EXPECT_NEAR(static_cast<double>(read), expected, 0.1 * kRate / std::min(1.0, inRatio)) << "input used";
    return output;
}

// Peaks at 0.5. The frame is just the phase, so callers bend it to get a sweep, such as frame *
// frame / 1000.
float GetSine(double inFrequency, std::int64_t inFrame, std::int32_t inRate = kRate) {
    return static_cast<float>(0.5 *
                              std::sin(2 * std::numbers::pi * inFrequency * static_cast<double>(inFrame) / inRate));
}

/// The frames at which a sound begins after at least a tenth of a second without one.
std::vector<std::int64_t> FindOnsets(const std::vector<float>& inSamples, std::int32_t inRate) {
    constexpr float kLoud = 0.15f;
    std::vector<std::int64_t> onsets;
    // Far enough back that a sound at frame 0 counts as an onset.
    std::int64_t lastLoud = -inRate;
    for (std::int64_t i = 0; i < static_cast<std::int64_t>(inSamples.size()); ++i) {
        if (std::abs(inSamples[static_cast<std::size_t>(i)]) < kLoud) continue;
        // More than a hundredth of a second since the last loud sample, 480 frames at 48000 Hz.
        // The dips of a wave through zero are far shorter, 0.7 ms from one to the next at 700 Hz,
        // and so don't split a sound.
        if (i - lastLoud > inRate / 100) onsets.push_back(i);
        lastLoud = i;
    }
    return onsets;
}

}  // namespace

// Strokes that ring for 60 ms over quiet noise. Each is heard once, where it belongs, however long it has been going
// on.
TEST(StretchEngine, KeepsEveryOnsetInItsPlace) {
    // The ten minutes at 8000 Hz would show a drift: the last strokes must be as close to their
    // places as the first.
    const struct {
        double ratio;
        std::int32_t sampleRate, seconds;
    } kCases[] = {{0.5, 48000, 20},  {0.8, 44100, 20}, {0.99, 48000, 20},
                  {1.25, 8000, 600}, {1.5, 96000, 10}, {2.0, 48000, 20}};
    for (const auto& [ratio, rate, seconds] : kCases) {
        const std::int64_t distance = rate * 31 / 100;  // no multiple of a grain
        std::vector<float> stroke;
        for (std::int64_t i = 0; i < distance; ++i) {
            const double time = static_cast<double>(i) / rate;
            // A cosine, so that the stroke is at its loudest on its first frame and the onset is
            // found there. It falls below the 0.15 of FindOnsets after some 27 ms.
            stroke.push_back(
                static_cast<float>(0.9 * std::exp(-time / 0.015) * std::cos(2 * std::numbers::pi * 700 * time)));
        }
        std::minstd_rand random;
        const auto strokes = [&](std::size_t, std::int64_t frame) {
            // Noise from 0 to 0.02, too quiet to be taken for an onset.
            return stroke[static_cast<std::size_t>(frame % distance)] +
                   static_cast<float>(random()) / 2147483648.0f * 0.02f;
        };
        const auto output = Stretch(ratio, MakeFormat(1, rate), std::int64_t(rate) * seconds, strokes)[0];
        const auto onsets = FindOnsets(output, rate);
        // Rounded up, as the first stroke is at frame 0. At 0.5 and 48000 Hz they are 7440 frames
        // apart, and 960000 / 7440 = 129.03 gives 130.
        const auto expected = static_cast<std::size_t>(
            std::ceil(static_cast<double>(output.size()) / (static_cast<double>(distance) * ratio)));
        ASSERT_EQ(onsets.size(), expected) << "at " << ratio;
        for (std::size_t i = 0; i < onsets.size(); ++i)
            ASSERT_NEAR(static_cast<double>(onsets[i]) / rate,
                        static_cast<double>(distance) * ratio * static_cast<double>(i) / rate, 0.004)
                << "stroke " << i << " at " << ratio;
    }
}

// The hiss is louder than the drum in all but its lowest frequencies.
TEST(StretchEngine, FindsABassDrumUnderHiss) {
    constexpr std::int64_t kDistance = kRate / 2;
    for (const double ratio : {0.8, 1.05, 1.25}) {
        std::minstd_rand random;
        const auto drumAndHiss = [&](std::size_t channel, std::int64_t frame) {
            const double time = static_cast<double>(frame % kDistance) / kRate;
            const double drum = 0.8 * std::exp(-time / 0.07) * std::sin(2 * std::numbers::pi * 55 * time);
            return static_cast<float>(drum + 0.4 * (static_cast<double>(random()) / 1073741824.0 - 1));
        };
        const auto output = Stretch(ratio, MakeFormat(1), 8 * kRate, drumAndHiss)[0];
        const auto distance = static_cast<std::int64_t>(kDistance * ratio);
        // From the second beat on, and not up to the very end, so that the search on both sides
        // stays within the output.
        for (std::int64_t beat = distance; beat + distance < 8 * kRate; beat += distance) {
            // How well the drum's first wave fits, and where best.
            std::pair<double, std::int64_t> best{0, 0};
            // 20 ms to either side in steps of a quarter of a millisecond. That is more than one
            // wave of 55 Hz, 18 ms, so a drum that is off by a whole wave would be found out.
            for (std::int64_t offset = -kRate / 50; offset <= kRate / 50; offset += 12) {
                double sum = 0;
                for (std::int64_t i = 0; i < kRate / 55; ++i)
                    sum += output[static_cast<std::size_t>(beat + offset + i)] * GetSine(55, i);
                best = std::max(best, {sum, offset});
            }
            // 160 frames, or 3.3 ms.
            EXPECT_LE(std::abs(best.second), kRate / 300) << "at " << ratio << ", " << beat;
        }
    }
}

// Far more than half a minute, after which a stream need not begin at the sound's start.
TEST(StretchEngine, GivesTheSameWhereverTheStreamBegan) {
    constexpr std::int32_t kLowRate = 8000;
    constexpr std::int64_t kLength = 130 * kLowRate;
    const auto signal = [](std::size_t, std::int64_t frame) {
        // The pitch rises all the time, so a part taken from the wrong place can't match by
        // chance.
        return GetSine(220 + 0.0001 * static_cast<double>(frame), frame, kLowRate);
    };
    for (const double ratio : {0.8, 1.01, 1.7}) {
        const auto whole = Stretch(ratio, MakeFormat(1, kLowRate), kLength, signal)[0];
        for (const std::int64_t start : {1, 30, 31, 61, 119, 125}) {
            // Other blocks than for the whole, too. The last part ends at 126 s, within the 130
            // that were made.
            const auto part = Stretch(ratio, MakeFormat(1, kLowRate), kLowRate, signal, {777}, start * kLowRate)[0];
            EXPECT_TRUE(std::equal(part.begin(), part.end(), whole.begin() + start * kLowRate)) << start << " s";
        }
    }
}

TEST(StretchEngine, KeepsPitchAndLevelOfATone) {
    for (const double ratio : {0.25, 0.5, 0.9, 1.0, 1.01, 1.3, 2.0, 4.0}) {
        for (const double frequency : {40.0, 60.0, 440.0, 3000.0}) {
            const auto output = Stretch(ratio, MakeFormat(1), 2 * kRate,
                                        [&](auto, std::int64_t frame) { return GetSine(frequency, frame); })[0];
            int crossings = 0;
            for (std::size_t i = 1; i < output.size(); ++i) crossings += output[i - 1] < 0 && output[i] >= 0;
            // A tone whose pitch followed the ratio would miss this by far: 440 Hz must give 880
            // crossings in two seconds, give or take 2.88.
            EXPECT_NEAR(crossings, 2 * frequency, 2 + 0.002 * frequency) << frequency << " Hz at " << ratio;
            for (std::size_t start = 0; start + 4800 <= output.size(); start += 4800) {  // whole periods
                double sum = 0;
                for (std::size_t i = start; i < start + 4800; ++i) sum += double{output[i]} * output[i];
                // The root of twice the mean square is the peak of a sine, here 0.5. It holds for
                // whole periods, and 4800 frames have 4 of them at 40 Hz and 300 at 3000 Hz.
                EXPECT_NEAR(std::sqrt(sum / 4800 * 2), 0.5, 0.02) << frequency << " Hz at " << ratio << ", " << start;
            }
        }
    }
}

// Also where streams can begin. Each window holds whole periods.
TEST(StretchEngine, KeepsALongToneSteady) {
    // 1200 frames, 11 periods of 440 Hz.
    constexpr std::int64_t kWindow = kRate / 40;
    for (const double ratio : {0.8, 1.013}) {
        // 32 seconds go beyond the 25 between anchors in StretchEngine.cpp, and so does the input
        // at both ratios. The tone repeats each second without a seam, as that holds 440 whole
        // periods.
        const auto output = Stretch(ratio, MakeFormat(1), 32 * kRate,
                                    [](auto, std::int64_t frame) { return GetSine(440, frame % kRate); })[0];
        for (auto start = output.begin(); output.end() - start >= kWindow; start += kWindow)
            ASSERT_NEAR(std::sqrt(2 * std::inner_product(start, start + kWindow, start, 0.0) / kWindow), 0.5, 0.005)
                << "at " << ratio << ", " << start - output.begin();
    }
}

// The second channel is the first one turned over and quieter, which a sum of channels must not lose.
TEST(StretchEngine, TreatsAllChannelsAlikeWhateverTheBlocks) {
    for (const double ratio : {0.6, 1.7}) {
        const auto signal = [](std::size_t channel, std::int64_t frame) {
            const float sample = GetSine(110, frame) + 0.5f * GetSine(1234, frame * frame / 40000);
            // The first two channels cancel each other out when added.
            return channel == 1 ? -sample : channel == 2 ? 0.5f * sample : sample;
        };
        const auto whole = Stretch(ratio, MakeFormat(3), kRate, signal, {8192});
        for (std::size_t i = 0; i < whole[0].size(); ++i) {
            // Exact, since neither a change of sign nor halving rounds these floats. A join made
            // at another place in one channel would break it.
            ASSERT_EQ(whole[1][i], -whole[0][i]);
            ASSERT_EQ(whole[2][i], 0.5f * whole[0][i]);
        }
        EXPECT_EQ(Stretch(ratio, MakeFormat(3), kRate, signal, {1, 64, 1000, 7, 8192}), whole);
    }
}

TEST(StretchEngine, LeavesSoundAsItIsAtARatioOfOne) {
    const auto signal = [](std::size_t, std::int64_t frame) { return GetSine(100, frame * frame / 1000); };
    const auto output = Stretch(1.0, MakeFormat(1), kRate, signal)[0];
    // The same frame at the same place, so this also shows that there is no delay.
    for (std::size_t i = 0; i < output.size(); ++i) ASSERT_EQ(output[i], signal(0, static_cast<std::int64_t>(i))) << i;
}

TEST(StretchEngine, BearsRatiosAndSamplesThatAreNone) {
    // Nothing is expected of the sound; the engine has to get through a hundred blocks with ratios
    // that can't be followed and with a NaN in every hundredth sample.
    for (const double ratio : {0.0, -1.0, 1e-9, 1e9, std::nan("")}) {
        StretchEngine engine({.ratio = ratio, .mode = 1}, MakeFormat(2), 0, 512);
        engine.StartStreaming();
        std::vector<float> left(512), right(512);
        float* const output[] = {left.data(), right.data()};
        for (int block = 0; block < 100; ++block) {
            const std::int64_t wanted = engine.GetNextBufferInputSamples(512);
            float** const input = engine.GetUtilityBuffers();
            for (std::int64_t i = 0; i < wanted; ++i) input[0][i] = input[1][i] = i % 100 ? 0.1f : std::nanf("");
            engine.Process(512, input, output, wanted, 0);
        }
    }
}

namespace {

/// Streams a recording in pieces as the alignment of speech does, with room for two of them at a time.
std::vector<float> StretchStream(radius::RadiusStream& ioStream, const std::vector<float>& inSamples,
                                 std::size_t inPiece = 1000) {
    // Twice a piece is enough for ratios below 2; what doesn't fit comes with later calls.
    std::vector<float> output, room(2 * inPiece);
    float* const target = room.data();
    std::int32_t produced = 0;
    // Goes on past the end of the input, with counts of 0, until the stream has given out what it
    // still held.
    for (std::size_t done = 0; !ioStream.IsFinished(); done += inPiece) {
        std::vector<float> piece(inPiece, 9.0f);  // behind the recording's end, where it counts for nothing
        const std::size_t count = done < inSamples.size() ? std::min(inPiece, inSamples.size() - done) : 0;
        if (count > 0) std::copy_n(&inSamples[done], count, piece.begin());
        const float* const source = piece.data();
        // A whole piece goes with -1, the rest with its length. 480321 frames make 480 whole
        // pieces, one with 321 and then zeros; a recording that ends with a whole piece is closed
        // by the first 0.
        EXPECT_TRUE(ioStream.Process(&source, &target, static_cast<std::int32_t>(room.size()),
                                     count == inPiece ? -1 : static_cast<std::int32_t>(count), produced));
        output.insert(output.end(), room.begin(), room.begin() + produced);
    }
    return output;
}

}  // namespace

TEST(RadiusStream, FollowsItsPoints) {
    std::vector<float> input(10 * kRate + 321);
    std::vector<double> expected;  // seconds
    radius::RadiusEngine* const engine = radius::RadiusEngine::Create();
    radius::RadiusStream* const stream = engine->Open({.sampleRate = kRate, .quality = 3, .pieceSize = 1000});
    double output = 0;  // of the second that begins
    for (int second = 0; second < 10; ++second) {
        // 0.7, 1.0 and 1.8 in turn. Ten seconds of input give 3 * 3.5 + 0.7 = 11.2 of output, and
        // the last 321 frames still go by 0.7.
        const double ratio = second % 3 == 0 ? 0.7 : second % 3 == 1 ? 1.0 : 1.8;
        stream->AddStretchPoint(second * kRate, static_cast<float>(ratio));
        for (const double offset : {0.1, 0.55}) {
            // A place within a second moves by that second's ratio, after all the output before
            // it: 0.1 into the third second lies at 1.7 + 0.18 = 1.88.
            expected.push_back(output + offset * ratio);
            const auto start = static_cast<std::size_t>((second + offset) * kRate);
            // 24 frames are a quarter of the 96 in a period, so the tone starts at its peak and
            // its first frame is the onset.
            for (std::size_t i = 0; i < 2000; ++i) input[start + i] = GetSine(500, static_cast<std::int64_t>(i) + 24);
        }
        output += ratio;
    }
    const auto result = StretchStream(*stream, input);
    EXPECT_NEAR(static_cast<double>(result.size()), output * kRate + 321 * 0.7, 2);
    const auto onsets = FindOnsets(result, kRate);
    ASSERT_EQ(onsets.size(), expected.size());
    for (std::size_t i = 0; i < onsets.size(); ++i)
        EXPECT_NEAR(static_cast<double>(onsets[i]) / kRate, expected[i], 0.004) << i;

    std::int32_t produced = 0;
    const float* const source = input.data();
    float* const target = input.data();
    EXPECT_FALSE(stream->Process(&source, &target, 10, -1, produced)) << "after the end";
    // Closing leaves the object in place, so it can still be asked; it goes with the engine, which
    // owns it.
    stream->Close();
    EXPECT_FALSE(stream->Process(&source, &target, 10, 0, produced)) << "once closed";
    radius::RadiusEngine::Destroy(engine);
}

// Grains may be longer than the search for the next one goes.
TEST(RadiusStream, GivesTheSameWhateverThePieces) {
    constexpr std::int32_t kHighRate = 96000;
    // A multiple of 64 but not of 8192, so one run ends with a count of 0 and the other with 1280
    // frames.
    std::vector<float> input(3 * kHighRate);
    for (std::size_t i = 0; i < input.size(); ++i)
        input[i] = GetSine(60, static_cast<std::int64_t>(i), kHighRate) +
                   0.3f * GetSine(611, static_cast<std::int64_t>(i), kHighRate);
    // 100 ms are 9600 frames at this rate, more than even the larger piece holds.
    for (const float window : {30.0f, 37.0f, 100.0f}) {
        const auto stretch = [&](std::uint32_t inPiece) {
            radius::RadiusStream stream({.sampleRate = kHighRate, .adaptiveWindow = window, .pieceSize = inPiece});
            stream.AddStretchPoint(0, 0.5f);
            return StretchStream(stream, input, inPiece);
        };
        EXPECT_EQ(stretch(64), stretch(8192)) << window;
    }
}
