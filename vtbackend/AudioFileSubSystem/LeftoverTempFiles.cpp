#include "vtbackend/AudioFileSubSystem/LeftoverTempFiles.h"

#include "vtbackend/AudioFileSubSystem/AudioFileSystem.h"
#include "vtbackend/core/FileUtils.h"
#include "vtbackend/core/PathUtils.h"
#include "vtbackend/layers/vidavad/FileSupport.h"

#include <algorithm>
#include <set>
#include <vector>

namespace vtb::afs {

using vidavad::UTF16String;
using namespace vidavad::filesupport;

namespace {

constexpr char16_t kNoteExtension[] = u".recovery";

/// The folder that a note tells of; empty when it cannot be read.
UTF16String ReadNote(const File& inNote) {
    try {
        IPlatformByteStream stream(inNote);
        vidavad::UTF8String path(static_cast<std::size_t>(std::min<std::int64_t>(stream.Length(), 65536)), '\0');
        stream.ReadBlock(path.data(), path.size());
        return FromNativePath(path);
    } catch (const file_exception&) {
        return {};
    }
}

std::vector<File> FindFiles(const UTF16String& inFolder, const UTF16String& inPrefix) {
    try {
        std::vector<File> files = Dir(inFolder).GetFiles();
        std::erase_if(files, [&](const File& inFile) { return !inFile.GetName().starts_with(inPrefix); });
        return files;
    } catch (const file_exception&) {
        return {};
    }
}

/// Where locks don't work every file seems free, also one that we just opened: nobody can tell then.
bool IsHeldByNobody(const File& inFile) {
    if (!inFile.IsFreeToWrite()) return false;
    try {
        const IPlatformByteStream own(inFile);
        return !inFile.IsFreeToWrite();
    } catch (const file_exception&) {
        return false;
    }
}

}  // namespace

void DeleteLeftoverTempFiles(const UTF16String& inFolder, const UTF16String& inPrefix) {
    if (pathutils::IsNetworkDrive(Dir(inFolder))) return;  // other machines may hold files there
    const std::vector<File> files = FindFiles(inFolder, inPrefix);
    std::set<UTF16String> wanted;
    for (const File& note : files) {
        if (note.GetExtension() != kNoteExtension) continue;
        const UTF16String recoveryFolder = ReadNote(note);
        if (!AudioFileSystem::DoesFolderHaveValidRecoveryData(recoveryFolder)) continue;
        std::vector<UTF16String> named;
        AudioFileSystem::GetReferencedRecoveryFiles(recoveryFolder, named);
        wanted.insert(named.begin(), named.end());
        wanted.insert(note.FullPath());
    }
    for (const File& file : files)
        if (!wanted.contains(file.FullPath()) && IsHeldByNobody(file)) fileutils::DeleteAFile(file);
}

void NoteRecoveryFolder(const UTF16String& inFolder, const UTF16String& inPrefix, const UTF16String& inRecoveryFolder) {
    for (const File& note : FindFiles(inFolder, inPrefix))
        if (note.GetExtension() == kNoteExtension && ReadNote(note) == inRecoveryFolder) return;
    try {
        const vidavad::UTF8String path = ToNativePath(inRecoveryFolder);
        SafeSave save(
            File(Dir(inFolder), inPrefix + vidavad::utility::Guid::CreateUnique().AsString() + kNoteExtension));
        File(save.GetTempFile()).Create();
        OPlatformByteStream stream(save.GetTempFile());
        stream.WriteBlock(path.data(), path.size());
        stream.Close();
        save.Commit();
    } catch (const file_exception&) {
        // Without it the next run may take the audio for forgotten, should this one crash.
    }
}

}  // namespace vtb::afs
