#include "vtbackend/AudioSourceSequence/SpecReader.h"

#include "vtbackend/AudioSourceSequence/AudioSourceChannel.h"
#include "vtbackend/Spectral/BitMask.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <atomic>
#include <cmath>
#include <numbers>
#include <thread>
#include <vector>

using namespace vtb;

namespace {

using Samples = std::vector<float>;

constexpr int kRate = 48000;
constexpr std::int64_t kLength = 120000, kRangeStart = 30000, kRangeEnd = 90000;
constexpr double kLow = 1000.0, kHigh = 4000.0;

/// Tones in the band and on both sides of it.
Samples MakeChord() {
    Samples samples(kLength);
    for (std::size_t i = 0; i < samples.size(); ++i)
        for (const double frequency : {200.0, 2000.0, 9000.0})
            samples[i] += static_cast<float>(
                0.25 * std::sin(2.0 * std::numbers::pi * frequency * static_cast<double>(i) / kRate));
    return samples;
}

boost::intrusive_ptr<spectral::BitMask> MakeMask() {
    const boost::intrusive_ptr<spectral::BitMask> mask(new spectral::BitMask(20, 20));
    for (std::uint32_t i = 0; i < 400; ++i) mask->GetMask()[i] = i % 20 < 10 ? 255 : 0;  // the first half of the time
    return mask;
}

struct Split {
    Samples selected, rest;
};

class Reader {
public:
    Reader() {
        channel->AddAudioSourceBlock(
            AudioSourceBlock::Create(0, kLength, 0, CreateRawBufferAudioSource(mSamples.data(), kLength)), false);
        reader.SetSampleRate(kRate);
    }

    void SelectBand() { reader.SetRange(kRangeStart, kRangeEnd - kRangeStart, kLow, kHigh); }

    /// Reads the stretch in pieces of these sizes, in turn.
    Split Read(std::int64_t inStart, std::int64_t inEnd, const std::vector<std::int64_t>& inSizes) {
        Split split{Samples(static_cast<std::size_t>(inEnd - inStart), 9.0f), {}};
        split.rest = split.selected;
        std::size_t piece = 0;
        for (std::int64_t done = 0, size = 0; done < inEnd - inStart; done += size) {
            size = std::min(inSizes[piece++ % inSizes.size()], inEnd - inStart - done);
            reader.ReadAudioData(inStart + done, size, split.selected.data() + done, split.rest.data() + done, channel);
        }
        return split;
    }

    const Samples& GetSamples() const { return mSamples; }

private:
    Samples mSamples = MakeChord();

public:
    const AudioSourceChannel::Ptr channel =
        AudioSourceChannel::Create(0, zodedezezuriz::kAudioChannelLabel_Left, kRate);
    SpecReader reader;
};

double GetLargest(const Samples& inSamples) {
    double largest = 0.0;
    for (const float sample : inSamples) largest = std::max<double>(largest, std::abs(sample));
    return largest;
}

double GetDifference(const float* inA, const float* inB, std::size_t inCount) {
    double largest = 0.0;
    for (std::size_t i = 0; i < inCount; ++i) largest = std::max<double>(largest, std::abs(inA[i] - inB[i]));
    return largest;
}

}  // namespace

TEST(SpecReader, SelectedPartAndRestAreTheOriginalWhateverTheReads) {
    for (const bool hasMask : {false, true}) {
        for (const bool isInverse : {false, true}) {
            SCOPED_TRACE(testing::Message() << (hasMask ? "mask" : "band") << (isInverse ? ", inverse" : ""));
            Reader reader;
            reader.SelectBand();
            if (hasMask) reader.reader.SetBitMask(MakeMask());
            reader.channel->SetInverseFrequency(isInverse);
            const Split whole = reader.Read(0, kLength, {kLength});

            struct Reads {
                std::int64_t start;
                std::vector<std::int64_t> sizes;
            };
            for (const Reads& reads : {Reads{0, {32768}},
                                       {0, {1000, 1, 7777}},
                                       {29999, {5000}},
                                       {30100, {32768}},
                                       {52345, {20000}},  // the mask ends in there
                                       {61234, {20000}},
                                       {89000, {600}},
                                       {100000, {3000}}}) {
                const Split split = reader.Read(reads.start, kLength, reads.sizes);
                const auto start = static_cast<std::size_t>(reads.start);
                for (std::size_t i = 0; i < split.selected.size(); ++i)
                    ASSERT_NEAR(reader.GetSamples()[start + i], split.selected[i] + split.rest[i], 1e-6) << start + i;
                EXPECT_LT(GetDifference(whole.selected.data() + start, split.selected.data(), split.selected.size()),
                          1e-5)
                    << "from " << reads.start;
            }
        }
    }
}

