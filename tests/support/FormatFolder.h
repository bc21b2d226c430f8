/// A plug-ins folder of its own for one test, with the format plug-ins that the test puts there.
#pragma once

#include "support/FerroScript.h"
#include "support/TempFolder.h"
#include "vtbackend/layers/vidavad/FileSupport.h"

#include <list>
#include <memory>

namespace test {

class FormatFolder {
public:
    /// From now on the plug-ins come from copies there. The project may lie where only its owner can read.
    static void TakeFormatsAlong(const std::filesystem::path& inFolder);

    FormatFolder();
    ~FormatFolder();

    /// A copy of the scripted plug-in as inTitle.ferro. Its script lives as long as this folder, whoever unloads it.
    FerroScript& AddScripted(const std::string& inTitle);
    /// The engine's own plug-in for WAVE files.
    void AddWave();
    void AddAu();  // the one among the examples
    std::filesystem::path GetModulePath(const std::string& inTitle) const;

private:
    struct Unload {
        void operator()(void* inModule) const;
    };

    const TempFolder mFolder;
    const vidavad::filesupport::Dir mPluginsDirBefore;
    std::list<std::unique_ptr<void, Unload>> mModules;
};

}  // namespace test
