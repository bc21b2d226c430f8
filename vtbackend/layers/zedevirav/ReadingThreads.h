#pragma once

#include <boost/function.hpp>

#include <atomic>
#include <chrono>
#include <condition_variable>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <mutex>
#include <vector>

namespace zedevirav {

/// The threads that read ahead. Whoever is heard soonest is served first.
///
/// A drive may sleep, or lie behind a network that is gone. It then holds a few threads, and whoever reads from another
/// one gets others; nobody waits for it, for what it should give counts as silent.
class ReadingThreads {
    struct Drive;

public:
    /// The second number counts when the first ones get no answer: perhaps it is not the drive, but some of its files.
    static constexpr std::size_t kThreadsPerDrive = 4, kMostThreadsPerDrive = 16;

    /// What is served, by one thread at a time.
    class Reader {
    public:
        enum Result { kDone, kMore, kLater };  ///< kLater: after a moment

        virtual ~Reader() = default;
        virtual Result Serve() = 0;
        /// Lower values are served first, equal ones in turn.
        virtual std::int64_t GetUrgency() const = 0;
        /// Whether what it gives is needed soon, and so nobody else should use the drives.
        virtual bool IsBehind() const { return false; }
        /// The same for all who read from one drive; 0: nobody else does. Asked once.
        virtual std::uint64_t GetDrive() const = 0;
        /// Lets go of what it reads from. Nobody serves it any more.
        virtual void Close() = 0;

        /// For the render side too: whether nobody should wait any longer for what it reads.
        bool IsLate() const;

    private:
        friend class ReadingThreads;

        // Guarded by the threads' lock
        bool mIsServed = false, mIsAskedAgain = false, mIsGone = false, mIsLeft = false;
        std::int64_t mUrgency = 0;      ///< when it became due
        std::shared_ptr<Drive> mDrive;  ///< from the first request on

        std::atomic<const Drive*> mAwaited{nullptr};  ///< its drive, while it is due
        std::atomic<std::int64_t> mServedSince{0};    ///< 0: it is not
    };
    using ReaderPtr = std::shared_ptr<Reader>;

    /// Never destroyed: a host may release its last player at the very end of the process.
    static ReadingThreads& Instance();

    /// What takes longer to read counts as silent. A second, unless a program is slower than any disk, as tests under a
    /// sanitizer are.
    static void SetPatience(std::chrono::milliseconds inLimit) { sPatience = inLimit; }

    /// Serves it soon, and once more when it is being served just now. One thread at a time asks for the same reader.
    void Request(const ReaderPtr& inReader);
    /// Closes it, for it is served no more. When a thread is still in the middle of it, perhaps for long, that thread
    /// sees to it in the end, on the main thread; nobody waits.
    void Remove(Reader& ioReader);
    /// Waits for a condition that becomes true when somebody has been served, or is late. It reads atomic values only.
    void WaitUntil(const boost::function<bool()>& inCondition);
    void Notify();  ///< whoever waits looks again
    /// For work that has time, between two pieces: waits until nobody is behind, but not for ever.
    void GiveWay(std::chrono::milliseconds inAtMost = std::chrono::milliseconds(250));
    /// Ends the threads. Those that a drive holds end by themselves.
    void End();

private:
    ReadingThreads() = default;

    static std::atomic<std::chrono::milliseconds> sPatience;

    std::shared_ptr<Drive> FindDrive(std::uint64_t inNumber);
    void MakeDue(const ReaderPtr& inReader);
    void DropFromLists(Reader& ioReader);
    ReaderPtr FindMostUrgent() const;
    void StartThread();
    void Run();
    void Wait(std::unique_lock<std::mutex>& ioLock);
    void Serve(std::unique_lock<std::mutex>& ioLock, ReaderPtr inReader);
    void CloseOnMainThread(std::unique_lock<std::mutex>& ioLock, ReaderPtr inReader);

    std::mutex mLock;  ///< guards everything below and the readers' marks; not held while one is served
    std::condition_variable mWork, mServed;
    std::vector<std::shared_ptr<Drive>> mDrives;
    std::vector<ReaderPtr> mDue, mLater;  ///< in the order in which they came
    std::vector<const Reader*> mBehind;
    std::size_t mThreads = 0, mIdleThreads = 0;
    bool mEnds = false;
    std::vector<ReaderPtr> mStranded;  ///< what ended after everything else had
};

}  // namespace zedevirav
