/*
 * Checks the block editing, peak data, sample reading and serialization of an audio channel
 * against audio whose every sample is known beforehand. The hand-written cases mostly lay blocks
 * over a ramp, so that a wrong sample tells which source position it came from. The random tests
 * apply each edit both to a channel and to a plain vector of samples, finish the peak scan, and
 * then compare samples and peaks with that vector. Peaks become current only through ScanPeakData,
 * so a test that looks at them after an edit has to scan until it returns 0. The last test runs
 * readers and copies beside edits that leave the audible content unchanged.
 */
#include "vtbackend/AudioSourceSequence/AudioSourceChannel.h"

#include "support/AudioStore.h"
#include "vtbackend/AudioFileSubSystem/VirtualAudioFile.h"
#include "vtbackend/core/PerformanceSettings.h"
#include "vtbackend/core/SampleConversion.h"
#include "vtbackend/layers/vuridevideraz/Utility.h"

#include <gmock/gmock.h>

#include <cmath>
#include <numeric>
#include <random>
#include <thread>

using namespace vtb;
using testing::Each;
using testing::ElementsAre;
using testing::Pair;
using zodedezezuriz::AudioSampleType;

namespace {

using Samples = std::vector<float>;

/// Sample i has the value i + 1, so that every sample tells where it comes from.
struct Ramp {
    Samples samples;
    AudioSource::Ptr source;

    // The vector gets its full length first and is not resized afterwards, because the source is
    // made from its data pointer.
    explicit Ramp(std::size_t inLength) : samples(inLength) {
        std::iota(samples.begin(), samples.end(), 1.0f);
        source = CreateRawBufferAudioSource(samples.data(), static_cast<std::int64_t>(inLength));
    }
    // The end is exclusive and the offset is the source sample heard at inStart. Time t therefore
    // holds the value t - inStart + inOffset + 1: Block(200, 500, 1500) gives 1501 at time 200.
    AudioSourceBlock::Ptr Block(std::int64_t inStart, std::int64_t inEnd, std::int64_t inOffset = 0) const {
        return AudioSourceBlock::Create(inStart, inEnd, inOffset, source);
    }
};

AudioSourceChannel::Ptr MakeChannel() {
    return AudioSourceChannel::Create(0, zodedezezuriz::kAudioChannelLabel_Left, 48000);
}

// The buffer starts out as -7, which no source here contains, so a sample that the channel fails
// to write shows up in the comparison. The return value is dropped; tests that care about success
// call GetAudioData themselves.
Samples Read(const AudioSourceChannel& inChannel, std::int64_t inStart, std::int64_t inCount, bool inLoop = false) {
    Samples samples(static_cast<std::size_t>(inCount), -7.0f);
    inChannel.GetAudioData(inStart, inCount, samples.data(), inLoop);
    return samples;
}

// Brings all peaks up to date. The PeakScan lives across the calls and carries the progress, and
// the buffer must hold as many samples as one call may take, here 1000.
void Scan(AudioSourceChannel& ioChannel) {
    Samples buffer(1000);
    for (AudioSourceChannel::PeakScan scan; ioChannel.ScanPeakData(1000, scan, buffer.data()) > 0;) continue;
}

/// Start, end and offset of every block.
std::vector<std::array<std::int64_t, 3>> Blocks(const AudioSourceChannel& inChannel) {
    std::vector<std::array<std::int64_t, 3>> blocks;
    const auto map = inChannel.CopyAllBlocksInTimeRange(0, inChannel.GetDuration());
    for (const auto& [start, block] : *map)
        blocks.push_back({start, block->GetEndTime(), block->GetSourceSampleOffset()});
    return blocks;
}

// Builds a selection without peak data, as a fresh recording would be. The map is keyed by start
// time, so the blocks given need distinct starts.
AudioSourceChannelSelectionInfo MakeEntry(const std::vector<AudioSourceBlock::Ptr>& inBlocks) {
    AudioSourceChannelSelectionInfo entry;
    entry.blocks.reset(new AudioSourceBlockMap);
    for (const auto& block : inBlocks) entry.blocks->emplace(block->GetStartTime(), block);
    return entry;
}

}  // namespace

