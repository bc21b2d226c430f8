/*
 * Writes texts and images into small made-up media files and checks what is read back and that the
 * sound is still there, byte for byte. The usual path is to build the bytes in memory, write them
 * to a temporary folder, change them with Save and ask ReadTitle, which opens the file anew, so
 * the answer comes from the disk and not from the object that wrote. A pwrite defined here stands
 * before the system's and can end the process within a write or call a test back. Its two switches
 * are globals, so a test must put back what it sets.
 */
#include "vtbackend/layers/xmp/TXMPFiles.h"
#include "vtbackend/layers/vidavad/FileSupport.h"
#include "vtbackend/layers/wave/WaveReader.h"
#include "vtbackend/layers/xmp/FileHandler.h"
#include "vtbackend/layers/xmp/Namespaces.h"
#include "vtbackend/layers/xmp/Texts.h"

#include "support/FullDisk.h"
#include "support/TempFolder.h"
#include "support/WaveFile.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <chrono>
#include <filesystem>
#include <functional>
#include <future>
#include <string>
#include <thread>
#include <vector>

#include <dlfcn.h>
#include <sys/wait.h>
#include <unistd.h>

namespace {

using xmp::ns::kDublinCore;

// Set only in a forked child, so in the test process itself it stays at -1.
int sWritesLeft = -1;  // until the process ends in the midst of one; -1: it goes on
// Called before a write, on the thread that writes. What it captures has to live until it is set
// to null again.
std::function<void()> sOnWrite;

}  // namespace

// Stands before the C library's, for the engine too.
extern "C" ssize_t pwrite(int inFile, const void* inBytes, std::size_t inCount, off_t inPosition) {
    using Function = ssize_t (*)(int, const void*, std::size_t, off_t);
    // RTLD_NEXT finds the definition that comes after this one. A call of pwrite by its name would
    // end up here again, without end.
    static const auto next = reinterpret_cast<Function>(::dlsym(RTLD_NEXT, "pwrite"));
    if (sOnWrite) sOnWrite();
    // Starting from 3, two writes go through whole and leave 1; the third brings the count to 0
    // and is cut. A count of -1 is not touched and so never gets to 0.
    if (sWritesLeft > 0) --sWritesLeft;
    if (sWritesLeft != 0) return next(inFile, inBytes, inCount, inPosition);
    // Half of the bytes reach the file, then _exit ends the process at once, without destructors
    // that could tidy up. Its status 1 is what SaveUntil takes for a cut.
    next(inFile, inBytes, inCount / 2, inPosition);
    ::_exit(1);
}

namespace {

using test::Bytes;
using test::operator+;

TXMPMeta MakePacket(const std::string& inTitle) {
    TXMPMeta meta;
    meta.SetDefaultText(kDublinCore, "title", inTitle);
    return meta;
}

std::string GetPath(const std::u16string& inPath) {
    return std::filesystem::path(inPath).string();
}

// False means that the file was refused, before anything was written. A write that fails is no
// false but an XMP_Error, which passes through to the caller.
bool Save(const std::u16string& inPath, const TXMPMeta& inMeta) {
    TXMPFiles file;
    if (!file.OpenFile(GetPath(inPath), TXMPFiles::kFormat_Unknown, TXMPFiles::kOpen_Update)) return false;
    if (!file.CanPutXMP(inMeta)) return false;
    file.PutXMP(inMeta);
    // PutXMP has only kept the packet so far; this is the call that writes, and without it the
    // destructor would drop the change.
    file.CloseFile();
    return true;
}

/// Empty without a packet.
std::string ReadTitle(const std::u16string& inPath) {
    TXMPFiles file;
    TXMPMeta meta;
    std::int32_t length = 0;
    std::string title;
    // A file that doesn't open, one without texts and one without a title all give the empty
    // string, so a test that expects "" can't tell them apart.
    if (file.OpenFile(GetPath(inPath), TXMPFiles::kFormat_Unknown, TXMPFiles::kOpen_Read) && file.GetXMP(meta, length))
        meta.GetDefaultText(kDublinCore, "title", title);
    return title;
}

// The odd count makes the data chunk need a filling byte. As 37 is odd, 256 neighbouring samples
// all differ, so samples that moved by a few bytes don't compare equal. It must stand above
// kSound, which is built from it at start-up.
const Bytes kSamples = [] {
    Bytes samples(3001);
    for (std::size_t i = 0; i < samples.size(); ++i) samples[i] = static_cast<std::uint8_t>(i * 37);
    return samples;
}();

// One channel of 8 bits: a sample is a byte, so counts of samples and of bytes are the same number
// in these tests.
Bytes MakeRecording(const Bytes& inChunksBehind = {}) {
    return test::MakeWave(test::MakeFormatChunk(1, 1, 8000, 8) + test::MakeChunk("data", kSamples) + inChunksBehind);
}

// The ASSERT lines leave only this function. The calling test is marked as failed but goes on.
void ExpectRecording(const std::u16string& inPath) {
    wave::WaveOpenResult result;
    std::uint16_t tag = 0;
    const auto reader = wave::WaveReader::Open(inPath, result, tag);
    ASSERT_TRUE(reader) << wave::DescribeWaveOpenResult(result);
    ASSERT_EQ(reader->GetSampleCount(), std::int64_t(kSamples.size()));
    Bytes read(kSamples.size());
    EXPECT_TRUE(reader->ReadDataBytes(0, std::int64_t(read.size()), read.data()));
    EXPECT_EQ(read, kSamples);
}

/// An MPEG frame header and something behind it.
const Bytes kSound = Bytes{0xFF, 0xFB, 0x90, 0x00} + kSamples;

bool EndsWithSound(const std::u16string& inPath) {
    const Bytes file = test::ReadFile(inPath);
    // The size is compared first, because in a shorter file the end minus the size of the sound
    // would lie before its beginning.
    return file.size() >= kSound.size() && std::equal(kSound.begin(), kSound.end(), file.end() - kSound.size());
}

}  // namespace

