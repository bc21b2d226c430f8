#include "vtbackend/AudioFileSubSystem/FileMark.h"

#include "vtbackend/layers/vidavad/FileSupport.h"

#include <fcntl.h>
#include <sys/stat.h>

namespace vtb::afs {

namespace {

std::int64_t ToNanoseconds(const statx_timestamp& inTime) {
    constexpr std::uint64_t kSecond = 1'000'000'000;
    return static_cast<std::int64_t>(static_cast<std::uint64_t>(inTime.tv_sec) * kSecond + inTime.tv_nsec);
}

}  // namespace

FileMark FileMark::Of(const vidavad::UTF16String& inPath) {
    struct statx status {};
    const std::string path = vidavad::filesupport::ToNativePath(inPath);
    if (::statx(AT_FDCWD, path.c_str(), 0, STATX_BASIC_STATS | STATX_BTIME, &status) != 0) return {};
    const bool tellsOrigin = (status.stx_mask & STATX_BTIME) != 0;
    return {tellsOrigin ? ToNanoseconds(status.stx_btime) : static_cast<std::int64_t>(status.stx_ino),
            ToNanoseconds(status.stx_mtime), static_cast<std::int64_t>(status.stx_size)};
}

}  // namespace vtb::afs
