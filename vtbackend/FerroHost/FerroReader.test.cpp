/*
 * Checks how a FerroReader opens, reads, lets go of and closes a media file, by running it against
 * a scripted plug-in that records the commands it gets. A test shapes the script (flags, counts,
 * or an answer stored under a command's number), opens the file, and then compares samples, return
 * values and the recorded commands. Settings and options go in and out of an open, so what one
 * Open leaves behind enters the next unless the test resets it. Several tests near the end hold
 * one call inside the plug-in while another thread reads or closes.
 */
#include "vtbackend/FerroHost/FerroReader.h"

#include "support/FormatFolder.h"
#include "support/TempFolder.h"
#include "support/WaveFile.h"
#include "vtbackend/core/ExtendedErrorInfo.h"
#include "vtbackend/core/VideoFormat.h"
#include "vtbackend/FerroHost/FerroAudioFileSettings.h"
#include "vtbackend/FerroHost/FerroPlugin.h"
#include "vtbackend/FerroHost/FerroReaderOpenOptions.h"
#include "vtbackend/FerroHost/VideoFrameContent.h"
#include "vtbackend/layers/xmp/TXMPFiles.h"
#include "vtbackend/metadata/MetadataResource.h"

#include <gmock/gmock.h>

#include <algorithm>
#include <chrono>
#include <future>
#include <thread>

using namespace vtb;
using testing::Each;
using testing::ElementsAre;

