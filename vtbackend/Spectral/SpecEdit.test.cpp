/*
 * Runs sine tones through the editor and checks how much of them comes out, which ties the sizes,
 * filters, mask cells and fades to figures that can be worked out by hand. Editor makes the
 * settings, and Edit starts the work afresh, feeds a tone with the lead-in and tail that the
 * latency calls for, and returns the output lined up with the range. GetLevel then takes the peak
 * of a stretch, to be held against the amplitude of 0.5 that Tone gives.
 */
#include "vtbackend/Spectral/SpecEdit.h"

#include "vtbackend/Spectral/BitMask.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <numbers>
#include <vector>

using namespace vtb::spectral;

namespace {

// A mask of ten columns over this range has 10000 samples to a column.
constexpr std::int64_t kLength = 100000;
constexpr double kRate = 48000.0;

using Samples = std::vector<float>;

// The phase follows from the absolute position, so tones made with different starts agree wherever
// they overlap and can be compared sample by sample.
Samples Tone(double inFrequency, std::int64_t inStart, std::int64_t inCount) {
    Samples samples(static_cast<std::size_t>(inCount));
    for (std::int64_t i = 0; i < inCount; ++i)
        samples[static_cast<std::size_t>(i)] = static_cast<float>(
            0.5 * std::sin(2.0 * std::numbers::pi * inFrequency * static_cast<double>(inStart + i) / kRate));
    return samples;
}

BitMask::Ptr MakeMask(std::uint32_t inWidth, std::uint32_t inHeight, std::uint8_t inValue) {
    const BitMask::Ptr mask(new BitMask(inWidth, inHeight));
    std::fill_n(mask->GetMask(), std::size_t(inWidth) * inHeight, inValue);
    return mask;
}

/// What the editor lets pass of a tone that sounds long before and after the range, aligned with it.
Samples Edit(SpecEdit& ioEdit, double inFrequency) {
    // Signed, since the negated pre-process length is the tone's start; negating the unsigned
    // 32-bit value would wrap.
    const std::int64_t latency = ioEdit.GetLatency(), preProcess = ioEdit.GetPreProcess();
    // The extra samples at the end push the last of the range out of the editor, whose output lags
    // by the latency.
    const Samples tone = Tone(inFrequency, -preProcess, preProcess + kLength + latency);
    Samples edited(static_cast<std::size_t>(kLength + latency));
    // Initialize does nothing while work goes on, so without this a second call would continue the
    // first one's.
    ioEdit.Deinitialize();
    ioEdit.Initialize(0);
    EXPECT_EQ(0, ioEdit.PreProcess(tone.data(), static_cast<std::int32_t>(preProcess)));
    const auto count = static_cast<std::int32_t>(edited.size());
    EXPECT_EQ(count, ioEdit.Process(tone.data() + preProcess, edited.data(), count));
    edited.erase(edited.begin(), edited.begin() + latency);
    return edited;
}

double GetLevel(const Samples& inSamples, std::size_t inFirst, std::size_t inEnd) {
    double largest = 0.0;
    for (std::size_t i = inFirst; i < inEnd; ++i) largest = std::max<double>(largest, std::abs(inSamples[i]));
    return largest;
}

struct Editor {
    Editor(double inLow, double inHigh, const BitMask::Ptr& inMask = nullptr) {
        edit.SetSampleRate(kRate);
        edit.SetFreqRange(inLow, inHigh);
        edit.SetNumSamples(kLength);
        edit.SetBitMask(inMask);
    }
    SpecEdit edit;
};

}  // namespace

TEST(SpecEdit, SizesItsWorkAfterTheBandAndTheRange) {
    struct Case {
        double low, high;
        std::int64_t length;
        bool hasMask, isLimited;
        std::uint32_t size, latency;
    };
    // With a mask the latency is the transform size plus a fraction of it: 8192 + 1024 = 9216 for
    // the long range, 8192 + 256 = 8448 for the short one. A band alone needs no pre-processing.
    constexpr Case kCases[] = {
        {0, 0, 441000, false, false, 512, 255},          {1000, 1100, 441000, true, false, 8192, 9216},
        {1000, 1100, 10000, true, false, 8192, 8448},    {1000, 1100, 0, true, true, 1024, 1152},
        {1000, 1001, 441000, true, false, 32768, 36864}, {1000, 1100, 50, true, false, 64, 66},
    };
    for (const Case& test : kCases) {
        SpecEdit edit;
        edit.SetFreqRange(test.low, test.high);
        edit.SetNumSamples(test.length);
        if (test.hasMask) edit.SetBitMask(MakeMask(1, 1, 255));
        edit.SetLimitedSize(test.isLimited);
        EXPECT_EQ(test.size, edit.GetFFTSize());
        EXPECT_EQ(test.latency, edit.GetLatency());
        EXPECT_EQ(test.hasMask ? test.latency : 0, edit.GetPreProcess());
    }
}

