/// While it lives, bare names lie in the folder.
#pragma once

#include <filesystem>

namespace test {

class WorkingFolder {
public:
    explicit WorkingFolder(const std::filesystem::path& inPath) { std::filesystem::current_path(inPath); }
    ~WorkingFolder() { std::filesystem::current_path(mBefore); }
    WorkingFolder(const WorkingFolder&) = delete;
    WorkingFolder& operator=(const WorkingFolder&) = delete;

private:
    const std::filesystem::path mBefore = std::filesystem::current_path();
};

}  // namespace test
