/*
 * Wraps file operations so that a file error becomes false, and finds names that are still free.
 * Both ways to a unique name go through FindFreeName and differ in the paths they avoid: a set
 * from the caller, or the names one creator has handed out.
 */
#include "vtbackend/core/FileUtils.h"

#include "vtbackend/layers/vidavad/Config.h"
#include "vtbackend/layers/vidavad/FileNames.h"

#include <wctype.h>
#include <clocale>

namespace vtb::fileutils {

using vidavad::UTF16String;
using vidavad::filesupport::Dir;
using vidavad::filesupport::File;
using vidavad::filesupport::file_exception;

namespace {

// Other exceptions than file_exception pass through to the caller.
template <class Action>
bool Succeeds(const Action& inAction) {
    try {
        inAction();
        return true;
    } catch (const file_exception&) {
        return false;
    }
}

/// What stands behind the title of a copy: " Copy", then " Copy(1)" and so on.
UTF16String CopySuffix(unsigned inCounter) {
    // Looked up at the first call and kept for the life of the process.
    static const UTF16String kCopy = vidavad::config::Localizer::Get("$$$/vtb/FileUtils/Copy=Copy");
    static const UTF16String kCountedCopy = vidavad::config::Localizer::Get("$$$/vtb/FileUtils/CountedCopy=Copy(@0)");
    if (inCounter == 0) return u" " + kCopy;
    return u" " +
           vidavad::utility::ReplaceInString(kCountedCopy, vidavad::utility::AsciiToUTF16(std::to_string(inCounter)));
}

// A folder of the same name blocks a file as well.
bool IsTaken(const File& inFile) {
    return inFile.Exists() || Dir(inFile.FullPath()).Exists();
}

template <class IsAvoided>
bool FindFreeName(const File& inFile, File& outFile, bool inTestExistence, const IsAvoided& inIsAvoided) {
    return Succeeds([&] {
        const auto name = vidavad::filesupport::MakeFileName(inFile.GetTitle(), {}, inFile.GetExtension());
        File candidate = name == inFile.GetName() ? inFile : File(inFile.Parent(), name);
        // Each candidate is built from the original title, so suffixes don't pile up: when a.wav
        // is taken, "a Copy.wav" follows, then "a Copy(1).wav".
        for (unsigned counter = 0; (inTestExistence && IsTaken(candidate)) || inIsAvoided(candidate.FullPath());
             ++counter)
            candidate = File(inFile.Parent(), vidavad::filesupport::MakeFileName(inFile.GetTitle(), CopySuffix(counter),
                                                                                 inFile.GetExtension()));
        // Reached only when a name was found; after a file error outFile is unchanged.
        outFile = candidate;
    });
}

/// In every script, as drives compare names that don't tell capital letters from small ones.
UTF16String ToLowerCase(UTF16String inText) {
    // Named explicitly, so the result doesn't depend on the locale of the process. If it can't be
    // made, the text stays as it is and names are compared exactly.
    static const locale_t sLocale = ::newlocale(LC_CTYPE_MASK, "C.UTF-8", nullptr);
    for (char16_t& unit : inText)
        if (sLocale) unit = static_cast<char16_t>(::towlower_l(unit, sLocale));
    return inText;
}

}  // namespace

bool CreateAFile(File inFile) {
    return Succeeds([&] { inFile.Create(); });
}

bool DeleteAFile(File inFile) {
    return Succeeds([&] { inFile.Delete(); });
}

bool RenameFile(File inFile, const UTF16String& inNewName) {
    return Succeeds([&] { inFile.Rename(inNewName); });
}

bool IsFileReadOnlyOrLocked(File inFile) {
    // A missing file gives false, not true.
    return inFile.Exists() && !inFile.IsFreeToWrite();
}

bool IsFileWavWithoutPkf(const UTF16String& inPath) {
    const File file(inPath);
    return file.GetExtension() == u".wav" && !File(file.Parent(), file.GetTitle() + u".pkf").Exists();
}

bool EnsureFilenameIsUnique(const File& inFile, File& outFile) {
    return EnsureFilenameIsUnique(inFile, outFile, {}, true);
}

bool EnsureFilenameIsUnique(const File& inFile, File& outFile, const std::set<UTF16String>& inPathsToAvoid,
                            bool inTestExistence) {
    // Paths are compared as they are written here, unlike in GetUnique, which ignores case.
    return FindFreeName(inFile, outFile, inTestExistence,
                        [&](const UTF16String& inPath) { return inPathsToAvoid.contains(inPath); });
}

bool UniqueFileCreator::GetUnique(File& ioFile, bool inTestExistence) {
    const auto isHandedOut = [&](const UTF16String& inPath) { return mHandedOut.contains(ToLowerCase(inPath)); };
    if (!FindFreeName(File(ioFile), ioFile, inTestExistence, isHandedOut)) return false;
    // Remembered although the file may not exist yet. Without the existence test, "Take.wav" and
    // then "take.wav" give "Take.wav" and "take Copy.wav".
    mHandedOut.insert(ToLowerCase(ioFile.FullPath()));
    return true;
}

}  // namespace vtb::fileutils
