#pragma once

#include "vtbackend/layers/vidavad/Clock.h"
#include "vtbackend/layers/vidavad/RefCounting.h"
#include "vtbackend/layers/vidavad/Types.h"

#include <boost/function.hpp>
#include <boost/smart_ptr/intrusive_ptr.hpp>

#include <array>
#include <atomic>
#include <chrono>
#include <condition_variable>
#include <cstdint>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <utility>
#include <vector>

namespace vidavad::threads {
class AsyncExecutor;
}

namespace vtb::afs {

class AudioFileSource;
class Drive;

/// While it lives, the calling thread calls no drive itself: it asks the drive's own threads, waits as long as the
/// drive answers anything, and not at all for one that has been silent for a while. What it asked for goes on without
/// it. So ten documents on one sleeping drive cost one wait.
///
/// A thread without one calls the drives itself, for as long as they need.
class Patience {
public:
    /// kShortly: no longer than others wait for a silent drive, also when it answers all the time.
    /// kLastChance: ten times as long.
    /// kTheEnd: it waits for every answer, but for a silent drive no longer than the last chance when the engine ends.
    enum class Until { kSilence, kShortly, kLastChance, kTheEnd };
    explicit Patience(Until inUntil = Until::kSilence);
    ~Patience();
    Patience(const Patience&) = delete;
    Patience& operator=(const Patience&) = delete;

    static bool IsOnThisThread();
    /// The drive that was not waited for; null: all have answered.
    const boost::intrusive_ptr<Drive>& GetSleeper() const { return mSleeper; }
    /// A file that could not be read; null: all could.
    const boost::intrusive_ptr<AudioFileSource>& GetMissing() const { return mMissing; }
    static void NoteMissing(const boost::intrusive_ptr<AudioFileSource>& inFile);  // for the calling thread

    /// From here on nobody waits for a silent drive without end; or again.
    static void SetEngineEnds(bool inEnds);
    /// Half a second, unless a program is slower than any disk, as tests under a sanitizer are.
    static void SetLongestSilence(std::chrono::milliseconds inLimit);
    /// How long the end of the engine waits: ten times as long.
    static std::chrono::milliseconds GetLastChance();

private:
    friend class Drive;
    std::chrono::nanoseconds GetLongestSilence() const;

    Patience* const mOuter;
    const Until mUntil;
    boost::intrusive_ptr<Drive> mSleeper;
    boost::intrusive_ptr<AudioFileSource> mMissing;
};

/// Whether a drive answers, or one file there, as far as can be told from what it was asked.
class Answers {
public:
    /// A scope around calls that may wait for it.
    class Call {
    public:
        explicit Call(Answers& ioAnswers);
        ~Call();
        Call(const Call&) = delete;
        Call& operator=(const Call&) = delete;

    private:
        Answers& mAnswers;
    };
    bool AreAwaited() const { return mCalls > 0; }
    bool AreMissingFor(std::chrono::nanoseconds inLimit) const;  // it was asked something, and has answered nothing
    void NoteOne();

private:
    std::atomic<int> mCalls{0};
    std::atomic<vidavad::threads::Clock::Nanoseconds> mLast{0};
};

/// One volume, and the threads that wait for it.
///
/// Any thread may call it. What is posted owns all that it uses, since whoever asked for it may be gone.
class Drive : public vidavad::utility::RefCountedObject {
public:
    using Ptr = boost::intrusive_ptr<Drive>;
    using Work = boost::function<void()>;
    /// Several things are read at a time, and one is written. Writing goes on while somebody waits until all is there
    /// for good. Recordings that begin and files that end have a thread of their own, which asks the others.
    enum Lane { kReading, kWriting, kSyncing, kClosing };

