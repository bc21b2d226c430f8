#include "vtbackend/layers/xmp/TXMPFiles.h"
#include "vtbackend/layers/vidavad/FileSupport.h"
#include "vtbackend/layers/wave/WaveReader.h"

#include "support/FullDisk.h"
#include "support/TempFolder.h"
#include "support/WaveFile.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <filesystem>
#include <string>

#include <dlfcn.h>
#include <sys/wait.h>
#include <unistd.h>

namespace {

constexpr const char* kDublinCore = "http://purl.org/dc/elements/1.1/";

int sWritesLeft = -1;  // until the process ends in the midst of one; -1: it goes on

}  // namespace

// Stands before the C library's, for the engine too.
extern "C" ssize_t pwrite(int inFile, const void* inBytes, std::size_t inCount, off_t inPosition) {
    using Function = ssize_t (*)(int, const void*, std::size_t, off_t);
    static const auto next = reinterpret_cast<Function>(::dlsym(RTLD_NEXT, "pwrite"));
    if (sWritesLeft > 0) --sWritesLeft;
    if (sWritesLeft != 0) return next(inFile, inBytes, inCount, inPosition);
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

bool Save(const std::u16string& inPath, const TXMPMeta& inMeta) {
    TXMPFiles file;
    if (!file.OpenFile(GetPath(inPath), TXMPFiles::kFormat_Unknown, TXMPFiles::kOpen_Update)) return false;
    if (!file.CanPutXMP(inMeta)) return false;
    file.PutXMP(inMeta);
    file.CloseFile();
    return true;
}

/// Empty without a packet.
std::string ReadTitle(const std::u16string& inPath) {
    TXMPFiles file;
    TXMPMeta meta;
    std::int32_t length = 0;
    std::string title;
    if (file.OpenFile(GetPath(inPath), TXMPFiles::kFormat_Unknown, TXMPFiles::kOpen_Read) && file.GetXMP(meta, length))
        meta.GetDefaultText(kDublinCore, "title", title);
    return title;
}

const Bytes kSamples = [] {
    Bytes samples(3001);
    for (std::size_t i = 0; i < samples.size(); ++i) samples[i] = static_cast<std::uint8_t>(i * 37);
    return samples;
}();

Bytes MakeRecording(const Bytes& inChunksBehind = {}) {
    return test::MakeWave(test::MakeFormatChunk(1, 1, 8000, 8) + test::MakeChunk("data", kSamples) + inChunksBehind);
}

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
    return file.size() >= kSound.size() && std::equal(kSound.begin(), kSound.end(), file.end() - kSound.size());
}

}  // namespace

TEST(TXMPFiles, WaveFilesKeepSamplesAndChunksAndStopGrowing) {
    const test::TempFolder folder;
    const std::u16string path = folder / "a.wav";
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
    test::Append(size, file.size() - 8, 4);
    EXPECT_EQ(Bytes(file.begin() + 4, file.begin() + 8), size);
}

TEST(TXMPFiles, AProcessThatEndsInAnyWriteLeavesTheAudioWhole) {
    const test::TempFolder folder;
    const std::u16string wave = folder / "a.wav", mp3 = folder / "a.mp3";
    for (const std::u16string& path : {wave, mp3}) {
        int status = -1;
        for (int writes = 1; status != 0; ++writes) {
            ASSERT_LT(writes, 100);
            test::WriteFile(wave, MakeRecording());
            test::WriteFile(mp3, kSound);
            ASSERT_TRUE(Save(path, MakePacket("before")));
            const pid_t child = ::fork();
            if (child == 0) {
                sWritesLeft = writes;
                ::_exit(Save(path, MakePacket(std::string(5000, 'c'))) ? 0 : 2);
            }
            ::waitpid(child, &status, 0);
            ASSERT_TRUE(WIFEXITED(status) && WEXITSTATUS(status) < 2);
            ExpectRecording(wave);
            EXPECT_TRUE(EndsWithSound(mp3));
            const std::string title = ReadTitle(path);
            EXPECT_TRUE(title == "before" || title == std::string(5000, 'c')) << writes << title;
            ASSERT_TRUE(Save(path, MakePacket(std::string(7000, 'd')))) << "the next save finds its way";
            EXPECT_EQ(ReadTitle(path), std::string(7000, 'd'));
            ExpectRecording(wave);
        }
    }
}

