#pragma once

#include "vtbackend/layers/vidavad/FileSupport.h"
#include "vtbackend/layers/vidavad/PropList.h"

namespace vtb::afs {

/// Reads one recovery property list. It has no data when the file is none or is damaged.
class RecoveryFileReader {
public:
    explicit RecoveryFileReader(const vidavad::filesupport::File& inFile);

    const vidavad::proplist::PropList* GetRecoveryPropList() const { return mRoot.GetSubList("Data"); }  // or null
    const vidavad::UTF16String& GetTypeIdentifier() const { return mTypeIdentifier; }

    /// By its name: a file whose writer was made for a folder.
    static bool IsRecoveryFile(const vidavad::filesupport::File& inFile);

private:
    vidavad::UTF16String mTypeIdentifier;
    vidavad::proplist::PropList mRoot;
};

}  // namespace vtb::afs