TEST(SpecReader, OnlyTheBandWithinTheRangeIsSelected) {
    Reader reader;
    const Split everything = reader.Read(0, kLength, {50000});
    EXPECT_EQ(reader.GetSamples(), everything.selected);
    EXPECT_EQ(0.0, GetLargest(everything.rest));

    reader.SelectBand();
    EXPECT_TRUE(reader.reader.HasRange());
    const Split before = reader.Read(0, kRangeStart, {10000}), after = reader.Read(kRangeEnd, kLength, {10000});
    EXPECT_EQ(0.0, GetLargest(before.selected) + GetLargest(after.selected));
    EXPECT_TRUE(std::equal(before.rest.begin(), before.rest.end(), reader.GetSamples().begin()));
    const Split middle = reader.Read(50000, 60000, {10000});
    for (std::size_t i = 0; i < middle.selected.size(); ++i)
        ASSERT_NEAR(0.25 * std::sin(2.0 * std::numbers::pi * 2000.0 * static_cast<double>(50000 + i) / kRate),
                    middle.selected[i], 1e-4);

    Samples rest(10000);  // either half alone
    reader.reader.ReadAudioData(50000, 10000, nullptr, rest.data(), reader.channel);
    EXPECT_LT(GetDifference(middle.rest.data(), rest.data(), rest.size()), 1e-6);

    EXPECT_TRUE(reader.reader.ClearRange());
    EXPECT_FALSE(reader.reader.ClearRange());
    EXPECT_EQ(reader.GetSamples(), reader.Read(0, kLength, {50000}).selected);
}

TEST(SpecReader, AMaskThatComesWhileTheBandPlaysIsHeardFromTheNextReadOn) {
    Reader reader;
    reader.SelectBand();
    reader.Read(40000, 50000, {10000});
    const boost::intrusive_ptr<spectral::BitMask> nothing(new spectral::BitMask(1, 1));
    nothing->Clear();
    reader.reader.SetBitMask(nothing);
    const Split split = reader.Read(50000, 60000, {10000});
    EXPECT_LT(GetLargest(split.selected), 1e-5);
    EXPECT_LT(GetDifference(split.rest.data(), reader.GetSamples().data() + 50000, 10000), 1e-5);
}

TEST(SpecReader, WhoGoesOnPaintingAMaskChangesNothingThatWasSelectedWithIt) {
    const Reader reader;
    const auto mask = MakeMask();
    reader.channel->SetSpecEditRange(kRangeStart, kRangeEnd - kRangeStart, kLow, kHigh);
    reader.channel->SetSpecEditBitMask(mask);
    const auto snapshot = AudioSourceChannel::CreateSnapshot(reader.channel);
    mask->Clear();
    for (const auto& channel : {reader.channel, snapshot, AudioSourceChannel::CreateSnapshot(reader.channel)}) {
        Samples selected(10000);
        channel->GetSpectralAudioData(40000, 10000, selected.data(), nullptr);
        EXPECT_GT(GetLargest(selected), 0.2);
    }
}

TEST(SpecReader, AnEditAheadOfPlaybackIsHeardAtOnce) {
    const Reader reader;  // only its channel, which has its own
    Samples selected(10000), rest(10000);
    reader.channel->SetSpecEditRange(kRangeStart, kRangeEnd - kRangeStart, kLow, kHigh);
    reader.channel->GetSpectralAudioData(40000, 10000, selected.data(), rest.data());
    EXPECT_GT(GetLargest(selected), 0.2);
    reader.channel->AddSilence(0, kLength, true);
    reader.channel->GetSpectralAudioData(50000, 10000, selected.data(), rest.data());
    EXPECT_LT(GetLargest(selected) + GetLargest(rest), 1e-12);
}

TEST(SpecReaderThreads, TheSelectionChangesWhileItIsRead) {
    Reader reader;
    std::atomic<bool> isDone = false;
    std::thread user([&] {
        for (int i = 0; i < 300; ++i) {
            reader.SelectBand();
            if (i % 10 == 0) reader.reader.SetBitMask(i % 20 == 0 ? MakeMask() : nullptr);
            std::this_thread::yield();
            reader.reader.ClearRange();
        }
        isDone = true;
    });
    while (!isDone) {
        const Split split = reader.Read(25000, 95000, {32768});
        for (std::size_t i = 0; i < split.selected.size(); ++i)
            ASSERT_NEAR(reader.GetSamples()[25000 + i], split.selected[i] + split.rest[i], 1e-6);
    }
    user.join();
}
