#include "vtbackend/AudioFileSubSystem/LeftoverTempFiles.h"

#include "vtbackend/AudioFileSubSystem/AudioFileSystem.h"
#include "vtbackend/core/FileUtils.h"
#include "vtbackend/core/PathUtils.h"
#include "vtbackend/layers/vidavad/FileNames.h"
#include "vtbackend/layers/vidavad/FileSupport.h"

#include <algorithm>
#include <set>
#include <vector>

namespace vtb::afs {

using vidavad::UTF16String;
using namespace vidavad::filesupport;

namespace {

constexpr char16_t kNoteExtension[] = u".recovery";

bool IsNote(const File& inFile) {
    return inFile.GetExtension() == kNoteExtension;
}

/// The folder that a note tells of; empty when it cannot be read.
UTF16String ReadNote(const File& inNote) {
    try {
        IPlatformByteStream stream(inNote);
        vidavad::UTF8String path(static_cast<std::size_t>(std::min<std::int64_t>(stream.Length(), 65536)), '\0');
        stream.ReadBlock(path.data(), path.size());
        return FromNativePath(path);
    } catch (const std::exception&) {
        return {};
    }
}

/// Those of this user only: others may write into the folder as well.
std::vector<File> FindFiles(const UTF16String& inFolder, const UTF16String& inPrefix) {
    try {
        std::vector<File> files = Dir(inFolder).GetFiles();
        std::erase_if(
            files, [&](const File& inFile) { return !IsTempFileName(inFile.GetName(), inPrefix) || !inFile.IsOwn(); });
        return files;
    } catch (const std::exception&) {
        return {};
    }
}

/// Held until it is gone, or a program that starts just now could still begin to write audio into it. Where locks don't
/// work every file seems free, also one that we hold: nobody can tell then.
void DeleteUnlessHeld(const File& inFile) {
    try {
        const OPlatformByteStream own(inFile, kOpen_Exclusive);
        if (!inFile.IsFreeToWrite()) fileutils::DeleteAFile(inFile);
    } catch (const file_exception&) {
        // Somebody else has it.
    }
}

/// Their programs were killed before these had their names.
void DeleteUnfinishedNotes(const UTF16String& inFolder, const UTF16String& inPrefix) {
    try {
        for (const File& file : Dir(inFolder).GetFiles())
            if (file.GetName().starts_with(u"~$" + inPrefix)) DeleteLeftoversOfSaves(file);
    } catch (const std::exception&) {
        // They stay for the next run.
    }
}

}  // namespace

bool IsTempFileName(const UTF16String& inName, const UTF16String& inPrefix) {
    constexpr std::size_t kIdentifier = 36;
    if (!inName.starts_with(inPrefix)) return false;
    const UTF16String rest = inName.substr(inPrefix.size());
    const UTF16String end = rest.substr(std::min(rest.size(), kIdentifier));
    return (end.empty() || end == kNoteExtension) &&
           !vidavad::utility::Guid::StringToGUID(rest.substr(0, kIdentifier)).IsNull();
}

/// The files themselves are compared: the folder may have had another name for those who wrote down theirs.
void DeleteLeftoverTempFiles(const UTF16String& inFolder, const UTF16String& inPrefix) {
    if (pathutils::IsNetworkDrive(Dir(inFolder))) return;  // other machines may hold files there
    const std::vector<File> files = FindFiles(inFolder, inPrefix);
    std::set<File::Identity> wanted;
    for (const File& note : files) {
        if (!IsNote(note)) continue;
        const UTF16String recoveryFolder = ReadNote(note);
        if (!AudioFileSystem::DoesFolderHaveValidRecoveryData(recoveryFolder)) continue;
        std::vector<UTF16String> named;
        AudioFileSystem::GetReferencedRecoveryFiles(recoveryFolder, named);
        for (const UTF16String& path : named) wanted.insert(File(path).GetIdentity());
        wanted.insert(note.GetIdentity());
    }
    for (const File& file : files)
        if (!wanted.contains(file.GetIdentity())) DeleteUnlessHeld(file);
    DeleteUnfinishedNotes(inFolder, inPrefix);
}

/// In a new note each time: others may just be about to delete the old one, which told of nothing until now.
void NoteRecoveryFolder(const UTF16String& inFolder, const UTF16String& inPrefix, const UTF16String& inRecoveryFolder) {
    std::vector<File> older = FindFiles(inFolder, inPrefix);
    std::erase_if(older, [&](const File& i) { return !IsNote(i) || ReadNote(i) != inRecoveryFolder; });
    try {
        const vidavad::UTF8String path = ToNativePath(inRecoveryFolder);
        const File note(Dir(inFolder), inPrefix + vidavad::utility::Guid::CreateUnique().AsString() + kNoteExtension);
        ReplaceFile(File::Private(note.FullPath()), [&](const File& inNew) {
            OPlatformByteStream stream(inNew);
            stream.WriteBlock(path.data(), path.size());
            stream.Close();
        });
        for (const File& file : older) fileutils::DeleteAFile(file);
    } catch (const file_exception&) {
        // Without it the next run may take the audio for forgotten, should this one crash.
    }
}

}  // namespace vtb::afs