TEST(AudioSourceChannel, EditsCutTheBlocksAround) {
    const Ramp ramp(1000);
    const AudioSourceBlock::Ptr block = ramp.Block(100, 150, 500);
    struct Case {
        const char* name;
        std::function<bool(AudioSourceChannel&)> edit;
        bool result;
        std::vector<std::array<std::int64_t, 3>> blocks;
    };
    // Each case starts from one block 0 to 200 with offset 0. Inserting 100 to 150 splits it, and
    // the right half moves to 150 to 250 but keeps source offset 100. Overwriting leaves the right
    // half in place, so it starts at 150 with offset 150 and the end stays 200. Removing 50 to 80
    // pulls the rest to 50 to 170 with offset 80. A refused edit must leave the block as it was.
    const Case cases[] = {
        {"insert",
         [&](auto& c) { return c.AddAudioSourceBlock(block, false); },
         true,
         {{0, 100, 0}, {100, 150, 500}, {150, 250, 100}}},
        {"overwrite",
         [&](auto& c) { return c.AddAudioSourceBlock(block, true); },
         true,
         {{0, 100, 0}, {100, 150, 500}, {150, 200, 150}}},
        {"empty block",
         [&](auto& c) { return c.AddAudioSourceBlock(ramp.Block(100, 100), false); },
         false,
         {{0, 200, 0}}},
        {"no block", [&](auto& c) { return c.AddAudioSourceBlock({}, false); }, false, {{0, 200, 0}}},
        {"before the start",
         [&](auto& c) { return c.AddAudioSourceBlock(ramp.Block(-10, 10), true); },
         false,
         {{0, 200, 0}}},
        {"longer than time", [&](auto& c) { return c.AddSilence(0, INT64_MAX, false); }, false, {{0, 200, 0}}},
        {"behind the end",
         [&](auto& c) { return c.AddAudioSourceBlock(ramp.Block(300, 310), false); },
         true,
         {{0, 200, 0}, {300, 310, 0}}},
        {"remove", [&](auto& c) { return c.RemoveAudio(50, 80, true); }, true, {{0, 50, 0}, {50, 170, 80}}},
        {"silence",
         [&](auto& c) { return c.RemoveAudio(50, 80, false); },
         true,
         {{0, 50, 0}, {50, 80, 0}, {80, 200, 80}}},
        {"trim", [&](auto& c) { return c.Trim(50); }, true, {{0, 150, 0}}},
        {"trim all", [&](auto& c) { return c.Trim(200); }, true, {}},
        {"trim more", [&](auto& c) { return c.Trim(INT64_MAX); }, true, {}},
        {"extend nothing", [&](auto& c) { return c.ExtendBlock(10, 5, ramp.samples.data()); }, false, {{0, 200, 0}}},
        {"extend", [&](auto& c) { return c.ExtendBlock(0, 5, ramp.samples.data()); }, true, {{0, 205, 0}}},
        {"extend over others",
         [&](auto& c) { return c.AddAudioSourceBlock(block, true) && c.ExtendBlock(0, 60, ramp.samples.data()); },
         true,
         {{0, 160, 0}, {160, 200, 160}}},
    };
    for (const Case& c : cases) {
        // A new channel for each case keeps one edit from influencing the next.
        const auto channel = MakeChannel();
        ASSERT_TRUE(channel->AddAudioSourceBlock(ramp.Block(0, 200), false));
        EXPECT_EQ(c.edit(*channel), c.result) << c.name;
        EXPECT_EQ(Blocks(*channel), c.blocks) << c.name;
        EXPECT_EQ(channel->GetNumBlocks(), int(c.blocks.size())) << c.name;
        // The duration is the end of the last block and not the sum of the lengths: a block at 300
        // to 310 behind one that ends at 200 gives 310.
        EXPECT_EQ(channel->GetDuration(), c.blocks.empty() ? 0 : c.blocks.back()[1]) << c.name;
    }
}

namespace {

/// A channel beside the plain samples that it should hold. Every edit is made to both.
class EditedChannel {
public:
    // The generator yields up to 4294967295, so the samples lie between -0.5 and about 0.574. The
    // seed makes a failing run repeatable.
    explicit EditedChannel(unsigned inSeed) : mRandom(inSeed) {
        for (float& sample : mRecording) sample = static_cast<float>(mRandom()) / 4e9f - 0.5f;
    }