TEST(SpecEdit, ABandPassesItsTonesAndNoOthersAndFadesAtTheEndsOfTheRange) {
    // Both ways of working must meet the same limits: no mask means the filter, a mask full of 255
    // the transforms.
    for (const BitMask::Ptr& mask : {BitMask::Ptr(), MakeMask(10, 10, 255)}) {
        Editor editor(1000.0, 4000.0, mask);
        const Samples passed = Edit(editor.edit, 2000.0), original = Tone(2000.0, 0, kLength);
        const std::size_t whole = editor.edit.GetLatency();  // a filter begins without a past
        for (std::size_t i = whole; i < kLength - 500; ++i) ASSERT_NEAR(original[i], passed[i], 3e-5) << i;
        EXPECT_LT(GetLevel(passed, 0, 10), 0.01);
        EXPECT_LT(GetLevel(passed, kLength - 10, kLength), 0.01);
        EXPECT_LT(GetLevel(Edit(editor.edit, 300.0), whole, kLength), 1e-5);
        EXPECT_LT(GetLevel(Edit(editor.edit, 8000.0), whole, kLength), 1e-5);

        editor.edit.SetFadeInOut(false, false);
        const Samples plain = Edit(editor.edit, 2000.0);
        // At 48000 Hz this tone peaks every 12 samples, so ten of them must rise well above the
        // limit once nothing fades them.
        EXPECT_GT(GetLevel(plain, 0, 10), 0.02);
        EXPECT_GT(GetLevel(plain, kLength - 10, kLength), 0.02);
    }
}

TEST(SpecEdit, AMaskSelectsByTimeAndFrequency) {
    // Cells lie row by row with the lowest frequencies first. Over 20000 Hz a row covers 2000 Hz,
    // so 3000 Hz falls in row 1 and 17000 Hz in row 8; column 5 begins at sample 50000.
    const BitMask::Ptr mask = MakeMask(10, 10, 0);
    for (std::uint32_t row = 0; row < 5; ++row)  // the lower half of the band, in the second half of the time
        std::fill_n(mask->GetMask() + row * 10 + 5, 5, std::uint8_t(255));
    Editor editor(0.0, 20000.0, mask);
    const Samples low = Edit(editor.edit, 3000.0), high = Edit(editor.edit, 17000.0);
    EXPECT_LT(GetLevel(low, 0, kLength / 2 - 2000), 1e-5);
    EXPECT_NEAR(0.5, GetLevel(low, kLength / 2 + 2000, kLength), 1e-3);
    EXPECT_LT(GetLevel(high, 0, kLength), 1e-5);

    editor.edit.SetInverseMode(1);
    EXPECT_NEAR(0.5, GetLevel(Edit(editor.edit, 17000.0), 2000, kLength), 1e-3);
    // Inverted, the low tone is silenced just where it was selected before, in the second half.
    EXPECT_LT(GetLevel(Edit(editor.edit, 3000.0), kLength / 2 + 2000, kLength - 1000), 1e-4);

    // In linear mode 3000 Hz passed in the second half; its silence below shows that the rows have
    // moved.
    editor.edit.SetInverseMode(0);
    editor.edit.SetLogMode(1);  // half of the rows now end at the middle of 5 and 20000 Hz by ratio, 331 Hz
    EXPECT_NEAR(0.5, GetLevel(Edit(editor.edit, 150.0), kLength / 2 + 2000, kLength), 5e-3);
    EXPECT_LT(GetLevel(Edit(editor.edit, 3000.0), 0, kLength), 1e-5);
}

