/*
 * Runs one scan after the other on an executor with a single thread. Queue puts a document at the
 * end of mPending, StartNext turns the first one that still lives into mRunning, and EndRun clears
 * that and calls StartNext again. A scan that missed a drive or file leaves its document in
 * mLeftOut, until ComeAgain queues it once more. mMutex guards all of this; documents are released
 * and Forget is called outside it, because a document that ends calls Leave, which takes the lock.
 */
#include "vtbackend/AudioSourceSequence/ScanQueue.h"

#include "vtbackend/AudioFileSubSystem/AudioFileSource.h"
#include "vtbackend/AudioFileSubSystem/Drive.h"
#include "vtbackend/AudioSourceSequence/AudioSourceSequence.h"
#include "vtbackend/layers/vidavad/Debug.h"

#include <algorithm>
#include <utility>

namespace vtb {

void ScanQueue::Initialize() {
    {
        const vidavad::threads::ScLock lock(mMutex);
        // Documents queued earlier stay in line until something calls StartNext.
        mExecutor = vidavad::threads::CreateSubExecutor(vidavad::threads::CreateIOBoundExecutor(), 1);
    }
    vidavad::debug::RegisterDebugMonitorCallback(mPageName,
                                                 [this](vidavad::UTF16StringStream& ioPage) { WritePage(ioPage); });
}

void ScanQueue::Terminate() {
    vidavad::debug::UnregisterDebugMonitorCallback(mPageName);
    std::shared_ptr<vidavad::threads::AsyncExecutor> executor;
    {
        const vidavad::threads::ScLock lock(mMutex);
        executor.swap(mExecutor);  // nothing new starts
        // The running scan sees this when it next asks IsCancelled.
        mIsCancelled = true;
    }
    if (executor) {
        executor->Terminate();
        // Without the lock, which the scan needs for IsCancelled and EndRun.
        executor->WaitUntilDrained();
    }
    std::list<Entry> dropped;
    {
        const vidavad::threads::ScLock lock(mMutex);
        for (const Waiting& waiting : mPending) dropped.push_back(waiting.Hold());
        mPending.clear();
        mLeftOut.clear();
        // A scan that the executor has thrown away did not end itself.
        if (const auto running = std::exchange(mRunning, nullptr)) dropped.push_back(*running);
        // Reset here too, as EndRun does not come for a scan that was thrown away.
        mIsCancelled = false;
    }
    ForgetAll(dropped);
}

void ScanQueue::ForgetAll(const std::list<Entry>& inEntries) {
    // An entry is empty when its document was already ending and could not be held.
    for (const Entry& entry : inEntries)
        if (entry.document) Forget(*entry.document);
}

void ScanQueue::Queue(Entry inEntry) {
    {
        const vidavad::threads::ScLock lock(mMutex);
        // Keeps a document in line at most once, and moves a repeated request to the end.
        Erase(inEntry.document.get());
        mPending.push_back({inEntry.document.get(), inEntry.isFollowed, inEntry.waitsForDrive});
    }
    StartNext();
}

void ScanQueue::StartNext() {
    // Were it released under the lock, a document ending with it would call Leave and wait for
    // that same lock.
    std::shared_ptr<const Entry> next;  // outlives the lock
    const vidavad::threads::ScLock lock(mMutex);
    // Goes round again only when the front document was ending; a started scan sets mRunning and
    // so ends the loop.
    while (mExecutor && !mRunning && !mPending.empty()) {
        next = std::make_shared<const Entry>(mPending.front().Hold());
        if (next->document) {  // otherwise it is just ending
            // The job may begin before mRunning is set, but its first step, IsCancelled, waits for
            // the lock held here.
            mExecutor->CallAsynchronously([this, next, job = GetJob(*next)] { Run(*next, job); });
            mRunning = next;
        }
        mPending.pop_front();
    }
}

/// The executor's job. The next one starts however this one ends.
void ScanQueue::Run(const Entry& inEntry, const Job& inJob) {
    struct End {
        ScanQueue& queue;
        ~End() { queue.EndRun(); }
    };
    // Its destructor calls EndRun on the early return and after an exception as well.
    const End end{*this};
    if (IsCancelled(*inEntry.document)) {
        // A document that is back in line will still be scanned, so it is not forgotten.
        if (!IsPending(inEntry.document.get())) Forget(*inEntry.document);
        return;
    }
    using Until = afs::Patience::Until;
    // Made before the job and asked afterwards what was missed. The first time it waits until
    // kSilence, the second time until kTheEnd.
    const afs::Patience patience(inEntry.waitsForDrive ? Until::kTheEnd : Until::kSilence);
    inJob(inEntry.document);
    ComeAgainLater(inEntry, patience);
}

void ScanQueue::ComeAgainLater(const Entry& inEntry, const afs::Patience& inPatience) {
    const afs::Drive::Ptr& sleeper = inPatience.GetSleeper();
    const boost::intrusive_ptr<afs::AudioFileSource>& file = inPatience.GetMissing();
    if (!sleeper && !file) return;
    const auto isDamaged = [&] {
        return file->GetDrive()->Ask(afs::Drive::kReading, true, [file] { return file->IsWhole(); });
    };
    // The second time, only a file that is still not whole is worth another wait. One that is
    // whole and was missed all the same counts as damaged.
    if (inEntry.waitsForDrive && (!file || isDamaged())) return;
    AudioSourceSequence* const document = inEntry.document.get();
    {
        const vidavad::threads::ScLock lock(mMutex);
        // False from insert_or_assign means that the document was left out already. A wait for it
        // is under way, so only its isFollowed is renewed and no second wait begins.
        const bool isAwaited = !mLeftOut.insert_or_assign(document, inEntry.isFollowed).second;
        if (isAwaited) return;  // since another scan, when it was edited meanwhile
    }
    // The bare pointer does not keep the document alive. It serves as a key into mLeftOut and is
    // followed only while found there, and Leave removes it.
    if (sleeper)
        sleeper->PostWhenAwake([this, document] { ComeAgain(document); });
    else
        LookForFile(file, document);
}

/// Once a second, as long as the document is there.
void ScanQueue::LookForFile(const boost::intrusive_ptr<afs::AudioFileSource>& inFile, AudioSourceSequence* inDocument) {
    constexpr std::uint32_t kMilliseconds = 1000;
    const auto look = [=, this] { inFile->IsWhole() ? ComeAgain(inDocument) : LookForFile(inFile, inDocument); };
    // The executor only times the wait, and the look itself is posted to the drive, so the one
    // scanning thread is not kept busy with it. Each failed look comes back here, until the file
    // is whole, the document has left or the executor is gone.
    const auto ask = [=] { inFile->GetDrive()->Post(afs::Drive::kReading, look); };
    const vidavad::threads::ScLock lock(mMutex);
    if (mExecutor && mLeftOut.contains(inDocument)) mExecutor->CallAsynchronously(ask, kMilliseconds);
}

/// Unless it has left meanwhile.
void ScanQueue::ComeAgain(AudioSourceSequence* inDocument) {
    // Outside the lock, because Queue takes it again.
    Entry again;
    {
        const vidavad::threads::ScLock lock(mMutex);
        const auto leftOut = mLeftOut.extract(inDocument);
        // Found under the lock, so the document has not got through Leave yet; Hold decides
        // whether it can still be had. The true makes this turn wait for the drive.
        if (leftOut) again = Waiting{inDocument, leftOut.mapped(), true}.Hold();
    }
    if (again.document) Queue(again);
}

bool ScanQueue::IsCancelled(const AudioSourceSequence& inDocument) {
    const vidavad::threads::ScLock lock(mMutex);
    // Not shared means that the queue's own reference is the last one, so nobody is left to want
    // the result.
    return mIsCancelled || (mRunning && mRunning->document == &inDocument && !inDocument.IsShared());
}

void ScanQueue::EndRun() {
    // Takes over what may be the last reference and drops it after the lock, as the document's
    // destructor calls Leave.
    std::shared_ptr<const Entry> ended;
    {
        const vidavad::threads::ScLock lock(mMutex);
        std::swap(ended, mRunning);
        mIsCancelled = false;
    }
    StartNext();
}

std::list<ScanQueue::Waiting>::iterator ScanQueue::Find(const AudioSourceSequence* inDocument) {
    return std::find_if(mPending.begin(), mPending.end(),
                        [&](const Waiting& inWaiting) { return inWaiting.document == inDocument; });
}

bool ScanQueue::IsPending(const AudioSourceSequence* inDocument) {
    const vidavad::threads::ScLock lock(mMutex);
    return Find(inDocument) != mPending.end();
}

void ScanQueue::Leave(const AudioSourceSequence* inDocument) {
    const vidavad::threads::ScLock lock(mMutex);
    Erase(inDocument);
    mLeftOut.erase(inDocument);
}

void ScanQueue::Erase(const AudioSourceSequence* inDocument) {
    if (const auto found = Find(inDocument); found != mPending.end()) mPending.erase(found);
}

void ScanQueue::SetHighPriority(const Document& inDocument) {
    const vidavad::threads::ScLock lock(mMutex);
    const auto found = Find(inDocument.get());
    // Only changes the order in line; the running scan goes on, and a document that is not in line
    // is ignored.
    if (found != mPending.end()) mPending.splice(mPending.begin(), mPending, found);
}

void ScanQueue::CancelAll(bool inFollowed) {
    std::list<Entry> dropped;
    {
        const vidavad::threads::ScLock lock(mMutex);
        std::erase_if(mPending, [&](const Waiting& inWaiting) {
            // Held here, so that it can be forgotten after the lock is released.
            if (inWaiting.isFollowed == inFollowed) dropped.push_back(inWaiting.Hold());
            return inWaiting.isFollowed == inFollowed;
        });
        if (mRunning && mRunning->isFollowed == inFollowed) mIsCancelled = true;
    }
    ForgetAll(dropped);
}

void ScanQueue::WritePage(vidavad::UTF16StringStream& ioPage) {
    // The documents in line are read without being held: one that ends needs this lock to leave.
    const vidavad::threads::ScLock lock(mMutex);
    if (!mExecutor) return;
    const std::uint32_t threadCount = mExecutor->GetThreadCount();
    ioPage << "Thread Count:  " << threadCount << "\r\n"
           << "Terminated:  " << (mExecutor->IsTerminated() ? "True" : "False") << "\r\n"
           << "Running Operation:\r\n";
    if (mRunning) {
        const AudioSourceSequence& document = *mRunning->document;
        ioPage << "\t" << document.GetName() << "\tProgress:  " << GetProgress(document)
               << "%\tRemaining:  " << GetSecondsLeft(document) << "s\r\n";
    }
    ioPage << "Pending Operations:  " << std::uint64_t{mPending.size()} << "\r\n";
    std::uint32_t number = mFirstNumber;
    for (const Waiting& waiting : mPending) {
        // With one thread, a first number of 1 lists one document and a first number of 2 lists
        // none.
        if (number > threadCount) break;  // the next ones to start
        ioPage << "\t[" << number++ << "] " << waiting.document->GetName() << "\r\n";
    }
}

}  // namespace vtb
