/*
 * Measures edits, reads, peak drawing and peak memory of audio channels against simpler work on
 * similar data. Stereo writes a file into the current store, lays blocks that play it end to end
 * and computes the peaks; StoredStereo keeps the store alive around it. Comparisons that cut do so
 * on a copy of a Stereo, so the uncut one remains for the other side. The memory figures are
 * differences of allocated bytes, taken while the peaks are still held.
 */
#include "AudioStore.h"
#include "Harness.h"
#include "Memory.h"

#include "vtbackend/AudioFileSubSystem/VirtualAudioFile.h"
#include "vtbackend/AudioSourceSequence/AudioSourceChannel.h"

#include <algorithm>
#include <memory>
#include <random>
#include <string>
#include <vector>

namespace {

using vtb::AudioSourceBlock;
using vtb::AudioSourceChannel;
using vtb::pk::PeakChannel;

constexpr std::int64_t kSecond = 48'000, kMinute = 60 * kSecond, kHour = 60 * kMinute;

std::vector<float> MakeAudio(std::int64_t inFrames) {
    std::vector<float> audio(static_cast<std::size_t>(inFrames));
    std::mt19937 random;
    // The generator yields 32 bits, which the factor brings to 0 to 2, and so the sample to -1 to
    // 1: 2,147,483,648 becomes 0. The default seed gives the same audio on each call.
    for (float& sample : audio) sample = static_cast<float>(random()) * 0x1p-31f - 1;
    return audio;
}

/// The two channels of a document with their overview. It plays a file several times, so that ten hours fit on the
/// disk.
class Stereo {
public:
    Stereo(std::int64_t inFileLength, std::int64_t inTimes) {
        const auto file =
            vtb::afs::AudioFileSystem::AudioFileCreateNormal(kSecond, zodedezezuriz::CreateStereoChannelLayout());
        std::vector<float> left = MakeAudio(kMinute), right = left;
        // Writes whole minutes only, so the file length has to be a multiple of one: 90 seconds
        // would become 120.
        for (std::int64_t start = 0; start < inFileLength; start += kMinute)
            file->WriteChannels(start, kMinute, {left.data(), right.data()}, 0, 0);
        for (std::uint64_t i = 0; i < 2; ++i) {
            const auto source = vtb::AudioSource::Create(file, i);
            mChannels.push_back(AudioSourceChannel::Create(i, zodedezezuriz::kAudioChannelLabel_Discrete, kSecond));
            // Each block plays the same file, so ten hours take 60 blocks of ten minutes. The
            // peaks are computed once, after the last block is in place.
            for (std::int64_t start = 0; start < inTimes * inFileLength; start += inFileLength)
                mChannels.back()->AddAudioSourceBlock(AudioSourceBlock::Create(start, start + inFileLength, 0, source),
                                                      true);
            mChannels.back()->RecalcPeakData(nullptr, 0, inTimes * inFileLength, nullptr);
        }
    }
    // The members are pointers, so a default copy would share the channels, and cutting the copy
    // would cut the other one too.
    Stereo(const Stereo& inOther) {
        for (const auto& channel : inOther.mChannels) mChannels.push_back(AudioSourceChannel::CreateByCopy(channel));
    }

