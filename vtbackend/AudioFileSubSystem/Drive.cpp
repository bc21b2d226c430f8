#include "vtbackend/AudioFileSubSystem/Drive.h"

#include "vtbackend/AudioFileSubSystem/AudioFileSource.h"
#include "vtbackend/layers/vidavad/Executors.h"
#include "vtbackend/layers/vidavad/FileNames.h"
#include "vtbackend/layers/vidavad/FileSupport.h"
#include "vtbackend/layers/vidavad/NoDisk.h"
#include "vtbackend/layers/vidavad/ProcessWide.h"

#include <algorithm>
#include <filesystem>
#include <fstream>
#include <map>
#include <sstream>

namespace vtb::afs {

using vidavad::UTF16String;
using vidavad::threads::Clock;
using vidavad::utility::TheOne;

namespace {

constexpr std::uint32_t kReadingThreads = 8;
constexpr std::uint64_t kFirstDevice = 16;  // before them the temporary folders

thread_local Patience* tPatience = nullptr;
thread_local Answers* tLane = nullptr;  // whose thread this is
std::atomic<bool> sEngineEnds{false};
std::atomic<std::chrono::milliseconds> sLongestSilence{std::chrono::milliseconds(500)};

std::chrono::nanoseconds GetTimeSince(Clock::Nanoseconds inTime) {
    return std::chrono::nanoseconds(static_cast<std::int64_t>(Clock::Now() - inTime));
}

/// What is mounted where, as the system has it in memory.
class Mounts {
public:
    std::uint64_t FindDevice(const std::string& inPath) {
        const std::lock_guard lock(mLock);
        ReadIfOld();
        const auto link = mRealFolders.find(std::filesystem::path(inPath).parent_path());
        const std::string path = link == mRealFolders.end() ? inPath : link->second + '/';
        const Mount* found = nullptr;
        for (const Mount& mount : mMounts)
            if (mount.Holds(path) && (!found || mount.folder.size() >= found->folder.size())) found = &mount;
        return found ? found->device : 0;
    }
    void SetRealFolder(const std::string& inFolder, const std::string& inRealFolder) {
        const std::lock_guard lock(mLock);
        if (inFolder == inRealFolder)
            mRealFolders.erase(inFolder);
        else
            mRealFolders[inFolder] = inRealFolder;
    }

private:
    struct Mount {
        std::string folder;  ///< ends with a slash
        std::uint64_t device;
        bool Holds(const std::string& inPath) const { return inPath.compare(0, folder.size(), folder) == 0; }
    };

    /// Lines such as "36 35 98:0 /root /mnt/songs rw …": the device's numbers, and where it is mounted.
    void ReadIfOld() {
        const auto now = std::chrono::steady_clock::now();
        if (!mMounts.empty() && now - mReadAt < std::chrono::seconds(1)) return;
        mReadAt = now;
        mMounts.clear();
        std::ifstream file("/proc/self/mountinfo");
        for (std::string line; std::getline(file, line);) {
            std::istringstream fields(line);
            std::string id, parent, root, folder;
            std::uint64_t major = 0, minor = 0;
            char colon = 0;
            if (!(fields >> id >> parent >> major >> colon >> minor >> root >> folder)) continue;
            if (folder.back() != '/') folder += '/';
            mMounts.push_back({Unescape(folder), kFirstDevice + (major << 32 | minor)});
        }
    }
    /// Spaces and the like stand there as a backslash and three octal digits.
    static std::string Unescape(const std::string& inText) {
        std::string text;
        for (std::size_t i = 0; i < inText.size(); ++i) {
            const bool isEscaped = inText[i] == '\\' && i + 3 < inText.size();
            text += isEscaped ? static_cast<char>(std::stoi(inText.substr(i + 1, 3), nullptr, 8)) : inText[i];
            if (isEscaped) i += 3;
        }
        return text;
    }

