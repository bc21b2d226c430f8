#include "vtbackend/layers/zedevirav/ServiceThread.h"

#include "vtbackend/layers/vidavad/Denormals.h"
#include "vtbackend/layers/vidavad/Failures.h"

#include <utility>

#include <time.h>

namespace zedevirav {

namespace {

// Real time, whatever the engine's clock does: this wait is for other threads, not for a moment.
constexpr long kLaterInNanoseconds = 2'000'000;

}  // namespace

// Never destroyed: a host may release its last player at the very end of the process.
ServiceThread& ServiceThread::ForReading() {
    static auto* const thread = new ServiceThread;
    return *thread;
}

ServiceThread& ServiceThread::ForPlayback() {
    static auto* const thread = new ServiceThread;
    return *thread;
}

ServiceThread& ServiceThread::ForRecording() {
    static auto* const thread = new ServiceThread;
    return *thread;
}

ServiceThread::ServiceThread() {
    ::sem_init(&mWakeUp, 0, 0);
}

ServiceThread::~ServiceThread() {
    EndIfUnused();
    ::sem_destroy(&mWakeUp);
}

void ServiceThread::Add(Client& ioClient) {
    std::unique_lock lock(mLock);
    mServed.wait(lock, [this] { return !mEnds; });  // it would take the wake-ups
    if (!mThread.joinable()) mThread = std::thread([this] { Run(); });
    mClients.push_back(&ioClient);
}

void ServiceThread::Remove(Client& ioClient) {
    std::unique_lock lock(mLock);
    std::erase(mClients, &ioClient);
    if (IsOnOwnThread() && mServedClient == &ioClient) mServedClient = nullptr;
    mServed.wait(lock, [&] { return mServedClient != &ioClient; });
}

void ServiceThread::EndIfUnused() {
    std::unique_lock lock(mLock);
    if (!mClients.empty() || !mThread.joinable()) return;
    std::thread thread = std::move(mThread);
    mEnds = true;
    lock.unlock();
    ::sem_post(&mWakeUp);
    thread.join();
    lock.lock();
    mEnds = false;
    mServed.notify_all();
}

void ServiceThread::Wake() {
    if (!mWoken.exchange(true)) ::sem_post(&mWakeUp);
}

void ServiceThread::WaitUntil(const boost::function<bool()>& inCondition) {
    std::unique_lock lock(mLock);
    mServed.wait(lock, inCondition);
}

void ServiceThread::PassThrough() {
    std::unique_lock lock(mLock);
    if (IsOnOwnThread()) return;
    mServed.wait(lock, [this, count = mServedCount] { return !mIsServing || mServedCount != count; });
}

bool ServiceThread::IsThisThread() {
    const std::lock_guard lock(mLock);
    return IsOnOwnThread();
}

void ServiceThread::Run() {
    const vidavad::DenormalsAreZero scope;  // clients stretch and mix what they read
    std::unique_lock lock(mLock);
    while (!mEnds) {
        if (mWoken.exchange(false)) FindDueClients();
        if (Client* const client = GetNextClient()) {
            Serve(lock, *client);
            continue;
        }
        const bool briefly = std::exchange(mSomeAskAgain, false);
        lock.unlock();
        Sleep(briefly);
        if (briefly) mWoken = true;
        lock.lock();
    }
}

void ServiceThread::FindDueClients() {
    for (Client* client : mClients) client->mIsDue = client->mIsDue || client->mAsksAgain || client->HasWork();
}

auto ServiceThread::GetNextClient() -> Client* {
    for (std::size_t i = 0; i < mClients.size(); ++i) {
        mTurn = (mTurn + 1) % mClients.size();
        if (mClients[mTurn]->mIsDue) return mClients[mTurn];
    }
    return nullptr;
}

void ServiceThread::Serve(std::unique_lock<std::mutex>& ioLock, Client& ioClient) {
    ioClient.mIsDue = false;
    mServedClient = &ioClient;
    mIsServing = true;
    ioLock.unlock();
    Client::Result result = Client::kLater;
    try {
        result = ioClient.Serve();
    } catch (...) {  // whatever a format plug-in throws
        vidavad::debug::TraceFailure("Playback goes on after an error");
    }
    ioLock.lock();
    mIsServing = false;
    ++mServedCount;
    mServed.notify_all();
    if (!std::exchange(mServedClient, nullptr)) return;  // it may be gone
    // What came while it was served has not been seen: it was no use to ask it then.
    ioClient.mIsDue = result == Client::kMore || (result == Client::kDone && ioClient.HasWork());
    ioClient.mAsksAgain = result == Client::kLater;
    mSomeAskAgain |= ioClient.mAsksAgain;
}

void ServiceThread::Sleep(bool inBriefly) {
    if (!inBriefly) {
        ::sem_wait(&mWakeUp);
        return;
    }
    timespec end{};
    ::clock_gettime(CLOCK_MONOTONIC, &end);
    end.tv_nsec += kLaterInNanoseconds;
    if (end.tv_nsec >= 1'000'000'000) {
        end.tv_nsec -= 1'000'000'000;
        ++end.tv_sec;
    }
    ::sem_clockwait(&mWakeUp, CLOCK_MONOTONIC, &end);
}

}  // namespace zedevirav
