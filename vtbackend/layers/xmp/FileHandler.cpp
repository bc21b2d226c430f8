#include "vtbackend/layers/xmp/FileHandler.h"

#include "vtbackend/layers/vidavad/FileNames.h"

#include <algorithm>
#include <array>
#include <filesystem>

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

}  // namespace

std::unique_lock<std::mutex> LockFile(const File& inFile) {
    static std::array<std::mutex, 64> sLocks;
    std::error_code error;
    const std::filesystem::path path =
        std::filesystem::weakly_canonical(vidavad::filesupport::ToNativePath(inFile.FullPath()), error);
    return std::unique_lock(sLocks[std::filesystem::hash_value(path) % sLocks.size()]);
}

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