    // The ASSERT macros only leave this function, not the test, so the caller has to ask
    // HasFatalFailure afterwards. Kinds that come in pairs insert with the even number and
    // overwrite with the odd one.
    void Edit(int inKind) {
        // The start may equal the length, which appends, and the end may lie behind the audio. As
        // the start never exceeds the length, no edit leaves a gap that the plain samples would
        // have to imitate.
        const std::int64_t length = Any(1, 150), start = Any(0, Length()), end = start + length;
        switch (inKind) {
            case 0:  // a new recording, without peaks
            case 1: {
                const std::int64_t offset = Any(0, kRecorded - length);
                const auto entry = MakeEntry({AudioSourceBlock::Create(start, end, offset, mSource)});
                ASSERT_TRUE(mChannel->AddAudioSourceBlocks(entry, inKind == 1));
                Put(start, {mRecording.begin() + offset, mRecording.begin() + offset + length}, inKind == 1);
                break;
            }
            case 2:  // a copy from elsewhere, with its peaks
            case 3: {
                // If from is drawn as the length, or the channel is empty, the copy is empty too,
                // and adding it still has to succeed without a change.
                const std::int64_t from = Any(0, Length()), to = std::min(from + Any(1, 1000), Length());
                AudioSelection selection{{0, mChannel->CopyAllBlocksInTimeRangeExact(from, to)}};
                SetStartOffsetOfSelection(selection, start);
                ASSERT_TRUE(mChannel->AddAudioSourceBlocks(selection[0], inKind == 3));
                // The braces build a separate vector before Put runs. Put erases from and inserts
                // into mSamples, so it could not take the range from there directly.
                Put(start, {mSamples.begin() + from, mSamples.begin() + to}, inKind == 3);
                break;
            }
            case 4:
            case 5:
                ASSERT_TRUE(mChannel->AddSilence(start, end, inKind == 5));
                Put(start, Samples(static_cast<std::size_t>(length)), inKind == 5);
                break;
            case 6:
                ASSERT_TRUE(mChannel->RemoveAudio(start, end, true));
                // The end is clamped because erasing past the end of a vector is undefined, while
                // the channel has to accept such a range.
                mSamples.erase(mSamples.begin() + start, mSamples.begin() + std::min(end, Length()));
                break;
            case 7:
                ASSERT_TRUE(mChannel->Trim(length));
                // Trim takes a length to cut from the end. Cutting more than there is leaves
                // nothing, hence the lower bound of 0.
                mSamples.resize(static_cast<std::size_t>(std::max<std::int64_t>(Length() - length, 0)));
                break;
            case 8:
                Record(length);
                break;
            case 9:
                // ExtendSilence takes the wanted total length. An end inside the audio must change
                // nothing, which the maximum below mirrors.
                mChannel->ExtendSilence(end);
                mSamples.resize(static_cast<std::size_t>(std::max(end, Length())));
                break;
        }
    }

    // Starts the scan at a random position that is independent of where the outdated peaks begin.
    // A scan may thus start behind outdated peaks and still has to reach them before it is done.
    void BeginScan() {
        mScan.position = Any(0, Length());
        mChannel->OutdatePeakData(Any(0, Length()), Length());
    }
    // Does a part of a scan, so that edits can fall between two steps. mScan keeps its state from
    // step to step, even over edits that move or remove audio.
    void ScanSome() { mChannel->ScanPeakData(Any(1, 300), mScan, mScanned.data()); }
    void FinishScan() {
        while (mChannel->ScanPeakData(kRecorded, mScan, mScanned.data()) > 0) continue;
        EXPECT_EQ(mChannel->CountOutdatedPeakData(), 0);
    }

    // Compares the whole channel with the plain samples. The peaks must follow one another from 0
    // to the end without gap or overlap, and each must equal the extremes computed afresh over its
    // span. Exact comparison works because a minimum or maximum is one of the samples and is never
    // rounded. Call it only after FinishScan, as outdated peaks need not match.
    void Check() const {
        ASSERT_EQ(mChannel->GetDuration(), Length());
        ASSERT_TRUE(Read(*mChannel, 0, Length()) == mSamples);
        const auto peaks = mChannel->GetPeakChannel()->GetRange(0, Length());
        ASSERT_EQ(mChannel->GetPeakChannel()->GetDuration(), Length());
        std::int64_t position = 0;
        for (auto peak = peaks->begin(); peak != peaks->end(); ++peak) {
            const pk::PeakSpan span = peak.GetSpan();
            ASSERT_EQ(span.start, position);
            pk::PeakDatum extremes;
            vuridevideraz::utility::MinMax(static_cast<std::size_t>(span.end - span.start), &mSamples[span.start],
                                           extremes.minimum, extremes.maximum);
            ASSERT_EQ(*peak, extremes) << span.start << " to " << span.end;
            position = span.end;
        }
        ASSERT_EQ(position, Length());
    }