// After two saves the file has the places it needs, and titles of 1 to 401 letters must fit into
// them without a byte more. Only then comes one of 9000 letters, which may make the file grow.
TEST(TXMPFiles, WaveFilesKeepSamplesAndChunksAndStopGrowing) {
    const test::TempFolder folder;
    const std::u16string path = folder / "a.wav";
    // Three bytes, so this chunk too has a filling byte that must be kept or the chunk behind it
    // would be looked for at the wrong place.
    const Bytes theirs = test::MakeChunk("them", {'x', 'y', 'z'});
    test::WriteFile(path, MakeRecording(theirs));
    for (const char* title : {"first", "second"})
        ASSERT_TRUE(Save(path, MakePacket(title)));  // they take turns from now on
    const Bytes first = test::ReadFile(path);
    for (int i = 0; i < 5; ++i) ASSERT_TRUE(Save(path, MakePacket(std::string(std::size_t(i * 100 + 1), 'a'))));
    EXPECT_EQ(test::ReadFile(path).size(), first.size());
    ASSERT_TRUE(Save(path, MakePacket(std::string(9000, 'b'))));
    EXPECT_EQ(ReadTitle(path), std::string(9000, 'b'));
    ExpectRecording(path);
    const Bytes file = test::ReadFile(path);
    EXPECT_NE(std::search(file.begin(), file.end(), theirs.begin(), theirs.end()), file.end());
    Bytes size;
    // The RIFF size at byte 4 counts what follows it, thus the whole file without its first 8
    // bytes, lowest byte first.
    test::Append(size, file.size() - 8, 4);
    EXPECT_EQ(Bytes(file.begin() + 4, file.begin() + 8), size);
}

TEST(TXMPFiles, TitlesTakeTheRoomAmongOddChunksThatNothingFillsUp) {
    const test::TempFolder folder;
    const std::u16string path = folder / "a.wav";
    // Takes away the filling byte, so the next chunk begins at an odd place. That is right only
    // for odd sizes: with an even one there is no such byte, and pop_back would cut the content.
    const auto makeOpen = [](const std::string& inId, std::size_t inSize) {
        Bytes chunk = test::MakeChunk(inId, Bytes(inSize));
        chunk.pop_back();
        return chunk;
    };
    const Bytes format = test::MakeFormatChunk(1, 1, 8000, 8), sound = test::MakeChunk("data", kSamples),
                note = makeOpen("note", 3), empty = test::MakeChunk("cue ", {});
    // In the last layout the second note begins at 12 + 24 + 11 = 47 and its three bytes end at
    // 58, an even place, yet a filling byte follows. So neither the size nor the place alone tells
    // whether there is one; a reader has to look where the next chunk begins.
    const Bytes files[] = {
        format + note + test::MakeChunk("JUNK", Bytes(4000)) + sound, format + sound + makeOpen("JUNK", 4001) + empty,
        format + sound + note + empty,
        // Filled up by its size, though it ends at an even place.
        format + note + test::MakeChunk("note", Bytes(3)) + sound + test::MakeChunk("JUNK", Bytes(4000))};
    for (const Bytes& file : files) {
        SCOPED_TRACE(&file - files);
        test::WriteFile(path, test::MakeWave(file));
        // The second title has to replace the first, so the room must be found again in a file
        // that was already changed.
        for (const std::string title : {"Morning", "Evening"}) {
            ASSERT_TRUE(Save(path, MakePacket(title)));
            EXPECT_EQ(ReadTitle(path), title);
            ExpectRecording(path);
        }
    }
}

namespace {

/// Its packet has room for so many bytes.
Bytes MakeFilm(std::size_t inRoom) {
    // The size counts the 8 bytes of the header too, highest byte first. The top byte is fixed at
    // 0, so a box must stay below 16 MiB.
    const auto box = [](const std::string& inID, const Bytes& inContent) {
        const std::size_t size = inContent.size() + 8;
        return Bytes{0, std::uint8_t(size >> 16), std::uint8_t(size >> 8), std::uint8_t(size)} +
               Bytes(inID.begin(), inID.end()) + inContent;
    };
    // Serialize fills the packet up to inRoom bytes in all. Whatever the title doesn't use is what
    // a later, longer one can take.
    const std::string id = "\xBE\x7A\xCF\xCB\x97\xA9\x42\xE8\x9C\x71\x99\x94\x91\xE3\xAF\xAC",
                      packet = MakePacket("film").Serialize(inRoom);
    return box("ftyp", {'q', 't', ' ', ' '}) +
           box("uuid", Bytes(id.begin(), id.end()) + Bytes(packet.begin(), packet.end())) + box("mdat", kSamples);
}

/// In a process that ends in the midst of a write. False when it had fewer to do.
bool SaveUntil(int inWrite, const std::u16string& inPath, const TXMPMeta& inMeta) {
    // The child has its own copy of the globals, so setting the count there leaves the parent's
    // writes alone. It leaves by _exit to keep the rest of the test run from going on twice.
    const pid_t child = ::fork();
    if (child == 0) {
        sWritesLeft = inWrite;
        ::_exit(Save(inPath, inMeta) ? 0 : 2);
    }
    int status = 0;
    ::waitpid(child, &status, 0);
    // Status 0 is a finished save and 1 a cut one. Here 2, a refused save, counts as a failure, as
    // does a child ended by a signal.
    EXPECT_TRUE(WIFEXITED(status) && WEXITSTATUS(status) < 2);
    return status != 0;
}

}  // namespace

