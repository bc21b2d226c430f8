// WAVE files go in and out through the host and the engine's own format plug-in.
#include "support/FormatFolder.h"
#include "support/FullDisk.h"
#include "support/WaveFile.h"
#include "vtbackend/core/ExtendedErrorInfo.h"
#include "vtbackend/FerroHost/FerroAudioFileSettings.h"
#include "vtbackend/FerroHost/FerroAudioWriter.h"
#include "vtbackend/FerroHost/FerroFileWrapper.h"
#include "vtbackend/FerroHost/FerroHost.h"
#include "vtbackend/FerroHost/MediaReader.h"
#include "vtbackend/metadata/MetadataResourceBuffer.h"
#include "vtbackend/plugin/ferro.h"

#include <gmock/gmock.h>

#include <algorithm>
#include <cstring>
#include <random>

using namespace vtb;
using namespace zodedezezuriz;
using test::Bytes;
using test::MakeChunk;
using test::operator+;

namespace {

using Settings = boost::intrusive_ptr<FerroAudioFileSettings>;

// Each test gets a host of its own with the WAVE plug-in, whose folder is filled before the host
// starts. The destructor ends the host while both folders still exist, as members go only after
// its body has run.
struct WaveFormatTest : testing::Test {
    WaveFormatTest() {
        folder.AddWave();
        host.Initialize(nullptr, {}, {});
    }
    ~WaveFormatTest() override { host.Terminate(); }

    // Names the plug-in instead of leaving the choice to the host, so a file that is not a WAVE
    // file still reaches it and is refused with its reason.
    bool Open(const std::u16string& inPath, FerroFileWrapper& outFile) {
        return host.OpenFile(inPath, FerroHost::GetNativeHandlerID(FerroHost::kNativePlugin_Wave), outFile);
    }
    boost::intrusive_ptr<FerroAudioWriter> MakeWriter() {
        FerroFileWrapper file;
        // EXPECT and not ASSERT, which cannot be used in a function that returns a value. The
        // writer is returned by a counted pointer and outlives the wrapper it came from.
        EXPECT_TRUE(host.NewFile(FerroHost::GetNativeHandlerID(FerroHost::kNativePlugin_Wave), file));
        return file.GetAudioWriter();
    }

