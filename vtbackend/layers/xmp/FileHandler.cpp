/*
 * Lets threads of this program take turns on one file, and rewrites a file with some byte ranges
 * exchanged. A lock finds the state it shares with other locks on the same real path and waits
 * there until its use fits beside theirs. ReplaceParts takes no lock itself: it completes the new
 * file first and hands the swap to the caller's callback.
 */
#include "vtbackend/layers/xmp/FileHandler.h"

#include "vtbackend/layers/vidavad/FileNames.h"

#include <algorithm>
#include <condition_variable>
#include <map>
#include <mutex>
#include <set>
#include <thread>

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

/// Reads of the thread that changes the file don't count.
struct FileLock::Users {
    std::mutex mutex;
    std::condition_variable changed;
    std::multiset<std::thread::id> readers;
    std::thread::id writer;
    int preparing = 0, changing = 0;  // how often the writer has it
};

std::shared_ptr<FileLock::Users> FileLock::GetUsers(const File& inFile) {
    static std::mutex sLock;
    static std::map<std::string, std::weak_ptr<Users>> sUsers;
    const std::string path = vidavad::filesupport::GetRealPath(inFile);
    const std::lock_guard lock(sLock);
    // Entries whose last lock is gone are dropped at each call, so the map doesn't keep every path
    // ever opened.
    std::erase_if(sUsers, [](const auto& inEntry) { return inEntry.second.expired(); });
    std::shared_ptr<Users> users = sUsers[path].lock();
    if (!users) sUsers[path] = users = std::make_shared<Users>();
    return users;
}

FileLock::FileLock(const File& inFile, Use inUse) : mUsers(GetUsers(inFile)), mUse(inUse) {
    Users& users = *mUsers;
    const auto self = std::this_thread::get_id();
    std::unique_lock lock(users.mutex);
    // The writer's ID stays behind after a change, but it only matters while the count is above 0.
    const auto isFree = [&](int inCount) { return inCount == 0 || users.writer == self; };
    if (mUse == kRead) {
        users.changed.wait(lock, [&] { return isFree(users.changing); });
        users.readers.insert(self);
        return;
    }
    users.changed.wait(lock, [&] { return isFree(users.preparing); });
    users.writer = self;
    ++users.preparing;
    if (mUse == kPrepare) return;
    // Its own reads may go on, so a thread that reads can change the file without waiting for
    // itself.
    users.changed.wait(lock, [&] { return users.readers.size() == users.readers.count(self); });
    ++users.changing;
}

FileLock::~FileLock() {
    Users& users = *mUsers;
    const std::lock_guard lock(users.mutex);
    if (mUse == kRead) {
        // Erases one entry, not all of this thread's, as it may read twice. A reading lock must
        // therefore end on the thread that made it.
        users.readers.erase(users.readers.find(std::this_thread::get_id()));
    } else {
        --users.preparing;
        users.changing -= mUse == kChange;
    }
    users.changed.notify_all();
}

void ReplaceParts(const File& inFile, const std::vector<Replacement>& inParts, const FileHandler::Change& inChange) {
    IPlatformByteStream source(inFile);  // open until the end, so that other programs don't replace it meanwhile
    vidavad::filesupport::SafeSave save(inFile);
    File(save.GetTempFile()).Create();
    OPlatformByteStream target(save.GetTempFile());
    std::uint64_t position = 0;
    // Parts must be sorted and not overlap. With {10, 20, "abc"} in a file of 50 bytes, 0 to 10 is
    // copied, 3 bytes are written and 20 to 50 is copied, which makes 43.
    for (const Replacement& part : inParts) {
        Copy(source, target, static_cast<std::int64_t>(position), static_cast<std::int64_t>(part.start));
        target.WriteBlock(part.bytes.data(), part.bytes.size());
        position = part.end;
    }
    Copy(source, target, static_cast<std::int64_t>(position), source.Length());
    target.BringToDisk();  // before others wait
    target.Close();
    inChange([&] { save.Commit(); });
}

}  // namespace xmp
