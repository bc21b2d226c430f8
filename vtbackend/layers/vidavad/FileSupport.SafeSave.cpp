// Files that are replaced as a whole or not at all.
#include "vtbackend/layers/vidavad/FileNames.h"
#include "vtbackend/layers/vidavad/FileSupport.Internal.h"
#include "vtbackend/layers/vidavad/ProcessWide.h"
#include "vtbackend/layers/vidavad/Text.h"

#include <dirent.h>
#include <fcntl.h>
#include <unistd.h>
#include <cerrno>
#include <cstdlib>
#include <cstring>
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <set>

namespace vidavad::filesupport {

namespace {

thread_local ReplacePermit* tPermit = nullptr;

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
    const int descriptor = OpenDescriptor("/proc/self/status", O_RDONLY);
    if (descriptor < 0) return kEverybody & ~kUsualMask;
    [[maybe_unused]] const auto count = ::read(descriptor, status, sizeof(status) - 1);
    ::close(descriptor);
    const char* const mask = std::strstr(status, "Umask:");
    return kEverybody & ~(mask ? static_cast<mode_t>(std::strtoul(mask + 6, nullptr, 8)) : kUsualMask);
}

/// Of the save that a temporary file belongs to; null for other files.
utility::Guid FindSave(const UTF16String& inName) {
    constexpr std::size_t kLength = 36;
    if (!inName.starts_with(u"~$")) return {};
    for (auto blank = inName.rfind(u' '); blank != inName.npos; blank = inName.rfind(u' ', blank - 1)) {
        const auto id = utility::Guid::StringToGUID(inName.substr(blank + 1, kLength));
        if (!id.IsNull()) return id;
    }
    return {};
}

/// "~$", the target's title, something that no other save has, and the target's extension. What is to replace a
/// temporary file belongs to the same target.
UTF16String MakeTempName(const File& inTarget, const utility::Guid& inSave) {
    constexpr std::size_t kMostOfTitle = 60, kLongestNameInAnyFolder = 143;  // in bytes; encrypted ones take no more
    auto title = inTarget.GetTitle();
    if (const auto save = FindSave(title); !save.IsNull())
        title = title.substr(2, title.rfind(u' ' + save.AsString()) - 2);
    // What lies beside the file may have a longer extension.
    title = MakeFileName(title, {}, {}, kMostOfTitle);
    return MakeFileName(u"~$" + title, u" " + inSave.AsString(), inTarget.GetExtension(), kLongestNameInAnyFolder);
}

/// Names of temporary files that saves may have left, by their folder. One with a hundred thousand files is searched
/// once, not at each save; what this program leaves later is told.
class Leftovers {
public:
    bool Know(const File::Identity& inFolder) {
        const std::lock_guard lock(mMutex);
        return mNames.contains(inFolder);
    }
    void Add(const File::Identity& inFolder, std::set<UTF16String> inNames) {
        const std::lock_guard lock(mMutex);
        mNames[inFolder].merge(inNames);
    }
    std::vector<UTF16String> TakeOf(const File& inTarget, const File::Identity& inFolder) {
        const std::lock_guard lock(mMutex);
        std::vector<UTF16String> names;
        std::erase_if(mNames[inFolder], [&](const UTF16String& inName) {
            if (inName != MakeTempName(inTarget, FindSave(inName))) return false;
            names.push_back(inName);
            return true;
        });
        return names;
    }

private:
    std::mutex mMutex;
    std::map<File::Identity, std::set<UTF16String>> mNames;
};

File::Identity GetFolderOf(const File& inFile) {
    const auto folder = inFile.Parent().FullPath();
    return File(folder.empty() ? u"." : folder).GetIdentity();
}

/// A lock on the folder, at a place that the save's id gives. One on the file could come only after the file, would be
/// gone when a plug-in makes a new one, and could hinder those that write it.
struct flock MakeMark(short inType, const utility::Guid& inSave) {
    std::uint8_t bytes[16];
    inSave.AsFileBytes(bytes);
    std::uint64_t place = 0;
    std::memcpy(&place, bytes + sizeof place, sizeof place);
    struct flock lock {};
    lock.l_type = inType;
    lock.l_whence = SEEK_SET;
    lock.l_start = static_cast<off_t>(place >> 2);  // positions are signed
    lock.l_len = 1;
    return lock;
}

int OpenFolder(const File& inFile) {
    const auto folder = inFile.Parent().FullPath();
    return OpenDescriptor(folder.empty() ? "." : ToNativePath(folder).c_str(), O_RDONLY | O_DIRECTORY);
}

bool IsMarked(const File& inTempFile) {
    struct flock mark = MakeMark(F_WRLCK, FindSave(inTempFile.GetName()));
    const int folder = OpenFolder(inTempFile);
    const bool isMarked = folder < 0 || ::fcntl(folder, F_OFD_GETLK, &mark) != 0 || mark.l_type != F_UNLCK;
    if (folder >= 0) ::close(folder);
    return isMarked;
}

std::set<UTF16String> FindTempFiles(const File& inNeighbour) {
    const int folder = OpenFolder(inNeighbour);
    const std::unique_ptr<DIR, int (*)(DIR*)> entries(folder < 0 ? nullptr : ::fdopendir(folder), ::closedir);
    std::set<UTF16String> names;
    while (const dirent* const entry = entries ? ::readdir(entries.get()) : nullptr) {
        const UTF8String name = entry->d_name;
        if (name.starts_with("~$") && !FindSave(FromNativePath(name)).IsNull()) names.insert(FromNativePath(name));
    }
    return names;
}

/// The file that is replaced when something takes the place of this one.
File FindTarget(const File& inFile, bool inIsPrivate) {
    return inIsPrivate ? inFile : File(FollowLinks(inFile.FullPath()));
}

/// It is brought to the disk first: without that a power failure soon after can leave the new name on an empty file.
void PutInPlace(const File& inFile, bool inIsPrivate, const File& inTarget, bool inIsTargetPrivate,
                const std::function<void()>& inLastLook) {
    const auto path = inFile.FullPath(), target = inTarget.FullPath();
    RefuseReadOnly("cannot replace", target);
    const auto systemTarget = SystemPath("cannot replace", target);
    struct stat old {};
    const bool isThere = QueryStatus(target, old) == 0;
    if (isThere && !S_ISREG(old.st_mode)) Fail("cannot replace", target, EINVAL);  // the devices of a machine
    const int descriptor = OpenDescriptor(SystemPath("cannot open", path).c_str(), O_RDONLY);
    if (descriptor < 0) Fail("cannot open", path, errno);
    if (inIsTargetPrivate) {
        ::fchmod(descriptor, kPrivateRights);
    } else if (isThere) {
        TakeOverRights(descriptor, old);
    } else if (inIsPrivate) {
        ::fchmod(descriptor, GetRightsOfNewFiles());
    }
    const int error = SyncDescriptor(descriptor);
    ::close(descriptor);
    if (error) Fail("cannot write", path, error);
    if (inLastLook) inLastLook();
    if (ReplacePermit::IsWithdrawnHere()) Fail("cannot replace", target, ECANCELED);
    if (::rename(ToNativePath(path).c_str(), systemTarget.c_str()) != 0) Fail("cannot replace", target, errno);
    try {
        inTarget.BringNameToDisk();
    } catch (const file_exception&) {
        // The new file is in place already, so this is no reason to report a failure.
    }
}

}  // namespace

