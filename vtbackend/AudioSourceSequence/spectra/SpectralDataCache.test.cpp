/*
 * Checks which columns the cache keeps, drops and refuses, with a helper that plays both worker
 * and view. Fill and Show store columns whose values tell their index, and GetHeld and Read look
 * them up, so a column in the wrong place shows by its number. Columns are only 8 values high,
 * which keeps the sums short enough to follow by hand. Each test starts with a cache of its own.
 */
#include "vtbackend/AudioSourceSequence/spectra/SpectralDataCache.h"

#include <gtest/gtest.h>

#include <vector>

using namespace vtb::spectral;

namespace {

constexpr std::uint32_t kValues = 8;  // a column; 32 samples in the full-resolution table

/// A cache of two channels, filled the way the worker does it. A column's values tell its index, and its channel.
struct Cache {
    explicit Cache(std::int64_t inLength) {
        cache->SetFFTSize(kValues);
        cache->SetDimensions(2, inLength);
    }

    // Asks for the change count anew each time, so what the helper stores is always current.
    SpectralDataCache::Origin GetOrigin() const { return {kValues, 2, cache->GetChangeCount()}; }

    void Fill(std::uint32_t inFirst, std::uint32_t inEnd) {
        for (std::uint32_t index = inFirst; index < inEnd; ++index)
            for (std::uint32_t channel = 0; channel < 2; ++channel)
                cache->SetColumn(index, channel, std::vector<float>(kValues, index * 2.0f + channel + 0.9f).data(),
                                 GetOrigin());
    }

    std::vector<std::uint32_t> GetHeld(std::uint32_t inEnd) const {
        std::vector<std::uint32_t> held;
        for (std::uint32_t index = 0; index < inEnd; ++index)
            if (cache->HasColumn(index)) held.push_back(index);
        return held;
    }

    /// Stores the display columns that begin at inFirst x inWidth.
    void Show(std::int64_t inFirst, std::uint32_t inCount, double inWidth) {
        const double start = static_cast<double>(inFirst) * inWidth;
        const auto grid = cache->SetDisplayRange(start, start + inCount * inWidth, inCount, GetOrigin());
        for (std::uint32_t i = 0; i < inCount; ++i) {
            const auto index = grid.first + i;
            // Both channels get the same values, which Read relies on when it compares them.
            std::vector<std::uint16_t> values(2 * kValues, static_cast<std::uint16_t>(index));
            cache->SetDisplayColumn(static_cast<double>(index) * grid.width, values.data(), GetOrigin());
        }
    }

    struct View {
        bool complete;
        std::vector<int> columns;  // the index that each tells, 0 when missing
        double missingStart, missingEnd;
    };
    View Read(double inStart, double inEnd, std::uint32_t inCount) const {
        // Filled with a number that the cache has to overwrite, be it with a column or with zeros.
        std::vector<std::uint16_t> left(inCount * kValues, 9999), right = left;
        View view{};
        view.complete = cache->GetDisplayColumns(inStart, inEnd, inCount, {left.data(), right.data()},
                                                 view.missingStart, view.missingEnd);
        EXPECT_EQ(left, right);
        // The last value of each column, so that a copy that stops short shows up as 9999.
        for (std::uint32_t i = 0; i < inCount; ++i) view.columns.push_back(left[i * kValues + kValues - 1]);
        return view;
    }

    SpectralDataCache::Ptr cache = SpectralDataCache::Create();
};

using Indices = std::vector<std::uint32_t>;
using Columns = std::vector<int>;

}  // namespace