TEST(TXMPFiles, AFullDiskLeavesTheFileAsItWas) {
    const test::TempFolder folder;
    for (const char* name : {"a.wav", "a.mp3"}) {
        const std::u16string path = folder / name;
        test::WriteFile(path, name == std::string("a.wav") ? MakeRecording() : kSound);
        ASSERT_TRUE(Save(path, MakePacket("before")));
        const Bytes before = test::ReadFile(path);
        {
            const test::FullDisk disk(before.size() + 1000);
            EXPECT_THROW(Save(path, MakePacket(std::string(9000, 'e'))), XMP_Error);
        }
        EXPECT_EQ(test::ReadFile(path), before);
        EXPECT_EQ(std::distance(std::filesystem::directory_iterator(folder.Path()), {}), name[2] == 'w' ? 1 : 2);
    }
}

TEST(TXMPFiles, LargeFilesCountTheirPacketIn64Bits) {
    const test::TempFolder folder;
    const std::u16string path = folder / "large.wav";
    const std::uint64_t dataSize = std::uint64_t(5) << 30;
    Bytes sizes;
    const Bytes format = test::MakeFormatChunk(1, 1, 8000, 8);
    test::Append(sizes, 4 + 36 + format.size() + 8 + dataSize, 8);
    test::Append(sizes, dataSize, 8);
    test::Append(sizes, dataSize, 8);
    test::Append(sizes, 0, 4);
    Bytes file{'R', 'F', '6', '4', 255, 255, 255, 255, 'W', 'A', 'V', 'E'};
    file = file + test::MakeChunk("ds64", sizes) + format + Bytes{'d', 'a', 't', 'a', 255, 255, 255, 255};
    test::WriteFile(path, file);
    std::filesystem::resize_file(path, file.size() + dataSize);  // takes no room on the disk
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
    // A tag of each version with a title and an image that has a description in Latin-1.
    for (const std::uint8_t version : {3, 4}) {
        SCOPED_TRACE(int(version));
        Bytes picture{0, 'i', 'm', 'a', 'g', 'e', '/', 'p', 'n', 'g', 0, 3, 0xE9, 0};
        picture = picture + Bytes(200, 0xFF);
        const auto frame = [&](const char* inID, const Bytes& inContent) {
            Bytes bytes(inID, inID + 4);
            const std::size_t size = inContent.size();
            const int bits = version == 4 ? 7 : 8;
            for (int i = 3; i >= 0; --i) bytes.push_back(std::uint8_t(size >> i * bits & ((1 << bits) - 1)));
            return bytes + Bytes{0, 0} + inContent;
        };
        const Bytes title = frame("TIT2", {0, 'S', 'u', 'n'});
        const Bytes frames = title + frame("APIC", picture) + Bytes(30, 0);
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
        EXPECT_EQ(images[0].description, "\xC3\xA9");
        EXPECT_EQ(images[0].format, 2);
        EXPECT_EQ(images[0].image, Bytes(200, 0xFF));

        images[0].description = "cover \xE2\x98\x80";
        images[0].format = 1;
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
        EXPECT_NE(std::search(file.begin(), file.end(), title.begin(), title.end()), file.end());
    }
}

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
    const Bytes before(1 << 20, 1), behind(77, 2);
    test::WriteFile(path, before + Bytes(packet.begin(), packet.end()) + behind);
    EXPECT_EQ(ReadTitle(path), "in between");
    EXPECT_FALSE(Save(path, MakePacket(std::string(2000, 'g'))));
    ASSERT_TRUE(Save(path, MakePacket("short")));
    EXPECT_EQ(ReadTitle(path), "short");
    const Bytes file = test::ReadFile(path);
    ASSERT_EQ(file.size(), before.size() + 1000 + behind.size());
    EXPECT_TRUE(std::equal(before.begin(), before.end(), file.begin()));
    EXPECT_TRUE(std::equal(behind.begin(), behind.end(), file.end() - 77));
}
