#include "vtbackend/layers/zedevirav/ReadingThreads.h"

#include "vtbackend/layers/vidavad/Failures.h"
#include "vtbackend/layers/zedevirav/RealtimeMessage.h"
#include "vtbackend/layers/zedevirav/ServiceThread.h"

#include <algorithm>
#include <chrono>
#include <exception>
#include <thread>

namespace zedevirav {

namespace {

// Real time, whatever the engine's clock does: disks and other threads go by it.
using Clock = std::chrono::steady_clock;
constexpr std::chrono::milliseconds kLater{2};
constexpr std::chrono::milliseconds kLongestWaitForRemoval{20};  // most reads end within it
constexpr std::chrono::milliseconds kPoll{100}, kLongestWaitForEnd{1000};

std::int64_t GetNow() {
    return Clock::now().time_since_epoch().count();
}

Clock::duration GetSince(std::int64_t inTime) {
    return Clock::duration(GetNow() - inTime);
}

/// 0, and so threads of its own, also for one that can't tell.
std::uint64_t AskForDrive(const ReadingThreads::Reader& inReader) {
    try {
        return inReader.GetDrive();
    } catch (...) {
        vidavad::debug::TraceFailure("Nobody knows the drive of what is read ahead");
        return 0;
    }
}

}  // namespace

std::atomic<std::chrono::milliseconds> ReadingThreads::sPatience{std::chrono::milliseconds(1000)};

struct ReadingThreads::Drive {
    explicit Drive(std::uint64_t inNumber) : number(inNumber) {}
    /// One more thread each time that it hasn't answered for a while.
    bool HasRoom() const {
        const auto more = static_cast<std::size_t>(GetSince(lastAnswer) / kPoll);
        return threads < std::min(kThreadsPerDrive + more, kMostThreadsPerDrive);
    }