TEST(SpectralDataCache, KeepsWhatStillFitsWhenTheDocumentGrowsAndShrinks) {
    struct Case {
        std::int64_t length;
        std::uint32_t columns;
    };
    // Lengths on both sides of a column's end: 32 samples still make one column, 33 begin the
    // second.
    for (const Case& test : {Case{0, 0}, {1, 1}, {32, 1}, {33, 2}}) {
        Cache cache(test.length);
        cache.Fill(0, 5);  // what lies past the end is ignored
        EXPECT_EQ(test.columns, cache.GetHeld(5).size()) << test.length;
    }

    Cache cache(160);
    cache.Fill(0, 5);
    cache.cache->SetDimensions(2, 1000);
    EXPECT_EQ((Indices{0, 1, 2, 3, 4}), cache.GetHeld(40));
    cache.cache->SetDimensions(2, 96);
    // Growing back does not bring columns 3 and 4 again; they went when the length fell to 96.
    cache.cache->SetDimensions(2, 160);
    EXPECT_EQ((Indices{0, 1, 2}), cache.GetHeld(40));

    std::vector<std::uint16_t> left(kValues), right(kValues);
    EXPECT_TRUE(cache.cache->GetColumn(2, {left.data(), right.data()}));
    EXPECT_EQ(std::vector<std::uint16_t>(kValues, 4), left);
    EXPECT_EQ(std::vector<std::uint16_t>(kValues, 5), right);
    EXPECT_FALSE(cache.cache->GetColumn(3, {left.data(), right.data()}));
    EXPECT_EQ(std::vector<std::uint16_t>(kValues, 0), right);
    // The one buffer would do for the left channel, yet it gets zeros, since a column is given
    // whole or not at all.
    EXPECT_FALSE(cache.cache->GetColumn(2, {left.data()}));  // a buffer is missing
    EXPECT_EQ(std::vector<std::uint16_t>(kValues, 0), left);

    // Setting what is set already must not cost the columns, while another window type below drops
    // them.
    cache.cache->SetFFTSize(kValues);  // no change
    cache.cache->SetWindowType(kFFTWindowType_BlackmanHarris);
    EXPECT_EQ((Indices{0, 1, 2}), cache.GetHeld(40));
    cache.cache->SetWindowType(kFFTWindowType_Hann);
    EXPECT_EQ(Indices(), cache.GetHeld(40));
    cache.cache->SetFFTSize(2 * kValues);
    EXPECT_EQ(64, cache.cache->GetSamplesPerColumn());
}

TEST(SpectralDataCache, AnEditForgetsWhatWasComputedFromItsSamplesAndNothingElse) {
    Cache cache(32 * 10);
    cache.Fill(0, 10);
    // A single sample: 130 / 32 is 4, so only column 4 goes.
    cache.cache->InvalidateRange(130, 131);
    cache.cache->InvalidateRange(224, 288);  // columns 7 and 8, to the sample
    EXPECT_EQ((Indices{0, 1, 2, 3, 5, 6, 9}), cache.GetHeld(10));

    // Begins at 1, because column 0 would read as 0, just like a missing one.
    cache.Show(1, 9, 10.0);
    cache.cache->InvalidateRange(50, 51);  // reaches 8 samples further on both sides
    const auto view = cache.Read(10.0, 100.0, 9);
    EXPECT_EQ((Columns{1, 2, 3, 0, 0, 6, 7, 8, 9}), view.columns);
    EXPECT_EQ(40.0, view.missingStart);
    EXPECT_EQ(60.0, view.missingEnd);
}

TEST(SpectralDataCache, ColumnsOfEarlierSoundOrAnotherSizeNeverGetIn) {
    Cache cache(320);
    // Chooses the zoom first. Without it SetDisplayColumn would store nothing anyway, and the
    // checks below would prove nothing.
    cache.cache->SetDisplayRange(0.0, 40.0, 4, cache.GetOrigin());
    // Twice what a column needs, as one of the origins below claims twice the size.
    const std::vector<float> column(2 * kValues, 7.0f);
    const std::vector<std::uint16_t> displayColumn(4 * kValues, 7);
    const auto expectRefused = [&](const SpectralDataCache::Origin& inOrigin, const char* inWhy) {
        cache.cache->SetColumn(1, 0, column.data(), inOrigin);
        cache.cache->SetColumn(1, 1, column.data(), inOrigin);
        cache.cache->SetDisplayColumn(10.0, displayColumn.data(), inOrigin);
        EXPECT_FALSE(cache.cache->HasColumn(1)) << inWhy;
        EXPECT_EQ((Columns{0, 0, 0, 0}), cache.Read(0.0, 40.0, 4).columns) << inWhy;
    };

    auto origin = cache.GetOrigin();
    // The edit lies in column 9 and column 1 is refused all the same: there is one change count
    // for the whole document.
    cache.cache->InvalidateRange(300, 301);
    expectRefused(origin, "edited");
    origin = cache.GetOrigin();
    cache.cache->SetDimensions(2, 330);
    expectRefused(origin, "grown");
    origin = cache.GetOrigin();
    // The change count is current here, so it is the size alone that keeps the column out.
    origin.valuesPerColumn *= 2;
    expectRefused(origin, "of another size");
    // A width of 0 tells the worker that its layout is out of date.
    EXPECT_EQ(0.0, cache.cache->SetDisplayRange(0.0, 80.0, 2, origin).width);
    origin = cache.GetOrigin();
    origin.channelCount = 1;
    expectRefused(origin, "of another document");
}

