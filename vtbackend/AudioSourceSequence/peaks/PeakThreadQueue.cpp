/*
 * Puts the making of peaks on a ScanQueue. The functions of the namespace pass their calls to one
 * PeakScans object, which adds what is particular to peaks: the job that calls GeneratePeakData,
 * and the questions to the document about progress and time left. The object is made at first use,
 * so calls before Initialize find it too, and Initialize then starts what they left in line.
 */
#include "vtbackend/AudioSourceSequence/peaks/PeakThreadQueue.h"

#include "vtbackend/AudioSourceSequence/AudioSourceSequence.h"
#include "vtbackend/AudioSourceSequence/ScanQueue.h"

namespace vtb::pk::PeakThreadQueue {

namespace {

class PeakScans final : public ScanQueue {
public:
    PeakScans() : ScanQueue("vtb.pk.PeakThreadQueue", 0) {}

private:
    Job GetJob(const Entry& inEntry) override {
        // The flag is copied into the job, which therefore does not need the entry any more when
        // it runs.
        return [isFollowed = inEntry.isFollowed](const Document& inDocument) {
            AudioSourceSequence::GeneratePeakData(inDocument, 0, 0, isFollowed);
        };
    }
    void Forget(AudioSourceSequence& ioDocument) override { ioDocument.ForgetPeakRequests(); }
    unsigned GetProgress(const AudioSourceSequence& inDocument) const override { return inDocument.GetPeakProgress(); }
    double GetSecondsLeft(const AudioSourceSequence& inDocument) const override {
        return inDocument.GetTimeLeftForPeakGenerationInSeconds();
    }
};

/// Never destroyed: documents left at the end would be released after what they need.
ScanQueue& GetScans() {
    static auto* const scans = new PeakScans;
    return *scans;
}

}  // namespace

void Initialize() {
    GetScans().Initialize();
    GetScans().StartNext();  // documents may have been opened before
}

void Terminate() {
    GetScans().Terminate();
}

void Queue(boost::intrusive_ptr<AudioSourceSequence> inDocument, bool inNotify) {
    GetScans().Queue({std::move(inDocument), inNotify});
}

bool IsPending(const AudioSourceSequence* inDocument) {
    return GetScans().IsPending(inDocument);
}

// Takes a plain pointer, unlike Queue: a document in its destructor must not get a new owner,
// whose release would destroy it again.
void Leave(const AudioSourceSequence* inDocument) {
    GetScans().Leave(inDocument);
}

void SetHighPriority(const boost::intrusive_ptr<AudioSourceSequence>& inDocument) {
    GetScans().SetHighPriority(inDocument);
}

void CancelAllRescan() {
    GetScans().CancelAll(true);
}

bool IsCancelled(const AudioSourceSequence& inDocument) {
    return GetScans().IsCancelled(inDocument);
}

}  // namespace vtb::pk::PeakThreadQueue