bool ReplacePermit::Withdraw() {
    State state = kGiven;
    return mState.compare_exchange_strong(state, kWithdrawn) || state == kWithdrawn;
}

ReplacePermit::Scope::Scope(ReplacePermit& ioPermit) : mOuter(std::exchange(tPermit, &ioPermit)) {}

ReplacePermit::Scope::~Scope() {
    tPermit = mOuter;
}

bool ReplacePermit::Use() {
    State state = kGiven;
    return !tPermit || tPermit->mState.compare_exchange_strong(state, kUsed) || state == kUsed;
}

bool ReplacePermit::IsWithdrawnHere() {
    return tPermit && tPermit->IsWithdrawn();
}

void File::Replace(const File& inTarget) {
    PutInPlace(*this, mIsPrivate, FindTarget(inTarget, inTarget.mIsPrivate), inTarget.mIsPrivate, {});
    *this = inTarget;
}

void ReplaceUnlessOpen(const File& inPrivateFile, const File& inTarget) {
    const File target = FindTarget(inTarget, false);
    PutInPlace(inPrivateFile, true, target, false, [&] {
        if (target.Exists() && !target.IsFreeToWrite()) Fail("cannot replace", target.FullPath(), EWOULDBLOCK);
        if (!ReplacePermit::Use()) Fail("cannot replace", target.FullPath(), ECANCELED);
    });
}