// Each file is saved once whole, then twice in a child that may be cut, then once more whole.
// After each of the later saves the sound must be there and the title must be one that was really
// saved, never a mixture.
TEST(TXMPFiles, AProcessThatEndsInAnyWriteLeavesTheAudioWhole) {
    const test::TempFolder folder;
    const Bytes film = MakeFilm(10000);
    const std::string found = MakePacket("found").Serialize(10000);
    const struct {
        const char* name;
        Bytes file;
    } cases[] = {{"a.wav", MakeRecording()},
                 {"a.mp3", kSound},
                 {"a.mov", film},
                 {"a.bin", kSamples + Bytes(found.begin(), found.end()) + kSamples}};
    for (const auto& c : cases) {
        const std::u16string path = folder / c.name;
        const auto expectAudio = [&] {
            // Only the WAVE file is opened by a reader here. For the others it is enough that the
            // samples stand somewhere in one piece.
            if (c.name == std::string("a.wav")) return ExpectRecording(path);
            const Bytes file = test::ReadFile(path);
            EXPECT_NE(std::search(file.begin(), file.end(), kSamples.begin(), kSamples.end()), file.end());
        };
        // Goes on to a later write until a save ends before its turn comes, so each write of the
        // first save is cut once without the test knowing how many there are.
        for (int first = 1, isFirstCut = true; isFirstCut; ++first) {
            // The second cut falls on the first write, the same one or the one after it, so a save
            // also starts from what a cut one left behind and is cut itself.
            for (const int second : {1, first, first + 1}) {
                SCOPED_TRACE(c.name + std::to_string(first) + " " + std::to_string(second));
                // Ends the test if the saves never get through uncut; otherwise the loop would
                // have no end.
                ASSERT_LT(first, 100);
                // Starts from the same bytes in each round, so the number of writes, and with it
                // isFirstCut, doesn't depend on the round before.
                test::WriteFile(path, c.file);
                std::string title = "before";
                ASSERT_TRUE(Save(path, MakePacket(title)));
                const auto save = [&](int inWrite, const std::string& inTitle) {
                    const bool isCut = SaveUntil(inWrite, path, MakePacket(inTitle));
                    expectAudio();
                    const std::string now = ReadTitle(path);
                    // The old title is allowed only after a cut. A save that came to its end must
                    // show the new one.
                    EXPECT_TRUE(now == inTitle || (isCut && now == title)) << now;
                    // After a cut either title may be there, and the second save has to be
                    // compared with the one that was really found.
                    title = now;
                    return isCut;
                };
                // The titles grow from 5000 to 7000 letters but still fit the packets of 10000
                // bytes in the film and the unknown file, which can't be made longer.
                isFirstCut = save(first, std::string(5000, 'c'));
                save(second, std::string(6000, 'd'));
                ASSERT_TRUE(Save(path, MakePacket(std::string(7000, 'e')))) << "the next save finds its way";
                EXPECT_EQ(ReadTitle(path), std::string(7000, 'e'));
                expectAudio();
            }
        }
    }
}

TEST(TXMPFiles, AFullDiskLeavesTheFileAsItWas) {
    const test::TempFolder folder;
    const std::pair<std::string, Bytes> files[] = {
        {"a.wav", MakeRecording()}, {"a.mp3", kSound}, {"a.mov", MakeFilm(10000)}};
    for (const auto& [name, file] : files) {
        const std::u16string path = folder / name;
        test::WriteFile(path, file);
        ASSERT_TRUE(Save(path, MakePacket("before")));
        const Bytes before = test::ReadFile(path);
        {
            // Stands in a block of its own so that it is gone before the file is read again and
            // the next one is written.
            const test::FullDisk disk(before.size() + 1000);
            EXPECT_THROW(Save(path, MakePacket(std::string(9000, 'e'))), XMP_Error);
        }
        EXPECT_EQ(test::ReadFile(path), before);
        // One entry is the song itself; a second would be something the failed save left lying
        // about.
        EXPECT_EQ(std::distance(std::filesystem::directory_iterator(folder.Path()), {}), 1);
        // Makes the count of one hold for the next file too.
        std::filesystem::remove(path);
    }
}

/// It could be a film of many hours.
TEST(TXMPFiles, ATitleInAFilmNeedsNoRoomForAllOfIt) {
    const test::TempFolder folder;
    const std::u16string path = folder / "a.mov";
    const Bytes film = MakeFilm(1000);
    test::WriteFile(path, film);
    // The number stays with a file that is written in place, while a copy put under the same name
    // would have another. An equal size and title alone would not show the difference.
    const auto number = vidavad::filesupport::File(path).GetIdentity().number;
    ASSERT_TRUE(Save(path, MakePacket("Morning")));
    EXPECT_EQ(ReadTitle(path), "Morning");
    EXPECT_EQ(vidavad::filesupport::File(path).GetIdentity().number, number) << "a new file was written";
    EXPECT_EQ(test::ReadFile(path).size(), film.size());
}

TEST(TXMPFiles, LargeFilesCountTheirPacketIn64Bits) {
    const test::TempFolder folder;
    const std::u16string path = folder / "large.wav";
    // 5 GiB, more than the 4 GiB that a 32-bit size can say.
    const std::uint64_t dataSize = std::uint64_t(5) << 30;
    Bytes sizes;
    const Bytes format = test::MakeFormatChunk(1, 1, 8000, 8);
    // Counts "WAVE" (4), the ds64 chunk (8 + 28), the format chunk (24), the header of the data
    // (8) and the samples: 72 bytes more than dataSize, which is the file without its first 8
    // bytes.
    test::Append(sizes, 4 + 36 + format.size() + 8 + dataSize, 8);
    test::Append(sizes, dataSize, 8);
    test::Append(sizes, dataSize, 8);
    test::Append(sizes, 0, 4);
    // The size of 255 four times says that the true one is in the ds64 chunk, which has to come
    // first. The data chunk does the same.
    Bytes file{'R', 'F', '6', '4', 255, 255, 255, 255, 'W', 'A', 'V', 'E'};
    file = file + test::MakeChunk("ds64", sizes) + format + Bytes{'d', 'a', 't', 'a', 255, 255, 255, 255};
    test::WriteFile(path, file);
    std::filesystem::resize_file(path, file.size() + dataSize);  // takes no room on the disk
    // The packet gets longer and shorter again, so a place that was left for a small one is not
    // enough and a large one has to be reused.
    for (const std::size_t length : {10u, 5000u, 20u}) {
        ASSERT_TRUE(Save(path, MakePacket(std::string(length, 'f'))));
        EXPECT_EQ(ReadTitle(path), std::string(length, 'f'));
    }
    wave::WaveOpenResult result;
    std::uint16_t tag = 0;
    const auto reader = wave::WaveReader::Open(path, result, tag);
    ASSERT_TRUE(reader);
    EXPECT_EQ(reader->GetSampleCount(), std::int64_t(dataSize));
}

