/*
 * Gives a test a plug-ins folder of its own and fills it with copies of format modules. The
 * constructor points the common plug-ins directory there and the destructor puts the former one
 * back, so two such folders must end in the reverse order of their beginning. The sources of the
 * copies are shared by the whole process and may be moved once by TakeFormatsAlong.
 */
#include "support/FormatFolder.h"

#include <dlfcn.h>
#include <stdexcept>

using namespace vidavad::filesupport;

namespace test {

namespace {

std::filesystem::path sScripted = VT_SCRIPTED_FORMAT, sWave = VT_WAVE_FORMAT, sAu = VT_AU_FORMAT;

}  // namespace

void FormatFolder::TakeFormatsAlong(const std::filesystem::path& inFolder) {
    // Works on pointers, so that the shared paths themselves change. Each changes only after its
    // copy succeeded; an existing file of that name makes the copy throw.
    for (std::filesystem::path* module : {&sScripted, &sWave, &sAu}) {
        const std::filesystem::path copy = inFolder / module->filename();
        std::filesystem::copy_file(*module, copy);
        *module = copy;
    }
}

FormatFolder::FormatFolder() : mPluginsDirBefore(commondirs::PluginsDir()) {
    std::filesystem::create_directory(mFolder.Path() / "Ferro");
    commondirs::Set(commondirs::kPluginsDir, Dir(mFolder.Path().u16string()));
}

FormatFolder::~FormatFolder() {
    // The members go after this: first the modules are unloaded, then the folder goes.
    commondirs::Set(commondirs::kPluginsDir, mPluginsDirBefore);
}

void FormatFolder::Unload::operator()(void* inModule) const {
    ::dlclose(inModule);
}

std::filesystem::path FormatFolder::GetModulePath(const std::string& inTitle) const {
    return mFolder.Path() / "Ferro" / (inTitle + ".ferro");
}

FerroScript& FormatFolder::AddScripted(const std::string& inTitle) {
    // A copy is a module of its own, with a script of its own.
    const std::filesystem::path path = GetModulePath(inTitle);
    std::filesystem::copy_file(sScripted, path);
    // This handle counts as one more user of the module, so the script stays in memory when the
    // engine closes its own.
    mModules.emplace_back(::dlopen(path.c_str(), RTLD_NOW | RTLD_LOCAL));
    if (!mModules.back()) throw std::runtime_error(::dlerror());
    return *reinterpret_cast<GetFerroScriptFunction>(::dlsym(mModules.back().get(), kGetFerroScriptName))();
}

void FormatFolder::AddWave() {
    std::filesystem::copy_file(sWave, GetModulePath("Wave"));
}

void FormatFolder::AddAu() {
    std::filesystem::copy_file(sAu, GetModulePath("Au"));
}

}  // namespace test