    /// By what the system knows of its mounts; never asks the drive.
    static Ptr Of(const vidavad::UTF16String& inPath);
    static void FollowLinksTo(const vidavad::UTF16String& inPath);  // of a file that was just opened: asks its drive
    static Ptr OfTempFolder(std::uint32_t inNumber);                // 1, 2, 3: counts as a drive of its own
    static void LetGoOfIdle();                                      // the engine ends: their threads end too
    static std::uint64_t FindDevice(const std::string& inPath);     // 0: none is known

    void Post(Lane inLane, Work inWork);
    /// Once the drive answers again.
    void PostWhenAwake(Work inWork);
    /// What the function gives, which must not throw; inOtherwise when the caller has no more patience.
    template <class Result, class Function>
    Result Ask(Lane inLane, Result inOtherwise, Function inFunction);
    /// For something that is asked for on the lane: returns when it is there. False when the caller has no more
    /// patience, with the drive or with the file that is asked.
    bool WaitFor(Lane inLane, std::unique_lock<std::mutex>& ioLock, std::condition_variable& ioTold,
                 const boost::function<bool()>& inIsThere, const Answers* inOfFile = nullptr);
    /// The calling thread waits for these no more.
    bool HasLostPatience(const Answers& inAnswers);
    bool HasLostPatience(Lane inLane) { return HasLostPatience(mLanes[inLane].answers); }
    /// It was asked something, and has answered nothing for a while.
    bool IsSilent(Lane inLane) const;

    /// A pass over all that is to be written. True for the first who asks for one; the pass then begins with EndAsking.
    bool AskForPass() { return !mIsPassAskedFor.exchange(true); }
    void EndAsking() { mIsPassAskedFor = false; }

private:
    struct Threads {
        std::shared_ptr<vidavad::threads::AsyncExecutor> executor;
        Answers answers;
    };
    class Call {
    public:
        Call(Drive& ioDrive, Lane inLane);
        ~Call();
        Call(const Call&) = delete;
        Call& operator=(const Call&) = delete;

    private:
        Drive& mDrive;
        std::optional<Answers::Call> mCall;
    };

    Drive();
    static Ptr Find(std::uint64_t inNumber);
    bool IsSilentFor(Lane inLane, std::chrono::nanoseconds inLimit) const;
    bool IsAsked() const;
    bool IsOnThread(Lane inLane) const;  // else it would wait for itself

    std::array<Threads, 4> mLanes;
    std::atomic<bool> mIsPassAskedFor{false};
    std::mutex mWhenAwakeMutex;
    std::vector<Work> mWhenAwake;
};

template <class Result, class Function>
Result Drive::Ask(Lane inLane, Result inOtherwise, Function inFunction) {
    if (IsOnThread(inLane)) return inFunction();
    if (!Patience::IsOnThisThread()) {
        const Call call(*this, inLane);
        return inFunction();
    }
    struct Answer {
        std::mutex mutex;
        std::condition_variable told;
        std::optional<Result> result;
    };
    /// Tells whoever waits, whichever way it ends, and when nothing of the function is left.
    struct Question {
        Question(Function inFunction, Result inOtherwise, std::shared_ptr<Answer> inAnswer)
            : function(std::move(inFunction)), result(std::move(inOtherwise)), answer(std::move(inAnswer)) {}
        ~Question() {
            function.reset();
            const std::lock_guard lock(answer->mutex);
            answer->result = std::move(result);
            answer->told.notify_all();
        }
        std::optional<Function> function;
        Result result;
        const std::shared_ptr<Answer> answer;
    };
    const auto answer = std::make_shared<Answer>();
    auto question = std::make_shared<Question>(std::move(inFunction), inOtherwise, answer);
    Post(inLane, [question = std::move(question)] { question->result = (*question->function)(); });
    std::unique_lock lock(answer->mutex);
    const bool isThere = WaitFor(inLane, lock, answer->told, [&] { return answer->result.has_value(); });
    return isThere ? std::move(*answer->result) : std::move(inOtherwise);
}

}  // namespace vtb::afs
