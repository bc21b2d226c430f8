/*
 * Puts pitch scans in line on one ScanQueue that is made at first use. The free functions pass
 * their calls on to it, and PitchScans supplies the job and the progress figures.
 */
#include "vtbackend/AudioSourceSequence/PitchThreadQueue.h"

#include "vtbackend/AudioSourceSequence/AudioSourceSequence.h"
#include "vtbackend/AudioSourceSequence/ScanQueue.h"

namespace vtb::pitch::PitchThreadQueue {

namespace {

// Every entry carries this one value, so CancelAll reaches all of them.
constexpr bool kFollowed = false;

class PitchScans final : public ScanQueue {
public:
    PitchScans() : ScanQueue("vtb.pitch.PitchThreadQueue", 1) {}

private:
    Job GetJob(const Entry& inEntry) override {
        // Counted when the scan's turn comes, so the stop that Queue made before it put the
        // document in line does not end this scan.
        return [stops = inEntry.document->CountPitchScanStops()](const Document& inDocument) {
            AudioSourceSequence::ScanPitchProfile(inDocument, stops);
        };
    }
    void Forget(AudioSourceSequence&) override {}  // whoever reads the curve asks again
    unsigned GetProgress(const AudioSourceSequence& inDocument) const override {
        return inDocument.GetPitchProfileProgress();
    }
    double GetSecondsLeft(const AudioSourceSequence& inDocument) const override {
        return inDocument.GetTimeLeftForScanningPitchProfileInSeconds();
    }
};

/// Never destroyed: documents left at the end would be released after what they need.
ScanQueue& GetScans() {
    static auto* const scans = new PitchScans;
    return *scans;
}

}  // namespace

void Initialize() {
    GetScans().Initialize();
}

void Terminate() {
    GetScans().Terminate();
}

void Queue(const boost::intrusive_ptr<AudioSourceSequence>& inDocument) {
    // Before it is queued: the other way round, the new scan could have begun already and would be
    // the one that is stopped.
    inDocument->StopScanPitchProfile();
    GetScans().Queue({inDocument, kFollowed});
}

void Leave(const AudioSourceSequence* inDocument) {
    GetScans().Leave(inDocument);
}

void CancelAll() {
    GetScans().CancelAll(kFollowed);
}

bool IsCancelled(const AudioSourceSequence& inDocument) {
    return GetScans().IsCancelled(inDocument);
}

}  // namespace vtb::pitch::PitchThreadQueue
