#include "vtbackend/core/PathUtils.h"

#include "vtbackend/layers/vidavad/FileNames.h"

namespace vtb::pathutils {

using vidavad::UTF16String;
using vidavad::utility::FileUtils;
using namespace vidavad::filesupport;

namespace {

/// What inQuestion finds out about the volume, or inElse when the volume doesn't answer.
template <class T, class Question>
T AskVolume(const UTF16String& inPath, T inElse, const Question& inQuestion) {
    try {
        return inQuestion(FileUtils::GetVolume(inPath));
    } catch (const file_exception&) {
        return inElse;
    }
}

}  // namespace

UTF16String AddTrailingSlashIfNeeded(const UTF16String& inPath) {
    return inPath.empty() || inPath.back() == FileUtils::kFilePathSeparator ? inPath
                                                                            : inPath + FileUtils::kFilePathSeparator;
}

UTF16String RemoveTrailingSlash(const UTF16String& inPath) {
    return inPath.ends_with(FileUtils::kFilePathSeparator) ? inPath.substr(0, inPath.size() - 1) : inPath;
}

bool CreateADirectory(Dir inFolder, bool inWithParents) {
    if (inFolder.Exists()) return true;
    const Dir parent = inFolder.Parent();
    if (inWithParents && !parent.FullPath().empty() && !CreateADirectory(parent, true)) return false;
    try {
        inFolder.Create();
        return true;
    } catch (const std::exception&) {
        return inFolder.Exists();  // somebody else may have been faster
    }
}

bool DeleteADirectory(Dir inFolder) {
    try {
        inFolder.Delete();
        return true;
    } catch (const std::exception&) {
        return false;
    }
}

bool IsDirectory(const UTF16String& inPath) {
    return inPath.starts_with(FileUtils::kFilePathSeparator) && Dir(inPath).Exists();
}

bool IsDirectoryWritable(const UTF16String& inPath) {
    return Dir(inPath).Exists() && TryNewFile(Dir(inPath)).error == 0;
}

std::uint64_t GetFreeSpaceFromPath(const UTF16String& inPath) {
    return AskVolume(inPath, std::uint64_t{0}, [](const FileUtils::Volume& inVolume) { return inVolume.free; });
}

bool CanHaveLongFiles(const UTF16String& inPath) {
    return AskVolume(inPath, false, [](const FileUtils::Volume& inVolume) { return inVolume.hasLongFiles; });
}

UTF16String GetRootPath(const UTF16String& inPath) {
    return AskVolume(inPath, UTF16String(), [](const FileUtils::Volume& inVolume) { return inVolume.root; });
}

bool IsNetworkDrive(const Dir& inFolder) {
    return AskVolume(inFolder.FullPath(), false, [](const FileUtils::Volume& inVolume) { return inVolume.isRemote; });
}

}  // namespace vtb::pathutils
