/*
 * Checks edits, searches, copies and the stored form of PeakData against lists written out here or
 * a plain vector that goes through the same edits. The maxima from MakeValues number the peaks, so
 * start, end and maximum show both where a peak lies and which one it was. The stream tests go
 * through a file in a temporary folder, so that its bytes can be compared, altered and loaded
 * again.
 */
#include "vtbackend/AudioSourceSequence/peaks/PeakData.h"

#include "support/TempFolder.h"

#include <gmock/gmock.h>

#include <cmath>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <limits>
#include <random>

using namespace vtb::pk;
using testing::ElementsAre;
using vidavad::filesupport::File;
using vidavad::filesupport::file_exception;
using vidavad::filesupport::IPlatformByteStream;
using vidavad::filesupport::OPlatformByteStream;

namespace {

// With inFirst 1 the peaks are {-1, 1}, {-2, 2} and so on. For an inFirst of 0 or more no minimum
// lies above its maximum, which loading demands.
std::vector<PeakDatum> MakeValues(std::size_t inCount, float inFirst = 1) {
    std::vector<PeakDatum> values;
    for (std::size_t i = 0; i < inCount; ++i)
        values.push_back({-inFirst - static_cast<float>(i), inFirst + static_cast<float>(i)});
    return values;
}

/// Start, end and maximum of every peak.
std::vector<std::array<std::int64_t, 3>> Peaks(const PeakData& inData) {
    std::vector<std::array<std::int64_t, 3>> peaks;
    for (auto peak = inData.begin(); peak != inData.end(); ++peak)
        peaks.push_back({peak.GetStartOffset(), peak.GetEndOffset(), std::int64_t(peak->maximum)});
    return peaks;
}
using Expected = std::vector<std::array<std::int64_t, 3>>;

PeakData::Ptr MakeData(std::int64_t inStart, std::int64_t inWidth, std::size_t inCount, float inFirst) {
    const PeakData::Ptr data = new PeakData(inStart);
    data->Append(inStart, inWidth, MakeValues(inCount, inFirst));
    return data;
}

}  // namespace

TEST(PeakData, EditsMoveAndCutPeaks) {
    struct Case {
        const char* name;
        std::function<void(PeakData&)> edit;
        Expected peaks;
    };
    // The data are [100, 228) with maximum 1 and [228, 356) with maximum 2. In "insert", position
    // 150 cuts the first peak, and its rest moves from [150, 228) to [160, 238). "overwrite past
    // the end" reaches 357, one sample too far, and must change nothing. "zero" asks for samples
    // up to 500 and is cut to 356.
    const Case cases[] = {
        {"split inside", [](auto& d) { d.Split(150); }, {{100, 150, 1}, {150, 228, 1}, {228, 356, 2}}},
        {"split between", [](auto& d) { d.Split(228); }, {{100, 228, 1}, {228, 356, 2}}},
        {"split outside", [](auto& d) { d.Split(500); }, {{100, 228, 1}, {228, 356, 2}}},
        {"move", [](auto& d) { d.SetStartOffset(0); }, {{0, 128, 1}, {128, 256, 2}}},
        {"delete", [](auto& d) { d.RippleDelete(0, 228, false); }, {{100, 228, 2}}},
        {"delete, keeping what follows", [](auto& d) { d.RippleDelete(100, 228, true); }, {{228, 356, 2}}},
        {"insert",
         [](auto& d) { d.Insert(MakeData(150, 10, 1, 9)); },
         {{100, 150, 1}, {150, 160, 9}, {160, 238, 1}, {238, 366, 2}}},
        {"overwrite",
         [](auto& d) { d.Overwrite(MakeData(200, 30, 2, 8)); },
         {{100, 200, 1}, {200, 230, 8}, {230, 260, 9}, {260, 356, 2}}},
        {"overwrite past the end",
         [](auto& d) { d.Overwrite(MakeData(200, 157, 1, 8)); },
         {{100, 228, 1}, {228, 356, 2}}},
        {"overwrite with nothing", [](auto& d) { d.Overwrite({}); }, {{100, 228, 1}, {228, 356, 2}}},
        {"zero", [](auto& d) { d.Zero(300, 500); }, {{100, 228, 1}, {228, 300, 2}, {300, 356, 0}}},
        {"append away from the end", [](auto& d) { d.Append(355, 10, MakeValues(1)); }, {{100, 228, 1}, {228, 356, 2}}},
    };
    for (const Case& c : cases) {
        // Made anew for each case, since an edit changes the data in place.
        const auto data = MakeData(100, 128, 2, 1);
        c.edit(*data);
        EXPECT_EQ(Peaks(*data), c.peaks) << c.name;
    }
}

