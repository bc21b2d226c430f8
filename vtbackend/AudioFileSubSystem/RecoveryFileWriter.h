#pragma once

#include "vtbackend/layers/vidavad/FileSupport.h"
#include "vtbackend/layers/vidavad/PropList.h"

#include <cstdint>

namespace vtb::afs {

/// The text that marks a property list as a recovery file.
extern const char kRecoveryFileToken[];
/// Grows with each change that earlier versions would take for something else. They read no later one.
constexpr std::uint32_t kRecoveryFileVersion = 1;

/// Writes one recovery property list: the token, a type, the build and the caller's data. Each write replaces the file
/// in one step.
class RecoveryFileWriter {
public:
    /// The name is picked at the first write.
    RecoveryFileWriter(const vidavad::filesupport::Dir& inFolder, const vidavad::UTF16String& inTypeIdentifier);
    RecoveryFileWriter(const vidavad::filesupport::File& inFile, const vidavad::UTF16String& inTypeIdentifier);

    vidavad::proplist::PropList* GetRecoveryPropList(bool inClear);
    bool WriteRecoveryDataToFile();
    void AllDone();  // deletes the file

    /// What the names of the files start with whose writer was made for a folder.
    static const vidavad::UTF16String& GetTempFileTitle();

private:
    void InitializeRecoveryData();
    bool PickFileName();

    vidavad::UTF16String mPath;  // empty until a folder's writer has picked one
    vidavad::filesupport::Dir mFolder;
    vidavad::UTF16String mTypeIdentifier;
    vidavad::proplist::PropList mRoot;
};

}  // namespace vtb::afs