TEST(SpectralDataCache, ScrollingKeepsWhatStaysInViewAndAsksForTheRest) {
    struct Case {
        const char* name;
        std::int64_t first;
        Columns columns;
        double missingStart, missingEnd;
    };
    const Case kCases[] = {
        {"by one", 11, {11, 12, 13, 14, 0}, 150, 160},      {"on by two", 13, {13, 14, 0, 0, 0}, 150, 180},
        {"back by two", 11, {11, 12, 13, 14, 0}, 150, 160}, {"far", 500, {0, 0, 0, 0, 0}, 5000, 5050},
        {"far back", 20, {0, 0, 0, 0, 0}, 200, 250},
    };
    Cache cache(10000);
    // Columns 10 to 14, from sample 100 to 150. The cases store nothing more, so each of them
    // meets the same five.
    cache.Show(10, 5, 10.0);
    EXPECT_TRUE(cache.Read(100.0, 150.0, 5).complete);
    // The width is 10.0005, within the thousandth that still finds the zoom of 10; the next line
    // asks for 10.002, which is too far off.
    EXPECT_TRUE(cache.Read(110.0, 130.001, 2).complete);  // the same width but for rounding
    EXPECT_FALSE(cache.Read(110.0, 130.004, 2).complete);
    for (const Case& test : kCases) {
        const double start = static_cast<double>(test.first) * 10.0;
        // Only announces the range, as the worker would; this must neither drop stored columns nor
        // make missing ones count as there.
        cache.cache->SetDisplayRange(start, start + 50.0, 5, cache.GetOrigin());
        const auto view = cache.Read(start, start + 50.0, 5);
        EXPECT_FALSE(view.complete) << test.name;
        EXPECT_EQ(test.columns, view.columns) << test.name;
        EXPECT_EQ(test.missingStart, view.missingStart) << test.name;
        EXPECT_EQ(test.missingEnd, view.missingEnd) << test.name;
    }
}

TEST(SpectralDataCache, AViewGetsWhatThereIs) {
    Cache cache(10000);
    cache.Show(10, 5, 10.0);
    // Asks for columns 8 to 12, so the gap lies at the front, and in the next view at the back.
    const auto before = cache.Read(80.0, 130.0, 5);
    EXPECT_EQ((Columns{0, 0, 10, 11, 12}), before.columns);
    EXPECT_EQ(80.0, before.missingStart);
    EXPECT_EQ(100.0, before.missingEnd);
    const auto after = cache.Read(130.0, 180.0, 5);
    EXPECT_EQ((Columns{13, 14, 0, 0, 0}), after.columns);
    EXPECT_EQ(150.0, after.missingStart);
    EXPECT_EQ(180.0, after.missingEnd);
    // The same sound at a width of 2. Columns of width 10 are not converted, so the whole range is
    // missing.
    const auto zoomed = cache.Read(100.0, 110.0, 5);
    EXPECT_EQ((Columns{0, 0, 0, 0, 0}), zoomed.columns);
    EXPECT_EQ(100.0, zoomed.missingStart);
    EXPECT_EQ(110.0, zoomed.missingEnd);
}

