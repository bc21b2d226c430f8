/*
 * Stores in XMP metadata which application made a file, reads that record back, and starts the
 * application on a path. Launching looks up the command that the desktop has registered for the
 * record's extension, so the codes and the creator tool play no part in it. StartDetached runs the
 * command through two forks and a pipe that reports a failed start. The EditOriginal functions
 * wrap two fixed records and turn the exceptions of CreatorAtom into false.
 */
#include "vtbackend/metadata/CreatorAtom.h"

#include "vtbackend/layers/xmp/Namespaces.h"
#include "vtbackend/layers/xmp/TXMPMeta.h"
#include "vtbackend/metadata/CreatorNamespace.h"
#include "vtbackend/metadata/DesktopApplications.h"

#include <fcntl.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cerrno>
#include <string>
#include <vector>

namespace {

using vidavad::filesupport::File;

// The array of 5 is four characters and the closing zero, which is left out. "ABCD" gives
// 0x41424344.
constexpr std::uint32_t MakeCode(const char (&inText)[5]) {
    std::uint32_t code = 0;
    for (int i = 0; i < 4; ++i) code = code << 8 | static_cast<std::uint8_t>(inText[i]);
    return code;
}

std::string GetFieldPath(const char* inStruct, const char* inField) {
    return TXMPMeta::ComposeStructFieldPath(inStruct, kCreatorAtomNamespace, inField);
}

class VeltoEditOriginalForEmbedding : public CreatorAtom {
public:
    VeltoEditOriginalForEmbedding() : CreatorAtom(".sesx", "-EO", MakeCode("VlVt"), MakeCode("EdOr")) {}
};

class CineraEditOriginal : public CreatorAtom {
public:
    CineraEditOriginal() : CreatorAtom(".cnproj", "/L", MakeCode("Cnra"), MakeCode("QtCn")) {}
};

/// No program takes it for an option or a command.
std::string GetPathArgument(const vidavad::UTF16String& inPath) {
    // inPath must not be empty, because front() is read. A path like -x.cnproj becomes
    // ./-x.cnproj.
    const std::string path = vidavad::filesupport::ToNativePath(inPath);
    return path.front() == '-' || path.front() == '+' ? "./" + path : path;
}

/// Starts a program that nobody has to wait for. False when it can't be executed.
bool StartDetached(const vtb::DesktopCommand& inCommand) {
    // Built before the fork, so that the child has nothing to allocate. The pointers lead into
    // inCommand's strings, which must stay unchanged meanwhile.
    std::vector<char*> arguments;
    for (const std::string& argument : inCommand.arguments) arguments.push_back(const_cast<char*>(argument.c_str()));
    arguments.push_back(nullptr);
    int failure[2];
    // O_CLOEXEC closes the program's copy of the writing end when execv succeeds, which lets read
    // end with 0. This process has to close its own copy before it reads, or read would never see
    // the end.
    if (::pipe2(failure, O_CLOEXEC) != 0) return false;
    // The program's parent ends at once, so the system takes the program over. The pipe closes when it has begun.
    const pid_t parent = ::fork();
    if (parent == 0) {
        if (::fork() == 0) {
            ::setsid();
            if (::chdir(inCommand.folder.c_str()) == 0) ::execv(arguments.front(), arguments.data());
            // Reached only when chdir or execv failed; the byte makes read return 1 in the waiting
            // process.
            const char hasFailed = 1;
            if (::write(failure[1], &hasFailed, 1) < 0) ::_exit(126);
            ::_exit(127);
        }
        ::_exit(0);
    }
    ::close(failure[1]);
    char hasFailed = 0;
    ssize_t count = -1;
    // The parent's end is a signal to this process, which may interrupt both calls.
    while (parent > 0 && (count = ::read(failure[0], &hasFailed, 1)) < 0 && errno == EINTR) continue;
    ::close(failure[0]);
    while (parent > 0 && ::waitpid(parent, nullptr, 0) < 0 && errno == EINTR) continue;
    return count == 0;
}

/// What a creator's record may lack is no error of the caller's.
template <class Function>
bool Succeeds(const Function& inFunction) {
    // Exceptions of other types go on to the caller.
    try {
        inFunction();
        return true;
    } catch (const CreatorAtom::launch_failed_exception&) {
    } catch (const CreatorAtom::app_not_installed_exception&) {
    } catch (const CreatorAtom::invalid_creator_atom_exception&) {
    }
    return false;
}

}  // namespace

