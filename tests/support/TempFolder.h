/// A fresh folder for one test, removed with all its contents at the end.
#pragma once

#include <filesystem>
#include <string>

namespace test {

class TempFolder {
public:
    TempFolder();
    ~TempFolder();
    TempFolder(const TempFolder&) = delete;
    TempFolder& operator=(const TempFolder&) = delete;

    const std::filesystem::path& Path() const { return mPath; }
    /// Full path of a name in the folder, as the engine's calls take it.
    std::u16string operator/(const std::string& inName) const { return (mPath / inName).u16string(); }

private:
    std::filesystem::path mPath;
};

}  // namespace test
