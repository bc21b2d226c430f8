/*
 * Keeps the real paths of marked files in one process-wide set behind a mutex. A mark adds its
 * entry when made and removes it when destroyed, and IsOn looks the path up.
 */
#include "vtbackend/layers/vidavad/WorkMark.h"

#include "vtbackend/layers/vidavad/FileNames.h"
#include "vtbackend/layers/vidavad/ProcessWide.h"

#include <mutex>

namespace vidavad::filesupport {

namespace {

struct Marks {
    std::mutex mutex;
    // A file may be marked several times; it stays marked until the last entry goes.
    std::multiset<UTF8String> paths;
};

std::multiset<UTF8String>::iterator Add(UTF8String inPath) {
    Marks& marks = utility::TheOne<Marks>();
    const std::lock_guard lock(marks.mutex);
    return marks.paths.insert(std::move(inPath));
}

}  // namespace

WorkMark::WorkMark(const File& inFile) : mEntry(Add(GetRealPath(inFile))) {}

WorkMark::~WorkMark() {
    Marks& marks = utility::TheOne<Marks>();
    const std::lock_guard lock(marks.mutex);
    // Erasing by iterator removes this mark's entry alone; erasing by path would remove its equals
    // too.
    marks.paths.erase(mEntry);
}

bool WorkMark::IsOn(const File& inFile) {
    const UTF8String path = GetRealPath(inFile);
    Marks& marks = utility::TheOne<Marks>();
    const std::lock_guard lock(marks.mutex);
    return marks.paths.contains(path);
}

}  // namespace vidavad::filesupport
