#include "AudioSourceSequence/peaks/PeakThreadQueue.h"

#include "AudioSourceSequence/AudioSourceSequence.h"
#include "vidavad/Debug.h"
#include "vidavad/Executors.h"

#include <algorithm>
#include <list>
#include <mutex>

namespace vtb::pk::PeakThreadQueue {

namespace {

using Document = AudioSourceSequence::Ptr;

constexpr char kPage[] = "vtb.pk.PeakThreadQueue";

struct Entry {
    Document document;
    bool notify = false;
};

/// A document is released without the mutex, since that may wait or queue others.
struct State {
    std::mutex mutex;
    std::shared_ptr<vidavad::threads::AsyncExecutor> executor;  // while there is none, nothing starts
    std::list<Entry> pending;                                   // a document at most once
    Entry running;
};

/// Never destroyed: documents left at the end would be released after what they need.
State& GetState() {
    static auto* const state = new State;
    return *state;
}

std::list<Entry>::iterator FindPending(State& ioState, const AudioSourceSequence* inDocument) {
    return std::find_if(ioState.pending.begin(), ioState.pending.end(),
                        [&](const Entry& inEntry) { return inEntry.document == inDocument; });
}

void StartNext();

/// The executor's job. The next one starts however this one ends.
void ScanRunning(const Entry& inEntry) {
    struct End {
        ~End() {
            Entry ended;
            {
                const std::lock_guard lock(GetState().mutex);
                std::swap(ended, GetState().running);
            }
            StartNext();
        }
    };
    const End end;
    AudioSourceSequence::GeneratePeakData(inEntry.document, 0, inEntry.document->GetDuration(), inEntry.notify);
}

void StartNext() {
    State& state = GetState();
    const std::lock_guard lock(state.mutex);
    if (!state.executor || state.running.document || state.pending.empty()) return;
    state.running = std::move(state.pending.front());
    state.pending.pop_front();
    state.executor->CallAsynchronously([entry = state.running] { ScanRunning(entry); });
}

void WritePage(vidavad::UTF16StringStream& outPage) {
    State& state = GetState();
    const std::lock_guard lock(state.mutex);
    if (!state.executor) return;
    const std::uint32_t threadCount = state.executor->GetThreadCount();
    outPage << "Thread Count:  " << threadCount << "\r\n";
    outPage << "Terminated:  " << (state.executor->IsTerminated() ? "True" : "False") << "\r\n";
    outPage << "Running Operation:\r\n";
    if (const Document& document = state.running.document) {
        outPage << "\t" << document->GetName() << "\tProgress:  " << document->GetPeakProgress()
                << "%\tRemaining:  " << document->GetTimeLeftForPeakGenerationInSeconds() << "s\r\n";
    }
    outPage << "Pending Operations:  " << std::uint64_t{state.pending.size()} << "\r\n";
    std::uint32_t index = 0;
    for (const Entry& entry : state.pending) {
        if (index > threadCount) break;  // the next ones to start
        outPage << "\t[" << index++ << "] " << entry.document->GetName() << "\r\n";
    }
}

}  // namespace

void Initialize() {
    {
        const std::lock_guard lock(GetState().mutex);
        GetState().executor = vidavad::threads::CreateSubExecutor(vidavad::threads::CreateIOBoundExecutor(), 1);
    }
    vidavad::debug::RegisterDebugMonitorCallback(kPage, WritePage);
    StartNext();
}

void Terminate() {
    vidavad::debug::UnregisterDebugMonitorCallback(kPage);
    State& state = GetState();
    std::shared_ptr<vidavad::threads::AsyncExecutor> executor;
    std::list<Entry> dropped;
    {
        const std::lock_guard lock(state.mutex);
        executor.swap(state.executor);
        dropped.swap(state.pending);
        if (state.running.document) state.running.document->StopGeneratePeakData();
    }
    if (!executor) return;
    executor->Terminate();
    executor->WaitUntilDrained();
    // A scan that the executor threw away has not ended itself.
    const std::lock_guard lock(state.mutex);
    std::swap(dropped.emplace_back(), state.running);
}

void Queue(Document inDocument, bool inNotify) {
    Entry replaced;
    {
        State& state = GetState();
        const std::lock_guard lock(state.mutex);
        if (const auto found = FindPending(state, inDocument.get()); found != state.pending.end()) {
            replaced = std::move(*found);
            state.pending.erase(found);
        }
        if (state.running.document == inDocument) inDocument->StopReGeneratePeakData();
        state.pending.push_back({std::move(inDocument), inNotify});
    }
    StartNext();
}

bool IsPending(const AudioSourceSequence* inDocument) {
    State& state = GetState();
    const std::lock_guard lock(state.mutex);
    return FindPending(state, inDocument) != state.pending.end();
}

void SetHighPriority(const Document& inDocument) {
    State& state = GetState();
    const std::lock_guard lock(state.mutex);
    const auto found = FindPending(state, inDocument.get());
    if (found != state.pending.end()) state.pending.splice(state.pending.begin(), state.pending, found);
}

void CancelAllRescan() {
    std::list<Entry> dropped;
    {
        State& state = GetState();
        const std::lock_guard lock(state.mutex);
        for (auto entry = state.pending.begin(); entry != state.pending.end();) {
            const auto next = std::next(entry);
            if (entry->notify) dropped.splice(dropped.end(), state.pending, entry);
            entry = next;
        }
        if (state.running.notify) state.running.document->CancelPeakScan();
    }
    for (const Entry& entry : dropped) entry.document->ForgetPeakRequests();
}

}  // namespace vtb::pk::PeakThreadQueue
