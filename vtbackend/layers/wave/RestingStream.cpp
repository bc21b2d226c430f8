#include "vtbackend/layers/wave/RestingStream.h"

#include "vtbackend/layers/vidavad/FileNames.h"

#include <sys/resource.h>
#include <algorithm>
#include <cerrno>

namespace wave {

using namespace vidavad::filesupport;

/// Never destroyed: files are read until the very end of the process.
struct RestingStream::AwakeStreams {
    std::mutex lock;
    std::list<RestingStream*> streams;  // the one that woke last comes first

    /// Leaves most of the descriptors to everybody else; format plug-ins count their own.
    static std::size_t GetMost() {
        constexpr rlim_t kShare = 4, kLeast = 8;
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
            if (!other || !HasName(*oldest.mStream)) continue;
            oldest.mFile = oldest.mStream->GetFile();
            oldest.mStream.reset();
            stream = streams.erase(stream);
        }
    }
};

RestingStream::AwakeStreams& RestingStream::GetAwake() {
    static auto* const awake = new AwakeStreams;
    return *awake;
}

RestingStream::RestingStream(std::unique_ptr<IPlatformByteStream> inStream)
    : mStream(std::move(inStream)), mIdentity(mStream->GetFile().GetIdentity()) {
    BecomeLatest();
}

RestingStream::~RestingStream() {
    auto& awake = GetAwake();
    const std::lock_guard lock(awake.lock);
    if (mStream) awake.streams.erase(mPlace);
}

void RestingStream::Read(std::int64_t inPosition, void* outBytes, std::uint64_t inCount) {
    const std::lock_guard lock(mLock);
    if (!mStream) Wake();
    if (mStream->CurPos() != inPosition) mStream->CurPos(inPosition);
    mStream->ReadBlock(outBytes, inCount);
}

void RestingStream::Wake() {
    auto stream = std::make_unique<IPlatformByteStream>(mFile);
    if (mFile.GetIdentity() != mIdentity) throw file_exception("a file was replaced while it was open", ESTALE);
    mStream = std::move(stream);
    BecomeLatest();
}

void RestingStream::BecomeLatest() {
    auto& awake = GetAwake();
    const std::lock_guard lock(awake.lock);
    awake.MakeRoom();
    awake.streams.push_front(this);
    mPlace = awake.streams.begin();
}

}  // namespace wave
