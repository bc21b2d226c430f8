/// The plug-ins that the host knows.
#pragma once

#include "vtbackend/FerroHost/FerroHost.h"
#include "vtbackend/FerroHost/FerroPlugin.h"
#include "vtbackend/layers/vidavad/CallEach.h"
#include "vtbackend/layers/vidavad/Locks.h"

#include <algorithm>
#include <list>
#include <map>

namespace vtb {

inline constexpr const char16_t* kModuleFolder = u"Ferro";  // in a folder for plug-ins

/// The registry of plug-ins. A module is loaded under the lock, which is recursive: what hears of it may call the host.
class FerroHost::Impl {
public:
    using PlugIn = boost::intrusive_ptr<FerroPlugin>;

    /// True when modules were loaded, not only found.
    bool FindPlugIns(const std::vector<FerroInfo>& inCachedInfo,
                     const boost::function<void(const vidavad::UTF16String&)>& inProgress);
    void UnloadAll();
    PlugIn FindOrLoad(const vidavad::utility::Guid& inID);
    void GetPlugInInfo(std::vector<FerroInfo>& outInfo);

    bool HasInfo() const;

    /// Calls inFunction with the record of this id, which may be used until it returns. False without a record.
    template <class Function>
    bool WithInfo(const vidavad::utility::Guid& inID, Function inFunction) {
        vidavad::threads::RecursiveMutex::ScLocker lock(mLock, "vtb::FerroHost::Impl::WithInfo");
        LoadLateModules();
        const auto info = std::find_if(mInfo.begin(), mInfo.end(), [&](const auto& i) { return i.id == inID; });
        return info != mInfo.end() && inFunction(*info);
    }

    mutable vidavad::threads::RecursiveMutex mLock;  // guards everything but the signal; FindPlugIns runs alone
    boost::function<void*()> mModalDialogParentGetter;
    boost::function<bool(const vidavad::UTF8String&)> mCallback;
    boost::signals2::signal<void(const vidavad::utility::Guid&), vidavad::utility::CallEach> mPluginLoaded;

private:
    PlugIn LoadModule(const vidavad::UTF16String& inTitle, const vidavad::UTF16String& inPath);
    /// Those that could not be read when they were found.
    void LoadLateModules();
    void PutInfo(const FerroInfo& inInfo);

    std::list<PlugIn> mPlugIns;
    std::vector<FerroInfo> mInfo;  // one for each plug-in, loaded or only known
    /// Title and path. One that fails is not tried again before the next Initialize.
    std::map<vidavad::UTF16String, vidavad::UTF16String> mModuleFiles;
};

}  // namespace vtb
