#include "vtbackend/AudioFileSubSystem/RecoveryFileWriter.h"

#include "vtbackend/core/AppConstants.h"
#include "vtbackend/core/FileUtils.h"
#include "vtbackend/core/PathUtils.h"
#include "vtbackend/layers/vidavad/Config.h"
#include "vtbackend/layers/vidavad/FileNames.h"
#include "vtbackend/layers/vidavad/Text.h"

#include <exception>

namespace vtb::afs {

using vidavad::filesupport::File;

const char kRecoveryFileToken[] = "77Token7";

RecoveryFileWriter::RecoveryFileWriter(const vidavad::filesupport::Dir& inFolder,
                                       const vidavad::UTF16String& inTypeIdentifier)
    : mFolder(inFolder), mTypeIdentifier(inTypeIdentifier) {
    InitializeRecoveryData();
}

RecoveryFileWriter::RecoveryFileWriter(const File& inFile, const vidavad::UTF16String& inTypeIdentifier)
    : mPath(inFile.FullPath()), mTypeIdentifier(inTypeIdentifier) {
    InitializeRecoveryData();
}

const vidavad::UTF16String& RecoveryFileWriter::GetTempFileTitle() {
    static const vidavad::UTF16String title =
        vidavad::utility::ReplaceInString(u"~$@0@1TempFile", AppConstants::GetAppName(),
                                          AppConstants::GetMajorVersion(AppConstants::kVersionType_Number));
    return title;
}

void RecoveryFileWriter::InitializeRecoveryData() {
    mRoot.SetValue("RecoveryFileToken", kRecoveryFileToken);
    mRoot.SetValue("Type", mTypeIdentifier);
    mRoot.SetValue("Version", kRecoveryFileVersion);
    mRoot.SetValue("BuildNumber", vidavad::config::GetClientBuildNumber());
    mRoot.NewSubList("Data");
}

vidavad::proplist::PropList* RecoveryFileWriter::GetRecoveryPropList(bool inClear) {
    vidavad::proplist::PropList* data = mRoot.GetSubList("Data");
    if (data && inClear) data->Clear();
    return data;
}

bool RecoveryFileWriter::WriteRecoveryDataToFile() {
    if (!mRoot.GetSubList("Data") || (mPath.empty() && !PickFileName())) return false;
    try {
        vidavad::filesupport::ReplaceFile(
            File::Private(mPath), [this](const File& inNew) { vidavad::proplist::utils::SavePropList(inNew, mRoot); });
        return true;
    } catch (const std::exception&) {  // a long list may find no memory
        return false;
    }
}

bool RecoveryFileWriter::PickFileName() {
    if (!mFolder.Exists()) return false;
    const vidavad::UTF16String path = vidavad::utility::FileUtils::UniqueFileName(
        pathutils::AddTrailingSlashIfNeeded(mFolder.FullPath()) + GetTempFileTitle() + u".xml");
    if (!fileutils::CreateAFile(File::Private(path))) return false;
    mPath = path;
    return true;
}

void RecoveryFileWriter::AllDone() {
    const File file(mPath);
    if (file.Exists()) fileutils::DeleteAFile(file);
    mPath.clear();
}

}  // namespace vtb::afs