TEST(TXMPFiles, MP3TagsKeepTheirFramesAndImages) {
    const test::TempFolder folder;
    const std::u16string path = folder / "a.MP3";
    // A tag of each version with a composer and an image that has a description in Latin-1.
    for (const std::uint8_t version : {3, 4}) {
        SCOPED_TRACE(int(version));
        // In order: Latin-1 as the encoding, the type ended by 0, usage 3, the description 0xE9
        // ended by 0. The image follows without a length of its own; it goes on to the end of the
        // frame.
        Bytes picture{0, 'i', 'm', 'a', 'g', 'e', '/', 'p', 'n', 'g', 0, 3, 0xE9, 0};
        picture = picture + Bytes(200, 0xFF);
        const auto frame = [&](const char* inID, const Bytes& inContent) {
            Bytes bytes(inID, inID + 4);
            const std::size_t size = inContent.size();
            // Version 4 puts 7 bits into each byte of a size, version 3 all 8. The 214 bytes of
            // the picture frame become 0, 0, 1, 86 in version 4 and 0, 0, 0, 214 in version 3, so
            // mixing them up would miss the next frame.
            const int bits = version == 4 ? 7 : 8;
            for (int i = 3; i >= 0; --i) bytes.push_back(std::uint8_t(size >> i * bits & ((1 << bits) - 1)));
            return bytes + Bytes{0, 0} + inContent;
        };
        const Bytes composer = frame("TCOM", {0, 'A', 'n', 'n'});
        const Bytes frames = composer + frame("APIC", picture) + Bytes(30, 0);
        // The size of the tag has 7 bits in each byte in both versions. Here it is 14 + 224 + 30 =
        // 268, written as 2 and 12; two bytes are enough up to 16383.
        const Bytes header{
            'I', 'D', '3', version, 0, 0, 0, 0, std::uint8_t(frames.size() >> 7), std::uint8_t(frames.size() & 127)};
        test::WriteFile(path, header + frames + kSound);

        const auto readImages = [&] {
            TXMPFiles file;
            EXPECT_TRUE(file.OpenFile(GetPath(path), TXMPFiles::kFormat_Unknown, TXMPFiles::kOpen_Read));
            std::vector<TXMPAlbumArt> images;
            file.ReadAlbumArt(images);
            return images;
        };
        ASSERT_TRUE(Save(path, MakePacket("packet")));
        EXPECT_EQ(ReadTitle(path), "packet");
        std::vector<TXMPAlbumArt> images = readImages();
        ASSERT_EQ(images.size(), 1u);
        // The single byte 0xE9 comes back as UTF-8, which needs two bytes for it.
        EXPECT_EQ(images[0].description, "\xC3\xA9");
        EXPECT_EQ(images[0].format, 2);
        EXPECT_EQ(images[0].image, Bytes(200, 0xFF));

        // This sign isn't in Latin-1, so the description can't be written back in the encoding it
        // was read from.
        images[0].description = "cover \xE2\x98\x80";
        images[0].format = 1;
        // First replaces the image, then removes it with the empty list. The packet was saved
        // before and must outlast both.
        for (std::vector<TXMPAlbumArt> wanted : {images, std::vector<TXMPAlbumArt>()}) {
            TXMPFiles file;
            ASSERT_TRUE(file.OpenFile(GetPath(path), TXMPFiles::kFormat_Unknown, TXMPFiles::kOpen_Update));
            file.WriteAlbumArt(wanted);
            file.CloseFile();
            const std::vector<TXMPAlbumArt> written = readImages();
            ASSERT_EQ(written.size(), wanted.size());
            if (!wanted.empty()) {
                EXPECT_EQ(written[0].description, wanted[0].description);
            }
        }
        EXPECT_EQ(ReadTitle(path), "packet");
        EXPECT_TRUE(EndsWithSound(path));
        const Bytes file = test::ReadFile(path);
        // The size of this frame is 4, which both versions write alike, so it can be looked for
        // byte by byte.
        EXPECT_NE(std::search(file.begin(), file.end(), composer.begin(), composer.end()), file.end());
    }
}

// The flag 0x40 announces an extended header whose size can't be right, so nobody can say where
// the frames begin. The save must refuse, since a new tag would lose the title frame behind it.
TEST(TXMPFiles, MP3TagsThatCannotBeReadAreNotReplaced) {
    const test::TempFolder folder;
    const std::u16string path = folder / "a.mp3";
    const Bytes title{'T', 'I', 'T', '2', 0, 0, 0, 4, 0, 0, 0, 'S', 'u', 'n'};
    const struct {
        std::uint8_t version;
        Bytes extendedHeader;
    } cases[] = {{3, {0, 0, 99, 0, 0, 0, 0, 0, 0, 0}},  // longer than the tag
                 {4, {0, 0, 0, 0, 1, 0}}};              // of no length at all
    for (const auto& c : cases) {
        const Bytes frames = c.extendedHeader + title;
        const Bytes file =
            Bytes{'I', 'D', '3', c.version, 0, 0x40, 0, 0, 0, std::uint8_t(frames.size())} + frames + kSound;
        test::WriteFile(path, file);
        EXPECT_FALSE(Save(path, MakePacket("packet")));
        EXPECT_EQ(test::ReadFile(path), file);
    }
}

