#include "vtbackend/layers/xmp/FileHandler.h"

#include <algorithm>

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

void ReplaceRange(const File& inFile, std::int64_t inStart, std::int64_t inEnd, const std::string& inBytes) {
    vidavad::filesupport::SafeSave save(inFile);
    File(save.GetTempFile()).Create();
    OPlatformByteStream target(save.GetTempFile());
    IPlatformByteStream source(inFile);
    Copy(source, target, 0, inStart);
    target.WriteBlock(inBytes.data(), inBytes.size());
    Copy(source, target, inEnd, source.Length());
    target.Close();
    source.Close();
    save.Commit();
}

}  // namespace xmp
