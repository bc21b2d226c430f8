/// Paths, folders and volumes. Nothing here throws on trouble with files: the answer is false, or no free bytes.
#pragma once

#include "vtbackend/layers/vidavad/FileSupport.h"

#include <cstdint>

namespace vtb::pathutils {

// One separator at the end at most is added or removed; an empty path stays empty.
vidavad::UTF16String AddTrailingSlashIfNeeded(const vidavad::UTF16String& inPath);
vidavad::UTF16String RemoveTrailingSlash(const vidavad::UTF16String& inPath);

/// True also when it exists already.
bool CreateADirectory(vidavad::filesupport::Dir inFolder, bool inWithParents);
/// Only an empty one.
bool DeleteADirectory(vidavad::filesupport::Dir inFolder);
/// False for a path that doesn't start at the root.
bool IsDirectory(const vidavad::UTF16String& inPath);
/// Writes a byte to find out.
bool IsDirectoryWritable(const vidavad::UTF16String& inPath);

std::uint64_t GetFreeSpaceFromPath(const vidavad::UTF16String& inPath);
bool CanHaveLongFiles(const vidavad::UTF16String& inPath);  // of 4 GiB and more
/// The volume's mount point with a separator at its end; empty for an empty path and when nobody knows.
vidavad::UTF16String GetRootPath(const vidavad::UTF16String& inPath);
bool IsNetworkDrive(const vidavad::filesupport::Dir& inFolder);

}  // namespace vtb::pathutils