TEST(TXMPFiles, PacketsInUnknownFilesAreOnlyReplacedInTheirPlace) {
    const test::TempFolder folder;
    const std::u16string path = folder / "a.bin";
    const std::string packet = MakePacket("in between").Serialize(1000);
    // The packet begins a whole MiB into the file, so looking only at its start would not find it.
    // Different bytes before and behind show on which side something was overwritten.
    const Bytes before(1 << 20, 1), behind(77, 2);
    test::WriteFile(path, before + Bytes(packet.begin(), packet.end()) + behind);
    EXPECT_EQ(ReadTitle(path), "in between");
    // 2000 letters don't fit into 1000 bytes, and moving what lies behind is not allowed here.
    EXPECT_FALSE(Save(path, MakePacket(std::string(2000, 'g'))));
    ASSERT_TRUE(Save(path, MakePacket("short")));
    EXPECT_EQ(ReadTitle(path), "short");
    const Bytes file = test::ReadFile(path);
    // The shorter packet is filled up to the old 1000 bytes, so nothing behind it moves.
    ASSERT_EQ(file.size(), before.size() + 1000 + behind.size());
    EXPECT_TRUE(std::equal(before.begin(), before.end(), file.begin()));
    EXPECT_TRUE(std::equal(behind.begin(), behind.end(), file.end() - 77));
}

namespace {

// A literal ends at its first zero byte on its way into the string. That is why zeros are added as
// Bytes of their own wherever this is used.
Bytes ToBytes(const std::string& inText) {
    return Bytes(inText.begin(), inText.end());
}

/// Files in which another program left the title "Caf\u00E9", and something of its own.
struct Tagged {
    const char* name;
    Bytes file;
};

// Holds frames of up to 16383 bytes, as only the two lower bytes of the size are filled, with 7
// bits each.
Bytes MakeTag(int inVersion, const Bytes& inFrames, int inFlags = 0) {
    return ToBytes("ID3") +
           Bytes{std::uint8_t(inVersion),
                 0,
                 std::uint8_t(inFlags),
                 0,
                 0,
                 std::uint8_t(inFrames.size() >> 7),
                 std::uint8_t(inFrames.size() & 127)} +
           inFrames;
}

std::vector<Tagged> MakeTagged() {
    // Five bytes: a 0 for Latin-1 and four letters. The comment has 15, and both counts are
    // written into the frames by hand, so changing a text means changing its size too.
    const Bytes title{0, 'C', 'a', 'f', 0xE9}, comment = ToBytes("their own words");
    const Bytes frames =
        ToBytes("TIT2") + Bytes{0, 0, 0, 5, 0, 0} + title + ToBytes("COMM") + Bytes{0, 0, 0, 15, 0, 0} + comment;
    // Version 2 has names of three letters, sizes of three bytes and no flags.
    const Bytes oldFrames = ToBytes("TT2") + Bytes{0, 0, 5} + title + ToBytes("COM") + Bytes{0, 0, 15} + comment;
    Bytes oldest = ToBytes("TAG") + Bytes{'C', 'a', 'f', 0xE9};
    // The old tag has fixed places and 128 bytes in all: 3 for its mark, three texts of 30 and 4
    // for the year, so the comment begins at 97.
    oldest.resize(97);
    oldest = oldest + comment;
    oldest.resize(128);
    const Bytes info = ToBytes("INFO") + test::MakeChunk("INAM", {'C', 'a', 'f', 0xE9, 0}) +
                       test::MakeChunk("ICMT", comment + Bytes{0});
    // The text of one byte puts the title chunk at an odd place. The first four bytes of info are
    // left out because "INFO" is already there.
    const Bytes unfilled = ToBytes("INFOISFT") + Bytes{1, 0, 0, 0, 'x'} +
                           Bytes(info.begin() + 4, info.end());  // without the byte behind an odd text
    return {{"3.mp3", MakeTag(3, frames) + kSound},
            {"4.mp3", MakeTag(4, frames) + kSound},
            {"2.mp3", MakeTag(2, oldFrames) + kSound},
            {"1.mp3", kSound + oldest},
            {"info.wav", MakeRecording(test::MakeChunk("LIST", info))},
            {"unfilled.wav", MakeRecording(test::MakeChunk("LIST", unfilled))},
            {"id3.wav", MakeRecording(test::MakeChunk("id3 ", MakeTag(3, frames)))},
            {"upper.wav", MakeRecording(test::MakeChunk("ID3 ", MakeTag(3, frames)))}};
}

/// How a program reads the title that knows nothing of packets.
std::string ReadTitleOutsideThePacket(const std::u16string& inPath) {
    Bytes file = test::ReadFile(inPath);
    // Renames the places where a packet is kept, in a WAVE and in an MP3 file, to names that mean
    // nothing. Four letters take the place of four, so no size changes and the rest can still be
    // read.
    for (const std::string id : {"_PMX", "PRIV"}) {
        const auto found = std::search(file.begin(), file.end(), id.begin(), id.end());
        if (found != file.end()) std::fill_n(found, 4, 'X');
    }
    // A copy beside the original with the same ending, so the file under test stays as the save
    // left it.
    const std::u16string copy = inPath.substr(0, inPath.rfind(u'/') + 1) + u"copy" + inPath.substr(inPath.rfind(u'.'));
    test::WriteFile(copy, file);
    return ReadTitle(copy);
}

bool Contains(const std::u16string& inPath, const Bytes& inBytes) {
    const Bytes file = test::ReadFile(inPath);
    return std::search(file.begin(), file.end(), inBytes.begin(), inBytes.end()) != file.end();
}

bool Contains(const std::u16string& inPath, const char* inText) {
    return Contains(inPath, ToBytes(inText));
}

}  // namespace

