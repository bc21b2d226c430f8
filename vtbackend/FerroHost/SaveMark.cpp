#include "vtbackend/FerroHost/SaveMark.h"

#include "vtbackend/AudioFileSubSystem/Drive.h"
#include "vtbackend/layers/vidavad/FileNames.h"
#include "vtbackend/layers/vidavad/ProcessWide.h"

#include <algorithm>
#include <mutex>

namespace vtb {

namespace {

using vidavad::filesupport::File;

struct Marks {
    std::mutex mutex;
    std::list<File> files;
};

std::list<File>::iterator Add(const File& inFile) {
    Marks& marks = vidavad::utility::TheOne<Marks>();
    const std::lock_guard lock(marks.mutex);
    return marks.files.insert(marks.files.end(), inFile);
}

/// Links are followed on one drive only: the other may sleep.
bool IsSame(const File& inLeft, const File& inRight) {
    using namespace vidavad::filesupport;
    const auto findDrive = [](const File& i) { return afs::Drive::FindDevice(ToNativePath(i.FullPath())); };
    return inLeft == inRight ||
           (findDrive(inLeft) == findDrive(inRight) && GetRealPath(inLeft) == GetRealPath(inRight));
}

}  // namespace

SaveMark::SaveMark(const File& inFile) : mEntry(Add(inFile)) {}

SaveMark::~SaveMark() {
    Marks& marks = vidavad::utility::TheOne<Marks>();
    const std::lock_guard lock(marks.mutex);
    marks.files.erase(mEntry);
}

bool SaveMark::IsOn(const File& inFile) {
    std::list<File> files;
    {
        Marks& marks = vidavad::utility::TheOne<Marks>();
        const std::lock_guard lock(marks.mutex);
        files = marks.files;
    }
    return std::ranges::any_of(files, [&](const File& i) { return IsSame(i, inFile); });
}

}  // namespace vtb
