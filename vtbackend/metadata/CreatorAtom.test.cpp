/*
 * Launches a shell script through a desktop registration made in a temporary folder and compares
 * the arguments that it received. The script writes each argument in brackets into a named pipe,
 * and Hear reads that pipe to its end. Opening the pipe waits for the other side, so a launch that
 * worked is followed by one Hear. The last test launches nothing and checks the stored record.
 */
#include "vtbackend/metadata/CreatorAtom.h"
#include "vtbackend/layers/xmp/TXMPMeta.h"

#include "support/TempFolder.h"

#include <gtest/gtest.h>

#include <csignal>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <iterator>

#include <sys/stat.h>

namespace {

/// A desktop on which one program is registered for projects.
class CreatorAtomTest : public testing::Test {
protected:
    CreatorAtomTest() {
        // All four variables lead to the test folder, so that programs registered on the machine
        // play no part.
        for (const char* variable : {"XDG_DATA_HOME", "XDG_CONFIG_HOME", "XDG_DATA_DIRS", "XDG_CONFIG_DIRS"})
            ::setenv(variable, mFolder.Path().c_str(), 1);
        Write("mime/globs2", "# comment\n50:application/x-other:*.other\n50:application/x-project:*.cnproj\n");
        Write("mimeapps.list", "[Default Applications]\napplication/x-project=editor.desktop;\n");
        Write("applications/editor.desktop",
              "[Desktop Entry]\nExec=\"" + (mFolder.Path() / "the editor").string() + "\" %f\n");
        // The name heard is relative, so the script reaches the pipe only when it starts in the
        // test folder.
        Write("the editor", "#!/bin/sh\nfor argument; do echo \"[$argument]\"; done > heard\n");
        std::filesystem::permissions(mFolder.Path() / "the editor", std::filesystem::perms::owner_all);
        ::mkfifo((mFolder.Path() / "heard").c_str(), 0600);
    }

    void Write(const char* inName, const std::string& inText) {
        const std::filesystem::path path = mFolder.Path() / inName;
        std::filesystem::create_directories(path.parent_path());
        std::ofstream(path) << inText;
    }

    /// The arguments of the program that was started, each in a line.
    std::string Hear() const {
        std::ifstream heard(mFolder.Path() / "heard");
        return {std::istreambuf_iterator<char>(heard), {}};
    }

    const test::TempFolder mFolder;
};

}  // namespace

TEST_F(CreatorAtomTest, TheCreatorGetsThePathAsItIs) {
    // A host that counts its children: the launch ends one, whose signal interrupts what the host waits in.
    struct sigaction count = {}, before;
    // sa_flags stays 0, without SA_RESTART, so an interrupted read or waitpid returns with EINTR.
    count.sa_handler = [](int) {};
    ::sigaction(SIGCHLD, &count, &before);
    EXPECT_TRUE(vtb::EditOriginal::IsCineraInstalled());
    // ASSERT ends the test on failure, since Hear would otherwise wait for a writer that never
    // comes.
    ASSERT_TRUE(vtb::EditOriginal::LaunchCinera(u"/a \" b/$(c) \u2600.cnproj"));
    EXPECT_EQ(Hear(), "[/L]\n[/a \" b/$(c) \xE2\x98\x80.cnproj]\n");

    std::filesystem::remove(mFolder.Path() / "the editor");
    EXPECT_FALSE(vtb::EditOriginal::IsCineraInstalled());
    EXPECT_FALSE(vtb::EditOriginal::LaunchCinera(u"/a.cnproj"));
    ::sigaction(SIGCHLD, &before, nullptr);
}

TEST_F(CreatorAtomTest, AFileChoosesNoArguments) {
    TXMPMeta meta;
    CreatorAtom(".cnproj", "+!touch /tmp/x", 1, 1).Write(meta.GetRef());
    CreatorAtom read(nullptr, nullptr, 0, 0);
    read.Read(meta.GetRef());
    // The second path has no extension: the program is found by the one in the record, not by the
    // path's.
    for (const auto& [path, heard] : {std::pair(u"-x.cnproj", "[./-x.cnproj]\n"), {u"+!x", "[./+!x]\n"}}) {
        read.LaunchCreator(path);
        EXPECT_EQ(Hear(), heard);
    }
}

TEST_F(CreatorAtomTest, TheWholeCommandOfTheFirstInstalledProgramIsStarted) {
    // Neither default can be started: gone.desktop names a program that isn't there, and
    // missing.desktop doesn't exist. The search must go on to script.desktop in the cache.
    Write("mimeapps.list", "[Default Applications]\napplication/x-project=gone.desktop;missing.desktop;\n");
    Write("applications/gone.desktop", "[Desktop Entry]\nExec=uninstalled-long-ago %f\n");
    Write("applications/mimeinfo.cache", "[MIME Cache]\napplication/x-project=gone.desktop;script.desktop;\n");
    const std::string folder = "\nPath=" + mFolder.Path().string() + "\nName=The Editor\n";
    // A bare %f becomes both arguments, %u inside a word takes the path alone, and a quoted %f
    // stays as it is. %i leaves nothing, as the entry names no icon. Without a field the arguments
    // come last.
    const std::pair<const char*, const char*> cases[] = {
        {"sh \"the editor\" %f", "[/L]\n[/a.cnproj]\n"},
        {"sh \"the editor\" -t %c %i --file=%u \"%f\" 100%%",
         "[-t]\n[The Editor]\n[/L]\n[--file=/a.cnproj]\n[%f]\n[100%]\n"},
        {"sh \"the editor\"", "[/L]\n[/a.cnproj]\n"}};
    for (const auto& [command, heard] : cases) {
        Write("applications/script.desktop", std::string("[Desktop Entry]\nExec=") + command + folder);
        ASSERT_TRUE(vtb::EditOriginal::LaunchCinera(u"/a.cnproj")) << command;
        EXPECT_EQ(Hear(), heard) << command;
    }
}

TEST_F(CreatorAtomTest, TheRecordComesBackFromThePacket) {
    TXMPMeta meta;
    CreatorAtom(".cnproj", "-x", 0xFFFFFFFF, 0x12345678).Write(meta.GetRef());
    CreatorAtom read(nullptr, nullptr, 0, 0);
    // The extension is empty and the code is 0, so Write throws before it changes the packet that
    // is read next.
    EXPECT_THROW(read.Write(meta.GetRef()), CreatorAtom::invalid_creator_atom_exception);
    EXPECT_FALSE(read.Read(meta.GetRef())) << "nothing names the program";
    EXPECT_EQ(read.GetExtension(), ".cnproj");
    EXPECT_EQ(read.GetApplicationCode(), 0xFFFFFFFFu);
    EXPECT_EQ(read.GetInvocationAppleEvent(), 0x12345678u);
    EXPECT_TRUE(read.IsCreatorInstalled());
}