TEST(TXMPFiles, TitlesOfOtherProgramsAreReadAndRenewedAndRemoved) {
    const test::TempFolder folder;
    for (const Tagged& tagged : MakeTagged()) {
        SCOPED_TRACE(tagged.name);
        const std::u16string path = folder / tagged.name;
        test::WriteFile(path, tagged.file);
        EXPECT_EQ(ReadTitle(path), "Caf\xC3\xA9");
        // The second title is longer than the first, so the text outside can't just be overwritten
        // where it stands.
        for (const char* title : {"Sun", "Another sun"}) {
            ASSERT_TRUE(Save(path, MakePacket(title)));
            EXPECT_EQ(ReadTitle(path), title);
            EXPECT_EQ(ReadTitleOutsideThePacket(path), title);
        }
        // A packet without a title must also take away the title the other program wrote, or that
        // one would be read again as if it were new.
        ASSERT_TRUE(Save(path, TXMPMeta()));
        EXPECT_EQ(ReadTitle(path) + ReadTitleOutsideThePacket(path), "");
        // In small letters it matches "Another sun", the title saved last.
        EXPECT_FALSE(Contains(path, "sun")) << "what a person deleted is not in the file";
        EXPECT_TRUE(Contains(path, "their own words"));
        if (path.ends_with(u".wav")) {
            ExpectRecording(path);
        } else {
            EXPECT_TRUE(Contains(path, kSound));
        }
    }
}

TEST(TXMPFiles, ATitleThatAnotherProgramCorrectedIsSeenAndNotUndone) {
    const test::TempFolder folder;
    // Both spellings have the same length, so the correction needs no change of any size in the
    // file.
    const Bytes inWave{'M', 'o', 'r', 'n', 'i', 'g', 'n'}, corrected{'M', 'o', 'r', 'n', 'i', 'n', 'g'};
    // In the MP3 tag a letter takes two bytes, the lower first: 'M' is 0x4D, 0. The packet has one
    // byte for each, so the search finds the text of the tag and not the packet.
    const auto widen = [](const Bytes& inText) {
        Bytes text;
        for (const std::uint8_t letter : inText) test::Append(text, letter, 2);
        return text;
    };
    const struct {
        std::u16string path;
        Bytes file, old, corrected;
    } songs[] = {{folder / "a.wav", MakeRecording(), inWave, corrected},
                 {folder / "a.mp3", kSound, widen(inWave), widen(corrected)}};
    for (const auto& song : songs) {
        test::WriteFile(song.path, song.file);
        ASSERT_TRUE(Save(song.path, MakePacket("Mornign")));
        Bytes file = test::ReadFile(song.path);
        const auto found = std::search(file.begin(), file.end(), song.old.begin(), song.old.end());
        ASSERT_NE(found, file.end());
        std::copy(song.corrected.begin(), song.corrected.end(), found);
        test::WriteFile(song.path, file);
        // The packet in the MP3 file still says "Mornign". The text outside it wins because it is
        // no longer the one that was saved along with the packet.
        EXPECT_EQ(ReadTitle(song.path), "Morning");
        ASSERT_TRUE(Save(song.path, MakePacket("Evening")));
        EXPECT_EQ(ReadTitle(song.path), "Evening");
    }
}

TEST(TXMPFiles, ATitleFromAProgramThatKnowsPacketsIsReadThere) {
    TXMPMeta packet = xmp::RememberTexts(MakePacket("Morning"), {{xmp::TextID::kTitle, "Morning"}});
    packet.SetDefaultText(kDublinCore, "title", "\u65e9\u4e0a");
    xmp::AddTexts(packet, {{xmp::TextID::kTitle, "??"}});  // it has no such letters elsewhere
    std::string title;
    EXPECT_TRUE(packet.GetDefaultText(kDublinCore, "title", title));
    EXPECT_EQ(title, "\u65e9\u4e0a");
}

TEST(TXMPFiles, TextsInMP3TagsAreReadAsTheirProgramsMeantThem) {
    const test::TempFolder folder;
    const std::u16string path = folder / "a.mp3";
    // Numbers of genres are turned into names, 17 into Rock and 103 into Opera, and several texts
    // are joined by "; ". In the grouped cases the artist has to stay empty. Their literals are
    // split before "Ann" because A is a hexadecimal digit and would become part of the \x03.
    const struct {
        int version;
        const char* id;
        Bytes flags, content;
        const char *property, *text;
    } cases[] = {
        // Two texts, each with its mark
        {4, "TPE1", {0, 0}, {1, 0xFF, 0xFE, 'A', 0, 0, 0, 0xFF, 0xFE, 'B', 0, 0, 0}, "artist", "A; B"},
        {4, "TPE1", {0, 0}, {1, 0xFE, 0xFF, 0, 'A', 0, 0, 0xFE, 0xFF, 0, 'B'}, "artist", "A; B"},
        {4, "TCON", {0, 0}, Bytes{0} + ToBytes("17") + Bytes{0} + ToBytes("Surf"), "genre", "Rock; Surf"},
        {3, "TCON", {0, 0}, ToBytes("\x03(103)"), "genre", "Opera"},
        // A byte in front says which group it belongs to
        {3,
         "TPE1",
         {0, 0x20},
         ToBytes("\x03\x03"
                 "Ann"),
         "artist",
         ""},
        {4,
         "TPE1",
         {0, 0x40},
         ToBytes("\x03\x03"
                 "Ann"),
         "artist",
         ""},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.id + std::string(" ") + c.text);
        // Sizes below 128 look the same in versions 3 and 4, so one way of writing them serves
        // both.
        const Bytes frame = ToBytes(c.id) + Bytes{0, 0, 0, std::uint8_t(c.content.size())} + c.flags + c.content;
        test::WriteFile(path, MakeTag(c.version, frame) + kSound);
        TXMPFiles file;
        ASSERT_TRUE(file.OpenFile(GetPath(path), TXMPFiles::kFormat_Unknown, TXMPFiles::kOpen_Read));
        TXMPMeta meta;
        std::int32_t length = 0;
        // The result isn't checked, since it is false where the tag gives no text at all. Then
        // text keeps its empty value, which is what those cases expect.
        file.GetXMP(meta, length);
        std::string text;
        meta.GetProperty(xmp::ns::kDynamicMedia, c.property, &text);
        EXPECT_EQ(text, c.text);
    }
}