CreatorAtom::CreatorAtom(const char* inExtension, const char* inInvocationFlags, std::uint32_t inApplicationCode,
                         std::uint32_t inInvocationAppleEvent)
    : mExtension(inExtension ? inExtension : ""),
      mInvocationFlags(inInvocationFlags ? inInvocationFlags : ""),
      mApplicationCode(inApplicationCode),
      mInvocationAppleEvent(inInvocationAppleEvent) {}

bool CreatorAtom::Read(__XMPMeta__* inMeta) {
    const TXMPMeta meta(inMeta);
    const auto readText = [&](const char* inField, vidavad::UTF8String& outText) {
        return meta.GetProperty(kCreatorAtomNamespace, GetFieldPath("windowsAtom", inField), &outText);
    };
    const auto readCode = [&](const char* inField, std::uint32_t& outCode) {
        // Taken as 64 bits, since Write stores codes as unsigned decimal numbers: 0xFFFFFFFF
        // stands there as 4294967295, too large for a signed 32-bit number.
        std::int64_t code = 0;
        if (!meta.GetIntegerProperty(kCreatorAtomNamespace, GetFieldPath("macAtom", inField), code)) return false;
        outCode = static_cast<std::uint32_t>(code);
        return true;
    };
    if (!readText("extension", mExtension) || !readText("invocationFlags", mInvocationFlags)) return false;
    // Set before the codes are read, so that flags from a file stay marked even when the record
    // breaks off after them. LaunchCreator then leaves them out.
    mAreFlagsForeign = true;
    return readCode("applicationCode", mApplicationCode) && readCode("invocationAppleEvent", mInvocationAppleEvent) &&
           meta.GetProperty(xmp::ns::kBasic, "CreatorTool", &mCreatorTool);
}

void CreatorAtom::Write(__XMPMeta__* ioMeta) const {
    // Checked before the packet is touched, so a refused record changes nothing in it. CreatorTool
    // is not written below, though Read asks for it.
    if (mExtension.empty() && !mApplicationCode) throw invalid_creator_atom_exception();
    TXMPMeta meta(ioMeta);
    const auto write = [&](const char* inStruct, const char* inField, const std::string& inValue) {
        meta.SetProperty(kCreatorAtomNamespace, GetFieldPath(inStruct, inField), inValue);
    };
    write("windowsAtom", "extension", mExtension);
    write("windowsAtom", "invocationFlags", mInvocationFlags);
    write("macAtom", "applicationCode", std::to_string(mApplicationCode));
    write("macAtom", "invocationAppleEvent", std::to_string(mInvocationAppleEvent));
}

File CreatorAtom::GetCreatorApplication() const {
    const auto command = vtb::FindCommandForExtension(mExtension, {});
    return command ? File(vidavad::filesupport::FromNativePath(command->arguments.front())) : File();
}

void CreatorAtom::LaunchCreator(const vidavad::UTF16String& inPath) const {
    std::vector<std::string> arguments;
    if (!mInvocationFlags.empty() && !mAreFlagsForeign) arguments.push_back(mInvocationFlags);
    if (!inPath.empty()) arguments.push_back(GetPathArgument(inPath));
    const auto command = vtb::FindCommandForExtension(mExtension, arguments);
    // A missing registration and a failed start look the same to the caller.
    if (!command || !StartDetached(*command)) throw launch_failed_exception();
}

namespace vtb::EditOriginal {

bool EmbedVeltoCreatorAtom(__XMPMeta__* ioMeta) {
    return Succeeds([&] { VeltoEditOriginalForEmbedding().Write(ioMeta); });
}

bool IsCineraInstalled() {
    // Unlike Succeeds, this takes any exception for a no.
    try {
        return CineraEditOriginal().IsCreatorInstalled();
    } catch (...) {
        return false;
    }
}

bool LaunchCinera(const vidavad::UTF16String& inProjectPath) {
    // This record was not read from a file, so its /L counts as its own and is passed on.
    return Succeeds([&] { CineraEditOriginal().LaunchCreator(inProjectPath); });
}

}  // namespace vtb::EditOriginal