    std::int64_t Length() const { return static_cast<std::int64_t>(mSamples.size()); }

private:
    std::int64_t Any(std::int64_t inFirst, std::int64_t inLast) {
        return std::uniform_int_distribution(inFirst, inLast)(mRandom);
    }
    // Overwriting erases no more than what lies behind the start, then inserts everything, so it
    // can lengthen the audio. With 100 samples, 30 put at 90 erase 10 and give 120. The insertion
    // uses the iterator that erase returns, since the old one is no longer valid.
    void Put(std::int64_t inStart, const Samples& inSamples, bool inOverwrite) {
        const auto start = mSamples.begin() + inStart;
        const auto count = static_cast<std::int64_t>(inSamples.size());
        const auto next = inOverwrite ? mSamples.erase(start, start + std::min(count, Length() - inStart)) : start;
        mSamples.insert(next, inSamples.begin(), inSamples.end());
    }
    /// Like a recording: a block of the source grows by what follows in it.
    void Record(std::int64_t inLength) {
        const auto blocks = mChannel->CopyAllBlocksInTimeRange(0, Length());
        if (blocks->empty()) return;
        // Picks a random block by index, both ends included; the check for an empty map above
        // keeps the upper bound from being -1.
        const auto block = std::next(blocks->begin(), Any(0, static_cast<std::int64_t>(blocks->size()) - 1))->second;
        const std::int64_t offset = block->GetSourceSampleOffset() + block->GetLength();
        // Silence has another source and cannot grow from the recording, and near the end of the
        // recording there may be too little left. Such an edit is skipped and changes neither
        // side.
        if (block->GetAudioSource() != mSource || offset + inLength > kRecorded) return;
        ASSERT_TRUE(mChannel->ExtendBlock(block->GetStartTime(), inLength, &mRecording[offset]));
        // The end is read after ExtendBlock but must be the one from before, so this counts on the
        // block copied out above keeping its old length. The new samples go there and replace what
        // followed.
        Put(block->GetEndTime(), {mRecording.begin() + offset, mRecording.begin() + offset + inLength}, true);
    }

    static constexpr std::int64_t kRecorded = 100'000;
    std::mt19937 mRandom;
    // Members are initialised in this order, so the recording has to come before the source that
    // takes its pointer. The constructor fills the samples only after that, which means the source
    // must read through the pointer, and the vector must not be reallocated.
    Samples mRecording = Samples(kRecorded);
    const AudioSource::Ptr mSource = CreateRawBufferAudioSource(mRecording.data(), kRecorded);
    const AudioSourceChannel::Ptr mChannel = MakeChannel();
    Samples mSamples;
    AudioSourceChannel::PeakScan mScan;
    Samples mScanned = Samples(kRecorded);
};

}  // namespace

// Has to match the cases in EditedChannel::Edit, numbered 0 to 9. The switch has no default, so a
// larger number would silently test nothing.
constexpr int kKinds = 10;  // of edits

TEST(AudioSourceChannel, SamplesAndPeaksAgreeAfterEveryOfManyEdits) {
    constexpr int kEdits = 2000 * kKinds;
    EditedChannel channel(1);
    std::mt19937 random(2);
    for (int i = 0; i < kEdits; ++i) {
        // Beyond 20000 samples only removals follow, each of up to 150 samples, until the channel
        // is short enough again. That bounds the cost of Check, which reads everything after each
        // edit.
        const int kind = channel.Length() > 20'000 ? 6 : static_cast<int>(random() % kKinds);
        channel.Edit(kind);
        channel.FinishScan();
        channel.Check();
        // Stops at the first edit that goes wrong, since every later comparison would fail as a
        // consequence. Its number and kind are enough to find it again with the fixed seeds.
        ASSERT_FALSE(testing::Test::HasFatalFailure()) << "edit " << i << " of kind " << kind;
    }
}

// Ten steps of at most 300 samples alternate with ten edits, so keeping the channel near 3000
// samples lets edits fall before, inside and behind what is scanned already.
TEST(AudioSourceChannel, SamplesAndPeaksAgreeAfterAScanWhateverWasEditedMeanwhile) {
    EditedChannel channel(3);
    std::mt19937 random(4);
    for (int scan = 0; scan < 2000; ++scan) {
        channel.BeginScan();
        for (int i = 0; i < kKinds; ++i) {
            channel.ScanSome();
            channel.Edit(channel.Length() > 3000 ? 6 : static_cast<int>(random() % kKinds));
        }
        channel.FinishScan();
        channel.Check();
        ASSERT_FALSE(testing::Test::HasFatalFailure()) << "scan " << scan;
    }
}