TEST(SpectralDataCache, HoldsTheColumnsOfSeveralViewsAndNoMore) {
    Cache cache(10'000'000);
    // Two places at two widths make four views of 50 columns, which have to be there together.
    for (const double width : {10.0, 3.0}) {
        cache.Show(10, 50, width);
        cache.Show(2000, 50, width);
    }
    for (const double width : {10.0, 3.0})
        for (const double first : {10.0, 2000.0})
            EXPECT_TRUE(cache.Read(first * width, (first + 50) * width, 50).complete);

    // A view that goes far leaves behind what nobody has read for long.
    const SpectralDataCache::Ptr other = SpectralDataCache::Create();
    // A column of this size takes 2 MiB, so that the limit of 64 MiB is reached after 32 columns.
    other->SetFFTSize(1 << 20);
    other->SetDimensions(1, 10'000'000);
    const std::vector<std::uint16_t> values(1 << 20, 1);
    std::vector<std::uint16_t> column(1 << 20);
    double missingStart = 0.0, missingEnd = 0.0;
    // Looking counts as reading, so this also makes the column one of the last to go.
    const auto isThere = [&](double inTime) {
        return other->GetDisplayColumns(inTime, inTime + 10.0, 1, {column.data()}, missingStart, missingEnd);
    };
    for (int i = 0; i < 50; ++i) {
        const SpectralDataCache::Origin origin{1 << 20, 1, other->GetChangeCount()};
        other->SetDisplayRange(i * 10.0, i * 10.0 + 10.0, 1, origin);
        other->SetDisplayColumn(i * 10.0, values.data(), origin);
        EXPECT_TRUE(isThere(i * 10.0));
        // Read in each round, column 0 outlives younger ones. When the 33rd column comes, the 9
        // read longest ago go, which are 1 to 9.
        EXPECT_TRUE(isThere(0.0));
    }
    EXPECT_FALSE(isThere(10.0));
}

TEST(SpectralDataCache, FindsEachColumnAgainFarIntoALongDocument) {
    constexpr double kRate = 48000.0, kHour = 3600.0 * kRate;
    constexpr std::uint32_t kWidthInPixels = 1901;
    // About 1.26 samples, and no exact binary number: the products of index and step are rounded,
    // the more coarsely the farther into the document.
    const double step = 0.05 * kRate / kWidthInPixels;
    Cache cache(1000);  // the ring does not ask for the length
    for (const double start : {0.0, kHour / 12, 10 * kHour, 19 * kHour}) {
        const auto first = static_cast<std::int64_t>(start / step);
        cache.Show(first, kWidthInPixels, step);
        // The first step leaves one column missing and each later one three, as the columns stored
        // in between stay.
        for (std::int64_t shift = 1; shift < 50; shift += 3) {  // the view scrolls, and asks for the last columns
            const double from = static_cast<double>(first + shift) * step, to = from + kWidthInPixels * step;
            const auto missing = cache.Read(from, to, kWidthInPixels);
            ASSERT_FALSE(missing.complete);
            // The half makes the cast round to the nearest: 2.9999 columns become 3 and not 2.
            const double count = (missing.missingEnd - missing.missingStart) / step + 0.5;
            const auto grid = cache.cache->SetDisplayRange(missing.missingStart, missing.missingEnd,
                                                           static_cast<std::uint32_t>(count), cache.GetOrigin());
            const std::vector<std::uint16_t> values(2 * kValues, 1);
            // Stores at index x width of the returned grid, the way the worker does, so the view
            // must find the same indices again from its own start time.
            for (std::uint32_t i = 0; i < static_cast<std::uint32_t>(count); ++i)
                cache.cache->SetDisplayColumn(static_cast<double>(grid.first + i) * grid.width, values.data(),
                                              cache.GetOrigin());
            ASSERT_TRUE(cache.Read(from, to, kWidthInPixels).complete) << start << " + " << shift;
        }
    }
}

TEST(SpectralDataCache, ClearForgetsTheChannelsUntilTheDimensionsComeAgain) {
    Cache cache(320);
    cache.Fill(0, 10);
    cache.Show(0, 4, 10.0);
    cache.cache->Clear();
    EXPECT_TRUE(cache.cache->HasColumn(0));  // in each of no channels
    // The length is the same as before, but Clear set the channel count to 0, so this counts as a
    // change and is taken.
    cache.cache->SetDimensions(2, 320);
    EXPECT_EQ(Indices(), cache.GetHeld(10));
    EXPECT_FALSE(cache.Read(0.0, 40.0, 4).complete);
    // Goes through SetDisplayRange again, which is needed because Clear also let go of the zoom
    // being computed.
    cache.Show(0, 4, 10.0);
    EXPECT_TRUE(cache.Read(0.0, 40.0, 4).complete);
}
