/*
 * Drives a host against modules that follow scripts, which fix what a module reports and how it
 * answers commands. A script also records the numbers of the commands it got, so the tests can
 * tell loading (0 and 1) and shut-down (2) from work on files; an entry in its answers replaces
 * the reply to one command. Tests set up their scripts and cached records first, then call
 * Initialize, then open files or ask about formats through the fixture's host.
 */
#include "vtbackend/FerroHost/FerroHost.h"

#include "support/ChildProcess.h"
#include "support/FormatFolder.h"
#include "support/TempFolder.h"
#include "support/WaveFile.h"
#include "vtbackend/core/ExtendedErrorInfo.h"
#include "vtbackend/FerroHost/FerroAudioFileSettings.h"
#include "vtbackend/FerroHost/FerroAudioWriter.h"
#include "vtbackend/FerroHost/FerroFileWrapper.h"
#include "vtbackend/FerroHost/FerroReader.h"
#include "vtbackend/layers/vidavad/Debug.h"

#include <gmock/gmock.h>

#include <dlfcn.h>
#include <sys/stat.h>
#include <atomic>
#include <cstdlib>
#include <fstream>
#include <optional>
#include <thread>

using namespace vtb;
using namespace vidavad;
using test::operator+;
using testing::ElementsAre;
using utility::Guid;

namespace {

struct FerroHostTest : testing::Test {
    // Runs in the destructor's body, so plug-ins are shut down while folder, host and file all
    // still exist.
    ~FerroHostTest() override { host.Terminate(); }

    Guid IdOf(const test::FerroScript& inScript) const { return Guid::StringToGUID(inScript.id); }
    // Not a passive look: GetPlugInInfo first tries modules that have a path but no record, so
    // this can load plug-ins.
    std::vector<std::u16string> ListTitles() const {
        std::vector<FerroInfo> info;
        host.GetPlugInInfo(info);
        std::vector<std::u16string> titles;
        for (const FerroInfo& plugIn : info) titles.push_back(plugIn.fileTitle);
        return titles;
    }
    /// What an application kept of the module from an earlier run.
    FerroInfo Remember(const test::FerroScript& inScript, const std::string& inTitle) const {
        FerroInfo info;
        info.id = IdOf(inScript);
        info.fileTitle = UTF16String(inTitle.begin(), inTitle.end());
        // Differs from the name that a loaded module reports, so a test can see whether a record
        // came from the cache or from the module.
        info.name = u"Remembered";
        info.modificationTime = FerroPlugin::GetModificationTime(folder.GetModulePath(inTitle).u16string());
        return info;
    }
    bool Open(const test::FerroScript& inScript) { return host.OpenFile(u"take.scr", IdOf(inScript), file); }