TEST(TXMPFiles, OfSeveralPacketsNoneKeepsTheOldTitle) {
    const test::TempFolder folder;
    const std::u16string path = folder / "a.wav";
    // The same chunk is put in twice. Renewing only one would leave the old title for a program
    // that reads the other.
    const Bytes packet = test::MakeChunk("_PMX", ToBytes(MakePacket("before").Serialize(3000)));
    test::WriteFile(path, MakeRecording(packet + packet));
    ASSERT_TRUE(Save(path, MakePacket("after")));
    EXPECT_EQ(ReadTitle(path), "after");
    EXPECT_FALSE(Contains(path, "before"));
    ExpectRecording(path);
}

TEST(TXMPFiles, AWaveFileWithWrongSizesGetsATitleThatIsFoundOrNone) {
    const test::TempFolder folder;
    const std::u16string path = folder / "a.wav";
    const Bytes good = MakeRecording();
    // The place of the size of the data: behind the file header (12), the format chunk (24) and
    // the four letters "data".
    const std::size_t dataSize = 12 + 24 + 4;
    for (const std::size_t place : {std::size_t(4), dataSize}) {
        // The whole file has 3046 bytes, so 0 and 1000 are too small, 5000 and the largest number
        // too big.
        for (const std::uint32_t size : {0u, 1000u, 5000u, 0xFFFFFFFFu}) {
            SCOPED_TRACE(testing::Message() << place << ": " << size);
            Bytes file = good, bytes;
            test::Append(bytes, size, 4);
            std::copy(bytes.begin(), bytes.end(), file.begin() + std::ptrdiff_t(place));
            test::WriteFile(path, file);
            // Both ways are right: a save that claims success must be found again, and one that
            // refuses must not have touched a byte.
            if (Save(path, MakePacket("title"))) {
                EXPECT_EQ(ReadTitle(path), "title");
            } else {
                EXPECT_EQ(test::ReadFile(path), file);
            }
        }
    }
    test::WriteFile(path, MakeRecording(Bytes(100, 0xAB)));
    EXPECT_FALSE(Save(path, MakePacket("title"))) << "what follows the samples is no chunk";
}

TEST(TXMPFilesThreads, SavesOfOneFileWaitForEachOther) {
    const test::TempFolder folder;
    const std::u16string path = folder / "a.wav";
    test::WriteFile(path, MakeRecording());
    std::vector<std::thread> threads;
    for (int i = 0; i < 4; ++i) {
        threads.emplace_back([&, i] {
            for (int k = 0; k < 5; ++k) {
                // The titles have 1, 3001, 6001, 9001 and 12001 letters, so the saves keep needing
                // more room while others read and write.
                EXPECT_TRUE(Save(path, MakePacket(std::string(std::size_t(1 + k * 3000), char('a' + i)))));
                EXPECT_NE(ReadTitle(path), "");
            }
        });
    }
    for (std::thread& thread : threads) thread.join();
    // The last save of all is the last of some thread, and each thread ends with 1 + 4 * 3000
    // letters. Which letter it is depends on chance.
    EXPECT_EQ(ReadTitle(path).size(), 12001u);
    ExpectRecording(path);
    const Bytes file = test::ReadFile(path);
    Bytes size;
    test::Append(size, file.size() - 8, 4);
    EXPECT_EQ(Bytes(file.begin() + 4, file.begin() + 8), size);
}

TEST(TXMPFilesThreads, TheOldTitleCanBeReadWhileTheNewFileIsWritten) {
    const test::TempFolder folder;
    const std::u16string path = folder / "a.mp3";
    test::WriteFile(path, kSound);
    ASSERT_TRUE(Save(path, MakePacket("old")));
    std::vector<std::future<std::string>> titles;
    sOnWrite = [&] {
        titles.push_back(std::async(std::launch::async, [&] { return ReadTitle(path); }));
        // The writing thread waits here for the reader. If a save shut readers out while it
        // writes, neither could go on, and the ten seconds turn that into a failure.
        EXPECT_EQ(titles.back().wait_for(std::chrono::seconds(10)), std::future_status::ready);
    };
    ASSERT_TRUE(Save(path, MakePacket("new")));
    sOnWrite = nullptr;
    // Without a write there would be no titles, and the loop below would pass without having
    // checked anything.
    EXPECT_FALSE(titles.empty());
    for (auto& title : titles) EXPECT_EQ(title.get(), "old");
    EXPECT_EQ(ReadTitle(path), "new");
}

/// What was found out about a file holds until it is let go, whoever else wants to change it.
TEST(TXMPFilesThreads, NobodyReadsAFileThatIsChanged) {
    using xmp::FileLock;
    const vidavad::filesupport::File file(u"/some/song");
    // A plain int on purpose of the test: only the locks keep the threads from changing and
    // reading it at the same time.
    int version = 0;  // odd while it is changed
    std::vector<std::thread> threads;
    for (int i = 0; i < 6; ++i) {
        threads.emplace_back([&, i] {
            for (int k = 0; k < 300; ++k) {
                // Three threads only read and three prepare a change, of which one goes through
                // with it.
                const FileLock lock(file, i < 3 ? FileLock::kRead : FileLock::kPrepare);
                const int before = version;
                // A thread that already holds the file must get it again even while another one
                // waits to change it, or the two would wait for each other.
                const FileLock again(file, FileLock::kRead);
                if (i == 5) {
                    // Asked for while the same thread still holds its locks for preparing and
                    // reading, which must not stand in its own way.
                    const FileLock alone(file, FileLock::kChange);
                    ++version;
                    const FileLock inside(file, FileLock::kRead);
                    ++version;
                } else {
                    // Nobody changed the file between the two locks, which is what lets a reader
                    // rely on what it found out first.
                    EXPECT_EQ(version, before);
                    EXPECT_EQ(version % 2, 0);
                }
            }
        });
    }
    for (std::thread& thread : threads) thread.join();
    // One thread adds two in each of its 300 rounds; a smaller number would mean that a change got
    // lost.
    EXPECT_EQ(version, 600);
}