    std::mutex mLock;
    std::vector<Mount> mMounts;
    std::chrono::steady_clock::time_point mReadAt;
    std::map<std::string, std::string> mRealFolders;  // of those that are reached through links
};

struct Drives {
    std::mutex mutex;
    std::map<std::uint64_t, Drive::Ptr> all;
};

}  // namespace

Patience::Patience(Until inUntil) : mOuter(std::exchange(tPatience, this)), mUntil(inUntil) {}

Patience::~Patience() {
    tPatience = mOuter;
    if (mOuter && mSleeper) mOuter->mSleeper = mSleeper;
    if (mOuter && mMissing) mOuter->mMissing = mMissing;
}

void Patience::NoteMissing(const boost::intrusive_ptr<AudioFileSource>& inFile) {
    if (tPatience) tPatience->mMissing = inFile;
}

bool Patience::IsOnThisThread() {
    return tPatience != nullptr;
}

std::chrono::nanoseconds Patience::GetLongestSilence() const {
    if (mUntil == Until::kSilence || mUntil == Until::kShortly) return sLongestSilence.load();
    const auto own = sEngineEnds || mUntil == Until::kLastChance ? GetLastChance() : std::chrono::nanoseconds::max();
    return mOuter ? std::min(own, mOuter->GetLongestSilence()) : own;
}

std::chrono::milliseconds Patience::GetLastChance() {
    return 10 * sLongestSilence.load();
}

void Patience::SetEngineEnds(bool inEnds) {
    sEngineEnds = inEnds;
}

void Patience::SetLongestSilence(std::chrono::milliseconds inLimit) {
    sLongestSilence = inLimit;
}

Answers::Call::Call(Answers& ioAnswers) : mAnswers(ioAnswers) {
    if (!mAnswers.AreAwaited()) mAnswers.mLast = Clock::Now();
    ++mAnswers.mCalls;
}

Answers::Call::~Call() {
    mAnswers.NoteOne();
    --mAnswers.mCalls;
}

void Answers::NoteOne() {
    mLast = Clock::Now();
}

bool Answers::AreMissingFor(std::chrono::nanoseconds inLimit) const {
    return AreAwaited() && GetTimeSince(mLast) > inLimit;
}

Drive::Drive() {
    using namespace vidavad::threads;
    const std::shared_ptr<AsyncExecutor> threads = CreateIOBoundExecutor();
    for (const Lane lane : {kReading, kWriting, kSyncing, kClosing})
        mLanes[lane].executor = CreateSubExecutor(threads, lane == kReading ? kReadingThreads : 1);
}

std::uint64_t Drive::FindDevice(const std::string& inPath) {
    return TheOne<Mounts>().FindDevice(inPath);
}

Drive::Ptr Drive::Find(std::uint64_t inNumber) {
    Drives& drives = TheOne<Drives>();
    const std::lock_guard lock(drives.mutex);
    Ptr& drive = drives.all[inNumber];
    if (!drive) drive.reset(new Drive);
    return drive;
}

Drive::Ptr Drive::Of(const UTF16String& inPath) {
    return Find(FindDevice(vidavad::filesupport::ToNativePath(inPath)));
}

void Drive::FollowLinksTo(const UTF16String& inPath) {
    using namespace vidavad::filesupport;
    const UTF16String folder = File(inPath).Parent().FullPath();
    TheOne<Mounts>().SetRealFolder(ToNativePath(folder), GetRealPath(File(folder)));
}

Drive::Ptr Drive::OfTempFolder(std::uint32_t inNumber) {
    return Find(inNumber);
}

void Drive::LetGoOfIdle() {
    std::vector<Ptr> idle;  // ends without the lock
    Drives& drives = TheOne<Drives>();
    const std::lock_guard lock(drives.mutex);
    std::erase_if(drives.all, [&](const auto& inEntry) {
        const Ptr& drive = inEntry.second;
        if (drive->IsAsked()) return false;
        idle.push_back(drive);
        return true;
    });
}

/// What the work owns goes on that thread, too: it may be the last to have a file.
void Drive::Post(Lane inLane, Work inWork) {
    struct Place {
        explicit Place(Answers& ioAnswers) { tLane = &ioAnswers; }
        ~Place() { tLane = nullptr; }
    };
    mLanes[inLane].executor->CallAsynchronously([self = Ptr(this), inLane, work = std::move(inWork)]() mutable {
        const Place place(self->mLanes[inLane].answers);
        std::optional<Patience> untilTheEnd;
        if (inLane == kClosing) untilTheEnd.emplace(Patience::Until::kTheEnd);
        Work own;
        own.swap(work);
        const Call call(*self, inLane);  // over before the work ends, which may tell whoever waits for it
        own();
    });
}

bool Drive::WaitFor(Lane inLane, std::unique_lock<std::mutex>& ioLock, std::condition_variable& ioTold,
                    const boost::function<bool()>& inIsThere, const Answers* inOfFile) {
    if (inLane == kClosing && tLane) return false;  // it may be waiting for this very thread
    constexpr std::uint32_t kStepInMilliseconds = 20;
    const bool isForAMoment = tPatience && tPatience->GetLongestSilence() < std::chrono::nanoseconds::max();
    vidavad::filesupport::NoDisk::Check(isForAMoment);
    const auto start = Clock::Now();
    // When the engine ends, many ask one after the other.
    const auto hadLastChance = [this] {
        const auto isOver = [](const Threads& i) { return i.answers.AreMissingFor(Patience::GetLastChance()); };
        return sEngineEnds && std::any_of(mLanes.begin(), mLanes.begin() + kClosing, isOver);
    };
    while (!inIsThere()) {
        if (inOfFile && HasLostPatience(*inOfFile)) return false;
        auto limit = tPatience ? tPatience->GetLongestSilence() : std::chrono::nanoseconds::max();
        if (tPatience && hadLastChance()) limit = std::min<std::chrono::nanoseconds>(limit, sLongestSilence.load());
        // Of several that are read at a time, perhaps only this one hangs.
        const bool mayBeAlone = inLane == kReading && mLanes[kReading].answers.AreAwaited();
        const bool isInHurry = tPatience && tPatience->mUntil == Patience::Until::kShortly;
        if (((mayBeAlone || isInHurry) && GetTimeSince(start) > limit) || IsSilentFor(inLane, limit)) {
            tPatience->mSleeper = this;
            return false;
        }
        if (tLane && !IsSilent(inLane)) tLane->NoteOne();  // the end of a file hangs in whichever drive it waits for
        Clock::WaitUntil(ioTold, ioLock, Clock::After(kStepInMilliseconds));
    }
    return true;
}

bool Drive::HasLostPatience(const Answers& inAnswers) {
    if (!tPatience || !inAnswers.AreMissingFor(tPatience->GetLongestSilence())) return false;
    tPatience->mSleeper = this;
    return true;
}

bool Drive::IsAsked() const {
    const auto isAsked = [](const Threads& inLane) { return inLane.answers.AreAwaited(); };
    return std::any_of(mLanes.begin(), mLanes.begin() + kClosing, isAsked);
}

bool Drive::IsOnThread(Lane inLane) const {
    return tLane == &mLanes[inLane].answers;
}

bool Drive::IsSilent(Lane inLane) const {
    return IsSilentFor(inLane, sLongestSilence.load());
}

bool Drive::IsSilentFor(Lane inLane, std::chrono::nanoseconds inLimit) const {
    if (mLanes[inLane].answers.AreMissingFor(inLimit)) return true;
    return inLane == kClosing && (IsSilentFor(kReading, inLimit) || IsSilentFor(kWriting, inLimit));
}

Drive::Call::Call(Drive& ioDrive, Lane inLane) : mDrive(ioDrive) {
    vidavad::filesupport::NoDisk::Check();
    mCall.emplace(ioDrive.mLanes[inLane].answers);
}

Drive::Call::~Call() {
    mCall.reset();
    std::vector<Work> works;
    {
        const std::lock_guard lock(mDrive.mWhenAwakeMutex);
        works.swap(mDrive.mWhenAwake);
    }
    for (Work& work : works) mDrive.Post(kReading, std::move(work));
}

void Drive::PostWhenAwake(Work inWork) {
    {
        const std::lock_guard lock(mWhenAwakeMutex);
        if (IsAsked()) {
            mWhenAwake.push_back(std::move(inWork));
            return;
        }
    }
    Post(kReading, std::move(inWork));
}

}  // namespace vtb::afs
