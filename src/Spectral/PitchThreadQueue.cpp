#include "Spectral/PitchThreadQueue.h"

#include "AudioSourceSequence/AudioSourceSequence.h"
#include "vidavad/Debug.h"
#include "vidavad/Executors.h"

#include <boost/signals2/connection.hpp>

#include <condition_variable>
#include <list>
#include <memory>
#include <mutex>

namespace vtb::pitch::PitchThreadQueue {

namespace {

using Document = boost::intrusive_ptr<AudioSourceSequence>;
using Executor = vidavad::threads::AsyncThreadedSubExecutor;

constexpr char kPageName[] = "vtb.pitch.PitchThreadQueue";

/// mutex guards everything else. It is not held while a scan runs, nor while a document is let go.
struct State {
    std::mutex mutex;
    std::shared_ptr<Executor> executor;
    std::list<Document> pending;  // oldest first
    Document current;
    boost::signals2::connection finished;  // to the current document's end
    std::condition_variable ended;
};

/// Never destroyed: documents left at the end would be released after what they need.
State& GetState() {
    static auto* const state = new State;
    return *state;
}

void StartNext();

/// Raised by the document on the worker, whether its scan was completed or stopped.
void OnScanFinished(const Document& inDocument) {
    State& state = GetState();
    Document finished;
    boost::signals2::connection connection;
    {
        const std::lock_guard lock(state.mutex);
        if (state.current != inDocument) return;
        finished.swap(state.current);
        connection.swap(state.finished);  // a scan that begins from now on has its own
    }
    state.ended.notify_all();
    connection.disconnect();
    StartNext();
}

/// The executor's job. Whoever has stopped the scan since it was posted has stopped it for good.
void RunScan(const Document& inDocument, unsigned inStopCount) {
    if (inDocument->CountPitchScanStops() != inStopCount) return OnScanFinished(inDocument);
    try {
        AudioSourceSequence::ScanPitchProfile(inDocument, inStopCount);
    } catch (...) {
        OnScanFinished(inDocument);
        throw;  // the executor reports it
    }
}

void StartNext() {
    State& state = GetState();
    const std::lock_guard lock(state.mutex);
    if (!state.executor || state.current || state.pending.empty()) return;
    state.current = std::move(state.pending.front());
    state.pending.pop_front();
    state.finished = state.current->ConnectPitchProfileScanFinishedToQueue([](const AudioSequence::Ptr& inDocument) {
        OnScanFinished(static_cast<AudioSourceSequence*>(inDocument.get()));
    });
    state.executor->CallAsynchronously(
        [document = state.current, stops = state.current->CountPitchScanStops()] { RunScan(document, stops); });
}

/// Called with the lock held.
void StopCurrent(const State& inState) {
    if (inState.current) inState.current->StopScanPitchProfile();
}

void WritePage(vidavad::UTF16StringStream& ioPage) {
    State& state = GetState();
    std::list<Document> documents;  // copies, so that the last references go after the lock
    const std::lock_guard lock(state.mutex);
    documents = state.pending;
    if (!state.executor) return;
    const std::uint32_t threadCount = state.executor->GetThreadCount();
    ioPage << "Thread Count:  " << static_cast<std::int32_t>(threadCount) << "\r\n"
           << "Terminated:  " << (state.executor->IsTerminated() ? "True" : "False") << "\r\n"
           << "Running Operation:\r\n";
    if (state.current) {
        ioPage << "\t" << state.current->GetName() << "\tProgress:  " << state.current->GetPitchProfileProgress()
               << "%\tRemaining:  " << state.current->GetTimeLeftForScanningPitchProfileInSeconds() << "s\r\n";
    }
    ioPage << "Pending Operations:  " << static_cast<std::uint64_t>(documents.size()) << "\r\n";
    std::uint32_t number = 0;
    for (const Document& document : documents) {
        if (++number > threadCount) break;
        ioPage << "\t[" << number << "] " << document->GetName() << "\r\n";
    }
}

}  // namespace

void Initialize() {
    using namespace vidavad::threads;
    {
        const std::lock_guard lock(GetState().mutex);
        GetState().executor = CreateSubExecutor(CreateIOBoundExecutor(), 1);
    }
    vidavad::debug::RegisterDebugMonitorCallback(kPageName, WritePage);
}

void Terminate() {
    vidavad::debug::UnregisterDebugMonitorCallback(kPageName);
    State& state = GetState();
    std::list<Document> dropped;
    std::shared_ptr<Executor> executor;
    {
        std::unique_lock lock(state.mutex);
        dropped.swap(state.pending);
        executor.swap(state.executor);  // nothing new starts
        StopCurrent(state);
        state.ended.wait(lock, [&] { return !state.current; });
    }
    if (!executor) return;
    executor->Terminate();
    executor->WaitUntilDrained();
}

void Queue(const boost::intrusive_ptr<AudioSourceSequence>& inDocument) {
    State& state = GetState();
    {
        const std::lock_guard lock(state.mutex);
        state.pending.remove(inDocument);  // inDocument keeps it alive
        state.pending.push_back(inDocument);
        if (state.current == inDocument) StopCurrent(state);
    }
    StartNext();
}

void CancelAll() {
    State& state = GetState();
    std::list<Document> dropped;
    const std::lock_guard lock(state.mutex);
    dropped.swap(state.pending);
    StopCurrent(state);
}

}  // namespace vtb::pitch::PitchThreadQueue
