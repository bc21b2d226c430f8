/*
 * Checks the writer by what ends up on disk, either byte for byte against a file put together by
 * the test helpers or through a WaveReader. The fixture gives each test its own folder and a
 * stereo 16-bit writer, so one sample frame is 4 bytes and sample counts are data bytes divided by
 * 4. Several tests read while the writer is still open, which works only after UpdateHeader.
 * Others make the system refuse writes or calls to see what is left behind.
 */
#include "vtbackend/layers/wave/WaveWriter.h"

#include "support/FullDisk.h"
#include "support/PoorDrive.h"
#include "support/TempFolder.h"
#include "support/WaveFile.h"
#include "vtbackend/layers/vidavad/FileSupport.h"
#include "vtbackend/layers/wave/WaveReader.h"

#include <gtest/gtest.h>
#include <sys/syscall.h>

#include <cerrno>
#include <filesystem>
#include <fstream>
#include <numeric>

namespace {

using namespace test;
using namespace wave;

constexpr std::int64_t k4GiB = std::int64_t{1} << 32;

class WaveWriting : public ::testing::Test {
protected:
    // Leaves the result in mError. Tests that need another format fill in their own settings.
    std::unique_ptr<WaveWriter> Create(std::uint32_t inOptions) {
        WaveWriteSettings settings;
        settings.sampleRate = 48000;
        settings.channels = 2;
        settings.bytesPerSample = 2;
        settings.bitsPerSample = 16;
        settings.channelLayout = zodedezezuriz::CreateStereoChannelLayout();
        settings.options = inOptions;
        return WaveWriter::Create(mPath, settings, mError);
    }
    std::unique_ptr<WaveReader> Open() {
        WaveOpenResult result;
        std::uint16_t tag;
        return WaveReader::Open(mPath, result, tag);
    }
    // Opens the file anew for each call, so it sees what another handle would see. A failure gives
    // an empty result, which cannot equal the samples a test expects.
    Bytes Read(std::int64_t inOffset, std::int64_t inCount) {
        Bytes bytes(static_cast<std::size_t>(inCount));
        const auto reader = Open();
        if (!reader || !reader->ReadDataBytes(inOffset, inCount, bytes.data())) bytes.clear();
        return bytes;
    }
    // Must stand before mPath, which is built from it: members are initialized in the order of
    // their declaration.
    TempFolder mFolder;
    const std::u16string mPath = mFolder / "a.wav";
    WaveWriteError mError{};
};

TEST_F(WaveWriting, MakesAPlainFileOfTheKnownLayout) {
    const auto writer = Create(0);
    ASSERT_TRUE(writer);
    // Three bytes make the data chunk odd, so the comparison covers the pad byte as well.
    ASSERT_TRUE(writer->WriteDataBytes(0, 3, "abc", mError));
    ASSERT_TRUE(writer->Finish(mError));
    EXPECT_EQ(ReadFile(mPath), MakeWave(MakeFormatChunk(1, 2, 48000, 16) + MakeChunk("data", {'a', 'b', 'c'})));
}

TEST_F(WaveWriting, ReplacesFilesOfAnyName) {
    // The byte E4 followed by a plain letter is not valid UTF-8, so the name must survive the way
    // to UTF-16 and back.
    const std::string name = mFolder.Path() / "t\xE4ke.wav";  // as on old discs
    std::ofstream(name) << "before";
    WaveWriteSettings settings;
    settings.channels = settings.bytesPerSample = 1;
    settings.bitsPerSample = 8;
    const auto writer = WaveWriter::Create(vidavad::filesupport::FromNativePath(name), settings, mError);
    ASSERT_TRUE(writer);
    EXPECT_TRUE(writer->Finish(mError));
    // The old file held 6 bytes. Even without samples the new one has a file header, a format and
    // an empty data chunk.
    EXPECT_GT(std::filesystem::file_size(name), 40u);
}

// Goes through both ways of starting: replacing a file that is there, and creating one where there
// was none.
TEST_F(WaveWriting, LeavesTheOldFileWhenTheDiskTakesNoNewOne) {
    for (const bool isThere : {true, false}) {
        const Bytes before = isThere ? Bytes(100, 7) : Bytes();
        if (isThere) WriteFile(mPath, before);
        // The file header with its reservation alone takes 48 bytes, so neither amount is enough.
        for (const std::uint64_t room : {0, 20}) {
            const FullDisk disk(room);
            EXPECT_FALSE(Create(kWaveWrite_AllowRF64));
            EXPECT_EQ(mError, kWaveWrite_CannotStart);
        }
        // Counts the folder's entries: just the old file or nothing at all, so no half-written new
        // file may remain either.
        EXPECT_EQ(std::distance(std::filesystem::directory_iterator(mFolder.Path()), {}), isThere);
        if (!isThere) continue;
        EXPECT_EQ(ReadFile(mPath), before);
        std::filesystem::remove(mPath);
    }
}

TEST_F(WaveWriting, WritesWhereADriveGivesAllFilesItsOwnPermissions) {
    // A file must already be there, since only then does the writer take the path that replaces
    // it.
    WriteFile(mPath, Bytes(100, 7));
    const std::vector<std::pair<unsigned, unsigned>> refusals{
        {SYS_chmod, EPERM}, {SYS_fchmod, EPERM}, {SYS_fchmodat, EPERM}, {SYS_fchown, EPERM}};
    EXPECT_TRUE(RunOnPoorDrive(refusals, [&] { EXPECT_TRUE(Create(kWaveWrite_AllowRF64)); }));
}

TEST_F(WaveWriting, KeepsAReservationInAShortFile) {
    const auto writer = Create(kWaveWrite_AllowRF64);
    ASSERT_TRUE(writer->WriteDataBytes(0, 4, "abcd", mError));
    ASSERT_TRUE(writer->Finish(mError));
    // These 28 characters are as long as the 64-bit sizes that would take their place; a file this
    // short keeps them.
    const std::string reservation = "reserved for RF64 ds64 chunk";
    EXPECT_EQ(ReadFile(mPath), MakeWave(MakeChunk("JUNK", Bytes(reservation.begin(), reservation.end())) +
                                        MakeFormatChunk(1, 2, 48000, 16) + MakeChunk("data", {'a', 'b', 'c', 'd'})));
}

TEST_F(WaveWriting, CanBeReadWhileBlocksArriveInAnyOrder) {
    const auto writer = Create(kWaveWrite_AllowRF64 | kWaveWrite_RandomAccess);
    Bytes block(60000);
    // The values wrap around after 255, so neighbouring bytes differ and a shifted block would
    // show.
    std::iota(block.begin(), block.end(), std::uint8_t{1});
    const auto write = [&](std::int64_t inOffset) {
        ASSERT_TRUE(writer->WriteDataBytes(inOffset, 60000, block.data(), mError));
        ASSERT_TRUE(writer->UpdateHeader(mError));
    };
    // The first block leaves a gap of 60000 bytes before it. The gap counts as data: 120000 bytes
    // make 30000 samples, and it reads as zeros.
    write(60000);
    EXPECT_EQ(Open()->GetSampleCount(), 30000);
    EXPECT_EQ(Read(0, 60000), Bytes(60000));
    write(0);
    write(120000);
    // This range spans the block written first and the one written last.
    EXPECT_EQ(Read(60000, 120000), block + block);
    // All in one chunk: nothing but the samples was added.
    EXPECT_EQ(std::filesystem::file_size(std::filesystem::path(mPath)), 12u + 36 + 24 + 8 + 180000);
}

TEST_F(WaveWriting, RefusesDataOutOfOrderUnlessAsked) {
    const auto writer = Create(kWaveWrite_AllowRF64);
    ASSERT_TRUE(writer->WriteDataBytes(0, 4, "abcd", mError));
    // Four bytes are stored, so offset 0 would overwrite and offset 8 below would leave a gap.
    // Without random access only offset 4 is taken.
    EXPECT_FALSE(writer->WriteDataBytes(0, 4, "abcd", mError));
    EXPECT_EQ(mError, kWaveWrite_OutOfOrder);
    EXPECT_FALSE(writer->WriteDataBytes(8, 4, "abcd", mError));
    ASSERT_TRUE(writer->Finish(mError));
    // The offset would be right, but the file is closed by now.
    EXPECT_FALSE(writer->WriteDataBytes(4, 4, "abcd", mError));
    EXPECT_EQ(mError, kWaveWrite_OutOfOrder);
}

TEST_F(WaveWriting, TurnsIntoAnRF64FileWhileItGrows) {
    const auto writer = Create(kWaveWrite_AllowRF64 | kWaveWrite_RandomAccess);
    ASSERT_TRUE(writer->WriteDataBytes(0, 4, "abcd", mError));
    // At this point the header is still the short form; the next update has to switch it in place.
    ASSERT_TRUE(writer->UpdateHeader(mError));
    EXPECT_EQ(Read(0, 4), (Bytes{'a', 'b', 'c', 'd'}));

    // The hole between the two takes no room on the disk.
    ASSERT_TRUE(writer->WriteDataBytes(k4GiB, 4, "efgh", mError));
    ASSERT_TRUE(writer->UpdateHeader(mError));
    // The data ends at 4 GiB + 4 bytes, which is one frame more than 4 GiB holds.
    EXPECT_EQ(Open()->GetSampleCount(), k4GiB / 4 + 1);
    EXPECT_EQ(Read(k4GiB, 4), (Bytes{'e', 'f', 'g', 'h'}));

    // Samples must still be accepted after the header has changed its form.
    ASSERT_TRUE(writer->WriteDataBytes(k4GiB + 4, 4, "ijkl", mError));
    ASSERT_TRUE(writer->Finish(mError));
    EXPECT_EQ(Open()->GetSampleCount(), k4GiB / 4 + 2);
    EXPECT_EQ(Read(k4GiB, 8), (Bytes{'e', 'f', 'g', 'h', 'i', 'j', 'k', 'l'}));
}

TEST_F(WaveWriting, GoesOnInASecondChunkWhereRF64IsNotAllowed) {
    const auto writer = Create(kWaveWrite_RandomAccess);
    // Ends at 4 GiB - 8 and so fits the first chunk. The next block would end at 4 GiB + 8, so a
    // second chunk starts at offset 4 GiB - 8.
    ASSERT_TRUE(writer->WriteDataBytes(k4GiB - 12, 4, "abcd", mError));
    ASSERT_TRUE(writer->WriteDataBytes(k4GiB - 8, 16, "efghijklmnopqrst", mError));
    // Four of these bytes belong to the first chunk and four to the second.
    ASSERT_TRUE(writer->WriteDataBytes(k4GiB - 12, 8, "ABCDEFGH", mError));  // over the border
    ASSERT_TRUE(writer->Finish(mError));
    EXPECT_EQ(Open()->GetSampleCount(), k4GiB / 4 + 2);
    EXPECT_EQ(Read(k4GiB - 12, 12), (Bytes{'A', 'B', 'C', 'D', 'E', 'F', 'G', 'H', 'i', 'j', 'k', 'l'}));
}

TEST_F(WaveWriting, WritesAgainWhatAFullDiskTookInPart) {
    const auto writer = Create(kWaveWrite_AllowRF64 | kWaveWrite_RandomAccess);
    const Bytes block(60000, 7);
    // The limit is lifted at the end of each round. None of the failed writes may move the data
    // end, or the last one would not start from a clean state.
    for (const std::uint64_t room : {0, 100, 10000}) {
        const FullDisk disk(room);
        EXPECT_FALSE(writer->WriteDataBytes(0, 60000, block.data(), mError));
        EXPECT_EQ(mError, kWaveWrite_IOError);
    }
    ASSERT_TRUE(writer->WriteDataBytes(0, 60000, block.data(), mError));
    ASSERT_TRUE(writer->Finish(mError));
    EXPECT_EQ(Read(0, 60000), block);
}

TEST_F(WaveWriting, LeavesAnEmptyFileWhenTheDiskTakesNoSampleOfARecording) {
    const auto writer = Create(kWaveWrite_AllowRF64 | kWaveWrite_RandomAccess);
    // Leaves room for exactly what is there. With random access the data chunk's header was
    // written at the start, so Finish only rewrites bytes that already have their place.
    const FullDisk disk(std::filesystem::file_size(std::filesystem::path(mPath)));
    EXPECT_FALSE(writer->WriteDataBytes(0, 4, "abcd", mError));
    EXPECT_TRUE(writer->Finish(mError));
    const auto reader = Open();
    ASSERT_TRUE(reader);
    EXPECT_EQ(reader->GetSampleCount(), 0);
}

TEST_F(WaveWriting, DropsWhatLiesBehindTheCut) {
    const auto writer = Create(kWaveWrite_AllowRF64);
    ASSERT_TRUE(writer->WriteDataBytes(0, 12, "abcdefghijkl", mError));
    // Puts the size of 12 bytes into the file first, so Finish has to correct it after the cut.
    ASSERT_TRUE(writer->UpdateHeader(mError));
    writer->CutData(8);
    ASSERT_TRUE(writer->Finish(mError));
    EXPECT_EQ(Open()->GetSampleCount(), 2);
    // The terms are the RIFF header, the reservation, the format, the data chunk's header and the
    // 8 bytes kept. The 4 bytes cut off are gone from the disk.
    EXPECT_EQ(std::filesystem::file_size(std::filesystem::path(mPath)), 12u + 36 + 24 + 8 + 8);
}

TEST_F(WaveWriting, KeepsTheFormatAndChunksOfAnotherFile) {
    WaveWriteSettings settings;
    settings.channels = 1;
    settings.bytesPerSample = 2;
    // The sample rate and bits per sample are left at 0 above, yet the file must carry these bytes
    // unchanged.
    settings.formatChunk = {1, 0, 1, 0, 0x44, 0xAC, 0, 0, 0x88, 0x58, 1, 0, 2, 0, 16, 0, 0, 0};
    const auto writer = WaveWriter::Create(mPath, settings, mError);
    ASSERT_TRUE(writer->WriteDataBytes(0, 2, "ab", mError));
    // An odd length again, this time for a chunk behind the samples.
    ASSERT_TRUE(writer->WriteChunk(MakeChunkId("LIST"), Bytes{1, 2, 3}, mError));
    ASSERT_TRUE(writer->Finish(mError));
    EXPECT_EQ(ReadFile(mPath), MakeWave(MakeChunk("fmt ", settings.formatChunk) + MakeChunk("data", {'a', 'b'}) +
                                        MakeChunk("LIST", {1, 2, 3})));
}

TEST_F(WaveWriting, SaysWhyItCannotStart) {
    WaveWriteSettings settings;
    // Outside the known range, so it is refused before the path matters.
    settings.encoding = WaveSampleEncoding(9);
    EXPECT_FALSE(WaveWriter::Create(mPath, settings, mError));
    EXPECT_EQ(mError, kWaveWrite_UnknownEncoding);
    settings.encoding = kWaveEncoding_Float;
    // The encoding is now valid, so the missing folder is what stops it.
    EXPECT_FALSE(WaveWriter::Create(mFolder / "missing/a.wav", settings, mError));
    EXPECT_EQ(mError, kWaveWrite_CannotStart);
}

}  // namespace
