#include "vtbackend/AudioFileSubSystem/RecoveryFileReader.h"

#include "vtbackend/AudioFileSubSystem/RecoveryFileWriter.h"

#include <algorithm>

namespace vtb::afs {

RecoveryFileReader::RecoveryFileReader(const vidavad::filesupport::File& inFile) {
    LoadRecoveryData(inFile);
}

void RecoveryFileReader::LoadRecoveryData(const vidavad::filesupport::File& inFile) {
    vidavad::UTF8String token;
    const bool isValid = vidavad::proplist::utils::LoadPropList(inFile, mRoot) &&
                         mRoot.GetValue("RecoveryFileToken", token) && token == kRecoveryFileToken &&
                         mRoot.GetValue("Type", mTypeIdentifier) && mRoot.GetSubList("Data");
    if (isValid) return;
    mRoot.Clear();
    mTypeIdentifier.clear();
}

const vidavad::proplist::PropList* RecoveryFileReader::GetRecoveryPropList() const {
    return mRoot.GetSubList("Data");
}

bool RecoveryFileReader::IsRecoveryFile(const vidavad::filesupport::File& inFile) {
    const auto fold = [](vidavad::UTF16String inText) {
        std::transform(inText.begin(), inText.end(), inText.begin(),
                       [](char16_t c) { return c >= u'A' && c <= u'Z' ? char16_t(c + (u'a' - u'A')) : c; });
        return inText;
    };
    return fold(inFile.GetName()).starts_with(fold(RecoveryFileWriter::GetTempFileTitle())) &&
           fold(inFile.GetExtension()) == u".xml";
}

}  // namespace vtb::afs