TEST(TXMPFiles, ASlowSaveKeepsNobodyWaitingForOtherFiles) {
    const test::TempFolder folder;
    // Held to the end of the test. With 300 other names, locks that several files share would be
    // likely to meet this one.
    const xmp::FileLock slow(vidavad::filesupport::File(folder / "slow.mp3"), xmp::FileLock::kChange);
    for (int i = 0; i < 300; ++i) {
        const std::u16string path = folder / (std::to_string(i) + ".mp3");
        test::WriteFile(path, Bytes{0xFF, 0xFB, 0x90, 0} + Bytes(500, 7));
        EXPECT_EQ(TXMPFiles::CheckFileFormat(GetPath(path)), TXMPFiles::kFormat_MP3);
    }
}

TEST(TXMPFiles, AFooterThatATagOnlyClaimsToHaveIsSound) {
    const test::TempFolder folder;
    const std::u16string path = folder / "a.mp3";
    for (const bool hasFooter : {false, true}) {
        // The flag 0x10 promises a footer of ten bytes. Where there is none, those ten bytes are
        // the start of the sound and must stay; where there is one, it has to go with the old tag.
        const Bytes footer = hasFooter ? ToBytes("3DI") + Bytes(7, 0) : Bytes();
        test::WriteFile(path, MakeTag(4, Bytes(20, 0), 0x10) + footer + kSound);
        ASSERT_TRUE(Save(path, MakePacket("title")));
        EXPECT_TRUE(EndsWithSound(path));
        EXPECT_FALSE(Contains(path, "3DI"));
    }
}

TEST(TXMPFiles, InOtherFormatsOnlyTheFilesOwnPacketCounts) {
    const auto pack = [](const char* inTitle) { return ToBytes(MakePacket(inTitle).Serialize(1000)); };
    // A cover picture that carries a packet of its own. That one describes the picture, so its
    // title must not be taken for the song's.
    const Bytes picture =
        Bytes{0xFF, 0xD8, 0xFF, 0xE1, 0, 0} + ToBytes("http://ns.adobe.com/xap/1.0/") + Bytes{0} + pack("picture");
    // A packet that begins but has no end must not hide the whole one behind it.
    const Bytes unended = ToBytes("<?xpacket begin='' id=''?>") + kSamples;
    // Does for both kinds of containers: a box has its length first and counts its own header of 8
    // bytes, a chunk has its name first and counts only the content. Both write the highest byte
    // first.
    const auto makeBig = [](const std::string& inID, const Bytes& inContent, std::size_t inOwnHeader) {
        const std::size_t size = inContent.size() + inOwnHeader;
        const Bytes length{std::uint8_t(size >> 24), std::uint8_t(size >> 16), std::uint8_t(size >> 8),
                           std::uint8_t(size)};
        return (inOwnHeader ? length + ToBytes(inID) : ToBytes(inID) + length) + inContent;
    };
    const auto box = [&](const std::string& inID, const Bytes& inContent) { return makeBig(inID, inContent, 8); };
    const auto chunk = [&](const std::string& inID, const Bytes& inContent) { return makeBig(inID, inContent, 0); };
    const std::string own = "\xBE\x7A\xCF\xCB\x97\xA9\x42\xE8\x9C\x71\x99\x94\x91\xE3\xAF\xAC";
    const Bytes aiff = ToBytes("FORM....AIFF") + chunk("ID3 ", picture + Bytes(picture.size() % 2)),
                movie = box("ftyp", ToBytes("M4A ")) + box("moov", box("udta", picture));
    // The lengths written by hand belong to a packet of 1000 bytes: 0x3EC is 1004, with the four
    // letters "XMP ", and 0x400 is 1024, with 8 bytes of header and 16 of the id. In the last case
    // two packets have the same right, so neither is read and nothing may be saved.
    const struct {
        Bytes start, end;  // around the song's packet
        const char* title;
    } cases[] = {
        {ToBytes("fLaC") + picture, kSamples, "song"},
        {unended, kSamples, "song"},
        {aiff + ToBytes("APPL") + Bytes{0, 0, 3, 0xEC} + ToBytes("XMP "), chunk("SSND", kSamples), "song"},
        {movie + Bytes{0, 0, 4, 0} + ToBytes("uuid" + own), box("mdat", kSamples), "song"},
        {pack("which one?"), kSamples, ""},
    };
    const test::TempFolder folder;
    const std::u16string path = folder / "a.song";
    for (const auto& c : cases) {
        SCOPED_TRACE(std::string(c.start.begin(), c.start.begin() + 12));
        test::WriteFile(path, c.start + pack("song") + c.end);
        EXPECT_EQ(ReadTitle(path), c.title);
        const Bytes before = test::ReadFile(path);
        EXPECT_EQ(Save(path, MakePacket("other")), c.title[0] != '\0');
        const Bytes after = test::ReadFile(path);
        EXPECT_EQ(ReadTitle(path), c.title[0] ? "other" : "");
        // Holds for refused saves as well as for those that went through, since a packet here is
        // replaced only in its place.
        ASSERT_EQ(after.size(), before.size());
        EXPECT_TRUE(std::equal(c.start.begin(), c.start.end(), after.begin()));
        EXPECT_TRUE(std::equal(c.end.begin(), c.end.end(), after.end() - std::ptrdiff_t(c.end.size())));
    }
}