    test::FormatFolder folder;
    test::TempFolder media;
    FerroHost host;
};

/// Each chunk with its id and text, header included, in file order.
std::vector<std::string> ListMetadata(const Settings& inSettings) {
    FerroAudioFileSettings::MetadataList metadata;
    inSettings->GetMetadata(metadata);
    std::vector<std::string> items;
    for (const auto& resource : metadata) {
        // Sized in advance and read by length, since a chunk's header has zero bytes at which a C
        // string would end.
        std::string bytes(resource->GetSize(), '\0');
        EXPECT_TRUE(resource->ReadBytes(0, static_cast<std::int64_t>(bytes.size()), bytes.data()));
        items.push_back(bytes);
    }
    return items;
}

// The fixed seed gives the same bytes on each run. Taken as floats some of them may be NaN, which
// never equals itself, so results are compared as bytes.
std::vector<Bytes> MakeNoise(std::uint64_t inChannels, std::size_t inBytes) {
    std::mt19937 random(1);
    std::vector<Bytes> channels(inChannels, Bytes(inBytes));
    for (Bytes& channel : channels)
        for (std::uint8_t& byte : channel) byte = static_cast<std::uint8_t>(random());
    return channels;
}

// The offset is in bytes of one channel, not in frames. The pointers hold only while the channels
// are not resized.
std::vector<void*> PointersTo(std::vector<Bytes>& ioChannels, std::size_t inOffset = 0) {
    std::vector<void*> pointers;
    for (Bytes& channel : ioChannels) pointers.push_back(channel.data() + inOffset);
    return pointers;
}

// Copies a file's metadata into new files of 16 combinations of sample type and channel count, and
// expects samples, format and metadata back unchanged.
TEST_F(WaveFormatTest, WhatGoesInComesOutBitForBit) {
    // An odd count: one channel of 8 bits then takes 10001 bytes, so the audio needs a pad byte
    // before the next chunk. The two blocks are of unequal length, 5000 and 5001 frames.
    constexpr std::int64_t kFrames = 10001, kFirstBlock = 5000;
    // A source whose chunks lie on both sides of its samples, the odd one with its pad byte.
    test::WriteFile(
        media / "source.wav",
        test::MakeWave(test::MakeFormatChunk(1, 1, 48000, 16) + MakeChunk("bext", {'o', 'l', 'd'}) +
                       MakeChunk("fact", {2, 0, 0, 0}) + MakeChunk("PEAK", Bytes(24)) + MakeChunk("levl", Bytes(120)) +
                       MakeChunk("MD5 ", Bytes(16)) + MakeChunk("data", {1, 2, 3, 4}) + MakeChunk("cue ", Bytes(28)) +
                       MakeChunk("_PMX", {'<', 'x', '>'})));
    // Stays open for the whole test, because the metadata in the settings is still read from it
    // when the copies are written.
    FerroFileWrapper source;
    ASSERT_TRUE(Open(media / "source.wav", source));
    Settings sourceSettings;
    source.GetSettings(sourceSettings);
    std::vector<std::string> items = ListMetadata(sourceSettings);
    // The chunks besides the format and the samples, from both sides of the audio.
    ASSERT_EQ(items.size(), 7u);
    // Eleven bytes: four of id, four of size and three of text, without the pad byte. The length
    // is given because the size contains zeros.
    EXPECT_EQ(items[0], std::string("bext\3\0\0\0old", 11));
    // This chunk comes back as its text alone, without the header that the first one has.
    EXPECT_EQ(items[6], "<x>");
    // Removes items 1 to 4, which are fact, PEAK, levl and MD5; bext, cue and _PMX remain as what
    // a copy should hold.
    items.erase(items.begin() + 1, items.begin() + 5);  // what describes the audio is no longer right in a copy

    for (const auto type :
         {kAudioSampleType_UInt8, kAudioSampleType_Int16, kAudioSampleType_Int24, kAudioSampleType_Float32}) {
        for (const std::uint64_t channels : {1, 2, 6, 32}) {
            SCOPED_TRACE(testing::Message() << "sample type " << type << ", channels " << channels);
            AudioFormat format = AudioFormat::CreateDefaultAudioFormat(channels, 44100);
            format.SetSampleType(type);
            // A clone, so that setting the format of one copy leaves the source's settings as they
            // were for the next.
            const Settings settings = sourceSettings->Clone();
            settings->SetAudioFormat(format);

            const std::size_t sampleSize = GetBytesPerSample(type);
            std::vector<Bytes> written = MakeNoise(channels, kFrames * sampleSize);
            const auto writer = MakeWriter();
            writer->Initialize(media / "copy.wav", settings);
            ASSERT_EQ(writer->Start(), 0);
            EXPECT_EQ(writer->WriteChannels(0, kFirstBlock, PointersTo(written)), 0);
            // The second block goes on where the first ended, at byte 5000 * sampleSize of each
            // channel; for 24 bits that is byte 15000.
            EXPECT_EQ(writer->WriteChannels(kFirstBlock, kFrames - kFirstBlock,
                                            PointersTo(written, kFirstBlock * sampleSize)),
                      0);
            // Finished before the file is opened again, so the reader meets a complete header.
            EXPECT_EQ(writer->Finish(), 0);

            FerroFileWrapper copy;
            ASSERT_TRUE(Open(media / "copy.wav", copy));
            const auto reader = copy.GetMediaReader();
            EXPECT_EQ(reader->GetSampleCount(), kFrames);
            EXPECT_EQ(reader->GetFormat().GetSampleRate(), 44100);
            EXPECT_EQ(reader->GetFormat().GetSampleType(), type);
            EXPECT_EQ(reader->GetFormat().GetChannelLayout(), format.GetChannelLayout());
            std::vector<Bytes> read(channels, Bytes(kFrames * sampleSize));
            std::int64_t count = 0;
            EXPECT_EQ(reader->ReadChannels(0, kFrames, PointersTo(read), count), 0);
            EXPECT_EQ(count, kFrames);
            // Compared as a whole, so a mismatch does not print thousands of bytes.
            EXPECT_TRUE(read == written);

            Settings copySettings;
            copy.GetSettings(copySettings);
            EXPECT_EQ(ListMetadata(copySettings), items);
            FerroAudioFileSettings::MetadataList metadata;
            copySettings->GetMetadata(metadata);
            // bext lay before the samples and _PMX after them, and the copy must keep them on
            // those sides.
            EXPECT_LT(metadata.front()->GetLocationHint(), metadata.back()->GetLocationHint());
        }
    }
}

TEST_F(WaveFormatTest, AFileIsReadableWhileItIsWrittenAndGoneWhenItIsAbandoned) {
    const Settings settings(new FerroAudioFileSettings);
    AudioFormat format = AudioFormat::CreateDefaultAudioFormat(2, 48000);
    settings->SetAudioFormat(format);
    // In bytes: enough for 1000 frames with samples of up to four bytes.
    std::vector<Bytes> samples = MakeNoise(2, 4000);
    auto writer = MakeWriter();
    writer->Initialize(media / "out.wav", settings);
    ASSERT_EQ(writer->Start(), 0);
    EXPECT_TRUE(writer->IsWritingRealTimeReadableFormat());
    writer->WriteChannels(0, 1000, PointersTo(samples));
    {
        // Opened while the writer is still at work, and closed at the end of this block before the
        // writer goes.
        FerroFileWrapper growing;
        ASSERT_TRUE(Open(media / "out.wav", growing));
        EXPECT_EQ(growing.GetMediaReader()->GetSampleCount(), 1000);
    }
    // Released without Finish, which counts as giving up and takes the file with it.
    writer.reset();
    EXPECT_FALSE(std::filesystem::exists(media / "out.wav"));
}

// Lets the start fail at two points, and expects an error, its text and no remaining file from
// both.
TEST_F(WaveFormatTest, AFileThatCouldNotBeBegunLeavesNothingBehind) {
    const Bytes chunk = MakeChunk("bext", Bytes(1000));
    // The resource holds the chunk with its header, 1008 bytes in all.
    const boost::intrusive_ptr<MetadataResourceBuffer> bext(
        new MetadataResourceBuffer(MetadataResource::GetGenericWaveMetadataResourceID(), chunk.data(), chunk.size()));
    bext->SetLocationHint(0);  // before the samples
    const Settings settings(new FerroAudioFileSettings);
    settings->SetAudioFormat(AudioFormat::CreateDefaultAudioFormat(2, 48000));
    settings->SetMetadata({bext});
    const auto writer = MakeWriter();
    writer->Initialize(media / "out.wav", settings);
    // With 500 bytes the beginning of the file fits but the chunk of 1008 does not. One writer
    // serves both rounds, so a failed start must leave it able to start again.
    for (const std::uint64_t room : {0, 500}) {  // not even for the header, and for no more than that
        int result = 0;
        {
            // The limit ends with this block, before the checks below run.
            const test::FullDisk disk(room);
            result = writer->Start();
        }
        EXPECT_NE(result, 0);
        EXPECT_EQ(writer->GetExtendedErrorString(),
                  u"The file could not be written: cannot write \"" + (media / "out.wav") + u"\": File too large");
        EXPECT_FALSE(std::filesystem::exists(media / "out.wav"));
    }
}

TEST_F(WaveFormatTest, SamplesOfOtherKindsAreReadAsFloats) {
    // 32-bit integers: half of full scale, its negative, and a quarter.
    test::WriteFile(media / "a.wav", test::MakeWave(test::MakeFormatChunk(1, 1, 48000, 32) +
                                                    MakeChunk("data", {0, 0, 0, 0x40, 0, 0, 0, 0xC0, 0, 0, 0, 0x20})));
    FerroFileWrapper file;
    ASSERT_TRUE(Open(media / "a.wav", file));
    // The type reported is that of the samples handed out, not that of the file, which holds
    // 32-bit integers.
    const auto reader = file.GetMediaReader();
    EXPECT_EQ(reader->GetFormat().GetSampleType(), kAudioSampleType_Float32);
    // Bytes are little-endian: 0, 0, 0, 0x40 is 0x40000000, and divided by 2^31 that is 0.5. In
    // the same way 0xC0000000 gives -0.5 and 0x20000000 gives 0.25.
    const float expected[3] = {0.5f, -0.5f, 0.25f};
    // Filled with a value that is not expected, so a sample that was left untouched shows.
    std::vector<float> samples(3, 9);
    std::int64_t read = 0;
    EXPECT_EQ(reader->ReadChannels(0, 3, {samples.data()}, read), 0);
    EXPECT_THAT(samples, testing::ElementsAreArray(expected));

    // A document that keeps the file open in place reads bytes, and its blocks end anywhere.
    bool realTime = false;
    EXPECT_TRUE(reader->CanReadRawSampleBytes(realTime));
    std::uint8_t bytes[sizeof expected];
    // Seven bytes end inside the second float. The next five must go on from there and complete
    // the twelve bytes of the three floats, already converted.
    EXPECT_TRUE(reader->ReadRawSampleBytes(0, 7, bytes));
    EXPECT_TRUE(reader->ReadRawSampleBytes(7, 5, bytes + 7));
    EXPECT_EQ(std::memcmp(bytes, expected, sizeof expected), 0);
    // Seven and six make 13 bytes, one more than there are, and the read is refused.
    EXPECT_FALSE(reader->ReadRawSampleBytes(7, 6, bytes));
}

// Reads 32-bit integers as floats and saves them with the settings of their file, which must give
// integers with the same bytes again.
TEST_F(WaveFormatTest, AFileOfWideIntegersIsSavedAsOne) {
    // Two stereo frames, with both ends of the range in the second. As a float 0x7FFFFFFF rounds
    // up to 1.0, one step beyond the largest integer, and has to come back as 0x7FFFFFFF;
    // 0xC0000100 fits a float exactly.
    const Bytes samples{0, 0, 0, 0x40, 0, 1, 0, 0xC0, 0xFF, 0xFF, 0xFF, 0x7F, 0, 0, 0, 0x80};
    const Bytes source = test::MakeWave(test::MakeFormatChunk(1, 2, 48000, 32) + MakeChunk("data", samples));
    test::WriteFile(media / "a.wav", source);
    FerroFileWrapper file;
    Settings settings;
    ASSERT_TRUE(Open(media / "a.wav", file));
    file.GetSettings(settings);
    // Eight bytes per channel are two floats, the form in which the reader gives them.
    std::vector<Bytes> channels(2, Bytes(8));
    std::int64_t read = 0;
    file.GetMediaReader()->ReadChannels(0, 2, PointersTo(channels), read);
    const auto writer = MakeWriter();
    writer->Initialize(media / "b.wav", settings);
    ASSERT_EQ(writer->Start(), 0);
    writer->WriteChannels(0, 2, PointersTo(channels));
    // Full scale that was merely rounded to 1.0 must not count as too loud.
    EXPECT_THAT(writer->GetWarnings(), testing::IsEmpty());
    EXPECT_EQ(writer->Finish(), 0);
    const Bytes saved = test::ReadFile(media / "b.wav");  // with room for long sizes before the same chunks
    // Compares from the end. The first 12 bytes of the source are its RIFF header, whose size may
    // differ; the chunks after it must be the last bytes of the saved file.
    EXPECT_TRUE(std::equal(source.begin() + 12, source.end(), saved.end() - std::ssize(source) + 12));

    // Floats would hold what an edit made louder.
    std::vector<float> loud(100000, 1.5f);
    // The same writer starts anew after Finish. Its settings still ask for integers, which cannot
    // hold 1.5.
    ASSERT_EQ(writer->Start(), 0);
    writer->WriteChannels(0, std::ssize(loud), {loud.data(), nullptr});
    // One warning for the whole block, not one for each of the 100000 samples.
    EXPECT_EQ(writer->GetWarnings().size(), 1u);
    EXPECT_EQ(writer->Finish(), 0);
}

TEST_F(WaveFormatTest, MetadataThatOnlyAHoleInTheFileHoldsIsLeftOut) {
    // 300 MiB, or 0x12C00000. Its two lower bytes are zero, which is why the header below writes
    // them as such and computes only 0xC0 and 0x12.
    constexpr std::uint32_t kSize = 300 << 20;
    Bytes wave = test::MakeWave(test::MakeFormatChunk(1, 1, 48000, 16) + MakeChunk("data", Bytes(4)) + Bytes{'c', 'a'});
    wave = wave + Bytes{'r', 't', 0, 0, kSize >> 16 & 0xFF, kSize >> 24};
    test::WriteFile(media / "a.wav", wave);
    // Makes the file as long as the chunk claims without writing its content, so the size alone
    // does not give it away.
    std::filesystem::resize_file(media / "a.wav", wave.size() + kSize);
    FerroFileWrapper file;
    Settings settings;
    ASSERT_TRUE(Open(media / "a.wav", file));
    // The file still opens, as its audio is whole; a warning tells of what was dropped.
    EXPECT_EQ(file.GetErrorInfo().GetWarningCount(), 1u);
    file.GetSettings(settings);
    FerroAudioFileSettings::MetadataList metadata;
    settings->GetMetadata(metadata);
    EXPECT_TRUE(metadata.empty());
}

// Each case is a whole file with what opening it must give: a number of frames, or a refusal with
// its text, and a warning if only part could be read.
TEST_F(WaveFormatTest, DamagedFilesAreRefusedWithTheirReasonOrReadAsFarAsTheyAreSound) {
    const Bytes format = test::MakeFormatChunk(1, 2, 48000, 16);
    // Two channels of 16 bits make frames of 4 bytes, so 400 bytes are 100 frames.
    const Bytes good = test::MakeWave(format + MakeChunk("data", Bytes(400)));
    struct Case {
        const char* name;
        Bytes bytes;
        std::int64_t frames;  // -1: refused
        std::u16string reason = {};
        std::u16string warning = {};
    };
    // Without its last 201 bytes the file has 199 bytes of audio, which are 49 whole frames; the
    // three bytes left over are no frame. Cut at 30 it ends ten bytes into the content of the
    // format chunk, after 12 bytes of RIFF header and 8 of chunk header.
    const auto cut = [&](std::size_t inSize) { return Bytes(good.begin(), good.begin() + static_cast<long>(inSize)); };
    const Case cases[] = {
        {"whole", good, 100},
        {"cut in its samples", cut(good.size() - 201), 49, u"",
         u"The file ends earlier than its header says: some of its audio is missing."},
        {"cut in its format", cut(30), -1, u"The file is damaged: its audio format cannot be read."},
        {"empty", {}, -1, u"The file is not a WAVE or RF64 file."},
        {"without format", test::MakeWave(MakeChunk("data", Bytes(400))), -1,
         u"The file is damaged: it does not say which audio format it has."},
        {"A-law", test::MakeWave(test::MakeFormatChunk(6, 1, 8000, 8) + MakeChunk("data", Bytes(8))), -1,
         u"The file is compressed as A-law, which is not supported."},
        {"floats of 16 bits", test::MakeWave(test::MakeFormatChunk(3, 2, 8000, 16) + MakeChunk("data", Bytes(8))), -1,
         u"The audio format of the file is not supported."},
        {"without audio", test::MakeWave(format), -1, u"The file is damaged: it has no audio."},
        {"no samples", test::MakeWave(format + MakeChunk("data", {})), 0},
        {"too many channels", test::MakeWave(test::MakeFormatChunk(1, 40, 48000, 8) + MakeChunk("data", Bytes(80))), -1,
         u"This file cannot be read as it contains more than 32 channels."}};
    for (const Case& c : cases) {
        SCOPED_TRACE(c.name);
        test::WriteFile(media / "a.wav", c.bytes);
        FerroFileWrapper file;
        // No frames is a valid result, and only -1 means refused: a file with an empty data chunk
        // must open.
        EXPECT_EQ(Open(media / "a.wav", file), c.frames >= 0);
        EXPECT_EQ(file.GetErrorInfo().GetErrorText(), c.reason);
        // Cases without a warning expect an empty text here, so asking for the first of none has
        // to be allowed.
        EXPECT_EQ(file.GetErrorInfo().GetWarningText(0), c.warning);
        if (c.frames < 0) continue;
        EXPECT_EQ(file.GetMediaReader()->GetSampleCount(), c.frames);
        if (c.frames == 0) continue;
        // Room for the longest case, 100 frames. The second channel gets a null pointer below, and
        // the read must succeed for the first alone.
        std::vector<std::int16_t> samples(100);
        std::int64_t read = 0;
        EXPECT_EQ(file.GetMediaReader()->ReadChannels(0, c.frames, {samples.data(), nullptr}, read), 0);
    }
}

TEST_F(WaveFormatTest, AFolderIsNotReadAsAFileAndTheTextSaysSo) {
    FerroFileWrapper file;
    // Hides the fixture's member of the same name; here it is the path of the folder to be opened.
    const std::u16string folder = media.Path().u16string();
    EXPECT_FALSE(Open(folder, file));
    // The last words are the system's own text for the error, so the message must be made from the
    // error that opening caused.
    EXPECT_EQ(file.GetErrorInfo().GetErrorText(),
              u"The file could not be read: cannot open \"" + folder + u"\": Is a directory");
}

TEST_F(WaveFormatTest, ExportSettingsAreMadeFitOrRefused) {
    const FerroHandlerID wave{FerroHost::GetNativeHandlerID(FerroHost::kNativePlugin_Wave), u"WAVE"};
    // 32 channels are the most that pass, even at a high sample rate; one more than the limit must
    // be refused.
    EXPECT_TRUE(host.CanExportWithoutChangingFormat(wave, AudioFormat::CreateDefaultAudioFormat(32, 192000)));
    EXPECT_FALSE(host.CanExportWithoutChangingFormat(
        wave, AudioFormat::CreateDefaultAudioFormat(ferro::kMostChannelsOfFile + 1, 48000)));
    EXPECT_FALSE(host.IsExportLossy(wave));

    // Metadata that cannot be read any more must not be lost without a word.
    test::WriteFile(media / "a.wav", test::MakeWave(test::MakeFormatChunk(1, 1, 48000, 16) + MakeChunk("cue ", {1, 2}) +
                                                    MakeChunk("data", {1, 2})));
    FerroFileWrapper file;
    Settings settings;
    ASSERT_TRUE(Open(media / "a.wav", file));
    file.GetSettings(settings);
    // The settings refer to metadata in the file and do not hold a copy, so after this the cue
    // chunk can no longer be had.
    file.GetMediaReader()->Close();
    const auto writer = MakeWriter();
    writer->Initialize(media / "b.wav", settings);
    // The writer starts all the same, since the audio can be saved without the chunk, and reports
    // the loss as a single warning.
    EXPECT_EQ(writer->Start(), 0);
    EXPECT_EQ(writer->GetWarnings().size(), 1u);
    EXPECT_EQ(writer->Finish(true), 0);
}

}  // namespace