/// File systems without locks are used without.
SafeSave::SafeSave(const File& inTarget)
    : mTarget(FindTarget(inTarget, inTarget.mIsPrivate)),
      mTemporary(
          File::Private(File(mTarget.Parent(), MakeTempName(mTarget, utility::Guid::CreateUnique())).FullPath())),
      mMarkedFolder(OpenFolder(mTemporary)) {
    struct flock mark = MakeMark(F_RDLCK, FindSave(mTemporary.GetName()));
    if (mMarkedFolder >= 0) ::fcntl(mMarkedFolder, F_OFD_SETLK, &mark);
    DeleteLeftoversOfSaves(mTemporary);
}

SafeSave::~SafeSave() {
    try {
        // As it was, also while its drive is away.
        const auto folder = File(FromNativePath("/proc/self/fd/" + std::to_string(mMarkedFolder))).GetIdentity();
        try {
            if (mIsOurs && mTemporary.Exists()) File(mTemporary).Delete();
        } catch (const file_exception&) {
            // The next save tries it again.
        }
        if (mTemporary.Exists() || GetFolderOf(mTemporary) != folder)
            utility::TheOne<Leftovers>().Add(folder, {mTemporary.GetName()});
    } catch (const std::exception&) {
        // Nobody is left to tell; the name shows that the file is a temporary one.
    }
    if (mMarkedFolder >= 0) ::close(mMarkedFolder);
}

const File& SafeSave::GetTempFile() const {
    return mTemporary;
}

void SafeSave::Commit() {
    File(mTemporary).Replace(mTarget);
    mIsOurs = false;
}

void ReplaceFile(const File& inTarget, const std::function<void(const File&)>& inWrite) {
    SafeSave save(inTarget);
    File(save.GetTempFile()).Create();
    inWrite(save.GetTempFile());
    save.Commit();
}

void DeleteLeftoversOfSaves(const File& inTarget) {
    const File::Identity folder = GetFolderOf(inTarget);
    auto& leftovers = utility::TheOne<Leftovers>();
    if (!leftovers.Know(folder)) leftovers.Add(folder, FindTempFiles(inTarget));
    for (const UTF16String& name : leftovers.TakeOf(inTarget, folder)) {
        File file(inTarget.Parent(), name);
        try {
            // Without a mark it may be that of a program that has none.
            if (!IsMarked(file) && file.IsFreeToWrite()) file.Delete();
        } catch (const file_exception&) {
            // It stays for the next save.
        }
        if (file.Exists()) leftovers.Add(folder, {name});
    }
}

namespace {

/// Where the file system knows no file without a name, it has one for a moment. Should the process be killed then, the
/// next who asks takes it away.
int CreateWithoutName(const Dir& inFolder) {
    const UTF16String path = inFolder.FullPath();
    const int unnamed =
        OpenDescriptor(path.empty() ? "." : ToNativePath(path).c_str(), O_WRONLY | O_TMPFILE, kPrivateRights);
    if (unnamed >= 0) return unnamed;
    const SafeSave place(File::Private(File(inFolder, u"probe").FullPath()));
    const auto name = ToNativePath(place.GetTempFile().FullPath());
    const int named = OpenDescriptor(name.c_str(), O_WRONLY | O_CREAT | O_EXCL, kPrivateRights);
    if (named < 0) return -errno;
    ::unlink(name.c_str());
    return named;
}

}  // namespace

NewFile TryNewFile(const Dir& inFolder) {
    const int descriptor = CreateWithoutName(inFolder);
    if (descriptor < 0) return {-descriptor, ::geteuid()};
    struct stat status {};
    const uid_t owner = ::fstat(descriptor, &status) == 0 ? status.st_uid : ::geteuid();
    const int error = ::pwrite(descriptor, "X", 1, 0) == 1 ? 0 : errno;
    return {::close(descriptor) != 0 && error == 0 ? errno : error, owner};
}

void DeleteLink(const File& inPath) {
    const auto path = SystemPath("cannot delete", inPath.FullPath());
    struct stat status {};
    const bool isLink = ::lstat(path.c_str(), &status) == 0 && S_ISLNK(status.st_mode);
    if (isLink && ::unlink(path.c_str()) != 0) Fail("cannot delete", inPath.FullPath(), errno);
}

}  // namespace vidavad::filesupport