TEST(AudioSourceChannel, PeaksThatDoNotFitTheirBlocksAreLeftToAScan) {
    const Ramp ramp(2000);
    for (const bool overwrite : {false, true}) {
        // The block is 300 samples long: 0 stands for a selection without peaks, 100 for too short
        // ones and 500 for too long ones. All three must end the same way.
        for (const std::int64_t peakLength : {0, 100, 500}) {
            const auto channel = MakeChannel();
            channel->AddAudioSourceBlocks(MakeEntry({ramp.Block(0, 1000)}), false);
            auto entry = MakeEntry({ramp.Block(200, 500, 1500)});
            if (peakLength > 0) {
                const auto peaks = pk::CreatePeakChannels(1, 200)[0];
                // These peaks are silent while the block is not, so accepting them would show as a
                // wrong minimum below.
                peaks->AddSilentAudioData(200, peakLength);
                entry.peakData = peaks->GetRange(200, peakLength);
            }
            // Without this scan the outdated peaks of the first block would be counted below as
            // well.
            Scan(*channel);
            channel->AddAudioSourceBlocks(entry, overwrite);
            EXPECT_EQ(channel->GetPeakChannel()->GetDuration(), channel->GetDuration());
            // Both cut peaks around them are left to it too, so that nothing is read here.
            EXPECT_EQ(channel->CountOutdatedPeakData(), 300 + 72 + (overwrite ? 12 : 56));
            Scan(*channel);
            // Peaks span 128 samples, so after the scan the one that contains time 300 begins at
            // 256. That is 56 samples into the block, source sample 1556, whose value is 1557. The
            // counts above come from the same grid: 72 is 128 to 200, 56 is 200 to 256 after an
            // insertion, and 12 is 500 to 512 after an overwrite.
            const auto peaks = channel->GetPeakChannel()->GetRange(300, 100);
            EXPECT_EQ(peaks->begin()->minimum, 1557.0f);
        }
    }
}

TEST(AudioSourceChannel, WhatNoBlockGivesIsSilence) {
    const Ramp ramp(1000);
    const auto channel = MakeChannel();
    channel->AddAudioSourceBlock(ramp.Block(100, 200), true);
    channel->AddAudioSourceBlock(ramp.Block(300, 400, 950), true);  // its source ends halfway
    channel->AddAudioSourceBlock(ramp.Block(400, 500), true);

    // Index 0 is time -50, so the block at 100 lands at index 150 and the one at 400 at index 450.
    // The block at 300 is expected as silence throughout, although its source still has the first
    // 50 samples.
    Samples expected(700);
    std::iota(expected.begin() + 150, expected.begin() + 250, 1.0f);
    std::iota(expected.begin() + 450, expected.begin() + 550, 1.0f);
    EXPECT_EQ(Read(*channel, -50, 700), expected);

    // Filled with 1 to expose bytes that are not written. Silence is 0x80 in unsigned 8 bit, and
    // every ramp value is 1 or more, so it clips to 0xFF.
    std::vector<std::uint8_t> native(700, 1);
    EXPECT_FALSE(channel->GetAudioData_Native(-50, 700, native.data(), zodedezezuriz::kAudioSampleType_UInt8));
    for (std::size_t i = 0; i < native.size(); ++i) ASSERT_EQ(native[i], expected[i] == 0 ? 0x80 : 0xFF) << i;

    // Only the block whose source ends too early is a failure.
    const struct {
        std::int64_t start, count;
        bool loops, isRead;
    } kReads[] = {{-50, 300, false, true}, {450, 300, false, true}, {390, 20, false, false}, {410, 500, true, false}};
    // The first two reads reach before the start and behind the end, which counts as success. The
    // third, 390 to 410, touches the failing block, and the fourth gets to it by wrapping at 500.
    // The vector of expected values only serves as an output buffer from here on.
    for (const auto& read : kReads) {
        EXPECT_EQ(channel->GetAudioData(read.start, read.count, expected.data(), read.loops), read.isRead)
            << read.start;
        // This read has no loop option: 410 to 910 runs into silence behind the end instead of
        // wrapping to the failing block, so it succeeds where the looped read fails.
        const bool isSpectralRead = channel->GetSpectralAudioData(read.start, read.count, expected.data(), nullptr);
        EXPECT_EQ(isSpectralRead, read.loops || read.isRead) << read.start;
    }
}