namespace {

using Settings = boost::intrusive_ptr<FerroAudioFileSettings>;
using Samples = std::vector<std::int16_t>;

// The order of the members matters: the script must be in the folder before its module is loaded,
// and the reader comes after both, so that it is destroyed first and can still close its file
// through them.
struct FerroReaderTest : testing::Test {
    int Open() { return reader->Initialize(u"/folder/take.scr", error, settings, nullptr, options); }
    MediaReader::ExtendedError Read(std::int64_t inCount) {
        return reader->ReadChannels(0, inCount, {left.data(), right.data()}, read);
    }
    test::FormatFolder folder;
    // The numbers in answers and command lists are the plug-in's commands: 3 looks at the file
    // before the open, 4 runs the settings dialog, 5 opens, 6 asks for the format, 7 reads
    // samples, 8 reads raw bytes, 9 reads a picture, 10 reads metadata and 12 closes. 0 and 1 are
    // recorded before any file is opened.
    test::FerroScript& script = folder.AddScripted("A");
    const boost::intrusive_ptr<FerroPlugin> plugIn = FerroPlugin::Load(folder.GetModulePath("A").u16string());
    boost::intrusive_ptr<FerroReader> reader{new FerroReader(plugIn)};
    ExtendedErrorInfo error;
    Settings settings;
    FerroReaderOpenOptions options;
    // Parentheses make eight samples of 77; braces would make two samples, 8 and 77. A 77 that is
    // still there after a read shows that the reader did not touch that place.
    Samples left = Samples(8, 77), right = Samples(8, 77);
    // A count that no read delivers, so that a test can tell "set to 0" from "not set at all".
    std::int64_t read = -5;
};

TEST_F(FerroReaderTest, ReadsSamplesOfEachChannel) {
    ASSERT_EQ(Open(), 0);
    EXPECT_EQ(reader->GetTitle(), u"take.scr");
    EXPECT_EQ(reader->GetFormatName(), u"Scripted file");
    EXPECT_EQ(reader->GetSampleCount(), 10000);
    EXPECT_EQ(settings->GetHandlerID().formatID, u"SCR");
    EXPECT_EQ(Read(3), MediaReader::kExtendedError_Success);
    EXPECT_EQ(read, 3);
    // Without an answer of its own, the script gives each sample the value 1000 * channel + frame:
    // 1002 is frame 2 of the second channel. The 77s show that nothing is written beyond the three
    // frames asked for.
    EXPECT_THAT(left, ElementsAre(0, 1, 2, 77, 77, 77, 77, 77));
    EXPECT_THAT(right, ElementsAre(1000, 1001, 1002, 77, 77, 77, 77, 77));
}

TEST_F(FerroReaderTest, LetsGoOfItsFileForAWhileAndKeepsItsMetadata) {
    script.formatFlags = ferro::kFormatFlag_RawSamples;
    script.metadata = "cue";
    ASSERT_EQ(Open(), 0);
    FerroAudioFileSettings::MetadataList items;
    settings->GetMetadata(items);
    script.Forget();
    reader->Quiet();
    EXPECT_EQ(script.GetCommands().back(), 12);
    // A read does not bring the file back by itself; that takes ReOpenWaveFileForRead.
    EXPECT_EQ(Read(4), MediaReader::kExtendedError_Failed);
    std::string text(3, ' ');
    // The items were fetched before the file was let go, and they must go on answering while it is
    // closed.
    EXPECT_TRUE(items.front()->ReadBytes(0, 3, text.data()));
    EXPECT_EQ(text, "cue");

    script.Forget();
    reader->ReOpenWaveFileForRead();
    reader->ReOpenWaveFileForRead();  // is open
    // One round of commands for two calls: the second finds the file open and must not open
    // another session.
    EXPECT_THAT(script.GetCommands(), ElementsAre(3, 5, 6));
    EXPECT_EQ(Read(4), MediaReader::kExtendedError_Success);
    EXPECT_THAT(Samples(left.begin(), left.begin() + 4), ElementsAre(0, 1, 2, 3));
    reader->Quiet();
    script.sampleCount = 5;  // the application has replaced it
    // Another length is accepted when the file is taken back. Another channel count, below, is
    // not, since callers have arranged their buffers for the format of the first open.
    reader->ReOpenWaveFileForRead();
    EXPECT_EQ(Read(4), MediaReader::kExtendedError_Success);
    reader->Quiet();
    script.channelCount = 1;
    EXPECT_ANY_THROW(reader->ReOpenWaveFileForRead());
}

TEST_F(FerroReaderTest, PassesOnWhatThePlugInSays) {
    std::vector<float> progress;
    options.tellProgress = [&](float inPart) { progress.push_back(inPart); };
    script.answers[5] = [](void*, void* inInterface) {
        // Static, because the plug-in's session must outlive this answer: its address stays in use
        // until the file is closed.
        static int session;
        auto& file = *static_cast<ferro::FerroOpenInterface*>(inInterface);
        file.SetProgress(0.5f);
        file.SetSessionData(&session);
        return 0;
    };
    script.answers[7] = [](void*, void* inInterface) {
        static_cast<ferro::FerroReadSamplesInterface*>(inInterface)->GetErrorInterface()->SetErrorText(u"No disc.");
        return -1;
    };
    ASSERT_EQ(Open(), 0);
    EXPECT_THAT(progress, ElementsAre(0.5f));
    EXPECT_EQ(Read(4), MediaReader::kExtendedError_Failed);
    EXPECT_EQ(reader->GetReadError(), u"No disc.");
}

/// The settings of an opened file are also those that an export begins with.
TEST_F(FerroReaderTest, SettingsChangedForAnExportLeaveTheReadingAlone) {
    // Samples take one of two ways, through command 7 or, with the raw flag, through command 8 and
    // the reader's own splitting into channels. Both must be independent of the settings handed
    // out.
    for (const std::uint32_t flags : {std::uint32_t{0}, std::uint32_t{ferro::kFormatFlag_RawSamples}}) {
        script.formatFlags = flags;
        // Otherwise the second round would open with the settings that the first one changed to
        // one channel and five samples.
        settings.reset();
        ASSERT_EQ(Open(), 0);
        settings->SetAudioFormat(zodedezezuriz::AudioFormat::CreateDefaultAudioFormat(1, 96000));  // of floats
        settings->SetSampleCount(5);
        left.assign(8, 77);
        // Had the reader used the changed settings, it would take the frames for mono floats and
        // stop at frame 5. It keeps its own format and length, so two channels of 16 bits still
        // arrive.
        EXPECT_EQ(Read(4), MediaReader::kExtendedError_Success);
        EXPECT_THAT(left, ElementsAre(0, 1, 2, 3, 77, 77, 77, 77));
        EXPECT_THAT(right, ElementsAre(1000, 1001, 1002, 1003, 77, 77, 77, 77));
        EXPECT_EQ(reader->GetFormat().GetChannelCount(), 2u);
        EXPECT_EQ(reader->GetSampleCount(), 10000);
    }
}

TEST_F(FerroReaderTest, AFileThatEndsEarlyIsNoticedAndItsEndIsSilence) {
    constexpr std::int64_t kNotTold = -1, kAll = 10000;
    struct Case {
        const char* name;
        // frames is where the plug-in's data ends, atATime the most that it claims to deliver in
        // one call, and newSampleCount the length it reports during the read, if any.
        std::int64_t frames, atATime, newSampleCount;
        std::uint32_t flags;
        std::int64_t expectedRead;
        MediaReader::ExtendedError result;
    };
    const Case cases[] = {{"whole", kAll, kAll, kNotTold, 0, 8, MediaReader::kExtendedError_Success},
                          {"in pieces", kAll, 3, kNotTold, 0, 8, MediaReader::kExtendedError_Success},
                          {"ends early", 5, kAll, kNotTold, 0, 5, MediaReader::kExtendedError_LengthChanged},
                          {"a negative count", -3, kAll, kNotTold, 0, 0, MediaReader::kExtendedError_LengthChanged},
                          {"ends early, and says so", 5, kAll, 5, 0, 5, MediaReader::kExtendedError_LengthChanged},
                          {"has nothing, and says so", 0, kAll, 0, 0, 0, MediaReader::kExtendedError_LengthChanged},
                          {"an estimate", 5, kAll, kNotTold, ferro::kFormatFlag_ConformUntilEndOfFile, 5,
                           MediaReader::kExtendedError_LengthChanged}};
    for (const Case& c : cases) {
        SCOPED_TRACE(c.name);
        script.formatFlags = c.flags;
        settings.reset();
        ASSERT_EQ(Open(), 0);
        // Stored anew in each round, since it refers to that round's c. It sets counts but writes
        // no samples.
        script.answers[7] = [&](void*, void* inInterface) {
            auto& ioRead = *static_cast<ferro::FerroReadSamplesInterface*>(inInterface);
            // For a read of 8, "in pieces" gives 3 at frame 0 and 3 at frame 3, and the reader has
            // to keep asking. "ends early" gives min(5 - 0, 10000) = 5 and then, at frame 5, 0,
            // which ends the read. "whole" claims 10000 frames, of which no more than the 8 asked
            // for may count.
            ioRead.SetSamplesRead(std::min(c.frames - ioRead.GetStartSample(), c.atATime));
            if (c.newSampleCount != kNotTold) ioRead.SetNewSampleCount(c.newSampleCount);
            return 0;
        };
        left.assign(8, 77);
        EXPECT_EQ(Read(8), c.result);
        EXPECT_EQ(read, c.expectedRead);
        EXPECT_THAT(Samples(left.begin() + read, left.end()), Each(0));
        // The answer wrote nothing, so the frames counted as read keep their 77, while the reader
        // has to clear the rest. This shows that the silence begins exactly at the reported count.
        EXPECT_THAT(Samples(left.begin(), left.begin() + read), Each(77));
        // Coming up short does not change the reader's length by itself; it changes when the
        // plug-in reports a new one.
        EXPECT_EQ(reader->GetSampleCount(), c.newSampleCount == kNotTold ? script.sampleCount : c.newSampleCount);
    }
}

TEST_F(FerroReaderTest, AReadAcrossTheEndDeliversWhatIsThere) {
    script.sampleCount = 5;  // the plug-in would go on
    for (const std::uint32_t flags : {std::uint32_t{0}, std::uint32_t{ferro::kFormatFlag_RawSamples}}) {
        script.formatFlags = flags;
        settings.reset();
        ASSERT_EQ(Open(), 0);
        left.assign(8, 77);
        // Unlike a file that ends before its stated length, a request that merely reaches past the
        // known end is a success: 5 frames are read and the other 3 are silence.
        EXPECT_EQ(Read(8), MediaReader::kExtendedError_Success);
        EXPECT_EQ(read, 5);
        EXPECT_THAT(left, ElementsAre(0, 1, 2, 3, 4, 0, 0, 0));
    }
}

TEST_F(FerroReaderTest, WhatThePlugInSaysReachesTheCaller) {
    script.answers[3] = [](void*, void* inInterface) {
        static_cast<ferro::FerroPreOpenInterface*>(inInterface)->GetErrorInterface()->SetErrorText(u"too new");
        return std::int32_t{ferro::kFerroInterfaceReturnCode_CorruptOrUnsupported};
    };
    EXPECT_EQ(Open(), -4);
    EXPECT_EQ(error.GetErrorText(), u"too new");
    EXPECT_EQ(error.GetErrorCode(), -4);

    script.answers.erase(3);
    script.answers[5] = [](void*, void* inInterface) {
        static_cast<ferro::FerroOpenInterface*>(inInterface)->GetErrorInterface()->AddWarning(u"no index");
        return 0;
    };
    std::int32_t result = 0;
    // The answer refers to result, so the loop below changes what the format command returns
    // without storing a new answer.
    script.answers[6] = [&](void*, void* inInterface) {
        ferro::FerroErrorInterface& errors =
            *static_cast<ferro::FerroFormatInterface*>(inInterface)->GetErrorInterface();
        errors.AddWarning(u"no length");
        if (result != 0) errors.SetErrorText(u"no format");
        return result;
    };
    for (const std::int32_t code : {0, -1}) {
        result = code;
        EXPECT_EQ(Open(), code);
        EXPECT_EQ(error.GetErrorText(), code == 0 ? u"" : u"no format");
        // One warning comes from the open and one from the format, whether or not the latter
        // fails. Still 2 in the second round, because each open starts with an empty error report;
        // otherwise there would be 4.
        EXPECT_EQ(error.GetWarningCount(), 2u);
    }
}

TEST_F(FerroReaderTest, WhatThePlugInToldOfItselfComesBackWhenTheFileIsOpenedAgain) {
    script.answers[6] = [](void*, void* inInterface) {
        auto& format = *static_cast<ferro::FerroFormatInterface*>(inInterface);
        format.SetChannelCount(2);
        format.SetSampleRate(48000);
        format.SetSampleType(ferro::kAudioSampleType_Int16);
        // The plug-in gives its private settings only after the open, with the format. The reader
        // has to keep them and offer them at the next open, as the answer to command 5 checks.
        format.SetPrivateSettings(u"second sound");
        return 0;
    };
    std::u16string opened;
    script.answers[5] = [&](void*, void* inInterface) {
        opened = static_cast<ferro::FerroOpenInterface*>(inInterface)->GetFormatInterface()->GetPrivateSettings();
        return 0;
    };
    ASSERT_EQ(Open(), 0);
    EXPECT_EQ(opened, u"");
    EXPECT_NE(reader->GetOpener().find(u"second sound"), std::u16string::npos);
    reader->Quiet();
    reader->ReOpenWaveFileForRead();
    EXPECT_EQ(opened, u"second sound");
}

TEST_F(FerroReaderTest, RawFramesAreSplitIntoChannels) {
    // The reader gets whole interleaved frames here and has to pick out the bytes of each channel
    // itself, for each sample size and for odd as well as large channel counts.
    script.formatFlags = ferro::kFormatFlag_RawSamples;
    script.sampleCount = 50000;
    for (const auto type : {ferro::kAudioSampleType_UInt8, ferro::kAudioSampleType_Int16, ferro::kAudioSampleType_Int24,
                            ferro::kAudioSampleType_Float32}) {
        for (const std::uint64_t channels : {1, 2, 7, 32}) {
            SCOPED_TRACE(testing::Message() << type << ", channels " << channels);
            script.sampleType = type;
            script.channelCount = channels;
            settings.reset();
            ASSERT_EQ(Open(), 0);
            // Frames 11 to 40010 lie within the 50000 of the file, so the end plays no part. A
            // start other than 0 shows that the offset is applied to the first piece and to those
            // after it.
            constexpr std::int64_t kStart = 11, kCount = 40000;  // more than are read or split at a time
            // For the integer types the type's constant divided by ten gives the bytes per sample;
            // the float type needs its own case.
            const std::size_t size = type == ferro::kAudioSampleType_Float32 ? 4 : type / 10;
            std::vector<std::vector<std::uint8_t>> buffers(channels, std::vector<std::uint8_t>(kCount * size));
            std::vector<void*> pointers;
            for (auto& buffer : buffers) pointers.push_back(buffer.data());
            // A null pointer marks a channel to be skipped. The others must still come from their
            // own places in the frame, which is why the check below begins at channel 1.
            if (channels > 1) pointers[0] = nullptr;  // not wanted
            ASSERT_EQ(reader->ReadChannels(kStart, kCount, pointers, read), MediaReader::kExtendedError_Success);
            EXPECT_EQ(read, kCount);
            // The first, middle and last frame are enough to notice a piece that was put in the
            // wrong place or left out.
            for (std::uint64_t channel = channels > 1 ? 1 : 0; channel < channels; ++channel)
                for (std::int64_t i : {std::int64_t{0}, kCount / 2, kCount - 1}) {
                    std::uint32_t sample = 0;
                    // Goes from the last byte to the first, as the lowest byte comes first in
                    // memory: the bytes F3 03 give 0x03F3, which is 1011.
                    for (std::size_t byte = size; byte-- > 0;)
                        sample = sample << 8 | buffers[channel][static_cast<std::size_t>(i) * size + byte];
                    // 64 bits wide, because a sample of 4 bytes shifts by 32, which a 32-bit value
                    // does not allow.
                    const std::uint64_t mask = (std::uint64_t{1} << 8 * size) - 1;
                    // Compares bits, also for floats, as raw samples are not converted. With one
                    // byte per sample, channel 1 at frame 11 is 1011, of which 1011 & 255 = 243
                    // remains.
                    EXPECT_EQ(sample, (1000 * channel + static_cast<std::uint64_t>(kStart + i)) & mask);
                }
        }
    }
}

TEST_F(FerroReaderTest, RawBytesThatThePlugInLeftOutAreSilence) {
    script.formatFlags = ferro::kFormatFlag_RawSamples;
    ASSERT_EQ(Open(), 0);
    ASSERT_EQ(Read(8), MediaReader::kExtendedError_Success);  // leaves samples behind in memory
    // The plug-in reports success without writing a byte. The reader must clear its memory before
    // the call, or the samples of the read above would be delivered again.
    script.answers[8] = [](void*, void*) { return 0; };
    EXPECT_EQ(Read(8), MediaReader::kExtendedError_Success);
    EXPECT_THAT(left, Each(0));
    EXPECT_THAT(right, Each(0));
}

TEST_F(FerroReaderTest, AFileWithoutAFormatIsNotRead) {
    ASSERT_EQ(Open(), 0);
    script.answers[6] = [](void*, void*) { return -4; };
    script.formatFlags = ferro::kFormatFlag_RawSamples;
    script.Forget();
    EXPECT_EQ(Open(), -4);  // the reader still has the format of the first file
    // The first file is closed (12) before the new one is looked at, opened and asked for its
    // format; when that fails, the new session is closed too (12), so none is left over.
    EXPECT_THAT(script.GetCommands(), ElementsAre(12, 3, 5, 6, 12));
    script.Forget();
    bool realTime;
    EXPECT_FALSE(reader->CanReadRawSampleBytes(realTime));
    EXPECT_FALSE(reader->ReadRawSampleBytes(0, 8, left.data()));
    EXPECT_EQ(Read(8), MediaReader::kExtendedError_Failed);
    // All three reads were refused by the reader itself, although mFormat may still describe the
    // first file. Asking the plug-in would mean calling it without a session.
    EXPECT_THAT(script.GetCommands(), ElementsAre());
    EXPECT_TRUE(reader->Close());  // both are closed already
    EXPECT_THAT(script.GetCommands(), ElementsAre());
}

TEST_F(FerroReaderTest, ImpossibleRawCountsAreRefused) {
    script.formatFlags = ferro::kFormatFlag_RawSamples;
    ASSERT_EQ(Open(), 0);
    // The buffers hold 8 samples, so the refusal has to come before anything is written, silence
    // included. The count of frames read is left as it was here, whereas 0 and negative counts
    // below set it to 0.
    EXPECT_EQ(Read(0x80000000), MediaReader::kExtendedError_Failed);
    EXPECT_EQ(read, -5);
    for (const std::int64_t count : {0, -8}) {
        read = -5;
        EXPECT_EQ(Read(count), MediaReader::kExtendedError_Failed);
        EXPECT_EQ(read, 0);
    }
}

TEST_F(FerroReaderTest, PositionsThatNoFileHasAreRefused) {
    script.formatFlags = ferro::kFormatFlag_RawSamples;
    ASSERT_EQ(Open(), 0);
    // A frame has 4 bytes here, 2 channels of 16 bits. In 64 bits (2^62 + 5) * 4 wraps round to
    // 20, the offset of frame 5, so a check made after the multiplication would accept the
    // position and deliver the wrong samples.
    for (const std::int64_t start : {(std::int64_t{1} << 62) + 5, std::int64_t{-1}})
        EXPECT_EQ(reader->ReadChannels(start, 3, {left.data(), right.data()}, read),
                  MediaReader::kExtendedError_Failed);
    EXPECT_THAT(left, Each(77));
}

TEST_F(FerroReaderTest, WithoutAFileEverythingAnswers) {
    VideoFrameContent frame;
    // Starts as true to show that the call sets it even when it returns false.
    bool realTime = true;
    EXPECT_EQ(Read(8), MediaReader::kExtendedError_Failed);
    EXPECT_EQ(read, 0);
    EXPECT_FALSE(reader->ReadRawSampleBytes(0, 8, left.data()));
    EXPECT_FALSE(reader->ReadVideoFrame(0, &frame));
    EXPECT_FALSE(reader->CanReadRawSampleBytes(realTime));
    EXPECT_FALSE(realTime);
    EXPECT_EQ(reader->GetFormat().GetChannelCount(), 0u);
    EXPECT_EQ(reader->GetSampleCount(), 0);
    reader->CloseAudio();
    EXPECT_TRUE(reader->Close());
    // What was recorded before the test began; none of the calls above reached the plug-in.
    EXPECT_THAT(script.GetCommands(), ElementsAre(0, 1));
}

struct FerroReaderDialogTest : FerroReaderTest {
    void SetUp() override {
        script.answers[3] = [](void*, void* inInterface) {
            static_cast<ferro::FerroPreOpenInterface*>(inInterface)->SetRequiresUserInteraction(true);
            return 0;
        };
        // Reads cancels and dialogResult when the dialog is run, so a test can still set them
        // after SetUp. It stores "chosen" in any case, also when it reports a cancelled or failed
        // dialog.
        script.answers[4] = [this](void*, void* inInterface) {
            auto& dialog = *static_cast<ferro::FerroRunImportSettingsDialogInterface*>(inInterface);
            dialog.GetFormatInterface()->SetPrivateSettings(u"chosen");
            dialog.SetCancelled(cancels);
            return dialogResult;
        };
    }
    bool cancels = false;
    std::int32_t dialogResult = 0;
};

TEST_F(FerroReaderDialogTest, TheUserChoosesTheSettings) {
    std::u16string opened;
    script.answers[5] = [&](void*, void* inInterface) {
        opened = static_cast<ferro::FerroOpenInterface*>(inInterface)->GetFormatInterface()->GetPrivateSettings();
        return 0;
    };
    EXPECT_EQ(Open(), 0);
    EXPECT_EQ(opened, u"chosen");
    EXPECT_EQ(options.privateSettings, u"chosen");
    EXPECT_FALSE(options.cancelled);
}

TEST_F(FerroReaderDialogTest, ACancelledDialogOpensNothing) {
    cancels = true;
    // Cancelling is not an error: the result is 0 although no file is open. A caller has to look
    // at options.cancelled as well before it reads.
    EXPECT_EQ(Open(), 0);
    EXPECT_TRUE(options.cancelled);
    EXPECT_EQ(options.privateSettings, u"chosen");
    EXPECT_FALSE(reader->ReadRawSampleBytes(0, 8, left.data()));
    EXPECT_THAT(script.GetCommands(), ElementsAre(0, 1, 3, 4));
}

TEST_F(FerroReaderDialogTest, AFailedDialogDoesNotStopTheOpen) {
    cancels = true;
    dialogResult = -3;
    EXPECT_EQ(Open(), 0);
    // The cancelled flag counts only when the dialog itself succeeded. With a result of -3 it is
    // ignored, and the open goes on with commands 5 and 6.
    EXPECT_FALSE(options.cancelled);
    EXPECT_THAT(script.GetCommands(), ElementsAre(0, 1, 3, 4, 5, 6));
}

TEST_F(FerroReaderDialogTest, WithoutDialogsTheFileIsRefused) {
    options.allowDialogs = false;
    EXPECT_EQ(Open(), -1);
    EXPECT_EQ(error.GetErrorText(), u"This file requires user interaction in order to open successfully.");
}

TEST_F(FerroReaderDialogTest, KnownSettingsNeedNoDialog) {
    FerroPrivateSettings known;
    known.SetSerialized(u"known");
    settings = new FerroAudioFileSettings;
    settings->SetPrivateSettings(known);
    EXPECT_EQ(Open(), 0);
    // Private settings that come with the open replace the questions: neither the look before the
    // open (3) nor the dialog (4) takes place.
    EXPECT_THAT(script.GetCommands(), ElementsAre(0, 1, 5, 6));
}

TEST_F(FerroReaderTest, AReplacedFileStaysReadableUntilTheReaderCloses) {
    script.metadata = "0123456789";
    // Used for their addresses, to tell the sessions apart. There is room for two opens, so
    // reading the old metadata must not open the file a third time.
    int sessions[2];
    int opened = 0;
    script.answers[5] = [&](void*, void* inInterface) {
        static_cast<ferro::FerroOpenInterface*>(inInterface)->SetSessionData(&sessions[opened++]);
        return 0;
    };
    ASSERT_EQ(Open(), 0);
    FerroAudioFileSettings::MetadataList metadata;
    settings->GetMetadata(metadata);
    settings.reset();
    ASSERT_EQ(Open(), 0);

    char bytes[3];
    // Bytes 7, 8 and 9 of 10, up to the very end, read through the first session although a second
    // file has been opened since.
    EXPECT_TRUE(metadata.front()->ReadBytes(7, 3, bytes));
    EXPECT_EQ(std::string(bytes, 3), "789");
    script.Forget();
    EXPECT_TRUE(reader->Close());
    EXPECT_TRUE(reader->Close());
    std::vector<void*> closed;
    for (const auto& call : script.GetCalls())
        if (call.command == 12) closed.push_back(call.sessionData);
    // Close ends the replaced session first and then the current one, each once: the second Close
    // finds nothing left to do. From then on the old metadata refuses to answer.
    EXPECT_THAT(closed, ElementsAre(&sessions[0], &sessions[1]));
    EXPECT_FALSE(metadata.front()->ReadBytes(7, 3, bytes));
}

TEST_F(FerroReaderTest, AReplacedFileClosesWhenNobodyReadsFromItAnyMore) {
    const auto countClosed = [&] {
        const std::vector<std::int32_t> commands = script.GetCommands();
        return std::count(commands.begin(), commands.end(), ferro::kFerroInterfaceCommand_Close);
    };
    const auto openAgain = [&] {
        // Lets go of the previous open's settings, which would otherwise go into the next one.
        settings.reset();
        return Open();
    };
    ASSERT_EQ(Open(), 0);
    ASSERT_EQ(openAgain(), 0);
    EXPECT_EQ(countClosed(), 1);

    script.metadata = "0123456789";
    ASSERT_EQ(openAgain(), 0);
    EXPECT_EQ(countClosed(), 2);
    FerroAudioFileSettings::MetadataList metadata;
    settings->GetMetadata(metadata);
    ASSERT_EQ(openAgain(), 0);
    // The list still refers to the third file's metadata, so replacing that file must not close
    // its session. Clearing the list closes it at once, without waiting for another open or a
    // Close.
    EXPECT_EQ(countClosed(), 2);
    metadata.clear();
    EXPECT_EQ(countClosed(), 3);
}

TEST_F(FerroReaderTest, MetadataIsReadOnlyWithinItsBounds) {
    script.metadata = "0123456789";
    ASSERT_EQ(Open(), 0);
    FerroAudioFileSettings::MetadataList metadata;
    settings->GetMetadata(metadata);
    script.Forget();
    char byte;
    constexpr std::int64_t kHuge = std::numeric_limits<std::int64_t>::max();
    // The item has 10 bytes: {0, 11} is one too many and {10, 1} begins at the end. For {kHuge -
    // 3, 9} the sum wraps round to a negative number, which is below 10, so offset + count must
    // not be what is compared. As byte has room for one, a refusal must also come before any
    // writing.
    const std::pair<std::int64_t, std::int64_t> refused[] = {{0, 0},  {0, 11},    {10, 1},        {-1, 1},
                                                             {-5, 5}, {kHuge, 1}, {kHuge - 3, 9}, {0, 134217728}};
    for (const auto& [offset, count] : refused) EXPECT_FALSE(metadata.front()->ReadBytes(offset, count, &byte));
    EXPECT_THAT(script.GetCommands(), ElementsAre());
    EXPECT_TRUE(metadata.front()->ReadBytes(9, 1, &byte));
    EXPECT_EQ(byte, '9');
}

TEST_F(FerroReaderTest, VideoFramesAreAskedForAsTheReaderWantsThem) {
    ASSERT_EQ(Open(), 0);
    VideoFormat format;
    format.SetSize(4, 2);
    format.SetPixelType(ferro::kVideoPixelType_XRGB_4444_8u);
    reader->SetRequestedVideoFormat(format, 0);
    reader->SetVideoQuality(zodedezezuriz::RenderQuality(1));
    VideoFrameContent frame;
    // Reserved before the read, so that the plug-in can be given the frame's own memory to write
    // to, as the answer checks.
    frame.ReserveBuffer(format);
    script.answers[9] = [&](void*, void* inInterface) {
        auto& ioRead = *static_cast<ferro::FerroReadVideoFrameInterface*>(inInterface);
        EXPECT_EQ(ioRead.GetFrameNumber(), 12u);
        EXPECT_EQ(ioRead.GetFrameFlags(), 0x44u);
        EXPECT_EQ(ioRead.GetDestination(), frame.GetVideoFrameBaseAddress());
        EXPECT_EQ(ioRead.GetVideoFormatInterface()->GetWidth(0), 4);
        return 0;
    };
    EXPECT_TRUE(reader->ReadVideoFrame(12, &frame));
    script.answers[9] = [](void*, void* inInterface) {
        static_cast<ferro::FerroReadVideoFrameInterface*>(inInterface)->GetErrorInterface()->SetErrorText(u"torn");
        return std::int32_t{ferro::kFerroInterfaceReturnCode_GeneralError};
    };
    EXPECT_FALSE(reader->ReadVideoFrame(13, &frame));
    // The same place as for failed reads of sound, so the text is that of the last failure of
    // either kind.
    EXPECT_EQ(reader->GetReadError(), u"torn");
}

TEST_F(FerroReaderTest, PicturesAreThoseOfTheFilmThatIsHeard) {
    const test::TempFolder films;
    test::WriteFile(films / "film.scr", {1});
    test::WriteFile(films / "other.scr", {2});
    ASSERT_EQ(reader->Initialize(films / "film.scr", error, settings, nullptr, options), 0);
    // The name now leads to another file, while the open session still belongs to the first one.
    std::filesystem::rename(films / "other.scr", films / "film.scr");
    script.Forget();
    VideoFrameContent frame;
    EXPECT_TRUE(reader->ReadVideoFrame(0, &frame));
    // Pictures normally get a session of their own, opened by name. Here that would show the other
    // film, so the reader uses the session of the sound and sends nothing but the read.
    EXPECT_THAT(script.GetCommands(), ElementsAre(9));  // without an open
}

TEST_F(FerroReaderTest, ThreadsReadTheTitleOfASongThatIsJustOpened) {
    const test::TempFolder songs;
    const std::u16string path = songs / "song.scr";
    test::WriteFile(path, test::Bytes(100));
    // Kept outside the answer because the destructor of a future from std::async waits for its
    // thread. Were it local there, a thread blocked by the open would never let the answer return;
    // so the test fails after 10 seconds instead of hanging.
    std::future<bool> title;
    bool isReadMeanwhile = false;
    script.answers[5] = [&](void*, void*) {
        title = std::async(std::launch::async, [&] {
            return TXMPFiles().OpenFile(vidavad::filesupport::ToNativePath(path), TXMPFiles::kFormat_Unknown,
                                        TXMPFiles::kOpen_Read);
        });
        isReadMeanwhile = title.wait_for(std::chrono::seconds(10)) == std::future_status::ready;
        // Ends the open here: what matters has been seen while the plug-in was busy with it.
        return std::int32_t{ferro::kFerroInterfaceReturnCode_GeneralError};
    };
    EXPECT_NE(reader->Initialize(path, error, settings, nullptr, options), 0);
    EXPECT_TRUE(isReadMeanwhile);
}

TEST_F(FerroReaderTest, ThreadsHearAFilmWhileOneOfItsPicturesHangs) {
    ASSERT_EQ(Open(), 0);
    std::promise<void> isHanging, isHeard;
    script.answers[9] = [&](void*, void*) {
        isHanging.set_value();
        isHeard.get_future().wait();
        return 0;
    };
    std::thread pictures([&] {
        VideoFrameContent frame;
        EXPECT_TRUE(reader->ReadVideoFrame(0, &frame));
    });
    // Makes sure that the picture is already inside the plug-in, otherwise the read below might
    // simply come first and prove nothing. If sound and picture shared a lock, that read would
    // never return.
    isHanging.get_future().wait();
    EXPECT_EQ(Read(3), MediaReader::kExtendedError_Success);
    isHeard.set_value();
    pictures.join();
    reader->Quiet();  // nothing keeps the file open
    const std::vector<std::int32_t> commands = script.GetCommands();
    EXPECT_EQ(std::ranges::count(commands, ferro::kFerroInterfaceCommand_OpenForRead),
              std::ranges::count(commands, ferro::kFerroInterfaceCommand_Close));
}

TEST_F(FerroReaderTest, ThreadsCloseAFilmWhoseFirstPictureIsWaitedFor) {
    ASSERT_EQ(Open(), 0);
    std::promise<void> isAsked, isClosed;
    // Stored after the film was opened, so it is met by the second open, the one that the first
    // picture causes.
    script.answers[5] = [&](void*, void*) {  // the drive has gone to sleep
        isAsked.set_value();
        isClosed.get_future().wait();
        return 0;
    };
    std::thread pictures([&] {
        VideoFrameContent frame;
        EXPECT_FALSE(reader->ReadVideoFrame(0, &frame));
    });
    isAsked.get_future().wait();
    EXPECT_TRUE(reader->Close());
    isClosed.set_value();
    pictures.join();
    // One close for the sound and one for the session whose open ended after Close. Nobody can use
    // the latter any more, so it must be closed rather than kept, and the waiting read returns
    // false.
    EXPECT_EQ(std::ranges::count(script.GetCommands(), ferro::kFerroInterfaceCommand_Close), 2);
}

/// The plug-in frees its session when the file is closed; nobody may come through with it afterwards.
TEST_F(FerroReaderTest, ThreadsThatReadWhileTheFileClosesFindItOpenOrNotAtAll) {
    script.metadata = "0123456789";
    for (int round = 0; round < 50; ++round) {
        auto session = std::make_unique<int>(1);
        script.answers[5] = [&](void*, void* inInterface) {
            static_cast<ferro::FerroOpenInterface*>(inInterface)->SetSessionData(session.get());
            return 0;
        };
        script.answers[10] = script.answers[7] = [&](void* inSession, void*) {
            EXPECT_NE(inSession, nullptr);
            return inSession && *static_cast<int*>(inSession) == 1 ? 0 : -1;
        };
        // Frees the session as a plug-in would, so a read that came through afterwards would touch
        // freed memory.
        script.answers[12] = [&](void*, void*) {
            session.reset();
            return 0;
        };
        settings.reset();
        ASSERT_EQ(Open(), 0);
        FerroAudioFileSettings::MetadataList metadata;
        settings->GetMetadata(metadata);
        std::thread metadataReader([&] {
            char byte;
            // Ends when the file is closed, as the items then refuse to answer; the join below
            // relies on that.
            while (metadata.front()->ReadBytes(0, 1, &byte)) {
            }
        });
        std::thread sampleReader([&] {
            Samples samples(8);
            std::int64_t count;
            while (reader->ReadChannels(0, 8, {samples.data()}, count) == MediaReader::kExtendedError_Success) {
            }
        });
        // Comes while both threads are reading, at a different moment in each round. Nothing is
        // open afterwards, so no answer that refers to this round's session is called once the
        // round is over.
        EXPECT_TRUE(reader->Close());
        metadataReader.join();
        sampleReader.join();
    }
}

}  // namespace
