#include "support/TempFolder.h"

#include <cstdlib>
#include <stdexcept>

namespace test {

TempFolder::TempFolder() {
    std::string name = (std::filesystem::temp_directory_path() / "vt-test-XXXXXX").string();
    if (!::mkdtemp(name.data())) throw std::runtime_error("cannot make " + name);
    mPath = name;
}

TempFolder::~TempFolder() {
    std::error_code ignored;
    std::filesystem::remove_all(mPath, ignored);
}

}  // namespace test
