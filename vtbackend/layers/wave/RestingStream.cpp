#include "vtbackend/layers/wave/RestingStream.h"

#include "vtbackend/layers/vidavad/FileNames.h"

#include <fcntl.h>
#include <sys/resource.h>
#include <unistd.h>
#include <algorithm>
#include <cerrno>
#include <map>

namespace wave {

using namespace vidavad::filesupport;

/// Has a descriptor for all who rest there.
class RestingStream::Folder {
public:
    explicit Folder(const std::string& inPath)
        : mDescriptor(::open(inPath.c_str(), O_PATH | O_DIRECTORY | O_CLOEXEC)) {}
    ~Folder() {
        if (mDescriptor >= 0) ::close(mDescriptor);
    }
    Folder(const Folder&) = delete;
    Folder& operator=(const Folder&) = delete;

    /// Whatever the folder is called now.
    File Find(const File& inFile) const {
        return File(FromNativePath("/proc/self/fd/" + std::to_string(mDescriptor) + "/") + inFile.GetName());
    }

private:
    const int mDescriptor;
};

/// Of one drive: one that sleeps holds up nobody who reads from another.
struct RestingStream::AwakeStreams {
    std::mutex lock;
    std::list<RestingStream*> streams;  // the one that woke last comes first
    std::map<std::string, std::weak_ptr<const Folder>> folders;

    /// Leaves most of the descriptors to everybody else; there are other drives, and format plug-ins count their own.
    static std::size_t GetMost() {
        constexpr rlim_t kShare = 8, kLeast = 8;
        rlimit limit{};
        ::getrlimit(RLIMIT_NOFILE, &limit);
        return static_cast<std::size_t>(std::max(limit.rlim_cur / kShare, kLeast));
    }

    /// One that is being read is passed over, and so is one that could not be opened again.
    void MakeRoom() {
        const std::size_t most = GetMost();
        for (auto stream = streams.end(); streams.size() >= most && stream != streams.begin();) {
            RestingStream& oldest = **--stream;
            const std::unique_lock other(oldest.mLock, std::try_to_lock);
            if (!other) continue;
            oldest.mFile = oldest.mStream->GetFile();  // once: it may be replaced at any time
            if (!HasName(oldest.mFile)) continue;
            oldest.mFolder = FindFolder(ToNativePath(oldest.mFile.Parent().FullPath()));
            oldest.mStream.reset();
            stream = streams.erase(stream);
        }
    }

    /// Null when there are so many that they would take the descriptors themselves.
    std::shared_ptr<const Folder> FindFolder(const std::string& inPath) {
        std::erase_if(folders, [](const auto& inFolder) { return inFolder.second.expired(); });
        const auto known = folders.find(inPath);
        if (known != folders.end()) return known->second.lock();
        if (folders.size() >= GetMost()) return nullptr;
        const auto folder = std::make_shared<const Folder>(inPath);
        folders.emplace(inPath, folder);
        return folder;
    }
};

/// Never destroyed: files are read until the very end of the process.
RestingStream::AwakeStreams& RestingStream::GetAwake(std::uint64_t inDevice) {
    static std::mutex& lock = *new std::mutex;
    static auto& drives = *new std::map<std::uint64_t, AwakeStreams>;
    const std::lock_guard guard(lock);
    return drives[inDevice];
}

RestingStream::RestingStream(std::unique_ptr<IPlatformByteStream> inStream)
    : mStream(std::move(inStream)), mIdentity(mStream->GetFile().GetIdentity()), mAwake(GetAwake(mIdentity.device)) {
    BecomeLatest();
}

RestingStream::~RestingStream() {
    const std::lock_guard lock(mAwake.lock);
    if (mStream) mAwake.streams.erase(mPlace);
}

void RestingStream::Read(std::int64_t inPosition, void* outBytes, std::uint64_t inCount) {
    const std::lock_guard lock(mLock);
    if (!mStream) Wake();
    if (mStream->CurPos() != inPosition) mStream->CurPos(inPosition);
    mStream->ReadBlock(outBytes, inCount);
}

void RestingStream::Wake() {
    const File moved = mFolder ? mFolder->Find(mFile) : mFile;
    const File& file = moved.GetIdentity() == mIdentity ? moved : mFile;
    auto stream = std::make_unique<IPlatformByteStream>(file);
    if (file.GetIdentity() != mIdentity) throw file_exception("a file was replaced while it was open", ESTALE);
    mStream = std::move(stream);
    mFolder.reset();
    BecomeLatest();
}

void RestingStream::BecomeLatest() {
    const std::lock_guard lock(mAwake.lock);
    mAwake.MakeRoom();
    mAwake.streams.push_front(this);
    mPlace = mAwake.streams.begin();
}

}  // namespace wave
