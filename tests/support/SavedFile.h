/// A file that is saved and read at once, with plain arrays of all that it may hold: a save that is under way, or was
/// when the process ended, has replaced it or not.
#pragma once

#include "support/Takes.h"

#include <filesystem>
#include <functional>
#include <memory>
#include <string>
#include <vector>

namespace test {

constexpr float k16BitError = 2.0f / 32768;  // with dither

class SavedFile {
public:
    struct Version {
        std::filesystem::path folder;
        Channels audio;
        std::string labels;
        bool isWritten;
    };
    using VersionPtr = std::shared_ptr<Version>;
    struct Save {
        VersionPtr version;
        std::vector<VersionPtr> replaced;
    };

    /// The arrays are kept beside it, for the next process.
    explicit SavedFile(const std::filesystem::path& inPath);

    /// What audio it holds when somebody begins to read it now, and finds these labels. No channels: it isn't there.
    std::function<bool(const Channels&)> GetCheck(const std::string& inLabels) const;
    Save BeginSave(const Channels& inAudio, const std::string& inLabels);
    void EndSave(const Save& inSave, bool inIsWritten);
    /// Of the title and markers in its packet, whatever it holds besides.
    std::vector<Save> BeginChange(const std::string& inPacket);

    const std::filesystem::path path;
    bool wasTakenAway = false;  // by another program, perhaps from somebody who reads it in place

private:
    const std::filesystem::path mFolder;
    std::vector<VersionPtr> mVersions;
};

}  // namespace test
