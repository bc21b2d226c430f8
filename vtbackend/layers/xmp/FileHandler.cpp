#include "vtbackend/layers/xmp/FileHandler.h"

#include "vtbackend/layers/vidavad/FileNames.h"

#include <algorithm>
#include <map>

namespace xmp {

using vidavad::filesupport::IPlatformByteStream;
using vidavad::filesupport::OPlatformByteStream;

namespace {

void Copy(IPlatformByteStream& ioSource, OPlatformByteStream& ioTarget, std::int64_t inStart, std::int64_t inEnd) {
    std::vector<char> piece(1 << 20);
    ioSource.CurPos(inStart);
    while (ioSource.CurPos() < inEnd) {
        const auto count = static_cast<std::uint64_t>(std::min(inEnd - ioSource.CurPos(), std::ssize(piece)));
        ioSource.ReadBlock(piece.data(), count);
        ioTarget.WriteBlock(piece.data(), count);
    }
}

std::shared_ptr<std::recursive_mutex> GetMutex(const File& inFile) {
    static std::mutex sLock;
    static std::map<std::string, std::weak_ptr<std::recursive_mutex>> sMutexes;
    const std::string path = vidavad::filesupport::GetRealPath(inFile);
    const std::lock_guard lock(sLock);
    std::erase_if(sMutexes, [](const auto& inEntry) { return inEntry.second.expired(); });
    std::shared_ptr<std::recursive_mutex> mutex = sMutexes[path].lock();
    if (!mutex) sMutexes[path] = mutex = std::make_shared<std::recursive_mutex>();
    return mutex;
}

}  // namespace

FileLock::FileLock(const File& inFile) : mMutex(GetMutex(inFile)), mLock(*mMutex) {}

void ReplaceParts(const File& inFile, const std::vector<Replacement>& inParts) {
    IPlatformByteStream source(inFile);  // open until the end, so that other programs don't replace it meanwhile
    vidavad::filesupport::ReplaceFile(inFile, [&](const File& inNew) {
        OPlatformByteStream target(inNew);
        std::uint64_t position = 0;
        for (const Replacement& part : inParts) {
            Copy(source, target, static_cast<std::int64_t>(position), static_cast<std::int64_t>(part.start));
            target.WriteBlock(part.bytes.data(), part.bytes.size());
            position = part.end;
        }
        Copy(source, target, static_cast<std::int64_t>(position), source.Length());
        target.Close();
    });
}

}  // namespace xmp