    test::FormatFolder folder;
    FerroHost host;
    FerroFileWrapper file;
};

TEST_F(FerroHostTest, FindsTheModulesOfItsFolder) {
    test::FerroScript& b = folder.AddScripted("B");
    b.id = "22222222-2222-3333-4444-555555555555";
    folder.AddScripted("A");
    folder.AddScripted("Broken").version = 9;
    // ListModules compares extensions exactly, so with this upper-case one C appears neither in
    // the progress nor in the list.
    std::filesystem::copy_file(folder.GetModulePath("A"), folder.GetModulePath("C").replace_extension(".FERRO"));
    std::ofstream(folder.GetModulePath("Text")) << "no module";

    std::vector<std::u16string> progress;
    std::vector<Guid> loaded;
    host.ConnectFerroPluginLoaded([&](const Guid& inID) { loaded.push_back(inID); });
    EXPECT_TRUE(host.Initialize(nullptr, [&](const std::u16string& inText) { progress.push_back(inText); }, {}));
    EXPECT_THAT(progress, ElementsAre(u"Ferro", u"A", u"B", u"Broken", u"Text", u"Ferro"));
    EXPECT_THAT(ListTitles(), ElementsAre(u"A", u"B", u"ImporterHost"));
    EXPECT_THAT(loaded, ElementsAre(Guid()));
    EXPECT_TRUE(host.IsInstalled(IdOf(b)));
    std::u16string name;
    EXPECT_TRUE(host.GetSimpleFormatName(IdOf(b), name));
    EXPECT_EQ(name, u"Scripted file");
    EXPECT_FALSE(host.GetSimpleFormatName(FerroHost::GetNativeHandlerID(FerroHost::kNativePlugin_ImporterHost), name));

    // Once more, as after a change of the folder: nothing is listed twice.
    host.Initialize(nullptr, {}, {});
    // FindPlugIns keeps the records of the first run, and PutInfo overwrites the one with the same
    // title.
    EXPECT_THAT(ListTitles(), ElementsAre(u"A", u"B", u"ImporterHost"));
}

TEST_F(FerroHostTest, APlugInWithARememberedRecordIsLoadedWhenItIsNeeded) {
    test::FerroScript& script = folder.AddScripted("A");
    const std::vector<FerroInfo> cache{Remember(script, "A")};
    int loaded = 0;
    host.ConnectFerroPluginLoaded([&](const Guid&) { ++loaded; });
    host.Initialize(&cache, {}, {});
    EXPECT_THAT(script.GetCommands(), ElementsAre());
    EXPECT_EQ(loaded, 0);

    EXPECT_TRUE(Open(script));
    EXPECT_EQ(loaded, 1);
    EXPECT_THAT(ListTitles(), ElementsAre(u"A", u"ImporterHost"));
    std::vector<FerroInfo> info;
    host.GetPlugInInfo(info);
    EXPECT_EQ(info[0].name, u"Scripted");

    host.Terminate();
    // Records and paths outlive UnloadAll, which is why the open below can load the module once
    // more.
    EXPECT_EQ(script.GetCommands().back(), 2);
    EXPECT_TRUE(Open(script));  // a later open loads it again
}

TEST_F(FerroHostTest, AModuleThatWasReplacedIsAskedAgain) {
    const test::FerroScript& script = folder.AddScripted("A");
    const std::vector<FerroInfo> cache{Remember(script, "A")};
    const std::filesystem::path module = folder.GetModulePath("A");
    // The record keeps the time from before this change. FindPlugIns compares for equality, so a
    // module that is now older counts as replaced just like a newer one.
    std::filesystem::last_write_time(module, std::filesystem::last_write_time(module) - std::chrono::hours(1));
    host.Initialize(&cache, {}, {});
    std::vector<FerroInfo> info;
    host.GetPlugInInfo(info);
    EXPECT_EQ(info[0].name, u"Scripted");
}

TEST_F(FerroHostTest, ThreadsMayStillOpenFilesWhenTheHostTerminates) {
    test::FerroScript& script = folder.AddScripted("A");
    host.Initialize(nullptr, {}, {});
    std::atomic<bool> isDone = false;
    std::thread opener([&] {
        // An open may fall before, between or after calls of Terminate, so its result is not
        // checked. What counts is that both threads get through and that an open after the join
        // works.
        for (int i = 0; i < 50; ++i) Open(script);
        isDone = true;
    });
    while (!isDone) host.Terminate();
    opener.join();
    EXPECT_TRUE(Open(script));
}

TEST_F(FerroHostTest, GoesOnWithoutModulesThatCannotBeUsedAndSaysWhy) {
    std::vector<std::string> lines;
    debug::SetTraceSink([&](const std::string& inLine) { lines.push_back(inLine); });
    // Level 5 lets the refusals through but not the lines about each load, which are traced at
    // level 6 and would break the exact match below.
    debug::SetTraceLevel("VtLog.Plug-in", 5);
    const test::FerroScript& script = folder.AddScripted("A");
    for (const char* const title : {"Crashes", "Throws"})
        std::filesystem::copy_file(folder.GetModulePath("A"), folder.GetModulePath(title));
    std::ofstream(folder.GetModulePath("Text")) << "no module";
    host.Initialize(nullptr, {}, {});
    // The sink refers to the local lines, so it has to go before they do.
    debug::SetTraceSink({});
    debug::SetTraceLevel("VtLog.Plug-in", 0);
    EXPECT_THAT(ListTitles(), ElementsAre(u"A", u"ImporterHost"));
    EXPECT_TRUE(Open(script));
    using testing::HasSubstr;
    EXPECT_THAT(lines, ElementsAre(HasSubstr("Crashes (its start-up code crashes)"), HasSubstr("Text ("),
                                   HasSubstr("Throws (its start-up code crashes)")));
}

TEST_F(FerroHostTest, PlugInsMayHaveAnyNameAndStartWhileOtherLibrariesAreLoaded) {
    const test::FerroScript& script = folder.AddScripted("Hi: a plug-in, \xC3\xA9");
    std::atomic<bool> isDone = false;
    std::thread loader([&] {
        while (!isDone) ::dlclose(::dlopen("libutil.so.1", RTLD_NOW | RTLD_LOCAL));
    });
    // Every Initialize unloads the module and loads it again, which gives 100 chances to meet the
    // other thread inside the dynamic loader.
    for (int i = 0; i < 100; ++i) {
        host.Initialize(nullptr, {}, {});
        EXPECT_TRUE(host.IsInstalled(IdOf(script))) << i;
    }
    isDone = true;
    loader.join();
}

/// Its static objects end before those of the engine.
TEST_F(FerroHostTest, AProgramMayEndWithoutTerminate) {
    // The test body runs in two processes: the parent goes on to start the child, and the child
    // takes this branch and leaves through std::exit.
    if (test::ChildProcess::IsInside()) {
        folder.AddScripted("A");
        // Uses the host of the process, not the fixture's: std::exit skips the fixture's
        // destructor, and with it the call of Terminate that this test must do without.
        FerroHost::Instance().Initialize(nullptr, {}, {});
        std::filesystem::remove_all(folder.GetModulePath("A").parent_path().parent_path());  // nobody else would
        std::exit(0);
    }
    EXPECT_TRUE(test::ChildProcess("").Succeeds());
}

TEST_F(FerroHostTest, AFileIsReadByWhoeverCan) {
    test::FerroScript& a = folder.AddScripted("A");
    test::FerroScript& b = folder.AddScripted("B");
    b.id = "22222222-2222-3333-4444-555555555555";
    b.extension = "xyz";
    host.Initialize(nullptr, {}, {});
    const auto refuse = [](void*, void* inInterface) {
        static_cast<ferro::FerroOpenInterface*>(inInterface)->GetErrorInterface()->SetErrorText(u"Not mine.");
        return std::int32_t{ferro::kFerroInterfaceReturnCode_CorruptOrUnsupported};
    };
    const auto open = [&](const std::u16string& inPath) {
        return host.OpenFile(inPath, file) ? file.GetHandlerID() : Guid();
    };
    EXPECT_EQ(open(u"take.scr"), IdOf(a));
    // Extensions are compared without regard to case, so XYZ leads to B, which has xyz.
    EXPECT_EQ(open(u"take.XYZ"), IdOf(b));
    b.answers[5] = refuse;
    EXPECT_EQ(open(u"take.xyz"), IdOf(a));  // whatever its name says
    a.answers[5] = [](void*, void*) { return std::int32_t{ferro::kFerroInterfaceReturnCode_GeneralError}; };
    EXPECT_EQ(open(u"take.xyz"), Guid());
    // Both failed, and the text is B's, which was asked first because of the extension. A's later
    // error does not replace it.
    EXPECT_EQ(file.GetErrorInfo().GetErrorText(), u"Not mine.");

    const test::TempFolder media;
    test::WriteFile(media / "wave.xyz",
                    test::MakeWave(test::MakeFormatChunk(1, 1, 44100, 16) + test::MakeChunk("data", {0, 0})));
    // Both plug-ins still refuse, so the importer host gets its turn in spite of the extension.
    // Once someone succeeds, B's error is gone from the wrapper.
    EXPECT_EQ(open(media / "wave.xyz"), FerroHost::GetNativeHandlerID(FerroHost::kNativePlugin_ImporterHost));
    EXPECT_FALSE(file.GetErrorInfo().HasError());
}

TEST_F(FerroHostTest, NoPlugInIsLeftToWaitForAPipe) {
    const test::FerroScript& script = folder.AddScripted("A");
    host.Initialize(nullptr, {}, {});
    const test::TempFolder media;
    // Opening a pipe for reading blocks until someone opens it for writing. Without the pipe the
    // checks below would prove nothing, hence the assertion.
    ASSERT_EQ(::mkfifo((media.Path() / "take.scr").c_str(), 0600), 0);
    EXPECT_FALSE(host.OpenFile(media / "take.scr", file));
    EXPECT_NE(file.GetErrorInfo().GetErrorCode(), 0);
    EXPECT_FALSE(file.GetErrorInfo().GetErrorText().empty());
    // Just the commands of loading: the plug-in was never asked about the file.
    EXPECT_THAT(script.GetCommands(), ElementsAre(0, 1));
}

TEST_F(FerroHostTest, AModuleThatWasAwayIsUsedWhenItIsBack) {
    const test::FerroScript& script = folder.AddScripted("A");
    const std::filesystem::path module = folder.GetModulePath("B"), away = module.string() + ".away";
    std::filesystem::rename(folder.GetModulePath("A"), module);  // not yet loaded under this name
    const std::vector<FerroInfo> cache{Remember(script, "B")};
    host.Initialize(&cache, {}, {});
    std::filesystem::rename(module, away);
    // The load fails, but CanBeRead fails too, so LoadModule keeps record and path for the next
    // open. A file that can be read but not used would be dropped here.
    EXPECT_FALSE(Open(script));
    std::filesystem::rename(away, module);
    EXPECT_TRUE(Open(script));
}

TEST_F(FerroHostTest, AModuleThatCouldNotBeReadAtTheStartIsFoundLater) {
    const test::FerroScript& script = folder.AddScripted("A");
    const std::filesystem::path module = folder.GetModulePath("B"), away = module.string() + ".away";
    std::filesystem::rename(folder.GetModulePath("A"), away);  // not yet loaded under the other name
    std::ofstream(module) << "half";
    // Held exclusively, the file can't be read while Initialize looks. The module then has a path
    // but no record, and is not given up although its content is no module yet.
    std::optional<filesupport::OPlatformByteStream> installer(std::in_place, filesupport::File(module.u16string()),
                                                              filesupport::kOpen_Exclusive);
    host.Initialize(nullptr, {}, {});
    EXPECT_FALSE(Open(script));
    EXPECT_THAT(ListTitles(), ElementsAre(u"ImporterHost"));

    installer.reset();
    std::filesystem::rename(away, module);
    EXPECT_TRUE(Open(script));
    EXPECT_THAT(ListTitles(), ElementsAre(u"B", u"ImporterHost"));
}

TEST_F(FerroHostTest, WhoHearsWhatIsLoadedMayAskWhatThereIs) {
    const test::FerroScript& script = folder.AddScripted("A");
    // FindPlugIns stores a module's path only after this call. Were it stored before, ListTitles
    // would take the module for a late one and load it here, and the script would see 0 and 1
    // twice.
    host.Initialize(nullptr, [&](const UTF16String&) { ListTitles(); }, {});
    EXPECT_THAT(script.GetCommands(), ElementsAre(0, 1));
}

TEST_F(FerroHostTest, AModuleThatFailedIsTriedAgainAtTheNextStart) {
    test::FerroScript& script = folder.AddScripted("A");
    const std::vector<FerroInfo> cache{Remember(script, "A")};
    script.version = 2;
    host.Initialize(&cache, {}, {});
    EXPECT_FALSE(Open(script));
    EXPECT_FALSE(Open(script));
    // These come from one attempt: the module is started, refused for its version and shut down
    // without command 1. Its record and path are then erased, so the second open does not reach
    // it.
    EXPECT_THAT(script.GetCommands(), ElementsAre(0, 2));

    script.version = 1;
    host.Initialize(&cache, {}, {});
    EXPECT_TRUE(Open(script));
}

TEST_F(FerroHostTest, SaysWhyAFileCannotBeOpened) {
    // There are no records before Initialize, which gives another text than an id that is not
    // found. Afterwards the importer host is listed even without plug-ins.
    EXPECT_FALSE(host.OpenFile(u"a.wav", Guid(), file));
    EXPECT_EQ(file.GetErrorInfo().GetErrorText(), u"There is no installed ferro plug-in to open this file.");
    host.Initialize(nullptr, {}, {});
    EXPECT_FALSE(host.OpenFile(u"a.wav", Guid(), file));
    EXPECT_EQ(file.GetErrorInfo().GetErrorText(), u"Could not find the specified plug-in to open this file.");
    EXPECT_EQ(file.GetErrorInfo().GetErrorCode(), -1);
}

TEST_F(FerroHostTest, ACancelledDialogOpensNoFile) {
    test::FerroScript& script = folder.AddScripted("A");
    host.Initialize(nullptr, {}, {});
    boost::intrusive_ptr<FerroReader> reader;
    ASSERT_TRUE(Open(script));
    reader = dynamic_cast<FerroReader*>(file.GetMediaReader().get());
    EXPECT_TRUE(host.ReanimateFile(u"take.scr", reader));

    int window = 0;
    host.SetModalDialogParentGetterFunction([&] { return &window; });
    script.answers[3] = [](void*, void* inInterface) {
        static_cast<ferro::FerroPreOpenInterface*>(inInterface)->SetRequiresUserInteraction(true);
        return 0;
    };
    script.answers[4] = [&](void*, void* inInterface) {
        auto& dialog = *static_cast<ferro::FerroRunImportSettingsDialogInterface*>(inInterface);
        EXPECT_EQ(dialog.GetParentWindow(), &window);
        // Two channels with no rate would be refused as under 1 Hz if they were checked, as
        // FilesBeyondTheLimitsAreRefused shows. The cancelling must win over that error.
        dialog.GetFormatInterface()->SetChannelCount(2);  // no rate yet
        dialog.SetCancelled(true);
        return 0;
    };
    EXPECT_FALSE(Open(script));
    // OpenFile returned false although HasError is false, so a caller who reports errors must ask
    // for this as well.
    EXPECT_TRUE(file.GetErrorInfo().WasCancelled());
    EXPECT_FALSE(file.GetErrorInfo().HasError());
    EXPECT_FALSE(file.GetMediaReader());
    EXPECT_FALSE(host.ReanimateFile(u"take.scr", reader));
    EXPECT_FALSE(host.ReanimateFile(u"take.scr", nullptr));

    FerroReaderOpenOptions options;
    // Unlike in OpenFile, cancelling counts as success here, so a caller has to look at the
    // options before using the file.
    EXPECT_TRUE(host.OpenFileWithOptions(u"take.scr", IdOf(script), file, options));
    EXPECT_TRUE(options.cancelled);

    std::u16string settings = u"before";
    EXPECT_FALSE(host.DisplayImportFormatOptionsDialog(u"take.scr", IdOf(script), settings));
    EXPECT_EQ(settings, u"before");
}

TEST_F(FerroHostTest, ExportQuestionsWeighTheSettingsThatThePlugInWouldWrite) {
    test::FerroScript& script = folder.AddScripted("A");
    host.Initialize(nullptr, {}, {});
    // Same plug-in, but the format codes differ in case, which is enough to make the second one
    // unknown.
    const FerroHandlerID format{IdOf(script), u"SCR"}, unknown{IdOf(script), u"scr"};
    auto audio = zodedezezuriz::AudioFormat::CreateDefaultAudioFormat(1, 96000);
    // Writes 16-bit samples only, and mono only as stereo when it may change channels.
    bool keepsRate = true;
    // A negotiation: while something does not fit, the plug-in changes it and answers
    // SettingsAdjusted, and it agrees when asked again with the result. Floats become Int16 with
    // the settings plain in the first round and pass in the second.
    script.answers[14] = [&](void*, void* inInterface) {
        auto& info = *static_cast<ferro::FerroGetExportSettingsInfoInterface*>(inInterface);
        info.SetLossy(false);
        const bool isFine = info.GetFormatInterface()->GetSampleType() == ferro::kAudioSampleType_Int16 &&
                            info.GetFormatInterface()->GetPrivateSettings() == std::u16string(u"plain");
        if (isFine) return 0;
        info.GetFormatInterface()->SetPrivateSettings(u"plain");
        info.GetFormatInterface()->SetSampleType(ferro::kAudioSampleType_Int16);
        if (!keepsRate) info.GetFormatInterface()->SetSampleRate(44100);
        return std::int32_t{ferro::kFerroInterfaceReturnCode_SettingsAdjusted};
    };
    EXPECT_TRUE(host.CanExport(format));
    EXPECT_FALSE(host.CanExportWithoutChangingFormat(format, audio));  // of floats
    audio.SetSampleType(zodedezezuriz::kAudioSampleType_Int16);
    // Only the private settings were adjusted. Rate, channels and sample type stayed, so the
    // format counts as unchanged.
    EXPECT_TRUE(host.CanExportWithoutChangingFormat(format, audio));
    keepsRate = false;
    // The first round now also turns 96000 into 44100.
    EXPECT_FALSE(host.CanExportWithoutChangingFormat(format, audio));
    EXPECT_FALSE(host.IsExportLossy(format));
    std::vector<std::u16string> extensions;
    host.GetAllowedExportExtensions(format, u"", extensions);
    EXPECT_THAT(extensions, ElementsAre(u"scr"));

    // Clears the recorded commands, so that the empty list at the end shows that an unknown format
    // is turned down without asking the plug-in.
    script.Forget();
    EXPECT_FALSE(host.CanExport(unknown));
    EXPECT_FALSE(host.CanExportWithoutChangingFormat(unknown, audio));
    host.GetAllowedExportExtensions(unknown, u"", extensions);
    EXPECT_THAT(extensions, ElementsAre());
    EXPECT_THAT(script.GetCommands(), ElementsAre());
}

TEST_F(FerroHostTest, FilesBeyondTheLimitsAreRefused) {
    test::FerroScript& script = folder.AddScripted("A");
    host.Initialize(nullptr, {}, {});
    struct Case {
        std::uint64_t channels;
        std::int32_t rate;
        std::u16string errorStart;
        bool warns;
    };
    const std::u16string kChannels = u"This file cannot be read as it contains more than 32 channels.";
    const std::u16string kLow = u"This file cannot be read as it contains a sample rate under 1 Hz.";
    const std::u16string kHigh = u"This file cannot be read as it contains a sample rate over 10000000 Hz.";
    // Channels are checked before the rate: 500 channels with rate 0 give the channel text.
    // Without channels the rate does not matter, so 0 with -1 opens. Otherwise 1 to 10000000 Hz is
    // accepted, with a warning below 6000 and above 192000.
    const Case cases[] = {{32, 48000, u"", false},    {33, 48000, kChannels, false}, {500, 0, kChannels, false},
                          {0, -1, u"", false},        {2, 0, kLow, false},           {2, -1, kLow, false},
                          {2, 1, u"", true},          {2, 5999, u"", true},          {2, 6000, u"", false},
                          {2, 192000, u"", false},    {2, 192001, u"", true},        {2, 10000000, u"", true},
                          {2, 10000001, kHigh, false}};
    for (const Case& c : cases) {
        SCOPED_TRACE(testing::Message() << c.channels << " channels, rate " << c.rate);
        script.channelCount = c.channels;
        script.sampleRate = c.rate;
        FerroFileWrapper opened;
        EXPECT_EQ(host.OpenFile(u"take.scr", IdOf(script), opened), c.errorStart.empty());
        EXPECT_EQ(opened.GetErrorInfo().GetErrorText(), c.errorStart);
        EXPECT_EQ(opened.GetErrorInfo().GetErrorCode(), c.errorStart.empty() ? 0 : -8);
        EXPECT_EQ(opened.GetErrorInfo().GetWarningCount(), c.warns ? 1u : 0u);
        // A refused file leaves its reader in the wrapper too, so the return value, not the
        // reader, tells whether the open worked.
        EXPECT_TRUE(opened.GetMediaReader());
    }
}

TEST_F(FerroHostTest, AFileThatIsWrittenHasWritersAndNoReader) {
    test::FerroScript& script = folder.AddScripted("A");
    host.Initialize(nullptr, {}, {});
    EXPECT_FALSE(host.NewFile(Guid(), file));
    EXPECT_TRUE(host.NewFile(IdOf(script), file));
    EXPECT_TRUE(file.Succeeded());
    EXPECT_EQ(file.GetHandlerID(), IdOf(script));
    // Two calls give two different writers, so a caller must keep the one it got.
    EXPECT_NE(file.GetAudioWriter(), file.GetAudioWriter());
    boost::intrusive_ptr<FerroAudioFileSettings> settings;
    EXPECT_FALSE(file.GetSettings(settings));
}

// Needs no modules and no host, as the functions are static. The importer host and the null id
// share one fallback value.
TEST(FerroHost, NativeHandlersHaveTheirXmpHandlers) {
    EXPECT_EQ(FerroHost::GetXmpHandlerIdForPlugin(FerroHost::GetNativeHandlerID(12)), 0x57415620u);
    EXPECT_EQ(FerroHost::GetXmpHandlerIdForPlugin(FerroHost::GetNativeHandlerID(5)), 0x20202020u);
    EXPECT_EQ(FerroHost::GetXmpHandlerIdForPlugin(Guid()), 0x20202020u);
    EXPECT_TRUE(FerroHost::GetNativeHandlerID(13).IsNull());
}

}  // namespace
