#include "vtbackend/FerroHost/SaveMark.h"

#include "vtbackend/AudioFileSubSystem/Drive.h"
#include "vtbackend/layers/vidavad/FileNames.h"
#include "vtbackend/layers/vidavad/ProcessWide.h"
#include "vtbackend/queues/AsyncOperation.h"

#include <algorithm>
#include <mutex>
#include <vector>

namespace vtb {

namespace {

using vidavad::filesupport::File;

struct Marks {
    std::mutex mutex;
    std::list<SaveMark::Entry> entries;
};

std::list<SaveMark::Entry>::iterator Add(const SaveMark::Entry& inEntry) {
    Marks& marks = vidavad::utility::TheOne<Marks>();
    const std::lock_guard lock(marks.mutex);
    return marks.entries.insert(marks.entries.end(), inEntry);
}

/// Links are followed on one drive only: the other may sleep.
bool IsSame(const File& inLeft, const File& inRight) {
    using namespace vidavad::filesupport;
    const auto findDrive = [](const File& i) { return afs::Drive::FindDevice(ToNativePath(i.FullPath())); };
    return inLeft == inRight ||
           (findDrive(inLeft) == findDrive(inRight) && GetRealPath(inLeft) == GetRealPath(inRight));
}

}  // namespace

SaveMark::SaveMark(const AsyncOperation& inSave, const File& inFile) : mEntry(Add({&inSave, inFile})) {}

SaveMark::~SaveMark() {
    Marks& marks = vidavad::utility::TheOne<Marks>();
    const std::lock_guard lock(marks.mutex);
    marks.entries.erase(mEntry);
}

bool SaveMark::IsOn(const File& inFile) {
    std::vector<File> files;
    {
        Marks& marks = vidavad::utility::TheOne<Marks>();
        const std::lock_guard lock(marks.mutex);
        for (const auto& [save, file] : marks.entries)
            if (save->MayReplaceFiles()) files.push_back(file);
    }
    return std::ranges::any_of(files, [&](const File& i) { return IsSame(i, inFile); });
}

}  // namespace vtb
