/*
 * Tracks which contents a saved file may have when a save can be cut short. BeginSave stores the
 * new version in a folder of its own beside the file, and EndSave removes either the versions it
 * replaces or the new one. If the program ends in between, the folders remain, and the next
 * SavedFile for that path accepts any of them.
 */
#include "support/SavedFile.h"

#include "vtbackend/layers/vidavad/Text.h"

#include <algorithm>
#include <fstream>
#include <iterator>

namespace test {

namespace fs = std::filesystem;

namespace {

constexpr char kAudio[] = "audio", kLabels[] = "labels";

}  // namespace

SavedFile::SavedFile(const fs::path& inPath) : path(inPath), mFolder(inPath.string() + " versions") {
    fs::create_directory(mFolder);
    for (const auto& entry : fs::directory_iterator(mFolder)) {
        if (!fs::exists(entry.path() / kAudio) || !fs::exists(entry.path() / kLabels))
            continue;  // half made or removed
        // Marked as written, since any version found here may be the one in the file; the next
        // successful save then replaces them all.
        Version version{entry.path(), ReadArrays(entry.path() / kAudio), {}, true};
        std::getline(std::ifstream(entry.path() / kLabels), version.labels);
        if (version.labels.empty() && !version.audio.empty()) continue;  // the same
        mVersions.push_back(std::make_shared<Version>(std::move(version)));
    }
}

std::function<bool(const Channels&)> SavedFile::GetCheck(const std::string& inLabels) const {
    // The list is copied, so versions added or dropped later don't change an existing check.
    return [=, versions = mVersions](const Channels& inAudio) {
        return std::any_of(versions.begin(), versions.end(), [&](const VersionPtr& inVersion) {
            return inVersion->labels == inLabels && AreNear(inAudio, inVersion->audio, k16BitError);
        });
    };
}

SavedFile::Save SavedFile::BeginSave(const Channels& inAudio, const std::string& inLabels) {
    const std::string name = vidavad::utility::UTF16to8(vidavad::utility::Guid::CreateUnique().AsString());
    Save save{std::make_shared<Version>(Version{mFolder / name, inAudio, inLabels, false}), {}};
    // Taken before the new version joins the list, and without saves that are still under way.
    std::copy_if(mVersions.begin(), mVersions.end(), std::back_inserter(save.replaced),
                 [](const VersionPtr& inVersion) { return inVersion->isWritten; });
    fs::create_directory(save.version->folder);
    WriteArrays(save.version->folder / kAudio, inAudio);
    std::ofstream(save.version->folder / kLabels) << inLabels;
    mVersions.push_back(save.version);
    return save;
}

// Puts inPacket in place of what precedes the first separator: with "b", the labels "a | x" become
// "b | x".
std::vector<SavedFile::Save> SavedFile::BeginChange(const std::string& inPacket) {
    std::vector<Save> changes;
    // Loops over a copy because BeginSave appends to mVersions.
    for (const VersionPtr& version : std::vector(mVersions))
        if (!version->audio.empty())
            changes.push_back(
                BeginSave(version->audio, inPacket + version->labels.substr(version->labels.find(" | "))));
    return changes;
}

void SavedFile::EndSave(const Save& inSave, bool inIsWritten) {
    inSave.version->isWritten = inIsWritten;
    for (const VersionPtr& version : inIsWritten ? inSave.replaced : std::vector{inSave.version}) {
        fs::remove_all(version->folder);
        std::erase(mVersions, version);
    }
}

}  // namespace test
