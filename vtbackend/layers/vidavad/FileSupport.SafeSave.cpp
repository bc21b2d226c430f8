// Files that are replaced as a whole or not at all.
#include "vtbackend/layers/vidavad/FileSupport.Internal.h"
#include "vtbackend/layers/vidavad/Text.h"

#include <fcntl.h>
#include <unistd.h>
#include <cerrno>
#include <cstdio>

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

/// Gives the file the rights of the one that it will replace, and brings it to the disk: without that a power failure
/// soon after can leave the new name on an empty file.
void MakeReady(const UTF16String& inPath, const UTF16String& inTarget) {
    const int descriptor = ::open(SystemPath("cannot open", inPath).c_str(), O_RDONLY | O_CLOEXEC);
    if (descriptor < 0) Fail("cannot open", inPath, errno);
    struct stat target {};
    if (QueryStatus(inTarget, target) == 0) TakeOverRights(descriptor, target);
    const int error = ::fsync(descriptor) == 0 || errno == EINVAL ? 0 : errno;
    ::close(descriptor);
    if (error) Fail("cannot write", inPath, error);
}

/// The names in it. The new file is in place already, so trouble here is no reason to report a failure.
void BringFolderToDisk(const UTF16String& inPath) {
    const int descriptor = ::open(inPath.empty() ? "." : ToNativePath(inPath).c_str(), O_RDONLY | O_CLOEXEC);
    if (descriptor < 0) return;
    ::fsync(descriptor);
    ::close(descriptor);
}

/// "~$", the target's title, something that no other save has, and the target's extension.
UTF16String MakeTempName(const File& inTarget) {
    constexpr std::size_t kMostOfTitle = 50;  // names have an end
    auto title = inTarget.GetTitle().substr(0, kMostOfTitle);
    if (!title.empty() && title.back() >= 0xD800 && title.back() < 0xDC00) title.pop_back();  // half a character
    return u"~$" + title + u" " + utility::Guid::CreateUnique().AsString() + inTarget.GetExtension();
}

}  // namespace

void File::Replace(const File& inTarget) {
    const auto target = FollowLinks(inTarget.mPath);
    RefuseReadOnly("cannot replace", target);
    const auto systemTarget = SystemPath("cannot replace", target);
    MakeReady(mPath, target);
    if (::rename(ToNativePath(mPath).c_str(), systemTarget.c_str()) != 0) Fail("cannot replace", target, errno);
    BringFolderToDisk(ParentPath(target));
    mPath = inTarget.mPath;
}

SafeSave::SafeSave(const File& inTarget)
    : mTarget(FollowLinks(inTarget.FullPath())), mTemporary(mTarget.Parent(), MakeTempName(mTarget)) {}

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

}  // namespace vidavad::filesupport