    void Read() const {
        constexpr std::int64_t kBlock = 1 << 16;
        std::vector<float> block(kBlock);
        for (std::int64_t start = 0; start < mChannels[0]->GetDuration(); start += kBlock) {
            // Both channels go into the same block, one over the other, as only the time matters.
            // Even the last request asks for a full block, though 47,104 frames are left of an
            // hour.
            for (const auto& channel : mChannels) channel->GetAudioData(start, kBlock, block.data(), false);
            benchmarks::Keep(block);
        }
    }
    /// 10,000 random cuts of up to ten seconds, each pasted elsewhere.
    void CutAndPaste() {
        const std::int64_t duration = mChannels[0]->GetDuration();
        std::mt19937_64 random;
        for (int i = 0; i < 10'000; ++i) {
            // From 1 to 480,000 frames. The channel has to be longer than that, or the remainders
            // below have no valid range. The duration is taken once, before the first cut.
            const auto length = static_cast<std::int64_t>(1 + random() % (10 * kSecond));
            const auto from = static_cast<std::int64_t>(random() % static_cast<std::uint64_t>(duration - length));
            const auto to = static_cast<std::int64_t>(random() % static_cast<std::uint64_t>(duration - length));
            // Both channels get the same cut and the same target, so they stay in step. The blocks
            // are copied before they are removed, since afterwards there would be nothing to
            // paste.
            for (const auto& channel : mChannels) {
                vtb::AudioSelection part{{0, channel->CopyAllBlocksInTimeRangeExact(from, from + length)}};
                channel->RemoveAudio(from, from + length, true);
                SetStartOffsetOfSelection(part, to);
                channel->AddAudioSourceBlocks(part[0], false);
            }
        }
    }
    // Both of one channel.
    void Draw(unsigned inPixels, double inSamplesPerPixel) const {
        // Two floats for each pixel, multiplied as size_t so that the product cannot wrap around
        // in 32 bits.
        std::vector<float> pairs(2 * std::size_t(inPixels));
        mChannels[0]->GetPeakData(0, inSamplesPerPixel, inPixels, pairs.data(), 1.0f, false);
        benchmarks::Keep(pairs);
    }
    void ReadFirst(std::int64_t inCount) const {
        std::vector<float> samples(static_cast<std::size_t>(inCount));
        mChannels[0]->GetAudioData(0, inCount, samples.data(), false);
        benchmarks::Keep(samples);
    }

private:
    std::vector<AudioSourceChannel::Ptr> mChannels;
};

/// The store outlives what lies in it.
struct StoredStereo {
    StoredStereo(std::int64_t inFileLength, std::int64_t inTimes) : audio(inFileLength, inTimes) {}
    const benchmarks::AudioStore store;
    // Being const, it can be read and drawn but not cut; whoever wants to cut has to copy it
    // first.
    const Stereo audio;
};

const benchmarks::Comparison kCuts("Hour of stereo: 10,000 cuts, pasted elsewhere, to reading it once", 10.0, [] {
    const auto hour = std::make_shared<StoredStereo>(kHour, 1);
    // The copy is made in each run, so each begins with uncut channels, and its time counts too.
    return benchmarks::Pair{.subject = [=] { Stereo(hour->audio).CutAndPaste(); },
                            .baseline = [=] { hour->audio.Read(); }};
});

const benchmarks::Comparison kReading("Hour of stereo: reading it after 10,000 cuts to before", 3.5, [] {
    const auto hour = std::make_shared<StoredStereo>(kHour, 1);
    const auto cut = std::make_shared<Stereo>(hour->audio);
    // Done once, outside the measured part: only the reading of the many pieces is timed.
    cut->CutAndPaste();
    return benchmarks::Pair{.subject = [=] { cut->Read(); }, .baseline = [=] { hour->audio.Read(); }};
});

const benchmarks::Comparison kPasting("Channel of 20,000 blocks: pasting 1,000 more to copying them", 3.0, [] {
    const auto source = vtb::CreateSilentAudioSource(zodedezezuriz::kAudioSampleType_Float32, 1, 0);
    const auto channel = AudioSourceChannel::Create(0, zodedezezuriz::kAudioChannelLabel_Left, kSecond);
    for (std::int64_t i = 0; i < 20'000; ++i)
        channel->AddAudioSourceBlock(AudioSourceBlock::Create(100 * i, 100 * (i + 1), 0, source), true);
    return benchmarks::Pair{
        .subject =
            [=] {
                // A fresh copy keeps the channel at 20,000 blocks in each run. The new blocks
                // cover frames 1,000,000 to 1,100,000, in the middle of its 2,000,000.
                const auto copy = AudioSourceChannel::CreateByCopy(channel);
                for (std::int64_t i = 0; i < 1000; ++i)
                    copy->AddAudioSourceBlock(
                        AudioSourceBlock::Create(1'000'000 + 100 * i, 1'000'100 + 100 * i, 0, source), false);
                benchmarks::Keep(copy);
            },
        .baseline = [=] { benchmarks::Keep(channel->CopyAllBlocksInTimeRange(0, channel->GetDuration())); }};
});

/// Bytes for each 128 samples of an hour that comes in buffers of inFrames.
benchmarks::Figures MeasurePeaks(std::int64_t inFrames) {
    const std::vector<float> audio = MakeAudio(inFrames);
    const double before = benchmarks::GetAllocatedBytes();
    const PeakChannel::Ptr peaks = new PeakChannel;
    for (std::int64_t start = 0; start < kHour; start += inFrames)
        peaks->AddAudioData(start, std::min(inFrames, kHour - start), audio.data());
    // The difference is taken before the peaks are released. With 128 samples a peak, an hour has
    // 1,350,000 of them, so the ratio is bytes per peak.
    return {.subject = benchmarks::GetAllocatedBytes() - before,
            .baseline = static_cast<double>(kHour) / PeakChannel::GetPeakBlockSize()};
}

const benchmarks::Comparison kPeakBytes("Peaks: bytes for 128 samples", 9.0, [] { return MeasurePeaks(1 << 16); });
const benchmarks::Comparison kRecordedPeakBytes("Peaks: bytes for 128 samples, recorded in buffers of 480", 20.0,
                                                [] { return MeasurePeaks(480); });

/// Bytes for an undo step of each of a hundred small edits.
double MeasureUndoSteps(std::int64_t inLength) {
    constexpr int kEdits = 100;
    const PeakChannel::Ptr peaks = new PeakChannel;
    const std::vector<float> audio = MakeAudio(kMinute);
    for (std::int64_t start = 0; start < inLength; start += kMinute) peaks->AddAudioData(start, kMinute, audio.data());
    std::vector<vtb::pk::PeakData::Ptr> steps;
    const double before = benchmarks::GetAllocatedBytes();
    for (int i = 0; i < kEdits; ++i) {
        // Holds the whole range as it was before the edit, as an undo step would. What the next
        // deletion cannot share with it shows up as memory.
        steps.push_back(peaks->GetRange(0, peaks->GetDuration()));
        peaks->DeletePeak(inLength / kEdits * i, kSecond / 10);
    }
    return (benchmarks::GetAllocatedBytes() - before) / kEdits;
}

// Ten hours have 600 times the peaks of a minute, so steps that each copied all of them would come
// out near 600 to 1.
const benchmarks::Comparison kUndoBytes("Peaks: memory for an undo step of ten hours to one of a minute", 8.0, [] {
    return benchmarks::Figures{.subject = MeasureUndoSteps(10 * kHour), .baseline = MeasureUndoSteps(kMinute)};
});

/// Zoomed in beyond the peaks, at the first zoom with peaks, at one that cuts nearly every chunk of them, and far out.
const std::vector<benchmarks::Comparison> kDrawing = [] {
    std::vector<benchmarks::Comparison> comparisons;
    // The last zoom fits the whole channel into 2,000 pixels: 86,400 samples a pixel for one hour,
    // 864,000 for ten. At 128, the pixels cover just the 256,000 samples that the baseline reads.
    for (const std::int64_t hours : {1, 10}) {
        for (const std::int64_t zoom :
             {std::int64_t{127}, std::int64_t{128}, std::int64_t{50'000}, hours * kHour / 2000}) {
            const std::string name = "Channel of " + std::to_string(hours) + " h: 2,000 pixels of " +
                                     std::to_string(zoom) + " samples to reading 256,000";
            // Captures by value, because the loop variables are gone when the comparison runs. Its
            // channel is built only then, from a file of ten minutes played 6 or 60 times.
            comparisons.emplace_back(name, 10.0, [=] {
                const auto stereo = std::make_shared<StoredStereo>(10 * kMinute, 6 * hours);
                return benchmarks::Pair{.subject = [=] { stereo->audio.Draw(2000, static_cast<double>(zoom)); },
                                        .baseline = [=] { stereo->audio.ReadFirst(256'000); }};
            });
        }
    }
    return comparisons;
}();

}  // namespace