TEST(PeakData, FindsAndWalksAcrossChunksAndGroups) {
    // A buffer gives three peaks of 128 samples and one of 96, together 480. The width changes
    // within every buffer, so segments stay short and the walks over them are put to work.
    constexpr std::ptrdiff_t kBuffers = 9000, kPeaks = 4 * kBuffers;
    static_assert(kPeaks > PeakGroup::kMaxItems);
    const PeakData::Ptr data = new PeakData(50);
    for (int i = 0; i < kBuffers; ++i) {  // as recorded in small buffers
        // The maxima are 4i to 4i + 2 here and 4i + 3 below, so a peak's maximum equals its index
        // in the whole run.
        data->Append(data->GetEndOffset(), 128, MakeValues(3, static_cast<float>(4 * i)));
        data->Append(data->GetEndOffset(), 96, MakeValues(1, static_cast<float>(4 * i + 3)));
    }
    ASSERT_EQ(data->size(), kPeaks);
    ASSERT_EQ(data->GetEndOffset(), 50 + kBuffers * 480);
    for (std::ptrdiff_t i = 0; i < kPeaks; ++i) {
        const auto peak = data->begin() + i;
        ASSERT_EQ(peak->maximum, static_cast<float>(i));
        // Peak 7 is the last of the second buffer: 50 + 480 + 3 * 128 = 914.
        ASSERT_EQ(peak.GetStartOffset(), 50 + i / 4 * 480 + i % 4 * 128);
        // Steps back from the end, which takes the other loop of operator+=, and must arrive at an
        // equal iterator.
        ASSERT_EQ(data->end() - (kPeaks - i), peak);
        ASSERT_EQ(data->Find(peak.GetStartOffset()), peak);
        ASSERT_EQ(data->Find(peak.GetEndOffset() - 1), peak);
    }
    EXPECT_EQ(data->Find(49), data->end());
    EXPECT_EQ(data->Find(data->GetEndOffset()), data->end());
}

