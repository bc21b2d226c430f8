#include "support/SavedFile.h"

#include "vtbackend/layers/vidavad/Text.h"

#include <algorithm>
#include <iterator>

namespace test {

namespace fs = std::filesystem;

SavedFile::SavedFile(const fs::path& inPath) : path(inPath), mFolder(inPath.string() + " versions") {
    fs::create_directory(mFolder);
    for (const auto& entry : fs::directory_iterator(mFolder))
        mVersions.push_back(std::make_shared<Version>(Version{entry.path(), ReadArrays(entry.path()), true}));
}

std::function<bool(const Channels&)> SavedFile::GetCheck() const {
    return [versions = mVersions](const Channels& inAudio) {
        return std::any_of(versions.begin(), versions.end(), [&](const VersionPtr& inVersion) {
            return AreNear(inAudio, inVersion->audio, k16BitError);
        });
    };
}

SavedFile::Save SavedFile::BeginSave(const Channels& inAudio) {
    const std::string name = vidavad::utility::UTF16to8(vidavad::utility::Guid::CreateUnique().AsString());
    Save save{std::make_shared<Version>(Version{mFolder / name, inAudio, false}), {}};
    std::copy_if(mVersions.begin(), mVersions.end(), std::back_inserter(save.replaced),
                 [](const VersionPtr& inVersion) { return inVersion->isWritten; });
    WriteArrays(save.version->arrays, inAudio);
    mVersions.push_back(save.version);
    return save;
}

void SavedFile::EndSave(const Save& inSave, bool inIsWritten) {
    inSave.version->isWritten = inIsWritten;
    for (const VersionPtr& version : inIsWritten ? inSave.replaced : std::vector{inSave.version}) {
        fs::remove(version->arrays);
        std::erase(mVersions, version);
    }
}

}  // namespace test