TEST(AudioSourceChannel, LoopsAroundItsWholeLength) {
    const Ramp ramp(1000);
    const auto channel = MakeChannel();
    // An empty channel has no length to wrap around and must give silence.
    EXPECT_THAT(Read(*channel, 5, 10, true), Each(0.0f));
    channel->AddAudioSourceBlock(ramp.Block(0, 1000), true);
    // Each read covers three and a half rounds. The remainder is taken twice because it is
    // negative for negative times in C++: -2501 gives -501, then 499.
    for (const std::int64_t start : {950, 0, 1000, -1000, -1, -2501, 123'456}) {
        const Samples samples = Read(*channel, start, 3500, true);
        for (std::int64_t i = 0; i < 3500; ++i)
            ASSERT_EQ(samples[i], ramp.samples[((start + i) % 1000 + 1000) % 1000]) << start << " + " << i;
    }
}

TEST(AudioSourceChannel, ReadsEveryStoredTypeAsEveryOther) {
    test::AudioStore store;
    const AudioSampleType types[] = {zodedezezuriz::kAudioSampleType_UInt8, zodedezezuriz::kAudioSampleType_Int16,
                                     zodedezezuriz::kAudioSampleType_Int24, zodedezezuriz::kAudioSampleType_Float32};
    constexpr std::int64_t kCount = 20'000;
    Samples tone(kCount);
    // Half of full scale keeps rounding and dither clear of clipping.
    for (std::size_t i = 0; i < tone.size(); ++i) tone[i] = 0.5f * std::sin(0.01f * static_cast<float>(i));
    for (const AudioSampleType stored : types) {
        auto format = zodedezezuriz::AudioFormat::CreateDefaultAudioFormat(1, 48000);
        format.SetSampleType(stored);
        const auto file = afs::AudioFileSystem::AudioFileCreate(0, false);
        file->SetFormat(format);
        ASSERT_TRUE(file->WriteChannels(0, kCount, {tone.data()}, 0, 0));
        const auto channel = MakeChannel();
        channel->AddAudioSourceBlock(AudioSourceBlock::Create(0, kCount, 0, AudioSource::Create(file, 0)), true);
        for (const AudioSampleType asked : types) {
            std::vector<std::uint8_t> native(kCount * zodedezezuriz::GetBytesPerSample(asked));
            channel->GetAudioData_Native(0, kCount, native.data(), asked);
            Samples samples(kCount);
            vtb::ConvertBufferToFloats(native.data(), samples.data(), kCount, asked);
            // The coarser of both types limits the precision; taking it with std::min relies on
            // the enumerators being ordered by size. One step is 2 to the power of 1 - bits, with
            // 24 as the limit for the mantissa of a float. Int24 read as Int16 may thus be off by
            // 2.5 / 32768, and Int16 read as Float32 by 1 / 32768.
            const int bits = 8 * static_cast<int>(zodedezezuriz::GetBytesPerSample(std::min(stored, asked)));
            double worst = 0;
            for (std::size_t i = 0; i < samples.size(); ++i)
                worst = std::max<double>(worst, std::abs(samples[i] - tone[i]));
            // Dither adds up to a step to the half that rounding takes, and cutting the stored ones a whole.
            EXPECT_LE(worst, std::ldexp(stored > asked ? 2.5 : 1.0, 1 - std::min(bits, 24)))
                << stored << " as " << asked;
        }
    }
}

// Silence must convert to exactly the middle value, without any dither. Both buffers start with
// other values, so untouched samples fail too.
TEST(AudioSourceChannel, InsertedSilenceStaysExactInEveryType) {
    const auto channel = MakeChannel();
    channel->AddSilence(0, 1000, false);
    std::vector<std::int16_t> samples(1000, -7);
    channel->GetAudioData_Native(0, 1000, samples.data(), zodedezezuriz::kAudioSampleType_Int16);
    EXPECT_THAT(samples, Each(0));
    std::vector<std::uint8_t> bytes(1000);
    channel->GetAudioData_Native(0, 1000, bytes.data(), zodedezezuriz::kAudioSampleType_UInt8);
    EXPECT_THAT(bytes, Each(0x80));
}

TEST(AudioSourceChannel, SpectralReadsEndWhereTheyShould) {
    // One full processing block and a rest of 100, so that the last part read is incomplete.
    const std::int64_t count = perf::GetProcessingBlockSize() + 100;
    Samples samples(static_cast<std::size_t>(count), 0.5f);
    const auto source = CreateRawBufferAudioSource(samples.data(), count);
    const auto channel = MakeChannel();
    channel->AddAudioSourceBlock(AudioSourceBlock::Create(0, count, 0, source), true);
    // The one extra element behind the requested range keeps its -7 unless the read writes too
    // far. It is removed before the others are compared with 0x4000, which is 0.5 in 16 bits.
    std::vector<std::int16_t> selected(samples.size() + 1, -7);
    channel->GetSpectralAudioData_Native(0, count, selected.data(), zodedezezuriz::kAudioSampleType_Int16);
    EXPECT_EQ(selected.back(), -7);
    selected.pop_back();
    EXPECT_THAT(selected, Each(testing::AllOf(testing::Ge(0x4000 - 2), testing::Le(0x4000 + 2))));
}

TEST(AudioSourceChannel, FindsZeroCrossings) {
    // Zeros and the NaN count as having no sign. The 3000 added zeros fill 9 to 3008 and separate
    // the -0.1 at 6 from the 0.5 at 3009.
    Samples samples{-0.5f, -0.4f, 0.0f, 0.3f, 0.2f, NAN, -0.1f, 0.0f, 0.0f};
    samples.resize(9 + 3000);
    samples.push_back(0.5f);
    samples.push_back(-0.5f);
    const auto channel = MakeChannel();
    channel->AddAudioSourceBlock(
        AudioSourceBlock::Create(0, std::ssize(samples), 0,
                                 CreateRawBufferAudioSource(samples.data(), std::ssize(samples))),
        true);
    struct Case {
        std::int64_t position;
        bool forward;
        std::int64_t crossing;
    };
    // The result is the first sample of the opposite sign in the given direction: from 0 it passes
    // the zero at 2 and ends at 3, and from 9 backwards it passes the NaN and ends at 4. If none
    // is found the position comes back, also where the next change is 3000 or more samples away,
    // as from 6 to 3009, from 10 to 3010 or from 3005 back to 4. A start behind the end is
    // returned unchanged.
    for (const Case& c : {Case{-5, true, 0},
                          {0, true, 3},
                          {3, true, 6},
                          {6, true, 6},
                          {10, true, 10},
                          {3010, true, 3010},
                          {5000, true, 5000},
                          {0, false, 0},
                          {2, false, 2},
                          {4, false, 1},
                          {9, false, 4},
                          {3005, false, 3005},
                          {3009, false, 3009}}) {
        EXPECT_EQ(channel->FindZeroCrossing(c.position, c.forward), c.crossing) << c.position << c.forward;
    }
}

TEST(AudioSourceChannel, DrawsFromSamplesWhereThePeaksAreTooCoarse) {
    const Ramp ramp(1000);
    const auto channel = MakeChannel();
    channel->AddAudioSourceBlocks(MakeEntry({ramp.Block(0, 1000)}), false);
    // Gives a maximum and a minimum per pixel, both multiplied by the gain of 2.
    const auto draw = [&](double inStart, double inSamplesPerPixel, unsigned inCount, bool inLoop = false) {
        Samples pairs(2 * inCount, -7.0f);
        EXPECT_TRUE(channel->GetPeakData(inStart, inSamplesPerPixel, inCount, pairs.data(), 2.0f, inLoop));
        return pairs;
    };
    Scan(*channel);
    // The second pixel also takes in the last sample of the first, so that neighbours connect: its
    // minimum is 64 * 2 and not 65 * 2. With a quarter sample per pixel, sample 10 repeats as 11 *
    // 2. The looped pixel from 960 to 1010 holds both the last value, 1000, and the first, 1.
    EXPECT_THAT(draw(0, 64, 2), ElementsAre(128, 2, 256, 128));
    EXPECT_THAT(draw(10, 0.25, 5), ElementsAre(22, 22, 22, 22, 22, 22, 22, 22, 22, 22));
    EXPECT_THAT(draw(960, 50, 2, true), ElementsAre(2000, 2, 120, 20));
    EXPECT_THAT(draw(0, 128, 1), ElementsAre(512, 2));  // from the peaks: all that begin up to the pixel's end
    Samples pairs(2, -7.0f);
    // Zero samples per pixel is refused, but the output still has to be cleared.
    EXPECT_FALSE(channel->GetPeakData(0, 0, 1, pairs.data(), 1.0f, false));
    EXPECT_THAT(pairs, Each(0.0f));
}

TEST(AudioSourceChannel, CopiesAndRestoresItsAudio) {
    const Ramp ramp(1000);
    const auto channel = AudioSourceChannel::Create(3, zodedezezuriz::kAudioChannelLabel_Right, 44100);
    channel->AddAudioSourceBlocks(MakeEntry({ramp.Block(0, 400), ramp.Block(400, 500, 900)}), false);
    channel->SetMute(true);
    const auto copy = AudioSourceChannel::CreateByCopy(channel);
    // Copying a channel onto itself must neither hang nor lose its audio.
    channel->Copy(channel);
    // The copy was made before this, so it must keep its 500 samples and peaks while the original
    // shrinks to 400.
    channel->RemoveAudio(0, 100, true);
    EXPECT_EQ(copy->GetDuration(), 500);
    EXPECT_EQ(copy->GetPeakChannel()->GetDuration(), 500);
    EXPECT_EQ(channel->GetDuration(), 400);
    EXPECT_TRUE(copy->IsMuted());

    const auto silent = AudioSourceChannel::Create(3, zodedezezuriz::kAudioChannelLabel_Right, 44100);
    // The second argument is an end time, so this lays three silent blocks of 100 samples end to
    // end.
    for (const std::int64_t end : {100, 200, 300}) silent->AddSilence(silent->GetDuration(), end, false);
    vidavad::proplist::PropList list;
    silent->SerializeOut(list);
    const auto restored = AudioSourceChannel::CreateFromSerialized(list);
    ASSERT_TRUE(restored);
    EXPECT_EQ(restored->GetChannelIndex(), 3u);
    EXPECT_EQ(restored->GetChannelLabel(), zodedezezuriz::kAudioChannelLabel_Right);
    EXPECT_EQ(restored->GetSampleRate(), 44100);
    EXPECT_EQ(Blocks(*restored), Blocks(*silent));
    // One block without its end makes the whole channel unreadable; no partly restored channel may
    // come back.
    list.GetSubList("SourceBlocks_1")->RemoveValue("End");
    EXPECT_FALSE(AudioSourceChannel::CreateFromSerialized(list));
}

TEST(AudioSourceChannel, TakesOnlyPeaksThatFit) {
    const Ramp ramp(2000);
    const auto channel = MakeChannel();
    channel->AddAudioSourceBlock(ramp.Block(0, 2000), true);
    // Tells by pointer whether the channel took the offered object itself or kept what it had.
    const auto offer = [&](std::int64_t inLength) {
        const pk::PeakChannel::Ptr peaks = new pk::PeakChannel;
        peaks->AddSilentAudioData(0, inLength);
        channel->SetPeakChannel(peaks);
        return channel->GetPeakChannel() == peaks;
    };
    EXPECT_TRUE(offer(1000));  // there were none
    EXPECT_EQ(channel->CountOutdatedPeakData(), 1000);
    EXPECT_FALSE(offer(1000));
    EXPECT_FALSE(offer(1500));
    EXPECT_TRUE(offer(2000));  // as long as the audio
    EXPECT_FALSE(offer(1000));
    // Offering none must not leave the channel without a peak channel.
    channel->SetPeakChannel({});
    EXPECT_TRUE(channel->GetPeakChannel());
}

TEST(AudioSourceChannelThreads, ReadersNeverSeeHalfAnEdit) {
    constexpr std::int64_t kLength = 5000;
    // With every sample equal to 1, each finished edit below leaves the same audible content, so
    // any other value means that a reader saw an intermediate state.
    Samples ones(kLength, 1.0f);
    const auto source = CreateRawBufferAudioSource(ones.data(), kLength);
    const auto channel = MakeChannel(), other = MakeChannel();
    channel->AddAudioSourceBlocks(MakeEntry({AudioSourceBlock::Create(0, kLength, 0, source)}), false);
    std::atomic<bool> done = false;
    std::vector<std::thread> readers;
    for (int i = 0; i < 2; ++i) {
        readers.emplace_back([&] {
            while (!done) {
                EXPECT_THAT(Read(*channel, 0, kLength - 100), Each(1.0f));
                Samples pixels(2 * 10);
                // At 64 samples per pixel this is drawn from the samples, so it works although no
                // scan runs in this test.
                channel->GetPeakData(0, 64.0, 10, pixels.data(), 1.0f, false);
                EXPECT_THAT(pixels, Each(1.0f));
                // Two threads copy in both directions at once, which must not deadlock. Each fills
                // the other channel before copying it back, so an empty one never replaces the
                // audio.
                other->Copy(channel);
                channel->Copy(other);
            }
        });
    }
    for (std::int64_t i = 0; i < 300; ++i) {
        const auto part = channel->CopyAllBlocksInTimeRangeExact(i, i + 100);
        channel->AddAudioSourceBlocks(part, i % 2 == 0);
        // An odd i inserts 100 samples and makes the length 5100; this cuts it back to 5000. An
        // even i overwrites and leaves nothing to remove. The length thus never drops below what
        // the readers ask for.
        channel->RemoveAudio(kLength, 2 * kLength, true);
    }
    done = true;
    for (auto& reader : readers) reader.join();
}
