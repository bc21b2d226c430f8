/*
 * Runs the writer against a scripted plug-in whose answers are set by command number, and checks
 * results, texts and the commands that arrived. The fixture records each finish command it answers
 * as completed or abandoned, also one that a dropped writer sends by itself. In the scripts 17
 * starts a file, 18 writes samples, 19 finishes and 14 asks about settings. One test uses a wave
 * plug-in instead, with a path on disk.
 */
#include "vtbackend/FerroHost/FerroAudioWriter.h"

#include "support/FormatFolder.h"
#include "vtbackend/core/ExtendedErrorInfo.h"
#include "vtbackend/FerroHost/FerroAudioFileSettings.h"
#include "vtbackend/FerroHost/FerroReader.h"
#include "vtbackend/FerroHost/FerroReaderOpenOptions.h"

#include <gmock/gmock.h>
#include <sys/stat.h>

using namespace vtb;
using testing::ElementsAre;

namespace {

struct FerroAudioWriterTest : testing::Test {
    FerroAudioWriterTest() {
        script.answers[19] = [this](void*, void* inInterface) {
            abandoned.push_back(static_cast<ferro::FerroWriteFinishInterface*>(inInterface)->GetAbandoned());
            return 0;
        };
        // The members are set up before this body runs, so the plug-in is loaded by then and the
        // tests' command lists start after that.
        script.Forget();
    }

