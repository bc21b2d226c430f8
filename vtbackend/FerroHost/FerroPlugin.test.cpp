/*
 * Runs FerroPlugin against scripted plug-ins, whose answers to each command a test can replace
 * with a function of its own. Such a function gets the interface that the host passes with the
 * command, so many checks run inside the plug-in's side of the call and others on what the host
 * delivers afterwards. The script also records the commands sent, which shows what the host did
 * not send. Answers are indexed by command number: 0 asks for the info, 1 starts, 2 shuts down.
 */
#include "vtbackend/FerroHost/FerroPlugin.h"

#include "support/FormatFolder.h"
#include "vtbackend/FerroHost/FerroAudioFileSettings.h"
#include "vtbackend/FerroHost/FerroSessionState.h"
#include "vtbackend/layers/vidavad/Debug.h"
#include "vtbackend/layers/vidavad/FileSupport.h"
#include "vtbackend/metadata/MetadataResource.h"

#include <gmock/gmock.h>

#include <sys/mman.h>

#include <fstream>
#include <stdexcept>
#include <thread>

using namespace vtb;
using namespace vidavad;
using testing::ElementsAre;
using testing::HasSubstr;

namespace {

using Settings = FerroPlugin::Settings;
using Session = FerroPlugin::Session;

struct FerroPluginTest : testing::Test {
    // Not called by the fixture itself, so that a test can change the script before the plug-in is
    // asked anything.
    boost::intrusive_ptr<FerroPlugin> Load() { return FerroPlugin::Load(folder.GetModulePath("A").u16string()); }