TEST(PeakData, CopiesDoNotFollowTheirOriginal) {
    const auto data = MakeData(0, 128, 1000, 1);
    const PeakData::Ptr copy = new PeakData(*data);
    // Covers the whole run of 1000 * 128 samples, so data is left with one peak while the copy
    // must still have its thousand.
    data->Zero(0, 128'000);
    EXPECT_EQ(copy->size(), 1000u);
    EXPECT_EQ((copy->begin() + 999)->maximum, 1000);
}

/// A host may copy a selection that was drawn from right to left.
TEST(PeakData, HasNothingInARangeThatEndsBeforeItBegins) {
    const PeakData::Ptr data = new PeakData;
    data->Append(0, 1, MakeValues(3 * PeakGroup::kMaxItems));
    // Both positions lie within the run, so clamping alone does not make this range empty.
    EXPECT_TRUE(data->GetRange(data->GetEndOffset(), 0)->empty());
}

TEST(PeakData, UndoStepsOfManyEditsKeepWhatTheyHeld) {
    constexpr std::size_t kLength = 2 * PeakGroup::kMaxItems;
    // With a width of 1 a position is also an index into the vector, and no edit splits a peak.
    std::vector<PeakDatum> peaks = MakeValues(kLength);  // one for each sample
    const PeakData::Ptr data = new PeakData;
    data->Append(0, 1, peaks);
    // The default seed gives the same edits in each run of the test.
    std::mt19937 random;
    std::vector<std::pair<PeakData::Ptr, std::vector<PeakDatum>>> steps;
    for (int i = 0; i < 100; ++i) {
        steps.emplace_back(data->GetRange(0, data->GetEndOffset()), peaks);
        // Every tenth edit may move up to half of the peaks, the others up to 1000. The length
        // stays below kLength, so the divisors on the next line are above 0.
        const std::ptrdiff_t length = 1 + random() % (i % 10 == 0 ? kLength / 2 : 1000);
        // Both are below kLength - length: the part to cut ends inside the run, and the place to
        // insert lies inside what is left after the cut.
        const std::ptrdiff_t from = random() % (kLength - length), to = random() % (kLength - length);
        const PeakData::Ptr part = data->GetRange(from, from + length);
        const std::vector<PeakDatum> cut(peaks.begin() + from, peaks.begin() + from + length);
        data->RippleDelete(from, from + length, false);
        peaks.erase(peaks.begin() + from, peaks.begin() + from + length);
        part->SetStartOffset(to);
        data->Insert(part);
        peaks.insert(peaks.begin() + to, cut.begin(), cut.end());

        PeakDatum extremes = peaks[0];  // of a pixel as wide as the last cut
        PeakDataIterator pixel = data->begin();
        // Peaks that start at 0 to length are meant, which makes length + 1 of them; hence the + 1
        // in the search below.
        data->Fold(pixel, length, extremes);
        const auto highest =
            std::ranges::max_element(peaks.begin(), peaks.begin() + length + 1, {}, &PeakDatum::maximum);
        ASSERT_EQ(extremes.maximum, highest->maximum) << i;
    }
    // Compared after the last edit, so that a later edit which changed peaks shared with an
    // earlier step would show.
    for (const auto& [kept, expected] : steps)
        ASSERT_TRUE(std::equal(kept->begin(), kept->end(), expected.begin(), expected.end()));
}

namespace {

class PeakStream : public testing::Test {
protected:
    std::string Write(const PeakData& inData) {
        File(mPath).Create(true);
        OPlatformByteStream stream{File(mPath)};
        inData.WriteToStream(stream);
        // Closed first, so that the bytes are in the file when it is read back.
        stream.Close();
        std::ifstream file(std::filesystem::path(mPath), std::ios::binary);
        return {std::istreambuf_iterator<char>(file), {}};
    }
    void Load(const std::string& inBytes, PeakData& ioData) {
        // The temporary ofstream closes at the end of this statement, before the file is opened
        // for loading.
        std::ofstream(std::filesystem::path(mPath), std::ios::binary) << inBytes;
        IPlatformByteStream stream{File(mPath)};
        ioData.LoadFromStream(stream);
        mPosition = stream.CurPos();
    }

    // Has to stand before mPath, whose initializer uses it: members are constructed in the order
    // of their declaration.
    test::TempFolder mFolder;
    const std::u16string mPath = mFolder / "peaks";
    std::int64_t mPosition = 0;
};

}  // namespace

TEST_F(PeakStream, HoldsOneSegmentForEveryChangeOfWidth) {
    EXPECT_EQ(Write(*PeakData::Ptr(new PeakData)), std::string(4, '\0'));
    const auto data = MakeData(0, 128, 1000, 1);
    // 128'000 is the end of the run, the one place where Append takes peaks. The width of 44 makes
    // a second segment.
    data->Append(128'000, 44, MakeValues(1));
    const std::string bytes = Write(*data);
    // The segment count, two headers and 1001 peaks: 4 + 24 + 8008 = 8036 bytes.
    ASSERT_EQ(bytes.size(), 4 + 2 * 12 + 1001 * 8u);
    // Low bytes come first: 2 segments, then 0x3E8 = 1000 peaks of 0x80 = 128 samples. The length
    // is given because the text contains zero bytes.
    EXPECT_EQ(bytes.substr(0, 16), std::string("\2\0\0\0\xE8\3\0\0\x80\0\0\0\0\0\0\0", 16));

    const PeakData::Ptr loaded = new PeakData;
    // The reader's buffer takes in the added bytes as well, so the position checked below is right
    // only if Finish steps back over them.
    Load(bytes + "more", *loaded);
    EXPECT_EQ(Peaks(*loaded), Peaks(*data));
    EXPECT_EQ(mPosition, std::int64_t(bytes.size()));
}

TEST_F(PeakStream, RefusesDamage) {
    const std::string good = Write(*MakeData(0, 128, 3, 1));
    const auto damage = [&](std::size_t inPosition, const auto& inValue) {
        std::string bytes = good;
        std::memcpy(bytes.data() + inPosition, &inValue, sizeof(inValue));
        return bytes;
    };
    // The segment count is at byte 0, the peak count at 4, the width at 8 and the first minimum at
    // 16. One byte short, 23 bytes are left for 3 peaks of 8. Half of the largest width overflows
    // when multiplied by 3, and 5.0 lies above the first maximum, which is 1.
    const std::string cases[] = {
        "",
        good.substr(0, 3),
        good.substr(0, 10),
        good.substr(0, good.size() - 1),
        damage(0, 0xFFFFFFFFu),
        damage(4, 0xFFFFFFFFu),
        damage(8, std::int64_t(0)),
        damage(8, std::int64_t(-128)),
        damage(8, std::numeric_limits<std::int64_t>::max() / 2),
        damage(16, NAN),
        damage(16, 5.0f),  // above its maximum
    };
    for (const std::string& bytes : cases) {
        // Peaks unlike those in the stream, so that a partly loaded run would be noticed after the
        // exception.
        const auto data = MakeData(0, 10, 1, 7);
        EXPECT_THROW(Load(bytes, *data), file_exception) << testing::PrintToString(bytes);
        EXPECT_EQ(Peaks(*data), (Expected{{0, 10, 7}}));
    }
}
