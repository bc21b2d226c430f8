#pragma once

#include "vtbackend/AudioSourceSequence/AudioSourceSequence.h"
#include "vtbackend/layers/vidavad/Executors.h"
#include "vtbackend/layers/vidavad/Locks.h"

#include <boost/smart_ptr/intrusive_ptr.hpp>

#include <cstdint>
#include <functional>
#include <list>
#include <map>
#include <memory>

namespace vtb {

namespace afs {
class AudioFileSource;
class Patience;
}  // namespace afs

/// Scans documents in the background, one at a time, the latest request last. There is one such queue for each kind of
/// scan, and it lives as long as the process.
///
/// Nobody's turn waits for a drive that sleeps or is away: the scan goes on without it, and comes again when the drive
/// answers, or has the file again. Then it does wait, for what still takes long is damaged, and would never come
/// otherwise.
///
/// Any thread may call it. The documents in line are held by nobody here: one that was closed leaves the line, and so
/// holds up no other, nor its file. The one that is scanned is held once: when nobody else has it any more, its scan is
/// cancelled. The lock is not held while a scan runs, nor while a document is let go, which may be its end.
class ScanQueue {
public:
    using Document = boost::intrusive_ptr<AudioSourceSequence>;
    struct Entry {
        Document document;
        bool isFollowed = false;     // somebody is told of its start and end
        bool waitsForDrive = false;  // it comes again
    };

    ScanQueue(const ScanQueue&) = delete;
    ScanQueue& operator=(const ScanQueue&) = delete;

    void Initialize();
    /// Cancels the running scan, waits for its end, and forgets the documents in line.
    void Terminate();
    void Queue(Entry inEntry);
    /// Unless there is no worker yet, a scan runs, or nobody waits.
    void StartNext();
    bool IsPending(const AudioSourceSequence* inDocument);  // in line, and not running yet
    void Leave(const AudioSourceSequence* inDocument);      // for good; also from its destructor
    void SetHighPriority(const Document& inDocument);
    /// Drops the scans of one sort that have not begun, and cancels the one that runs when it is of that sort.
    void CancelAll(bool inFollowed);
    /// For the scan that runs, which asks between blocks.
    bool IsCancelled(const AudioSourceSequence& inDocument);

protected:
    using Job = std::function<void(const Document&)>;

    /// The page lists the documents in line from inFirstNumber up to the number of threads.
    ScanQueue(const char* inPageName, std::uint32_t inFirstNumber)
        : mPageName(inPageName), mFirstNumber(inFirstNumber) {}
    ~ScanQueue() = default;

private:
    /// The scan, which heeds whatever is asked of it from now on. Called with the lock held.
    virtual Job GetJob(const Entry& inEntry) = 0;
    /// The document will not be scanned, or not to the end.
    virtual void Forget(AudioSourceSequence& ioDocument) = 0;
    virtual unsigned GetProgress(const AudioSourceSequence& inDocument) const = 0;
    virtual double GetSecondsLeft(const AudioSourceSequence& inDocument) const = 0;

    /// Whoever takes one out, or looks at it without the lock, first holds it.
    struct Waiting {
        AudioSourceSequence* document;
        bool isFollowed, waitsForDrive;
        Entry Hold() const {
            return {document->TryAddRef() ? Document(document, false) : Document(), isFollowed, waitsForDrive};
        }
    };

    void Run(const Entry& inEntry, const Job& inJob);
    /// When not all of the document could be read.
    void ComeAgainLater(const Entry& inEntry, const afs::Patience& inPatience);
    void LookForFile(const boost::intrusive_ptr<afs::AudioFileSource>& inFile, AudioSourceSequence* inDocument);
    void ComeAgain(AudioSourceSequence* inDocument);
    void EndRun();
    void ForgetAll(const std::list<Entry>& inEntries);
    void Erase(const AudioSourceSequence* inDocument) VT_REQUIRES(mMutex);
    std::list<Waiting>::iterator Find(const AudioSourceSequence* inDocument) VT_REQUIRES(mMutex);
    void WritePage(vidavad::UTF16StringStream& ioPage);

    const char* const mPageName;
    const std::uint32_t mFirstNumber;

    vidavad::threads::CheckedMutex mMutex;
    std::shared_ptr<vidavad::threads::AsyncExecutor> mExecutor VT_GUARDED_BY(mMutex);  // one thread
    std::list<Waiting> mPending VT_GUARDED_BY(mMutex);                                 // a document at most once
    std::map<const AudioSourceSequence*, bool> mLeftOut VT_GUARDED_BY(mMutex);         // come again; are followed
    std::shared_ptr<const Entry> mRunning VT_GUARDED_BY(mMutex);
    bool mIsCancelled VT_GUARDED_BY(mMutex) = false;  // the running scan
};

}  // namespace vtb
