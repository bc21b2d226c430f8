/// A thread that serves clients in turn, and is woken without waiting.
#pragma once

#include <boost/function.hpp>

#include <atomic>
#include <condition_variable>
#include <cstddef>
#include <cstdint>
#include <mutex>
#include <thread>
#include <vector>

#include <semaphore.h>

namespace zedevirav {

/// One thread for many clients, which starts with the first of them.
///
/// Any thread may call it. Wake is for the render side too: it neither locks nor waits. Serving takes no memory.
class ServiceThread {
public:
    class Client {
    public:
        enum Result { kDone, kMore, kLater };  ///< kLater: after a moment, or when somebody calls Wake

        /// Whether something has changed since it was served. Any thread may ask, with locks of others held: it reads
        /// atomic values only.
        virtual bool HasWork() const = 0;
        virtual Result Serve() = 0;

    protected:
        ~Client() = default;

    private:
        friend class ServiceThread;
        bool mIsDue = false, mAsksAgain = false;
    };

    /// The one that finds out what is to be read ahead, the one that starts and stops playback, and the one that writes
    /// what is recorded.
    static ServiceThread& ForReading();
    static ServiceThread& ForPlayback();
    static ServiceThread& ForRecording();

    ServiceThread();
    ~ServiceThread();
    ServiceThread(const ServiceThread&) = delete;
    ServiceThread& operator=(const ServiceThread&) = delete;

    void Add(Client& ioClient);
    /// Returns when nobody serves it any more, or at once from its own Serve, which then must not touch it again.
    void Remove(Client& ioClient);
    /// Asks all clients whether they have work.
    void Wake();
    /// Waits for a condition that becomes true when a client is served. It reads atomic values only.
    void WaitUntil(const boost::function<bool()>& inCondition);
    /// Returns when whoever is served at the moment no longer is; at once on its own thread.
    void PassThrough();
    /// Whether it serves the caller.
    bool IsThisThread();
    /// Ends the thread, unless there are clients.
    void EndIfUnused();

private:
    bool IsOnOwnThread() const { return mThread.get_id() == std::this_thread::get_id(); }
    void Run();
    void FindDueClients();
    Client* GetNextClient();
    void Serve(std::unique_lock<std::mutex>& ioLock, Client& ioClient);
    void Sleep(bool inBriefly);

    sem_t mWakeUp;
    std::atomic<bool> mWoken{false};

    std::mutex mLock;  ///< guards everything below and the clients' marks; not held while a client is served
    std::condition_variable mServed;
    std::vector<Client*> mClients;
    std::size_t mTurn = 0;  ///< whose it was last
    std::uint64_t mServedCount = 0;
    Client* mServedClient = nullptr;  ///< null again when it is removed meanwhile
    bool mIsServing = false, mSomeAskAgain = false, mEnds = false;
    std::thread mThread;  ///< none before the first client, and while it ends
};

}  // namespace zedevirav
