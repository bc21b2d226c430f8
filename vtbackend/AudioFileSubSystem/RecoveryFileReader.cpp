#include "vtbackend/AudioFileSubSystem/RecoveryFileReader.h"

#include "vtbackend/AudioFileSubSystem/RecoveryFileWriter.h"
#include "vtbackend/layers/vidavad/LowerCase.h"

namespace vtb::afs {

RecoveryFileReader::RecoveryFileReader(const vidavad::filesupport::File& inFile) {
    vidavad::UTF8String token;
    std::uint32_t version = 0;  // earlier ones didn't tell
    const bool isValid = vidavad::proplist::utils::LoadPropList(inFile, mRoot) &&
                         mRoot.GetValue("RecoveryFileToken", token) && token == kRecoveryFileToken &&
                         mRoot.GetValue("Type", mTypeIdentifier) && mRoot.GetSubList("Data");
    mRoot.GetValue("Version", version);
    if (isValid && version <= kRecoveryFileVersion) return;
    mRoot.Clear();
    mTypeIdentifier.clear();
}

bool RecoveryFileReader::IsRecoveryFile(const vidavad::filesupport::File& inFile) {
    using vidavad::utility::ToLowerCase;
    return ToLowerCase(inFile.GetName()).starts_with(ToLowerCase(RecoveryFileWriter::GetTempFileTitle())) &&
           ToLowerCase(inFile.GetExtension()) == u".xml";
}

}  // namespace vtb::afs
