/// File operations that answer with their result, and free names for copies. A file_exception becomes false; every
/// other exception passes.
#pragma once

#include "vtbackend/layers/vidavad/FileSupport.h"

#include <set>

namespace vtb::fileutils {

bool CreateAFile(vidavad::filesupport::File inFile);
bool DeleteAFile(vidavad::filesupport::File inFile);
/// Within its folder; false when the new name is taken.
bool RenameFile(vidavad::filesupport::File inFile, const vidavad::UTF16String& inNewName);
/// False for a missing file.
bool IsFileReadOnlyOrLocked(vidavad::filesupport::File inFile);
/// ".wav" in small letters only.
bool IsFileWavWithoutPkf(const vidavad::UTF16String& inPath);

/// "Take.wav", "Take Copy.wav", "Take Copy(1).wav" and so on: the first one that is free. False, with outFile as it
/// was, when the search fails.
bool EnsureFilenameIsUnique(const vidavad::filesupport::File& inFile, vidavad::filesupport::File& outFile);
/// Free means not among the full paths to avoid and, with inTestExistence, not on disk.
bool EnsureFilenameIsUnique(const vidavad::filesupport::File& inFile, vidavad::filesupport::File& outFile,
                            const std::set<vidavad::UTF16String>& inPathsToAvoid, bool inTestExistence);

/// Hands out each name once, whether or not its file has been made. Belongs to one operation at a time.
class UniqueFileCreator {
public:
    UniqueFileCreator() = default;
    UniqueFileCreator(const UniqueFileCreator&) = default;
    UniqueFileCreator& operator=(const UniqueFileCreator&) = default;
    virtual ~UniqueFileCreator() = default;

    bool GetUnique(vidavad::filesupport::File& ioFile, bool inTestExistence);
    void Reset() { mHandedOut.clear(); }

private:
    /// Full paths in small letters: many drives don't tell "Kick" from "kick".
    std::set<vidavad::UTF16String> mHandedOut;
};

}  // namespace vtb::fileutils
