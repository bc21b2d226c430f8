// Files that are replaced as a whole or not at all.
#include "vtbackend/layers/vidavad/Disk.h"
#include "vtbackend/layers/vidavad/FileNames.h"
#include "vtbackend/layers/vidavad/FileSupport.Internal.h"
#include "vtbackend/layers/vidavad/Text.h"

#include <boost/date_time/posix_time/posix_time_types.hpp>

#include <dirent.h>
#include <fcntl.h>
#include <unistd.h>
#include <cerrno>
#include <cstdlib>
#include <cstring>
#include <memory>

namespace vidavad::filesupport {

namespace {

/// What the system doesn't allow stays undone.
void TakeOverRights(int inDescriptor, const struct stat& inTarget) {
    struct stat own {};
    if (::fstat(inDescriptor, &own) != 0) return;
    const bool hasSameOwner = own.st_uid == inTarget.st_uid && own.st_gid == inTarget.st_gid;
    if (!hasSameOwner && ::fchown(inDescriptor, inTarget.st_uid, inTarget.st_gid) != 0) [[maybe_unused]]
        const int result = ::fchown(inDescriptor, static_cast<uid_t>(-1), inTarget.st_gid);
    ::fchmod(inDescriptor, inTarget.st_mode & 07777);  // last: a new owner takes some of them away
}

/// What a new file gets that its maker doesn't keep for himself. To ask the system for its mask is to change it.
mode_t GetRightsOfNewFiles() {
    constexpr mode_t kEverybody = 0666, kUsualMask = 022;
    char status[4096] = {};
    const int descriptor = ::open("/proc/self/status", O_RDONLY | O_CLOEXEC);
    if (descriptor < 0) return kEverybody & ~kUsualMask;
    [[maybe_unused]] const auto count = ::read(descriptor, status, sizeof(status) - 1);
    ::close(descriptor);
    const char* const mask = std::strstr(status, "Umask:");
    return kEverybody & ~(mask ? static_cast<mode_t>(std::strtoul(mask + 6, nullptr, 8)) : kUsualMask);
}

/// "~$", the target's title, something that no other save has, and the target's extension.
UTF16String MakeTempName(const File& inTarget, const utility::Guid& inID) {
    constexpr std::size_t kMostOfTitle = 50;  // what lies beside the file may have a longer extension
    auto title = inTarget.GetTitle().substr(0, kMostOfTitle);
    if (!title.empty() && title.back() >= 0xD800 && title.back() < 0xDC00) title.pop_back();  // half a character
    return MakeFileName(u"~$" + title, u" " + inID.AsString(), inTarget.GetExtension());
}

bool IsTempName(const UTF16String& inName, const File& inTarget) {
    constexpr std::size_t kGuidLength = 36;
    for (auto start = inName.find(u' '); start != inName.npos; start = inName.find(u' ', start + 1)) {
        const auto id = utility::Guid::StringToGUID(utility::UTF16to8(inName.substr(start + 1, kGuidLength)));
        if (!id.IsNull() && inName == MakeTempName(inTarget, id)) return true;
    }
    return false;
}

/// A save that is under way changes its file all the time, and most writers hold a lock on it.
bool IsAbandoned(const File& inFile) {
    const auto age = boost::posix_time::microsec_clock::universal_time() - inFile.Modified();
    return age > boost::posix_time::hours(1) && inFile.IsFreeToWrite();
}

/// The file that is replaced when something takes the place of this one.
File FindTarget(const File& inFile, bool inIsPrivate) {
    return inIsPrivate ? inFile : File(FollowLinks(inFile.FullPath()));
}

}  // namespace

/// It is brought to the disk first: without that a power failure soon after can leave the new name on an empty file.
void File::Replace(const File& inTarget) {
    const File target = FindTarget(inTarget, inTarget.mIsPrivate);
    RefuseReadOnly("cannot replace", target.mPath);
    const auto systemTarget = SystemPath("cannot replace", target.mPath);
    const int descriptor = ::open(SystemPath("cannot open", mPath).c_str(), O_RDONLY | O_CLOEXEC);
    if (descriptor < 0) Fail("cannot open", mPath, errno);
    struct stat old {};
    if (target.mIsPrivate) {
        ::fchmod(descriptor, kPrivateRights);
    } else if (QueryStatus(target.mPath, old) == 0) {
        TakeOverRights(descriptor, old);
    } else if (mIsPrivate) {
        ::fchmod(descriptor, GetRightsOfNewFiles());
    }
    const int error = SyncDescriptor(descriptor);
    ::close(descriptor);
    if (error) Fail("cannot write", mPath, error);
    if (Disk::Get().Rename(ToNativePath(mPath).c_str(), systemTarget.c_str(), Disk::IfTaken::kReplace) != 0)
        Fail("cannot replace", target.mPath, errno);
    *this = inTarget;
    try {
        target.Parent().BringToDisk();
    } catch (const file_exception&) {
        // The new file is in place already, so this is no reason to report a failure.
    }
}

SafeSave::SafeSave(const File& inTarget)
    : mTarget(FindTarget(inTarget, inTarget.mIsPrivate)),
      mTemporary(
          File::Private(File(mTarget.Parent(), MakeTempName(mTarget, utility::Guid::CreateUnique())).FullPath())) {}

SafeSave::~SafeSave() {
    if (!mIsOurs || !mTemporary.Exists()) return;
    try {
        File(mTemporary).Delete();
    } catch (const file_exception&) {
        // Nobody is left to tell; the name shows that the file is a temporary one.
    }
}

const File& SafeSave::GetTempFile() const {
    return mTemporary;
}

void SafeSave::Commit() {
    File(mTemporary).Replace(mTarget);
    mIsOurs = false;
}

void DeleteLink(const File& inPath) {
    const auto path = SystemPath("cannot delete", inPath.FullPath());
    struct stat status {};
    const bool isLink = ::lstat(path.c_str(), &status) == 0 && S_ISLNK(status.st_mode);
    if (isLink && ::unlink(path.c_str()) != 0) Fail("cannot delete", inPath.FullPath(), errno);
}

void DeleteLeftoversOfSaves(const File& inTarget) {
    const File target(FollowLinks(inTarget.FullPath()));
    const auto folder = target.Parent().FullPath();
    const std::unique_ptr<DIR, int (*)(DIR*)> entries(::opendir(folder.empty() ? "." : ToNativePath(folder).c_str()),
                                                      ::closedir);
    while (const dirent* const entry = entries ? ::readdir(entries.get()) : nullptr) {
        const auto name = FromNativePath(entry->d_name);
        if (!name.starts_with(u"~$") || !IsTempName(name, target)) continue;
        try {
            File file(target.Parent(), name);
            if (IsAbandoned(file)) file.Delete();
        } catch (const file_exception&) {
            // It is gone, or stays for the next save.
        }
    }
}

}  // namespace vidavad::filesupport
