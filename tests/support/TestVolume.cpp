/*
 * Answers the questions about volumes that FileUtils passes on: from a State for paths in a test's
 * folder, from the real volume for all others. The first TestVolume puts Query() in place and the
 * last one takes it out. States are shared, so a query under way keeps its own even if the
 * TestVolume goes meanwhile.
 */
#include "support/TestVolume.h"

#include <algorithm>
#include <cerrno>
#include <mutex>
#include <vector>

namespace test {

using vidavad::UTF16String;
using vidavad::utility::FileUtils;

struct TestVolume::State {
    UTF16String root;  // with a separator at its end
    std::uint64_t size;
    std::atomic<std::uint64_t> free;
    std::atomic<bool> isRemote{false}, isMissing{false};
};

namespace {

std::mutex sLock;
std::vector<std::shared_ptr<TestVolume::State>> sVolumes;

std::shared_ptr<TestVolume::State> FindVolume(const UTF16String& inPath) {
    std::lock_guard lock(sLock);
    for (const auto& volume : sVolumes) {
        // The separator lets the folder itself match its root, while its namesakes don't: with
        // root "/a/b/", "/a/b" becomes "/a/b/" and fits, "/a/bc/" doesn't.
        if ((inPath + FileUtils::kFilePathSeparator).starts_with(volume->root)) return volume;
    }
    return nullptr;
}

FileUtils::Volume Query(const UTF16String& inPath) {
    const auto volume = FindVolume(inPath);
    if (!volume) return FileUtils::GetRealVolume(inPath);
    if (volume->isMissing) throw vidavad::filesupport::file_exception("the volume is gone", ENODEV);
    return {volume->root, volume->size, volume->free, volume->isRemote};
}

}  // namespace

TestVolume::TestVolume(const UTF16String& inFolder, std::uint64_t inSize) : mState(std::make_shared<State>()) {
    mState->root = vidavad::filesupport::Dir(inFolder).FullPath() + FileUtils::kFilePathSeparator;
    mState->size = inSize;
    mState->free = inSize;
    std::lock_guard lock(sLock);
    sVolumes.push_back(mState);
    FileUtils::SetVolumeQuery(Query);
}

TestVolume::~TestVolume() {
    std::lock_guard lock(sLock);
    // Compares pointers, so another volume on the same folder would stay.
    std::erase(sVolumes, mState);
    if (sVolumes.empty()) FileUtils::SetVolumeQuery(nullptr);
}

void TestVolume::SetFree(std::uint64_t inBytes) {
    mState->free = inBytes;
}
void TestVolume::SetRemote(bool inRemote) {
    mState->isRemote = inRemote;
}
void TestVolume::SetMissing(bool inMissing) {
    mState->isMissing = inMissing;
}

}  // namespace test
