#include "vtbackend/layers/zedevirav/ServiceThreads.h"

#include "vtbackend/layers/vidavad/Denormals.h"
#include "vtbackend/layers/vidavad/Failures.h"

#include <exception>
#include <thread>

#include <time.h>

namespace zedevirav {

namespace {

constexpr unsigned kPlanningThreads = 1, kPlaybackThreads = 1, kRecordingThreads = 1;
// Real time, whatever the engine's clock does: this wait is for other threads, not for a moment.
constexpr long kLaterInNanoseconds = 2'000'000;

/// The client that the calling thread is serving; null again when it is removed meanwhile.
thread_local const ServiceThreads::Client* tServed = nullptr;
/// Whose thread the calling one is.
thread_local const ServiceThreads* tThreads = nullptr;

}  // namespace

struct ServiceThreads::Threads {
    std::vector<std::thread> all;
    bool end = false;
};

// Never destroyed: a host may release its last player at the very end of the process.
ServiceThreads& ServiceThreads::ForReading() {
    static auto* const threads = new ServiceThreads(kPlanningThreads);
    return *threads;
}

ServiceThreads& ServiceThreads::ForPlayback() {
    static auto* const threads = new ServiceThreads(kPlaybackThreads);
    return *threads;
}

ServiceThreads& ServiceThreads::ForRecording() {
    static auto* const threads = new ServiceThreads(kRecordingThreads);
    return *threads;
}

ServiceThreads::ServiceThreads(unsigned inThreadCount) : mThreadCount(inThreadCount) {
    ::sem_init(&mWakeUp, 0, 0);
}

ServiceThreads::~ServiceThreads() {
    EndIfUnused();
    ::sem_destroy(&mWakeUp);
}

void ServiceThreads::Add(Client& ioClient) {
    std::unique_lock lock(mLock);
    mServed.wait(lock, [this] { return !mThreads || !mThreads->end; });  // those that end would share the wake-ups
    if (!mThreads) StartThreads();
    Client::List list{{{}, &ioClient}};
    mClients.push_back(&ioClient);
    ioClient.mEntry = list.extract(list.begin());
    ioClient.mIsClient = true;
}

/// Throws when not even one can be started.
void ServiceThreads::StartThreads() {
    auto threads = std::make_unique<Threads>();
    threads->all.reserve(mThreadCount);
    try {
        while (threads->all.size() < mThreadCount) threads->all.emplace_back([this, &all = *threads] { Run(all); });
    } catch (const std::exception&) {
        if (threads->all.empty()) throw;  // else those that exist do the work
    }
    mThreads = std::move(threads);
}

void ServiceThreads::Remove(Client& ioClient) {
    std::unique_lock lock(mLock);
    std::erase(mClients, &ioClient);
    ioClient.mIsClient = false;
    DropFromDue(ioClient);
    if (tServed == &ioClient) {
        tServed = nullptr;
        return;
    }
    mServed.wait(lock, [&] { return !ioClient.mIsServed; });
}

void ServiceThreads::EndIfUnused() {
    std::unique_lock lock(mLock);
    if (!mClients.empty() || !mThreads || mThreads->end) return;
    mThreads->end = true;
    lock.unlock();
    for (std::size_t i = 0; i < mThreads->all.size(); ++i) ::sem_post(&mWakeUp);
    for (std::thread& thread : mThreads->all) thread.join();
    lock.lock();
    mThreads.reset();
    mServed.notify_all();
}

void ServiceThreads::Wake() {
    if (!mWoken.exchange(true)) ::sem_post(&mWakeUp);
}

void ServiceThreads::WaitUntil(const boost::function<bool()>& inCondition) {
    std::unique_lock lock(mLock);
    mServed.wait(lock, inCondition);
}

void ServiceThreads::PassThrough() {
    if (tThreads == this) return;
    std::unique_lock lock(mLock);
    mServed.wait(lock, [this, count = mServedCount] { return !mIsServing || mServedCount != count; });
}

void ServiceThreads::Run(Threads& inThreads) {
    tThreads = this;
    const vidavad::DenormalsAreZero scope;  // clients stretch and mix what they read
    std::unique_lock lock(mLock);
    while (!inThreads.end) {
        if (mWoken.exchange(false)) CollectDueClients();
        if (!mDue.empty()) {
            Serve(lock);
            continue;
        }
        const bool briefly = std::exchange(mSomeAskAgain, false);
        lock.unlock();
        Sleep(briefly);
        if (briefly) mWoken = true;
        lock.lock();
    }
}

void ServiceThreads::Serve(std::unique_lock<std::mutex>& ioLock) {
    Client& client = *mDue.begin()->second;
    DropFromDue(client);
    if (!mDue.empty()) ::sem_post(&mWakeUp);  // for another thread
    client.mIsServed = true;
    tServed = &client;
    mIsServing = true;
    ioLock.unlock();
    Client::Result result = Client::kLater;
    try {
        result = client.Serve();
    } catch (...) {  // whatever a format plug-in throws
        vidavad::debug::TraceFailure("Playback goes on after an error");
    }
    ioLock.lock();
    mIsServing = false;
    ++mServedCount;
    mServed.notify_all();
    if (!std::exchange(tServed, nullptr)) return;
    client.mIsServed = false;
    // What came while it was served has not been seen: it was no use to ask it then.
    if (client.mIsClient && (result == Client::kMore || (result == Client::kDone && client.HasWork()))) MakeDue(client);
    client.mAsksAgain = result == Client::kLater;
    mSomeAskAgain |= client.mAsksAgain;
}

void ServiceThreads::CollectDueClients() {
    for (Client* client : mClients)
        if (!client->mIsDue && !client->mIsServed && (client->mAsksAgain || client->HasWork())) MakeDue(*client);
}

void ServiceThreads::MakeDue(Client& ioClient) {
    ioClient.mIsDue = true;
    ioClient.mPlace = {ioClient.GetUrgency(), ++mDueCount};
    ioClient.mEntry.key() = ioClient.mPlace;
    mDue.insert(std::move(ioClient.mEntry));
}

void ServiceThreads::DropFromDue(Client& ioClient) {
    if (std::exchange(ioClient.mIsDue, false)) ioClient.mEntry = mDue.extract(ioClient.mPlace);
}

void ServiceThreads::Sleep(bool inBriefly) {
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
