/// The engine's life in an application, over a folder that outlives it: after a crash everything that was stored is
/// there again.
#pragma once

#include "support/TestVolume.h"
#include "vtbackend/start/Initializer.h"

#include <filesystem>

namespace test {

class Studio {
public:
    explicit Studio(const std::filesystem::path& inFolder);
    ~Studio();
    Studio(const Studio&) = delete;
    Studio& operator=(const Studio&) = delete;

protected:
    const std::filesystem::path mFolder;
    TestVolume mVolume;

private:
    vtb::Initializer mServices;
};

}  // namespace test