    // The order matters: the plug-in is loaded from the folder once the script has been added
    // there, and the writer goes first at the end, while the abandoned list can still take an
    // entry.
    test::FormatFolder folder;
    test::FerroScript& script = folder.AddScripted("A");
    const boost::intrusive_ptr<FerroPlugin> plugIn = FerroPlugin::Load(folder.GetModulePath("A").u16string());
    const FerroAudioWriter::Settings settings{new FerroAudioFileSettings};
    std::vector<bool> abandoned;  // also by the writer when it ends
    boost::intrusive_ptr<FerroAudioWriter> writer{new FerroAudioWriter(plugIn)};
};

constexpr auto kNoError = FerroAudioWriter::kFerroAudioWriterExtendedError_NoError;
constexpr auto kFailed = FerroAudioWriter::kFerroAudioWriterExtendedError_Failed;

TEST_F(FerroAudioWriterTest, CompletesWhatIsFinishedAndAbandonsWhatIsDropped) {
    std::vector<std::int16_t> samples(16);
    EXPECT_EQ(writer->Initialize(u"out.scr", settings), kNoError);
    EXPECT_EQ(writer->Start(), kNoError);
    EXPECT_EQ(writer->WriteChannels(0, 16, {samples.data()}), kNoError);
    EXPECT_EQ(writer->Finish(), kNoError);
    // A finished file must not be reported again, so the list keeps its one entry.
    writer.reset();
    EXPECT_THAT(abandoned, ElementsAre(false));

    writer = new FerroAudioWriter(plugIn);
    writer->Initialize(u"out.scr", settings);
    writer->Start();
    writer.reset();
    EXPECT_THAT(abandoned, ElementsAre(false, true));
    // The second file got no samples, so 18 is missing between its 17 and 19.
    EXPECT_THAT(script.GetCommands(), ElementsAre(17, 18, 19, 17, 19));
}

TEST_F(FerroAudioWriterTest, TellsAPlugInWithoutSessionDataThatItsFileIsAbandoned) {
    script.answers[17] = [](void*, void* inInterface) {
        // Null session data still counts as a started file, which the plug-in must be told to
        // abandon.
        static_cast<ferro::FerroWriteStartInterface*>(inInterface)->SetSessionData(nullptr);
        return 0;
    };
    writer->Initialize(u"out.scr", settings);
    EXPECT_EQ(writer->Start(), kNoError);
    writer.reset();
    EXPECT_THAT(abandoned, ElementsAre(true));
}

TEST_F(FerroAudioWriterTest, AFaultWhileThePlugInReadsMetadataKeepsNoFileFromClosing) {
    script.metadata = "title";
    const boost::intrusive_ptr reader(new FerroReader(plugIn));
    FerroAudioWriter::Settings opened;
    ExtendedErrorInfo error;
    FerroReaderOpenOptions options;
    ASSERT_EQ(reader->Initialize(u"in.scr", error, opened, nullptr, options), 0);
    script.answers[17] = [](void*, void* inInterface) {
        auto& file = *static_cast<ferro::FerroWriteStartInterface*>(inInterface);
        // Address 8 is not mapped, so copying four bytes to it faults inside the plug-in's
        // command. Start has to come back as failed, although the answer itself ends with 0.
        file.GetFormatInterface()->ReadMetadataResource(0, reinterpret_cast<void*>(8), 0, 4);
        return 0;
    };
    writer->Initialize(u"out.scr", opened);
    EXPECT_EQ(writer->Start(), kFailed);
    EXPECT_TRUE(reader->Close());  // else it waits for ever
}

TEST_F(FerroAudioWriterTest, LeavesAPipeWhereItIs) {
    folder.AddWave();
    const test::TempFolder target;
    const std::filesystem::path pipe = target.Path() / "pipe.wav";
    // A pipe has a name in the folder but is no regular file; Start has to refuse it and leave the
    // name in place.
    ASSERT_EQ(::mkfifo(pipe.c_str(), 0600), 0);
    settings->SetAudioFormat(zodedezezuriz::AudioFormat::CreateDefaultAudioFormat(2, 48000));
    writer = new FerroAudioWriter(FerroPlugin::Load(folder.GetModulePath("Wave").u16string()));
    writer->Initialize(pipe.u16string(), settings);
    EXPECT_EQ(writer->Start(), kFailed);
    EXPECT_TRUE(std::filesystem::exists(pipe));
}

TEST_F(FerroAudioWriterTest, KeepsThePlugInsTextOfTheLastCall) {
    writer->Initialize(u"out.scr", nullptr);
    EXPECT_EQ(writer->Start(), kFailed);
    EXPECT_THAT(script.GetCommands(), ElementsAre());

    script.answers[17] = [](void*, void* inInterface) {
        static_cast<ferro::FerroWriteStartInterface*>(inInterface)->GetErrorInterface()->SetErrorText(u"disk full");
        return -1;
    };
    script.answers[18] = [](void* inSession, void*) { return inSession ? 0 : -1; };
    writer->Initialize(u"out.scr", settings);
    EXPECT_EQ(writer->Start(), kFailed);
    EXPECT_EQ(writer->GetExtendedErrorString(), u"disk full");
    // This call fails without a text of its own, so the empty string shows that "disk full" was
    // cleared.
    EXPECT_EQ(writer->WriteChannels(0, 16, {}), kFailed);
    EXPECT_EQ(writer->GetExtendedErrorString(), u"");

    script.answers[14] = [](void*, void* inInterface) {
        auto& info = *static_cast<ferro::FerroGetExportSettingsInfoInterface*>(inInterface);
        info.GetErrorInterface()->SetErrorText(u"mono only");
        return -1;
    };
    FerroAudioWriter::Settings fixed;
    // Asking about settings replaces the text as well, although the method is const.
    EXPECT_FALSE(writer->IsSupportedFormat(settings, FerroAudioWriter::kFixFormatParameter_FixAll, fixed));
    EXPECT_EQ(writer->GetExtendedErrorString(), u"mono only");

    script.answers[17] = [](void*, void* inInterface) {
        static_cast<ferro::FerroWriteStartInterface*>(inInterface)->GetErrorInterface()->AddWarning(u"no tags");
        return 0;
    };
    // Start can follow without Initialize, since the writer keeps path and settings from before.
    // Warnings are there after a success too.
    EXPECT_EQ(writer->Start(), kNoError);
    EXPECT_THAT(writer->GetWarnings(), ElementsAre(u"no tags"));
}

TEST_F(FerroAudioWriterTest, FormatFlagsSayHowTheFileCanBeUsed) {
    struct Case {
        std::uint32_t flags;
        bool isReadable, ownsXmp, xmpAfterStart;
    };
    // 1 and 2 make the file readable just together, as 3. 0x10 asks for the XMP packet after the
    // start, and 0x18 adds 0x08, by which the plug-in keeps the packet itself.
    for (const Case& c : {Case{1, false, false, false}, Case{2, false, false, false}, Case{3, true, false, false},
                          Case{0x10, false, false, true}, Case{0x18, false, true, true}}) {
        SCOPED_TRACE(c.flags);
        script.formatFlags = c.flags;
        writer->Initialize(u"out.scr", settings);
        ASSERT_EQ(writer->Start(), kNoError);
        bool afterStart = false;
        EXPECT_EQ(writer->IsWritingRealTimeReadableFormat(), c.isReadable);
        EXPECT_EQ(writer->DoNotUseXmpHandler(afterStart), c.ownsXmp);
        EXPECT_EQ(afterStart, c.xmpAfterStart);
        writer->Finish();
    }
}

TEST_F(FerroAudioWriterTest, AsksWithTheModeOfTheFixParameter) {
    std::vector<std::uint32_t> modes;
    script.answers[14] = [&](void*, void* inInterface) {
        modes.push_back(static_cast<ferro::FerroGetExportSettingsInfoInterface*>(inInterface)->GetFixFormatMode());
        return 0;
    };
    FerroAudioWriter::Settings fixed;
    // 2 has no name in the enum but goes through as a mode; 7 does not and becomes 0.
    for (const int fix : {0, 1, 2, 7})
        EXPECT_TRUE(writer->IsSupportedFormat(settings, FerroAudioWriter::FixFormatParameter(fix), fixed));
    EXPECT_THAT(modes, ElementsAre(0, 1, 2, 0));
    EXPECT_TRUE(writer->GetFactoryDefaultSettings(fixed));
    EXPECT_EQ(fixed->GetHandlerID(), (FerroHandlerID{plugIn->GetInfo().id, u""}));
}

}  // namespace
