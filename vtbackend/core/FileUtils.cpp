#include "vtbackend/core/FileUtils.h"

#include "vtbackend/layers/vidavad/Config.h"
#include "vtbackend/layers/vidavad/FileNames.h"

namespace vtb::fileutils {

using vidavad::UTF16String;
using vidavad::filesupport::Dir;
using vidavad::filesupport::File;
using vidavad::filesupport::file_exception;

namespace {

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
    static const UTF16String kCopy = vidavad::config::Localizer::Get("$$$/vtb/FileUtils/Copy=Copy");
    static const UTF16String kCountedCopy = vidavad::config::Localizer::Get("$$$/vtb/FileUtils/CountedCopy=Copy(@0)");
    if (inCounter == 0) return u" " + kCopy;
    return u" " +
           vidavad::utility::ReplaceInString(kCountedCopy, vidavad::utility::AsciiToUTF16(std::to_string(inCounter)));
}

bool IsTaken(const File& inFile) {
    return inFile.Exists() || Dir(inFile.FullPath()).Exists();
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
    return Succeeds([&] {
        const auto name = vidavad::filesupport::MakeFileName(inFile.GetTitle(), {}, inFile.GetExtension());
        File candidate = name == inFile.GetName() ? inFile : File(inFile.Parent(), name);
        for (unsigned counter = 0;
             (inTestExistence && IsTaken(candidate)) || inPathsToAvoid.contains(candidate.FullPath()); ++counter)
            candidate = File(inFile.Parent(), vidavad::filesupport::MakeFileName(inFile.GetTitle(), CopySuffix(counter),
                                                                                 inFile.GetExtension()));
        outFile = candidate;
    });
}

bool UniqueFileCreator::GetUnique(File& ioFile, bool inTestExistence) {
    if (!EnsureFilenameIsUnique(File(ioFile), ioFile, mHandedOut, inTestExistence)) return false;
    mHandedOut.insert(ioFile.FullPath());
    return true;
}

void UniqueFileCreator::Reset() {
    mHandedOut.clear();
}

}  // namespace vtb::fileutils
