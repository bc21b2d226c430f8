/*
 * Keeps track of plug-ins in three places: records of what each can do, paths of the modules by
 * title, and the plug-ins now loaded. FindPlugIns fills them at start-up, taking cached records
 * where it can; FindOrLoad later turns an id into a record, its title into a path and the path
 * into a loaded plug-in. A module that is readable but fails loses record and path, while one that
 * can't be read keeps them and is tried again.
 */
#include "vtbackend/FerroHost/FerroHostImpl.h"

#include "vtbackend/layers/vidavad/Debug.h"
#include "vtbackend/layers/vidavad/LibraryFiles.h"
#include "vtbackend/layers/vtm/ImporterHost.h"

#include <set>

using namespace vidavad;
using utility::Guid;

namespace vtb {

namespace {

/// The code's characters from the highest byte on, up to the first zero.
UTF16String FourCharacters(std::uint32_t inCode) {
    // For example, 0x41424300 gives ABC: the bytes 0x41, 0x42 and 0x43 are added and the zero ends
    // the loop. A zero in the highest byte gives an empty text.
    UTF16String text;
    for (int shift = 24; shift >= 0 && (inCode >> shift & 0xFF) != 0; shift -= 8)
        text += static_cast<char16_t>(inCode >> shift & 0xFF);
    return text;
}

/// The program's modules come first, and hide those of the library that have their titles.
std::vector<filesupport::File> ListModules() {
    std::vector<filesupport::File> modules;
    std::set<UTF16String> titles;
    for (const filesupport::Dir& plugIns : filesupport::commondirs::PluginsDirs()) {
        const filesupport::Dir folder(plugIns, kModuleFolder);
        if (!folder.Exists()) continue;
        for (const filesupport::File& file : folder.GetFiles())
            if (file.GetExtension() == FerroHost::GetFerroPlugInExtension() && titles.insert(file.GetTitle()).second)
                modules.push_back(file);
    }
    return modules;
}

/// Not while the program has no descriptors left, or the disk of the plug-ins is away.
bool CanBeRead(const UTF16String& inPath) {
    // Only file exceptions count as unreadable; others pass through to the caller.
    try {
        filesupport::IPlatformByteStream(filesupport::File(inPath)).Close();
        return true;
    } catch (const filesupport::file_exception&) {
        return false;
    }
}

FerroInfo DescribeImporterHost() {
    FerroInfo info;
    info.id = FerroHost::GetNativeHandlerID(FerroHost::kNativePlugin_ImporterHost);
    info.name = info.fileTitle = u"ImporterHost";
    for (const vtm::ImportFormat& format : vtm::ImporterHostWrapper::Instance().GetImportFormats())
        info.importFileTypes.push_back({FourCharacters(format.code), format.title, format.extensions, format.text});
    return info;
}

}  // namespace

bool FerroHost::Impl::FindPlugIns(const std::vector<FerroInfo>& inCachedInfo,
                                  const boost::function<void(const UTF16String&)>& inProgress) {
    static debug::TraceSite skipTrace("VtLog.Plug-in", 6);
    // Has to come before the loop, which loads modules anew and would otherwise add them to
    // mPlugIns a second time.
    UnloadAll();
    mModuleFiles.clear();
    bool hasLoaded = false;
    for (const filesupport::File& file : ListModules()) {
        const UTF16String title = file.GetTitle();
        const auto cached = std::find_if(inCachedInfo.begin(), inCachedInfo.end(), [&](const FerroInfo& i) {
            return i.fileTitle == title && i.modificationTime == FerroPlugin::GetModificationTime(file.FullPath());
        });
        const bool isCached = cached != inCachedInfo.end();
        if (!isCached && inProgress) inProgress(title);
        mModuleFiles[title] = file.FullPath();  // not before: who hears of it may ask what there is
        if (!isCached) {
            hasLoaded |= LoadModule(title, file.FullPath()) != nullptr;
            continue;
        }
        if (skipTrace.Enabled()) skipTrace.Write("Skipping FERRO plug-in: " + utility::UTF16to8(title));
        PutInfo(*cached);
    }

    const FerroInfo importerHost = DescribeImporterHost();
    // The record is built afresh on each run, so the one from an earlier run goes first.
    std::erase_if(mInfo, [&](const FerroInfo& i) { return i.id == importerHost.id; });
    mInfo.push_back(importerHost);
    return hasLoaded;
}

// Records are matched by title, not by id. A new one is appended and the importer host then moved
// behind it: A, ImporterHost becomes A, ImporterHost, B and then A, B, ImporterHost, with the
// plug-ins' order kept.
void FerroHost::Impl::PutInfo(const FerroInfo& inInfo) {
    const auto old =
        std::find_if(mInfo.begin(), mInfo.end(), [&](const FerroInfo& i) { return i.fileTitle == inInfo.fileTitle; });
    if (old != mInfo.end())
        *old = inInfo;
    else
        mInfo.push_back(inInfo);
    const Guid importerHost = FerroHost::GetNativeHandlerID(FerroHost::kNativePlugin_ImporterHost);
    std::stable_partition(mInfo.begin(), mInfo.end(), [&](const FerroInfo& i) { return i.id != importerHost; });
}

// The list is emptied under the lock, but Shutdown runs after its release, so threads that need
// the lock don't wait for it. One that asks for a plug-in meanwhile finds none loaded and loads it
// again.
void FerroHost::Impl::UnloadAll() {
    std::list<PlugIn> plugIns;
    {
        threads::RecursiveMutex::ScLocker lock(mLock, "vtb::FerroHost::Impl::UnloadAll");
        plugIns.swap(mPlugIns);
    }
    for (const PlugIn& plugIn : plugIns) plugIn->Shutdown();
}

FerroHost::Impl::PlugIn FerroHost::Impl::LoadModule(const UTF16String& inTitle, const UTF16String& inPath) {
    static debug::TraceSite loadTrace("VtLog.Plug-in", 6), loadedTrace("VtLog.Plug-in", 6);
    static debug::TraceSite refusedTrace("VtLog.Plug-in", 5);
    if (loadTrace.Enabled()) loadTrace.Write("Loading FERRO plug-in: " + utility::UTF16to8(inTitle));

    // Callers such as FindOrLoad already hold this lock, so it must be a recursive one.
    threads::RecursiveMutex::ScLocker lock(mLock, "vtb::FerroHost::Impl::LoadModule");
    UTF8String reason;
    const PlugIn plugIn = FerroPlugin::Load(inPath, &reason);
    if (!plugIn) {
        if (refusedTrace.Enabled())
            refusedTrace.Write("Unable to use FERRO plug-in: " + utility::UTF16to8(inTitle) + " (" + reason + ")");
        if (!CanBeRead(inPath)) return {};  // it has not failed, and may work the next time
        std::erase_if(mInfo, [&](const FerroInfo& i) { return i.fileTitle == inTitle; });
        // Either argument may refer into the tables: inPath can be the very entry erased here, so
        // it must not be read after this line.
        mModuleFiles.erase(inTitle);
        return {};
    }
    mPlugIns.push_back(plugIn);
    PutInfo(plugIn->GetInfo());
    if (loadedTrace.Enabled())
        loadedTrace.Write(utility::UTF16to8(plugIn->GetInfo().name) + ". ID: " + plugIn->GetInfo().id.AsUTF8String());
    return plugIn;
}

FerroHost::Impl::PlugIn FerroHost::Impl::FindOrLoad(const Guid& inID) {
    static debug::TraceSite unknownTrace("FerroHost", 5), missingTrace("FerroHost", 5);
    threads::RecursiveMutex::ScLocker lock(mLock, "vtb::FerroHost::Impl::FindOrLoad");
    // Of several loaded plug-ins with the same id, the one loaded first is taken.
    for (const PlugIn& plugIn : mPlugIns)
        if (plugIn->GetInfo().id == inID) return plugIn;

    UTF16String title, name;  // copies: loading replaces the record
    const bool isKnown = WithInfo(inID, [&](const FerroInfo& inInfo) {
        title = inInfo.fileTitle;
        name = inInfo.name;
        return true;
    });
    if (!isKnown) {
        if (unknownTrace.Enabled()) unknownTrace.Write("Unable to find module: (" + inID.AsUTF8String() + ")");
        return {};
    }
    const auto module = mModuleFiles.find(title);
    // The importer host ends here: it has a record, but FindPlugIns stores no path for it.
    if (module == mModuleFiles.end()) {
        if (missingTrace.Enabled())
            missingTrace.Write("Unable to find module: " + utility::UTF16to8(name) + " (" + inID.AsUTF8String() + ")");
        return {};
    }
    const PlugIn plugIn = LoadModule(title, module->second);
    if (plugIn) mPluginLoaded(Guid());
    return plugIn;
}

// Tries the modules that have a path but no record, which are those that could not be read before.
// They are copied first, because LoadModule erases failed ones from mModuleFiles. Takes no lock
// itself, so the caller must hold it, and raises the signal once for all.
void FerroHost::Impl::LoadLateModules() {
    std::map<UTF16String, UTF16String> late;
    for (const auto& module : mModuleFiles)
        if (std::ranges::find(mInfo, module.first, &FerroInfo::fileTitle) == mInfo.end()) late.insert(module);
    bool hasLoaded = false;
    for (const auto& [title, path] : late) hasLoaded |= CanBeRead(path) && LoadModule(title, path);
    if (hasLoaded) mPluginLoaded(Guid());
}

void FerroHost::Impl::GetPlugInInfo(std::vector<FerroInfo>& outInfo) {
    threads::RecursiveMutex::ScLocker lock(mLock, "vtb::FerroHost::Impl::GetPlugInInfo");
    LoadLateModules();
    outInfo = mInfo;
}

// True after FindPlugIns even when there are no plug-ins, as the importer host's record is added
// in any case.
bool FerroHost::Impl::HasInfo() const {
    threads::RecursiveMutex::ScLocker lock(mLock, "vtb::FerroHost::Impl::HasInfo");
    return !mInfo.empty();
}

}  // namespace vtb
