// Volumes, and free names.
#include "vtbackend/layers/vidavad/FileNames.h"
#include "vtbackend/layers/vidavad/FileSupport.Internal.h"
#include "vtbackend/layers/vidavad/ProcessWide.h"
#include "vtbackend/layers/vidavad/Text.h"

#include <linux/magic.h>
#include <sys/statfs.h>
#include <cerrno>
#include <cstdlib>
#include <memory>

namespace vidavad::utility {

using namespace filesupport;

namespace {

struct VolumeQuery : Replaceable<std::function<FileUtils::Volume(const UTF16String&)>> {};

/// The path without links, or that of the nearest folder above it that exists: a file still to be written lies there.
UTF8String NearestExistingPath(const UTF16String& inPath) {
    if (inPath.empty()) Fail("cannot find the volume of", inPath, ENOENT);
    for (auto path = inPath;; path = ParentPath(path)) {
        const auto systemPath = path.empty() ? UTF8String(".") : SystemPath("cannot find the volume of", path);
        const std::unique_ptr<char, void (*)(void*)> resolved(::realpath(systemPath.c_str(), nullptr), std::free);
        if (resolved) return resolved.get();
        if ((errno != ENOENT && errno != ENOTDIR) || path.empty()) Fail("cannot find the volume of", inPath, errno);
    }
}

UTF16String MountPoint(const UTF8String& inResolvedPath) {
    auto path = FromNativePath(inResolvedPath);
    const auto device = StatusOf("cannot find the volume of", path).st_dev;
    for (auto parent = ParentPath(path); parent != path; parent = ParentPath(path)) {
        if (StatusOf("cannot find the volume of", parent).st_dev != device) break;
        path = parent;
    }
    return Join(path, {});
}

bool IsRemoteFileSystem(const struct statfs& inSystem) {
    constexpr std::uint32_t kCifs = 0xFF534D42, kSmb2 = 0xFE534D42, kCeph = 0x00C36400;
    switch (static_cast<std::uint32_t>(inSystem.f_type)) {
        case NFS_SUPER_MAGIC:
        case SMB_SUPER_MAGIC:
        case kCifs:
        case kSmb2:
        case kCeph:
        case CODA_SUPER_MAGIC:
        case AFS_SUPER_MAGIC:
        case NCP_SUPER_MAGIC:
        case V9FS_MAGIC:
            return true;
        default:
            return false;
    }
}

}  // namespace

UTF16String FileUtils::UniqueFileName(const UTF16String& inPath) {
    const File file(inPath);
    const auto makePath = [&](const UTF16String& inCounter) {
        const auto name = MakeFileName(file.GetTitle(), inCounter, file.GetExtension());
        return name == file.GetName() ? inPath : File(file.Parent(), name).FullPath();
    };
    auto path = makePath({});
    for (std::uint32_t number = 2; File(path).Exists() || Dir(path).Exists(); ++number)
        path = makePath(u" " + AsciiToUTF16(std::to_string(number)));
    return path;
}

std::uint64_t FileUtils::GetVolumeFreeSpace(const UTF16String& inPath) {
    return GetVolume(inPath).free;
}

std::uint64_t FileUtils::GetVolumeSize(const UTF16String& inPath) {
    return GetVolume(inPath).size;
}

FileUtils::Volume FileUtils::GetVolume(const UTF16String& inPath) {
    constexpr std::uint64_t kHuge = std::uint64_t{1} << 40;
    const auto query = TheOne<VolumeQuery>().Get();
    Volume volume = query ? query(inPath) : GetRealVolume(inPath);
    if (volume.size == 0) volume.size = volume.free = kHuge;
    return volume;
}

FileUtils::Volume FileUtils::GetRealVolume(const UTF16String& inPath) {
    const auto path = NearestExistingPath(inPath);
    struct statfs system {};
    if (::statfs(path.c_str(), &system) != 0) Fail("cannot measure the volume of", inPath, errno);
    const auto unit = static_cast<std::uint64_t>(system.f_frsize);
    return {MountPoint(path), system.f_blocks * unit, system.f_bavail * unit, IsRemoteFileSystem(system),
            system.f_type != MSDOS_SUPER_MAGIC};
}

void FileUtils::SetVolumeQuery(std::function<Volume(const UTF16String&)> inQuery) {
    TheOne<VolumeQuery>().Set(std::move(inQuery));
}

}  // namespace vidavad::utility