    // Must stay ahead of script, which is made from it and refers into it.
    test::FormatFolder folder;
    test::FerroScript& script = folder.AddScripted("A");
};

// A plug-in refused for its info never hears Startup, hence {0, 2}. One that fails in Startup has
// heard it and is still told to shut down, hence {0, 1, 2}.
TEST_F(FerroPluginTest, OnlyUsablePluginsAreTakenAndAllAreToldToShutDown) {
    struct Case {
        const char* name;
        std::function<void(test::FerroScript&)> change;
        bool isTaken;
        std::vector<std::int32_t> commands;
    };
    const auto fail = [](void*, void*) { return -1; };
    const Case cases[] = {{"good", [](auto&) {}, true, {0, 1, 2}},
                          {"other version", [](auto& s) { s.version = 2; }, false, {0, 2}},
                          {"no file types", [](auto& s) { s.hasFileTypes = false; }, false, {0, 2}},
                          {"short id", [](auto& s) { s.id = "11111111-2222"; }, false, {0, 2}},
                          {"no info", [&](auto& s) { s.answers[0] = fail; }, false, {0, 2}},
                          {"cannot start", [&](auto& s) { s.answers[1] = fail; }, false, {0, 1, 2}}};
    int number = 0;
    for (const Case& c : cases) {
        SCOPED_TRACE(c.name);
        // A new title for each case gives it a module and a command record of its own.
        const std::string title = "Case" + std::to_string(number++);
        test::FerroScript& changed = folder.AddScripted(title);
        c.change(changed);
        // The loaded plug-in is a temporary that is released at the end of this statement. That is
        // why even the good case has command 2 on record in the next line.
        EXPECT_EQ(FerroPlugin::Load(folder.GetModulePath(title).u16string()) != nullptr, c.isTaken);
        EXPECT_EQ(changed.GetCommands(), c.commands);
    }
    // This file is refused before there is any plug-in to send commands to.
    std::ofstream(folder.GetModulePath("Text")) << "no module";
    EXPECT_FALSE(FerroPlugin::Load(folder.GetModulePath("Text").u16string()));
}

TEST_F(FerroPluginTest, WhatItSaysOfItselfIsKept) {
    const auto plugIn = Load();
    const FerroInfo& info = plugIn->GetInfo();
    EXPECT_EQ(info.id.AsUTF8String(), script.id);
    EXPECT_EQ(info.name, u"Scripted");
    EXPECT_EQ(info.fileTitle, u"A");
    EXPECT_FALSE(info.modificationTime.empty());
    ASSERT_EQ(info.importFileTypes.size(), 1u);
    EXPECT_EQ(info.importFileTypes[0].formatID, u"SCR");
    EXPECT_EQ(info.importFileTypes[0].title, u"Scripted file");
    EXPECT_THAT(info.importFileTypes[0].extensions, ElementsAre(u"scr"));
    EXPECT_EQ(info.importFileTypes[0].text, u"further text");
    // The import type has a further text and the export type none, so a text carried over from one
    // list to the other would show.
    EXPECT_EQ(info.exportFileTypes[0].text, u"");
}

// Three ways to fail are told apart: a std::exception is traced with its text, a crash and a
// foreign exception with a code. Each is followed by the line of CallPlugIn that names the
// command, which makes eight lines for four calls.
TEST_F(FerroPluginTest, ExceptionsAndCrashesEndTheCallAndAreTraced) {
    std::vector<std::string> lines;
    debug::SetTraceSink([&](const std::string& inLine) { lines.push_back(inLine); });
    // The trace sites in FerroPlugin.cpp are made with level 5, so a lower level could leave the
    // list empty.
    debug::SetTraceLevel("FerroPlugin", 5);
    const auto plugIn = Load();
    const Session session(new FerroSessionState(nullptr));

    script.answers[7] = [](void*, void*) -> std::int32_t { throw std::runtime_error("no more samples"); };
    // Reading a page without access rights is sure to fault. The volatile read in the answer below
    // keeps the compiler from dropping it.
    void* const forbidden = ::mmap(nullptr, 4096, PROT_NONE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
    script.answers[8] = [=](void*, void*) -> std::int32_t { return *static_cast<volatile std::int32_t*>(forbidden); };
    // An int has no what(), so it passes the inner handler and is traced only with the code for
    // foreign exceptions.
    script.answers[12] = [](void*, void*) -> std::int32_t { throw 5; };
    // Starts at 99 so that the zero expected below must have been written by ReadSamples.
    std::int64_t read = 99, newCount = 0;
    EXPECT_FALSE(plugIn->ReadSamples(session, 0, 10, {}, 2, read, newCount));
    EXPECT_EQ(read, 0);
    // Twice, because the guard must still work after it has caught a crash.
    for (int again = 0; again < 2; ++again) EXPECT_FALSE(plugIn->ReadSamplesRaw(session, 0, 10, nullptr));
    EXPECT_FALSE(plugIn->Close(session));
    ::munmap(forbidden, 4096);
    // The sink refers to the local list of lines and would outlive it, so it is taken away before
    // the test ends.
    debug::SetTraceLevel("FerroPlugin", 0);
    debug::SetTraceSink({});

    const auto caught = [](int inCommand) {
        return HasSubstr("Caught Ferro Plug-In Exception when calling command: " + std::to_string(inCommand) + "\r\n");
    };
    const auto crashed = HasSubstr("An unknown exception was caught (Code -1073741819).\r\n");
    // Command 7 appears once: the failed read is not sent again for this session, which was made
    // by hand and never opened.
    EXPECT_THAT(lines, ElementsAre(HasSubstr("An unknown exception was caught from \"Scripted\"\nno more samples\r\n"),
                                   caught(7), crashed, caught(8), crashed, caught(8), HasSubstr("(Code -529697949)"),
                                   caught(12)));
}

TEST_F(FerroPluginTest, AfterShutdownNothingIsSent) {
    const auto plugIn = Load();
    plugIn->Shutdown();
    // Clears the record, so that the empty list expected at the end covers the second Shutdown and
    // the commands after it.
    script.Forget();
    plugIn->Shutdown();
    Settings settings;
    FerroPlugin::ExtendedExportSettingsInfo info;
    bool cancelled = false;
    EXPECT_FALSE(plugIn->Close({}));
    EXPECT_FALSE(plugIn->GetDefaultFormat(settings));
    EXPECT_FALSE(plugIn->GetExportSettingsInfo({}, 0, settings, info));
    EXPECT_FALSE(plugIn->RunImportSettingsDialog(u"", {}, settings, nullptr, cancelled));
    EXPECT_THAT(script.GetCommands(), ElementsAre());
    // What the plug-in said of itself is kept by the host and does not go with the module.
    EXPECT_EQ(plugIn->GetInfo().name, u"Scripted");
}

// The reader's loop ends only when a read fails, which happens once Shutdown has taken the module.
// If reads went on succeeding, join would hang. Shutdown falls at another moment in each of the
// twenty rounds: before the first read, between two, or within one.
TEST_F(FerroPluginTest, ThreadsMayStillReadWhenTheHostShutsDown) {
    for (int round = 0; round < 20; ++round) {
        const auto plugIn = Load();
        std::thread reader([&] {
            while (plugIn->ReadSamplesRaw({}, 0, 0, nullptr)) {
            }
        });
        plugIn->Shutdown();
        reader.join();
    }
}

TEST_F(FerroPluginTest, FilesWhoseNamesAreNoUnicodeAreNamedAsTheSystemDoes) {
    const auto plugIn = Load();
    // The byte E9 opens a sequence of three bytes in UTF-8, but a full stop follows, so the name
    // is not valid UTF-8. It must come through the conversion to UTF-16 and back with the same
    // bytes.
    const std::string name = "caf\xE9.scr";
    std::string opened, written;
    script.answers[5] = [&](void*, void* inInterface) {
        opened = static_cast<ferro::FerroOpenInterface*>(inInterface)->GetFilePathUTF8();
        return 0;
    };
    script.answers[17] = [&](void*, void* inInterface) {
        written = static_cast<ferro::FerroWriteStartInterface*>(inInterface)->GetFilePathUTF8();
        return 0;
    };
    // Made by the conversion for native paths; an ordinary one from UTF-8 has no character for
    // that byte.
    const UTF16String path = filesupport::FromNativePath(name);
    FerroOpenResult result;
    ExtendedErrorInfo error;
    Session session;
    std::uint32_t flags = 0;
    UTF16String description;
    plugIn->OpenForRead(path, result, error, {});
    plugIn->WriteStart(path, {}, session, flags, description, error);
    EXPECT_EQ(opened, name);
    EXPECT_EQ(written, name);
}

// The same result and error objects serve all three opens, so each open must also replace what the
// one before left there.
TEST_F(FerroPluginTest, AFailedOpenAlwaysLeavesAReason) {
    const auto plugIn = Load();
    FerroOpenResult result;
    ExtendedErrorInfo error;
    // Without a text from the plug-in the record has the code, the error flag and the plug-in's
    // id, and the text stays empty for GetReturnCodeText to fill in.
    script.answers[5] = [](void*, void*) { return -4; };
    EXPECT_EQ(plugIn->OpenForRead(u"file", result, error, {}), -4);
    EXPECT_EQ(error.GetErrorCode(), -4);
    EXPECT_TRUE(error.GetErrorText().empty());
    EXPECT_EQ(error.GetFlags(), ExtendedErrorInfo::kFlag_Error);
    EXPECT_EQ(error.GetHandlerID(), plugIn->GetInfo().id);

    script.answers[5] = [](void*, void* inInterface) {
        static_cast<ferro::FerroOpenInterface*>(inInterface)->GetErrorInterface()->SetErrorText(u"too old");
        return -1;
    };
    EXPECT_EQ(plugIn->OpenForRead(u"file", result, error, {}), -1);
    EXPECT_EQ(error.GetErrorCode(), -1);
    EXPECT_EQ(error.GetErrorText(), u"too old");
    // With a text of its own the flags are those of the plug-in's record, here none, unlike the
    // error flag of the open before.
    EXPECT_EQ(error.GetFlags(), 0);
    EXPECT_FALSE(result.session);

    script.answers[5] = [](void*, void*) -> std::int32_t { throw std::runtime_error("broken"); };
    // The exception arrives as return code -7, and the text of the exception is only for the
    // trace.
    EXPECT_EQ(plugIn->OpenForRead(u"file", result, error, {}), -7);
    EXPECT_EQ(error.GetHandlerID(), plugIn->GetInfo().id);
    EXPECT_EQ(FerroPlugin::GetReturnCodeText(error.GetErrorCode()), u"The plug-in generated an exception");
}

/// Runs inBody inside the plug-in, on the format interface of the command that asks for the file's format.
template <class Body>
Settings DescribeFormat(test::FerroScript& ioScript, FerroPlugin& inPlugIn, Body inBody,
                        FerroVideoStreamInfo* outVideo = nullptr) {
    // The answer refers to inBody and stays in the script after this function returns. It is good
    // for the one call below; command 6 needs a new answer before it is sent again.
    ioScript.answers[6] = [&](void*, void* inInterface) {
        inBody(*static_cast<ferro::FerroFormatInterface*>(inInterface));
        return 0;
    };
    Settings settings;
    // Takes the video stream for callers that did not ask for it.
    FerroVideoStreamInfo video;
    EXPECT_EQ(inPlugIn.GetVideoFormat(new FerroSessionState(&settings), settings, outVideo ? *outVideo : video), 0);
    return settings;
}

TEST_F(FerroPluginTest, TheFormatInterfaceSetsChannelsWithTheirUsualLabels) {
    const auto plugIn = Load();
    const Settings settings = DescribeFormat(script, *plugIn, [](ferro::FerroFormatInterface& ioFormat) {
        ioFormat.SetChannelCount(40);
        EXPECT_EQ(ioFormat.GetChannelCount(), 33u);  // one too many, so that the file is refused for what it is
        ioFormat.SetChannelCount(6);
        EXPECT_EQ(ioFormat.GetChannelDescription(3), zodedezezuriz::kAudioChannelLabel_LFE);
        ioFormat.SetChannelCount(3);
        ioFormat.SetChannelDescription(2, 106);
        // With three channels the last index is 2. Setting index 3 changes nothing, and reading it
        // gives 0.
        ioFormat.SetChannelDescription(3, 107);
        EXPECT_EQ(ioFormat.GetChannelDescription(2), 106u);
        EXPECT_EQ(ioFormat.GetChannelDescription(3), 0u);
        ioFormat.SetFormatID(u"X");
        // Null clears the id. Setting "X" first makes that visible: the handler id below has an
        // empty format.
        ioFormat.SetFormatID(nullptr);
        ioFormat.SetPrivateSettings(u"mine");
        EXPECT_EQ(ioFormat.GetPrivateSettings(), std::u16string(u"mine"));
    });
    EXPECT_EQ(settings->GetAudioFormat().GetChannelCount(), 3u);
    EXPECT_EQ(settings->GetHandlerID(), (FerroHandlerID{plugIn->GetInfo().id, u""}));
    EXPECT_EQ(settings->GetPrivateSettings().GetSerialized(), u"mine");
}

TEST_F(FerroPluginTest, MetadataIsReadableFromWithinTheCommandThatAnnouncesIt) {
    script.metadata = "cue data";
    const auto plugIn = Load();
    const Settings settings = DescribeFormat(script, *plugIn, [](ferro::FerroFormatInterface& ioFormat) {
        EXPECT_TRUE(ioFormat.AddMetadataResource(7, ferro::kMetadataType_GenericWave, 8, 0.5));
        EXPECT_EQ(ioFormat.GetMetadataResourceCount(), 1);

        char tooSmall[10];
        // The type is 36 characters and needs 37 with its end, more than the 10 offered. The host
        // then puts a new array into the buffer, and the caller has to delete it.
        ferro::FerroStringBuffer type;
        type.data = tooSmall;
        type.capacity = sizeof tooSmall;
        std::uint64_t size = 0;
        double hint = 0;
        EXPECT_FALSE(ioFormat.GetMetadataResourceInfo(1, &type, &size, &hint));
        EXPECT_TRUE(ioFormat.GetMetadataResourceInfo(0, &type, &size, &hint));
        EXPECT_STREQ(type.data, ferro::kMetadataType_GenericWave);
        EXPECT_EQ(type.length, 36);
        EXPECT_EQ(type.capacity, 37);
        EXPECT_EQ(size, 8u);
        EXPECT_EQ(hint, 0.5);
        // Correct only because the data no longer points to the local array, as the capacity of 37
        // has shown.
        delete[] type.data;

        char bytes[4];
        // The resource has 8 bytes. Four from offset 4 end exactly at its end; from offset 5 they
        // would reach 9, and the read is refused as a whole, not shortened.
        EXPECT_TRUE(ioFormat.ReadMetadataResource(0, bytes, 4, 4));
        EXPECT_EQ(std::string(bytes, 4), "data");
        EXPECT_FALSE(ioFormat.ReadMetadataResource(0, bytes, 5, 4));
        EXPECT_FALSE(ioFormat.ReadMetadataResource(-1, bytes, 0, 4));
    });
    FerroAudioFileSettings::MetadataList metadata;
    settings->GetMetadata(metadata);
    ASSERT_EQ(metadata.size(), 1u);
    EXPECT_EQ(metadata.front()->GetTypeID(), MetadataResource::GetGenericWaveMetadataResourceID());
}

TEST_F(FerroPluginTest, MetadataOfASizeThatNoFileHasStaysWhereItIs) {
    const auto plugIn = Load();
    const Settings settings = DescribeFormat(script, *plugIn, [](ferro::FerroFormatInterface& ioFormat) {
        // Two to the power of 62 is still positive as a signed 64-bit number, so a check for
        // negative sizes would not stop it.
        constexpr std::uint64_t kHuge = std::uint64_t{1} << 62;
        EXPECT_TRUE(ioFormat.AddMetadataResource(7, ferro::kMetadataType_GenericWave, kHuge, 0.5));
    });
    // Must neither fail nor try to get memory for that size; the resource stays listed.
    settings->KeepMetadata();
    FerroAudioFileSettings::MetadataList metadata;
    settings->GetMetadata(metadata);
    EXPECT_EQ(metadata.size(), 1u);
}

TEST_F(FerroPluginTest, TheFirstVideoStreamIsDelivered) {
    const auto plugIn = Load();
    FerroVideoStreamInfo video;
    DescribeFormat(
        script, *plugIn,
        [](ferro::FerroFormatInterface& ioFormat) {
            ferro::FerroVideoFormatInterface& streams = *ioFormat.GetVideoFormatInterface();
            streams.SetStreamCount(2);
            streams.SetWidth(0, 640);
            streams.SetHeight(0, 480);
            streams.SetFrameRate(0, 25.0);
            streams.SetFrameCount(0, 100);
            streams.SetFormatDescription(0, u"Film");
            // Stream 1 exists, since there are two, but nothing was set for it. Streams 2 and -1
            // do not exist, and asking for them gives harmless values.
            EXPECT_EQ(streams.GetFrameCount(1), 0u);
            EXPECT_EQ(streams.GetFormatDescription(2), nullptr);
            EXPECT_EQ(streams.GetPixelAspectRatio(-1), 1.0);
            // Both start at 5 to show that they are written even for a missing stream. The rate
            // becomes 0/1, which can be divided.
            std::int64_t numerator = 5, denominator = 5;
            streams.GetFrameRateRational(2, &numerator, &denominator);
            EXPECT_EQ(numerator, 0);
            EXPECT_EQ(denominator, 1);
        },
        &video);
    EXPECT_EQ(video.format.GetWidth(), 640);
    EXPECT_EQ(video.format.GetHeight(), 480);
    EXPECT_EQ(video.format.GetFrameRate(), 25);
    EXPECT_EQ(video.frameCount, 100u);
    EXPECT_EQ(video.description, u"Film");
}

// A plug-in may hold on to the pointers that it gets. Both are fetched before either is compared,
// so a buffer shared between the warnings would show.
TEST_F(FerroPluginTest, TextsStayUntilTheyAreChanged) {
    const auto plugIn = Load();
    DescribeFormat(script, *plugIn, [](ferro::FerroFormatInterface& ioFormat) {
        ferro::FerroErrorInterface& errors = *ioFormat.GetErrorInterface();
        EXPECT_EQ(errors.GetWarning(1), std::u16string());
        errors.AddWarning(u"the first of two warnings");
        errors.AddWarning(u"second");
        const char16_t* first = errors.GetWarning(0);
        const char16_t* second = errors.GetWarning(1);
        // An index out of range gives an empty text and not null.
        EXPECT_EQ(errors.GetWarning(2), std::u16string());
        EXPECT_EQ(errors.GetWarning(-1), std::u16string());
        // Compares addresses, not characters.
        EXPECT_EQ(errors.GetWarning(0), first);  // asking again leaves the text where it is
        EXPECT_EQ(first, std::u16string(u"the first of two warnings"));
        EXPECT_EQ(second, std::u16string(u"second"));
        EXPECT_EQ(errors.GetWarningCount(), 2u);
        EXPECT_FALSE(errors.HasError());
    });
}

TEST_F(FerroPluginTest, AnswersOnExportSettingsCarryTheAdjustedSettings) {
    const auto plugIn = Load();
    // The settings have 96000 and the plug-in sets 44100. Only the adjusted settings may have the
    // new rate; those passed in stay as they were.
    Settings settings(new FerroAudioFileSettings), adjusted;
    settings->SetAudioFormat(zodedezezuriz::AudioFormat::CreateDefaultAudioFormat(2, 96000));
    FerroPlugin::ExtendedExportSettingsInfo info;
    script.answers[14] = [](void*, void* inInterface) {
        auto& ioInfo = *static_cast<ferro::FerroGetExportSettingsInfoInterface*>(inInterface);
        EXPECT_EQ(ioInfo.GetFixFormatMode(), 1u);
        ioInfo.GetFormatInterface()->SetSampleRate(44100);
        ferro::FerroStringListOwner extensions;
        extensions.Add("one");
        extensions.Add("two");
        ioInfo.GetFormatInterface()->AddAllowedExtensions(extensions.Get());
        return std::int32_t{ferro::kFerroInterfaceReturnCode_SettingsAdjusted};
    };
    EXPECT_TRUE(plugIn->GetExportSettingsInfo(settings, 1, adjusted, info));
    EXPECT_FALSE(info.supportedUnchanged);
    // The answer says nothing of this, so the value is the default.
    EXPECT_TRUE(info.lossy);
    EXPECT_THAT(info.allowedExtensions, ElementsAre(u"one", u"two"));
    EXPECT_EQ(adjusted->GetAudioFormat().GetSampleRate(), 44100);
    EXPECT_EQ(settings->GetAudioFormat().GetSampleRate(), 96000);

    // The refusal reuses info from the call before. Its extensions must be gone and the handler id
    // be back at its initial value.
    script.answers[14] = [](void*, void*) { return -3; };
    EXPECT_FALSE(plugIn->GetExportSettingsInfo(settings, 0, adjusted, info));
    EXPECT_TRUE(info.allowedExtensions.empty());
    EXPECT_EQ(info.xmpHandlerId, 0x20202020u);
}

}  // namespace