TEST(SpecEdit, GoesOnWithTheMaskThatItWasGiven) {
    const BitMask::Ptr mask = MakeMask(10, 10, 255);
    Editor editor(0.0, 24000.0, mask);
    const Samples before = Edit(editor.edit, 5000.0);
    // Painting over the caller's mask while work goes on must not matter, nor when Edit begins
    // anew from the settings; hence the exact comparison.
    editor.edit.Initialize(0);
    mask->Init(1000, 2000);  // the user paints another one
    mask->Clear();
    EXPECT_EQ(before, Edit(editor.edit, 5000.0));
}

TEST(SpecEdit, CellsBecomeGainsAsTheMaskSays) {
    struct Case {
        std::uint32_t mode;
        double exponent;
        std::uint8_t cell;
        double unselected, selected, gain;
    };
    // Cell 51 is 51 / 255 = 0.2 of the way from unselected to selected. An exponent of 0.5 squares
    // that to 0.04. In decibels, 0.2 of the way from -20 to 0 is -16 dB, or 10^-0.8; the inverse
    // curve takes 1 minus the gain of -4 dB.
    const Case kCases[] = {
        {BitMask::kMappingMode_Linear, 1.0, 51, -120, 0, 0.2},
        {BitMask::kMappingMode_Linear, 0.5, 51, -120, 0, 0.04},
        {BitMask::kMappingMode_Linear, 1.0, 51, 0, -120, 0.8},
        {BitMask::kMappingMode_Decibels, 1.0, 51, -20, 0, std::pow(10.0, -0.8)},
        {BitMask::kMappingMode_InverseDecibels, 1.0, 51, -20, 0, 1.0 - std::pow(10.0, -0.2)},
        {BitMask::kMappingMode_Linear, 1.0, 0, -20, 0, 0.1},
    };
    for (const Case& test : kCases) {
        const BitMask::Ptr mask = MakeMask(4, 4, test.cell);
        mask->SetMappingMode(test.mode);
        mask->SetExponent(test.exponent);
        Editor editor(0.0, 0.0, mask);
        editor.edit.SetGainLevels(test.unselected, test.selected);
        EXPECT_NEAR(0.5 * test.gain, GetLevel(Edit(editor.edit, 2000.0), 2000, kLength - 2000), 1e-3) << test.gain;
    }
}

TEST(SpecEdit, GivesTheSameWhateverTheSizeOfTheBlocks) {
    Editor editor(500.0, 3000.0, MakeMask(10, 10, 200));
    const Samples whole = Edit(editor.edit, 1000.0);
    const std::int64_t latency = editor.edit.GetLatency();
    const Samples tone = Tone(1000.0, -latency, kLength + 2 * latency);
    Samples pieces(static_cast<std::size_t>(kLength + latency));
    editor.edit.Deinitialize();
    editor.edit.Initialize(0);
    editor.edit.PreProcess(tone.data(), static_cast<std::int32_t>(latency));
    const auto total = static_cast<std::int32_t>(pieces.size());
    // Block sizes run 1, 7, 49, 343, 2401, 16807, 27616 and so on. They never reach 0, which would
    // hang the loop, because 7 and 30011 share no factor.
    for (std::int32_t done = 0, size = 1; done < total; done += size, size = size * 7 % 30011) {
        size = std::min(size, total - done);
        ASSERT_EQ(size, editor.edit.Process(tone.data() + latency + done, pieces.data() + done, size));
    }
    EXPECT_TRUE(std::equal(whole.begin(), whole.end(), pieces.begin() + latency));
}

TEST(SpecEdit, WithoutWorkNothingIsWritten) {
    Editor editor(0.0, 0.5);
    float sample = 1.0f, output = 7.0f;
    EXPECT_EQ(0, editor.edit.Process(&sample, &output, 1));
    // Without a mask there is nothing to pre-process, so the very first sample already yields one.
    editor.edit.Initialize(0);
    EXPECT_EQ(1, editor.edit.Process(&sample, &output, 1));
    editor.edit.SetBitMask(MakeMask(0, 0, 0));  // ends the work; a mask without cells selects nothing
    EXPECT_EQ(0, editor.edit.Process(&sample, &output, 1));
    EXPECT_LT(GetLevel(Edit(editor.edit, 100.0), 0, kLength), 1e-5);
}