    const std::uint64_t number;
    std::size_t threads = 0;  ///< that serve its readers
    std::atomic<std::int64_t> lastAnswer{0};
};

bool ReadingThreads::Reader::IsLate() const {
    if (const std::int64_t since = mServedSince) return GetSince(since) > sPatience.load();
    const Drive* const drive = mAwaited;
    return drive && GetSince(drive->lastAnswer) > sPatience.load();
}

ReadingThreads& ReadingThreads::Instance() {
    static auto* const threads = new ReadingThreads;
    return *threads;
}

// ---- Who is served

void ReadingThreads::Request(const ReaderPtr& inReader) {
    std::unique_lock lock(mLock);
    if (inReader->mIsGone) return;
    if (!inReader->mDrive) {
        // The answer may wait for the media. Until it is there the reader counts as served, so that nobody closes it.
        inReader->mIsServed = true;
        lock.unlock();
        const std::uint64_t drive = AskForDrive(*inReader);
        lock.lock();
        inReader->mIsServed = false;
        mServed.notify_all();
        if (inReader->mIsLeft) CloseOnMainThread(lock, inReader);
        if (inReader->mIsGone) return;
        inReader->mDrive = FindDrive(drive);
    }
    inReader->mIsAskedAgain = inReader->mIsServed;
    if (inReader->mIsServed) return;
    DropFromLists(*inReader);  // it may have become more urgent
    MakeDue(inReader);
    mEnds = false;
    if (mIdleThreads == 0) StartThread();
    mWork.notify_one();
}

auto ReadingThreads::FindDrive(std::uint64_t inNumber) -> std::shared_ptr<Drive> {
    std::erase_if(mDrives, [](const auto& inDrive) { return inDrive.use_count() == 1; });
    const auto found = std::find_if(mDrives.begin(), mDrives.end(),
                                    [=](const auto& d) { return inNumber != 0 && d->number == inNumber; });
    return found != mDrives.end() ? *found : mDrives.emplace_back(std::make_shared<Drive>(inNumber));
}

void ReadingThreads::MakeDue(const ReaderPtr& inReader) {
    Drive& drive = *inReader->mDrive;
    if (drive.threads == 0) drive.lastAnswer = GetNow();  // nobody has asked it anything
    inReader->mAwaited = &drive;
    inReader->mUrgency = inReader->GetUrgency();
    mDue.push_back(inReader);
    if (inReader->IsBehind() && std::find(mBehind.begin(), mBehind.end(), inReader.get()) == mBehind.end())
        mBehind.push_back(inReader.get());
}

void ReadingThreads::DropFromLists(Reader& ioReader) {
    ioReader.mAwaited = nullptr;
    for (std::vector<ReaderPtr>* const list : {&mDue, &mLater})
        std::erase_if(*list, [&](const ReaderPtr& inReader) { return inReader.get() == &ioReader; });
}

void ReadingThreads::Remove(Reader& ioReader) {
    std::unique_lock lock(mLock);
    ioReader.mIsGone = true;
    DropFromLists(ioReader);
    std::erase(mBehind, &ioReader);
    ioReader.mIsLeft = !mServed.wait_for(lock, kLongestWaitForRemoval, [&] { return !ioReader.mIsServed; });
    if (ioReader.mIsLeft) return;
    lock.unlock();
    ioReader.Close();
}

void ReadingThreads::WaitUntil(const boost::function<bool()>& inCondition) {
    std::unique_lock lock(mLock);
    while (!inCondition()) mServed.wait_for(lock, kPoll);
}

void ReadingThreads::Notify() {
    const std::lock_guard lock(mLock);
    mServed.notify_all();
}

/// Whoever waits for a drive that doesn't answer gains nothing by it.
void ReadingThreads::GiveWay(std::chrono::milliseconds inAtMost) {
    std::unique_lock lock(mLock);
    mServed.wait_for(lock, inAtMost, [this] {
        return std::all_of(mBehind.begin(), mBehind.end(), [](const Reader* inReader) { return inReader->IsLate(); });
    });
}

// ---- The threads

/// Null when nobody can be served now.
auto ReadingThreads::FindMostUrgent() const -> ReaderPtr {
    ReaderPtr found;
    for (const ReaderPtr& reader : mDue)
        if ((!found || reader->mUrgency < found->mUrgency) && reader->mDrive->HasRoom()) found = reader;
    return found;
}

/// When there can be no more, those that exist do the work. Throws when there is none.
void ReadingThreads::StartThread() {
    try {
        std::thread([this] { Run(); }).detach();  // nobody could join one that a drive holds
        ++mThreads;
        ++mIdleThreads;
    } catch (const std::exception&) {
        if (mThreads == 0) throw;
    }
}

/// One thread is always free, to serve those who can be served and to see when a drive doesn't answer.
void ReadingThreads::Run() {
    std::unique_lock lock(mLock);
    for (;;) {
        if (ReaderPtr reader = FindMostUrgent()) {
            if (--mIdleThreads == 0 && !mEnds) StartThread();
            Serve(lock, std::move(reader));
            ++mIdleThreads;
        } else if (mEnds) {
            break;
        } else {
            Wait(lock);
        }
    }
    --mIdleThreads;
    --mThreads;
    mServed.notify_all();
}

void ReadingThreads::Wait(std::unique_lock<std::mutex>& ioLock) {
    if (mLater.empty() && mDue.empty()) return mWork.wait(ioLock);
    mWork.wait_for(ioLock, mLater.empty() ? kPoll : kLater);
    for (const ReaderPtr& reader : mLater) MakeDue(reader);
    mLater.clear();
}

void ReadingThreads::Serve(std::unique_lock<std::mutex>& ioLock, ReaderPtr inReader) {
    const std::shared_ptr<Drive> drive = inReader->mDrive;
    inReader->mServedSince = GetNow();
    DropFromLists(*inReader);
    inReader->mIsServed = true;
    inReader->mIsAskedAgain = false;
    ++drive->threads;
    if (FindMostUrgent()) mWork.notify_one();
    ioLock.unlock();
    Reader::Result result = Reader::kLater;
    try {
        result = inReader->Serve();
    } catch (...) {  // whatever a format plug-in throws
        vidavad::debug::TraceFailure("Reading ahead goes on after an error");
    }
    ioLock.lock();
    --drive->threads;
    drive->lastAnswer = GetNow();
    inReader->mServedSince = 0;
    inReader->mIsServed = false;
    std::erase(mBehind, inReader.get());
    if (inReader->mIsLeft)
        CloseOnMainThread(ioLock, std::move(inReader));
    else if (inReader->mIsGone)
        inReader.reset();
    else if (result == Reader::kMore || inReader->mIsAskedAgain)
        MakeDue(inReader);
    else if (result == Reader::kLater)
        mLater.push_back(std::move(inReader));
    mServed.notify_all();
    ServiceThread::ForPlayback().Wake();  // it may have waited for this
}

void ReadingThreads::CloseOnMainThread(std::unique_lock<std::mutex>& ioLock, ReaderPtr inReader) {
    if (mEnds) return mStranded.push_back(std::move(inReader));
    ioLock.unlock();
    MainThread::CallFunction([reader = std::move(inReader)] { reader->Close(); });
    ioLock.lock();
}

void ReadingThreads::End() {
    std::unique_lock lock(mLock);
    mEnds = true;
    mWork.notify_all();
    mServed.wait_for(lock, kLongestWaitForEnd, [this] { return mThreads == 0; });
}

}  // namespace zedevirav
