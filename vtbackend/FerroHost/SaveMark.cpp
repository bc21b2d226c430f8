#include "vtbackend/FerroHost/SaveMark.h"

#include "vtbackend/AudioFileSubSystem/Drive.h"
#include "vtbackend/layers/vidavad/FileNames.h"
#include "vtbackend/layers/vidavad/ProcessWide.h"
#include "vtbackend/queues/AsyncOperation.h"

#include <algorithm>
#include <mutex>
#include <set>
#include <vector>

namespace vtb {

using namespace vidavad::filesupport;
using vidavad::UTF8String;

struct SaveMark::Entry {
    const AsyncOperation* const save;
    const File file;
    std::once_flag isFound;
    UTF8String realPath;

    const UTF8String& GetPath() {
        std::call_once(isFound, [this] { realPath = GetRealPath(file); });
        return realPath;
    }
};

struct SaveMark::All {
    std::mutex mutex;
    std::set<std::shared_ptr<Entry>> entries;
};

SaveMark::SaveMark(const AsyncOperation& inSave, const File& inFile) : mEntry(new Entry{&inSave, inFile, {}, {}}) {
    All& all = vidavad::utility::TheOne<All>();
    const std::lock_guard lock(all.mutex);
    all.entries.insert(mEntry);
}

SaveMark::~SaveMark() {
    All& all = vidavad::utility::TheOne<All>();
    const std::lock_guard lock(all.mutex);
    all.entries.erase(mEntry);
}

/// Links are followed on one drive only, since another may sleep, and once for each save, since thousands may wait.
bool SaveMark::IsOn(const File& inFile) {
    const auto findDrive = [](const File& i) { return afs::Drive::FindDevice(ToNativePath(i.FullPath())); };
    const std::uint64_t drive = findDrive(inFile);
    std::vector<std::shared_ptr<Entry>> entries;
    {
        All& all = vidavad::utility::TheOne<All>();
        const std::lock_guard lock(all.mutex);
        for (const auto& entry : all.entries) {
            if (!entry->save->MayReplaceFiles()) continue;
            if (entry->file == inFile) return true;
            if (findDrive(entry->file) == drive) entries.push_back(entry);
        }
    }
    if (entries.empty()) return false;
    const UTF8String path = GetRealPath(inFile);
    return std::ranges::any_of(entries, [&](const auto& i) { return i->GetPath() == path; });
}

}  // namespace vtb
