/*
 * Times three kinds of work on an hour-long document: scanning it for its overview, keeping undo
 * steps while it is edited, and storing and restoring it once edited. Each preparation builds one
 * hour, outside the timed calls, and the sides hold it through shared pointers. The editing sides
 * don't touch that hour: they take a snapshot and edit the snapshot, so each call starts from the
 * same audio.
 */
#include "HourOfStereo.h"

#include "vtbackend/layers/vidavad/PropList.h"

#include <memory>
#include <vector>

namespace {

constexpr std::int64_t kBlock = 49'152;  // as the scan reads

const benchmarks::Comparison kScan("Hour of stereo: scanning its overview to reading it", 1.3, [] {
    const auto document = std::make_shared<benchmarks::HourOfStereo>();
    return benchmarks::Pair{.subject =
                                [=] {
                                    vtb::AudioSourceSequence::GeneratePeakData(
                                        document->sequence, 0, benchmarks::HourOfStereo::kLength, false);
                                },
                            .baseline = [=] { document->Read(kBlock); }};
});

constexpr int kFewEdits = 1'000, kManyEdits = 10'000;

/// Silences a stretch of ten samples in every hundred.
void Edit(const vtb::AudioSourceSequence::Ptr& inDocument, int inEdit) {
    // Edit 3 covers 300 to 310, so no two edits overlap. Even the last of 10,000 ends at 999,910,
    // far within the 172,800,000 frames of the hour.
    inDocument->AddSilence(100 * inEdit, 100 * inEdit + 10, true);
}

/// An undo step before each edit, and all of them let go at the end.
std::function<void()> KeepUndoSteps(const std::shared_ptr<benchmarks::HourOfStereo>& inHour, int inEdits) {
    return [=] {
        const auto document = vtb::AudioSourceSequence::CreateSnapshot(inHour->sequence);
        // Declared after the snapshot, so the steps are destroyed before it, still inside the
        // timed call.
        std::vector<vtb::AudioSelection> steps(static_cast<std::size_t>(inEdits));
        for (int i = 0; i < inEdits; ++i) {
            // Copying before editing makes step i the state after i edits: step 0 holds the
            // untouched audio.
            document->CopyAllBlocksInTimeRange(steps[static_cast<std::size_t>(i)], 0, document->GetDuration());
            Edit(document, i);
        }
    };
}

const benchmarks::Comparison kUndoSteps("Hour of stereo: an undo step for each of 10,000 edits to 1,000", 4.0, [] {
    const auto hour = std::make_shared<benchmarks::HourOfStereo>();
    // The works turn both times into times for one edit. A steady cost for an edit gives a ratio
    // of 1; a cost that grows in step with the edits already made would give about 10, well over
    // the limit.
    return benchmarks::Pair{.subject = KeepUndoSteps(hour, kManyEdits),
                            .baseline = KeepUndoSteps(hour, kFewEdits),
                            .subjectWork = kManyEdits,
                            .baselineWork = kFewEdits};
});

const benchmarks::Comparison kStoring(
    "Hour of stereo: storing and restoring it after 10,000 edits to the edits", 1.0, [] {
        const auto hour = std::make_shared<benchmarks::HourOfStereo>();
        const auto edit = [=] {
            const auto document = vtb::AudioSourceSequence::CreateSnapshot(hour->sequence);
            for (int i = 0; i < kManyEdits; ++i) Edit(document, i);
            return document;
        };
        // The capture runs its 10,000 edits during preparation, so the subject times just the
        // storing and restoring of that one document. The baseline makes its edits anew in each
        // call.
        return benchmarks::Pair{.subject =
                                    [edited = edit()] {
                                        vidavad::proplist::PropList list;
                                        edited->SerializeOut(list);
                                        benchmarks::Keep(vtb::AudioSourceSequence::CreateFromSerialized(list));
                                    },
                                .baseline = [=] { benchmarks::Keep(edit()); }};
    });

}  // namespace
